// Single keys of both image processors, and the controls that are made of a few of them.
#include "capture/vi_isp_control.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "capture/links.h"
#include "capture/vi_isp.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/capabilities.h"

// Passes single keys from the host to the private library or to the SoC's processor, and builds
// larger controls from a few such keys. Values that the parameter set writes again are also kept
// in the channel's record, so they survive the next WDR switch; temporary settings bypass the
// record and can be undone from it. Controls that turn on automatic exposure finish by shortening
// its limit for a moment. Some methods ask for a created channel, others only for a number within
// the table.
LOG_SOURCE("DSP", "vi_isp");

namespace {

constexpr u32 settleTime = 100;   // milliseconds until the exposure has followed a new limit
// Higher bits do not count as a failure: an answer of 0x100 is taken as 0.
constexpr i32 statusBits = 0xFF;  // of the library's answer, where the host chose the key
constexpr u32 semiDoorAfType = 6; // "AF_TYPE_MXR07K2P_2MPIR"

/** Keys that the whole parameter set repeats later, with their place in the channel's record. */
struct KeptKey {
    u32 key;
    u32 VI_ISP_CHN_INFO::*field;
};
// A key missing here would fall back to its old value with the next VI_ISP_SetImgPrm. The exposure
// limit is kept too, but where the shut node is supported VI_ISP_SetShutNode then puts its own in
// place.
constexpr KeptKey keptKeys[] = {
    {ISP_AE_SHUT_SLOWEST_I, &VI_ISP_CHN_INFO::longestExposure},
    {ISP_SHARPNESS_I, &VI_ISP_CHN_INFO::sharpness},
    {ISP_CONTRAST_I, &VI_ISP_CHN_INFO::contrast},
    {ISP_BRIGHTNESS_I, &VI_ISP_CHN_INFO::brightness},
    {ISP_SATURATION_I, &VI_ISP_CHN_INFO::saturation},
    {ISP_LEVEL_46_I, &VI_ISP_CHN_INFO::level46},
};

/** The SoC's own image processor knows these; its levels are twice as fine. */
struct PlatformKey {
    u32 key;
    u32 item;
};
// Both directions use this table: a host level of 50 is written as 100, and 100 is read back as
// 50.
constexpr PlatformKey platformKeys[] = {
    {ISP_SHARPNESS_I, SOC_IQ_SHARPNESS},
    {ISP_CONTRAST_I, SOC_IQ_CONTRAST},
    {ISP_BRIGHTNESS_I, SOC_IQ_BRIGHTNESS},
    {ISP_SATURATION_I, SOC_IQ_SATURATION},
};

/** A quarter of the longest exposure for a moment: the exposure settles anew after it. */
i32 kickExposure(u32 chan)
{
    // Read from the library, not from the record, so that exactly the limit in force is put back.
    u32 longest = 0;
    if (i32 status = dsp::getIspKey(chan, ISP_AE_SHUT_SLOWEST_I, &longest)) {
        LOG_ERROR("SET ISP_HER_SHUT_SLOWEST_I Err %x", status);
        return -1;
    }
    // A limit of 40000 becomes 10000 for the pause and then 40000 again. If this first write is
    // refused, there is nothing to restore.
    i32 status = dsp::setIspKey(chan, ISP_AE_SHUT_SLOWEST_I, longest / 4);
    if (status == 0) {
        SAL_msleep(settleTime);
        status = dsp::setIspKey(chan, ISP_AE_SHUT_SLOWEST_I, longest);
    }
    if (status != 0) {
        LOG_ERROR("SET ISP_AE_SHUT_SLOWEST_I Err %x", status);
        return -1;
    }
    return 0;
}

i32 switchIsp(u32 chan, bool isOn)
{
    if (i32 status = dsp::setIspKey(chan, ISP_ENABLE_I, isOn)) {
        LOG_ERROR("ISP_SetKeyParam failed status %x", status);
        return -1;
    }
    return 0;
}

/** The value of a key, or -1. */
i32 valueOf(u32 chan, u32 key)
{
    if (!dsp::isIspCreated(chan))
        return -1;
    u32 value = 0;
    if (i32 status = dsp::getIspKey(chan, key, &value)) {
        LOG_ERROR("ISP Get Key Prm Failed, %x !!!", status);
        return -1;
    }
    return value;
}

/** The host names any key, and some take or give 256 bytes: its value is the first word. */
struct AnyValue {
    u32 words[ISP_VALUE_MAX / sizeof(u32)];
};

} // namespace

// --- Single keys -------------------------------------------------------------------------------

i32 VI_ISP_PrivateSetPrm(u32 chan, u32 key, u32 value)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan %d max chan %d !!!", chan, VI_CHN_MAX);
        return -1;
    }
    LOG_DEBUG("CHN %d SET Key 0x%x val %d !!!", chan, key, value);
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    // The lens type does not go to the library as a key. It stays in the record, from which
    // VI_ISP_PrivateCreate copies it into the create attributes, so it has to be set before the
    // creation to have an effect there.
    if (key == ISP_AF_TYPE_I) {
        chn.afType = value;
        LOG_WARN("before  call ISP_SetKeyParam chan:%d af_type:%d \n !!!", chan, value);
        // This device has one lens type: another value is logged and replaced, and the call still
        // succeeds.
        if (dsp::isSemiDigital35()) {
            if (value != semiDoorAfType)
                LOG_ERROR("APP must Set ISP<%d> Value AF_TYPE_MXR07K2P_2MPIR, use default Value "
                          "AF_TYPE_MXR07K2P_2MPIR",
                          key);
            chn.afType = semiDoorAfType;
        } else if (!dsp::onlyDetectsFaces()) {
            dsp::tellLensType(value);
        }
        return 0;
    }
    // This key takes a whole structure, not a word, so it has a method of its own.
    if (key == ISP_SMART_IR_I)
        return VI_ISP_SetSmartIr(chan, value);

    // The host's 1 to 8 become 7 to 0; 0 or anything above 8 becomes 7. It must happen before the
    // value is kept, because the parameter set writes the record as it stands.
    if (key == ISP_LEVEL_46_I) // the library counts down from 7
        value = value >= 1 && value <= 8 ? 8 - value : 7;
    auto kept = std::ranges::find(keptKeys, key, &KeptKey::key);
    // Stored before the library is asked, so the next parameter set repeats the value even if this
    // write is refused.
    if (kept != std::end(keptKeys))
        chn.*kept->field = value;
    AnyValue any = {{value}};
    if (i32 status = ISP_SetKeyParam(chan, chn.handle, key, &any) & statusBits) {
        LOG_ERROR("ISP Set Key Prm Failed, 0x%x key 0x%x val %d!!!", status, key, value);
        return -1;
    }
    // The shared status follows only after the library has accepted the mode; 0 stands for day,
    // any other value for night.
    if (key == ISP_DAY_NIGHT_MODE_I) {
        g_stDspStatus.isDay = value == 0;
        LOG_INFO("ISP Set ISP_DAY_NIGHT_MODE_I val %d  !!!", value);
    }
    return 0;
}

i32 VI_ISP_PrivateGetPrm(u32 chan, u32 key, u32 *value)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan %d chanNum %d !!!", chan, g_stViIspCtrl.chanNum);
        return -1;
    }
    const VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    AnyValue any = {};
    if (i32 status = ISP_GetKeyParam(chan, chn.handle, key, &any) & statusBits) {
        LOG_ERROR("ISP Get Key Prm Failed, %x !!!", status);
        return -1;
    }
    // Where the library's day and night switching is not used, the state comes from the record.
    // The library is still asked first, and its refusal fails the call.
    bool isOwnState = key == ISP_DAY_STATE_I && !chn.usesIspDayNight;
    *value = isOwnState ? chn.isDay : any.words[0];
    LOG_DEBUG("CHN %d GET Key 0x%x val 0x%x !!!", chan, key, *value);
    return 0;
}

i32 VI_ISP_PlatformSetPrm(u32 chan, u32 key, u32 value)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan %d max chan %d !!!", chan, VI_CHN_MAX);
        return -1;
    }
    // A key without an entry is ignored and still answers 0, so the host can send the same keys to
    // either processor.
    auto found = std::ranges::find(platformKeys, key, &PlatformKey::key);
    if (found != std::end(platformKeys)) {
        SOC_ISP_VALUE level = {chan, value * 2};
        vendor_isp_set_iq(found->item, &level);
    }
    return 0;
}

i32 VI_ISP_PlatformGetPrm(u32 chan, u32 key, u32 *value)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan %d chanNum %d !!!", chan, g_stViIspCtrl.chanNum);
        return -1;
    }
    // For a key without an entry the answer is 0 and the caller's value stays untouched, so the
    // caller should set it beforehand.
    auto found = std::ranges::find(platformKeys, key, &PlatformKey::key);
    if (found != std::end(platformKeys)) {
        SOC_ISP_VALUE level = {chan, 0};
        vendor_isp_get_iq(found->item, &level);
        *value = level.value / 2;
    }
    return 0;
}

// --- Controls ----------------------------------------------------------------------------------

i32 VI_ISP_SetAe(u32 chan, u32 on)
{
    if (!dsp::isIspCreated(chan))
        return -1;
    // Face exposure needs the automatic one: that comes first and goes last.
    struct Switch {
        u32 key;
        const char *name;
    };
    Switch switches[] = {{ISP_AE_EN_I, "Ae"}, {ISP_FACE_AE_EN_I, "faceAe"}};
    // With on = 1 the order is Ae, then faceAe; with 0 it is faceAe, then Ae.
    if (on != 1)
        std::swap(switches[0], switches[1]);
    for (const Switch &control : switches) {
        LOG_INFO("set chan %d %s %d", chan, control.name, on);
        if (i32 status = dsp::setIspKey(chan, control.key, on)) {
            LOG_ERROR("ISP ISP_SetKeyParam Face Ae Err %x", status);
            return -1;
        }
    }
    if (on != 1)
        return 0;
    // Lets the automatic exposure run for a moment before its limit is changed.
    SAL_msleep(settleTime);
    return kickExposure(chan);
}

i32 VI_ISP_SetPrmForQr(u32 chan, u32 on)
{
    constexpr ISP_PROFILE codeProfile = {6, 42, 36, 16, 28};
    if (!dsp::isIspCreated(chan))
        return -1;
    const VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    bool isForCodes = on == 1;
    // The values for codes are not stored in the record. Switching off can thus restore the host's
    // contrast and brightness from there, and a WDR switch in the meantime also ends the code
    // setting.
    i32 status = dsp::setIspKey(chan, ISP_CONTRAST_I, isForCodes ? 70 : chn.contrast);
    if (status == 0)
        status = dsp::setIspKey(chan, ISP_BRIGHTNESS_I, isForCodes ? 30 : chn.brightness);
    if (status == 0)
        status = ISP_SetKeyParam(chan, chn.handle, ISP_PROFILE_I,
                                 isForCodes ? &codeProfile : &dsp::normalProfile);
    if (status != 0) {
        LOG_ERROR("ISP_Create failed status %x", status);
        return -1;
    }
    return 0;
}

// Reads the current WDR mode for the caller, then turns automatic exposure on and makes it settle
// anew. The mode is already delivered if one of the later steps fails.
i32 VI_ISP_SendHdr(u32 chan, u32 *wdrMode)
{
    if (!dsp::isIspCreated(chan))
        return -1;
    if (i32 status = dsp::getIspKey(chan, ISP_WDR_MODE_I, wdrMode)) {
        LOG_ERROR("Get HDR Err %x", status);
        return -1;
    }
    SAL_msleep(settleTime);
    if (i32 status = dsp::setIspKey(chan, ISP_AE_EN_I, 1)) {
        LOG_ERROR("SET ISP_HER_EN_I Err %x", status);
        return -1;
    }
    return kickExposure(chan);
}

i32 VI_ISP_SetFocusParam()
{
    constexpr u32 chan = 1;
    constexpr ISP_PROFILE focusProfile = {6, 0, 0, 100, 100};
    // Going through VI_ISP_PrivateSetPrm keeps both levels in the record, so they last beyond a
    // WDR switch. The profile below is not kept: the next parameter set brings back normalProfile.
    if (VI_ISP_PrivateSetPrm(chan, ISP_SHARPNESS_I, 50) != 0 ||
        VI_ISP_PrivateSetPrm(chan, ISP_BRIGHTNESS_I, 30) != 0) {
        LOG_ERROR("VI_ISP_PrivateSetPrm err");
        return -1;
    }
    if (i32 status = ISP_SetKeyParam(chan, dsp::ispHandle(chan), ISP_PROFILE_I, &focusProfile)) {
        LOG_ERROR("ISP_SetKeyParam failed status %x", status);
        return -1;
    }
    return 0;
}

i32 VI_ISP_SetSmartIr(u32 chan, u32 on)
{
    // Only 1 means on; another number switches off. The first byte of state is inverted, so on
    // gives isOff 0 and level 100, off gives isOff 1 and level 0.
    bool isOn = on == 1;
    ISP_SMART_IR record = {};
    record.isOff = !isOn;
    record.byte1 = 1;
    record.level = isOn ? 100 : 0;
    record.byte7 = isOn;
    record.byte8 = isOn;
    if (i32 status = ISP_SetKeyParam(chan, dsp::ispHandle(chan), ISP_SMART_IR_I, &record)) {
        LOG_ERROR("ISP Init ISP_SHUT_SUB_NODE_EN_I Err %x", status);
        return -1;
    }
    LOG_WARN("chan %d set smirt ir %d", chan, on);
    return 0;
}

i32 VI_ISP_Enable(u32 chan)
{
    return switchIsp(chan, true);
}

i32 VI_ISP_Disable(u32 chan)
{
    return switchIsp(chan, false);
}

i32 VI_ISP_GetGain(u32 chan)
{
    // The value is returned as a signed number, with -1 kept for a failure.
    return valueOf(chan, ISP_AE_GAIN_I);
}

i32 VI_ISP_GetSharp(u32 chan)
{
    return valueOf(chan, ISP_SHARPNESS_I);
}

i32 VI_ISP_GetEifStatus(u32 chan)
{
    u32 fusion = 0;
    if (i32 status = dsp::getIspKey(chan, ISP_HG_STATUS_I, &fusion)) {
        LOG_ERROR("ISP_GetKeyParam: ISP_HG_STATUS_I failed! chan %d status %x", chan, status);
        return -1;
    }
    return fusion;
}

u32 VI_ISP_GetAfType(u32 chan)
{
    // An unknown channel answers 0, which is also what a channel has before the host sets its
    // type.
    return chan < VI_CHN_MAX ? g_stViIspCtrl.chn[chan].afType : 0;
}
