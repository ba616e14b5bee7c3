// The codec of compressed pictures. Here it keeps the mean luma of a grid of cells: enough for a
// face that fills most of the picture.
#include "soc/compressed_picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "board/device/calls.h"

namespace {

constexpr i32 success = 1;
constexpr i32 failure = 0;
constexpr u32 smallestSide = 32;
constexpr u32 largestSide = 960;
constexpr u8 neutralChroma = 128;

// The sides come first, because image_decompress rebuilds the grid from them alone.
struct Payload {
    u16 width;
    u16 height;
    u8 cells[SOC_COMPRESSED_SIZE - 4]; // by rows
};
static_assert(sizeof(Payload) == SOC_COMPRESSED_SIZE);

bool isSide(u32 side)
{
    return side >= smallestSide && side <= largestSide && side % 2 == 0;
}

/** Cells that are about square. */
struct Grid {
    // Cells are square when columns / rows equals width / height. With room for 1000 cells, 640 x
    // 480 gives the root of 1333, so 36 columns, and 1000 / 36 = 27 rows. The limits to width and
    // height keep each cell at least one pixel wide and high.
    Grid(u32 width, u32 height)
        : width(width), height(height),
          columns(std::min<u32>(std::sqrt(double(sizeof(Payload::cells)) * width / height), width)),
          rows(std::min<u32>(sizeof(Payload::cells) / columns, height))
    {
    }

    /** Hands out the pixels of each cell: number, first and last but one column and row. */
    template <typename Use>
    void forEachCell(Use use) const
    {
        // Multiplying before dividing lets each cell begin where its neighbour ends: 640 pixels in
        // 36 columns give 0 to 17, then 17 to 35. No pixel is left out or counted twice.
        for (u32 row = 0; row < rows; row++)
            for (u32 column = 0; column < columns; column++)
                use(row * columns + column, column * width / columns,
                    (column + 1) * width / columns, row * height / rows, (row + 1) * height / rows);
    }

    // Members are initialised in the order of declaration, and rows needs columns.
    u32 width;
    u32 height;
    u32 columns;
    u32 rows;
};

} // namespace

i32 image_compress(const u8 *nv12, u32 width, u32 height, i32 format, u8 *out, u32 size)
{
    if (auto refused = board::noteCall("image_compress"))
        return *refused;
    // The size must match exactly here, whereas image_decompress also takes longer data.
    if (!nv12 || !out || format != SOC_COMPRESSED_FORMAT || size != sizeof(Payload) ||
        !isSide(width) || !isSide(height))
        return failure;
    Payload payload = {u16(width), u16(height), {}};
    Grid(width, height).forEachCell([&](u32 cell, u32 left, u32 right, u32 top, u32 bottom) {
        // Even one cell of 960 x 960 white pixels would sum to 235,008,000, which fits.
        u32 sum = 0;
        for (u32 y = top; y < bottom; y++)
            for (u32 x = left; x < right; x++)
                sum += nv12[y * width + x];
        payload.cells[cell] = sum / ((right - left) * (bottom - top));
    });
    memcpy(out, &payload, sizeof(payload));
    return success;
}

i32 image_decompress(const u8 *data, u32 length, u8 *nv12, u32 *width, u32 *height, i32 format)
{
    if (auto refused = board::noteCall("image_decompress"))
        return *refused;
    Payload payload;
    if (!data || length < sizeof(payload) || !nv12 || !width || !height ||
        format != SOC_COMPRESSED_FORMAT)
        return failure;
    // Copied, as the caller's bytes need not be aligned for a Payload.
    memcpy(&payload, data, sizeof(payload));
    // The sides come from the data and decide how much is written: nv12 must have room for width *
    // height * 3 / 2 bytes.
    if (!isSide(payload.width) || !isSide(payload.height))
        return failure;
    *width = payload.width;
    *height = payload.height;
    // The same sides give the same grid as in image_compress, so each mean returns to its own
    // pixels.
    Grid(*width, *height).forEachCell([&](u32 cell, u32 left, u32 right, u32 top, u32 bottom) {
        for (u32 y = top; y < bottom; y++)
            memset(nv12 + y * *width + left, payload.cells[cell], right - left);
    });
    // Interleaved chroma takes half as many bytes as the luma; 128 makes the picture grey.
    memset(nv12 + *width * *height, neutralChroma, *width * *height / 2);
    return success;
}
