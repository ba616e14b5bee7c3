#include "speech/engine/speech_package.h"

#include "platform/log.h"
#include "platform/media_memory.h"
#include "speech/svr_hal.h"

LOG_SOURCE("DSP", "speech_package");

namespace dsp {

i32 SpeechPackage::send(const QRN_MODEL_BLOCK *graph, SOC_SPEECH_INPUT type,
                        const SOC_SPEECH_REQUEST &request)
{
    auto *samples = const_cast<i16 *>(request.samples);
    if (i32 status = HAL_memFlushCache(samples, request.sampleNum * sizeof(i16))) {
        LOG_ERROR("error flush input file, addr: 0x%p, return %x", static_cast<void *>(samples),
                  status);
        return -1;
    }
    request_ = request;
    package_.inputCount = 1;
    package_.inputType = type;
    package_.request = &request_;
    package_.busy[0] = &busy_;
    package_.number++;
    busy_ = 1;
    if (Svr_EnginePutData(graph, &package_, sizeof(package_)) != 0) {
        LOG_ERROR("Svr_EnginePutData error");
        busy_ = 0;
        return -1;
    }
    return 0;
}

} // namespace dsp
