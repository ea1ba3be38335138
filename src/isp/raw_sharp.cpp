/*
 * Cuts a frame into square tiles and hands them to workers to sharpen. Format and sizes are
 * checked first, then the settings while the tables are built, and only after that does a tile
 * run. The tables are shared and only read; each worker fills a scratch tile of its own.
 */
#include "isp/raw_sharp.h"

#include "common/buffer.h"
#include "common/raw_format.h"
#include "isp/sharp_tile.h"
#include "isp/tiles.h"

int raw_sharp(MemMgrHandle memory, const KVIMOFFSCREEN* source, KVIMOFFSCREEN* destination,
              const SharpSettings& settings) {
    return guarded([&] {
        const int32_t width = source->i32Width, height = source->i32Height;
        const auto [bits, pattern] = RawFormat(source->u32PixelArrayFormat);
        require(bits == 10 || bits == 12 || bits == 14, unsupported_format);
        require(width >= sharp_side && height >= sharp_side && width % 2 == 0 && height % 2 == 0, bad_argument);
        require(destination->i32Width == width && destination->i32Height == height &&
                destination->u32PixelArrayFormat == source->u32PixelArrayFormat, bad_argument);

        const Buffer<SharpTables> tables(memory, 1);
        new (tables.data()) SharpTables(settings, pattern);
        std::vector<Buffer<SharpTile>> scratch = scratch_for_workers([&] { return Buffer<SharpTile>(memory, 1); });

        // Tiles read what their neighbours write: when both are one frame, they read it from a copy.
        In16 in = samples(*source);
        // Lives outside the branch because `in` may point into it until the last tile is done.
        Buffer<uint16_t> copy;
        if (source->pu8Plane[0] == destination->pu8Plane[0]) {
            copy = {memory, size_t(width) * size_t(height)};
            const Out16 before(copy.data(), height, width);
            copy_rows(in, before);
            in = before;
        }
        const SharpFrame frame = {in, samples(*destination), bits, settings, tables[0]};
        // Rounded up: 300 samples with a side of 128 take 3 tiles. The last begins at 172 to be
        // full as well, and the second stops there.
        const int cols = (width + sharp_side - 1) / sharp_side, rows = (height + sharp_side - 1) / sharp_side;
        each_tile(cols * rows, scratch, [&](int t, Buffer<SharpTile>& mine) {
            raw_sharp_tile(frame, {t % cols, t / cols}, mine[0]);
        });
        return 0;
    });
}
