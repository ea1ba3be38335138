// The constants of a layer on their way into a model: described in real numbers, and stored as their role asks.
//
//     const Constant kernels = {Role::weights, values, {outputs, inputs, 3, 3}}, bias = by_channel(Role::bias, biases);
#pragma once
#include <cstring>

#include "ops/frame/quantisation.h"
#include "ops/frame/view.h"

namespace ops {
using Floats = std::span<const float>;

enum class Role {
    like_data,        // in the type of the layer's first input, and with its scale
    weights,          // in that type too; whole numbers get the range of their own values
    bias,             // like the data where that is real; else 32 bits, in steps of input scale · weight scale
    single,           // floats, whatever the data are
    as_given,         // bytes, of the type that is named with them
};

struct Constant {
    Constant(Role role, Floats values, Shape shape, TarnLayout layout = TarnLayout::plain);
    template <class T>
    static Constant given(std::span<const T> elements, Shape shape, TarnLayout layout = TarnLayout::plain) {
        Constant made(Role::as_given, {}, shape, layout);
        made.assign(elements);
        return made;
    }

    // Its elements, without gaps unless somebody has packed them. Real numbers, until it is stored.
    template <class T> std::span<T> elements() {
        return {reinterpret_cast<T*>(bytes.data()), bytes.size() / sizeof(T)};
    }
    template <class T> void assign(std::span<const T> elements) {
        const std::span<const std::byte> all = std::as_bytes(elements);
        bytes = std::vector(all.begin(), all.end());
        type = type_of<T>;
    }
    TensorView view();

    // Turns the real numbers into elements of a type, whole ones by the quantisation.
    void store_as(DataType stored, Quantisation by = {});

    Role role;
    Shape shape;
    TarnLayout layout;
    DataType type = DataType::f32;
    Quantisation quantisation;
    std::vector<std::byte> bytes;
};

inline Constant by_channel(Role role, Floats values) { return {role, values, {1, int32_t(values.size()), 1, 1}}; }

// Each by its role. A bias belongs to the weights before it, else to a second input, else to weights of 1.
void store_constants(TarnNet* net, uint32_t layer, std::vector<Constant>& constants);
}
