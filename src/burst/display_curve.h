// Linear light as a display shows it: 10 bits in, 8 bits and 6 more of fraction out.
//
//     const int level = QHDRP_SelectToneCurve(convMode)[light] >> display_fraction;
#pragma once
#include <array>
#include <cstdint>

using DisplayCurve = std::array<uint16_t, 1024>;
constexpr int display_fraction = 6;

extern const DisplayCurve standard_display_curve;

// The standard one, except for mode 257, whose mid tones are darker.
const DisplayCurve& QHDRP_SelectToneCurve(uint32_t convMode);
