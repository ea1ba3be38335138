// Memory of a memory manager, or of the heap, that is given back on every way out.
//
//     Buffer<uint16_t> plane(manager, width * height);       // throws Fault(no_memory); not cleared
#pragma once
#include <cstdint>
#include <type_traits>
#include <utility>

#include "common/check.h"
#include "platform/memory.h"

// Allocates an array through a memory manager and ties it to one owner, which frees it through the
// same manager. A failed allocation leaves the constructor as a Fault with the text built here.
// Moving swaps all three members, so a pointer stays with its manager.
inline std::string no_room_for(size_t bytes, MemMgrHandle manager) {
    return (manager ? "the memory manager" : "the heap") + (" has no room for " + std::to_string(bytes)) + " bytes";
}

template <class T> class Buffer {
    static_assert(std::is_trivially_destructible_v<T>);

public:
    Buffer() = default;
    Buffer(MemMgrHandle manager, size_t count, std::source_location place = std::source_location::current())
        : manager_(manager), count_(count) {
        // Above this limit, where count * sizeof(T) could wrap round to a small size, nothing is
        // allocated: data_ stays null and the next line throws.
        if (count <= SIZE_MAX / 2 / sizeof(T)) data_ = static_cast<T*>(MMemAlloc(manager, count * sizeof(T)));
        if (!data_) throw Fault(no_memory, no_room_for(count * sizeof(T), manager), place);
    }
    Buffer(Buffer&& other) noexcept { swap(other); }
    Buffer& operator=(Buffer&& other) noexcept {
        // The temporary empties other, then takes the old memory away and frees it; a move to
        // itself ends with the same memory.
        Buffer(std::move(other)).swap(*this);
        return *this;
    }
    ~Buffer() { MMemFree(manager_, data_); }

    T* data() const { return data_; }
    size_t size() const { return count_; }
    T* begin() const { return data_; }
    T* end() const { return data_ + count_; }
    T& operator[](size_t i) const { return data_[i]; }
    explicit operator bool() const { return data_ != nullptr; }

private:
    void swap(Buffer& other) {
        std::swap(manager_, other.manager_);
        std::swap(data_, other.data_);
        std::swap(count_, other.count_);
    }
    MemMgrHandle manager_ = nullptr;
    T* data_ = nullptr;
    size_t count_ = 0;
};
