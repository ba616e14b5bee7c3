/*
 * Stands in front of the C library's pthread_cond_clockwait, hands each wait on to it and adds up
 * those that ran to their time limit on a condition inside the worker of decode channel 0.
 * decodeRests() gives the sum in milliseconds.
 */
#include "tests/playback/decode_rests.h"

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <ctime>

#include "playback/vdec_tsk.h"

namespace {

std::atomic<u64> rests; // nanoseconds

u64 toNanoseconds(const timespec &time)
{
    return time.tv_sec * 1'000'000'000ULL + time.tv_nsec;
}

bool isDecodeThread(const pthread_cond_t *changed)
{
    const dsp::Worker *thread = &g_stVdecObjCommon.demux[0].thread;
    const void *place = changed;
    return place >= thread && place < thread + 1;
}

} // namespace

u32 test::decodeRests()
{
    return rests / 1'000'000;
}

/** Comes in front of the C library's. */
extern "C" int pthread_cond_clockwait(pthread_cond_t *changed, pthread_mutex_t *lock,
                                      clockid_t clock, const timespec *end)
{
    static auto *wait = reinterpret_cast<decltype(&pthread_cond_clockwait)>(
        dlsym(RTLD_NEXT, "pthread_cond_clockwait"));
    timespec begin;
    clock_gettime(clock, &begin);
    const int result = wait(changed, lock, clock, end);
    // The planned length counts: a limit 20 ms ahead adds 20, and a wait that was woken or came
    // too late adds nothing.
    if (result == ETIMEDOUT && isDecodeThread(changed) &&
        toNanoseconds(*end) > toNanoseconds(begin))
        rests += toNanoseconds(*end) - toNanoseconds(begin);
    return result;
}
