// Creation of both image processors, and the set of picture parameters of the private one.
#include "capture/vi_isp.h"

#include <malloc.h>

#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <string>

#include "capture/sensors/sensor_table.h"
#include "capture/vi_isp_status.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/init_para.h"

// Keeps one record for each camera channel and creates the two image processors from it: the
// private one through the ISP_ library, the SoC's own through vendor_isp calls. VI_ISP_Init must
// come first, as it clears the records and gives them locks and start values. Both creations add
// their channels to chanNum, against which later calls check a channel. The private creation ends
// with a switch to linear mode, and each such switch writes the whole picture set from the record
// under the channel's lock. The status thread, started with the private processor, shares these
// records.
LOG_SOURCE("DSP", "vi_isp");

VI_ISP_CTRL g_stViIspCtrl;

namespace {

constexpr float shortFactor = 0.25F; // of a frame period: the start value in daylight and SHDR
constexpr u32 holdTime = 1000;       // milliseconds

/** What the kind of camera decides. Other kinds than these two start with zeros. */
struct ModeDefaults {
    u32 brightness;
    u32 saturation;
    u32 sharpness;
    u32 faceAeLevel;
    u32 awbMode;
    u32 dayNightMode;
    u32 isGainWatched;
};
// The rows are indexed by the VI_MODE_TYPE ability, so their order must follow the numbers of the
// modes.
constexpr ModeDefaults modeDefaults[] = {
    {50, 50, 50, 60, 1, 0, 1}, // visible
    {10, 0, 0, 50, 3, 1, 0},   // infrared
};

// Fills the record from the mode's row, the sensor table and the abilities of the channel. Nothing
// goes to a processor yet; VI_ISP_SetImgPrm writes these values later.
void setDefaults(u32 chan)
{
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    u32 mode = dsp::viAbility(chan, VI_MODE_TYPE);
    // A mode past the end of the table takes the empty row instead of reading beyond it.
    ModeDefaults defaults = mode < std::size(modeDefaults) ? modeDefaults[mode] : ModeDefaults{};
    chn.sensorId = dsp::viAbility(chan, VI_SENSOR_ID);
    chn.brightness = defaults.brightness;
    // With 25 frames a second this is 0.25 * 1000000 / 25, or 10000 microseconds.
    chn.longestExposure = dsp::exposureTime(shortFactor);
    chn.saturation = defaults.saturation;
    chn.contrast = 50;
    chn.sharpness = defaults.sharpness;
    chn.level46 = 4;
    chn.faceAeLevel = defaults.faceAeLevel;
    // Needs the sensor id that was stored above.
    chn.gainLimit = dsp::findSensor(chn.sensorId).gainLimit;
    chn.awbMode = defaults.awbMode;
    chn.dayNightMode = defaults.dayNightMode;
    chn.exposureFactor = shortFactor;
    chn.isShutNodeSupported = dsp::viAbility(chan, VI_IS_SUPPORT_SHUT_NODE, 1);
    chn.hasShdrTuning = dsp::viAbility(chan, VI_IS_SUPPORT_SHDR, 1);
    chn.isGainWatched = defaults.isGainWatched;
    chn.hasHgTuning = dsp::viAbility(chan, VI_IS_SUPPORT_EIF, 0);
    chn.usesIspDayNight = dsp::viAbility(chan, VI_USE_ISP_DAY_NIGHT, 1);
    chn.isDay = 1;
    chn.dayToNightGain = dsp::viAbility(chan, VI_ISP_DAY2NIGHT_GAIN, 32);
    chn.nightToDayGain = dsp::viAbility(chan, VI_ISP_NIGHT2DAY_GAIN, 10);
    chn.holdTime = holdTime;
}

// --- Tuning files ------------------------------------------------------------------------------

/** The command that puts an installed tuning file where the library reads it. */
std::string linkCommand(u32 chan, VI_ABILITY localId, VI_ABILITY readId)
{
    char local[VI_PATH_SIZE] = {};
    char read[VI_PATH_SIZE] = {};
    u32 length;
    VI_COMMON_GetAbility(chan, localId, local, &length);
    VI_COMMON_GetAbility(chan, readId, read, &length);
    return std::string("ln -s ") + local + " " + read;
}

// Has to run before the library is initialised, so that the files are in place by then. The linear
// file is linked for each channel, the two others only where the ability is exactly 1.
void VI_ISP_LinkThirdCfg(u32 chan)
{
    const VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    [[maybe_unused]] int ignored; // a link that is there already is as good
    std::string command = linkCommand(chan, VI_ISP_LINEAR_LOCAL_DIR, VI_ISP_LINEAR_READ_DIR);
    LOG_INFO("isp link linear cfg cmd\n%s", command.c_str());
    ignored = system(command.c_str());
    if (chn.hasShdrTuning == 1) {
        command = linkCommand(chan, VI_ISP_SHDR_LOCAL_DIR, VI_ISP_SHDR_READ_DIR);
        LOG_INFO("isp link shdr cfg cmd\n%s", command.c_str());
        ignored = system(command.c_str());
    }
    if (chn.hasHgTuning == 1) {
        command = linkCommand(chan, VI_ISP_HG_LOCAL_DIR, VI_ISP_HG_READ_DIR);
        LOG_INFO("isp chan: %d link HG cfg cmd\n%s", chan, command.c_str());
        ignored = system(command.c_str());
    }
}

// --- The set of picture parameters -------------------------------------------------------------

struct KeyValue {
    u32 key;
    u32 value;
};

/** Writes keys in their order up to the first refusal, whose status it answers. */
i32 setIspKeys(u32 chan, std::initializer_list<KeyValue> keys)
{
    // Keys written before the refusal keep their new values; nothing is rolled back. An empty list
    // answers 0.
    for (const KeyValue &key : keys)
        if (i32 status = dsp::setIspKey(chan, key.key, key.value))
            return status;
    return 0;
}

// Brings the library to the white balance mode of the record. Mode 0 leaves it as it is, and an
// unknown mode is logged but also answers 0, so the rest of the picture set still follows.
i32 VI_ISP_SetAwbMode(u32 chan)
{
    constexpr ISP_AWB_GAINS manualGains = {512, 512, 512};
    u32 mode = g_stViIspCtrl.chn[chan].awbMode;
    i32 status = 0;
    switch (mode) {
    case 0:
        break;
    case 1:
    case 2:
        status = setIspKeys(chan, {{ISP_AWB_EN_I, 1}, {ISP_AWB_MODE_I, mode}});
        break;
    case 3:
        // Automatic balance is switched off before the fixed gains are written, or it could go on
        // changing them. The gains are a structure, so they cannot go through setIspKeys, which
        // writes single words.
        status = setIspKeys(chan, {{ISP_AWB_EN_I, 0}, {ISP_AWB_MODE_I, mode}});
        if (status == 0)
            status = ISP_SetKeyParam(chan, dsp::ispHandle(chan), ISP_AWB_GAINS_I, &manualGains);
        break;
    default:
        LOG_ERROR("you must set awb mode(0 1 2 3) ");
    }
    if (status != 0) {
        LOG_ERROR("ISP_Create failed status %x", status);
        return -1;
    }
    return 0;
}

/** Gives every channel whose exposure is managed here its start value. */
i32 VI_ISP_SetShutNode()
{
    // Goes over all created channels, though VI_ISP_SetImgPrm calls it for the sake of one: a WDR
    // switch on channel 0 also resets the exposure limit of channel 1.
    for (u32 chan = 0; chan < g_stViIspCtrl.chanNum; chan++) {
        VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
        // Such a channel keeps the limit that the parameter set has just written from its record.
        if (!chn.isShutNodeSupported) {
            LOG_WARN("chan %d do not support shut node mode", chan);
            continue;
        }
        // The limit is a quarter of the frame period, or the whole period while the sub-node is
        // on: 10000 or 40000 microseconds at 25 frames a second.
        float factor = shortFactor;
        if (chn.isSubNodeOn) {
            factor = 1.0F;
            i32 status = setIspKeys(chan, {{ISP_SHUT_SUB_NODE_EN_I, 1}, {ISP_SHUT_SUB_NODE_I, 50}});
            if (status != 0) {
                LOG_ERROR("ISP Init ISP_SHUT_SUB_NODE_EN_I Err %x", status);
                return -1;
            }
        }
        u32 exposure = dsp::exposureTime(factor);
        // Replaces the limit that VI_ISP_SetImgPrm wrote shortly before from the record.
        if (i32 status = dsp::setIspKey(chan, ISP_AE_SHUT_SLOWEST_I, exposure)) {
            LOG_ERROR("ISP Set Key Prm Failed, %x !!!", status);
            return -1;
        }
        // The record changes only after the library has taken the limit, so that a refusal here
        // leaves the two values of the record as they were.
        chn.exposureFactor = factor;
        chn.longestExposure = exposure;
        // Starts the hold time anew, as a limit has just been set.
        chn.lastSwitch = SAL_getTimeOfJiffies();
    }
    return 0;
}

i32 VI_ISP_InitFaceAe(u32 chan)
{
    // Face exposure is off while its level and the two other keys change, and comes on with the
    // last entry. A refusal in between therefore leaves it off.
    const std::initializer_list<KeyValue> keys = {
        {ISP_FACE_AE_EN_I, 0},  {ISP_FACE_AE_LEVEL_I, g_stViIspCtrl.chn[chan].faceAeLevel},
        {ISP_FACE_AE_245_I, 1}, {ISP_FACE_AE_246_I, 50},
        {ISP_FACE_AE_EN_I, 1},
    };
    if (i32 status = setIspKeys(chan, keys)) {
        LOG_ERROR("ISP Init Face Ae Err %x", status);
        return -1;
    }
    return 0;
}

/** Writes the whole set in its fixed order; the first refusal ends it. */
void VI_ISP_SetImgPrm(u32 chan)
{
    const VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    LOG_INFO("isp %d handle %p", chan, chn.handle);
    // The method answers nothing, so a failure in this or a later step shows only in the log, and
    // the keys after it stay unwritten.
    if (i32 status = VI_ISP_SetAwbMode(chan)) {
        LOG_ERROR("VI_ISP_SetAwbMode failed status %x", status);
        return;
    }
    // The values come from the record, which also takes what the host sets through
    // VI_ISP_PrivateSetPrm. That is how the host's contrast or brightness outlives a WDR switch.
    // The plain numbers are the same for each channel.
    const std::initializer_list<KeyValue> levels = {
        {ISP_LEVEL_35_I, 2},
        {ISP_CONTRAST_I, chn.contrast},
        {ISP_SATURATION_I, chn.saturation},
        {ISP_SHARPNESS_I, chn.sharpness},
        {ISP_LEVEL_146_I, 1},
        {ISP_LEVEL_148_I, 50},
        {ISP_LEVEL_149_I, 50},
        {ISP_BRIGHTNESS_I, chn.brightness},
        {ISP_AE_SHUT_SLOWEST_I, chn.longestExposure},
        {ISP_AE_SHUT_FASTEST_I, 10},
        {ISP_AE_GAIN_MAX_LEVEL_I, chn.gainLimit},
    };
    i32 status = setIspKeys(chan, levels);
    if (status == 0)
        status = ISP_SetKeyParam(chan, chn.handle, ISP_PROFILE_I, &dsp::normalProfile);
    if (status != 0) {
        LOG_ERROR("ISP_Create failed status %x", status);
        return;
    }
    // The record holds this level already in the library's own count, so it is written without
    // conversion.
    status = dsp::setIspKey(chan, ISP_LEVEL_46_I, chn.level46);
    if (status != 0) {
        LOG_ERROR("ISP_SetKeyParam failed status %x", status);
        return;
    }
    // Must follow the list above, whose ISP_AE_SHUT_SLOWEST_I would otherwise overwrite the limit
    // chosen here.
    if (VI_ISP_SetShutNode() != 0) {
        LOG_ERROR("VI_ISP_SetShutNode err");
        return;
    }
    if (VI_ISP_InitFaceAe(chan) != 0) {
        LOG_ERROR("VI_ISP_InitFaceAe err");
        return;
    }
    // The end key is the last of the set; it goes out only if the steps before it succeeded.
    status = setIspKeys(chan, {{ISP_DAY_NIGHT_MODE_I, chn.dayNightMode}, {ISP_SET_END_I, 0}});
    if (status != 0) {
        LOG_ERROR("ISP_Create failed status %x", status);
        return;
    }
    LOG_INFO("Isp chan %d set ok !", chan);
    SAL_msleep(10);
}

/** Exposure and white balance of the SoC's own processor; it takes them or not. */
void setPlatformExposure(const VI_CHN_ATTR &attr, u32 mode)
{
    SOC_ISP_CFG_FILE noFile = {};
    vendor_isp_set_ae(SOC_AE_CFG_FILE, &noFile);
    vendor_isp_set_awb(SOC_AWB_CFG_FILE, &noFile);
    if (mode == VI_MODE_INFRARED) {
        SOC_ISP_VALUE awbMode = {attr.chan, 10};
        vendor_isp_set_awb(SOC_AWB_MODE, &awbMode);
    }
    SOC_ISP_VALUE aeMode = {attr.chan, 0};
    vendor_isp_set_ae(SOC_AE_MODE, &aeMode);
    // The value is 1 at exactly 30 frames a second and 0 at any other rate, so 25 and 60 both give
    // 0.
    SOC_ISP_VALUE frequency = {attr.chan, attr.fps == 30};
    vendor_isp_set_ae(SOC_AE_FREQUENCY, &frequency);
    SOC_ISP_EXPOSURE exposure = {attr.chan, 10000, 0};
    vendor_isp_set_ae(SOC_AE_LONGEST_EXPOSURE, &exposure);
}

/** Once; without it the exposure would stay as it is. */
i32 startStatusThread()
{
    // A handle other than zero means that the thread has been started. This lets
    // VI_ISP_PrivateCreate call here again without getting a second one.
    pthread_t &thread = g_stViIspCtrl.statusThread;
    if (!thread &&
        SAL_thrCreate(&thread, VI_ISP_StatusUpdateThr, dsp::middlePriority(), 0, nullptr) != 0)
        return -1;
    return 0;
}

} // namespace

// --- Creation ----------------------------------------------------------------------------------

i32 VI_ISP_Init()
{
    // Also wipes the lock pointers, the created flags and the thread handle. It must therefore not
    // run again while the status thread or another caller uses the records.
    g_stViIspCtrl = {};
    for (u32 chan = 0; chan < VI_COMMON_GetChanMaxNum(); chan++) {
        // Only channels below the board's maximum get a lock and start values; the others stay
        // zero.
        if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &g_stViIspCtrl.chn[chan].lock) != 0)
            return -1;
        setDefaults(chan);
    }
    if (vendor_isp_init() != 0) {
        LOG_ERROR("vendor isp init failed");
        return -1;
    }
    return 0;
}

// Creates the library's single instance for the listed channels, in a fixed order: records and
// links, size query, buffer, LVDS attributes, instance, handles, and at last the picture set of
// each channel.
i32 VI_ISP_PrivateCreate(const VI_ISP_LIST *list)
{
    if (!list) {
        LOG_ERROR("Isp Create Attr is NULL !!!");
        return -1;
    }
    // A repeated call creates nothing, but it tries again to start the status thread if that is
    // not running yet.
    if (g_stViIspCtrl.isPrivateCreated) {
        LOG_WARN("isp is Created");
        return startStatusThread();
    }
    // An empty list is no error. It leaves the created flag unset, so a later call with channels
    // still creates the instance.
    if (list->count == 0)
        return 0;

    // The record is found by the channel number, while the library is told the place in the list.
    for (u32 position = 0; position < list->count; position++) {
        const VI_CHN_ATTR &attr = list->chn[position];
        VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[attr.chan];
        chn.attr = attr;
        chn.create.sensorId = chn.sensorId;
        chn.create.position = position;
        chn.create.width = attr.width;
        chn.create.height = attr.height;
        chn.create.afType = chn.afType;
        chn.create.channelCount = list->count;
        LOG_INFO("Isp chan %d sensor_id %#x af_type %d", position, chn.sensorId, chn.afType);
        VI_ISP_LinkThirdCfg(attr.chan);
    }

    LOG_INFO("isp init begin");
    ISP_VERSION version = {};
    ISP_GetVersion(&version);
    LOG_WARN("\n ** The following is the ISP version information :"
             "\n ** Main Version     : %d"
             "\n ** Sub Version      : %d"
             "\n ** Revision Version : %d"
             "\n ** MK Data          : %s"
             "\n ** Svn Version      : %d"
             "\n *************************************************",
             version.main, version.sub, version.revision, version.date, version.build);
    SAL_msleep(100);

    // One instance serves all channels; it is asked for with the first one's attributes.
    ISP_CREATE_ATTR &first = g_stViIspCtrl.chn[list->chn[0].chan].create;
    ISP_CREATE_PARAM create = {&first, 0};
    if (i32 status = ISP_PreInit(0, first.sensorId)) {
        LOG_ERROR("ISP_PreInit failed");
        return status;
    }
    // The size is asked for before the buffer is allocated; bufferSize in the first channel's
    // attributes is what the next steps use.
    if (i32 status = ISP_GetMemSize(&create)) {
        LOG_ERROR("ISP_GetMemSize failed");
        return status;
    }
    // A buffer from an earlier attempt that failed further down is still in the record and is used
    // again, not allocated twice.
    if (!first.buffer) {
        LOG_INFO("isp bufsize %d", first.bufferSize);
        first.buffer = VI_ISP_MemAlloc(first.bufferSize);
        if (!first.buffer) {
            LOG_ERROR("ISP_Alloc_Buffer failed");
            return -1;
        }
    }
    // Needed for both cases: memalign leaves the memory unset, and a reused buffer holds old
    // contents.
    memset(first.buffer, 0, first.bufferSize);
    for (u32 position = 0; position < list->count; position++) {
        const VI_CHN_ATTR &attr = list->chn[position];
        ISP_LVDS_ATTR &lvds = g_stViIspCtrl.chn[attr.chan].lvds;
        // The frame rate is passed multiplied by 256: 25 becomes 6400.
        lvds = {position, attr.width, attr.height, attr.wdrMode, attr.fps * 256};
        u8 scratch[ISP_LVDS_SCRATCH_SIZE];
        if (i32 status = ISP_GetLVDSAttr(position, &lvds, scratch)) {
            LOG_ERROR("ISP_GetLVDSAttr failed status %x", status);
            return -1;
        }
    }
    void *handle = nullptr;
    if (i32 status = ISP_Create(&create, &handle)) {
        LOG_ERROR("ISP_Create failed status %x", status);
        return -1;
    }
    // Comes before the switch to linear mode below, because VI_ISP_SetWDRMod refuses a channel
    // that is not below chanNum.
    g_stViIspCtrl.chanNum += list->count;
    LOG_INFO("Isp init ok !");

    // The private channels are always the first ones: a place in the list is a channel.
    for (u32 chan = 0; chan < list->count; chan++)
        g_stViIspCtrl.chn[chan].handle = handle;
    // A loop of its own, after all handles are set: the switch of the first channel already writes
    // exposure keys to the others through VI_ISP_SetShutNode. Each channel starts in linear mode,
    // whatever its attributes ask for.
    for (u32 chan = 0; chan < list->count; chan++)
        VI_ISP_SetWDRMod(chan, VI_WDR_LINEAR);
    // Set only at the end, so that a call that failed above can be repeated.
    g_stViIspCtrl.isPrivateCreated = 1;
    return startStatusThread();
}

// Gives the SoC's own processor a tuning file and start values for each listed channel. The list
// must not be NULL, and an empty one is a success that creates nothing.
i32 VI_ISP_PlatformCreate(const VI_ISP_LIST *list)
{
    if (list->count == 0)
        return 0;
    if (g_stViIspCtrl.isPlatformCreated) {
        LOG_WARN("isp is Created");
        return 0;
    }
    for (u32 position = 0; position < list->count; position++) {
        const VI_CHN_ATTR &attr = list->chn[position];
        u32 chan = attr.chan;
        g_stViIspCtrl.chn[chan].attr = attr;
        SOC_ISP_CFG_FILE file = {chan, {}};
        u32 length;
        // Here the installed file is named to the driver directly; no link is made as for the
        // private library.
        VI_COMMON_GetAbility(chan, VI_ISP_LINEAR_LOCAL_DIR, file.path, &length);
        LOG_WARN("isp cfg path %s", file.path);
        vendor_isp_set_iq(SOC_IQ_CFG_FILE, &file);

        u32 mode = dsp::viAbility(chan, VI_MODE_TYPE);
        if (mode == VI_MODE_VISIBLE || mode == VI_MODE_INFRARED)
            setPlatformExposure(attr, mode);
        SOC_ISP_VALUE iqMode = {chan, 0};
        // The one setting whose refusal ends the creation. The created flag and chanNum are then
        // unchanged, so the call can be made again.
        if (mode == VI_MODE_FIVE_MEGAPIXEL && vendor_isp_set_iq(SOC_IQ_MODE, &iqMode) != 0) {
            LOG_ERROR("vendor_isp_set_iq failed");
            return -1;
        }
    }
    g_stViIspCtrl.isPlatformCreated = 1;
    g_stViIspCtrl.chanNum += list->count;
    return 0;
}

// Tells the library the new mode, sets the exposure state that goes with it and writes the whole
// picture set again.
i32 VI_ISP_SetWDRMod(u32 chan, u32 wdrMode)
{
    if (!dsp::isIspCreated(chan))
        return -1;
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    // Held to the end, through the whole picture set and its pause. VI_ISP_SetImgPrm and what it
    // calls must not take this lock themselves.
    dsp::MutexGuard guard(chn.lock);
    chn.lvds.wdrMode = wdrMode;
    if (i32 status = dsp::setIspKey(chan, ISP_WDR_MODE_I, wdrMode)) {
        LOG_ERROR("ISP_Create failed status %x", status);
        return -1;
    }
    // These fields must be set before VI_ISP_SetImgPrm, which picks the exposure limit by
    // isSubNodeOn. SHDR clears it and gets a quarter of the frame period; linear mode gets the
    // whole period where the channel supports the sub-node.
    if (wdrMode == VI_WDR_SHDR) {
        chn.isSubNodeOn = 0;
        chn.isExposureSwitched = 1;
        chn.lastSwitch = SAL_getTimeOfJiffies();
    } else {
        chn.isSubNodeOn = chn.isShutNodeSupported;
        chn.isExposureSwitched = 0;
    }
    VI_ISP_SetImgPrm(chan);
    return 0;
}

i32 VI_ISP_GetIspChanInfo(VI_ISP_CHN_INFO *info, u32 chan)
{
    // Checked against the size of the table, not chanNum: a channel without a processor answers
    // with its stored settings. The copy carries the handle, lock and buffer pointers too, and
    // these still belong to the record.
    if (!info || chan >= VI_CHN_MAX) {
        LOG_ERROR("VI_ISP_GetIspChanInfo err ");
        return -1;
    }
    *info = g_stViIspCtrl.chn[chan];
    return 0;
}

void *VI_ISP_MemAlloc(u32 size)
{
    // The contents are unset, so the caller has to clear the block if it needs zeros.
    void *block = memalign(32, size);
    if (!block)
        LOG_ERROR("memalign error.");
    return block;
}

namespace dsp {

bool isIspCreated(u32 chan)
{
    // Channel numbers run on over both processors: two private channels and one of the platform
    // make chanNum 3, and channels 0 to 2 pass.
    u32 count = g_stViIspCtrl.chanNum;
    if (chan < count)
        return true;
    LOG_ERROR("not enough chan %d chanNum %d !!!", chan, count);
    return false;
}

u32 exposureTime(float factor)
{
    // The fraction of a microsecond is cut off: a factor of 0.25 at 30 frames a second gives 8333.
    // The frame rate must not be 0.
    return u32(factor * 1000 * 1000 / float(cameraFrameRate()));
}

} // namespace dsp
