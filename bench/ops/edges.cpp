// What it costs to bring 16 planes of 320 x 320 into another type or order, against copying as many floats.
#include <cstring>
#include <vector>

#include "bench.h"
#include "ops/frame/copy.h"

using namespace ops;

// Times copy() between views of different type or order on the same 16 planes, each time against a
// memcpy of the floats. The rows share one source and one target.
int main() {
    constexpr Shape shape = {1, 16, 320, 320};
    std::vector<float> source(shape.elements(), 1.5f), target(shape.elements());
    const TensorView planes = TensorView{source.data(), DataType::f32, shape}.dense();
    // The target has room for floats, so a view of it as halves or bytes fills just a half or a
    // quarter.
    const auto result = [&](DataType type) { return TensorView{target.data(), type, shape}.dense(); };
    const auto row = [&](const char* name, const TensorView& from, const TensorView& to) {
        compare(name, [&] { copy(from, to); },
                "memcpy", [&] { std::memcpy(target.data(), source.data(), 4 * source.size()); }, 50);
    };
    row("floats to halves", planes, result(DataType::f16));
    row("floats to bytes", planes, result(DataType::u8));
    row("to channels last", planes, result(DataType::f32).interleaved());
    row("from channels last", planes.interleaved(), result(DataType::f32));
}
