// The picture converter library: PNG pictures only.
#include "soc/picture_converter.h"

#include <cstring>
#include <vector>

#include "board/device/calls.h"
#include "board/video/codec.h"

namespace {

constexpr i32 refused = 1;
constexpr u32 formatPng = 3;
// The eight bytes that every PNG file starts with.
constexpr u8 pngSignature[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};

bool isPng(const PICCONV_SOURCE &source)
{
    // The size is checked first, so that memcmp does not read beyond a shorter source.
    return source.size >= sizeof(pngSignature) &&
           memcmp(source.data, pngSignature, sizeof(pngSignature)) == 0;
}

} // namespace

void *PICCONV_CreateHandle()
{
    // There is no state to keep: each call hands out the same address, which only has to differ
    // from null. Any ordered result, whatever its value, becomes a null handle.
    static u32 library;
    return board::noteCall("PICCONV_CreateHandle") ? nullptr : &library;
}

i32 PICCONV_Inspect(void *, const PICCONV_SOURCE *source, u32 *format)
{
    if (auto ordered = board::noteCall("PICCONV_Inspect", *source))
        return *ordered;
    // Only the signature is looked at, so a damaged PNG is accepted here and refused when it is
    // converted.
    if (!isPng(*source))
        return refused;
    *format = formatPng;
    return 0;
}

i32 PICCONV_ConvertOnePicture(void *, u32 format, const PICCONV_SOURCE *source, u32 resultFormat,
                              PICCONV_RESULT *result, PICCONV_INFO *info)
{
    if (auto ordered = board::noteCall("PICCONV_ConvertOnePicture", *source))
        return *ordered;
    if (format != formatPng || resultFormat != PICCONV_NV12)
        return refused;
    auto decoder = board::codecs().makeDecoder(board::Codec::Png);
    const board::DecodedPicture *decoded =
        decoder->push({source->data, source->size}, 0) ? decoder->pull() : nullptr;
    if (!decoded)
        return refused;

    const board::Picture &picture = decoded->picture;
    if (picture.width == 0 || picture.height == 0) // a single column or line has no chroma
        return refused;
    // The result points into this buffer, so it holds only until the same thread converts its next
    // picture. The caller copies it before then and does not free it.
    thread_local std::vector<u8> converted;
    // One byte of luma per pixel and half as much chroma: 640 x 480 takes 460800 bytes.
    converted.resize(size_t(picture.width) * picture.height * 3 / 2);
    board::copyToNv12(picture, board::pictureOver(converted.data(), picture.width, picture.height));
    result->data = converted.data();
    info->width = picture.width;
    info->height = picture.height;
    return 0;
}
