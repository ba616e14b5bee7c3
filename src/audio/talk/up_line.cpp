#include "audio/talk/up_line.h"

#include "audio/audio_status.h"
#include "audio/talk/capture.h"
#include "audio/talk/distribution.h"
#include "audio/talk/dup_queue.h"
#include "audio/talk/stream_packing.h"
#include "platform/log.h"
#include "platform/thread.h"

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

i32 startThread(SAL_THR_ENTRY entry, u32 chan)
{
    pthread_t thread;
    return SAL_thrCreate(&thread, entry, dsp::middlePriority(), 0,
                         reinterpret_cast<void *>(uintptr_t(chan)));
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
    return startThread(Audio_drvDupAudioThrMain, chan);
}

i32 dsp::startCapture(u32 chan)
{
    return startThread(Audio_drvGetAudioThrMain, chan);
}
