// Makes the engine ready for live faces and pictures: its graphs, what they call back for, and when
// a face is good enough for them.
#include <algorithm>

#include "face/dfr_match.h"
#include "face/engine/graphs.h"
#include "face/engine/versions.h"
#include "face/library/face_pool.h"
#include "picture/face_planes.h"
#include "platform/log.h"
#include "soc/face_graphs.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

constexpr float darkestInfrared = 45;
constexpr float brightest = 255;
constexpr float brightestLive = 220;

/** Leaves alone what is the framework's own. */
void setDefaults(KOJ_FACE_QS_PARAM &param)
{
    param.value0 = 0.5F;
    std::ranges::fill(param.words4, 0);
    param.word28 = 0;
    param.value32 = 128;
    param.word36 = 0;
    std::ranges::fill(param.angles, 90.0F);
    std::ranges::fill(param.words52, 0);
    std::ranges::fill(param.words192, 0);
    param.value200 = 1;
}

/** What the engine calls back for: pairs of faces, and pictures in colour planes. */
void setCallOuts()
{
    if (i32 status = dsp::setNode(DFR_PROC_LIVE, SOC_NODE_PAIRING, KOJ_FACE_CFG_CB_CALIBRATION_FUNC,
                                  &Dfr_CablicEngProcess))
        LOG_WARN("QRN_SetConfig KOJ_FACE_CFG_CB_CALIBRATION_FUNC sts = %x", status);
    if (i32 status = dsp::setNode(DFR_PROC_LIVE, SOC_NODE_COLOUR, KOJ_FACE_CFG_CB_YUV2RGB_FUNC,
                                  &KOJ_YUV2BGRG_HW_Process))
        LOG_WARN("QRN_SetConfig KOJ_FACE_CFG_CB_YUV2RGB_FUNC sts = %x", status);
}

void setQuality(u32 procType, u32 node)
{
    if (i32 status = DfrHal_SetQsDefault(procType, node))
        LOG_WARN("DfrHal_SetQsDefault sts = %x", status);
}

bool isSetUp; // under DFR_DRV::engineLock

} // namespace

i32 DfrHal_SetQsDefault(u32 procType, u32 node)
{
    if (procType >= DFR_PROC_NUM) {
        LOG_ERROR("HandleIdx(%d) larger than %d", procType, DFR_PROC_NUM);
        return -1;
    }
    KOJ_FACE_QS_PARAM param = {};
    const QRN_CONFIG_PARAM config = {node, KOJ_FACE_CFG_QS_WL, &param, sizeof(param), {}};
    i32 status = QRN_GetConfig_V2(dsp::engineGraph(procType), &config, sizeof(config));
    if (status == 0) {
        setDefaults(param);
        param.darkest = 0;
        param.brightest = procType == DFR_PROC_LIVE ? brightestLive : brightest;
        status = dsp::setNode(procType, node, KOJ_FACE_CFG_QS_WL, param);
    }
    if (status != 0) {
        LOG_ERROR("bm qs(wl) error sts = %x,handle = %u,type = 0x%x", status, procType, node);
        return -1;
    }
    if (procType == DFR_PROC_LIVE)
        param.darkest = darkestInfrared;
    status = dsp::setNode(procType, node, KOJ_FACE_CFG_QS_IR, param);
    if (status != 0) {
        LOG_WARN("bm qs(ir) error sts = %x,handle = %u,type = 0x%x", status, procType, node);
        return -1;
    }
    return 0;
}

i32 DfrHal_CreateHandle(u32 width, u32 height)
{
    if (isSetUp)
        return 0;
    dsp::setEngineSize({width, height});
    LOG_WARN("start to init engine, wid %u, heg %u ", width, height);
    if (i32 status = DfrHal_InitEngAndPhyMem()) {
        LOG_ERROR("Init Eng error sts = %d", status);
        return -1;
    }
    DfrHal_Version();
    LOG_WARN("init engine end ");
    if (!dsp::onlyDetectsFaces()) {
        if (i32 status = dsp::registerFlushedPool())
            LOG_WARN("FlushCache error sts = %x", status);
        setCallOuts();
        setQuality(DFR_PROC_PICTURE, SOC_NODE_PICTURE_SCORE);
        setQuality(DFR_PROC_LIVE, SOC_NODE_SCORE);
    }
    isSetUp = true;
    return 0;
}

// The framework has no use for what these bring.

i32 DfrHal_SetInitPrm(const u32 *)
{
    return 0;
}

i32 DfrHal_Set1vNSimThreshold(const Dfr1vNSimThreshold *, u32)
{
    return 0;
}

i32 DfrHal_TrackClear()
{
    return 0;
}
