// The face-region enhancement library: raises the luma of the region.
#include "soc/face_enhancement.h"

#include <algorithm>
#include <new>

#include "board/device/calls.h"

namespace board {
namespace {

// Brightens one region of a picture in the caller's own buffer. The caller asks for the memory
// size, lets Create place the levels in memory of its own, may change them with SetConfig, and
// then calls Process for each picture. The handle is that memory, so nothing is allocated or freed
// here, and it must stay in place as long as the handle is used. A result ordered through noteCall
// or countCall is returned in place of the work.
constexpr u32 failure = 0;
constexpr u32 memorySize = 4096;
constexpr u32 version = 0x01000000;
constexpr u32 highestLevel = 10;
constexpr u32 brightest = 235;

/** Lies at the start of the caller's memory. */
struct Levels {
    u32 white = 5;
    u32 fill = 0;
};

// Regions are fractions of the picture, so 1 is its far edge. This check keeps the loops of
// brighten within the picture; NaN fails the comparisons and is refused too.
bool isInside(const NORM_RECT &region)
{
    return region.x >= 0 && region.y >= 0 && region.w > 0 && region.h > 0 &&
           region.x + region.w <= 1 && region.y + region.h <= 1;
}

void brighten(const FBE_PICTURE &picture, const NORM_RECT &region, u32 white)
{
    // Fractions are cut to whole pixels, and the right and bottom edges are exclusive: x 0.25 and
    // w 0.5 of 1920 give columns 480 to 1439.
    const u32 left = region.x * picture.width;
    const u32 right = (region.x + region.w) * picture.width;
    const u32 bottom = (region.y + region.h) * picture.height;
    for (u32 y = region.y * picture.height; y < bottom; y++) {
        u8 *line = static_cast<u8 *>(picture.luma) + size_t(picture.pitch) * y;
        // Level 5 adds 20: 100 becomes 120 and 230 stops at 235. The outer maximum keeps a pixel
        // of 240, which the limit alone would darken.
        for (u32 x = left; x < right; x++)
            line[x] = std::max<u32>(line[x], std::min(line[x] + 4 * white, brightest));
    }
}

} // namespace
} // namespace board

using namespace board;

u32 ZOR_FBE_GetMemSize(const FBE_ABILITY *ability, FBE_MEMORY *memory)
{
    if (auto ordered = noteCall("ZOR_FBE_GetMemSize", *ability))
        return *ordered;
    memory->size = memorySize;
    return FBE_SUCCESS;
}

u32 ZOR_FBE_Create(const FBE_ABILITY *ability, const FBE_MEMORY *memory, void **handle,
                   void *address)
{
    if (auto ordered = noteCall("ZOR_FBE_Create", *ability))
        return *ordered;
    // The address must be the one in the memory record, with at least the size that GetMemSize
    // gave.
    if (!address || memory->address != address || memory->size < memorySize)
        return failure;
    *handle = new (address) Levels;
    return FBE_SUCCESS;
}

u32 ZOR_FBE_GetConfig(void *handle, i32 item, void *value, i32 size)
{
    if (auto ordered = noteCall("ZOR_FBE_GetConfig", item))
        return *ordered;
    if (!handle || item != FBE_GET_VERSION || size != sizeof(version))
        return failure;
    *static_cast<u32 *>(value) = version;
    return FBE_SUCCESS;
}

u32 ZOR_FBE_SetConfig(void *handle, i32 item, const void *value, i32 size)
{
    // Checked before the call is noted, because noting reads the record. A call refused here is
    // therefore not noted and gets no ordered result.
    if (!handle || item != FBE_SET_KEY || size != sizeof(FBE_CONFIG))
        return failure;
    const auto &config = *static_cast<const FBE_CONFIG *>(value);
    if (auto ordered = noteCall("ZOR_FBE_SetConfig", config))
        return *ordered;
    auto &levels = *static_cast<Levels *>(handle);
    if (config.value > highestLevel)
        return failure;
    if (config.key == FBE_WHITE_LEVEL)
        levels.white = config.value;
    else if (config.key == FBE_FILL_LEVEL)
        levels.fill = config.value;
    else
        return failure;
    return FBE_SUCCESS;
}

u32 ZOR_FBE_Process(void *handle, const FBE_IN *in, i32 inSize, FBE_OUT *out, i32 outSize)
{
    if (auto ordered = countCall("ZOR_FBE_Process"))
        return *ordered;
    if (!handle || inSize != sizeof(*in) || outSize != sizeof(*out))
        return failure;
    // A region that does not fit has an answer of its own, apart from the failure for a wrong
    // handle or size.
    if (in->regionCount != 1 || !isInside(in->region))
        return FBE_CANNOT_USE;
    brighten(in->picture, in->region, static_cast<Levels *>(handle)->white);
    return FBE_SUCCESS;
}
