// The graphs of the face engine and the framework behind them. They come into being step by step:
// what stands stays, and a later call goes on where the last one failed.
#pragma once

#include "face/dfr_hal.h"
#include "soc/neural.h"

struct DFR_GRAPH_INFO {
    u32 graphId;
    u32 cbNum; // of its nodes with results
    u32 nodes[4];
};

/** For the debug tables. */
struct DFR_ENGINE_STATE {
    bool isDriverUp;
    bool hasFaceGraphs;
};

extern "C" {
/** Keeps graphs from being created or ended meanwhile. */
i32 DfrHal_HandleInitlLock();   // kept for its name
i32 DfrHal_HandleInitlUnLock(); // kept for its name

/** Writes the defaults by which a node judges faces. */
i32 DfrHal_SetQsDefault(u32 procType, u32 node);

i32 DfrHal_TrackClear(); // nothing to do: tracking begins anew by itself; kept for its name

/** Registered for every result. */
i32 DfrHal_engCallback(u32 node, u32 word2, void *output, u32 word4, u32 word5, u32 word6);
}

namespace dsp {

/** By proc type; some have no graph. */
extern const DFR_GRAPH_INFO graphTable[DFR_PROC_NUM];

DFR_ENGINE_STATE engineState();

/** Hands a node a setting; the framework copies it. */
template <typename Value>
i32 setNode(u32 procType, u32 node, u32 key, Value value)
{
    const QRN_CONFIG_PARAM config = {node, key, &value, sizeof(value), {}};
    return QRN_SetConfig_V2(engineGraph(procType), &config, sizeof(config));
}

/** Of the pictures that the engine works on. */
DFR_SIZE engineSize();
void setEngineSize(DFR_SIZE size);

} // namespace dsp
