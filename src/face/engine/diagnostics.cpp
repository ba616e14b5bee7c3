// The engine's part of the debug commands: its status table, and the framework's own log.
#include <string>

#include "face/engine/frames.h"
#include "face/engine/graphs.h"
#include "face/library/face_pool.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/framework_log.h"

namespace {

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
// Fixed figures for the status table, not measurements: it shows 107 where engineUsesSecondChip()
// is true and 90 elsewhere.
constexpr u32 engineMediaMB = 90;
constexpr u32 engineLargeMediaMB = 107;

} // namespace

i32 DfrHal_drvSetQrnLog(u32 level, u32 isOn, u32 type, u32 module)
{
    // The braces fill the request by position, so level, isOn, type and module must keep this
    // order. engineFramework() waits for a running creation, and gives 0 before the framework is
    // up and after its end.
    return dsp::setFrameworkLog(dsp::engineFramework(), {level, isOn, type, module}, logModules);
}

i32 DfrHal_statusInfo()
{
    // Read without the creation lock, so the table can be printed while graphs are still being
    // made.
    const DFR_ENGINE_STATE state = dsp::engineState();
    LOG_TABLE("\n----------------------------- DfrHal Param ------------------------------\n");
    LOG_TABLE("Memory Info : Engine malloc(%u MB), Eng physicsMem(%u MB),Eng physicsMem(%u MB), "
              "Total PhyMem(%u MB, ddrId %u) \n",
              engineHeapMB, dsp::engineUsesSecondChip() ? engineLargeMediaMB : engineMediaMB, 0, 0,
              0);
    // The driver's state stands under cevaMemInit; cevaOpen is a constant 0.
    LOG_TABLE("Status Info : faceHdl(%u), cevaMemInit(%u), cevaOpen(%u), nPoolEnable(%u), "
              "lastPoolLen(%u)\n",
              state.hasFaceGraphs, state.isDriverUp, 0, dsp::isPoolEnabled(),
              dsp::flushedPoolLength(0));
    LOG_TABLE("Engine Handle Info : \n");
    for (u32 procType = 0; procType < DFR_PROC_NUM; procType++) {
        // Places that a row leaves out are 0: a graph with one node prints as nodes[n, 0, 0, 0],
        // and a proc type without a graph shows zeros throughout.
        const auto &[graphId, cbNum, nodes] = dsp::graphTable[procType];
        LOG_TABLE("[%d] hnd(%p), graphId(%u), callback num(%u: nodes[%u, %u, %u, %u]) \n", procType,
                  reinterpret_cast<void *>(dsp::engineGraph(procType)), graphId, cbNum, nodes[0],
                  nodes[1], nodes[2], nodes[3]);
    }
    LOG_TABLE("\n");
    LOG_TABLE("MemPool Info : \n");
    LOG_TABLE("\n\n");
    LOG_TABLE("Buffer Info : \n");
    // A copy made under the region's lock, so the three numbers belong to the same instant.
    const DFR_MEM_REGION region = dsp::engineRegion();
    LOG_TABLE("bufLen:%d,allocCnt:%d,freeSize:%d\n", region.bufLen, region.allocCnt,
              region.freeSize);
    LOG_TABLE("\n");
    return 0;
}
