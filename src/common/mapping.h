// An anonymous mapping for large buffers: it takes memory only where it is written to, in large pages if it can.
//
//     Mapping buffer(350 << 20);             // throws Fault(no_memory)
//     buffer.clear();                        // the mapping stays, its memory goes back
#pragma once
#include <cstddef>
#include <utility>

class Mapping {
public:
    Mapping() = default;
    explicit Mapping(size_t size);
    Mapping(Mapping&& other) noexcept { swap(other); }
    Mapping& operator=(Mapping&& other) noexcept {
        Mapping(std::move(other)).swap(*this);
        return *this;
    }
    ~Mapping();

    void* data() const { return data_; }
    size_t size() const { return size_; }
    void clear();

private:
    void swap(Mapping& other) {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
    }
    void* data_ = nullptr;
    size_t size_ = 0;
};
