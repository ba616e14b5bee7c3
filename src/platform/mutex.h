// A mutex with its condition variable, and the guard that every early return relies on.
#pragma once

#include "dsp/types.h"

struct SAL_MUTEX;

extern "C" {
constexpr u32 SAL_MUTEX_NORMAL = 0;
constexpr u32 SAL_MUTEX_RECURSIVE = 1;

i32 SAL_mutexCreate(u32 type, SAL_MUTEX **mutex);
i32 SAL_mutexDelete(SAL_MUTEX *mutex);
i32 SAL_mutexLock(SAL_MUTEX *mutex);
i32 SAL_mutexUnlock(SAL_MUTEX *mutex);
i32 SAL_mutexWait(SAL_MUTEX *mutex);                          // kept for its name
i32 SAL_mutexTimeOutWait(SAL_MUTEX *mutex, u32 milliseconds); // -2 on time-out; kept for its name
i32 SAL_mutexSignal(SAL_MUTEX *mutex);
}

namespace dsp {

/** Holds a mutex until the end of the scope. */
class MutexGuard {
public:
    explicit MutexGuard(SAL_MUTEX *mutex) : mutex_(mutex) { SAL_mutexLock(mutex_); }
    ~MutexGuard() { SAL_mutexUnlock(mutex_); }
    MutexGuard(const MutexGuard &) = delete;
    MutexGuard &operator=(const MutexGuard &) = delete;

private:
    SAL_MUTEX *mutex_;
};

} // namespace dsp
