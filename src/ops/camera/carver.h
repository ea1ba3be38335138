// Cuts arrays from a layer's scratch. Without memory it only counts, so the plan and the run can't disagree.
//
//     struct Tables { Tables(Carver& memory, const Shape& out) : places(memory.take<int32_t>(out.w)) {} ... };
//     const uint64_t wanted = carved_bytes<Tables>(out);
#pragma once
#include "ops/frame/view.h"

namespace ops {
class Carver {
public:
    explicit Carver(std::byte* memory = nullptr) : memory(memory) {}

    template <class T> T* take(int count) {
        T* const array = memory ? reinterpret_cast<T*>(memory + taken) : nullptr;
        taken += uint64_t(aligned(times(count, sizeof(T)), alignment));
        return array;
    }
    uint64_t bytes() const { return taken; }

private:
    static constexpr uint32_t alignment = 16;
    std::byte* memory;
    uint64_t taken = 0;
};

template <class Arrays> uint64_t carved_bytes(const Shape& out) {
    Carver counter;
    (void)Arrays(counter, out);
    return counter.bytes();
}
}
