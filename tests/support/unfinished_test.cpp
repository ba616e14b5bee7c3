// The library can end the process, with the status of a success. A test in which that happens has
// failed.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace {

// A function that is registered after the making of an object runs before its end.
const testing::UnitTest &tests = *testing::UnitTest::GetInstance();
const pid_t tester = getpid(); // children, which may end as they like, have another

[[maybe_unused]] const int isWatched = atexit([] {
    if (getpid() != tester || !tests.current_test_info())
        return;
    fprintf(stderr, "the process has ended in the middle of the test\n");
    _exit(1);
});

} // namespace
