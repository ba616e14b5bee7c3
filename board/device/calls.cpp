// The board's record of calls and the failures that tests order.
#include "board/device/calls.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>

#include "board/device/control.h"

namespace board {
namespace {

// Callers report each call by name: the note functions store a copy of the argument and raise the
// name's count, the count functions raise the count alone. Both then check whether a test has
// ordered a failure for that name: an empty answer lets the caller do its work, a value is the
// result to give in its place. One mutex guards calls, counts and failures. Beyond 20,000 stored
// calls the oldest drops out, while its count stays.
constexpr size_t keptCalls = 20000;

struct Record {
    std::mutex lock;
    std::deque<Call> calls;
    std::map<std::string, u32, std::less<>> counts;

    struct Failure {
        u32 count;
        i32 result;
        u32 after; // calls that work before
    };
    std::map<std::string, Failure, std::less<>> failures;
};

// Threads outlive main: the record is never destroyed.
Record &record = *new Record;

// The caller holds the lock. With `after` 1 and `count` 2 the first call works, the next two get
// the result, and the erased entry lets the fourth work again.
std::optional<i32> takeFailure(std::string_view function)
{
    auto found = record.failures.find(function);
    if (found == record.failures.end())
        return {};
    if (found->second.after != 0) {
        found->second.after--;
        return {};
    }
    i32 result = found->second.result;
    if (--found->second.count == 0)
        record.failures.erase(found);
    return result;
}

void count(std::string_view function)
{
    auto found = record.counts.find(function);
    if (found == record.counts.end())
        found = record.counts.emplace(function, 0).first;
    found->second++;
}

std::string itemName(const char *function, u32 item)
{
    return std::string(function) + " " + std::to_string(item);
}

} // namespace

std::optional<i32> noteCall(const char *function, std::span<const u8> argument)
{
    std::lock_guard guard(record.lock);
    count(function);
    record.calls.push_back({function, {argument.begin(), argument.end()}});
    if (record.calls.size() > keptCalls)
        record.calls.pop_front();
    return takeFailure(function);
}

// A failure ordered for the function itself returns first, so the item is then neither counted nor
// its own failure used up.
std::optional<i32> noteItem(const char *function, u32 item, std::span<const u8> argument)
{
    std::vector<u8> record(sizeof(item) + argument.size());
    memcpy(record.data(), &item, sizeof(item));
    std::ranges::copy(argument, record.begin() + sizeof(item));
    if (auto refused = noteCall(function, std::span<const u8>(record)))
        return refused;
    return countCall(itemName(function, item).c_str());
}

std::optional<i32> noteSetting(const char *function, u32 path, u32 parameter, const void *record,
                               u32 size)
{
    std::vector<u8> argument(sizeof(path) + size);
    memcpy(argument.data(), &path, sizeof(path));
    std::copy_n(static_cast<const u8 *>(record), size, argument.begin() + sizeof(path));
    // noteItem puts the parameter in front: word(0) is the parameter, word(4) the path, and the
    // record starts at byte 8.
    return noteItem(function, parameter, argument);
}

std::optional<i32> countCall(const char *function)
{
    std::lock_guard guard(record.lock);
    count(function);
    return takeFailure(function);
}

std::optional<i32> countItem(const char *function, u32 item)
{
    if (auto refused = countCall(function))
        return refused;
    return countCall(itemName(function, item).c_str());
}

// Answers 0 when fewer than four bytes are left at the offset, which need not be aligned.
u32 Call::word(size_t offset) const
{
    u32 value = 0;
    if (offset + sizeof(value) <= argument.size())
        memcpy(&value, argument.data() + offset, sizeof(value));
    return value;
}

std::vector<Call> calls()
{
    std::lock_guard guard(record.lock);
    return {record.calls.begin(), record.calls.end()};
}

std::vector<Call> calls(const std::string &function)
{
    std::lock_guard guard(record.lock);
    std::vector<Call> found;
    for (const Call &call : record.calls)
        if (call.function == function)
            found.push_back(call);
    return found;
}

u32 callCount(const std::string &function)
{
    std::lock_guard guard(record.lock);
    auto found = record.counts.find(function);
    return found == record.counts.end() ? 0 : found->second;
}

// Ordered failures stay in force.
void clearCalls()
{
    std::lock_guard guard(record.lock);
    record.calls.clear();
    record.counts.clear();
}

// A new order replaces the earlier one for that name. A count of 0 has to erase it: stored, it
// would wrap around when takeFailure counts down.
void failNext(const std::string &function, u32 count, i32 result, u32 after)
{
    std::lock_guard guard(record.lock);
    if (count == 0)
        record.failures.erase(function);
    else
        record.failures[function] = {count, result, after};
}

} // namespace board
