// Values from one thread to another: SAL_QUE against a queue of the standard library's parts.
#include "platform/queue.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "bench/bench.h"

namespace {

// Sends 20,000 values from a new thread to the calling one, through SAL_QUE and through
// StandardQueue, both with eight places. Each lap of sendValues starts and joins its thread, which
// is part of the time. The number of values goes to compare as well, so the printed time is that
// of one value.
constexpr u32 places = 8;
constexpr u32 values = 20'000;

class StandardQueue {
public:
    void put(u32 value)
    {
        std::unique_lock guard(lock_);
        // The condition is tested again after each waking, so a waking without cause does no harm.
        notFull_.wait(guard, [this] { return values_.size() < places; });
        values_.push_back(value);
        notEmpty_.notify_one();
    }

    u32 get()
    {
        std::unique_lock guard(lock_);
        notEmpty_.wait(guard, [this] { return !values_.empty(); });
        u32 value = values_.front();
        values_.pop_front();
        notFull_.notify_one();
        return value;
    }

private:
    std::mutex lock_;
    std::condition_variable notEmpty_;
    std::condition_variable notFull_;
    std::deque<u32> values_;
};

/** Sends all values from a thread of its own to this one. */
template <typename Put, typename Get>
void sendValues(Put put, Get get)
{
    std::thread producer([&] {
        for (u32 i = 0; i < values; i++)
            put(i);
    });
    // Must take exactly as many values as the producer puts: with fewer the producer would stay
    // blocked on a full queue and the join would not return, with more this thread would wait
    // forever.
    for (u32 i = 0; i < values; i++)
        get();
    producer.join();
}

} // namespace

BENCH(Queue)
{
    SAL_QUE *queue = nullptr;
    SAL_queCreate(&queue, places);
    auto put = [&](u32 value) { SAL_quePut(queue, value, SAL_WAIT_FOREVER); };
    auto get = [&] {
        u32 value;
        SAL_queGet(queue, &value, SAL_WAIT_FOREVER);
    };
    StandardQueue standard;
    bench::compare(
        "SAL_QUE, one value between two threads", [&] { sendValues(put, get); },
        "deque and conditions",
        [&] { sendValues([&](u32 value) { standard.put(value); }, [&] { standard.get(); }); },
        values);
    SAL_queDelete(queue);
}
