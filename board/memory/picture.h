// Pictures in media memory: the planes behind a frame record, and how the units scale, crop, turn
// and mirror them.
//
//     PictureMap map(source.width, source.height);
//     map.crop(window);
//     map.turn(SOC_TURN_90);
//     map.scale(1080, 1920);
//     map.draw(source, destination);
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "dsp/types.h"
#include "soc/memory.h"

namespace board {

struct Region {
    u32 x;
    u32 y;
    u32 width;
    u32 height;

    bool isInside(u32 pictureWidth, u32 pictureHeight) const;
};

/** One plane; a pair of chroma bytes is one pixel of it. */
struct Plane {
    u8 *data;
    u32 width;
    u32 height;
    u32 stride;     // bytes from line to line
    u32 pixelBytes; // 1, 2 or 4

    u8 *line(u32 y) const { return data + size_t(stride) * y; }
};

/** The planes of a picture; those that the format lacks are empty. */
struct Picture {
    u32 width;
    u32 height;
    u32 format;
    std::array<Plane, 3> planes;
};

/** Where a picture lies: what frame records and the graphics engine's images have in common. */
struct PicturePlace {
    u32 format;
    u32 width;
    u32 height;
    u32 phyAddr[3];    // 0 for planes that follow the one before
    u32 lineOffset[3]; // 0 for lines without a gap
};

/**
 * Opens a picture; nothing when the format is unknown or a plane leaves its live memory. The
 * chroma of 4:2:2 is shown as that of 4:2:0: every second line of it.
 */
std::optional<Picture> openPicture(const PicturePlace &place);
std::optional<Picture> openPicture(const SOC_VIDEO_FRAME &frame);

/** An NV12 picture in ordinary memory, lines without gaps. */
Picture pictureOver(u8 *nv12, u32 width, u32 height);

/** What a unit gives out. */
struct FrameInfo {
    u32 width;
    u32 height;
    u64 frameCount;
    u64 timeUs;
    u32 format = SOC_FORMAT_NV12;
    u32 alignment = 16; // of the line offset, in bytes
};

/** Fills a record as every unit does, for a picture in this block; nothing when it has no room. */
std::optional<Picture> describeFrame(SOC_VIDEO_FRAME &frame, const FrameInfo &info, u32 block);

/**
 * The same with a new block outside the quotas: the caller paints the planes and drops the block
 * in the end. Nothing when memory is full.
 */
std::optional<Picture> makeFrame(SOC_VIDEO_FRAME &frame, const FrameInfo &info);

/**
 * Which pixel of a source each pixel of a result shows: steps add up, then one pass draws them.
 * Each scaling takes the nearest pixel. Chroma is a picture of half the size, rounded down.
 */
class PictureMap {
public:
    PictureMap(u32 width, u32 height);

    void crop(const Region &region); // must lie inside; counts in the result so far
    void turn(u32 direction);        // a direction word: mirrored first, then turned clockwise
    void scale(u32 width, u32 height);

    u32 width() const { return luma_.width(); }
    u32 height() const { return luma_.height(); }

    /**
     * Draws the result with its corner at (x, y), where it must fit. Both pictures have the same
     * layout, or the source is grey: it gets neutral chroma.
     */
    void draw(const Picture &source, const Picture &destination, u32 x = 0, u32 y = 0) const;

private:
    /** For one plane: the source's column and row behind each column and row of the result. */
    struct PlaneMap {
        std::vector<u32> across; // source columns; rows when turned by 90 or 270 degrees
        std::vector<u32> down;
        bool isTurned = false;

        PlaneMap(u32 width, u32 height);
        u32 width() const { return across.size(); }
        u32 height() const { return down.size(); }
        void draw(const Plane &source, const Plane &destination, u32 x, u32 y) const;
    };

    PlaneMap luma_;
    PlaneMap chroma_;
};

} // namespace board
