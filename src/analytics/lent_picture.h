// What the analysis modules do alike with their out channels: they set them up, and borrow a
// picture in each cycle. Some only want its middle, or save what they have looked at.
#pragma once

#include <span>

#include "capture/capt_geometry.h"
#include "platform/frame.h"
#include "vproc/dup_chan.h"

namespace dsp {

/**
 * Sets up an out channel that has just been asked for. One that refuses is given back, and its
 * handle becomes NULL: the next start asks for another.
 */
i32 setUpChannel(DUP_CHAN_HANDLE *&handle, const DUP_OUT_ATTR &attr,
                 const DUP_CROP_ATTR &crop = {});

/**
 * The same with a channel of its own for a module that reads pictures once a second, from the
 * visible camera (source 0) or the USB camera (1). Nothing to do for a handle that has one.
 */
i32 openSlowChannel(DUP_CHAN_HANDLE *&handle, u32 modId, u32 source, DUP_OUT_ATTR attr,
                    const DUP_CROP_ATTR &crop = {});

/** The middle of a camera's pictures as frame distribution has them. */
DUP_CROP_ATTR middleOf(const VIDEO_MATRIX_INFO &camera, u32 width, u32 height);

/** Copies the middle of a picture, which must not be smaller than the other. */
i32 copyMiddle(const SAL_FRAME_BUF &picture, const SAL_FRAME_BUF &image);

/** Writes a picture to a file of its own, for debug commands. */
void savePicture(const char *module, u32 number, u32 width, u32 height, std::span<const u8> pixels);

/** The next picture of an out channel; goes back at the end of the scope. */
class LentPicture {
public:
    /** Waits up to a second. */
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
