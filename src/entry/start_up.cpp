// Start-up of the media and analysis modules. What has started stays when a later module fails, and
// the next start goes on from there.
#include "entry/start_up.h"

#include "analytics/md_tsk.h"
#include "analytics/qr_drv.h"
#include "audio/audio_tsk.h"
#include "capture/camera_abilities.h"
#include "capture/capt_tsk.h"
#include "display/disp_tsk.h"
#include "encode/jpeg_tsk.h"
#include "encode/osd_tsk.h"
#include "encode/venc_tsk.h"
#include "entry/soc_start.h"
#include "face/dfr_tsk.h"
#include "pack/cipher_tsk.h"
#include "picture/jdec_drv.h"
#include "playback/vdec_tsk.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "vproc/dup_tsk.h"
#include "vproc/eif_tsk.h"
#include "vproc/frameout_drv.h"
#include "vproc/zorflow_tsk.h"

LOG_SOURCE("DSP_VDEC", "system_common");

namespace {

using dsp::BoardSet;

constexpr dsp::StartUpRow mediaModules[] = {
    {dsp::EVERY_BOARD, Sys_tskInit, "Sys_tskInit err !!!"},
    {dsp::CAMERA_BOARDS, Capt_tskInit, "Capt_tskInit err !!!"},
    {dsp::CAMERA_BOARDS, DUP_tskInit, "DUP_tskInit err !!!"},
    {dsp::CAMERA_BOARDS, FrameOut_drvInit, "Frame Out Init err !!!"},
    {BoardSet::allBut({107, 127, 132}), VENC_TskInit, "VENC_TskInit err !!!"},
    {BoardSet::allBut({123, 127, 132}), Jpeg_tskInit, "Jpeg_tskInit err !!!"},
    {BoardSet::allBut({107}), Audio_tskInit, "Audio_tskInit err !!!"},
    {BoardSet::allBut({107, 123, 124, 132}), Disp_tskModuleInit, "Disp Ask Chn Failed !!!"},
    {BoardSet::allBut({107, 123, 124, 127, 128, 132}), InitOsd, "OSD Init Failed !!!"},
    {dsp::EVERY_BOARD, Cipher_tskInit, "Cipher_tskInit err !!!"},
    {BoardSet::allBut({107}), Vdec_tskModuleInit, "Vdec_tskModuleInit Failed !!!"},
};

i32 supportKeywords()
{
    if (dsp::spotsKeywordsByEngine())
        Audio_kwsSetSupport();
    return 0;
}

i32 startFrameLending()
{
    return dsp::hasOpenPlatform() ? ZorFlow_tskInit() : 0;
}

i32 supportSpeech()
{
    if (dsp::recognisesSentences())
        Audio_lasrSetSupport();
    if (dsp::knowsVoices())
        Audio_DvprSetSupport();
    return 0;
}

// Faces are what boards 107 and 124 are built for: they start first.
constexpr BoardSet faceFirstBoards = {107, 124};
constexpr BoardSet analysisBoards = BoardSet::allBut({107, 123, 124, 127});
constexpr BoardSet fullAnalysisBoards = BoardSet::allBut({107, 121, 122, 123, 124, 126, 127});

constexpr dsp::StartUpRow analysisModules[] = {
    {faceFirstBoards, Dfr_tskInit, "Dfr_tskInit err !!!"},
    {faceFirstBoards, Qr_tskInit, "Smart_tskInit err !!!"},

    {analysisBoards, Md_tskInit, "SensorMd_tskInit err !!!"},
    {fullAnalysisBoards, Qr_tskInit, "Smart_tskInit err !!!"},
    {BoardSet::allBut({107, 122, 123, 124, 127}), Dfr_tskInit, "Dfr_tskInit err !!!"},
    {fullAnalysisBoards, Eif_tskInit, "Eif_tskInit err !"},
    {fullAnalysisBoards, supportKeywords, ""},
    {fullAnalysisBoards, startFrameLending, "ZorFlow_tskInit err !"},
    {analysisBoards, supportSpeech, ""},
};

/** What the next start has to start of each table: what runs is not started again. */
std::span<const dsp::StartUpRow> mediaLeft = mediaModules;
std::span<const dsp::StartUpRow> analysisLeft = analysisModules;

/** Starts what is left. Answers the module that fails: the next start begins with it. */
const dsp::StartUpRow *startRest(std::span<const dsp::StartUpRow> &left)
{
    const dsp::StartUpRow *failed = dsp::startInOrder(left);
    left = left.subspan(failed ? failed - left.data() : left.size());
    return failed;
}

} // namespace

const std::span<const dsp::StartUpRow> dsp::MEDIA_MODULES = mediaModules;
const std::span<const dsp::StartUpRow> dsp::ANALYSIS_MODULES = analysisModules;

const dsp::StartUpRow *dsp::startInOrder(std::span<const StartUpRow> rows)
{
    u32 board = SystemPrm_getDevBoardType();
    for (const StartUpRow &row : rows)
        if (row.boards.contains(board) && row.start() != 0)
            return &row;
    return nullptr;
}

i32 System_commonPlatSysInit(u32 boardType)
{
    if (Sys_tskCreate(boardType) != 0) {
        LOG_ERROR("SYS Tsk Create failed !!!");
        return -1;
    }
    return 0;
}

i32 System_commonDspSysInit()
{
    if (const dsp::StartUpRow *failed = startRest(mediaLeft)) {
        LOG_ERROR("%s", failed->failure);
        return -1;
    }
    Jdec_drvPrintVersion(0);
    return 0;
}

i32 System_commonDspAiInit()
{
    if (const dsp::StartUpRow *failed = startRest(analysisLeft)) {
        LOG_ERROR("%s", failed->failure);
        return -1;
    }
    return 0;
}

i32 System_commonDevInit()
{
    if (!dsp::CAMERA_BOARDS.contains(SystemPrm_getDevBoardType()))
        return 0;
    return BoardTypeParse_SetViPrm() == 0 ? BoardTypeParse_SetAfType() : -1;
}

i32 System_commonMicroAlgInit()
{
    if (Qr_tskInit() != 0) {
        LOG_ERROR("Qr_tskInit err !!!");
        return -1;
    }
    return 0;
}

i32 System_commonAudioInit()
{
    if (Audio_tskInit() != 0) {
        LOG_ERROR("Audio_tskInit err !!!");
        return -1;
    }
    return 0;
}

i32 System_commonMicroAlgDeInit()
{
    return 0;
}

i32 System_commonAudioDeInit()
{
    return 0;
}

i32 System_commonVideoDeInit()
{
    return 0;
}

i32 System_commonSysDeInit()
{
    return 0;
}

i32 System_commonDeInit()
{
    return 0;
}
