// A device that is short of memory or threads, or refuses, while audio starts.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>

#include "audio/audio_status.h"
#include "audio/audio_tsk.h"
#include "entry/soc_start.h"
#include "platform/thread.h"
#include "tests/support/start_failures.h"
#include "tests/support/test_host.h"

namespace {

// Makes thread creation and other calls fail while audio starts, and checks that a later start
// works. The pthread_create below stands in front of the C library's: while isShort is set it
// refuses the duplicating thread of the first up line, and it counts requests for that line's
// capture thread before passing them on.
std::atomic<bool> isShort;
std::atomic<u32> captureThreads;

} // namespace

/** Comes in front of the C library's. */
extern "C" int pthread_create(pthread_t *thread, const pthread_attr_t *attributes,
                              SAL_THR_ENTRY entry, void *arg)
{
    static auto *create =
        reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[0];
    // Returns before the real function is called, so no thread exists. EAGAIN is how
    // pthread_create reports a lack of resources.
    if (arg == &up.dupThread && isShort)
        return EAGAIN;
    captureThreads += arg == &up.captureThread;
    return create(thread, attributes, entry, arg);
}

TEST(AudioStart, HasOneCaptureThreadAfterAFailure)
{
    TestHost host(123);
    isShort = true;
    EXPECT_EQ(host.start(), -1);
    isShort = false;
    ASSERT_EQ(host.start(), 0);
    // The count runs over both starts, so the second must not add a capture thread to one that the
    // first has left.
    EXPECT_EQ(captureThreads, 1U);
}

TEST(AudioStart, FollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "pthread_create", "hd_audiocap_open", "hd_audiocap_set", "hd_audiocap_get",
         "hd_audioout_open"},
        [] {
            static TestHost host(108);
            host.para.mainPackFlag = STREAM_PACK_PS | STREAM_PACK_RTP | STREAM_PACK_MP4;
            Sys_tskCreate(108);
        },
        Audio_tskInit);
}
