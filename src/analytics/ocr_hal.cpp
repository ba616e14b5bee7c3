#include "analytics/ocr_hal.h"

#include <new>
#include <span>

#include "analytics/schedule.h"
#include "platform/align.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/hardware_record.h"
#include "system/neural_engine.h"
#include "system/vendor.h"

LOG_SOURCE("DSP", "ocr_hal");

std::atomic<u32> dsp::textResults;

namespace {

constexpr u32 alignment = 128;
constexpr u32 largestPicture = 1600 * 1200 * 3 / 2;
constexpr u32 memorySize = largestPicture + 1920; // picture and record, both aligned

struct Engine {
    bool isInited;
    QRN_HANDLE_BLOCK framework; // this block and the next two are all 0 until they stand
    QRN_MODEL_BLOCK model;
    QRN_MODEL_BLOCK graph;
    SOC_REQUEST_IMAGE *inputImage;
    SOC_TEXT_PARAM inputdataparam;
    QRN_INPUT_PACKAGE package;
    std::atomic<u32> busy[2];
    u32 frameNumber;
};

constinit Engine engine = {};

void logMemory(const char *kind, std::span<const QRN_MEMORY_INFO> records)
{
    for (u32 i = 0; i < records.size(); i++)
        if (records[i].size > 0)
            LOG_INFO("%s[%d] = %lld,eMemType = %d", kind, i, records[i].size, records[i].type);
}

i32 loadModel(const QRN_LOAD_MODEL_PARAM &load)
{
    QRN_MODEL_BLOCK &model = engine.model;
    LOG_INFO("QRN_LoadModel begin");
    if (i32 status = QRN_LoadModel_V2(&load, sizeof(load), &model, sizeof(model))) {
        LOG_ERROR("QRN_LoadModel 0x%x error", status);
        model = {};
        return -1;
    }
    LOG_INFO("QRN_LoadModel over");
    logMemory("stMemScratchSize", model.stMemScratchSize);
    logMemory("stSharedMemInfo", model.stSharedMemInfo);
    logMemory("stNonSharedMemInfo", model.stNonSharedMemInfo);
    return 0;
}

i32 makeGraph(const QRN_LOAD_MODEL_PARAM &load)
{
    const u64 begin = dsp::Schedule::now();
    QRN_CREATE_PARAM create = {};
    create.load = load;
    if (i32 status = QRN_Create_V2(&create, sizeof(create), &engine.graph, sizeof(engine.graph))) {
        LOG_ERROR("QRN_Create channel %d error", status);
        engine.graph = {};
        return -1;
    }
    LOG_INFO("QRN_Create get time is %d ms", u32(dsp::Schedule::now() - begin));
    return 0;
}

} // namespace

i32 OcrHal_EngineInit()
{
    if (engine.isInited) {
        LOG_WARN("ocr already inited !");
        return 0;
    }
    if (VENDOR_Init(0) != 0) {
        LOG_ERROR("VENDOR_Init !");
        return -1;
    }
    LOG_INFO("Input transparent config file.");
    if (!engine.framework.handle &&
        dsp::startFramework(engine.framework, {"/home/zor/dsp/AI/cnn/OCR/AlgCfg.json",
                                               "/home/zor/dsp/AI/cnn/OCR/TaskCfg.json",
                                               "/home/zor/dsp/AI/cnn/OCR/ToolkitCfg.json"}) != 0)
        return -1;
    const QRN_LOAD_MODEL_PARAM load = {
        engine.framework.handle, QRN_MODEL_FACE, SOC_GRAPH_TEXT, 0, nullptr, {}};
    if (!engine.model.handle && loadModel(load) != 0)
        return -1;
    if (!engine.graph.handle && makeGraph(load) != 0)
        return -1;
    if (i32 status = dsp::registerNode(engine.graph.handle, SOC_NODE_TEXT, OcrHal_Callback)) {
        LOG_ERROR("QRN_Set_callback fialed %d !", status);
        return -1;
    }
    engine.isInited = true;
    return 0;
}

i32 OcrHal_MemAlloc(SAL_FRAME_BUF *pOcrImgBuf)
{
    if (!pOcrImgBuf) {
        LOG_ERROR("pOcrImgBuf %p !", static_cast<void *>(pOcrImgBuf));
        return -1;
    }
    u32 phyAddr = 0;
    void *virAddr = nullptr;
    if (HAL_memAlloc("ocr", &phyAddr, &virAddr, memorySize, dsp::largeDdr()) != 0) {
        LOG_ERROR("HAL_memAlloc failed bufsize %d!!!", memorySize);
        return -1;
    }
    const u32 base = reinterpret_cast<u32>(virAddr);
    const u32 picture = dsp::alignUp(base, alignment);
    const u32 record = dsp::alignUp(picture + largestPicture, alignment);
    engine.inputImage = new (reinterpret_cast<void *>(record)) SOC_REQUEST_IMAGE();
    *pOcrImgBuf = {};
    pOcrImgBuf->dataFormat = SOC_FORMAT_NV12;
    pOcrImgBuf->bufLen = OCR_SIDE * OCR_SIDE * 3 / 2;
    pOcrImgBuf->virAddr[0] = reinterpret_cast<u8 *>(picture);
    pOcrImgBuf->phyAddr[0] = phyAddr + (picture - base);
    dsp::layOutNv12(*pOcrImgBuf, OCR_SIDE, OCR_SIDE, OCR_SIDE);
    LOG_INFO("%p_%p_%p !", virAddr, static_cast<void *>(pOcrImgBuf->virAddr[0]),
             static_cast<void *>(engine.inputImage));
    return 0;
}

i32 OcrHal_Process(const SAL_FRAME_BUF *pOcrBuf)
{
    if (!pOcrBuf || !engine.inputImage) {
        LOG_ERROR("pOcrBuf %p!", static_cast<const void *>(pOcrBuf));
        return -1;
    }
    const u32 number = engine.frameNumber++;
    *engine.inputImage = dsp::requestImage(*pOcrBuf, number);
    engine.inputdataparam = {SOC_TEXT_PARAM_TYPE, {1, 1}, {}};

    QRN_INPUT_PACKAGE &package = engine.package;
    package.inputCount = 2;
    package.number = number;
    package.time = dsp::Schedule::now();
    package.request = engine.inputImage;
    package.secondInput = &engine.inputdataparam;
    package.width = pOcrBuf->width;
    package.height = pOcrBuf->height;
    for (u32 i : {0, 1}) {
        engine.busy[i] = 1;
        package.busy[i] = &engine.busy[i];
    }
    if (i32 status = QRN_InputData_V2(engine.graph.handle, &package, sizeof(package))) {
        LOG_ERROR(" QRN_InputData ret 0x%x ", status);
        return -1;
    }
    dsp::awaitRelease(package);
    return 0;
}

i32 OcrHal_Callback(u32 node, u32, void *output, u32, u32, u32)
{
    constexpr u32 algorithm = 204;
    if (!QRN_GetDataPtrFromPkg_V2(output, QRN_DATA_PACKAGE)) {
        LOG_ERROR("pMediaInfo is NULL ");
        return -1;
    }
    const void *data = QRN_GetDataPtrFromPkg_V2(output, SOC_DATA_TEXT);
    if (!data) {
        LOG_ERROR("Error: can not get vet alg data.");
        return -1;
    }
    SOC_TEXT_RESULT result = {};
    if (QRN_ZVA_GetDeserialData_V2(output, data, sizeof(result), &result, sizeof(result)) != 0) {
        LOG_ERROR("Error: failed to get vet deserial data, algID: %d, NodeID: %d.", algorithm,
                  node);
        return -1;
    }
    i32 status = OcrHal_save(&result);
    if (status != 0)
        LOG_ERROR("OcrHal_save error 0x%x", status);
    return status;
}

i32 OcrHal_DeinitEng()
{
    if (!engine.graph.handle)
        return -1;
    if (i32 status = QRN_Destroy_V2(&engine.graph, sizeof(engine.graph))) {
        LOG_ERROR("QRN_Destroy error %x", status);
        return -1;
    }
    LOG_INFO("QRN_Destroy over1");
    if (i32 status = QRN_UnloadModel_V2(&engine.model, sizeof(engine.model))) {
        LOG_ERROR("QRN_UnloadModel error %x", status);
        return -1;
    }
    LOG_INFO("free pmain_InitHandle");
    if (i32 status = QRN_Finit_V2(&engine.framework, sizeof(engine.framework))) {
        LOG_ERROR("QRN_Finit error %x", status);
        return -1;
    }
    return 0;
}
