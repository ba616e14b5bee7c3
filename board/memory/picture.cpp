// Pictures in media memory, and drawing one into another.
#include "board/memory/picture.h"

#include <algorithm>
#include <cstring>

#include "board/memory/blocks.h"
#include "picture/colour_pixel.h"
#include "platform/align.h"

namespace board {
namespace {

// Bytes that makeFrame adds to a block beyond the room for the planes.
constexpr u32 blockRest = 512;

struct PlaneLayout {
    u32 across; // luma columns for each pixel
    u32 down;   // luma lines for each line
    u32 pixelBytes;
};

struct FormatLayout {
    u32 format;
    PlaneLayout planes[3];
};

constexpr PlaneLayout lumaPlane = {1, 1, 1};
// Its pixelBytes of 0 ends the loop over the planes in openPicture.
constexpr PlaneLayout noPlane = {};

constexpr FormatLayout layouts[] = {
    {SOC_FORMAT_NV12, {lumaPlane, {2, 2, 2}, noPlane}},
    {SOC_FORMAT_NV12_CAPTURE, {lumaPlane, {2, 2, 2}, noPlane}},
    {SOC_FORMAT_GREY, {lumaPlane, noPlane, noPlane}},
    {SOC_FORMAT_ARGB, {{1, 1, 4}, noPlane, noPlane}},
    {SOC_FORMAT_ARGB4444, {{1, 1, 2}, noPlane, noPlane}},
    {SOC_FORMAT_I420, {lumaPlane, {2, 2, 1}, {2, 2, 1}}},
    {SOC_FORMAT_YUV422, {lumaPlane, {2, 1, 2}, noPlane}},
};

/** Turned pictures are drawn in strips this wide, whose source lines stay in the cache. */
constexpr u32 stripWidth = 32;

// Here `across` holds source rows and `down` source columns. A result line takes one pixel from
// each of many source lines, so the line pointers of a strip are looked up once and then read
// column by column.
template <u32 Bytes>
void drawTurned(const std::vector<u32> &across, const std::vector<u32> &down, const Plane &source,
                u8 *corner, u32 stride)
{
    for (u32 strip = 0; strip < across.size(); strip += stripWidth) {
        const u8 *lines[stripWidth];
        // The last strip may be narrower: a width of 1080 makes 33 strips of 32 and one of 24.
        u32 count = std::min<u32>(stripWidth, across.size() - strip);
        for (u32 x = 0; x < count; x++)
            lines[x] = source.line(across[strip + x]);
        u8 *line = corner + strip * Bytes;
        for (u32 column : down) {
            for (u32 x = 0; x < count; x++)
                memcpy(line + x * Bytes, lines[x] + column * Bytes, Bytes);
            line += stride;
        }
    }
}

template <u32 Bytes>
void drawUpright(const std::vector<u32> &across, const std::vector<u32> &down, const Plane &source,
                 u8 *corner, u32 stride)
{
    // True when the columns are consecutive, so that one memcpy can take the line. The distance
    // alone is not enough: 0, 0, 2, 3 also spans 3, but does not rise strictly. Mirrored columns
    // fail because the subtraction wraps. `across` must not be empty, which PlaneMap::draw sees
    // to.
    bool isWhole = across.back() - across.front() == across.size() - 1 &&
                   std::ranges::is_sorted(across, std::ranges::less_equal());
    u32 width = across.size();
    for (u32 y = 0; y < down.size(); y++) {
        const u8 *from = source.line(down[y]);
        u8 *line = corner + size_t(stride) * y;
        // When scaling up repeats a source row, the result line above already holds the same
        // pixels and is copied instead of being gathered again.
        if (isWhole)
            memcpy(line, from + across.front() * Bytes, width * Bytes);
        else if (y > 0 && down[y] == down[y - 1])
            memcpy(line, line - stride, width * Bytes);
        else
            for (u32 x = 0; x < width; x++)
                memcpy(line + x * Bytes, from + across[x] * Bytes, Bytes);
    }
}

void resample(std::vector<u32> &axis, u32 size)
{
    if (axis.empty() || axis.size() == size)
        return;
    std::vector<u32> result(size);
    // Takes the source pixel under the middle of each result pixel. From 8 to 4 the indexes are 1,
    // 3, 5, 7; from 4 to 8 they begin 0, 0, 1, 1. The index stays below the old size, and the
    // product is made in 64 bits.
    for (u32 i = 0; i < size; i++)
        result[i] = axis[u64(2 * i + 1) * axis.size() / (2 * size)];
    axis = std::move(result);
}

void cut(std::vector<u32> &axis, u32 start, u32 size)
{
    // start + size must not exceed the length: resize would fill the rest with zeros, which are
    // valid indexes of the first column or row.
    axis.erase(axis.begin(), axis.begin() + start);
    axis.resize(size);
}

} // namespace

bool Region::isInside(u32 pictureWidth, u32 pictureHeight) const
{
    // Added in 64 bits, since x = 0xFFFFFFFF with a width of 2 would wrap to 1 and seem to fit.
    return u64(x) + width <= pictureWidth && u64(y) + height <= pictureHeight;
}

std::optional<Picture> openPicture(const PicturePlace &place)
{
    auto layout = std::ranges::find(layouts, place.format, &FormatLayout::format);
    if (layout == std::end(layouts) || place.width == 0 || place.height == 0)
        return {};

    Picture picture = {place.width, place.height, place.format, {}};
    // Where the next plane begins if the place gives 0 as its address: directly behind the lines
    // of the plane before.
    u32 follows = 0;
    for (u32 i = 0; i < picture.planes.size() && layout->planes[i].pixelBytes; i++) {
        const PlaneLayout &plane = layout->planes[i];
        u32 width = place.width / plane.across;
        u32 height = place.height / plane.down;
        u64 lineBytes = u64(width) * plane.pixelBytes;
        u32 stride = place.lineOffset[i];
        // Later planes derive their stride from the first, gaps included: with 1920 for luma, the
        // chroma pairs of NV12 get 1920 * 2 / 2 = 1920 and each chroma plane of I420 gets 1920 * 1
        // / 2 = 960.
        if (stride == 0)
            stride =
                i == 0 ? lineBytes : picture.planes[0].stride * plane.pixelBytes / plane.across;
        u32 phyAddr = place.phyAddr[i] ? place.phyAddr[i] : follows;
        follows = phyAddr + stride * height;
        // A picture one pixel wide or high has no halved chroma. That plane stays empty and the
        // picture still opens; this also keeps `height - 1` below from wrapping.
        if (width == 0 || height == 0)
            continue;
        // The last line counts without its gap, so a picture may end exactly where its memory
        // ends.
        u8 *data = memoryAt(phyAddr, u64(stride) * (height - 1) + lineBytes);
        if (!data || stride < lineBytes)
            return {};
        picture.planes[i] = {data, width, height, stride, plane.pixelBytes};
    }
    // Halving the height and doubling the stride skips every second chroma line, so the code that
    // draws can treat both layouts alike: 1080 chroma lines become 540.
    if (place.format == SOC_FORMAT_YUV422) {
        picture.planes[1].height /= 2;
        picture.planes[1].stride *= 2;
    }
    return picture;
}

std::optional<Picture> openPicture(const SOC_VIDEO_FRAME &frame)
{
    PicturePlace place = {frame.pixelFormat, frame.width, frame.height, {}, {}};
    if (place.width == 0 || place.height == 0) { // some callers fill only the planes
        place.width = frame.planeWidth[0];
        place.height = frame.planeHeight[0];
    }
    std::copy_n(frame.phyAddr, 3, place.phyAddr);
    std::copy_n(frame.lineOffset, 3, place.lineOffset);
    return openPicture(place);
}

// The chroma pairs begin right behind width * height luma bytes. The picture only points into
// `nv12`, which must outlive it.
Picture pictureOver(u8 *nv12, u32 width, u32 height)
{
    return {width,
            height,
            SOC_FORMAT_NV12,
            {{{nv12, width, height, width, 1},
              {nv12 + size_t(width) * height, width / 2, height / 2, width, 2}}}};
}

std::optional<Picture> describeFrame(SOC_VIDEO_FRAME &frame, const FrameInfo &info, u32 block)
{
    // An alignment of 0 counts as 1. A width of 1080 aligned to 16 gives lines of 1088 bytes.
    u32 lineOffset = dsp::alignUp(info.width, std::max(info.alignment, 1U));
    u32 phyAddr = blockPhyAddr(block);
    u32 chromaHeight = info.format == SOC_FORMAT_YUV422 ? info.height : info.height / 2;
    // Checked before the record is touched. NV12 at 1920 x 1080 with lines of 1920 bytes needs
    // 1920 * (1080 + 540) = 3110400 bytes.
    if (phyAddr == 0 || u64(lineOffset) * (info.height + chromaHeight) > blockSize(block))
        return {};

    frame.signature = SOC_FRAME_SIGNATURE;
    frame.next = nullptr;
    frame.ddrId = 0; // any other value would choose the second memory chip for the library
    frame.pixelFormat = info.format;
    frame.width = info.width;
    frame.height = info.height;
    frame.frameCount = info.frameCount;
    frame.timeUs = info.timeUs;
    frame.planeWidth[0] = info.width;
    frame.planeWidth[1] = info.width / 2;
    frame.planeHeight[0] = info.height;
    frame.planeHeight[1] = chromaHeight;
    frame.lineOffset[0] = frame.lineOffset[1] = lineOffset;
    frame.phyAddr[0] = phyAddr;
    frame.phyAddr[1] = phyAddr + lineOffset * info.height;
    frame.block = block;
    // Opened from the finished record, so the planes returned are the ones that a reader of the
    // record will find.
    return openPicture(frame);
}

std::optional<Picture> makeFrame(SOC_VIDEO_FRAME &frame, const FrameInfo &info)
{
    u64 lineOffset = dsp::alignUp(info.width, std::max(info.alignment, 16U));
    // Three halves are luma and half as much chroma. For 1920 x 1080 the height is rounded up to
    // 1088, which gives 3133440 bytes and the rest of 512.
    u32 block = makeBlock(lineOffset * dsp::alignUp(info.height, 16) * 3 / 2 + blockRest);
    auto picture = describeFrame(frame, info, block);
    // On failure the block is dropped here, so the caller has a block to drop only when it got a
    // picture.
    if (!picture)
        dropBlock(block);
    return picture;
}

PictureMap::PlaneMap::PlaneMap(u32 width, u32 height) : across(width), down(height)
{
    for (u32 x = 0; x < width; x++)
        across[x] = x;
    for (u32 y = 0; y < height; y++)
        down[y] = y;
}

void PictureMap::PlaneMap::draw(const Plane &source, const Plane &destination, u32 x, u32 y) const
{
    // Scaling to nothing, or chroma of a picture one pixel wide, leaves an empty axis, whose first
    // and last element drawUpright must not read.
    if (across.empty() || down.empty())
        return;
    // The pixel size is a template argument, so the memcpy of one pixel has a constant length. x
    // and y count in pixels of this plane.
    auto run = [&]<u32 Bytes>() {
        u8 *corner = destination.line(y) + x * Bytes;
        (isTurned ? drawTurned<Bytes> : drawUpright<Bytes>)(across, down, source, corner,
                                                            destination.stride);
    };
    switch (destination.pixelBytes) {
    case 1:
        return run.template operator()<1>();
    case 2:
        return run.template operator()<2>();
    case 4:
        return run.template operator()<4>();
    }
}

PictureMap::PictureMap(u32 width, u32 height) : luma_(width, height), chroma_(width / 2, height / 2)
{
}

void PictureMap::crop(const Region &region)
{
    cut(luma_.across, region.x, region.width);
    cut(luma_.down, region.y, region.height);
    // Chroma is cut at half the place, rounded down: a region that begins at column 5 begins at
    // chroma column 2.
    cut(chroma_.across, region.x / 2, region.width / 2);
    cut(chroma_.down, region.y / 2, region.height / 2);
}

void PictureMap::turn(u32 direction)
{
    for (PlaneMap *map : {&luma_, &chroma_}) {
        if (direction & SOC_MIRROR_X)
            std::ranges::reverse(map->across);
        if (direction & SOC_MIRROR_Y)
            std::ranges::reverse(map->down);
        u32 turn = direction & ~SOC_MIRROR_XY;
        // A quarter turn makes source rows the result's columns. A picture of 4 x 2 turned by 90
        // gets across 1, 0 and down 0, 1, 2, 3: its top left pixel is the source's bottom left
        // one.
        if (turn == SOC_TURN_90 || turn == SOC_TURN_270) {
            std::swap(map->across, map->down);
            // Toggled, not set, because a second quarter turn makes the columns source columns
            // again.
            map->isTurned = !map->isTurned;
        }
        if (turn == SOC_TURN_90 || turn == SOC_TURN_180)
            std::ranges::reverse(map->across);
        if (turn == SOC_TURN_270 || turn == SOC_TURN_180)
            std::ranges::reverse(map->down);
    }
}

void PictureMap::scale(u32 width, u32 height)
{
    resample(luma_.across, width);
    resample(luma_.down, height);
    resample(chroma_.across, width / 2);
    resample(chroma_.down, height / 2);
}

void PictureMap::draw(const Picture &source, const Picture &destination, u32 x, u32 y) const
{
    luma_.draw(source.planes[0], destination.planes[0], x, y);
    for (u32 i = 1; i < destination.planes.size(); i++) {
        const Plane &plane = destination.planes[i];
        if (!plane.data)
            continue;
        // The grey case: both bytes of each chroma pair get the neutral value, over the area that
        // the mapped chroma would cover.
        if (source.planes[i].data)
            chroma_.draw(source.planes[i], plane, x / 2, y / 2);
        else
            for (u32 line = 0; line < chroma_.height(); line++)
                memset(plane.line(y / 2 + line) + x / 2 * plane.pixelBytes, dsp::neutralChroma,
                       chroma_.width() * plane.pixelBytes);
    }
}

} // namespace board
