#include "audio/talk/up_line.h"

#include "audio/audio_status.h"
#include "audio/talk/capture.h"
#include "audio/talk/distribution.h"
#include "audio/talk/dup_queue.h"
#include "audio/talk/stream_packing.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct CoderBuffers {
    alignas(i16) u8 out[AUDIO_ENC_OUT_SIZE];
    alignas(i16) u8 work[AUDIO_ENC_WORK_SIZE];
};
CoderBuffers hostBuffers[AUDIO_CHN_MAX];
CoderBuffers streamBuffers[AUDIO_CHN_MAX];

void prepare(AUDIO_CODEC_HNDL &coder, CoderBuffers &buffers)
{
    coder.outAddr = buffers.out;
    coder.outSize = sizeof(buffers.out);
    coder.workBuf = buffers.work;
    coder.workSize = sizeof(buffers.work);
    Audio_DrvEncReister(&coder);
}

} // namespace

i32 Audio_drvInitUpLine(u32 chan)
{
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];
    if (Audio_DupQueInit(chan) != 0) {
        LOG_ERROR("Audio_DupQueInit err !");
        return -1;
    }
    prepare(up.stSdkTbEnc, hostBuffers[chan]);
    prepare(up.stAudTbEnc, streamBuffers[chan]);
    if (Audio_drvPackCreate(chan) != 0) {
        LOG_ERROR("Audio_drvPackCreate err!!!");
        return -1;
    }
    up.aiStopped = 1; // until somebody listens
    return up.dupThread.start(Audio_drvDupAudioThrMain, reinterpret_cast<void *>(chan));
}

i32 dsp::startCapture(u32 chan)
{
    return g_stAudioDrvStatus.upLine[chan].captureThread.start(Audio_drvGetAudioThrMain,
                                                               reinterpret_cast<void *>(chan));
}
