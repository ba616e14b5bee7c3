#include "system/neural_engine.h"

#include "platform/clock.h"
#include "platform/log.h"
#include "system/neural_memory.h"

LOG_SOURCE("DSP", "neural_engine");

namespace dsp {

i32 startFramework(QRN_HANDLE_BLOCK &framework, const FrameworkConfig &config)
{
    QRN_INIT_PARAM param = {};
    param.allocate = MemPoolSystemMallocCallback;
    param.release = MemPoolSystemFreeCallback;
    param.algorithmConfig = config.algorithm;
    param.taskConfig = config.task;
    param.toolkitConfig = config.toolkit;
    i32 status = QRN_Init_V2(&param, sizeof(param), &framework, sizeof(framework));
    if (status == 0)
        return 0;
    LOG_ERROR("QRN_Init error %x", status);
    if (i32 ended = QRN_Finit_V2(&framework, sizeof(framework)))
        LOG_ERROR("sts 0x%x", ended);
    framework = {};
    return -1;
}

GraphRefusal makeGraph(EngineGraph &graph, const QRN_LOAD_MODEL_PARAM &load)
{
    EngineGraph made = {};
    i32 status = QRN_LoadModel_V2(&load, sizeof(load), &made.model, sizeof(made.model));
    if (status != 0) {
        QRN_UnloadModel_V2(&made.model, sizeof(made.model));
        return {GraphRefusal::MODEL, status};
    }
    QRN_CREATE_PARAM create = {};
    create.load = load;
    create.model = made.model;
    status = QRN_Create_V2(&create, sizeof(create), &made.block, sizeof(made.block));
    if (status != 0) {
        dropGraph(made);
        return {GraphRefusal::GRAPH, status};
    }
    graph = made;
    return {GraphRefusal::NONE, 0};
}

void dropGraph(EngineGraph &graph)
{
    QRN_Destroy_V2(&graph.block, sizeof(graph.block));
    QRN_UnloadModel_V2(&graph.model, sizeof(graph.model));
    graph = {};
}

i32 registerNode(u32 graph, u32 node, QRN_CALLBACK function, u32 user)
{
    const QRN_CALLBACK_PARAM callback = {node, 0, function, user, {}};
    return QRN_SetCallback_V2(graph, &callback, sizeof(callback));
}

SOC_REQUEST_IMAGE requestImage(const SAL_FRAME_BUF &frame, u32 frameNumber)
{
    SOC_REQUEST_IMAGE image = {};
    image.width = frame.width;
    image.height = frame.height;
    image.lumaStride = frame.stride[0];
    image.chromaStride = frame.stride[1];
    image.luma = frame.virAddr[0];
    image.chroma = image.sameChroma = frame.virAddr[1];
    image.frameNumber = frameNumber;
    return image;
}

void awaitRelease(const QRN_INPUT_PACKAGE &package)
{
    constexpr u32 pause = 2; // milliseconds, between two looks at the framework
    for (const std::atomic<u32> *busy : package.busy)
        while (busy && *busy != 0)
            SAL_msleep(pause);
}

} // namespace dsp
