// Measures and paints rectangles. The face module measures faces for the exposure; the rest is for
// test pictures.
#include "picture/luma_region.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "picture/colour_pixel.h"
#include "platform/align.h"

namespace {

struct Rectangle {
    u32 x;
    u32 y;
    u32 w;
    u32 h;
    u32 picW;
    u32 picH;
};

bool isInside(const Rectangle &r, const void *first, const void *second)
{
    // Without sums, which could wrap.
    if (r.w && r.h && r.picW && r.picH && first && second && r.w <= r.picW && r.x <= r.picW - r.w &&
        r.h <= r.picH && r.y <= r.picH - r.h)
        return true;
    printf("err x %d, y %d, w %d, h %d, Picw %d, Pich %d err\n", r.x, r.y, r.w, r.h, r.picW,
           r.picH);
    return false;
}

bool isEven(const Rectangle &r)
{
    if ((r.x | r.y | r.w | r.h | r.picW | r.picH) % 2 == 0)
        return true;
    printf("2 Aligned err x %d, y %d, w %d, h %d err\n", r.x, r.y, r.w, r.h);
    return false;
}

constexpr u32 chartColumns = 6;
constexpr u32 chartRows = 4;
constexpr u32 chartGap = 10;
constexpr u8 chartColours[chartRows][chartColumns][3] = {
    {{94, 28, 13},
     {241, 149, 108},
     {97, 119, 171},
     {90, 103, 39},
     {164, 131, 196},
     {140, 253, 153}},
    {{255, 116, 21}, {7, 47, 122}, {222, 29, 42}, {69, 0, 68}, {187, 255, 19}, {255, 142, 0}},
    {{0, 0, 142}, {64, 173, 38}, {203, 0, 0}, {255, 217, 0}, {207, 3, 124}, {0, 148, 189}},
    {{255, 255, 255}, {249, 249, 249}, {180, 180, 180}, {117, 117, 117}, {53, 53, 53}, {0, 0, 0}},
};

} // namespace

i32 SAL_CalAreaAvgLumaInYuv(u32 x, u32 y, u32 w, u32 h, u32 picW, u32 picH, const u8 *yPlane)
{
    if (!isInside({x, y, w, h, picW, picH}, yPlane, yPlane))
        return -1;
    u64 sum = 0;
    for (u32 row = y; row < y + h; row++) {
        const u8 *luma = yPlane + row * picW + x;
        u32 rowSum = 0;
        for (u32 i = 0; i < w; i++)
            rowSum += luma[i];
        sum += rowSum;
    }
    return static_cast<i32>(std::min<u64>(sum / (w * h) + 1, 255));
}

i32 SAL_CreateOneNv21ColorBox(u32 x, u32 y, u32 w, u32 h, u32 picW, u32 picH, const u8 *rgb,
                              u8 *nv21)
{
    const Rectangle box = {x, y, w, h, picW, picH};
    if (!isInside(box, rgb, nv21) || !isEven(box))
        return -1;
    const dsp::Rgb colour = {rgb[0], rgb[1], rgb[2]};
    for (u32 row = y; row < y + h; row++)
        memset(nv21 + row * picW + x, dsp::lumaOf(colour), w);
    for (u32 row = y / 2; row < (y + h) / 2; row++) {
        u8 *pairs = nv21 + picW * picH + row * picW;
        for (u32 column = x; column < x + w; column += 2) {
            pairs[column] = dsp::vOf(colour);
            pairs[column + 1] = dsp::uOf(colour);
        }
    }
    return 0;
}

i32 SAL_Create24BitNV21(u32 picW, u32 picH, u8 *nv21)
{
    constexpr u32 smallestWidth = 110;
    constexpr u32 smallestHeight = 70;
    constexpr u8 groundLuma = 123;
    if (picW < smallestWidth || picH < smallestHeight || !nv21) {
        printf("PicWid %d PicHei %d err \n", picW, picH);
        return -1;
    }
    if (picW % 2 != 0 || picH % 2 != 0) {
        printf("PicWid %d PicHei %d 2 Aligned err \n", picW, picH);
        return -1;
    }
    memset(nv21, groundLuma, picW * picH);
    memset(nv21 + picW * picH, dsp::neutralChroma, picW * picH / 2);
    const u32 w = dsp::alignDown((picW - (chartColumns - 1) * chartGap) / chartColumns, 2);
    const u32 h = dsp::alignDown((picH - (chartRows - 1) * chartGap) / chartRows, 2);
    for (u32 row = 0; row < chartRows; row++)
        for (u32 column = 0; column < chartColumns; column++)
            SAL_CreateOneNv21ColorBox(column * (w + chartGap), row * (h + chartGap), w, h, picW,
                                      picH, chartColours[row][column], nv21);
    return 0;
}

i32 SAL_CopyYrectFromYuv(u32 x, u32 y, u32 w, u32 h, u32 picW, u32 picH, const u8 *yPlane, u8 *dst)
{
    const Rectangle cut = {x, y, w, h, picW, picH};
    if (!isInside(cut, yPlane, dst) || !isEven(cut))
        return -1;
    for (u32 row = 0; row < h; row++)
        memcpy(dst + row * w, yPlane + (y + row) * picW + x, w);
    return 0;
}
