// A mutex with its condition variable. Plain POSIX calls: threads that wait here can be cancelled.
#include "platform/mutex.h"

#include <pthread.h>

#include <cerrno>

#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "sal_mutex");

struct SAL_MUTEX {
    pthread_mutex_t lock;
    pthread_cond_t changed;
    pthread_condattr_t changedAttributes;
};

i32 SAL_mutexCreate(u32 type, SAL_MUTEX **phMutex)
{
    if (!phMutex) {
        LOG_ERROR("Null phMutex");
        return -1;
    }
    auto *mutex = dsp::allocRecord<SAL_MUTEX>("Sal");
    if (!mutex) {
        LOG_ERROR("alloc mutex failed");
        return -1;
    }
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    if (type == SAL_MUTEX_RECURSIVE)
        pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&mutex->lock, &attributes);
    pthread_mutexattr_destroy(&attributes);

    pthread_condattr_init(&mutex->changedAttributes);
    pthread_condattr_setclock(&mutex->changedAttributes, CLOCK_MONOTONIC);
    pthread_cond_init(&mutex->changed, &mutex->changedAttributes);
    *phMutex = mutex;
    return 0;
}

i32 SAL_mutexDelete(SAL_MUTEX *mutex)
{
    if (!mutex) {
        LOG_ERROR("NULL handle");
        return -1;
    }
    pthread_cond_destroy(&mutex->changed);
    pthread_condattr_destroy(&mutex->changedAttributes);
    pthread_mutex_destroy(&mutex->lock);
    return SAL_allocMemFree(mutex);
}

i32 SAL_mutexLock(SAL_MUTEX *mutex)
{
    if (!mutex) {
        LOG_ERROR("NULL handle");
        return -1;
    }
    return pthread_mutex_lock(&mutex->lock) == 0 ? 0 : -1;
}

i32 SAL_mutexUnlock(SAL_MUTEX *mutex)
{
    if (!mutex) {
        LOG_ERROR("NULL handle");
        return -1;
    }
    return pthread_mutex_unlock(&mutex->lock) == 0 ? 0 : -1;
}

i32 SAL_mutexWait(SAL_MUTEX *mutex)
{
    if (!mutex) {
        LOG_ERROR("NULL handle");
        return -1;
    }
    return pthread_cond_wait(&mutex->changed, &mutex->lock);
}

i32 SAL_mutexTimeOutWait(SAL_MUTEX *mutex, u32 milliseconds)
{
    if (!mutex) {
        LOG_ERROR("NULL handle");
        return -1;
    }
    timespec deadline = dsp::deadlineAfter(milliseconds);
    switch (pthread_cond_timedwait(&mutex->changed, &mutex->lock, &deadline)) {
    case 0:
        return 0;
    case ETIMEDOUT:
        return -2;
    default:
        return -1;
    }
}

i32 SAL_mutexSignal(SAL_MUTEX *mutex)
{
    if (!mutex) {
        LOG_ERROR("NULL handle");
        return -1;
    }
    return pthread_cond_signal(&mutex->changed);
}
