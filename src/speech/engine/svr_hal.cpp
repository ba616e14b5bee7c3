// A node's settings and the graphs' packages need no lock of their own: the framework takes care.
#include "speech/svr_hal.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <span>
#include <utility>

#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "speech/engine/svr_callback.h"
#include "speech/engine/svr_memory.h"
#include "speech/engine/svr_models.h"
#include "system/capabilities.h"
#include "system/framework_log.h"
#include "system/neural_engine.h"

LOG_SOURCE("DSP", "svr_hal");

namespace {

constexpr u32 busyPause = 2; // milliseconds, between two attempts to hand over a package
constexpr u32 attemptNum = 500;

constexpr u32 digitNum = 8; // of a spoken password

/** All, then each of them. */
constexpr const char *logModules[] = {"QRN_LOG ALG_LOG ALG_COM", "QRN_LOG", "ALG_LOG", "ALG_COM"};

struct Engine {
    std::mutex lock;            // of the start and the end, and of what they write
    QRN_HANDLE_BLOCK framework; // all 0 after its end
    bool isFrameworkUp;         // for good: the process ends with it
    bool isReady;
    dsp::EngineGraph speech;
    dsp::EngineGraph recording;
};

constinit Engine engine = {};

// --- Start ---------------------------------------------------------------------------------------
// Each step goes on where an earlier start has failed.

/** The framework. */
i32 Svr_EngineHalInit()
{
    if (engine.isFrameworkUp)
        return engine.framework.handle ? 0 : -1; // ended
    SVRE_VERSION version = {};
    if (i32 status = SVRE_GetVersion(&version)) {
        printf("SVRE_GetVersion error %x\n", status);
        return status;
    }
    LOG_INFO("SVRE V%d.%d.%d DATE:%d-%d-%d", version.major, version.minor, version.revision,
             version.year, version.month, version.day);
    if (dsp::startFramework(engine.framework,
                            {"/home/zor/dsp/AI/dsp_svr/config/AlgCfg.json",
                             "/home/zor/dsp/AI/dsp_svr/config/TASK.json",
                             "/home/zor/dsp/AI/dsp_svr/config/ToolkitCfg.json"}) != 0) {
        NT_SVR_UninitMem();
        return -1;
    }
    engine.isFrameworkUp = true;
    return 0;
}

void logMemory(const char *owner, const char *kind, std::span<const QRN_MEMORY_INFO> records)
{
    constexpr float KB = 1024;
    for (u32 i = 0; i < records.size(); i++)
        if (records[i].size > 0)
            LOG_INFO("%s %s[%d]\ttype\t%d\t%.1f\tMB\t%lld B", owner, kind, i, records[i].type,
                     records[i].size / KB / KB, records[i].size);
}

void logMemory(const char *owner, const QRN_MODEL_BLOCK &block)
{
    logMemory(owner, "NonSharedMem", block.stNonSharedMemInfo);
    logMemory(owner, "SharedMem", block.stSharedMemInfo);
}

i32 makeGraph(dsp::EngineGraph &graph, u32 id, const QRN_MODEL_CFG_DESC &models)
{
    if (graph.block.handle)
        return 0;
    const auto [refused, status] =
        dsp::makeGraph(graph, {engine.framework.handle, QRN_MODEL_SPEECH, id, 0, &models, {}});
    switch (refused) {
    case dsp::GraphRefusal::MODEL:
        LOG_ERROR("QRN_LoadModel error:%x", status);
        return -1;
    case dsp::GraphRefusal::GRAPH:
        LOG_ERROR("QRN_Create error:%x", status);
        return -1;
    case dsp::GraphRefusal::NONE:
        break;
    }
    logMemory("Model", graph.model);
    logMemory("Create", graph.block);
    return 0;
}

i32 makeGraphs()
{
    SOC_SPEECH_MODELS models = dsp::speechModels();
    LOG_INFO("---------ability.kws.modu_enable: %d, ability.asr.modu_enable: %d, "
             "ability.isf.modu_enable:%d",
             models.hasKeywords, models.hasSentences, models.hasIntents);
    models.work = SAL_memAlloc(models.workSize, "SVR");
    if (!models.work) {
        LOG_ERROR("SAL_memAlloc ERR!!!");
        return -1;
    }
    dsp::Cleanup freeWork([&] { SAL_allocMemFree(models.work); });
    LOG_WARN("SAL_memAlloc bufSize %d!!!", models.workSize);
    LOG_INFO("Get Handle Start Audio_kwsCheckSupport %d Audio_lasrCheckSupport: %d  "
             "Audio_DvprCheckSupport: %d",
             models.hasKeywords, models.hasSentences, models.hasVoices);

    QRN_MODEL_CFG_DESC description = {};
    description.config = &models;
    description.size = sizeof(models);
    if (makeGraph(engine.speech, SOC_GRAPH_SPEECH, description) != 0)
        return -1;
    return dsp::hasRecordingGraph() ? makeGraph(engine.recording, SOC_GRAPH_RECORDING, description)
                                    : 0;
}

i32 registerResults(const dsp::EngineGraph &graph, u32 node, const char (&user)[256])
{
    i32 status = dsp::registerNode(graph.block.handle, node, QRN_OutDataCallback_svr,
                                   reinterpret_cast<u32>(user));
    if (status != 0)
        LOG_ERROR("QRN_Set_callback err %d", status);
    return status;
}

i32 registerResults()
{
    static constexpr char speechUser[256] = "only_recognize", recordingUser[256] = "only_rebuild";
    if (i32 status = registerResults(engine.speech, SOC_NODE_SPEECH, speechUser))
        return status;
    return dsp::hasRecordingGraph()
               ? registerResults(engine.recording, SOC_NODE_RECORDING, recordingUser)
               : 0;
}

// --- Settings ------------------------------------------------------------------------------------

/** Of the framework or a graph; 0 while it does not stand. */
u32 handleOf(const auto &block)
{
    std::lock_guard guard(engine.lock);
    return block.handle;
}

bool isGiven(const QRN_MODEL_BLOCK *graph)
{
    if (!graph)
        LOG_ERROR("---------------------handle is NULL");
    return graph;
}

i32 setNode(const QRN_MODEL_BLOCK &graph, const QRN_CONFIG_PARAM &setting)
{
    if (QRN_SetConfig_V2(handleOf(graph), &setting, sizeof(setting)) == 0)
        return 0;
    LOG_ERROR("QRN_SetConfig error.");
    return -1;
}

i32 getNode(const QRN_MODEL_BLOCK &graph, const QRN_CONFIG_PARAM &setting)
{
    if (QRN_GetConfig_V2(handleOf(graph), &setting, sizeof(setting)) == 0)
        return 0;
    LOG_ERROR("QRN_GetConfig error.");
    return -1;
}

bool hasValue(u32 key)
{
    switch (key) {
    case SOC_SPEECH_WAKE_THRESHOLD:
    case SOC_SPEECH_COMMAND_THRESHOLD:
    case SOC_SPEECH_KEY_1003:
    case SOC_SPEECH_SILENCE:
    case SOC_SPEECH_ENROL_NUM:
        return true;
    }
    return false;
}

} // namespace

i32 Svr_EngineInit()
{
    std::lock_guard guard(engine.lock);
    if (engine.isReady) {
        LOG_INFO("Svr_EngineInit has been init!!");
        return 0;
    }
    if (Svr_EngineHalInit() != 0) {
        LOG_ERROR("Svr_EngineHalInit err!!!");
        return -1;
    }
    if (makeGraphs() != 0)
        return -1;
    if (i32 status = registerResults())
        return status;
    engine.isReady = true;
    return 0;
}

i32 Svr_DeinitEng()
{
    QRN_HANDLE_BLOCK framework;
    dsp::EngineGraph speech;
    {
        std::lock_guard guard(engine.lock);
        framework = std::exchange(engine.framework, {});
        speech = std::exchange(engine.speech, {});
        engine.recording = {}; // ends with the framework
        engine.isReady = false;
    }
    if (!framework.handle)
        return 0;
    // Without the lock: a graph ends after its callback, which may be waiting for it.
    i32 status = 0;
    if (speech.block.handle) {
        status = QRN_Destroy_V2(&speech.block, sizeof(speech.block));
        if (status == 0)
            status = QRN_UnloadModel_V2(&speech.model, sizeof(speech.model));
    }
    if (status == 0)
        status = QRN_Finit_V2(&framework, sizeof(framework));
    if (status != 0) {
        LOG_ERROR("QRN_Destroy error %x", status);
        return -1;
    }
    LOG_INFO("QRN_Finit success!");
    return 0;
}

const QRN_MODEL_BLOCK *Svr_GetHandle()
{
    return &engine.speech.block;
}

const QRN_MODEL_BLOCK *Svr_GetHandle2()
{
    return &engine.recording.block;
}

i32 Svr_EngineCfg(const QRN_MODEL_BLOCK *graph, u32 key, i32 value, u32 node)
{
    if (!isGiven(graph))
        return -1;
    return hasValue(key) ? setNode(*graph, {node, key, &value, sizeof(value), {}})
                         : setNode(*graph, {node, key, nullptr, 0, {}});
}

i32 Svr_EngineRegistRest(const QRN_MODEL_BLOCK *graph, u32 key)
{
    if (!isGiven(graph))
        return -1;
    LOG_WARN("Regist process rest ,idx will be clean");
    u32 zero = 0;
    return setNode(*graph, {SOC_NODE_SPEECH_ENGINE, key, &zero, sizeof(zero), {}});
}

// --- The spoken password, which no log may show ---

i32 Svr_EngineGetKeyWord(const QRN_MODEL_BLOCK *graph, u32 key)
{
    i32 digits[digitNum] = {};
    if (!isGiven(graph) ||
        getNode(*graph, {SOC_NODE_SPEECH_ENGINE, key, digits, sizeof(digits), {}}) != 0)
        return -1;
    LOG_INFO("QRN_GetConfig key: [%x] def: [*][*][*][*][*][*][*][*]", key);
    return 0;
}

i32 Svr_EngineSetKeyWord(const QRN_MODEL_BLOCK *graph, u32 key, const char *text)
{
    if (!isGiven(graph))
        return -1;
    i32 digits[digitNum];
    for (u32 i = 0; i < digitNum; i++)
        digits[i] = text[i] - '0';
    LOG_INFO("key: [%x] def: [*][*][*][*][*][*][*][*]", key);
    if (setNode(*graph, {SOC_NODE_SPEECH_ENGINE, key, digits, sizeof(digits), {}}) != 0)
        return -1;
    return Svr_EngineGetKeyWord(graph, key);
}

i32 Svr_EngineSetRepos(const QRN_MODEL_BLOCK *graph, u32 key, u32 value)
{
    static std::mutex lock; // for the engine
    if (!isGiven(graph))
        return -1;
    u32 record[5] = {};
    const QRN_CONFIG_PARAM setting = {SOC_NODE_SPEECH_ENGINE, key, record, sizeof(record), {}};
    if (getNode(*graph, setting) != 0)
        return -1;
    printf("%x def: %d\n", key, record[0]);
    const u32 trial[] = {0, SVRE_MODEL_SIZE, SVRE_MODEL_SIZE, value, reinterpret_cast<u32>(&lock)};
    std::ranges::copy(trial, record);
    if (setNode(*graph, setting) != 0)
        return -1;
    printf("%x def: %d\n", key, record[0]);
    record[0] = 0;
    if (getNode(*graph, setting) != 0)
        return -1;
    printf("%x def: %d\n", key, record[0]);
    return 0;
}

i32 Audio_KwsWuwCfg(const QRN_MODEL_BLOCK *graph, u32 key, i32 value)
{
    if (!isGiven(graph))
        return -1;
    i32 current = 0;
    const QRN_CONFIG_PARAM setting = {SOC_NODE_SPEECH_ENGINE, key, &current, sizeof(current), {}};
    if (getNode(*graph, setting) != 0)
        return -1;
    LOG_INFO("%x def: %d", key, current);
    current = value;
    if (setNode(*graph, setting) != 0)
        return -1;
    LOG_INFO("%x set: %d", key, value);
    if (getNode(*graph, setting) != 0)
        return -1;
    LOG_INFO("%x get: %d", key, current);
    return 0;
}

// --- Work ----------------------------------------------------------------------------------------

i32 Svr_EnginePutData(const QRN_MODEL_BLOCK *graph, QRN_INPUT_PACKAGE *package, u32 size)
{
    if (!isGiven(graph))
        return -1;
    i32 status = -1;
    for (u32 i = 0; i < attemptNum; i++) {
        const u32 handle = handleOf(*graph);
        if (!handle) // ended
            break;
        status = QRN_InputData_V2(handle, package, size);
        if (status == 0)
            return 0;
        SAL_msleep(busyPause);
    }
    LOG_ERROR("QRN_InputData 0 error %x", status);
    return -1;
}

i32 Svr_CheckModel(const void *model, u32 len, u32 *isUnfit)
{
    if (!model || !len || !isUnfit) {
        LOG_ERROR("Svr_CheckModel input error modelAddr %p, modelLen %d modelFit %p", model, len,
                  static_cast<void *>(isUnfit));
        return -1;
    }
    const i32 status = SVRE_CheckFeature(model, len);
    if (status != 0)
        LOG_WARN("SVRE_CheckFeature ret 0x%x, This model may not be legal", status);
    *isUnfit = status != 0;
    return 0;
}

i32 Svr_halSetQrnLog(u32 level, u32 isOn, u32 type, u32 modules)
{
    return dsp::setFrameworkLog(handleOf(engine.framework), {level, isOn, type, modules},
                                logModules);
}
