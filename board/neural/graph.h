// A graph of the neural engine: its thread, the packages that it holds, the settings of its nodes.
// What it does with a package stands in its row of the table (graphs.cpp).
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "board/memory/settings.h"
#include "board/neural/output.h"

namespace board {

class Graph;

/** Gives the results of a node to whoever has asked for them. */
using Report = std::function<void(u32 node, Output &output)>;

struct GraphRow {
    u32 kind; // QRN_MODEL_KIND
    u32 id;
    /** Works on a package and reports its results, in their order; NULL: there are none. */
    void (*run)(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);
};

/** NULL for a graph that the engine does not have. */
const GraphRow *findGraphRow(u32 kind, u32 id);

/** How the library lends memory to an instance of the framework. */
struct MemorySource {
    SOC_MEMORY_CALLBACK allocate;
    SOC_MEMORY_CALLBACK release;
};

/** Memory from the library; given back with the object. */
class LentMemory {
public:
    LentMemory(const MemorySource &source, u64 size);
    ~LentMemory();
    LentMemory(const LentMemory &) = delete;
    LentMemory &operator=(const LentMemory &) = delete;

    i32 status() const { return status_; } // 0 when it is there
    u8 *address() const { return static_cast<u8 *>(buffer_.virAddr); }
    const SOC_MEMORY_TABLE &table() const { return table_; }

private:
    const MemorySource source_;
    const SOC_MEMORY_TABLE table_;
    SOC_MEMORY_BUFFER buffer_;
    i32 status_;
};

class Graph : public std::enable_shared_from_this<Graph> {
public:
    Graph(const GraphRow &row, const MemorySource &memory) : row(row), memory(memory) {}

    /** Starts its thread, which gives the memory back at its end. */
    void start(std::unique_ptr<LentMemory> own);

    /** No result is reported any more; packages are given back without. */
    void end();
    /** Waits a second for the end of its thread, unless that is the caller. */
    void awaitEnd();

    /** False when it holds as many packages as it can, or has ended. */
    bool accept(QRN_INPUT_PACKAGE &package);

    void setCallback(const QRN_CALLBACK_PARAM &callback);

    // Settings of the nodes.
    void set(const QRN_CONFIG_PARAM &setting);
    void get(const QRN_CONFIG_PARAM &setting);
    template <typename Record>
    Record get(u32 node, u32 key)
    {
        Record record;
        get(QRN_CONFIG_PARAM{node, key, &record, sizeof(record), {}});
        return record;
    }
    /** Whether it has been set since the last question. */
    bool isNew(u32 node, u32 key);

    /** What it knows from one package to the next, made with the first use; only for its run. */
    template <typename State>
    State &state()
    {
        if (!state_)
            state_ = std::make_shared<State>();
        return *static_cast<State *>(state_.get());
    }

    const GraphRow &row;
    const MemorySource memory;

private:
    void work();
    void callBack(u32 node, Output &output);

    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<QRN_INPUT_PACKAGE *> packages_; // the first is being worked on
    std::map<u32, QRN_CALLBACK_PARAM> callbacks_;
    std::map<u32, Settings> settings_;
    std::set<std::pair<u32, u32>> newSettings_;
    std::shared_ptr<void> state_;
    std::thread::id thread_;
    bool isEnding_ = false;
    bool hasEnded_ = false;
};

/** Tells the owner of a package that the framework has let go of it. */
void giveBack(QRN_INPUT_PACKAGE &package);

} // namespace board
