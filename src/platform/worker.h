// A thread that others start, park, wake and stop, at any time and from any thread, its own
// included. It is a plain member of the record on which it works, also of a static one:
//
//     i32 Lamp_drvStart(LAMP *lamp) // a host's start command; the first one creates the thread
//     {
//         if (lamp->thread.start(Lamp_drvThrMain, lamp) != 0)
//             return -1;
//         lamp->thread.wake();
//         return 0;
//     }
//
//     void Lamp_drvStop(LAMP *lamp) // its stop command: the thread stays and rests
//     {
//         lamp->thread.park();
//     }
//
//     void *Lamp_drvThrMain(void *arg)
//     {
//         auto &lamp = *static_cast<LAMP *>(arg);
//         ENTER_THREAD("Lamp_drvThrMain");
//         while (lamp.thread.turn(blinkMs))
//             blink(lamp);
//         return nullptr;
//     }
//
// A thread that shall rest from its creation on is parked before its start. One that ends with the
// host's command is stopped in place of parked.
//
// park and stop return when the turn is over. From park to wake the record is the caller's alone:
// settings that a turn must not see half changed need no lock. So a turn waits for data only with a
// limit, and whoever parks or stops holds no lock that a turn takes. Called within the turn, as by
// a host that answers an event with a stop command, both return at once and hold from its end on.
#pragma once

#include <pthread.h>

#include <functional>
#include <mutex>
#include <type_traits>

#include "platform/queue.h"
#include "platform/thread.h"

namespace dsp {

/** What few threads need to start. */
struct WorkerPlan {
    /**
     * Gets what the thread works with; when it fails, so does the start. It runs in the caller of
     * the start. While it waits with turn(), a stop can end it: turn() is false then. The thread
     * gives back at its end what this has got.
     */
    std::function<i32()> prepare = {};
    decltype(&SAL_thrCreate) create = SAL_thrCreate; // or SAL_thrInheritCreate
    u32 priority = middlePriority();
};

class Worker {
public:
    /**
     * Creates the thread, unless there is one: 0. A start that comes during a stop waits for its
     * end; only the thread itself can't, and gets -1.
     */
    i32 start(SAL_THR_ENTRY entry, void *arg, const WorkerPlan &plan = {});
    /** Whether the turn is over: false when called within it. */
    bool park();
    /** Ends parking and pause: the next turn begins at once. */
    void wake();
    /** Ends the thread, or the start that is under way. */
    void stop();

    /**
     * For the thread itself: ends its turn and waits for the next one, after a pause of so many
     * milliseconds (SAL_WAIT_FOREVER: until it is woken). False when the thread is to end.
     */
    bool turn(u32 pauseMs = 0);

    bool isStarted() const; // and not about to stop
    bool isParked() const;
    /** Whether this is called within the thread, which cannot wait for itself. */
    bool isCaller() const;

private:
    enum State { Idle, Starting, Running, Ended };

    static void *run(void *worker);
    bool isOwnThread() const;
    void wait();
    void notify();
    void end(State state);
    void join();

    mutable std::mutex lock_;
    pthread_cond_t changed_ = PTHREAD_COND_INITIALIZER; // of all below
    State state_ = Idle;
    bool isParked_ = false;
    bool isWoken_ = false;
    bool isStopping_ = false;
    bool isInTurn_ = false;
    u32 ends_ = 0; // how many starts are over
    pthread_t thread_ = {};
    SAL_THR_ENTRY entry_ = nullptr;
    void *arg_ = nullptr;
};

// Threads outlive main.
static_assert(std::is_trivially_destructible_v<Worker>);

} // namespace dsp
