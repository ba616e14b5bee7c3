// BMP pictures: every byte of what is read and written, and files that lie.
#include "picture/bmp.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

#include "dsp/colour.h"
#include "picture/colour_tables.h"

namespace {

using Bytes = std::vector<u8>;

// Copies the bytes because fields such as the one at offset 2 are not aligned for their type.
// Callers name the type, since it decides how many bytes are overwritten: a bare 24 would be an
// int and spill over the two-byte field at 28.
template <typename T>
void put(Bytes &bytes, size_t offset, T value)
{
    memcpy(&bytes[offset], &value, sizeof(value));
}

// Reads in the byte order of the machine, which matches the file format on little-endian ones.
u32 wordAt(const Bytes &bytes, size_t offset)
{
    u32 word;
    memcpy(&word, &bytes[offset], sizeof(word));
    return word;
}

/** A 24-bit file of random pixels, rows padded to words. */
Bytes makeBmp(u32 width, u32 height)
{
    // Rounds up to a multiple of 4: a width of 22 has 66 bytes of pixels and takes 68.
    const u32 row = (width * 3 + 3) / 4 * 4;
    Bytes bmp(54 + row * height);
    // Seeding with the width gives the same file on each run.
    std::mt19937 random(width);
    // The header gets random bytes too. Those fields that are not set below, such as the
    // compression and the image size, stay random, as does the padding, so decoding must not
    // depend on them.
    std::ranges::generate(bmp, [&] { return static_cast<u8>(random()); });
    put<u16>(bmp, 0, 0x4D42);
    put<u32>(bmp, 2, static_cast<u32>(bmp.size()));
    put<u32>(bmp, 10, 54);
    put<u32>(bmp, 14, 40);
    put<u32>(bmp, 18, width);
    put<u32>(bmp, 22, height);
    put<u16>(bmp, 28, 24);
    return bmp;
}

/** The same pixels, top row first and without padding. */
Bytes pixelsOf(const Bytes &bmp, u32 width, u32 height)
{
    const u32 row = (width * 3 + 3) / 4 * 4;
    Bytes pixels;
    // Rows are stored bottom first, so counting down yields the top one first. The test comes
    // before the decrement, which keeps the unsigned counter from wrapping inside the loop.
    for (u32 y = height; y-- > 0;)
        pixels.insert(pixels.end(), &bmp[54 + y * row], &bmp[54 + y * row] + width * 3);
    return pixels;
}

} // namespace

TEST(Bmp, DecodesLikeTheConversionsInARow)
{
    constexpr u32 h = 6;
    for (u32 w : {22U, 1050U}) { // 66 bytes a row, 68 in the file; and more than one piece of a row
        const u32 size = w * h * 3 / 2;
        Bytes bmp = makeBmp(w, h);
        Bytes planes(w * h * 3), i420(size), expected(size), nv12(size);
        // The expectation takes three steps: split the pixels into planes, convert to I420, then
        // interleave the chroma. Here the height is passed before the width, the other way round
        // than in the next two calls.
        SAL_BGRCross2BGRPlane(pixelsOf(bmp, w, h).data(), planes.data(), h, w);
        SAL_BGR2YUV420(i420.data(), w, h, planes.data());
        SAL_I420ToNV12(i420.data(), expected.data(), w, h);

        u32 width = 0, height = 0;
        ASSERT_EQ(SAL_bmpPicDec(bmp.data(), bmp.size(), nv12.data(), &width, &height), 0);
        EXPECT_EQ(width, w);
        EXPECT_EQ(height, h);
        EXPECT_EQ(nv12, expected);
    }
}

TEST(Bmp, OddSizesKeepTheirPitch)
{
    Bytes bmp = makeBmp(5, 3);
    // 15 bytes of luma and a single chroma row of 5, as 3 / 2 is 1.
    Bytes nv12(5 * 3 + 5);
    u32 width = 0, height = 0;
    ASSERT_EQ(dsp::decodeBmp(bmp, nv12, &width, &height), 0);
    Bytes pixels = pixelsOf(bmp, 5, 3);
    for (u32 i = 0; i < 15; i++) {
        u8 y, u, v;
        // The last argument picks the direction: 0 goes from RGB to YUV. Pixels are stored as
        // blue, green, red, hence the indices in descending order.
        VCA_cvt_color_pix(pixels[i * 3 + 2], pixels[i * 3 + 1], pixels[i * 3], &y, &u, &v, 0);
        EXPECT_EQ(nv12[i], y) << i;
        // Chroma comes from the top left pixel of each 2 x 2 block. Columns 0 and 2 give the pairs
        // at 15 and 17; the odd last column has no pair of its own.
        if (i == 0 || i == 2) {
            EXPECT_EQ(nv12[15 + i], u) << i;
            EXPECT_EQ(nv12[16 + i], v) << i;
        }
    }
    EXPECT_EQ(dsp::decodeBmp(bmp, std::span(nv12).first(19), &width, &height), -1) << "no room";
}

TEST(Bmp, RefusesFilesThatLie)
{
    struct {
        const char *what;
        std::function<void(Bytes &)> spoil;
    } cases[] = {
        {"cut within the header", [](Bytes &bmp) { bmp.resize(20); }},
        {"empty", [](Bytes &bmp) { bmp.clear(); }},
        {"wrong type", [](Bytes &bmp) { bmp[0] = 'X'; }},
        {"one byte too many", [](Bytes &bmp) { bmp.push_back(0); }},
        {"old header", [](Bytes &bmp) { put<u32>(bmp, 14, 12); }},
        {"32 bits a pixel", [](Bytes &bmp) { put<u16>(bmp, 28, 32); }},
        {"no width", [](Bytes &bmp) { put<u32>(bmp, 18, 0); }},
        {"negative height", [](Bytes &bmp) { put<i32>(bmp, 22, -6); }},
        {"taller than its data", [](Bytes &bmp) { put<u32>(bmp, 22, 7); }},
        {"size that wraps to 0",
         [](Bytes &bmp) {
             // 65536 * 65536 is 2^32, which is 0 in 32 bits, so a size computed in that width
             // would seem to fit the file.
             put<u32>(bmp, 18, 65536);
             put<u32>(bmp, 22, 65536);
         }},
        {"largest size",
         [](Bytes &bmp) {
             // The largest values that are still positive when read as signed, so a check of the
             // sign alone lets them through.
             put<u32>(bmp, 18, 0x7FFFFFFF);
             put<u32>(bmp, 22, 0x7FFFFFFF);
         }},
        {"data behind the end", [](Bytes &bmp) { put<u32>(bmp, 10, 0xFFFF); }},
    };
    for (const auto &[what, spoil] : cases) {
        Bytes bmp = makeBmp(22, 6);
        spoil(bmp);
        // A shortened vector may keep its old memory. Giving it back lets a memory checker notice
        // reads behind the new end.
        bmp.shrink_to_fit();
        Bytes nv12(22 * 6 * 3 / 2, 0xEE);
        u32 width = 1, height = 2;
        // An empty vector may have a null pointer. Some valid address is passed instead, so that
        // the length of 0 is what gets refused.
        const u8 *data = bmp.empty() ? nv12.data() : bmp.data();
        EXPECT_EQ(SAL_bmpPicDec(data, bmp.size(), nv12.data(), &width, &height), -1) << what;
        // A refused file must leave the output as it was, which the filling of 0xEE shows.
        EXPECT_EQ(nv12, Bytes(nv12.size(), 0xEE)) << what;
        EXPECT_EQ(width, 1U);
    }
    u32 size;
    EXPECT_EQ(SAL_bmpPicDec(nullptr, 100, nullptr, &size, &size), -1);
}

TEST(Bmp, WritesOverTheNv12Picture)
{
    // The buffer is sized for the file, 4 * 4 * 3 + 54 = 102 bytes; the picture occupies the first
    // 24, and the file is written over it.
    constexpr u32 w = 4, h = 4, size = w * h * 3 + 54;
    Bytes picture(size, 128);
    picture[0] = 235;         // top left
    picture[w * h + 6] = 240; // U of the pair at (2, 2)
    Bytes bmp = picture;
    u32 length = 0;
    // One byte too little has to be noticed before anything is written, since the source lies in
    // the same buffer.
    EXPECT_EQ(SAL_nv12Tobmp(bmp.data(), w, h, size - 1, &length), -1);
    EXPECT_EQ(bmp, picture);
    ASSERT_EQ(SAL_nv12Tobmp(bmp.data(), w, h, size, &length), 0);
    EXPECT_EQ(length, size);
    EXPECT_EQ(wordAt(bmp, 2), size);
    EXPECT_EQ(wordAt(bmp, 10), 54U);
    EXPECT_EQ(wordAt(bmp, 18), w);
    // Two fields of 16 bits in one word: one plane in the low half, 24 bits a pixel in the high
    // half.
    EXPECT_EQ(wordAt(bmp, 26), 24U << 16 | 1);
    EXPECT_EQ(wordAt(bmp, 34), w * h * 3);
    // Pixels per metre, about 96 to the inch.
    EXPECT_EQ(wordAt(bmp, 38), 3780U);

    // The bottom row comes first.
    const u32 topRow = 54 + (h - 1) * w * 3;
    // Luma 235 is full white, and its neighbour's 128 becomes (128 - 16) * 1.164, about 130. With
    // neutral chroma all three colours are equal.
    EXPECT_EQ(Bytes(&bmp[topRow], &bmp[topRow + 6]), (Bytes{255, 255, 255, 130, 130, 130}));
    const u8 green = static_cast<u8>(130 - G_U[240]);
    // The pair with U at 240 covers the last two pixels of this row. Blue is cut off at 255, green
    // falls by the table's amount, and red does not depend on U.
    EXPECT_EQ(Bytes(&bmp[54], &bmp[54 + 12]),
              (Bytes{130, 130, 130, 130, 130, 130, 255, green, 130, 255, green, 130}));

    Bytes decoded(w * h * 3 / 2);
    u32 width, height;
    EXPECT_EQ(dsp::decodeBmp(bmp, decoded, &width, &height), 0);
    // The way there and back is not exact: 235 returns as 236.
    EXPECT_EQ(decoded[0], 236) << "white";
    EXPECT_EQ(decoded[5], 128);
}

TEST(Bmp, WritesEverySizeWithinItsBuffer)
{
    std::mt19937 random;
    auto check = [&](u32 w, u32 h, u32 bytesPerPixel, u32 step) {
        const u32 outWidth = w / step, outHeight = h / step;
        const u32 size = outWidth * outHeight * bytesPerPixel + 54;
        // Source and result share the buffer, so it must hold the larger. For 1027 x 7 at step 3
        // that is the picture: 10270 bytes against 342 * 2 * 4 + 54 = 2790.
        Bytes bmp(std::max(size, w * h + h / 2 * w));
        std::ranges::generate(bmp, [&] { return static_cast<u8>(random()); });
        // The conversion overwrites its source, so the expected colours are worked out from this
        // copy.
        const Bytes nv12 = bmp;
        u32 length = 0;
        ASSERT_EQ(bytesPerPixel == 3 ? SAL_nv12Tobmp(bmp.data(), w, h, size, &length)
                                     : SAL_nv12To32Bmp(bmp.data(), w, h, size, &length, step),
                  0);
        ASSERT_EQ(length, size);
        ASSERT_EQ(wordAt(bmp, 2), size);
        for (u32 i = 0; i < outWidth * outHeight; i++) {
            const u32 x = i % outWidth * step, y = i / outWidth * step;
            // Neutral chroma is the expectation for pictures one pixel wide or high, which have no
            // complete pair.
            u8 u = 128, v = 128, r, g, b;
            if (w > 1 && h > 1) { // an odd rest shares the last pair and row
                // At a width of 5, column 4 would ask for pair 2, but the limit 5 / 2 - 1 leads it
                // back to pair 1.
                const u8 *pair =
                    &nv12[w * h + std::min(y / 2, h / 2 - 1) * w + std::min(x / 2, w / 2 - 1) * 2];
                u = pair[0];
                v = pair[1];
            }
            VCA_cvt_color_pix(nv12[y * w + x], u, v, &r, &g, &b, 1);
            const u32 row = bytesPerPixel == 3 ? h - 1 - y : y / step; // 24 bits: the bottom first
            const u8 *pixel = &bmp[54 + (row * outWidth + i % outWidth) * bytesPerPixel];
            ASSERT_EQ(Bytes(pixel, pixel + 3), (Bytes{b, g, r}))
                << w << " x " << h << " / " << step << ": " << x << ", " << y;
        }
    };
    for (u32 w : {1U, 2U, 3U, 4U, 5U, 6U, 7U, 1027U}) {
        for (u32 h = 1; h <= 7; h++) {
            check(w, h, 3, 1);
            // The step stays within both sides, so at least one pixel is left; a result without
            // pixels is refused.
            for (u32 step = 1; step <= std::min({w, h, 3U}); step++)
                check(w, h, 4, step);
        }
    }
}

TEST(Bmp, WritesNoFileWithoutPixels)
{
    const Bytes picture(100, 128);
    Bytes bmp = picture;
    u32 length = 0;
    for (auto [w, h] : {std::pair(0U, 4U), std::pair(4U, 0U)}) {
        EXPECT_EQ(SAL_nv12Tobmp(bmp.data(), w, h, 100, &length), -1);
        EXPECT_EQ(SAL_nv12To32Bmp(bmp.data(), w, h, 100, &length, 1), -1);
    }
    // 1 / 2 leaves no rows, although the picture itself has one.
    EXPECT_EQ(SAL_nv12To32Bmp(bmp.data(), 4, 1, 100, &length, 2), -1);
    EXPECT_EQ(bmp, picture);
}

TEST(Bmp, Writes32BitsOfEverySecondPixel)
{
    constexpr u32 w = 5, h = 5;
    Bytes bmp(100, 128);
    for (u32 i = 0; i < w * h; i++)
        bmp[i] = static_cast<u8>(16 + i);
    Bytes picture = bmp;
    u32 length = 0;
    ASSERT_EQ(SAL_nv12To32Bmp(bmp.data(), w, h, 54 + 16, &length, 2), 0);
    ASSERT_EQ(length, 54U + 16);
    for (u32 i = 0; i < 4; i++) {
        // Pixel 3 comes from column 2 of row 2, index 12, with luma 28. The chroma is still 128,
        // so the luma table alone gives all three colours.
        u8 level = static_cast<u8>(R_Y[picture[i / 2 * 2 * w + i % 2 * 2]]);
        EXPECT_EQ(Bytes(&bmp[54 + i * 4], &bmp[54 + i * 4] + 4), (Bytes{level, level, level, 240}));
    }
    EXPECT_EQ(bmp[70], 128) << "behind the picture";

    SAL_BMP_INFO info = {};
    ASSERT_EQ(SAL_32bitBmpGetInfo(bmp.data(), length, &info), 0);
    EXPECT_EQ(info.pData, &bmp[54]);
    EXPECT_EQ(info.width, 2U);
    EXPECT_EQ(info.height, 2U);
    EXPECT_EQ(info.bytesPerPixel, 4U);
    // 53 bytes cannot hold the 54 of the headers.
    EXPECT_EQ(SAL_32bitBmpGetInfo(bmp.data(), 53, &info), -1);
    EXPECT_EQ(SAL_nv12To32Bmp(bmp.data(), w, h, 100, &length, 0), -1);
}

TEST(Bmp, ConvertsBarePixelData)
{
    constexpr i32 w = 6, h = 4;
    Bytes bmp = makeBmp(w, h);
    Bytes pixels = pixelsOf(bmp, w, h);
    // The pointer skips the headers, but the rows behind it are still bottom first and padded, 18
    // bytes of pixels in 20.
    SAL_BMP_PIC picture = {&bmp[54], w, h};
    Bytes nv12(w * h * 3 / 2), planes[4];
    for (Bytes &plane : planes)
        plane.resize(w * h);
    SAL_bmpTonv12(&picture, nv12.data());
    SAL_bmpToBGRY(&picture, w, h, planes[0].data(), planes[1].data(), planes[2].data(),
                  planes[3].data());
    // Column 4 of row 2. Both are even, so this pixel is the top left of its block and its chroma
    // lies in the second chroma row, at w * h + w + 4.
    const i32 at = 2 * w + 4;
    // Signed values are needed, as the chroma sums below can be negative before 128 is added.
    const i32 b = pixels[at * 3], g = pixels[at * 3 + 1], r = pixels[at * 3 + 2];
    EXPECT_EQ(nv12[at], ((66 * r + 129 * g + 25 * b + 128) >> 8) + 16);
    EXPECT_EQ(nv12[w * h + w + 4], ((-38 * r - 74 * g + 112 * b + 128) >> 8) + 128);
    EXPECT_EQ(nv12[w * h + w + 5], ((112 * r - 94 * g - 18 * b + 128) >> 8) + 128);
    EXPECT_EQ(planes[0], Bytes(nv12.begin(), nv12.begin() + w * h));
    EXPECT_EQ(planes[1][at], b);
    EXPECT_EQ(planes[2][at], g);
    EXPECT_EQ(planes[3][at], r);
}
