// The resampler: each result lies on a straight line between two samples of the input.
#include "board/audio/instance.h"

namespace {

using namespace board;

struct Resampler : AudioInstance<ZOR_RES_PARAMETERS> {
    static constexpr i32 success = ZOR_RES_OK;

    i16 last; // of the call before
};

u32 outSamples(const ZOR_RES_PARAMETERS &parameters)
{
    return u64(parameters.frameSamples) * parameters.outRate / parameters.inRate;
}

} // namespace

i32 ZOR_RES_GetMemSize(ZOR_RES_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory)
{
    i32 result = tellMemory<Resampler>(__func__, parameters, memory);
    if (result == ZOR_RES_OK) {
        parameters->inBytes = parameters->frameSamples * sizeof(i16);
        parameters->outBytes = outSamples(*parameters) * sizeof(i16);
    }
    return result;
}

i32 ZOR_RES_Create(const ZOR_RES_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory, void **handle)
{
    return createInstance<Resampler>(__func__, parameters, memory, handle);
}

i32 ZOR_RES_Process(void *handle, ZOR_RES_CALL *call)
{
    if (auto ordered = countCall(__func__))
        return *ordered;
    auto *resampler = findInstance<Resampler>(handle);
    if (!resampler || !call || !call->in || !call->out)
        return audioFailure;

    // The first result is the last sample of the call before: no call waits for the next one.
    i32 from = resampler->parameters.frameSamples;
    i32 to = outSamples(resampler->parameters);
    auto at = [&](i32 place) { return place == 0 ? resampler->last : call->in[place - 1]; };
    for (i32 i = 0; i < to; i++) {
        i32 place = i * from / to;
        i32 rest = i * from % to;
        i32 left = at(place);
        call->out[i] = rest ? left + (at(place + 1) - left) * rest / to : left;
    }
    resampler->last = call->in[from - 1];
    call->outSamples = to;
    return ZOR_RES_OK;
}
