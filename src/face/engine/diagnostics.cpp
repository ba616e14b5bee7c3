// The engine's part of the debug commands: its status table, and the framework's own log.
#include <string>

#include "face/engine/frames.h"
#include "face/engine/graphs.h"
#include "face/library/face_pool.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

struct LogLevelRow {
    const char *name;
    const char *file;
};
constexpr LogLevelRow logLevels[] = {
    {"ERROR", "/home/config/debug_log/ErrorLog.txt"},
    {"DEBUG", "/home/config/debug_log/DebugLog.txt"},
    {"WARN", "/home/config/debug_log/WarnLog.txt"},
    {"INFO", "/home/config/debug_log/InfoLog.txt"},
    {"TRACE", "/home/config/debug_log/ResourceLog.txt"},
    {"EFFECT", "/home/config/debug_log/EffectLog.txt"},
    {"STATUS", "/home/config/debug_log/StatusLog.txt"},
};

constexpr const char *logSwitch[] = {"off", "on"};
constexpr const char *logOutputs[] = {"console", "file"};

/** All, then each of them. */
constexpr const char *logModules[] = {
    "QRN_LOG FRDET FDQLTY FDTRK FRLDMK FRQLTY FRLIVE FRFEAT FRCMP FRATTR HELMET SELFRM IDRDET "
    "IDRREC ALG_LOG ALG_COM",
    "QRN_LOG",
    "FRDET",
    "FDQLTY",
    "FDTRK",
    "FRLDMK",
    "FRQLTY",
    "FRLIVE",
    "FRFEAT",
    "FRCMP",
    "FRATTR",
    "HELMET",
    "SELFRM",
    "IDRDET",
    "IDRREC",
    "ALG_LOG",
    "ALG_COM",
};

// Memory that the engine takes, for the status table.
constexpr u32 engineHeapMB = 5;
constexpr u32 engineMediaMB = 90;
constexpr u32 engineLargeMediaMB = 107;

} // namespace

i32 DfrHal_drvSetQrnLog(u32 level, u32 isOn, u32 type, u32 module)
{
    if (level >= std::size(logLevels)) {
        LOG_WARN("unknow log level %d", level);
        LOG_ERROR("QRN_System_GetConfig level %d err!！", level);
        return -1;
    }
    const u32 framework = dsp::engineFramework();
    QRN_LOG_CFG config = {};
    if (i32 status = QRN_System_GetConfig_V2(framework, QRN_SYSTEM_LOG, &config, sizeof(config))) {
        LOG_ERROR("QRN_System_GetConfig error %x", status);
        return -1;
    }
    if (isOn >= std::size(logSwitch)) {
        LOG_WARN("unknow log switch %d", isOn);
        LOG_ERROR("QRN_System_GetConfig switch %d err!！", isOn);
        return -1;
    }
    const bool isTypeKnown = type < std::size(logOutputs);
    const bool isModuleKnown = module < std::size(logModules);
    if (!isTypeKnown)
        LOG_WARN("unknow log type %d", type);
    if (!isModuleKnown)
        LOG_WARN("unknow log modules %d", module);
    if (!isTypeKnown || !isModuleKnown) {
        LOG_ERROR("QRN_System_GetConfig type %d err!！", -1);
        return -1;
    }
    config.level = logLevels[level].name;
    config.isOn = logSwitch[isOn];
    config.modules = logModules[module];
    config.output = logOutputs[type];
    config.path = logLevels[level].file;
    config.fileWord = "file";
    if (i32 status = QRN_System_SetConfig_V2(framework, QRN_SYSTEM_LOG, &config, sizeof(config))) {
        LOG_ERROR("QRN_System_SetConfig error %x", status);
        return -1;
    }
    return 0;
}

i32 DfrHal_statusInfo()
{
    const DFR_ENGINE_STATE state = dsp::engineState();
    LOG_TABLE("\n----------------------------- DfrHal Param ------------------------------\n");
    LOG_TABLE("Memory Info : Engine malloc(%u MB), Eng physicsMem(%u MB),Eng physicsMem(%u MB), "
              "Total PhyMem(%u MB, ddrId %u) \n",
              engineHeapMB, BoardTypeParse_checkMem() ? engineLargeMediaMB : engineMediaMB, 0, 0,
              0);
    LOG_TABLE("Status Info : faceHdl(%u), cevaMemInit(%u), cevaOpen(%u), nPoolEnable(%u), "
              "lastPoolLen(%u)\n",
              state.hasFaceGraphs, state.isDriverUp, 0, dsp::isPoolEnabled(),
              dsp::flushedPoolLength(0));
    LOG_TABLE("Engine Handle Info : \n");
    for (u32 procType = 0; procType < DFR_PROC_NUM; procType++) {
        const auto &[graphId, cbNum, nodes] = dsp::graphTable[procType];
        LOG_TABLE("[%d] hnd(%p), graphId(%u), callback num(%u: nodes[%u, %u, %u, %u]) \n", procType,
                  reinterpret_cast<void *>(dsp::engineGraph(procType)), graphId, cbNum, nodes[0],
                  nodes[1], nodes[2], nodes[3]);
    }
    LOG_TABLE("\n");
    LOG_TABLE("MemPool Info : \n");
    LOG_TABLE("\n\n");
    LOG_TABLE("Buffer Info : \n");
    const DFR_MEM_REGION region = dsp::engineRegion();
    LOG_TABLE("bufLen:%d,allocCnt:%d,freeSize:%d\n", region.bufLen, region.allocCnt,
              region.freeSize);
    LOG_TABLE("\n");
    return 0;
}
