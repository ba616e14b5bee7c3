// Measures the library against what a user would otherwise reach for: `make bench`. An argument
// names the one subject to run.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>

#include "bench/bench.h"
#include "platform/log.h"

namespace bench {
namespace {

Entry *first;
Entry **end = &first;

/** Nanoseconds for one call. */
double timeOf(const Work &work, u32 calls)
{
    auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < calls; i++)
        work();
    std::chrono::duration<double, std::nano> spent = std::chrono::steady_clock::now() - start;
    return spent.count() / calls;
}

/** So many calls that a clock reading costs nothing beside them. */
u32 callsInOneRound(const Work &work)
{
    constexpr double roundTime = 20e6;
    return std::clamp(roundTime / timeOf(work, 1), 1.0, 1e6);
}

std::string withUnit(double nanoseconds)
{
    const char *unit = "ns";
    for (const char *larger : {"us", "ms"}) {
        if (nanoseconds < 1000)
            break;
        nanoseconds /= 1000;
        unit = larger;
    }
    char text[32];
    snprintf(text, sizeof(text), "%.1f %s", nanoseconds, unit);
    return text;
}

} // namespace

Entry::Entry(const char *name, void (*run)()) : name(name), run(run)
{
    *end = this;
    end = &next;
}

void compare(const char *subject, const Work &ours, const char *other, const Work &theirs,
             u32 times)
{
    const u32 ourCalls = callsInOneRound(ours);
    const u32 theirCalls = callsInOneRound(theirs);
    double ourBest = timeOf(ours, ourCalls);
    double theirBest = timeOf(theirs, theirCalls);
    for (int round = 0; round < 10; round++) {
        ourBest = std::min(ourBest, timeOf(ours, ourCalls));
        theirBest = std::min(theirBest, timeOf(theirs, theirCalls));
    }
    // The library's console has the standard output.
    fprintf(stderr, "%-44s %9s    %-20s %9s    %5.2f\n", subject, withUnit(ourBest / times).c_str(),
            other, withUnit(theirBest / times).c_str(), theirBest / ourBest);
}

} // namespace bench

int main(int argc, char **argv)
{
    glogLevel = LOG_LEVEL_ERROR;
    fprintf(stderr, "%-44s %9s    %-20s %9s    %s\n", "", "ours", "compared with", "",
            "times as fast");
    for (bench::Entry *entry = bench::first; entry; entry = entry->next)
        if (argc < 2 || strcmp(argv[1], entry->name) == 0)
            entry->run();
    fprintf(stderr,
            "\nUnder an emulator vector code looks slow: there, instructions count, not times.\n");
    return 0;
}
