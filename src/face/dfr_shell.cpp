// The debug-shell commands behind "dspinfo dfr:".
#include "face/dfr_shell.h"

#include <array>
#include <mutex>

#include "analytics/qr_dev.h"
#include "face/debug/picture_comparison.h"
#include "face/debug/status_tables.h"
#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "face/dfr_settings.h"
#include "face/library/face_pool.h"
#include "face/pictures/modelling.h"
#include "face/stages/inserted_pictures.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

/** Changes settings, from the next moment on. */
template <typename Change>
void set(Change change)
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    std::lock_guard guard(drv.lock);
    change(drv.pstCurInProp);
}

i32 showStatus(const dsp::ShellWords &words)
{
    Dfr_drvStatusInfo();
    if (words.count() > 1)
        Dfr_drvBuffStatus();
    return 0;
}

void showVersion()
{
    LOG_WARN("asf");
    Dfr_drvVersionInfo();
}

// --- Files ---------------------------------------------------------------------------------------

void savePictures(u32 flag)
{
    g_stDspStatus.saveSwitch = flag;
    LOG_INFO("dfr save flag %d!", flag);
}

void saveLiveness(u32 mode, u32 millionths)
{
    g_stDspStatus.sQoxNv12 = mode;
    g_stDspStatus.lvthresh = millionths * 1e-6F;
    LOG_INFO("dfr qox save flag %d sLiveTrust %f", mode, g_stDspStatus.lvthresh);
}

i32 insertFiles(u32 flag)
{
    LOG_INFO("dfr save flag %d", flag);
    return flag == 1 ? Dfr_drvInsertYuvFrms("/mnt/sd/wl1080p.yuv", "/mnt/sd/ir1080p.yuv")
                     : Dfr_drvInsertYuvFrms(nullptr, nullptr);
}

/** Writes one model of the face library. */
i32 saveModel(u32 id)
{
    FACE_POOL_ACCESS access = {};
    FACE_MODEL model = {};
    i32 status = DfrHal_BaseCnt(&access);
    if (status == 0) {
        const FACE_POOL_MODEL_REQ request = {id, 1, access.pool, &model, sizeof(model)};
        DfrHal_FacePoolLock();
        status = DfrHal_FaceQueModel(&request);
        DfrHal_FacePoolUnlock();
    }
    if (status != 0) {
        LOG_ERROR("que model error Cmd[1] %u,pooladdr %p", id, access.pool);
        return -1;
    }
    char path[64];
    snprintf(path, sizeof(path), "/home/config/que%d.data", id);
    LOG_WARN("save data  %s !", path);
    return SAL_WriteFile(path, &model, sizeof(model));
}

// --- Settings ------------------------------------------------------------------------------------

void Dfr_drvCablicSwitch(u32 isOn)
{
    if (isOn > 1) {
        LOG_ERROR("set value error value = %u", isOn);
        return;
    }
    const u32 areCalibrated = dsp::areCamerasCalibrated();
    u32 before = 0;
    set([&](DFR_IN_PROP &prop) {
        before = prop.cablicUse;
        if (before == isOn)
            return;
        prop.cablicUse = isOn;
        if (!isOn && prop.fdNum > 1)
            prop.fdNum = 1;
        dsp::judgePairing(prop, areCalibrated);
    });
    if (before == isOn)
        LOG_WARN("do not need switch %d-%d!", before, isOn);
    LOG_WARN("cablic to %d !!! note:this cmd just for debug", isOn);
}

void setNight(u32 isNight)
{
    if (isNight > 1) {
        LOG_ERROR("set value error value = %u", isNight);
        return;
    }
    set([&](DFR_IN_PROP &prop) { prop.isNight = isNight && prop.camNum > 1; });
    LOG_WARN("set mode to %s !!! note:this cmd just for debug", isNight ? "night" : "day");
}

template <size_t Size>
void setLog(u32 (DFR_IN_PROP::*switches)[Size], u32 index, u32 value)
{
    if (index >= Size) {
        LOG_ERROR("idx(%d) wrong", index);
        return;
    }
    set([&](DFR_IN_PROP &prop) { (prop.*switches)[index] = value; });
    LOG_INFO("idx(%d) value %d", index, value);
}

void setLogs(u32 kind, u32 index, u32 value)
{
    if (kind != 0) {
        setLog(&DFR_IN_PROP::drvLog, index, value);
        return;
    }
    setLog(&DFR_IN_PROP::halLog, index, value);
    if (index == DFR_HAL_LOG_CODE)
        Qr_drvIdrProcLog(value);
}

i32 setEngineLog(u32 level, u32 isOn, u32 type, u32 module)
{
    LOG_INFO("level %d_%d_%d_%d ", level, isOn, type, module);
    return DfrHal_drvSetQrnLog(level, isOn, type, module);
}

i32 setJpegQuality(const dsp::ShellWords &words)
{
    constexpr u32 usual = 95, least = 10, most = 100;
    const u32 isSet = words.number(1), quality = words.number(2);
    if (isSet > 1) {
        LOG_ERROR("idx(%d) wrong", isSet);
        return -1;
    }
    if (isSet == 0) {
        set([](DFR_IN_PROP &prop) { prop.encQuality = 0; });
        LOG_WARN("set encQuality default %u !!! ", usual);
        return 0;
    }
    if (words.count() < 3) {
        LOG_ERROR("please input encQS Cmd[2]!");
        return -1;
    }
    if (quality < least || quality > most) {
        LOG_ERROR("set encQuality error Cmd[2] %d,please input (10~100)", quality);
        return -1;
    }
    set([quality](DFR_IN_PROP &prop) { prop.encQuality = quality; });
    LOG_WARN("set encQuality %u !!! ", quality);
    return 0;
}

constexpr char oneMissing[] = "param error Cmd[1] %p";
constexpr char twoMissing[] = "param error Cmd[1] %p %p";

constexpr dsp::ShellRow commands[] = {
    {"info", 1, showStatus, nullptr,
     "dspinfo dfr:info                                :    print dfr info \n"},
    {"img", 1, dsp::withWords<Dfr_imageBmInfo>},
    {"save", 2, dsp::withWords<savePictures>, oneMissing,
     "dspinfo dfr:save                                :    save ctrl \n"},
    {"saveqox", 3, dsp::withWords<saveLiveness>, twoMissing,
     "dspinfo dfr:saveqox                             :    save qox live ctrl 0-close 1-all save "
     "2-greater save 3-smaller save\n"},
    {"insert", 2, dsp::withWords<insertFiles>, oneMissing,
     "dspinfo dfr:insert                              :    insert image to FD ctrl\n"},
    {"liveness", 1, dsp::withWords<Dfr_drvLivenessInfo>, nullptr,
     "dspinfo dfr:liveness                            :    liveness result of FD \n"},
    {"isNight", 2, dsp::withWords<setNight>, oneMissing,
     "dspinfo dfr:isNight (value)                     :    change day or night mode (0/1)\n"},
    {"log", 4, dsp::withWords<setLogs>, twoMissing,
     "dspinfo dfr:log hal/drv hal(0~10)/drv(1~6) flag :    hal(0) drv(1) flag(0/1) \n"},
    {"version", 1, dsp::withWords<showVersion>, nullptr,
     "dspinfo dfr:version                             :    print dfr version \n"},
    {"qrn", 5, dsp::withWords<setEngineLog>, "param error Cmd[1] %p %p %p %p",
     "dspinfo dfr:qrn 0 1 0 0                         :    print qrn log  level(0-6) switch(0/1) "
     "type(0-console 1-file) content(bit 0xxxxxxx)\n"},
    {"encqs", 2, setJpegQuality, twoMissing,
     "dspinfo dfr:encqs 0/1 (10~100)                  :    set encode quality 0(default)/1(set) "
     "setQS(10~100)\n"},
    {"que", 2, dsp::withWords<saveModel>, oneMissing,
     "dspinfo dfr:que (id)                            :    que model\n"},
    {"cablic", 2, dsp::withWords<Dfr_drvCablicSwitch>, oneMissing,
     "dspinfo dfr:cablic                              :    print cablic   (0/1) 1-enble "
     "0-disable\n"},
    {"jpgcmp", 1, dsp::withWords<Dfr_drvJpgCompare>},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "cmd not support"};

} // namespace

i32 Dfr_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Dfr_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}
