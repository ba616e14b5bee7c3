// What the analysis modules do alike with pictures. Most of them look at a part of what the
// camera's shared channel gives, in an image of their own, so that the picture is soon back; motion
// detection borrows from a channel of its own. Some save what they have looked at.
#pragma once

#include <span>

#include "platform/frame.h"
#include "vproc/dup_chan.h"

namespace dsp {

/**
 * Copies a part of a picture into the image, scaled when sizes differ, turned when the image's
 * `rotate` asks for it. CPU and engines may read it then.
 */
i32 takePart(const SAL_FRAME_BUF &picture, const SAL_CROP &part, SAL_FRAME_BUF &image);

/**
 * Takes the middle of a camera's next picture from `since` on, upright; `above` lines higher where
 * there is room. Waits up to a second. A camera that is turned has a square image.
 */
i32 takeMiddle(u32 camera, u64 since, SAL_FRAME_BUF &image, u32 above = 0);

/**
 * Whether two pictures (their `pts`) differ by what happens before the camera alone: it has not
 * slept between them, nor has the host changed what its pictures show.
 */
bool areComparable(u64 earlier, u64 later);

/** Writes a picture to a file of its own, for debug commands. */
void savePicture(const char *module, u32 number, u32 width, u32 height, std::span<const u8> pixels);

/** The next picture of an out channel; goes back at the end of the scope. */
class LentPicture {
public:
    /** Waits at most 100 ms. */
    LentPicture(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF &frame);
    ~LentPicture();
    LentPicture(const LentPicture &) = delete;
    LentPicture &operator=(const LentPicture &) = delete;

    bool isThere() const { return isThere_; }

    /** The first bytes of its pixels for the CPU; NULL when that fails. */
    u8 *map(u32 bytes);

private:
    DUP_CHAN_HANDLE *const handle_;
    SAL_FRAME_BUF &frame_;
    const bool isThere_;
    void *pixels_ = nullptr;
    u32 bytes_ = 0;
};

} // namespace dsp
