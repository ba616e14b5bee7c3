// The shared parameter block: adopted or allocated once by InitDspSys, then only looked at.
#include "system/init_para.h"

#include <algorithm>
#include <cstring>

#include "platform/heap.h"
#include "platform/log.h"
#include "system/callback.h"
#include "system/stream_pools.h"

LOG_SOURCE("DSP_VENC", "system_prm");

namespace {

DSP_INIT_PARA *g_pDspInitPara;

/** The words that a host's own block must not bring along. Counts, rings and pictures stay. */
void resetLibraryWords(DSP_INIT_PARA &para)
{
    para.viType = 0;
    para.aiType = 0;
    para.reserved8 = 0;
    para.boardType = 0;
    para.sn = 0;

    std::ranges::fill(para.reserved272512, 0);
    para.mainPackFlag = STREAM_PACK_PS | STREAM_PACK_RTP;
    para.subPackFlag = STREAM_PACK_RTP;
    para.reserved272528 = 0;
    para.streamAudType = 1;
    std::ranges::fill(para.reserved272536, 0);
    para.reserved272536[0] = 8000;
    para.talkBackAudType = 1;
    std::ranges::fill(para.reserved272560, 0);
    para.reserved272560[0] = 8000;
}

} // namespace

i32 SystemPrm_initDspPara(DSP_INIT_PARA **ppDspInitPara, DSP_DATA_CALLBACK callback)
{
    if (!ppDspInitPara) {
        LOG_ERROR("ppDspInitPara = %p ", static_cast<void *>(ppDspInitPara));
        return -1;
    }
    LOG_WARN("ppDspInitPara = %p ", static_cast<void *>(*ppDspInitPara));
    if (!*ppDspInitPara) {
        *ppDspInitPara = dsp::allocRecord<DSP_INIT_PARA>("DSP");
        if (!*ppDspInitPara) {
            LOG_ERROR("ppDspInitPara = %p ", static_cast<void *>(*ppDspInitPara));
            return -1;
        }
    }
    g_pDspInitPara = *ppDspInitPara;
    resetLibraryWords(*g_pDspInitPara);
    g_pDataCallBackFunc = callback;

    if (!dsp::createPoolLocks()) {
        LOG_ERROR("no memory for the pool locks");
        return -1;
    }
    return 0;
}

DSP_INIT_PARA *SystemPrm_getDspInitPara()
{
    return g_pDspInitPara;
}

DSP_INIT_PARA *dsp::requireInitPara()
{
    if (!g_pDspInitPara)
        LOG_ERROR("g_pDspInitPara = %p ", static_cast<void *>(g_pDspInitPara));
    return g_pDspInitPara;
}

u32 SystemPrm_getDevBoardType()
{
    return g_pDspInitPara ? g_pDspInitPara->boardType : 0xFFFFFFFF;
}

i32 SystemPrm_getNoSignalInfo(NO_SIGNAL_INFO *info)
{
    if (!info)
        return -1;
    if (!dsp::requireInitPara())
        return -1;
    *info = g_pDspInitPara->NoSignalInfo;
    return 0;
}

i32 SystemPrm_getSysVideoFormat()
{
    if (!dsp::requireInitPara())
        return -1;
    u32 cameras = g_pDspInitPara->uiViChn;
    if (cameras > DSP_MAX_CHN) {
        LOG_ERROR("uiViChn %d is error ! max chn is %d ", cameras, DSP_MAX_CHN);
        return -1;
    }
    const VI_CHN_PRM *first = g_pDspInitPara->viChnPrm;
    bool allPal = std::all_of(first, first + cameras,
                              [](const VI_CHN_PRM &camera) { return camera.videoStandard == 0; });
    return allPal ? 0 : -1;
}

u32 dsp::cameraFrameRate()
{
    return SystemPrm_getSysVideoFormat() == 0 ? 25 : 30;
}

u32 SystemPrm_getStreamType()
{
    return 4;
}

void SystemPrm_helpInfo()
{
    SAL_logPrint(LOG_LEVEL_ERROR, LOG_TABLE_COLOUR,
                 "dspinfo sysPrm:log type flag :    flag(0/1) \n");
}
