// The 2D-code library, over the board's reader of codes.
#include <algorithm>
#include <cstring>
#include <new>

#include "board/analytics/analysis_memory.h"
#include "board/device/calls.h"
#include "board/video/codec.h"

namespace {

// Answers the ZORTDCL calls with the code finder of the board's codecs. The caller asks for the
// memory size, supplies the block, has ZORTDCL_Create build the reader in it, and then passes
// pictures to ZORTDCL_Process. Every call is first reported to noteCall, and a result ordered
// there is returned in place of the work.
struct CodeReader {
    ZORTDCL_SIZE largest;
};

} // namespace

i32 ZORTDCL_GetMemSize(const ZORTDCL_SIZE *, SOC_ANALYSIS_MEMORY table[])
{
    if (auto ordered = board::noteCall("ZORTDCL_GetMemSize"))
        return *ordered;
    board::askForMemory<CodeReader>(table);
    return ZORTDCL_OK;
}

i32 ZORTDCL_Create(const ZORTDCL_SIZE *size, SOC_ANALYSIS_MEMORY table[], void **handle)
{
    if (auto ordered = board::noteCall("ZORTDCL_Create", *size))
        return *ordered;
    // The reader is built inside the caller's block, so without one there is nothing to create.
    if (!table[0].base)
        return ZORTDCL_ERROR;
    *handle = new (table[0].base) CodeReader{*size};
    return ZORTDCL_OK;
}

i32 ZORTDCL_Process(void *handle, u32, const ZORTDCL_PICTURE *picture, u32 pictureSize,
                    CODE_RESULT *result, u32 resultSize, u32 *length)
{
    if (auto ordered = board::noteCall("ZORTDCL_Process", *picture))
        return *ordered;
    auto *reader = static_cast<CodeReader *>(handle);
    // Both structure sizes must match exactly, and a picture may be as large as the size given at
    // creation but no larger.
    if (!reader || !picture->luma || pictureSize != sizeof(*picture) ||
        resultSize != sizeof(*result) || picture->width > reader->largest.width ||
        picture->height > reader->largest.height)
        return ZORTDCL_ERROR;
    *length = 0;
    board::Plane luma = {const_cast<u8 *>(picture->luma), picture->width, picture->height,
                         picture->stride, 1};
    auto codes = board::codecs().findCodes(luma);
    if (codes.empty())
        return ZORTDCL_NO_CODE;

    // When several codes are found, only the first is reported.
    const board::FoundCode &code = codes.front();
    // Kept aside because all of *result is rewritten below, with this pointer put back in.
    auto *text = const_cast<char *>(result->text); // the caller's own buffer
    // Longer text is cut so that the closing zero still fits.
    u32 bytes = std::min<u32>(code.text.size(), ZORTDCL_TEXT_MAX - 1);
    memcpy(text, code.text.data(), bytes);
    text[bytes] = 0;
    auto [x, y] = code.middle();
    *result = {text, bytes, float(x), float(y), {}, float(code.angle)};
    *length = sizeof(*result);
    return ZORTDCL_OK;
}
