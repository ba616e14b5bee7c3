// Measures the library against what a user would otherwise reach for: `make bench`. An argument
// names the one subject to run.
#include "bench/bench.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

namespace bench {
namespace {

Entry *first;

double timeOf(const std::function<void()> &work, u32 rounds)
{
    auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < rounds; i++)
        work();
    std::chrono::duration<double, std::micro> spent = std::chrono::steady_clock::now() - start;
    return spent.count() / rounds;
}

} // namespace

Entry::Entry(const char *name, void (*run)()) : name(name), run(run)
{
    Entry **link = &first;
    while (*link && strcmp((*link)->name, name) < 0)
        link = &(*link)->next;
    next = *link;
    *link = this;
}

double measure(const std::function<void()> &work)
{
    constexpr double roundUs = 50'000;
    u32 rounds = std::clamp<u32>(roundUs / std::max(timeOf(work, 1), 0.1), 1, 1'000'000);
    double best = timeOf(work, rounds);
    for (int i = 0; i < 4; i++)
        best = std::min(best, timeOf(work, rounds));
    return best;
}

void compare(const char *subject, double ours, const char *other, double theirs)
{
    fprintf(stderr, "%-44s %10.2f us   %-22s %10.2f us   speed ratio %.2f\n", subject, ours, other,
            theirs, theirs / ours);
}

} // namespace bench

int main(int argc, char **argv)
{
    for (bench::Entry *entry = bench::first; entry; entry = entry->next)
        if (argc < 2 || strcmp(argv[1], entry->name) == 0)
            entry->run();
    return 0;
}
