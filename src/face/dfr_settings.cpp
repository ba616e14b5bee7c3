// Settings of the face pipeline. A moment works with those that it began with.
#include "face/dfr_settings.h"

#include <algorithm>
#include <cstring>

#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "face/dfr_match.h"
#include "platform/log.h"
#include "soc/liveness_library.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr double one = 1.000001; // what hosts compute may be a little more
constexpr double leastScore = 1e-6;
constexpr float leastThreshold = 0.02F;

constexpr u32 sceneNum = 6;
constexpr u32 levelNum = 3;
constexpr u32 strictLevel = 2;

DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

/** Changes settings; nobody reads half of them. */
template <typename Change>
void set(Change change)
{
    std::lock_guard guard(driver().lock);
    change(driver().pstCurInProp);
}

bool isInPicture(const NORM_RECT &rect)
{
    const auto &[x, y, w, h] = rect;
    return x >= 0 && y >= 0 && w > 0 && h > 0 && x <= one && y <= one && w <= one && h <= one &&
           x + w <= one && y + h <= one;
}

/** Also a text that leaves no room for its end. */
template <size_t Size>
void fillField(char (&field)[Size], u32 key)
{
    memcpy(field, dsp::livenessText(key).text, Size);
}

/** False when it is open with another type. */
bool openLiveness(DFR_IN_PROP &prop, u32 eScene, i32 type)
{
    if (prop.isOpenFaceLd && prop.solidType != type)
        return false;
    prop.eScene = eScene < sceneNum ? eScene : 0;
    prop.liveLevel = prop.eScene % levelNum;
    prop.isOpenFaceLd = 1;
    prop.solidType = type;
    return true;
}

i32 Dfr_drvFLDVersion(DfrFrVersion *version)
{
    fillField(version->faceLdVersion, FLD_KEY_VERSION);
    fillField(version->faceLdBuildData, FLD_KEY_BUILD_TIME);
    return 0;
}

} // namespace

u32 dsp::areCamerasCalibrated()
{
    u32 own = 0;
    Dfr_CablicJudge(&own);
    return own;
}

void dsp::judgePairing(DFR_IN_PROP &prop, u32 areCalibrated)
{
    prop.cablicOwn = areCalibrated;
    // Strict liveness needs no pair when it looks at one person by itself.
    const bool isAlone = prop.liveLevel == strictLevel && prop.isOpenFaceLd &&
                         prop.solidType == DFR_LD_LIBRARY && prop.fdNum < 2;
    prop.cabEnable = prop.cablicOwn && prop.cablicUse && !isAlone;
}

dsp::LivenessText dsp::livenessText(u32 key)
{
    LivenessText result = {};
    FLD_GetKeyParam(0, key, result.text);
    return result;
}

// --- Liveness ------------------------------------------------------------------------------------

i32 Dfr_drvSetFaceLdPrm(DfrLdParam *prm)
{
    if (!prm)
        return -1;
    if (prm->deriveType == 1)
        prm->solidType = prm->eScene == 0 ? DFR_LD_ENGINE : DFR_LD_LIBRARY;
    const i32 type = dsp::hasOnlyLivenessLibrary() ? i32(DFR_LD_LIBRARY) : prm->solidType;
    if (prm->eCtrlType == DFR_LD_OPEN && type != DFR_LD_LIBRARY && type != DFR_LD_ENGINE) {
        LOG_ERROR("solidType %d not support ", type); // else a photo would count as live
        return -1;
    }
    const u32 areCalibrated = dsp::areCamerasCalibrated();
    bool isPossible = true;
    DFR_IN_PROP now;
    set([&](DFR_IN_PROP &prop) {
        prop.LdIdx = prm->LdIdx;
        if (prm->eCtrlType == DFR_LD_OPEN) {
            isPossible = openLiveness(prop, prm->eScene, type);
        } else if (prm->eCtrlType == DFR_LD_CLOSE) {
            prop.isOpenFaceLd = 0;
            prop.solidType = DFR_LD_NONE;
        }
        dsp::judgePairing(prop, areCalibrated);
        now = prop;
    });
    if (!isPossible) {
        LOG_ERROR("ld already open, type %u, set to %u-%u error!!!", now.solidType, type,
                  prm->solidType);
        return -1;
    }
    if (prm->eCtrlType != DFR_LD_OPEN && prm->eCtrlType != DFR_LD_CLOSE) {
        LOG_ERROR("eCtrlType %u not support ", prm->eCtrlType);
        return -1;
    }
    LOG_INFO("setLdPrm isOpenFaceLd %u, solidType %u-%u eScene %u cablic %d_%d fdNum %d",
             now.isOpenFaceLd, now.solidType, prm->solidType, now.eScene, now.cablicOwn,
             now.cabEnable, now.fdNum);
    return 0;
}

i32 Dfr_drvGetSolidType()
{
    std::lock_guard guard(driver().lock);
    return driver().pstCurInProp.solidType;
}

i32 Dfr_drvSolidSetPrm(u32, u32 key, u32 value)
{
    if (key > FLD_KEY_MAX) {
        LOG_ERROR("key %d exceed the max value %d!!!", key, FLD_KEY_MAX);
        return -1;
    }
    const bool isText = key > FLD_KEY_BUILD_TIME && key <= FLD_KEY_MODEL_DIR;
    const auto *text = reinterpret_cast<const char *>(value);
    if (isText)
        LOG_WARN("FLD Set Key Prm , 0x%x key 0x%x val %s!!!", 0, key, text);
    else
        LOG_WARN("FLD Set Key Prm , 0x%x key 0x%x val %d!!!", 0, key, value);
    const void *data = &value;
    if (i32 status = FLD_SetKeyParam(0, key, isText ? text : data)) {
        LOG_ERROR("FLD Set Key Prm Failed, 0x%x key 0x%x val %d!!!", status, key, value);
        return -1;
    }
    return 0;
}

// --- Faces ---------------------------------------------------------------------------------------

i32 Dfr_drvSetFdRoiRect(const DfrRoiRect *pRoiRect)
{
    if (!pRoiRect) {
        LOG_ERROR("input param err,pRoiRect=%p", pRoiRect);
        return -1;
    }
    const auto &[roiEnable, rect] = *pRoiRect;
    if (roiEnable > 1) {
        LOG_ERROR("input param err,roiEnable %d", roiEnable);
        return -1;
    }
    if (roiEnable && !isInPicture(rect)) {
        set([](DFR_IN_PROP &prop) { prop.roi.roiEnable = 1; }); // with the last rectangle
        LOG_ERROR("Error Prm !!!%lf-%lf-%lf-%lf", rect.x, rect.y, rect.w, rect.h);
        return -1;
    }
    const NORM_RECT region = roiEnable ? rect : NORM_RECT{0, 0, 1, 1};
    set([&](DFR_IN_PROP &prop) { prop.roi = {roiEnable, region}; });
    LOG_WARN("Set Roi x %f y %f w %f h %f", region.x, region.y, region.w, region.h);
    return 0;
}

i32 Dfr_drvSetHelmetCtrl(const DfrHelmetCtrl *pstHelmetInfo)
{
    if (!pstHelmetInfo) {
        LOG_ERROR("input param err,pstHelmetInfo=%p", pstHelmetInfo);
        return -1;
    }
    const u32 isOn = pstHelmetInfo->enable != 0;
    set([&](DFR_IN_PROP &prop) { prop.helmetCtrl = isOn; });
    LOG_INFO("set helmet control success!, ctrl = %d", isOn);
    return 0;
}

i32 Dfr_drvSetCbPicCtrl(const DfrPicCbCtrl *pstPicCbCtrl)
{
    if (!pstPicCbCtrl) {
        LOG_ERROR("Input pstPicCbCtrl %p error ", pstPicCbCtrl);
        return -1;
    }
    set([&](DFR_IN_PROP &prop) { prop.pictures = *pstPicCbCtrl; });
    return 0;
}

i32 Dfr_drvSet1vNSimThreshold(const Dfr1vNSimThreshold *threshold)
{
    if (!threshold) {
        LOG_ERROR("FR_1VN_SIM_THRESHOLD is NULL!");
        return -1;
    }
    Dfr1vNSimThreshold match = *threshold;
    if (match.featreCompareMode > 1) {
        LOG_ERROR("featreCompareMode = %d must range (%d %d)", match.featreCompareMode, 0, 1);
        return -1;
    }
    if (match.featreCompareAttr > 1) {
        LOG_ERROR("featreCompareAttr = %d must range (%d %d)", match.featreCompareAttr, 0, 1);
        return -1;
    }
    for (float *value :
         {&match.normalToNormal, &match.normalToMask, &match.maskToNormal, &match.maskToMask})
        *value = std::max(leastThreshold, *value);
    u32 isNight = 0;
    set([&](DFR_IN_PROP &prop) {
        prop.match = match;
        isNight = prop.isNight;
    });
    LOG_INFO("APP to DSP 1VN simThreshold:\n"
             "    [SANP NORMAL] VS[ NORMAL N] = %f,\n"
             "    [SANP MASK]   VS [NORMAL N] = %f,\n"
             "    [SANP NORMAL] VS [MASK N]   = %f,\n"
             "    [SANP MASK]   VS [MASK N]   = %f",
             match.normalToNormal, match.maskToNormal, match.normalToMask, match.maskToMask);
    return DfrHal_Set1vNSimThreshold(&match, isNight);
}

i32 Dfr_drvSetFaceScore(const float *prm)
{
    if (!prm) {
        LOG_ERROR("prm %p!", prm);
        return -1;
    }
    const bool isScore = *prm > leastScore && *prm < one;
    if (!isScore)
        LOG_WARN("set facescore %f !", *prm);
    set([&](DFR_IN_PROP &prop) { prop.faceScore = isScore ? *prm : 0; });
    return 0;
}

i32 Dfr_drvGetFaceScore(float *prm)
{
    if (!prm) {
        LOG_ERROR("prm %p!", prm);
        return -1;
    }
    std::lock_guard guard(driver().lock);
    *prm = driver().pstCurInProp.faceScore;
    return 0;
}

// --- Pictures ------------------------------------------------------------------------------------

i32 Dfr_drvSetImageDet(const DfrImageDetParam *prm)
{
    if (!prm) {
        LOG_ERROR("prm is null");
        return -1;
    }
    std::lock_guard starting(driver().startLock); // which makes room for the pictures
    const u32 runStatus = driver().runStatus;
    if (prm->enable > 1 || runStatus != DFR_RUN_STOPPED) {
        LOG_ERROR("insertFrm flag(%d) set error,runstatus(%d)", prm->enable, runStatus);
        return -1;
    }
    set([&](DFR_IN_PROP &prop) { prop.insertFrm = prm->enable; });
    LOG_INFO("insertFrm flag(%d) set success", prm->enable);
    return 0;
}

i32 Dfr_drvSetRotation(u32 rotation)
{
    if (rotation > 3)
        return -1; // the capture module says so
    driver().rotation = rotation;
    LOG_INFO("vi rotation  0x%x", rotation);
    return 0;
}

// --- Questions -----------------------------------------------------------------------------------

i32 Dfr_drvCurInPropCopy(DFR_IN_PROP *prop)
{
    if (!prop) {
        LOG_ERROR("pstCurInProp %p!", prop);
        return -1;
    }
    std::lock_guard guard(driver().lock);
    *prop = driver().pstCurInProp;
    return 0;
}

i32 Dfr_drvGetFrVersion(u32, DfrFrVersion *pstFrVersion)
{
    if (!pstFrVersion) {
        LOG_ERROR("pstFrVersion %p ", pstFrVersion);
        return -1;
    }
    if (DfrHal_GetFrVersion(pstFrVersion) != 0) {
        LOG_ERROR("eng get version error");
        return -1;
    }
    if (Dfr_CablicGetVersion(pstFrVersion) != 0) {
        LOG_ERROR("cablic get version error");
        return -1;
    }
    return Dfr_drvFLDVersion(pstFrVersion);
}
