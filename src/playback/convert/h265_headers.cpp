// Reads the headers of H.265 units as far as playback needs them.
#include <algorithm>
#include <cstdlib>

#include "pack/video_codec.h"
#include "playback/convert/video_headers.h"

using namespace dsp;

namespace {

constexpr u32 headerSize = 2;

/** The unit behind its header; its emulation-prevention bytes are gone. */
ByteReader openUnit(u8 *data, i32 length)
{
    const u32 size = static_cast<u32>(length);
    // The call returns how many bytes it took out, and the rest has moved together in the caller's
    // buffer: 100 bytes with 2 removed leave 98 to read.
    ByteReader in({data, size - zor_H264_ebsp_to_rbsp(data, size)});
    in.skip(headerSize);
    return in;
}

// Expects the reader at the start of the profile; both callers have read 4 + 3 + 1 bits before it,
// one whole byte. The general part takes 11 bytes for the profile and 1 for the level.
void skipProfile(ByteReader &in, u32 extraLayers)
{
    constexpr u32 profileBytes = 11;
    in.skip(profileBytes + 1); // and level
    if (!extraLayers)
        return;
    const u32 present = in.half(); // two flags for each of up to eight layers
    for (u32 layer = 0; layer < extraLayers; layer++) {
        // The first layer has the top two bits: profile in bit 15, level in bit 14. With 0xC000
        // and one extra layer, 11 + 1 bytes are skipped. Three bits of extraLayers allow 7 at
        // most, so the shift stays at 2 or more.
        const u32 flags = present >> (14 - 2 * layer);
        if (flags & 2)
            in.skip(profileBytes);
        if (flags & 1)
            in.skip(1);
    }
}

bool skipScalingLists(ByteReader &in)
{
    for (u32 size = 0; size < 4; size++) {
        // The largest size, 32x32, has only the matrices 0 and 3.
        const u32 step = size == 3 ? 3 : 1;
        for (u32 matrix = 0; matrix < 6; matrix += step) {
            if (!in.bits(1)) {
                // No list of its own: a number tells how many matrices back the copied one lies, 0
                // meaning the default. It can't reach before the first: matrix 3 of the largest
                // size allows 0 or 1.
                if (in.golomb() > matrix / step)
                    return false;
                continue;
            }
            // The two larger sizes carry a separate DC value before their coefficients.
            if (size > 1)
                in.signedGolomb();
            // Gives 16, 64, 64 and 64 coefficients, as larger matrices are coded by 64 values and
            // scaled up.
            for (u32 i = 0; i < std::min(64U, 16U << 2 * size); i++)
                in.signedGolomb();
        }
    }
    return true;
}

/** Distances to the pictures that a picture refers to: earlier ones first, the nearest first. */
struct RefPictures {
    i32 distances[32];
    u32 count = 0;
};

bool OPENHEVC_decode_short_term_rps_interpret(ByteReader &in, bool isFirst, RefPictures &set)
{
    constexpr u32 tooMany = 16; // of either side
    if (!isFirst && in.bits(1)) {
        // The new set is derived from the one before it and overwrites it, so the old one is
        // copied first.
        const RefPictures before = set;
        const bool isBack = in.bits(1);
        const i32 step = static_cast<i32>((in.golomb() & 0xFFFF) + 1) * (isBack ? -1 : 1);
        set.count = 0;
        // One round more than the old set has entries: the last stands for the earlier picture
        // itself, at distance 0 plus step. From {-1, 1} and step -1 come -2, 0 and -1; the 0 is
        // this picture and is dropped, and sorting leaves {-1, -2}.
        for (u32 i = 0; i <= before.count; i++) {
            // The second bit is in the stream only when the first is 0; reading it regardless
            // would shift all that follows.
            const bool isUsed = in.bits(1) || in.bits(1);
            const i32 distance = step + (i < before.count ? before.distances[i] : 0);
            if (!isUsed || !distance)
                continue;
            if (set.count == std::size(set.distances))
                return false;
            set.distances[set.count++] = distance;
        }
        // The flags of the next set go by position, so the order must be the standard's.
        std::sort(set.distances, set.distances + set.count, [](i32 a, i32 b) {
            return (a > 0) != (b > 0) ? a < b : std::abs(a) < std::abs(b);
        });
        const u32 earlier = static_cast<u32>(std::count_if(
            set.distances, set.distances + set.count, [](i32 distance) { return distance < 0; }));
        // With at most 15 on either side a set holds up to 30 distances, which fits the array even
        // after one more round.
        return earlier < tooMany && set.count - earlier < tooMany;
    }
    // Both counts come before the first distance. Braces guarantee that they are read from left to
    // right.
    const u32 counts[] = {in.golomb(), in.golomb()};
    if (counts[0] >= tooMany || counts[1] >= tooMany)
        return false;
    set.count = 0;
    for (u32 side = 0; side < 2; side++) {
        i32 distance = 0;
        for (u32 i = 0; i < counts[side]; i++) {
            const i32 step = static_cast<i32>((in.golomb() & 0xFFFF) + 1);
            // Each step, coded less one, counts from the picture before it: earlier steps of 1 and
            // 2 give -1 and -3.
            distance += side ? step : -step;
            in.bits(1);
            set.distances[set.count++] = distance;
        }
    }
    return true;
}

/** How many pictures wait in the decoder. */
bool readLayers(ByteReader &in, u32 extraLayers)
{
    // Without the flag only the highest layer has its values in the stream, so the loop runs once.
    for (u32 layer = in.bits(1) ? 0 : extraLayers; layer <= extraLayers; layer++) {
        const u32 waiting = in.golomb(); // less one
        const u32 reordered = in.golomb();
        in.golomb();
        if (waiting > 15 || reordered > waiting)
            return false;
    }
    return true;
}

bool OPENHEVC_interpret_pps(ByteReader &in, OPENHEVC_DETAIL &detail)
{
    // The numbers of this picture parameter set and of its sequence parameter set; others are
    // refused and leave detail unchanged.
    if (in.golomb() > 3 || in.golomb() > 1)
        return false;
    in.bits(7);
    in.golomb();
    in.golomb();
    in.signedGolomb();
    in.bits(2);
    // The depth of the quantiser changes follows only when this flag is set.
    if (in.bits(1))
        in.golomb();
    for (u32 plane = 0; plane < 2; plane++)
        if (const i32 offset = in.signedGolomb(); offset < -12 || offset > 12)
            return false;
    in.bits(5);
    detail.hasEntropySync = in.bits(1);
    return true;
}

} // namespace

i32 OPENHEVC_GetNaluType(const u8 *data, i32 length)
{
    return data && length >= 2 ? static_cast<i32>(h265Codec.nal.type(data[0])) : -1;
}

i32 OPENHEVC_GetPicSizeFromSPS(u8 *data, i32 length, u32 *width, u32 *height)
{
    if (!data || length <= 0 || !width || !height)
        return -1;
    ByteReader in = openUnit(data, length);
    in.bits(4);
    const u32 extraLayers = in.bits(3);
    in.bits(1);
    skipProfile(in, extraLayers);
    in.golomb();
    // Format 3, which is 4:4:4, has one more flag before the size. The size read here is the coded
    // one, before cropping.
    if (in.golomb() == 3)
        in.bits(1);
    *width = in.golomb();
    *height = in.golomb();
    return 0;
}

i32 OPENHEVC_GetFrameTypeFromSlice(u8 *data, i32 length)
{
    constexpr i32 refused = -2;
    if (!data || length <= 0)
        return -1;
    ByteReader in = openUnit(data, length);
    const u32 type = h265Codec.nal.type(data[0]);
    // The layer's six bits span both header bytes: the lowest bit of the first and the top five of
    // the second. 0x26 0x01 gives layer 0.
    const u32 layer = length < 2 ? 0 : (data[0] & 1) << 5 | data[1] >> 3;
    const bool isKey = h265Codec.nal.isKeySlice(type);
    // The bit marks the first slice of a picture, so later slices are refused. It is read only
    // once layer and type have passed.
    if (layer || !(isKey || (type >= 1 && type <= 9)) || !in.bits(1))
        return refused;
    if (isKey)
        in.bits(1);
    in.golomb();
    const u32 sliceType = in.golomb();
    // 0 is B, 1 is P and 2 is I.
    return sliceType > 2 ? refused : static_cast<i32>(sliceType);
}

i32 OPENHEVC_GetPicSizeFromPPS(u8 *data, i32 length, OPENHEVC_INFO *info)
{
    if (!data || length <= 0 || !info || !info->detail)
        return -1;
    ByteReader in = openUnit(data, length);
    OPENHEVC_interpret_pps(in, *info->detail);
    return 0;
}

// Expects the reader behind the unit's header. Fields are read strictly in stream order, including
// those of no use here, since each one's position depends on those before it.
i32 OPENHEVC_interpret_sps(ByteReader *reader, OPENHEVC_INFO *info)
{
    if (!reader || !info || !info->detail)
        return -1;
    ByteReader &in = *reader;
    in.bits(4);
    const u32 extraLayers = in.bits(3);
    in.bits(1);
    if (extraLayers > 1)
        return -1;
    skipProfile(in, extraLayers);
    in.golomb();
    if (in.golomb() != 1) // 4:2:0
        return -1;
    const u32 width = in.golomb();
    const u32 height = in.golomb();
    u32 crop[4] = {}; // left, right, top, bottom
    if (in.bits(1))
        for (u32 &side : crop)
            side = 2 * std::min(in.golomb(), 0xFFFFU);
    if (crop[0] + crop[1] > width || crop[2] + crop[3] > height)
        return -1;
    const u32 depth = in.golomb(); // above 8
    // Luma and chroma must have the same depth, of 8 to 10 bits.
    if (in.golomb() != depth || depth > 2 || in.golomb() > 12 || !readLayers(in, extraLayers))
        return -1;

    const u32 log2Coding = in.golomb() + 3;
    // Smallest coding block plus a difference: 0 and 3 in the stream give 3 and then 6, blocks of
    // 64 pixels.
    const u32 log2Block = log2Coding + in.golomb();
    // The smallest transform must be smaller than the smallest coding block: for 3, only a coded 0
    // passes, as 0 + 2 is below 3.
    if (in.golomb() + 2 >= log2Coding)
        return -1;
    for (u32 i = 0; i < 3; i++)
        in.golomb();
    // The first bit turns scaling on, the second says that lists follow; without it the default
    // ones apply and nothing is skipped.
    if (in.bits(1) && in.bits(1) && !skipScalingLists(in))
        return -1;
    in.bits(2);
    if (in.bits(1)) { // PCM
        const u32 pcmDepth = in.bits(4) + 1;
        in.bits(4);
        in.golomb();
        in.golomb();
        in.bits(1);
        if (pcmDepth > depth + 8)
            return -1;
    }
    const u32 setCount = in.golomb();
    if (setCount > 64)
        return -1;
    // Kept across the rounds, because a set may be derived from the one before it.
    RefPictures set;
    u32 refPictures = 0;
    for (u32 i = 0; i < setCount; i++) {
        if (!OPENHEVC_decode_short_term_rps_interpret(in, i == 0, set))
            return -1;
        refPictures = std::max(refPictures, set.count);
    }
    if (in.bits(1))
        refPictures += in.golomb();
    // Checked before info is written: a refused set leaves the earlier values in place.
    if (!in.isWhole())
        return -1;

    info->width = width;
    info->height = height;
    OPENHEVC_DETAIL &detail = *info->detail;
    // A largest set of 4 and one long-term picture give 6.
    detail.refPictures = refPictures + 1;
    detail.isHighDepth = depth > 0;
    detail.log2BlockSize = log2Block;
    detail.cropLeft = crop[0];
    detail.cropRight = crop[1];
    detail.cropTop = crop[2];
    detail.cropBottom = crop[3];
    return 0;
}
