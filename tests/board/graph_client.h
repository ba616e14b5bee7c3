// The graph framework as the library has it.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <functional>
#include <initializer_list>
#include <utility>

#include "soc/neural.h"
#include "tests/support/wait.h"

namespace test {

// Goes up in allocate and down in release, so it is back at its earlier value once a framework has
// returned all it took.
inline std::atomic<i32> lentMemory; // pieces
// Anything but 0 makes allocate fail with that status, without lending or counting. It holds for
// all frameworks until a test sets it back.
inline std::atomic<i32> allocationStatus;

inline i32 allocate(void *, const SOC_MEMORY_TABLE *table, SOC_MEMORY_BUFFER *buffer)
{
    if (allocationStatus != 0)
        return allocationStatus;
    buffer->virAddr = calloc(1, table->size);
    lentMemory++;
    return 0;
}

inline i32 release(void *, const SOC_MEMORY_TABLE *, SOC_MEMORY_BUFFER *buffer)
{
    free(buffer->virAddr);
    lentMemory--;
    return 0;
}

struct Framework : QRN_HANDLE_BLOCK {
    explicit Framework(SOC_MEMORY_CALLBACK malloc = allocate, SOC_MEMORY_CALLBACK free = release)
        : QRN_HANDLE_BLOCK{}
    {
        QRN_INIT_PARAM param = {};
        param.allocate = malloc;
        param.release = free;
        EXPECT_EQ(QRN_Init_V2(&param, sizeof(param), this, sizeof(QRN_HANDLE_BLOCK)), 0);
    }
    // No destructor does this, so a test has to call it and can check the status.
    i32 end() { return QRN_Finit_V2(this, sizeof(QRN_HANDLE_BLOCK)); }
};

class Graph {
public:
    // Loading fills the model that creating needs, so a failed load skips the second step. The
    // status is that of the last step tried.
    Graph(const Framework &framework, u32 kind, u32 id)
    {
        param_.load.framework = framework.handle;
        param_.load.kind = kind;
        param_.load.graphId = id;
        status = QRN_LoadModel_V2(&param_.load, sizeof(param_.load), &param_.model,
                                  sizeof(param_.model));
        if (status == 0)
            status = QRN_Create_V2(&param_, sizeof(param_), &block, sizeof(block));
    }
    // Callbacks hold this object's address, so it must stay where it is.
    Graph(const Graph &) = delete;

    using Listener = std::function<void(u32 node, void *output)>;
    void listen(std::initializer_list<u32> nodes, Listener listener)
    {
        // Stored before a callback is registered, so none finds it empty. There is one listener
        // per graph: a second call replaces it for nodes registered earlier too.
        listener_ = std::move(listener);
        for (u32 node : nodes) {
            QRN_CALLBACK_PARAM callback = {};
            callback.node = node;
            callback.function = [](u32 node, u32 user, void *output, u32, u32, u32) {
                reinterpret_cast<Graph *>(user)->listener_(node, output);
                return 0;
            };
            // The address travels as a u32, which needs a platform with 32-bit pointers.
            callback.user = u32(this);
            EXPECT_EQ(QRN_SetCallback_V2(block.handle, &callback, sizeof(callback)), 0);
        }
    }

    template <typename Value>
    void set(u32 node, u32 key, Value value)
    {
        // The size comes from the argument's type, so it must be the one that the key wants: 1.0F
        // passes 4 bytes, 1.0 passes 8.
        QRN_CONFIG_PARAM param = {node, key, &value, sizeof(value), {}};
        EXPECT_EQ(QRN_SetConfig_V2(block.handle, &param, sizeof(param)), 0);
    }

    i32 end() { return QRN_Destroy_V2(&block, sizeof(block)); }

    QRN_MODEL_BLOCK block = {};
    i32 status;

private:
    QRN_CREATE_PARAM param_ = {};
    Listener listener_;
};

struct Package : QRN_INPUT_PACKAGE {
    explicit Package(void *input) : QRN_INPUT_PACKAGE{}
    {
        request = input;
        // The framework clears this flag through the pointer, so the package has to stay in place
        // until then.
        busy[0] = &isBusy;
    }
    i32 submit(const Graph &graph)
    {
        // The size is that of the base, without the flag added below.
        return QRN_InputData_V2(graph.block.handle, this, sizeof(QRN_INPUT_PACKAGE));
    }
    void run(const Graph &graph)
    {
        // Set before submitting: set afterwards, it could overwrite the framework's 0, and the
        // wait would fail.
        isBusy = 1;
        EXPECT_EQ(submit(graph), 0);
        EXPECT_TRUE(waitUntil([&] { return isBusy == 0; }));
    }

    std::atomic<u32> isBusy = 1;
};

template <typename Record>
Record copyOf(void *output, u32 id)
{
    // A missing record fails the test but gives a zeroed one, so the caller can go on without a
    // null pointer.
    void *result = QRN_GetDataPtrFromPkg_V2(output, id);
    EXPECT_TRUE(result) << std::hex << id;
    return result ? *static_cast<Record *>(result) : Record{};
}

} // namespace test
