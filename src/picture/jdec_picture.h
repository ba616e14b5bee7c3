// How a software decoder leaves a picture in the caller's buffer: NV12 at the stride that the
// caller's alignment asks for.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

namespace dsp {

struct DecodedLayout {
    /** Odd sides lose their last column or row. */
    DecodedLayout(u32 pictureWidth, u32 pictureHeight, u32 align);

    u64 lumaSize() const { return u64(stride) * height; }
    u64 size() const { return lumaSize() * 3 / 2; }

    /** Whether there is a picture at all, and the buffer has room for it. */
    bool fits(const SAL_FRAME_BUF &out) const { return size() > 0 && size() <= out.bufLen; }

    /** Fills the caller's descriptor in. */
    void describe(SAL_FRAME_BUF &out) const;

    u32 width;
    u32 height;
    u32 stride;
};

} // namespace dsp
