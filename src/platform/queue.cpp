// Bounded queue of words between threads. Plain POSIX calls: threads that wait here can be
// cancelled.
#include "platform/queue.h"

#include <pthread.h>

#include <atomic>
#include <cerrno>

#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "sal_que");

struct SAL_QUE {
    u32 len;
    u32 count;
    u32 curRd;
    u32 curWr;
    u32 isPowerOfTwo;
    u32 *slots;
    pthread_mutex_t lock;
    pthread_cond_t notEmpty;
    pthread_cond_t notFull;
};

namespace {

u32 nextIndex(const SAL_QUE &queue, u32 index)
{
    return queue.isPowerOfTwo ? (index + 1) & (queue.len - 1) : (index + 1) % queue.len;
}

bool holds(const SAL_QUE &queue, u32 value)
{
    u32 index = queue.curRd;
    for (u32 i = 0; i < queue.count; i++, index = nextIndex(queue, index))
        if (queue.slots[index] == value)
            return true;
    return false;
}

/**
 * Waits as long as the queue holds `count` values (none, or all that fit): 0, -1 when the caller
 * does not wait or the wait fails, -2 on time-out.
 */
i32 waitWhileCountIs(SAL_QUE &queue, u32 count, pthread_cond_t &change, u32 timeout)
{
    if (queue.count != count)
        return 0;
    if (timeout == SAL_NO_WAIT)
        return -1;
    const bool isEndless = timeout == SAL_WAIT_FOREVER;
    // One deadline for all wake-ups, else a busy queue could put it off for ever.
    const timespec deadline = isEndless ? timespec{} : dsp::deadlineAfter(timeout);
    int error = 0;
    while (queue.count == count && error == 0)
        error = isEndless ? pthread_cond_wait(&change, &queue.lock)
                          : pthread_cond_timedwait(&change, &queue.lock, &deadline);
    if (queue.count != count)
        return 0;
    if (error == ETIMEDOUT)
        return -2;
    LOG_ERROR(isEndless ? "pthread_cond_wait failed, ret:%d"
                        : "pthread_cond_timedwait failed, ret:%d",
              error);
    return -1;
}

} // namespace

i32 SAL_queCreate(SAL_QUE **phQue, u32 maxElems)
{
    if (!phQue || maxElems == 0) {
        LOG_ERROR("Input parms NULL !");
        return -1;
    }
    u64 size = sizeof(SAL_QUE) + u64{maxElems} * sizeof(u32);
    auto *queue = size <= UINT32_MAX ? static_cast<SAL_QUE *>(SAL_memAlloc(size, "Sal")) : nullptr;
    if (!queue) {
        LOG_ERROR("Alloc obj/queue failed");
        return -1;
    }
    queue->len = maxElems;
    queue->isPowerOfTwo = (maxElems & (maxElems - 1)) == 0;
    if (queue->isPowerOfTwo)
        LOG_DEBUG("maxElems %u is 2^n !", maxElems);
    queue->slots = reinterpret_cast<u32 *>(queue + 1);
    pthread_mutex_init(&queue->lock, nullptr);
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
    pthread_cond_init(&queue->notEmpty, &attributes);
    pthread_cond_init(&queue->notFull, &attributes);
    pthread_condattr_destroy(&attributes);
    *phQue = queue;
    return 0;
}

i32 SAL_queDelete(SAL_QUE *queue)
{
    if (!queue)
        return -1;
    pthread_cond_destroy(&queue->notEmpty);
    pthread_cond_destroy(&queue->notFull);
    pthread_mutex_destroy(&queue->lock);
    return SAL_allocMemFree(queue);
}

i32 SAL_quePut(SAL_QUE *queue, u32 value, u32 timeout)
{
    pthread_mutex_lock(&queue->lock);
    dsp::Cleanup unlock([&] { pthread_mutex_unlock(&queue->lock); });
    LOG_DEBUG("len=%d count=%d curRd=%d curWr=%d", queue->len, queue->count, queue->curRd,
              queue->curWr);
    if (i32 result = waitWhileCountIs(*queue, queue->len, queue->notFull, timeout))
        return result;
    if (holds(*queue, value)) {
        LOG_ERROR("queue elemet already exist! element:%p,count:%d,curRd:%d, curWr:%d!!",
                  reinterpret_cast<void *>(value), queue->count, queue->curRd, queue->curWr);
        return 0;
    }
    queue->slots[queue->curWr] = value;
    queue->curWr = nextIndex(*queue, queue->curWr);
    queue->count++;
    // Everybody, at every put: a waiter that takes nothing must not keep the next one asleep.
    pthread_cond_broadcast(&queue->notEmpty);
    return 0;
}

i32 SAL_queGet(SAL_QUE *queue, u32 *pValue, u32 timeout)
{
    pthread_mutex_lock(&queue->lock);
    dsp::Cleanup unlock([&] { pthread_mutex_unlock(&queue->lock); });
    if (i32 result = waitWhileCountIs(*queue, 0, queue->notEmpty, timeout))
        return result;
    if (!pValue)
        return -1;
    *pValue = queue->slots[queue->curRd];
    queue->curRd = nextIndex(*queue, queue->curRd);
    queue->count--;
    pthread_cond_broadcast(&queue->notFull);
    return 0;
}

u32 SAL_queGetCount(SAL_QUE *queue)
{
    pthread_mutex_lock(&queue->lock);
    u32 count = queue->count;
    pthread_mutex_unlock(&queue->lock);
    return count;
}

u32 SAL_queIsEmpty(SAL_QUE *queue)
{
    return std::atomic_ref(queue->count).load(std::memory_order_relaxed) == 0;
}
