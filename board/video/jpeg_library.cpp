// The software JPEG library. An instance is the header's record in the caller's work memory.
#include "soc/jpeg_library.h"

#include <cstring>

#include "board/device/calls.h"
#include "board/video/codec.h"
#include "board/video/jpeg_header.h"

namespace {

// The literal is beyond the range of i32, so the cast turns it into the negative -2147483647.
constexpr i32 failed = static_cast<i32>(0x80000001);
// The fields lie side by side: the main number from bit 26, the next from bit 21 and the last from
// bit 16, then the year's last two digits from bit 9, the month from bit 5 and the day in the
// lowest five bits.
constexpr u32 version = 3 << 26 | 1 << 21 | 2 << 16 | 24 << 9 | 1 << 5 | 15; // 3.1.2 of 2024-01-15
// Bytes of each work area. It must hold the whole image info, which QJAJPGD_Create copies into the
// first one.
constexpr u32 workSize = 128;

std::span<const u8> bytesOf(const QJAJPGD_STREAM &stream)
{
    return {stream.data, stream.size};
}

// Such pictures leave QJAJPGD_Process as luma with interleaved chroma; other pictures leave it as
// separate planes.
bool isFinishedAsNv12(const QJAJPGD_IMAGE_INFO &info)
{
    return !info.progressive && info.components == 3 && info.sampling == QJAJPGD_SAMPLING_420;
}

/** Only pictures that are painted from top to bottom show how far they came. */
u32 decodedPercent(const QJAJPGD_IMAGE_INFO &info, std::span<const u8> file,
                   const board::DecodedPicture &decoded)
{
    if (!info.progressive && info.components != 4)
        return decoded.decodedPercent;
    // FF D9 is the JPEG end marker. These pictures are all or nothing: a file cut off before the
    // marker counts as 0.
    return memmem(file.data(), file.size(), "\xFF\xD9", 2) ? 100 : 0;
}

// Packs the lines without gaps, whatever the distance between them in the source.
void copyPlane(const board::Plane &plane, u8 *destination)
{
    for (u32 y = 0; y < plane.height; y++)
        memcpy(destination + size_t(plane.width) * y, plane.line(y), plane.width);
}

} // namespace

i32 QJAJPGD_GetConfig(void *, i32 key, u32 *value, i32 size)
{
    // Here and in the calls below, a result from noteCall ends the call at once with that value.
    if (auto ordered = board::noteCall("QJAJPGD_GetConfig", key))
        return *ordered;
    if (key != QJAJPGD_CONFIG_VERSION || size != sizeof(*value))
        return failed;
    *value = version;
    return QJAJPGD_OK;
}

i32 QJAJPGD_GetImageInfo(const QJAJPGD_STREAM *stream, QJAJPGD_IMAGE_INFO *info)
{
    if (auto ordered = board::noteCall("QJAJPGD_GetImageInfo", *stream))
        return *ordered;
    // Reads the header only and decodes no pixels, so a picture with damaged data can still pass
    // here and fail in QJAJPGD_Process.
    auto header = board::readJpegHeader(bytesOf(*stream));
    if (!header)
        return failed;
    info->progressive = header->isProgressive;
    info->components = header->components;
    info->width = header->width;
    info->height = header->height;
    info->sampling = header->sampling;
    return QJAJPGD_OK;
}

i32 QJAJPGD_GetMemSize(const QJAJPGD_IMAGE_INFO *info, QJAJPGD_MEM_TAB table[])
{
    if (auto ordered = board::noteCall("QJAJPGD_GetMemSize", *info))
        return *ordered;
    table[0].size = table[1].size = workSize;
    return QJAJPGD_OK;
}

i32 QJAJPGD_Create(const QJAJPGD_IMAGE_INFO *info, QJAJPGD_MEM_TAB table[], void **handle)
{
    static_assert(sizeof(*info) <= workSize);
    if (auto ordered = board::noteCall("QJAJPGD_Create", *info))
        return *ordered;
    // The copy is the whole state of the instance, so the caller may drop its info but must keep
    // table[0].base as long as it uses the handle. The second area stays unused.
    memcpy(table[0].base, info, sizeof(*info));
    *handle = table[0].base;
    return QJAJPGD_OK;
}

i32 QJAJPGD_Process(void *handle, const QJAJPGD_STREAM *stream, i32, QJAJPGD_OUTPUT *out, i32)
{
    auto ordered = board::noteCall("QJAJPGD_Process", *stream);
    // QJAJPGD_PARTLY is the one ordered result that does not stop the work: the picture is decoded
    // and written out as usual, and the result is returned at the end.
    if (ordered && *ordered != QJAJPGD_PARTLY)
        return *ordered;

    const auto &info = *static_cast<const QJAJPGD_IMAGE_INFO *>(handle);
    auto decoder = board::codecs().makeDecoder(board::Codec::Jpeg);
    const board::DecodedPicture *decoded =
        decoder->push(bytesOf(*stream), 0) ? decoder->pull() : nullptr;
    // The file must still match the info given to QJAJPGD_Create. This comes before any write, as
    // the caller's planes are meant for the announced size.
    if (!decoded || !board::isAnnounced(decoded->picture, info.width, info.height, info.components))
        return failed;

    const board::Picture &picture = decoded->picture;
    out->width = picture.width;
    out->height = picture.height;
    out->pitch[0] = picture.width;
    out->pitch[1] = out->pitch[2] = picture.width / 2;
    out->format = info.components == 3 && !isFinishedAsNv12(info) ? QJAJPGD_FORMAT_PLANES : 0;
    out->decodedPercent = decodedPercent(info, bytesOf(*stream), *decoded);
    if (isFinishedAsNv12(info)) {
        // Luma and chroma go into plane[0] one after the other, so it needs room for width *
        // height * 3 / 2 bytes. plane[1] is not written here.
        board::copyToNv12(picture, board::pictureOver(out->plane[0], out->width, out->height));
    } else {
        // A grey picture fills one plane. Of four components the last is left out.
        for (u32 i = 0; i < std::min(info.components, 3U); i++)
            copyPlane(picture.planes[i], out->plane[i]);
    }
    if (ordered)
        return *ordered;
    // An incomplete picture is written out all the same, and decodedPercent tells how far it came,
    // but the result is a failure.
    return out->decodedPercent == 100 ? QJAJPGD_OK : failed;
}

i32 QJAJPGD_FormatConvert(void *handle, const QJAJPGD_OUTPUT *out, u8 *const planes[3])
{
    if (auto ordered = board::noteCall("QJAJPGD_FormatConvert", *out))
        return *ordered;
    const auto &info = *static_cast<const QJAJPGD_IMAGE_INFO *>(handle);
    for (u32 i = 0; i < 3; i++) {
        // Chroma has half the lines: at 640 x 480 the luma takes 640 * 480 = 307200 bytes and each
        // chroma plane 320 * 240 = 76800.
        size_t size = size_t(out->pitch[i]) * (i == 0 ? out->height : out->height / 2);
        // memmove allows the target to overlap the decoded planes. A grey picture has no chroma,
        // and 128 is the neutral value that keeps it grey.
        if (i < info.components)
            memmove(planes[i], out->plane[i], size);
        else
            memset(planes[i], 128, size);
    }
    return QJAJPGD_OK;
}
