// Creation, naming and end of the library's threads.
#include "platform/thread.h"

#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "platform/cleanup.h"

LOG_SOURCE("DSP", "sal_thr");

pthread_t global_thread[GLOBAL_THREAD_MAX];
u32 global_thread_num;

namespace {

std::mutex globalThreadLock;

u32 minPriority()
{
    return sched_get_priority_min(SCHED_FIFO);
}

u32 maxPriority()
{
    return sched_get_priority_max(SCHED_FIFO);
}

u32 clampPriority(u32 priority)
{
    return std::clamp(priority, minPriority(), maxPriority());
}

/** The work of both creating functions. */
i32 createThread(int inheritance, pthread_t *thread, SAL_THR_ENTRY entry, u32 priority,
                 u32 stackSize, void *arg)
{
    constexpr char badAttributes[] = "SAL_thrCreate() - Could not initialize thread attributes";
    constexpr char notCreated[] = "SAL_thrCreate() - Could not create thread [%s]";

    pthread_attr_t attributes;
    if (int result = pthread_attr_init(&attributes)) {
        LOG_ERROR(badAttributes);
        return result;
    }
    dsp::Cleanup destroy([&] { pthread_attr_destroy(&attributes); });
    if (stackSize != 0)
        pthread_attr_setstacksize(&attributes, stackSize);

    // Only a thread that asks for the very top runs in real time.
    bool isRealTime = clampPriority(priority) == maxPriority();
    sched_param schedule = {};
    schedule.sched_priority = isRealTime ? maxPriority() : 0;
    int result = pthread_attr_setinheritsched(&attributes, inheritance);
    result |= pthread_attr_setschedpolicy(&attributes, isRealTime ? SCHED_FIFO : SCHED_OTHER);
    result |= pthread_attr_setschedparam(&attributes, &schedule);
    if (result != 0 && isRealTime) {
        LOG_ERROR(badAttributes);
        return result;
    }
    if (result != 0)
        LOG_ERROR(notCreated, strerror(result));

    result = pthread_create(thread, &attributes, entry, arg);
    if (result != 0) {
        *thread = {}; // the system may have left something there
        LOG_ERROR(notCreated, strerror(result));
    }
    return result;
}

} // namespace

i32 SAL_thrCreate(pthread_t *thread, SAL_THR_ENTRY entry, u32 priority, u32 stackSize, void *arg)
{
    return createThread(PTHREAD_EXPLICIT_SCHED, thread, entry, priority, stackSize, arg);
}

i32 SAL_thrInheritCreate(pthread_t *thread, SAL_THR_ENTRY entry, u32 priority, u32 stackSize,
                         void *arg)
{
    return createThread(PTHREAD_INHERIT_SCHED, thread, entry, priority, stackSize, arg);
}

i32 SAL_setThrName(const char *name)
{
    char fullName[16]; // the system takes no longer one
    snprintf(fullName, sizeof(fullName), "DSP_%s", name);
    pthread_setname_np(pthread_self(), fullName);
    return 0;
}

i32 SAL_thrJoin(pthread_t *thread)
{
    return pthread_join(*thread, nullptr);
}

void SAL_thrDelete(pthread_t *thread)
{
    if (!thread)
        return;
    pthread_cancel(*thread);
    pthread_join(*thread, nullptr);
}

i32 SAL_thrChangePri(pthread_t *thread, u32 priority)
{
    sched_param schedule = {};
    schedule.sched_priority = clampPriority(priority);
    return pthread_setschedparam(*thread, SCHED_FIFO, &schedule);
}

void SAL_thrExit(void *result)
{
    pthread_exit(result);
}

u32 dsp::middlePriority()
{
    return minPriority() + (maxPriority() - minPriority()) / 2;
}

long dsp::threadId()
{
    return syscall(SYS_gettid);
}

void dsp::rememberThread(pthread_t thread)
{
    std::lock_guard guard(globalThreadLock);
    if (global_thread_num < GLOBAL_THREAD_MAX)
        global_thread[global_thread_num++] = thread;
}
