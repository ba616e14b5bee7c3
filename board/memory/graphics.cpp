// The graphics engine: every call is done when it returns.
#include "soc/graphics.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "board/device/calls.h"
#include "board/memory/blocks.h"
#include "board/memory/picture.h"
#include "picture/colour_pixel.h"

namespace board {
namespace {

// What `openJob` takes as a source. `convert` does not look here, but names its two pairs of
// formats itself.
constexpr u32 workFormats[] = {SOC_FORMAT_NV12, SOC_FORMAT_NV12_CAPTURE, SOC_FORMAT_GREY,
                               SOC_FORMAT_I420, SOC_FORMAT_ARGB};

Region regionOf(const SOC_GFX_REGION &region)
{
    return {region.x, region.y, region.w, region.h};
}

std::optional<Picture> openImage(const SOC_GFX_IMAGE &image)
{
    PicturePlace place = {image.format, image.dim.w, image.dim.h, {}, {}};
    std::copy_n(image.p_phy_addr, 3, place.phyAddr);
    std::copy_n(image.lineoffset, 3, place.lineOffset);
    return openPicture(place);
}

// Both NV12 formats count as one when formats are compared, so a capture picture can be copied
// into a plain one and back.
u32 layoutOf(u32 format)
{
    return format == SOC_FORMAT_NV12_CAPTURE ? u32(SOC_FORMAT_NV12) : format;
}

/** Source and destination of a call; nothing when the engine does not take them. */
struct Job {
    Picture source;
    Picture destination;
};

// The destination's place is not checked here, because its size is known only after the map has
// cropped, scaled or turned. `drawAt` and `copyWithKey` do that.
std::optional<Job> openJob(const SOC_GFX_IMAGE &source, const SOC_GFX_REGION &region,
                           const SOC_GFX_IMAGE &destination)
{
    bool isKnown = std::ranges::count(workFormats, source.format) > 0;
    // Looking up the source alone is enough: a destination of the same layout is in the list as
    // well.
    if (!isKnown || layoutOf(source.format) != layoutOf(destination.format) ||
        !regionOf(region).isInside(source.dim.w, source.dim.h))
        return {};
    auto from = openImage(source);
    auto to = openImage(destination);
    if (!from || !to)
        return {};
    return {{*from, *to}};
}

/** Draws the map's result at a place; -1 when it would leave the destination. */
i32 drawAt(const PictureMap &map, const Job &job, u32 x, u32 y)
{
    const Picture &to = job.destination;
    // The map's size is the one after all its steps, so the check holds for a scaled or turned
    // result and not for the source region.
    if (!Region{x, y, map.width(), map.height()}.isInside(to.width, to.height))
        return -1;
    map.draw(job.source, to, x, y);
    return 0;
}

i32 scale(const SOC_GFX_SCALE &scale)
{
    auto job = openJob(scale.src_img, scale.src_region, scale.dst_img);
    const SOC_GFX_REGION &to = scale.dst_region;
    if (!job || !regionOf(to).isInside(scale.dst_img.dim.w, scale.dst_img.dim.h))
        return -1;
    PictureMap map(job->source.width, job->source.height);
    // The region is in source coordinates, so the crop has to come before the scaling, which then
    // stretches just that part to the destination region.
    map.crop(regionOf(scale.src_region));
    map.scale(to.w, to.h);
    return drawAt(map, *job, to.x, to.y);
}

/** Leaves out the source pixels that equal the key: only ARGB pictures are copied so. */
i32 copyWithKey(const Job &job, const SOC_GFX_COPY &copy)
{
    const SOC_GFX_REGION &region = copy.src_region;
    // `openJob` has matched the layouts, so an ARGB source means an ARGB destination, and both
    // have four bytes to a pixel in plane 0.
    if (job.source.format != SOC_FORMAT_ARGB ||
        !Region{copy.dstX, copy.dstY, region.w, region.h}.isInside(job.destination.width,
                                                                   job.destination.height))
        return -1;
    for (u32 y = 0; y < region.h; y++) {
        // The region's x counts pixels and the line is in bytes: x 10 starts 40 bytes in.
        const u8 *from = job.source.planes[0].line(region.y + y) + region.x * sizeof(u32);
        u8 *to = job.destination.planes[0].line(copy.dstY + y) + copy.dstX * sizeof(u32);
        // Here x counts bytes, in steps of one pixel. All four bytes must equal the key, alpha
        // included, for a pixel to be left out; the destination then keeps what it had. Comparing
        // and copying by bytes asks for no alignment of the lines.
        for (u32 x = 0; x < region.w * sizeof(u32); x += sizeof(u32))
            if (memcmp(from + x, &copy.colourKey, sizeof(u32)) != 0)
                memcpy(to + x, from + x, sizeof(u32));
    }
    return 0;
}

i32 copy(const SOC_GFX_COPY &copy)
{
    auto job = openJob(copy.src_img, copy.src_region, copy.dst_img);
    if (!job)
        return -1;
    // Key 0 stands for a plain copy, so pixels of four zero bytes can't be left out. The plain way
    // also takes the formats that have no key.
    if (copy.colourKey != 0)
        return copyWithKey(*job, copy);
    PictureMap map(job->source.width, job->source.height);
    map.crop(regionOf(copy.src_region));
    return drawAt(map, *job, copy.dstX, copy.dstY);
}

void convertToArgb(const Picture &from, const Picture &to)
{
    const Plane &pairs = from.planes[1];
    const dsp::Chroma chroma(dsp::nv12Chroma(pairs.data, pairs.stride), from.width, from.height);
    for (u32 y = 0; y < from.height; y++)
        dsp::convertRow(from.planes[0].line(y), chroma.row(y), from.width,
                        dsp::intoBgr<4>(to.planes[0].line(y), 255));
}

void convertToNv12(const Picture &from, const Picture &to)
{
    for (u32 y = 0; y < from.height; y++) {
        bool hasChroma = y % 2 == 0 && y + 1 < from.height;
        dsp::convertBgrRow<4>(from.planes[0].line(y), from.width, to.planes[0].line(y),
                              hasChroma ? to.planes[1].line(y / 2) : nullptr);
    }
}

i32 convert(const SOC_GFX_CONVERT &convert)
{
    auto from = openImage(convert.src_img);
    auto to = openImage(convert.dst_img);
    // Nothing is scaled here, so both sizes must agree. One chroma pair covers two by two pixels,
    // hence the least width and height.
    if (!from || !to || from->width != to->width || from->height != to->height || from->width < 2 ||
        from->height < 2)
        return -1;
    // The layouts decide, so a capture picture converts like plain NV12 in both directions. Equal
    // layouts, grey and I420 end in -1.
    u32 source = layoutOf(from->format);
    u32 destination = layoutOf(to->format);
    if (source == SOC_FORMAT_NV12 && destination == SOC_FORMAT_ARGB)
        convertToArgb(*from, *to);
    else if (source == SOC_FORMAT_ARGB && destination == SOC_FORMAT_NV12)
        convertToNv12(*from, *to);
    else
        return -1;
    return 0;
}

} // namespace
} // namespace board

using namespace board;

i32 hd_gfx_scale(const SOC_GFX_SCALE *record)
{
    if (auto refused = noteCall("hd_gfx_scale", *record))
        return *refused;
    return scale(*record);
}

// Does the same work as `hd_gfx_scale` and ignores its second argument; only the name noted for
// the call differs.
i32 vendor_gfx_scale_dma_flush(const SOC_GFX_SCALE *record, u32)
{
    if (auto refused = noteCall("vendor_gfx_scale_dma_flush", *record))
        return *refused;
    return scale(*record);
}

i32 hd_gfx_copy(const SOC_GFX_COPY *record)
{
    if (auto refused = noteCall("hd_gfx_copy", *record))
        return *refused;
    return copy(*record);
}

i32 vendor_gfx_copy_no_flush(const SOC_GFX_COPY *record)
{
    if (auto refused = noteCall("vendor_gfx_copy_no_flush", *record))
        return *refused;
    return copy(*record);
}

i32 hd_gfx_rotate(const SOC_GFX_TURN *record)
{
    if (auto refused = noteCall("hd_gfx_rotate", *record))
        return *refused;
    auto job = openJob(record->src_img, record->src_region, record->dst_img);
    if (!job)
        return -1;
    PictureMap map(job->source.width, job->source.height);
    // Cropped before the turn, since the region is given in the source's own directions. `drawAt`
    // then checks the turned size at the destination.
    map.crop(regionOf(record->src_region));
    map.turn(record->direction);
    return drawAt(map, *job, record->dstX, record->dstY);
}

i32 hd_gfx_color_transform(const SOC_GFX_CONVERT *record)
{
    if (auto refused = noteCall("hd_gfx_color_transform", *record))
        return *refused;
    return convert(*record);
}

i32 vendor_gfx_grph_trigger(const SOC_GFX_CURVE *record)
{
    if (auto refused = noteCall("vendor_gfx_grph_trigger", *record))
        return *refused;
    const SOC_GFX_CURVE::Plane &plane = record->source;
    // Only one plane is named, so it is opened as a grey picture, whatever picture it may belong
    // to.
    auto luma = openPicture(
        {SOC_FORMAT_GREY, plane.width, plane.height, {plane.phyAddr}, {plane.lineOffset}});
    // One byte for each value of a pixel: with all 256 in live memory, no pixel can index past the
    // table.
    const u8 *curve = memoryAt(record->curve, 256);
    if (record->command != SOC_GFX_CURVE_COMMAND || !luma || !curve)
        return -1;
    // Works in place: each byte is replaced by its entry, so a pixel of 16 becomes `curve[16]`.
    // Bytes between the width and the line offset stay as they are.
    for (u32 y = 0; y < plane.height; y++)
        for (u8 &value : std::span(luma->planes[0].line(y), plane.width))
            value = curve[value];
    return 0;
}
