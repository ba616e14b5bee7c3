// The graph framework as the library calls it: instances, models and graphs by their handles.
#include <cstring>

#include "board/device/calls.h"
#include "board/neural/control.h"
#include "board/neural/graph.h"

namespace board {
namespace {

constexpr i32 wrongCall = i32(0x88001000); // a record's size, a dead handle, a missing address
constexpr i32 notAccepted = i32(0x88001010);

constexpr u32 graphMemory = 4096;

struct Framework {
    MemorySource memory;
    Settings settings;
    std::set<u32> models;
    std::map<u32, std::shared_ptr<Graph>> graphs;
};

struct Engine {
    std::mutex lock;
    u32 lastHandle = 0;
    std::map<u32, Framework> frameworks;
    ResultFilter filter;
};

// Threads outlive main: never destroyed.
Engine &engine = *new Engine;

template <typename Record>
bool isRecord(const Record *record, u32 size)
{
    return record && size == sizeof(Record);
}

bool isPackage(const QRN_INPUT_PACKAGE *package, u32 size)
{
    return isRecord(package, size) && package->request && package->busy[0];
}

/** NULL for a dead handle; the engine's lock is held, as in the next one. */
Framework *findFramework(u32 handle)
{
    auto found = engine.frameworks.find(handle);
    return found == engine.frameworks.end() ? nullptr : &found->second;
}

std::shared_ptr<Graph> findGraph(u32 handle)
{
    std::lock_guard guard(engine.lock);
    for (const auto &[_, framework] : engine.frameworks)
        if (auto found = framework.graphs.find(handle); found != framework.graphs.end())
            return found->second;
    return {};
}

std::shared_ptr<Graph> takeGraph(u32 handle)
{
    std::lock_guard guard(engine.lock);
    for (auto &[_, framework] : engine.frameworks)
        if (auto graph = framework.graphs.extract(handle))
            return graph.mapped();
    return {};
}

} // namespace

void setResultFilter(ResultFilter filter)
{
    std::lock_guard guard(engine.lock);
    engine.filter = std::move(filter);
}

} // namespace board

using namespace board;

// --- Instance, model, graph ----------------------------------------------------------------------

i32 QRN_Init_V2(const QRN_INIT_PARAM *param, u32 paramSize, QRN_HANDLE_BLOCK *framework, u32 size)
{
    if (!isRecord(param, paramSize) || !isRecord(framework, size) || !param->allocate ||
        !param->release)
        return wrongCall;
    if (auto refused = noteCall("QRN_Init_V2", *param))
        return *refused;
    std::lock_guard guard(engine.lock);
    *framework = {++engine.lastHandle, {}};
    engine.frameworks[framework->handle].memory = {param->allocate, param->release};
    return 0;
}

i32 QRN_Finit_V2(QRN_HANDLE_BLOCK *framework, u32 size)
{
    if (!isRecord(framework, size))
        return wrongCall;
    if (auto refused = noteCall("QRN_Finit_V2", *framework))
        return *refused;
    std::map<u32, std::shared_ptr<Graph>> graphs;
    {
        std::lock_guard guard(engine.lock);
        auto ended = engine.frameworks.extract(framework->handle);
        if (!ended)
            return wrongCall;
        graphs = std::move(ended.mapped().graphs);
    }
    for (const auto &[_, graph] : graphs)
        graph->end();
    for (const auto &[_, graph] : graphs)
        graph->awaitEnd();
    return 0;
}

i32 QRN_LoadModel_V2(const QRN_LOAD_MODEL_PARAM *param, u32 paramSize, QRN_MODEL_BLOCK *model,
                     u32 size)
{
    if (!isRecord(param, paramSize) || !isRecord(model, size))
        return wrongCall;
    std::span<const u8> config; // for the tests: it is only named here
    if (param->config)
        config = {static_cast<const u8 *>(param->config->config), param->config->size};
    if (auto refused = noteItem("QRN_LoadModel_V2", param->graphId, config))
        return *refused;
    std::lock_guard guard(engine.lock);
    Framework *framework = findFramework(param->framework);
    if (!framework || !findGraphRow(param->kind, param->graphId))
        return wrongCall;
    *model = {++engine.lastHandle, 0, {}, {}, {}, {}};
    framework->models.insert(model->handle);
    return 0;
}

i32 QRN_UnloadModel_V2(QRN_MODEL_BLOCK *model, u32 size)
{
    if (!isRecord(model, size))
        return wrongCall;
    if (auto refused = noteCall("QRN_UnloadModel_V2", model->handle))
        return *refused;
    std::lock_guard guard(engine.lock);
    for (auto &[_, framework] : engine.frameworks)
        framework.models.erase(model->handle);
    return 0;
}

i32 QRN_Create_V2(const QRN_CREATE_PARAM *param, u32 paramSize, QRN_MODEL_BLOCK *graph, u32 size)
{
    if (!isRecord(param, paramSize) || !isRecord(graph, size))
        return wrongCall;
    const QRN_LOAD_MODEL_PARAM &load = param->load;
    if (auto refused = noteItem("QRN_Create_V2", load.graphId, {}))
        return *refused;
    std::lock_guard guard(engine.lock);
    Framework *framework = findFramework(load.framework);
    const GraphRow *row = findGraphRow(load.kind, load.graphId);
    u32 model = param->model.handle; // text recognition leaves it out
    if (!framework || !row || (model && !framework->models.contains(model)))
        return wrongCall;

    auto memory = std::make_unique<LentMemory>(framework->memory, graphMemory);
    if (memory->status() != 0)
        return memory->status();
    *graph = {++engine.lastHandle, 0, {}, {}, {}, {}};
    graph->stSharedMemInfo[0] = {memory->table().space, 0, memory->table().size, {}};
    auto made = std::make_shared<Graph>(*row, framework->memory);
    made->start(std::move(memory));
    framework->graphs[graph->handle] = made;
    return 0;
}

i32 QRN_Destroy_V2(QRN_MODEL_BLOCK *graph, u32 size)
{
    if (!isRecord(graph, size))
        return wrongCall;
    if (auto refused = noteCall("QRN_Destroy_V2", graph->handle))
        return *refused;
    auto ended = takeGraph(graph->handle);
    if (!ended)
        return wrongCall;
    ended->end();
    ended->awaitEnd();
    return 0;
}

// --- Settings ------------------------------------------------------------------------------------

i32 QRN_SetCallback_V2(u32 handle, const QRN_CALLBACK_PARAM *param, u32 size)
{
    if (!isRecord(param, size) || !param->function)
        return wrongCall;
    if (auto refused = noteCall("QRN_SetCallback_V2", *param))
        return *refused;
    auto graph = findGraph(handle);
    if (!graph)
        return wrongCall;
    graph->setCallback(*param);
    return 0;
}

i32 QRN_SetConfig_V2(u32 handle, const QRN_CONFIG_PARAM *param, u32 size)
{
    // Some settings are only a key.
    if (!isRecord(param, size) || (!param->value && param->size > 0))
        return wrongCall;
    std::span value(static_cast<const u8 *>(param->value), param->size);
    if (auto refused = noteItem("QRN_SetConfig_V2", param->key, value))
        return *refused;
    auto graph = findGraph(handle);
    if (!graph)
        return wrongCall;
    graph->set(*param);
    return 0;
}

i32 QRN_GetConfig_V2(u32 handle, const QRN_CONFIG_PARAM *param, u32 size)
{
    if (!isRecord(param, size) || !param->value)
        return wrongCall;
    if (auto refused = noteItem("QRN_GetConfig_V2", param->key, {}))
        return *refused;
    auto graph = findGraph(handle);
    if (!graph)
        return wrongCall;
    graph->get(*param);
    return 0;
}

i32 QRN_System_SetConfig_V2(u32 handle, u32 key, const QRN_LOG_CFG *config, u32 size)
{
    if (!isRecord(config, size))
        return wrongCall;
    if (auto refused = noteCall("QRN_System_SetConfig_V2", *config))
        return *refused;
    std::lock_guard guard(engine.lock);
    Framework *framework = findFramework(handle);
    if (!framework)
        return wrongCall;
    framework->settings.set(key, config, size);
    return 0;
}

i32 QRN_System_GetConfig_V2(u32 handle, u32 key, QRN_LOG_CFG *config, u32 size)
{
    if (!isRecord(config, size))
        return wrongCall;
    if (auto refused = noteCall("QRN_System_GetConfig_V2", key))
        return *refused;
    std::lock_guard guard(engine.lock);
    Framework *framework = findFramework(handle);
    if (!framework)
        return wrongCall;
    framework->settings.get(key, config, size);
    return 0;
}

// --- Work ----------------------------------------------------------------------------------------

i32 QRN_InputData_V2(u32 handle, QRN_INPUT_PACKAGE *package, u32 size)
{
    auto graph = findGraph(handle);
    if (!graph || !isPackage(package, size))
        return wrongCall;
    if (auto refused = countItem("QRN_InputData_V2", graph->row.id))
        return *refused;
    return graph->accept(*package) ? 0 : notAccepted;
}

i32 QRN_SubFunction_V2(u32 handle, QRN_INPUT_PACKAGE *package, u32 size, void **output,
                       void **second)
{
    auto graph = findGraph(handle);
    if (!graph || !isPackage(package, size) || !output)
        return wrongCall;
    if (auto refused = countItem("QRN_SubFunction_V2", graph->row.id))
        return *refused;
    std::unique_ptr<Output> result;
    if (graph->row.run)
        graph->row.run(*graph, *package, [&](u32, Output &last) {
            result = std::make_unique<Output>(last); // its records are shared
        });
    if (!result)
        return notAccepted;
    giveBack(*package);
    *output = result.release();
    if (second)
        *second = nullptr;
    return 0;
}

i32 QRN_package_ReleasePackage_V2(void *output)
{
    if (!output)
        return wrongCall;
    countCall("QRN_package_ReleasePackage_V2");
    delete static_cast<Output *>(output);
    return 0;
}

void *QRN_GetDataPtrFromPkg_V2(void *output, u32 id)
{
    if (!output)
        return nullptr;
    void *result = static_cast<Output *>(output)->find(id);
    ResultFilter filter;
    {
        std::lock_guard guard(engine.lock);
        filter = engine.filter;
    }
    return filter ? filter(id, result) : result;
}

i32 QRN_Package_GetState_V2(void *output)
{
    if (!output)
        return wrongCall;
    return countCall("QRN_Package_GetState_V2").value_or(static_cast<Output *>(output)->state);
}

i32 QRN_ZVA_GetDeserialData_V2(void *output, const void *data, u32 dataSize, void *record,
                               u32 recordSize)
{
    if (!output || !data || !record || dataSize != recordSize)
        return wrongCall;
    memcpy(record, data, recordSize);
    return 0;
}

i32 MemPoolObjInit_V2(u32 handle, u32, u32, void **pool)
{
    static u32 theOnlyPool; // its user needs no memory
    if (auto refused = noteCall("MemPoolObjInit_V2", handle))
        return *refused;
    std::lock_guard guard(engine.lock);
    if (!findFramework(handle) || !pool)
        return wrongCall;
    *pool = &theOnlyPool;
    return 0;
}
