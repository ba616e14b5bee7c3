// Creation, naming and end of the library's threads.
#pragma once

#include <pthread.h>

#include "dsp/types.h"
#include "platform/log.h"

constexpr u32 GLOBAL_THREAD_MAX = 32;

extern "C" {
/** The threads of the face pipeline, for a debugger; filled by dsp::rememberThread. */
extern pthread_t global_thread[GLOBAL_THREAD_MAX];
extern u32 global_thread_num;

using SAL_THR_ENTRY = void *(*)(void *);
/** 0, or an error of the system: then a `*thread` that was 0 still is. */
i32 SAL_thrCreate(pthread_t *thread, SAL_THR_ENTRY entry, u32 priority, u32 stackSize, void *arg);
i32 SAL_thrInheritCreate(pthread_t *thread, SAL_THR_ENTRY entry, u32 priority, u32 stackSize,
                         void *arg);
i32 SAL_setThrName(const char *name);
i32 SAL_thrJoin(pthread_t *thread);
void SAL_thrDelete(pthread_t *thread);                 // kept for its name
i32 SAL_thrChangePri(pthread_t *thread, u32 priority); // kept for its name
void SAL_thrExit(void *result);                        // kept for its name
}

namespace dsp {

/** The priority that nearly all modules ask for: the middle of the real-time range. */
u32 middlePriority();

/** The kernel's id of the calling thread. */
long threadId();

/** Appends a thread's handle to global_thread. */
void rememberThread(pthread_t thread);

} // namespace dsp

/** First line of a thread entry: names the thread and reports that it runs. */
#define ENTER_THREAD(name)                                                                         \
    do {                                                                                           \
        LOG_INFO("%s tsk is running, pid is %ld ", name, dsp::threadId());                         \
        SAL_setThrName(name);                                                                      \
    } while (false)
