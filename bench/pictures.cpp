// Conversions and down-sampling of a camera picture against libswscale at its fastest setting.
extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "bench/bench.h"
#include "picture/bmp.h"
#include "picture/down_sample.h"

namespace {

// Times NV12 to BMP, BMP to NV12 and a reduction of NV12 to 640 x 360, each against libswscale
// doing the same between two Pictures. bySwscale prepares its context once and returns work that
// only converts, so the preparation is not timed. That work holds bare pointers, so the vectors
// behind them must live until the comparison ends.
constexpr u32 width = 1920;
constexpr u32 height = 1080;
// A file header of 14 bytes and an info header of 40.
constexpr u32 bmpHeader = 54;
// A row takes 1920 * 3 = 5760 bytes, a multiple of four, so BMP needs no padding between rows.
constexpr u32 bmpSize = bmpHeader + width * height * 3;

// Room may exceed the picture, since SAL_nv12Tobmp puts the larger BMP in the place of its source.
// The generator has its default seed, so every run converts the same bytes.
std::vector<u8> makeNv12(u32 room)
{
    std::vector<u8> picture(room);
    std::mt19937 random;
    std::generate_n(picture.begin(), width * height * 3 / 2,
                    [&] { return static_cast<u8>(random()); });
    return picture;
}

// Does not own its data.
struct Picture {
    AVPixelFormat format;
    int width;
    int height;
    u8 *data;
};

/** The same work by libswscale, from one picture to another. */
bench::Work bySwscale(const Picture &from, const Picture &to)
{
    // Work is a std::function and must be copyable, so the copies share the context and the last
    // one frees it.
    std::shared_ptr<SwsContext> context(
        sws_getContext(from.width, from.height, from.format, to.width, to.height, to.format,
                       SWS_FAST_BILINEAR, nullptr, nullptr, nullptr),
        sws_freeContext);
    return [=] {
        auto planesOf = [](const Picture &picture, u8 *planes[4], int strides[4]) {
            planes[0] = picture.data;
            // In NV12 the interleaved chroma follows the luma directly and has rows of the same
            // length. BGR24 has a single plane, so its second entry goes unused.
            planes[1] = picture.data + picture.width * picture.height;
            strides[0] = picture.format == AV_PIX_FMT_NV12 ? picture.width : picture.width * 3;
            strides[1] = picture.width;
        };
        u8 *source[4] = {}, *destination[4] = {};
        int sourceStrides[4] = {}, destinationStrides[4] = {};
        planesOf(from, source, sourceStrides);
        planesOf(to, destination, destinationStrides);
        sws_scale(context.get(), source, sourceStrides, 0, from.height, destination,
                  destinationStrides);
    };
}

} // namespace

BENCH(Nv12ToBmp)
{
    std::vector<u8> picture = makeNv12(bmpSize);
    std::vector<u8> bmp(bmpSize);
    bench::compare(
        "NV12 to BMP, 1920 x 1080",
        [&] { // replaces the picture: later rounds convert other bytes
            u32 length = 0;
            SAL_nv12Tobmp(picture.data(), width, height, bmpSize, &length);
        },
        "libswscale",
        bySwscale({AV_PIX_FMT_NV12, width, height, picture.data()},
                  {AV_PIX_FMT_BGR24, width, height, bmp.data()}));
}

BENCH(BmpToNv12)
{
    std::vector<u8> bmp = makeNv12(bmpSize);
    std::vector<u8> nv12(width * height * 3 / 2);
    u32 length = 0;
    // Turns the random NV12 into a BMP within the same buffer, which gives the laps below a valid
    // file to read.
    SAL_nv12Tobmp(bmp.data(), width, height, bmpSize, &length);
    bench::compare(
        "BMP to NV12, 1920 x 1080",
        [&] {
            u32 w, h;
            SAL_bmpPicDec(bmp.data(), length, nv12.data(), &w, &h);
        },
        "libswscale",
        bySwscale({AV_PIX_FMT_BGR24, width, height, bmp.data() + bmpHeader},
                  {AV_PIX_FMT_NV12, width, height, nv12.data()}));
}

BENCH(FaceDownSampling)
{
    // A third of the source in both directions.
    constexpr u32 smallWidth = 640;
    constexpr u32 smallHeight = 360;
    std::vector<u8> picture = makeNv12(width * height * 3 / 2);
    std::vector<u8> small(smallWidth * smallHeight * 3 / 2);
    ZORDS_FRAME_PRM prm = {picture.data(), width,      height,     width, 0,
                           small.data(),   smallWidth, smallHeight};
    bench::compare(
        "1920 x 1080 to 640 x 360 for faces", [&] { ZORDS_DownSmpOneFrame_NV12(&prm); },
        "libswscale",
        bySwscale({AV_PIX_FMT_NV12, width, height, picture.data()},
                  {AV_PIX_FMT_NV12, smallWidth, smallHeight, small.data()}));
}
