// The picture pre-processor. It converts like the library's software converter, byte for byte.
#include "soc/preprocessor.h"

#include <atomic>
#include <cstring>

#include "board/device/calls.h"
#include "board/memory/picture.h"
#include "picture/colour_pixel.h"

namespace board {
namespace {

constexpr u32 inputPlanes = 2;
constexpr u32 outputPlanes = 3;
constexpr u32 functionSelector = 2;

struct Parameters {
    SOC_PREPROC_IO input[inputPlanes];
    SOC_PREPROC_IO output[outputPlanes];
    u32 function;
};
static_assert(sizeof(Parameters) <= sizeof(SOC_PREPROC_PARM));

std::atomic<bool> isReady = false;

Parameters &parametersOf(void *parm)
{
    return *static_cast<Parameters *>(parm);
}

i32 run(const Parameters &parameters)
{
    const auto &[luma, chroma] = parameters.input;
    u32 width = luma.width;
    u32 height = luma.height;
    auto source = openPicture({SOC_FORMAT_NV12,
                               width,
                               height,
                               {luma.phyAddr, chroma.phyAddr, 0},
                               {luma.lineOffset, chroma.lineOffset, 0}});
    if (!source || width % 2 || height % 2)
        return -1;
    Plane planes[outputPlanes];
    for (u32 i = 0; i < outputPlanes; i++) {
        const SOC_PREPROC_IO &output = parameters.output[i];
        auto plane =
            openPicture({SOC_FORMAT_GREY, width, height, {output.phyAddr}, {output.lineOffset}});
        if (!plane)
            return -1;
        planes[i] = plane->planes[0];
    }

    const Plane &pairs = source->planes[1];
    const dsp::Chroma chromaRows(dsp::nv12Chroma(pairs.data, pairs.stride), width, height);
    for (u32 y = 0; y < height; y++)
        dsp::convertRow(source->planes[0].line(y), chromaRows.row(y), width,
                        dsp::intoPlanes(planes[0].line(y), planes[1].line(y), planes[2].line(y)));
    return 0;
}

} // namespace
} // namespace board

using namespace board;

i32 vendor_preproc_init_parm(void *parm)
{
    memset(parm, 0, sizeof(SOC_PREPROC_PARM));
    return 0;
}

i32 vendor_preproc_set_io_parm(void *parm, const SOC_PREPROC_IO *io, u32, u32 side, u32 plane)
{
    bool isOutput = side == SOC_PREPROC_OUTPUT;
    if (side > SOC_PREPROC_OUTPUT || plane >= (isOutput ? outputPlanes : inputPlanes))
        return -1;
    Parameters &parameters = parametersOf(parm);
    (isOutput ? parameters.output : parameters.input)[plane] = *io;
    return 0;
}

i32 vendor_preproc_set_func_parm(void *parm, const u32 *word, u32 selector)
{
    if (selector != functionSelector)
        return -1;
    parametersOf(parm).function = *word;
    return 0;
}

i32 vendor_preproc_init()
{
    if (auto refused = noteCall("vendor_preproc_init"))
        return *refused;
    isReady = true;
    return 0;
}

i32 vendor_preproc_run(void *parm, u32)
{
    if (auto refused = noteCall("vendor_preproc_run"))
        return *refused;
    return isReady ? run(parametersOf(parm)) : -1;
}

i32 vendor_preproc_uninit()
{
    if (auto refused = noteCall("vendor_preproc_uninit"))
        return *refused;
    isReady = false;
    return 0;
}
