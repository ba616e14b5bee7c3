#include "speech/speech_queue.h"

#include <cstring>

#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "speech_queue");

namespace dsp {

i32 SpeechQueue::create(u32 blockNum, const char *tag)
{
    if (!full_ && SAL_queCreate(&full_, blockNum) != 0) {
        LOG_ERROR("pstFullQue is NULL!!!");
        return -1;
    }
    if (!empty_ && SAL_queCreate(&empty_, blockNum) != 0) {
        LOG_ERROR("pstEmptQue is NULL!!!");
        return -1;
    }
    if (blocks_)
        return 0;
    blocks_ = static_cast<SpeechBlock *>(SAL_memAlloc(blockNum * sizeof(SpeechBlock), tag));
    if (!blocks_) {
        LOG_ERROR("SAL_memAlloc error.");
        return -1;
    }
    for (u32 i = 0; i < blockNum; i++)
        giveBack(&blocks_[i]);
    return 0;
}

i32 SpeechQueue::offer(const void *speech, u32 len)
{
    u32 address;
    if (SAL_queGet(empty_, &address, SAL_NO_WAIT) != 0) {
        if (!isSlow_.exchange(true))
            LOG_DEBUG("------------%s Process Too Slow, queue space not enough : %d !!!", name_,
                      emptyNum());
        return 0;
    }
    auto *block = reinterpret_cast<SpeechBlock *>(address);
    memcpy(block->speech, speech, len);
    memset(block->speech + len, 0, SPEECH_BLOCK_BYTES - len);
    block->arrival = SAL_getTimeOfJiffies();
    if (SAL_quePut(full_, address, SAL_NO_WAIT) != 0) {
        LOG_ERROR("SAL_quePut err!!!");
        giveBack(block);
        return -1;
    }
    isSlow_ = false;
    return 0;
}

SpeechBlock *SpeechQueue::take(u32 timeout)
{
    u32 address;
    return SAL_queGet(full_, &address, timeout) == 0 ? reinterpret_cast<SpeechBlock *>(address)
                                                     : nullptr;
}

void SpeechQueue::giveBack(SpeechBlock *block)
{
    if (SAL_quePut(empty_, reinterpret_cast<u32>(block), SAL_NO_WAIT) != 0)
        LOG_ERROR("SAL_quePut err!!!");
}

void SpeechQueue::drop()
{
    while (SpeechBlock *block = take(SAL_NO_WAIT))
        giveBack(block);
}

} // namespace dsp
