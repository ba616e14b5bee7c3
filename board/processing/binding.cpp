// The table of bindings, shared by capture, processing and decoder units.
#include "board/processing/binding.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace board {
namespace {

struct Bindings {
    std::mutex lock;
    std::map<u32, PathPlace> sources; // by input id
};

// Threads outlive main: the table is never destroyed.
Bindings &bindings = *new Bindings;

} // namespace

i32 bindOutput(Unit unit, u32 output, u32 input)
{
    auto source = findOutput(unit, output);
    auto destination = findPath(input);
    if (!source || !destination || destination->kind != PathKind::Input)
        return -1;
    std::lock_guard guard(bindings.lock);
    bindings.sources[input] = *source;
    return 0;
}

i32 unbindOutput(Unit unit, u32 output)
{
    auto source = findOutput(unit, output);
    if (!source)
        return -1;
    std::lock_guard guard(bindings.lock);
    std::erase_if(bindings.sources,
                  [&](const auto &binding) { return binding.second.path == source->path; });
    return 0;
}

std::optional<PathPlace> sourceOf(u32 input)
{
    std::lock_guard guard(bindings.lock);
    auto found = bindings.sources.find(input);
    return found == bindings.sources.end() ? std::nullopt : std::optional(found->second);
}

bool isBound(u32 path)
{
    std::lock_guard guard(bindings.lock);
    return std::ranges::any_of(bindings.sources,
                               [=](const auto &binding) { return binding.second.path == path; });
}

} // namespace board
