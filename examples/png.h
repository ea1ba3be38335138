// Writes 8-bit R, G, B pixels as a PNG file, without compressing them.
#pragma once
#include <cstdint>
#include <fstream>
#include <string>
#include <vector>

inline std::string big_endian(uint32_t v) { return {char(v >> 24), char(v >> 16), char(v >> 8), char(v)}; }

// The check runs over type and data, while the length leaves out the 4 bytes of the type: "IEND"
// alone gives length 0. data must hold at least those 4.
inline std::string png_chunk(const std::string& data) {   // its type first
    uint32_t check = ~0u;
    for (const char c : data) {
        check ^= uint8_t(c);
        for (int bit = 0; bit < 8; ++bit) check = check >> 1 ^ (check & 1 ? 0xEDB88320u : 0);
    }
    return big_endian(uint32_t(data.size() - 4)) + data + big_endian(~check);
}

inline bool write_png(const std::string& path, int width, int height, const std::vector<uint8_t>& pixels) {
    const size_t row = 3 * size_t(width);
    std::string data = "IDAT\x78\x01";
    uint32_t a = 1, b = 0;      // the checksum of all rows
    for (int y = 0; y < height; ++y) {
        // Each row starts with filter type 0, which leaves its bytes as they are; that byte counts
        // in the checksum and in the block's size.
        std::string line(1, '\0');
        line.append(reinterpret_cast<const char*>(&pixels[size_t(y) * row]), row);
        for (const char c : line) {
            a = (a + uint8_t(c)) % 65521;
            b = (b + a) % 65521;
        }
        const auto size = uint16_t(line.size());      // a block that isn't compressed: up to 21844 pixels
        // Only the block of the last row is marked as final.
        data += char(y + 1 == height);
        // Length and complement go low byte first, unlike the numbers from big_endian.
        data += {char(size), char(size >> 8), char(~size), char(~size >> 8)};
        data += line;
    }
    data += big_endian(b << 16 | a);
    std::ofstream file(path, std::ios::binary);
    const std::string extent = big_endian(uint32_t(width)) + big_endian(uint32_t(height));
    // The explicit length 5 keeps the zeros, at which the string would otherwise end.
    file << "\x89PNG\r\n\x1a\n" << png_chunk("IHDR" + extent + std::string("\x08\x02\0\0\0", 5))
         << png_chunk(data) << png_chunk("IEND");
    return bool(file.flush());
}
