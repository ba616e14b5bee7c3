// Three buffers for each channel, which circulate between two queues.
#include "audio/talk/dup_queue.h"

#include <cstring>

#include "platform/log.h"
#include "platform/queue.h"

// Passes talk frames between two threads by index, so that neither touches a buffer the other is
// using. An index lies in the empty queue while its buffer is free, and in the full queue while it
// holds a frame. The sender moves an index from empty to full, the receiver moves it back, and
// both copy while the index is in neither queue.
LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct DupQueue {
    static constexpr u32 frameCnt = 3;

    SAL_QUE *dupFullQue; // of indexes
    SAL_QUE *dupEmptyQue;
    AUDIO_DUP_FRAME frames[frameCnt];
};
DupQueue dupQueues[AUDIO_CHN_MAX];

void copyFrame(AUDIO_DUP_FRAME &to, const AUDIO_DUP_FRAME &from)
{
    to.dataLen = from.dataLen;
    to.pts = from.pts;
    memcpy(to.data, from.data, from.dataLen);
}

} // namespace

i32 Audio_DupQueInit(u32 chan)
{
    DupQueue &queue = dupQueues[chan];
    if (!queue.dupFullQue && SAL_queCreate(&queue.dupFullQue, DupQueue::frameCnt) != 0)
        return -1;
    if (queue.dupEmptyQue) // a later step of the start has failed
        return 0;
    if (SAL_queCreate(&queue.dupEmptyQue, DupQueue::frameCnt) != 0)
        return -1;
    // Every buffer starts out free; without this the first send would find no index and drop its
    // frame.
    for (u32 i = 0; i < DupQueue::frameCnt; i++)
        SAL_quePut(queue.dupEmptyQue, i, SAL_NO_WAIT);
    return 0;
}

void Audio_drvSendDataToDupMod(u32 chan, const AUDIO_DUP_FRAME *frame)
{
    DupQueue &queue = dupQueues[chan];
    u32 index;
    if (SAL_queGet(queue.dupEmptyQue, &index, SAL_NO_WAIT) != 0) {
        LOG_DEBUG("------------DupThr Process Too Slow, queue space not enough : %d !!!",
                  SAL_queGetCount(queue.dupEmptyQue));
        return;
    }
    copyFrame(queue.frames[index], *frame);
    // Finds room at once, as no more than three indexes circulate. The wake comes after it, so
    // that the woken thread finds the frame.
    SAL_quePut(queue.dupFullQue, index, SAL_WAIT_FOREVER);
    g_stAudioDrvStatus.upLine[chan].dupThread.wake();
}

bool dsp::takeDupFrame(u32 chan, AUDIO_DUP_FRAME &frame)
{
    DupQueue &queue = dupQueues[chan];
    u32 index;
    if (SAL_queGet(queue.dupFullQue, &index, SAL_NO_WAIT) != 0)
        return false;
    copyFrame(frame, queue.frames[index]);
    SAL_quePut(queue.dupEmptyQue, index, SAL_WAIT_FOREVER);
    return true;
}
