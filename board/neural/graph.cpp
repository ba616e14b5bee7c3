// The life of a graph and of its packages.
#include "board/neural/graph.h"

#include <algorithm>
#include <chrono>

namespace board {
namespace {

constexpr size_t heldPackages = 4;
constexpr auto longestEnd = std::chrono::seconds(1);

constexpr u32 engineSpace = 7;

} // namespace

LentMemory::LentMemory(const MemorySource &source, u64 size)
    : source_(source), table_{engineSpace, 0, size}, buffer_{engineSpace, {}, nullptr, 0},
      status_(source.allocate(nullptr, &table_, &buffer_))
{
}

LentMemory::~LentMemory()
{
    if (status_ == 0)
        source_.release(nullptr, &table_, &buffer_);
}

void giveBack(QRN_INPUT_PACKAGE &package)
{
    // With the first word the package is its owner's again.
    const auto [first, second] = package.busy;
    *first = 0;
    if (second)
        *second = 0;
}

void Graph::start(std::unique_ptr<LentMemory> own)
{
    std::thread([graph = shared_from_this(), own = std::move(own)]() mutable {
        graph->work();
        own.reset();
        std::lock_guard guard(graph->lock_);
        graph->hasEnded_ = true;
        graph->changed_.notify_all();
    }).detach();
}

void Graph::work()
{
    std::unique_lock guard(lock_);
    thread_ = std::this_thread::get_id();
    for (;;) {
        changed_.wait(guard, [&] { return isEnding_ || !packages_.empty(); });
        if (packages_.empty())
            return;
        QRN_INPUT_PACKAGE &package = *packages_.front();
        if (row.run && !isEnding_) {
            guard.unlock();
            row.run(*this, package, [&](u32 node, Output &output) { callBack(node, output); });
            guard.lock();
        }
        packages_.pop_front(); // its owner may submit the next at once
        giveBack(package);
    }
}

void Graph::callBack(u32 node, Output &output)
{
    QRN_CALLBACK_PARAM callback;
    {
        std::lock_guard guard(lock_);
        auto found = callbacks_.find(node);
        if (isEnding_ || found == callbacks_.end())
            return;
        callback = found->second;
    }
    callback.function(node, callback.user, &output, 0, 0, 0);
}

void Graph::end()
{
    std::lock_guard guard(lock_);
    isEnding_ = true;
    changed_.notify_all();
}

void Graph::awaitEnd()
{
    std::unique_lock guard(lock_);
    if (thread_ != std::this_thread::get_id())
        changed_.wait_for(guard, longestEnd, [&] { return hasEnded_; });
}

bool Graph::accept(QRN_INPUT_PACKAGE &package)
{
    std::lock_guard guard(lock_);
    if (isEnding_ || packages_.size() == heldPackages)
        return false;
    packages_.push_back(&package);
    changed_.notify_all();
    return true;
}

void Graph::setCallback(const QRN_CALLBACK_PARAM &callback)
{
    std::lock_guard guard(lock_);
    callbacks_[callback.node] = callback;
}

void Graph::set(const QRN_CONFIG_PARAM &setting)
{
    std::lock_guard guard(lock_);
    settings_[setting.node].set(setting.key, setting.value, setting.size);
    newSettings_.emplace(setting.node, setting.key);
}

void Graph::get(const QRN_CONFIG_PARAM &setting)
{
    std::lock_guard guard(lock_);
    settings_[setting.node].get(setting.key, setting.value, setting.size);
}

bool Graph::isNew(u32 node, u32 key)
{
    std::lock_guard guard(lock_);
    return newSettings_.erase({node, key}) > 0;
}

} // namespace board
