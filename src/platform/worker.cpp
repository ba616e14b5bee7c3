// The states of a thread that others start, park, wake and stop.
#include "platform/worker.h"

#include <cerrno>

#include "platform/cleanup.h"
#include "platform/clock.h"

namespace dsp {

i32 Worker::start(SAL_THR_ENTRY entry, void *arg, const WorkerPlan &plan)
{
    std::unique_lock guard(lock_);
    while (isStopping_) {
        // The stop ends only when this thread does, so waiting here would never finish.
        if (isOwnThread())
            return -1;
        wait();
    }
    // An existing thread keeps its entry and argument; those given here are ignored. During
    // Starting, 0 comes before the outcome of that start is known.
    if (state_ == Starting || state_ == Running)
        return 0;
    // An ended thread is joined before create overwrites thread_.
    join();
    state_ = Starting;
    entry_ = entry;
    arg_ = arg;
    // Released so that prepare can call turn() and a stop can come in. Starting keeps a second
    // start from creating another thread.
    guard.unlock();

    // The thread comes first, and waits: there is never something prepared without one that gives
    // it back.
    bool isCreated = plan.create(&thread_, run, plan.priority, 0, this) == 0;
    bool isReady = isCreated && (!plan.prepare || plan.prepare() == 0);

    guard.lock();
    if (isReady) {
        state_ = Running;
        notify();
        return 0;
    }
    // A null entry tells the waiting thread to leave run() without any work. It needs the lock for
    // that, so the join happens unlocked.
    entry_ = nullptr;
    notify();
    guard.unlock();
    if (isCreated)
        pthread_join(thread_, nullptr);
    guard.lock();
    // Idle, not Ended, because the thread is joined already. This also releases a stop that waits
    // for the start.
    end(Idle);
    return -1;
}

bool Worker::park()
{
    std::lock_guard guard(lock_);
    isParked_ = true;
    notify();
    if (isOwnThread())
        return false;
    // A wake from elsewhere ends this wait too, even if the turn goes on.
    while (isInTurn_ && isParked_)
        wait();
    return true;
}

void Worker::wake()
{
    std::lock_guard guard(lock_);
    isParked_ = false;
    // Stays set until turn() uses it up, so a wake during a turn skips the next pause.
    isWoken_ = true;
    notify();
}

void Worker::stop()
{
    std::lock_guard guard(lock_);
    if (state_ == Starting || state_ == Running) {
        isStopping_ = true;
        notify();
        if (isOwnThread())
            return;
        // Counts ends in place of watching state_: another start may have changed the state again
        // before this caller gets the lock.
        for (u32 ends = ends_; ends == ends_;)
            wait();
    }
    join();
}

bool Worker::turn(u32 pauseMs)
{
    std::lock_guard guard(lock_);
    isInTurn_ = false;
    notify();
    if (pauseMs == SAL_WAIT_FOREVER && !isWoken_)
        isParked_ = true;
    // A fixed point in time, so that wakings in between do not lengthen the pause.
    const timespec end = deadlineAfter(pauseMs);
    bool isOver = pauseMs == 0;
    while (!isOver && !isWoken_ && !isParked_ && !isStopping_)
        isOver = pthread_cond_clockwait(&changed_, lock_.native_handle(), CLOCK_MONOTONIC, &end) ==
                 ETIMEDOUT;
    while (isParked_ && !isStopping_)
        wait();
    isWoken_ = false;
    isInTurn_ = !isStopping_;
    return isInTurn_;
}

bool Worker::isStarted() const
{
    std::lock_guard guard(lock_);
    return state_ == Running && !isStopping_;
}

bool Worker::isParked() const
{
    std::lock_guard guard(lock_);
    return isParked_;
}

bool Worker::isCaller() const
{
    std::lock_guard guard(lock_);
    return isOwnThread();
}

void *Worker::run(void *arg)
{
    auto &worker = *static_cast<Worker *>(arg);
    {
        std::lock_guard guard(worker.lock_);
        while (worker.state_ == Starting && worker.entry_)
            worker.wait();
        if (!worker.entry_)
            return nullptr;
    }
    Cleanup end([&] {
        std::lock_guard guard(worker.lock_);
        // A thread cannot join itself; Ended leaves that to the next start or stop.
        worker.end(Ended);
    });
    return worker.entry_(worker.arg_);
}

bool Worker::isOwnThread() const
{
    // The state is tested first, as thread_ is written outside the lock during Starting.
    return state_ == Running && pthread_equal(thread_, pthread_self());
}

// The caller holds lock_ and waits in a loop: one condition serves all changes, and it may also
// wake without any.
void Worker::wait()
{
    pthread_cond_wait(&changed_, lock_.native_handle());
}

void Worker::notify()
{
    pthread_cond_broadcast(&changed_);
}

/** A start or its thread is over; the next one begins afresh. */
void Worker::end(State state)
{
    state_ = state;
    isParked_ = isWoken_ = isStopping_ = isInTurn_ = false;
    ends_++;
    notify();
}

/** A thread that has ended needs the lock no more. */
void Worker::join()
{
    if (state_ != Ended)
        return;
    pthread_join(thread_, nullptr);
    state_ = Idle;
}

} // namespace dsp
