/*
 * Brings the neural engine up in stages, first the driver, then the framework, then the graphs,
 * and takes it down again. All state is in one Engine object: its lock orders creation and end,
 * while atomics let other threads read handles and flags without waiting. Each stage first looks
 * whether it already stands, so a retry does only what is missing. A graph's handle is published
 * last and withdrawn first. The engine size must be set before the face graphs are made, because
 * their configuration is built from it.
 */
#include "face/engine/graphs.h"

#include <mutex>
#include <span>
#include <utility>

#include "face/engine/model_config.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/neural_engine.h"
#include "system/vendor.h"

LOG_SOURCE("DSP", "dfr_hal");

// Indexed by proc type, so the rows must keep the order of those numbers. The empty row is a type
// without a graph. cbNum must match the nodes listed, for createGraph registers a callback for
// that many.
const DFR_GRAPH_INFO dsp::graphTable[DFR_PROC_NUM] = {
    {SOC_GRAPH_LIVE, 3, {SOC_NODE_EARLY, SOC_NODE_DETECTION, SOC_NODE_QUALITY}},
    {SOC_GRAPH_FEATURE, 1, {SOC_NODE_FEATURE}},
    {SOC_GRAPH_PICTURE, 1, {SOC_NODE_PICTURE}},
    {SOC_GRAPH_SPARE, 1, {SOC_NODE_SPARE}},
    {SOC_GRAPH_HELMET, 1, {SOC_NODE_HELMET}},
    {},
    {SOC_GRAPH_CODE, 1, {SOC_NODE_CODE}},
};

namespace {

constexpr u32 neuralMemory = 0; // the only memory id
constexpr u32 faceGraphNum = 5; // the first proc types

struct Graph {
    dsp::EngineGraph made;
    std::atomic<u32> handle; // 0 until it is whole, and again from its end on
};

struct Engine {
    std::mutex lock;            // of creation and end
    QRN_HANDLE_BLOCK framework; // all 0 after its end
    bool isFrameworkUp;         // for good: the process ends with it
    std::atomic<bool> isDriverUp;
    std::atomic<bool> hasFaceGraphs;
    std::atomic<u32> width;
    std::atomic<u32> height;
    Graph graphs[DFR_PROC_NUM];
};

// Initialised at compile time, so it can be used even by code that runs before main.
constinit Engine engine = {};

/** The driver of the neural engine, once. */
i32 DfrHal_CevaAlloc()
{
    // Reached with engine.lock held, so testing and setting the flag in two steps is enough; it is
    // atomic for readers without the lock.
    if (engine.isDriverUp)
        return 0;
    if (i32 status = VENDOR_Init(neuralMemory)) {
        LOG_ERROR("VENDOR_Init error sts = %u,cevamemid = %u", status, neuralMemory);
        return -1;
    }
    engine.isDriverUp = true;
    return 0;
}

void logMemory(const char *kind, std::span<const QRN_MEMORY_INFO> records)
{
    // A float, so that sizes below a megabyte don't print as 0: 524288 bytes show as 0.5 MB.
    constexpr float MB = 1024 * 1024;
    for (u32 i = 0; i < records.size(); i++)
        if (records[i].size > 0)
            LOG_INFO("%s[%u].nMemSize = %lluB %fMB type %u", kind, i, records[i].size,
                     records[i].size / MB, records[i].type);
}

/** The framework, once. */
i32 DfrHal_QrnInit()
{
    // The flag outlives the framework, but its handle does not. After DfrHal_DeinitEng this gives
    // -1, and no second framework is started.
    if (engine.isFrameworkUp)
        return engine.framework.handle ? 0 : -1; // ended
    // The driver has to be up before the framework starts. If the framework then fails, the driver
    // stays up and the next try skips it.
    if (DfrHal_CevaAlloc() != 0) {
        LOG_ERROR("QRN_Init error %x", -1);
        return -1;
    }
    if (dsp::startFramework(engine.framework,
                            {"/home/app/cnn/AlgCfg.json", "/home/app/cnn/TASK.json",
                             "/home/app/cnn/ToolkitCfg.json"}) != 0)
        return -1;
    LOG_INFO("pInitHandle %p", reinterpret_cast<void *>(engine.framework.handle));
    engine.isFrameworkUp = true;
    return 0;
}

/** What memory a model or graph has taken. */
void DfrHal_QrnMemShow(const QRN_MODEL_BLOCK &block)
{
    logMemory("stNonSharedMemInfo", block.stNonSharedMemInfo);
    logMemory("stSharedMemInfo", block.stSharedMemInfo);
}

void logRefusal(const dsp::GraphRefusal &refusal, u32 procType)
{
    // Picks one of four texts by the step that failed and by whether it is the code graph. Any
    // step but GRAPH is reported as a model that did not load.
    const bool isCode = procType == DFR_PROC_CODE;
    if (refusal.step == dsp::GraphRefusal::GRAPH && isCode)
        LOG_ERROR("QRN_Create idr error:%x", refusal.status);
    else if (refusal.step == dsp::GraphRefusal::GRAPH)
        LOG_ERROR("QRN_Create graph i%d error:%x", procType, refusal.status);
    else if (isCode)
        LOG_ERROR("QRN_LoadModel idr error:%x", refusal.status);
    else
        LOG_ERROR("QRN_LoadModel  error:%x graphid %d", refusal.status,
                  dsp::graphTable[procType].graphId);
}

/** Unless it stands. */
i32 createGraph(u32 procType, u32 kind, const QRN_MODEL_CFG_DESC &config)
{
    Graph &graph = engine.graphs[procType];
    // A graph left by an earlier, partly failed call is kept and counts as success.
    if (graph.handle != 0)
        return 0;
    const DFR_GRAPH_INFO &info = dsp::graphTable[procType];
    const dsp::GraphRefusal refusal =
        dsp::makeGraph(graph.made, {engine.framework.handle, kind, info.graphId, 0, &config, {}});
    if (refusal.step != dsp::GraphRefusal::NONE) {
        logRefusal(refusal, procType);
        return -1;
    }
    DfrHal_QrnMemShow(graph.made.model);
    DfrHal_QrnMemShow(graph.made.block);
    // Takes the first cbNum places only: 3 of 4 for the live graph. The handle comes from the
    // block, because graph.handle is still 0.
    for (u32 node : std::span(info.nodes, info.cbNum)) {
        if (i32 status = dsp::registerNode(graph.made.block.handle, node, DfrHal_engCallback)) {
            LOG_ERROR("QRN_Set_callback %d error, 0x%x", node, status);
            // A graph with only some callbacks would lose results. It is dropped and its handle
            // stays 0, so the next call makes it anew.
            dsp::dropGraph(graph.made);
            return -1;
        }
    }
    // Set last, so whoever reads engineGraph() gets either 0 or a graph whose callbacks are
    // registered.
    graph.handle = graph.made.block.handle;
    LOG_INFO("graphNum:%d create suc!", procType);
    return 0;
}

/** Creates graphs with one configuration, which needs memory to work in only meanwhile. */
template <typename Config>
i32 createGraphs(u32 first, u32 count, u32 kind, Config config, const char *memoryName)
{
    // config is this function's own copy, so the caller's configuration doesn't get the pointer to
    // the work memory.
    config.work = SAL_memAlloc(config.workSize, memoryName);
    if (!config.work) {
        LOG_ERROR("no memory of %u bytes", config.workSize);
        return -1;
    }
    // Frees the work memory on each way out below, also when a graph fails.
    dsp::Cleanup freeWork([&] { SAL_allocMemFree(config.work); });
    QRN_MODEL_CFG_DESC description = {};
    description.config = &config;
    description.size = sizeof(config);
    // Stops at the first failure. Graphs made before it keep their handles, and a later call
    // passes over them.
    for (u32 procType = first; procType < first + count; procType++)
        if (createGraph(procType, kind, description) != 0)
            return -1;
    return 0;
}

void endGraph(u32 procType)
{
    Graph &graph = engine.graphs[procType];
    // Swapping in 0 hides the graph before it is destroyed, and lets only one of several callers
    // go on.
    if (graph.handle.exchange(0) == 0)
        return;
    // The model is unloaded by a call of its own only if destroying the graph failed.
    if (i32 status = QRN_Destroy_V2(&graph.made.block, sizeof(graph.made.block))) {
        LOG_ERROR("QRN_Destroy fail i = %d  ret = 0x%x!!!", procType, status);
        QRN_UnloadModel_V2(&graph.made.model, sizeof(graph.made.model));
    }
}

} // namespace

i32 DfrHal_HandleInitlLock()
{
    // Held until DfrHal_HandleInitlUnLock, which the same thread must call. The mutex is not
    // recursive: creating or ending graphs from that thread in between would block for good.
    engine.lock.lock();
    return 0;
}

i32 DfrHal_HandleInitlUnLock()
{
    engine.lock.unlock();
    return 0;
}

i32 DfrHal_InitEngAndPhyMem()
{
    std::lock_guard guard(engine.lock);
    // Checked under the lock, so a second thread waits for the first one's creation and then finds
    // it done.
    if (engine.hasFaceGraphs)
        return 0;
    if (i32 status = DfrHal_QrnInit()) {
        LOG_ERROR("sts %x", status);
        return -1;
    }
    // A board that only finds faces needs the live graph alone; others get the first five proc
    // types.
    const u32 count = dsp::onlyDetectsFaces() ? 1 : faceGraphNum;
    if (createGraphs(DFR_PROC_LIVE, count, QRN_MODEL_FACE,
                     dsp::faceModelConfig(engine.width, engine.height), "DfrEng") != 0)
        return -1;
    // Set only when all the graphs stand; after a failure it stays false, and the next call tries
    // again.
    engine.hasFaceGraphs = true;
    return 0;
}

i32 DfrHal_CreateIdrHandle()
{
    // Having nothing to create counts as success on boards that read codes in another way.
    if (!dsp::readsCodesByEngine())
        return 0;
    std::lock_guard guard(engine.lock);
    // The code graph has no flag of its own, so its handle shows whether it stands.
    if (engine.graphs[DFR_PROC_CODE].handle != 0)
        return 0;
    if (i32 status = DfrHal_QrnInit()) {
        LOG_ERROR("sts %x", status);
        return -1;
    }
    return createGraphs(DFR_PROC_CODE, 1, QRN_MODEL_CODE, dsp::codeModelConfig(), "idr");
}

i32 DfrHal_DeinitEng()
{
    QRN_HANDLE_BLOCK framework;
    {
        std::lock_guard guard(engine.lock);
        // Taking the framework out under the lock leaves 0 behind: a second end returns at once,
        // and a later creation is refused by DfrHal_QrnInit.
        framework = std::exchange(engine.framework, {});
        engine.hasFaceGraphs = false;
    }
    if (framework.handle == 0)
        return 0;
    // Without the lock: a graph ends after its callback, which may be waiting for it.
    for (u32 procType = 0; procType < DFR_PROC_NUM; procType++)
        endGraph(procType);
    LOG_INFO("qrn_finit start!");
    // Only after the graphs have been ended, since they were created in this framework.
    if (i32 status = QRN_Finit_V2(&framework, sizeof(framework))) {
        LOG_ERROR("QRN_Finit fail ret = 0x%x!!!", status);
        return -1;
    }
    LOG_INFO("qrn_finit end!");
    return 0;
}

namespace dsp {

u32 engineFramework()
{
    // Waits while graphs are being created, unlike engineGraph() and engineState(), which read
    // atomics.
    std::lock_guard guard(engine.lock);
    return engine.framework.handle;
}

u32 engineGraph(u32 procType)
{
    return engine.graphs[procType].handle;
}

DFR_ENGINE_STATE engineState()
{
    return {engine.isDriverUp, engine.hasFaceGraphs};
}

DFR_SIZE engineSize()
{
    return {engine.width, engine.height};
}

void setEngineSize(DFR_SIZE size)
{
    // Width and height are stored one after the other, so set them before other threads ask for
    // the size. Graphs that stand are not changed by it.
    engine.width = size.width;
    engine.height = size.height;
}

} // namespace dsp
