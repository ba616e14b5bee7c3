// The simulated neural engine and the closed face libraries, with painted faces.
#include "board/neural/control.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <vector>

#include "board/capture/face_tile.h"
#include "board/device/control.h"
#include "board/soc/code_graph.h"
#include "board/soc/face_graphs.h"
#include "board/soc/neural.h"
#include "tests/support/wait.h"

namespace {

/** A picture of noise in which faces stand. */
struct Painted {
    Painted(u32 width, u32 height, const std::vector<board::FaceTile> &faces = {})
        : luma(size_t(width) * height), plane{luma.data(), width, height, width, 1}
    {
        u32 noise = 1;
        for (u8 &pixel : luma)
            pixel = (noise = noise * 1664525 + 1013904223) >> 24;
        for (const board::FaceTile &face : faces)
            paintFace(face, plane);
    }

    /** The same as the cameras' scaler gives it. */
    Painted scaled(u32 width, u32 height) const
    {
        Painted small(width, height);
        for (u32 y = 0; y < height; y++)
            for (u32 x = 0; x < width; x++)
                small.plane.line(y)[x] =
                    plane.line((2 * y + 1) * plane.height /
                               (2 * height))[(2 * x + 1) * plane.width / (2 * width)];
        return small;
    }

    SOC_REQUEST_IMAGE image() const
    {
        SOC_REQUEST_IMAGE image = {};
        image.width = plane.width;
        image.height = plane.height;
        image.lumaStride = image.chromaStride = plane.stride;
        image.luma = plane.data;
        return image;
    }

    std::vector<u8> luma;
    board::Plane plane;
};

// --- The framework as the library has it ---------------------------------------------------------

std::atomic<i32> lentMemory; // pieces
std::atomic<i32> allocationStatus;

i32 allocate(void *, const SOC_MEMORY_TABLE *table, SOC_MEMORY_BUFFER *buffer)
{
    if (allocationStatus != 0)
        return allocationStatus;
    buffer->virAddr = calloc(1, table->size);
    lentMemory++;
    return 0;
}

i32 release(void *, const SOC_MEMORY_TABLE *, SOC_MEMORY_BUFFER *buffer)
{
    free(buffer->virAddr);
    lentMemory--;
    return 0;
}

struct Framework : QRN_HANDLE_BLOCK {
    Framework() : QRN_HANDLE_BLOCK{}
    {
        QRN_INIT_PARAM param = {};
        param.allocate = allocate;
        param.release = release;
        EXPECT_EQ(QRN_Init_V2(&param, sizeof(param), this, sizeof(QRN_HANDLE_BLOCK)), 0);
    }
    i32 end() { return QRN_Finit_V2(this, sizeof(QRN_HANDLE_BLOCK)); }
};

class Graph {
public:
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
    Graph(const Graph &) = delete;

    using Listener = std::function<void(u32 node, void *output)>;
    void listen(std::initializer_list<u32> nodes, Listener listener)
    {
        listener_ = std::move(listener);
        for (u32 node : nodes) {
            QRN_CALLBACK_PARAM callback = {};
            callback.node = node;
            callback.function = [](u32 node, u32 user, void *output, u32, u32, u32) {
                reinterpret_cast<Graph *>(user)->listener_(node, output);
                return 0;
            };
            callback.user = u32(this);
            EXPECT_EQ(QRN_SetCallback_V2(block.handle, &callback, sizeof(callback)), 0);
        }
    }

    template <typename Value>
    void set(u32 node, u32 key, Value value)
    {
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
        busy[0] = &isBusy;
    }
    i32 submit(const Graph &graph)
    {
        return QRN_InputData_V2(graph.block.handle, this, sizeof(QRN_INPUT_PACKAGE));
    }
    void run(const Graph &graph)
    {
        isBusy = 1;
        EXPECT_EQ(submit(graph), 0);
        EXPECT_TRUE(waitUntil([&] { return isBusy == 0; }));
    }

    std::atomic<u32> isBusy = 1;
};

template <typename Record>
Record copyOf(void *output, u32 id)
{
    void *result = QRN_GetDataPtrFromPkg_V2(output, id);
    EXPECT_TRUE(result) << std::hex << id;
    return result ? *static_cast<Record *>(result) : Record{};
}

} // namespace

// --- Faces in pictures ---------------------------------------------------------------------------

TEST(FaceTiles, FoundWhereverTheyStandAfterScaling)
{
    for (u32 i = 0; i < 40; i++) {
        board::FaceTile tile = {.x = 7 + i * 23 % 900,
                                .y = 3 + i * 31 % 600,
                                .size = 90 + 8 * i,
                                .identity = u16(1 + i * 1093),
                                .isLive = i % 2 == 0,
                                .hasMask = i % 3 == 0};
        auto faces = board::findFaces(Painted(1920, 1080, {tile}).scaled(480, 272).plane);
        ASSERT_EQ(faces.size(), 1U) << tile.size;
        EXPECT_EQ(faces[0].identity, tile.identity);
        EXPECT_EQ(faces[0].isLive, tile.isLive);
        EXPECT_EQ(faces[0].hasMask, tile.hasMask);
        EXPECT_NEAR(faces[0].rect.x * 1920, tile.x, 8) << tile.size;
        EXPECT_NEAR(faces[0].rect.y * 1080, tile.y, 12) << tile.size;
        EXPECT_NEAR(faces[0].rect.w * 1920, tile.size, 12);
    }
    EXPECT_TRUE(board::findFaces(Painted(1920, 1080).plane).empty());
    EXPECT_TRUE(board::findFaces({}).empty());
}

// --- Framework -----------------------------------------------------------------------------------

TEST(GraphFramework, PackagesAreHeldUntilTheirLastCallback)
{
    Framework framework;
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    ASSERT_EQ(graph.status, 0);
    EXPECT_EQ(graph.block.stSharedMemInfo[0].size, 4096U);

    SOC_FACE_REQUEST nothing = {};
    Package packages[] = {Package(&nothing), Package(&nothing), Package(&nothing),
                          Package(&nothing), Package(&nothing)};
    std::atomic<u32> second = 1;
    packages[1].busy[1] = &second;

    std::atomic<bool> isOpen = false;
    std::vector<std::pair<u32, u32>> seen; // node and package
    graph.listen({SOC_NODE_EARLY, SOC_NODE_DETECTION, SOC_NODE_QUALITY},
                 [&](u32 node, void *output) {
                     void *package = QRN_GetDataPtrFromPkg_V2(output, QRN_DATA_PACKAGE);
                     u32 i = static_cast<Package *>(package) - packages;
                     EXPECT_EQ(packages[i].isBusy, 1U);
                     EXPECT_EQ(QRN_Package_GetState_V2(output), 0);
                     seen.emplace_back(node, i);
                     EXPECT_TRUE(waitUntil([&] { return isOpen.load(); }));
                 });
    for (u32 i = 0; i < 4; i++)
        EXPECT_EQ(packages[i].submit(graph), 0);
    EXPECT_NE(packages[4].submit(graph), 0) << "the fifth";
    isOpen = true;
    EXPECT_TRUE(waitUntil([&] { return packages[3].isBusy == 0; }));
    // Both results come for every package, with or without faces.
    const std::vector<std::pair<u32, u32>> all = {{10, 0}, {45, 0}, {10, 1}, {45, 1},
                                                  {10, 2}, {45, 2}, {10, 3}, {45, 3}};
    EXPECT_EQ(seen, all);
    EXPECT_EQ(packages[4].isBusy, 1U) << "a refused package is left alone";
    EXPECT_EQ(second, 0U);

    board::failNext("QRN_InputData_V2 1", 1, -9);
    EXPECT_EQ(packages[4].submit(graph), -9);
    EXPECT_EQ(framework.end(), 0);
    EXPECT_NE(packages[4].submit(graph), 0);
    EXPECT_NE(graph.end(), 0);
    EXPECT_EQ(lentMemory, 0);
}
