// The stamps of all encoders.
#include "board/video/stamps.h"

#include <algorithm>
#include <array>

#include "picture/colour_pixel.h"

namespace board {
namespace {

constexpr i32 refused = -1;
constexpr u32 encoderCount = 8;
// At two bytes a pixel this is room for 90112 pixels, such as 256 x 352.
constexpr u32 largestPicture = 0x2C000; // bytes

// Threads outlive main: they are never destroyed.
auto &stamps = *new std::array<std::array<Stamp, SOC_STAMP_COUNT>, encoderCount>;

constexpr bool isOpaque(u16 pixel)
{
    // The top four bits are alpha. From 8 on a pixel is drawn in full and below that not at all;
    // nothing is blended.
    return pixel >> 12 >= 8;
}

constexpr dsp::Rgb colourOf(u16 pixel)
{
    // Times 17 spreads four bits evenly over eight: 0 stays 0, 8 becomes 136 and 15 becomes 255.
    auto widen = [](u32 part) { return u8((part & 15) * 17); };
    return {widen(pixel >> 8), widen(pixel >> 4), widen(pixel)};
}

} // namespace

i32 Stamp::open(u32)
{
    std::lock_guard guard(lock_);
    isOpen_ = true;
    return 0;
}

i32 Stamp::close()
{
    std::lock_guard guard(lock_);
    // Settings and pixels stay, so a stamp that is opened and started again draws the same
    // picture.
    isOpen_ = isStarted_ = false;
    return 0;
}

i32 Stamp::set(u32 parameter, const void *record)
{
    u32 size = stampRecordSize(parameter);
    std::lock_guard guard(lock_);
    if (!isOpen_ || size == 0)
        return refused;
    if (parameter == SOC_STAMP_PICTURE_PARAM) {
        auto &picture = *static_cast<const SOC_STAMP_PICTURE *>(record);
        // Multiplied in 64 bits, so that huge sides cannot wrap round to a small size and pass the
        // check below.
        u64 pixels = u64(picture.width) * picture.height;
        if (picture.pixelFormat != SOC_FORMAT_ARGB4444 || !picture.pixels ||
            pixels * sizeof(u16) > largestPicture)
            return refused;
        auto *first = static_cast<const u16 *>(picture.pixels);
        // The pixels are copied, so the caller may reuse its memory after the call.
        pixels_.assign(first, first + pixels);
    }
    // Reached only when the record was accepted. The stored size therefore fits pixels_, which
    // draw relies on; a refused record leaves both as they were.
    settings_.set(parameter, record, size);
    return 0;
}

i32 Stamp::get(u32 parameter, void *record)
{
    u32 size = stampRecordSize(parameter);
    std::lock_guard guard(lock_);
    if (!isOpen_ || size == 0)
        return refused;
    settings_.get(parameter, record, size);
    return 0;
}

i32 Stamp::start()
{
    std::lock_guard guard(lock_);
    if (!isOpen_)
        return refused;
    isStarted_ = true;
    return 0;
}

i32 Stamp::stop()
{
    // Unlike start, this needs no open stamp.
    std::lock_guard guard(lock_);
    isStarted_ = false;
    return 0;
}

bool Stamp::isStarted()
{
    std::lock_guard guard(lock_);
    return isStarted_;
}

void Stamp::draw(const Picture &nv12)
{
    // Held for the whole drawing, so that a set on another thread cannot replace the pixels in
    // between.
    std::lock_guard guard(lock_);
    auto size = settings_.get<SOC_STAMP_PICTURE>(SOC_STAMP_PICTURE_PARAM);
    auto place = settings_.get<SOC_STAMP_PLACE>(SOC_STAMP_PLACE_PARAM);
    // The place must lie inside the picture before the subtractions below, which would wrap round
    // in unsigned numbers.
    if (!isStarted_ || place.x >= nv12.width || place.y >= nv12.height)
        return;
    // What sticks out on the right or at the bottom is cut off.
    u32 width = std::min(size.width, nv12.width - place.x);
    u32 height = std::min(size.height, nv12.height - place.y);
    for (u32 row = 0; row < height; row++) {
        // Lines of the stamp lie size.width apart, even when fewer pixels of them are drawn.
        const u16 *pixels = &pixels_[size_t(row) * size.width];
        u32 y = place.y + row;
        u8 *luma = nv12.planes[0].line(y) + place.x;
        for (u32 i = 0; i < width; i++)
            if (isOpaque(pixels[i]))
                luma[i] = dsp::lumaOf(colourOf(pixels[i]));
        // One chroma line serves two luma lines, so only even lines of the picture set it.
        if (y % 2 != 0 || y / 2 >= nv12.planes[1].height)
            continue;
        u8 *chroma = nv12.planes[1].line(y / 2);
        // Starts at the first even column of the picture: with place.x = 5, i starts at 1 and x is
        // 6, so U goes to byte 6 and V to byte 7. That one pixel decides the colour of its block
        // of 2 x 2.
        for (u32 i = place.x % 2; i < width; i += 2)
            if (u32 x = place.x + i; isOpaque(pixels[i]) && x / 2 < nv12.planes[1].width) {
                chroma[x] = dsp::uOf(colourOf(pixels[i]));
                chroma[x + 1] = dsp::vOf(colourOf(pixels[i]));
            }
    }
}

Stamp &stampOf(u32 encoder, u32 id)
{
    // Neither number is checked here: the encoder must be below encoderCount and the id one of the
    // SOC_STAMP_COUNT ids from SOC_FIRST_STAMP on.
    return stamps[encoder][id - SOC_FIRST_STAMP];
}

bool hasStamps(u32 encoder)
{
    // Each stamp is asked under its own lock, so the answer may be out of date at once. That does
    // no harm, as draw checks again.
    return std::ranges::any_of(stamps[encoder], &Stamp::isStarted);
}

void drawStamps(u32 encoder, const Picture &nv12)
{
    // Where stamps overlap, the one with the higher id covers the others.
    for (Stamp &stamp : stamps[encoder])
        stamp.draw(nv12);
}

} // namespace board
