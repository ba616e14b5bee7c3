// Copies of the private descriptors of a stream, which the converters hand on as they came.
#pragma once

#include <algorithm>
#include <span>

#include "pack/byte_writer.h"
#include "pack/descriptor.h"
#include "playback/demux/stream_info.h"

namespace dsp {

/** Also nothing, such as a descriptor that the stream lacks. */
inline void copyTo(ByteWriter &out, std::span<const u8> data)
{
    if (!data.empty())
        out.copy(data.data(), static_cast<u32>(data.size()));
}

class DescriptorCopies {
public:
    /** Takes the descriptors of an area; one that is cut ends it. */
    void read(std::span<const u8> area)
    {
        while (area.size() >= 2) {
            const u32 index = area[0] - DSC_TAG_BASIC;
            const bool isKnown = index < std::size(sizes);
            const u32 size = isKnown ? sizes[index] : area[1] + 2;
            if (size > area.size() || (!area[0] && (area[1] == 1 || area[1] == 2)))
                return;
            if (isKnown) {
                std::copy_n(area.data(), size, copies_[index]);
                seen_ |= 1U << index;
            }
            area = area.subspan(size);
        }
    }

    /** Empty when there was none. */
    std::span<const u8> find(DSC_TAG tag) const
    {
        const u32 index = tag - DSC_TAG_BASIC;
        return {copies_[index], seen_ >> index & 1 ? sizes[index] : 0};
    }
    bool isEmpty() const { return !seen_; }

private:
    static constexpr u32 sizes[] = {basicDescriptorSize, deviceDescriptorSize,
                                    videoDescriptorSize, audioDescriptorSize,
                                    clipDescriptorSize,  streamDescriptorSize};

    u8 copies_[std::size(sizes)][deviceDescriptorSize] = {};
    u32 seen_ = 0;
};

} // namespace dsp
