// Layout of decoded pictures, shared by the software decoders.
#include "picture/jdec_picture.h"

#include <algorithm>

#include "platform/align.h"

namespace dsp {
namespace {

constexpr u32 leastAlign = 2; // chroma comes in pairs

} // namespace

DecodedLayout::DecodedLayout(u32 pictureWidth, u32 pictureHeight, u32 align)
    : width(alignDown(pictureWidth, 2)), height(alignDown(pictureHeight, 2)), stride(width)
{
    if (align > leastAlign)
        stride = (width + align - 1) & (0 - align);
}

void DecodedLayout::describe(SAL_FRAME_BUF &out) const
{
    layOutNv12(out, width, height, stride);
    out.align = std::max<u32>(out.align, leastAlign);
    out.bufLen = size();
    out.dataFormat = SAL_FORMAT_NV12;
}

} // namespace dsp
