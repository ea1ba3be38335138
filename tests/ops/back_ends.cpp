#include "back_ends.h"

using namespace ops;

const std::vector<BackEnd>& back_ends() {
    using enum TarnDataType;
    static const std::vector<BackEnd> all = {
        {"cpu", Backend::cpu, {f32, f16, u8, i16, i32}, 1e-5f, 0x1p-10f,
         [](const Operator& op, DataType type) { return (is_quantised(type) ? op.cpu.quantised : op.cpu.real) || op.cpu.volume; }},
    };
    return all;
}
