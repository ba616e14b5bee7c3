#include "face/dfr_start.h"

#include <algorithm>

#include "capture/camera_abilities.h"
#include "face/dfr_buffer.h"
#include "face/dfr_depth.h"
#include "face/dfr_hal.h"
#include "face/dfr_match.h"
#include "face/dfr_settings.h"
#include "face/dfr_shut_down.h"
#include "face/library/jpeg_face_data.h"
#include "face/stages/engine_output.h"
#include "face/stages/frames.h"
#include "face/stages/inserted_pictures.h"
#include "face/stages/pipeline.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/status.h"
#include "soc/liveness_library.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr DFR_SIZE fullSize = {1920, 1080};
constexpr DFR_SIZE singleEngineSize = {960, 960};
constexpr u32 callbackJpegSize = 3 * 1024 * 1024;

constexpr float leastAngle = 0.001F;
constexpr float mostAngle = 89.999F;

bool isCreated; // the pipeline; under startLock

DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

bool isPortrait()
{
    return driver().rotation & 1;
}

/** After the turn. */
DFR_SIZE turned(DFR_SIZE size)
{
    return isPortrait() ? DFR_SIZE{size.height, size.width} : size;
}

// --- The engine ----------------------------------------------------------------------------------

/** The staging frame, and room for pictures that the host asks for. */
i32 Dfr_drvCbBuffAlloc(DFR_DRV &drv)
{
    if (!drv.staging.virAddr[0] &&
        DfrHal_PhyAllocBuf(&drv.staging, &fullSize, DFR_ALLOC_BLOCK) != 0) {
        LOG_ERROR("alloc dfr buffer failed !!!");
        return -1;
    }
    if (drv.pictures.data || drv.pstCurInProp.camNum == 0)
        return 0;
    drv.pictures = {callbackJpegSize, static_cast<u8 *>(SAL_memAlloc(callbackJpegSize, "DfrCb"))};
    if (!drv.pictures.data) {
        LOG_ERROR("alloc dfr jpeg buffer failed,size %u !!!", callbackJpegSize);
        return -1;
    }
    return 0;
}

/** What faces in a picture are measured with. */
i32 setResolutions()
{
    const auto [width, height] = turned(fullSize);
    if (Dfr_CablicResolution(width, height) != 0) {
        LOG_WARN("Dfr_CablicResolution width(%u) height(%d)", width, height);
        return -1;
    }
    if (Dfr_DepthResolution(width, height) != 0) {
        LOG_WARN("Dfr_DepthResolution width(%u) height(%d)", width, height);
        return -1;
    }
    return 0;
}

// --- The pipeline --------------------------------------------------------------------------------

/** Takes over how the board is built; its cameras' turn is known by now. */
void setBoard(DFR_DRV &drv)
{
    const bool hasFullSize = dsp::recognisesInFullSize();
    drv.baseSize = turned(hasFullSize ? DFR_SIZE{768, 432} : DFR_SIZE{480, 272});
    drv.visibleSize = turned(hasFullSize ? fullSize : DFR_SIZE{768, 432});
    drv.infraredSize = turned(fullSize);
    const u32 areCalibrated = dsp::areCamerasCalibrated();
    std::lock_guard guard(drv.lock);
    drv.pstCurInProp.isPortrait = isPortrait();
    drv.pstCurInProp.twortion = dsp::seeksFacesInTwoSizes();
    drv.pstCurInProp.cablicOwn = drv.pstCurInProp.cabEnable = areCalibrated;
}

/** All that the first start creates; the next one goes on where it has failed. */
i32 Dfr_drvCreate(DFR_DRV &drv)
{
    if (isCreated) {
        LOG_WARN("Dfr drv inited ");
        return 0;
    }
    if (dsp::hasFaceEngine()) {
        if (drv.pstCurInProp.camNum == 0) {
            LOG_ERROR("camNum %d ", 0);
            return -1;
        }
        if (!drv.pstEmptyQue) {
            setBoard(drv);
            Dfr_drvBufQueInit();
        }
        if (Dfr_drvCreateHal() != 0) {
            LOG_ERROR("Dfr_drvCreateHal err!");
            return -1;
        }
        if (dsp::startFaceThreads() != 0)
            return -1;
    }
    isCreated = true;
    LOG_INFO("dfr drv created !dfrStatus %x", drv.runStatus.load());
    return 0;
}

// --- Start and stop ------------------------------------------------------------------------------

void Dfr_drvFaceScore(DFR_IN_PROP &prop, const DfrFdStartParam &start)
{
    prop.quality = start.quality;
    for (float *angle : {&prop.quality.pitch, &prop.quality.yaw, &prop.quality.roll})
        if (!(*angle > leastAngle && *angle < mostAngle))
            *angle = 90;
}

/** What a start sets and a stop leaves. */
void applyStart(DFR_DRV &drv, const DfrFdStartParam &start, u32 areCalibrated)
{
    DFR_IN_PROP &prop = drv.pstCurInProp;
    drv.pacing.base = SAL_getTimeOfJiffies();
    drv.pacing.fdCount = drv.pacing.bmCount = 0;
    drv.statistics = {};

    // Not cabEnable, which strict liveness of the last start's one person has switched off.
    prop.fdNum = areCalibrated && prop.cablicUse ? std::max(start.fdNum, 1U) : 1;
    dsp::judgePairing(prop, areCalibrated);
    prop.isSnapshotOff[DFR_VISIBLE] = start.visibleSnapshotOff != 0;
    prop.isSnapshotOff[DFR_INFRARED] = start.infraredSnapshotOff != 0;
    prop.depthMod = start.depth != 1                        ? DFR_DEPTH_CLOSE
                    : start.runStatus == DFR_RUN_NO_FEATURE ? DFR_DEPTH_ONLY_FD
                                                            : DFR_DEPTH_1VN;
    if (start.DataType <= 1) // else as before
        prop.isNight = start.DataType && prop.camNum > 1;
    Dfr_drvFaceScore(prop, start);
}

DFR_IN_PROP apply(DFR_DRV &drv, const DfrFdStartParam &start)
{
    const u32 areCalibrated = dsp::areCamerasCalibrated();
    std::lock_guard guard(drv.lock);
    DFR_IN_PROP &prop = drv.pstCurInProp;
    if (start.runStatus != DFR_RUN_STOPPED)
        applyStart(drv, start, areCalibrated);
    prop.detectWord = start.detectWord;
    prop.facePicture = start.facePicture;
    prop.hasNoFeature = start.runStatus == DFR_RUN_NO_FEATURE;
    return prop;
}

} // namespace

i32 Dfr_drvRegistCtrlC()
{
    DFR_DRV &drv = driver();
    u32 camNum = 0;
    if (dsp::hasFaceEngine())
        for (u32 chan = 0; chan < SystemPrm_getDspInitPara()->uiViChn; chan++)
            if (dsp::viAbility(chan, VI_MODE_TYPE) <= VI_MODE_INFRARED && camNum < DFR_CAMERA_NUM)
                drv.camChn[camNum++] = chan;
    const bool isSmall = !dsp::isLargerPlatform();
    {
        std::lock_guard guard(drv.lock);
        drv.pstCurInProp.camNum = camNum;
        drv.pacing.fdInterval = isSmall ? 111 : 80;
        drv.pacing.bmInterval = isSmall ? 333 : 200;
    }
    DfrHal_SetInitPrm(&camNum);
    return dsp::listenToSignals();
}

i32 Dfr_drvCreateHal()
{
    static bool isSetUp;
    DFR_DRV &drv = driver();
    std::lock_guard guard(drv.engineLock);
    if (isSetUp)
        return 0;
    constexpr u8 version[16] = {};
    if (Dfr_addDevInfo("J3x", version, 0, 0x6002) != 0) {
        LOG_ERROR("add dev info fail !");
        return -1;
    }
    const u32 twortion = dsp::seeksFacesInTwoSizes();
    const auto [width, height] = twortion ? turned(fullSize) : singleEngineSize;
    if (DfrHal_CreateHandle(width, height) != 0) {
        LOG_WARN("DfrHal_CreateHandle twortion= %u", twortion);
        return -1;
    }
    if (!dsp::onlyDetectsFaces() && Dfr_drvCbBuffAlloc(drv) != 0)
        return -1;
    if (setResolutions() != 0)
        return -1;
    for (u32 procType : {DFR_PROC_LIVE, DFR_PROC_HELMET}) {
        if (DfrHal_RegisterCallback(Dfr_drvCbMainOutput, procType) != 0) {
            LOG_WARN("DfrHal_RegisterCallback Dfr_drvCbMainOutput error");
            return -1;
        }
    }
    isSetUp = true;
    return 0;
}

i32 Dfr_drvFaceDetect(const DfrFdStartParam *pstFdInfoSt)
{
    if (!pstFdInfoSt) {
        LOG_ERROR("pstFdInfoSt null %p", pstFdInfoSt);
        return -1;
    }
    DFR_DRV &drv = driver();
    const DfrFdStartParam &start = *pstFdInfoSt;
    std::lock_guard guard(drv.startLock);
    if (start.runStatus == DFR_RUN_ALL && drv.runStatus != DFR_RUN_STOPPED)
        LOG_WARN("ffd already started!");
    if (i32 status = Dfr_drvCreate(drv)) {
        LOG_ERROR("Dfr_drvCreate %x", status);
        return -1;
    }
    if (start.runStatus != DFR_RUN_STOPPED) {
        if (i32 status = Dfr_drvSetDupParam()) {
            LOG_ERROR("Dfr_drvSetDupParam %x", status);
            return -1;
        }
        drv.statusThread.park(); // no moment begins with half of the settings
    }
    dsp::Cleanup goOn([&] { drv.statusThread.wake(); });
    if (start.runStatus != DFR_RUN_STOPPED) {
        if (Dfr_drvInsertFrame(&start) != 0) {
            LOG_ERROR("insert frame failed");
            return -1;
        }
        std::lock_guard list(drv.faceLock);
        drv.isListNew = false;
    }
    const DFR_IN_PROP prop = apply(drv, start);
    if (start.DataType > 1)
        LOG_INFO("fd source type 0x%x !", start.DataType);
    g_stDspStatus.dayornei = prop.isNight;
    drv.sendfailcnt = 0;
    drv.runStatus = g_stDspStatus.mainstat = start.runStatus;
    LOG_INFO("runStatus %d isNight %d eyedis %d fdNum %d-%d DataType %d", start.runStatus,
             prop.isNight, i32(prop.quality.eyedis), prop.fdNum, start.fdNum, start.DataType);
    return 0;
}

i32 Dfr_drvFLDInit()
{
    if (dsp::onlyDetectsFaces()) {
        LOG_WARN("faceDetectOnly not support fld init!");
        return 0;
    }
    constexpr struct {
        i32 (*isFitted)(); // 0 for yes
        const char *first;
        const char *second;
    } models[] = {
        {BoardTypeParse_FaceLDModel_R52, "R52", "W52"},
        {BoardTypeParse_FaceLDModel_RK7, "RK7", "W29"},
        {BoardTypeParse_FaceLDModel_R64, "R64", "R64"},
        {BoardTypeParse_FaceLDModel_W29, "W29", "W29"},
        {BoardTypeParse_FaceLDModel_R73, "R73", "W75"},
        {BoardTypeParse_FaceLDModel_R81, "R81", "W81"},
        {BoardTypeParse_FaceLDModel_R96, "R96", "W97"},
    };
    const i32 hasTwoChips = Cpld_getDdrNum() == 2;
    FLD_SetKeyParam(0, FLD_KEY_MODEL_DIR, "/home/zor/dsp/fld");
    FLD_SetKeyParam(0, FLD_KEY_TWO_DDR, &hasTwoChips);
    auto model = std::ranges::find_if(models, [](auto &row) { return row.isFitted() == 0; });
    if (model == std::end(models)) {
        LOG_WARN("FaceLD_Init default R52! TAKE CARE");
        model = std::begin(models);
    }
    if (FaceLD_Init(model->first, model->second) != 0)
        LOG_ERROR("FaceLD_Init failed. model %s %s. ", model->first, model->second);
    LOG_INFO("FLD version %s", dsp::livenessText(FLD_KEY_VERSION).text);
    LOG_INFO("FLD buildtime %s", dsp::livenessText(FLD_KEY_BUILD_TIME).text);
    return 0;
}
