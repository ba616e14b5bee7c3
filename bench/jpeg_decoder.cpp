// Software decoding of a whole camera picture, next to the call of the JPEG library behind it.
#include <vector>

#include "bench/bench.h"
#include "board/capture/scene.h"
#include "board/video/codec.h"
#include "picture/jdec_soft.h"
#include "soc/jpeg_library.h"

namespace {

// Codes a painted scene into a JPEG file once, then times Jdec_drvSoftJpgProc on it against
// QJAJPGD_Process called directly. Both decode the same file into the same picture buffer, and the
// library's handle is set up before the timing starts.
constexpr u32 width = 1920, height = 1080;

std::vector<u8> codeScene()
{
    std::vector<u8> nv12(width * height * 3 / 2);
    board::Picture scene = board::pictureOver(nv12.data(), width, height);
    board::paintScene(scene, 1, 0, {});
    for (u32 i = 0; i < width * height; i += 3)
        nv12[i] += i * 2654435761 >> 29; // some noise, as every camera has
    auto encoder = board::codecs().makeEncoder({board::Codec::Jpeg, width, height, 80});
    std::span<const u8> file = encoder->encode(scene);
    // Copied into a vector of its own, so that the file does not depend on the encoder, which ends
    // with this function.
    return {file.begin(), file.end()};
}

} // namespace

BENCH(JpegDecoder)
{
    std::vector<u8> file = codeScene(), picture(width * height * 3 / 2);
    SAL_FRAME_BUF in = {}, out = {};
    in.virAddr[0] = file.data();
    in.bufLen = file.size();
    auto decode = [&] {
        // Set anew for every call, so that no lap depends on what the one before left in out.
        out.virAddr[0] = picture.data();
        out.bufLen = picture.size();
        Jdec_drvSoftJpgProc(&in, &out);
    };

    QJAJPGD_STREAM stream = {file.data(), u32(file.size())};
    QJAJPGD_IMAGE_INFO info = {};
    // Has to come before QJAJPGD_Create, which takes the picture's properties from info.
    QJAJPGD_GetImageInfo(&stream, &info);
    QJAJPGD_MEM_TAB memory[QJAJPGD_MEM_TAB_COUNT] = {};
    alignas(128) u8 work[2][128];
    memory[0].base = work[0];
    memory[1].base = work[1];
    void *handle = nullptr;
    QJAJPGD_Create(&info, memory, &handle);
    QJAJPGD_OUTPUT decoded = {};
    decoded.plane[0] = picture.data();
    bench::compare("JPEG of 1920 x 1080 in software", decode, "bare library call",
                   [&] { QJAJPGD_Process(handle, &stream, 8, &decoded, sizeof(decoded)); });
}
