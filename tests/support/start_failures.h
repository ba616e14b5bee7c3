// Starts of a module on a device that is short of something.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <new>

#include "board/device/control.h"
#include "platform/heap.h"

namespace test {

/** For a start of many modules, which takes too long to let each of its calls fail. */
struct ManyModules {
    u32 most = 0xFFFFFFFF; // calls of each function that fail, from the first module to the last
    bool (*works)() = nullptr; // asked at the end; a start may do without what has failed
    u32 moreHeap = 0;          // that a repeated start may take
};

/**
 * Lets each call that a start makes of these functions fail once, each time in a process of its
 * own: the next start must work, with no more of the heap than one without failure. Called before
 * the test's first thread; `prepare` does what comes before the start.
 */
inline void failEachStep(std::initializer_list<const char *> functions, void (*prepare)(),
                         i32 (*start)(), const ManyModules &modules = {})
{
    struct Result {
        i32 first;
        i32 second;
        bool works;
        u32 heap;
        u32 calls[16];
    };
    ASSERT_LE(functions.size(), std::size(Result().calls));
    void *shared =
        mmap(nullptr, sizeof(Result), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    auto tryStart = [&](const char *failing, u32 call) {
        auto &result =
            *new (shared) Result{.first = 1, .second = 1, .works = false, .heap = 0, .calls = {}};
        const pid_t process = fork();
        if (process == 0) {
            prepare();
            board::clearCalls();
            if (failing)
                board::failNext(failing, 1, -1, call);
            result.first = start();
            std::ranges::transform(functions, result.calls, board::callCount);
            result.second = modules.works && result.first == 0 ? 0 : start();
            result.heap = SAL_memTotalLen();
            result.works = !modules.works || modules.works();
            _exit(0);
        }
        waitpid(process, nullptr, 0);
        return result;
    };
    const Result whole = tryStart(nullptr, 0);
    ASSERT_EQ(whole.first, 0);
    ASSERT_TRUE(whole.works);
    const u32 *calls = whole.calls;
    for (const char *function : functions) {
        EXPECT_NE(*calls, 0U) << function;
        const u32 step = (*calls - 1) / modules.most + 1;
        for (u32 call = step / 2; call < *calls; call += step) {
            const Result result = tryStart(function, call);
            EXPECT_TRUE(result.first != 0 || modules.works) << function << " " << call;
            EXPECT_EQ(result.second, 0) << function << " " << call;
            EXPECT_TRUE(result.works) << function << " " << call;
            EXPECT_LE(result.heap, whole.heap + modules.moreHeap) << function << " " << call;
        }
        calls++;
    }
    munmap(shared, sizeof(Result));
}

} // namespace test
