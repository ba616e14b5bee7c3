// Films on the SoC's decoder unit and the processing unit behind it.
#include "playback/vdec_hal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <span>

#include "dsp/codec.h"
#include "pack/start_code.h"
#include "pack/video_codec.h"
#include "picture/jpeg_segments.h"
#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "playback/vdec_drv.h"
#include "soc/processing.h"
#include "soc/video_decoder.h"
#include "system/hardware_record.h"
#include "system/resource.h"
#include "system/task_id.h"

LOG_SOURCE("DSP", "vdec_hal");

namespace {

// Height is coded in blocks of 16 rows, so 1080 rows take 68 blocks, or 1088. The limit is on the
// product, and an upright picture of 1088x1920 passes as well.
constexpr u32 maxPixels = 1920 * 1088;
// A coded frame may be as large as the largest picture in NV12, 3133440 bytes. Vdec_halProc
// refuses longer ones before they are copied.
constexpr u32 streamBufSize = maxPixels * 3 / 2;
constexpr u32 maxSets = 512; // the unit takes no longer parameter sets

constexpr u32 commonPool = 1;
constexpr i32 waitMs = 100;
constexpr u32 pauseMs = 10;
constexpr u32 blockTries = 4;
constexpr i32 timedOut = -15;
constexpr i32 badBlock = -54;

// Of the processing device.
constexpr u32 pipeScaling = 64;
constexpr u32 noIsp = 0xFFFF;

/** Coded frames on their way into the unit. */
struct VDEC_BS_BUF {
    HAL_BLK_MEM_INFO memory;
    u32 used; // bytes of its last frame
};

struct DecoderKind {
    // Two numbers can stand for the same kind. MJPEG has its only one twice, since an entry left
    // out would be 0 and match that type.
    u32 decTypes[2];
    u32 ability; // VDEC_KIND
    SocCodec codec;
};

constexpr DecoderKind kinds[] = {
    {{VIDEO_ENC_TYPE_H264, 1}, VDEC_KIND_PLAT_H264, SOC_CODEC_H264},
    {{VIDEO_ENC_TYPE_H265, 6}, VDEC_KIND_PLAT_H265, SOC_CODEC_H265},
    {{VIDEO_ENC_TYPE_MJPEG, VIDEO_ENC_TYPE_MJPEG}, VDEC_KIND_PLAT_MJPEG, SOC_CODEC_JPEG},
};

const DecoderKind *findKind(u32 decType)
{
    auto kind = std::ranges::find_if(
        kinds, [=](const DecoderKind &row) { return std::ranges::count(row.decTypes, decType); });
    return kind == std::end(kinds) ? nullptr : kind;
}

/** How frames of a film begin that bring parameter sets. */
struct SetsForm {
    SocCodec codec;
    const dsp::NalFormat &nal;
    // 0x9F clears the two bits of importance: both 0x67 and 0x27 become 0x07, a sequence parameter
    // set. H.265 has no such bits in this byte, so there the whole byte counts.
    u8 mask; // H.264 has how important a unit is beside its type
    // Masked header bytes of units.
    u8 first;
    u8 note; // supplemental information, which can differ from frame to frame
};

constexpr SetsForm setsForms[] = {
    {SOC_CODEC_H264, dsp::h264Codec.nal, 0x9F, 0x07, 0x06},
    {SOC_CODEC_H265, dsp::h265Codec.nal, 0xFF, 0x40, 0x4E},
};

constexpr u32 startCodeLength = 4; // with which every frame begins
// The start code and the first header byte. Data must be longer than this, so that the byte behind
// the header can be read as well.
constexpr size_t unitHead = startCodeLength + 1;

/** What the unit has to know of a coded frame. */
struct CodedFrame {
    // A view of the caller's memory. Taking the sets off only moves its beginning, nothing is
    // copied.
    std::span<const u8> data; // without parameter sets, which go their own way
    bool isKey = false;
    // An ordinary frame keeps the JPEG default here whatever it is, so code that handles such
    // frames must use the channel's codec instead.
    u32 codec = SOC_CODEC_JPEG; // of a frame that is key or brings sets
    u32 setsLen = 0;
    std::array<u8, maxSets> sets;
};

} // namespace

struct VDEC_HAL_CTRL {
    u32 created;
    u32 chan;
    u32 width; // largest
    u32 height;
    u32 codec; // that the unit is set to

    // Ids never come back: each is asked for once, 0 before.
    u32 inPort;
    u32 outPort;
    u32 path;
    u32 procIndex;
    u32 procDevice;
    u32 procIn;
    u32 procOut;
    u32 procCtrlPath;
    u32 procPath;

    u32 frameIdx; // the next record to lend
    SOC_VIDEO_FRAME frames[VDEC_HAL_FRAME_CNT];

    u32 bufIdx; // where the next frame goes
    VDEC_BS_BUF bufs[2];

    // 0 lets everything through. Any other value holds back frames that are not key frames.
    u32 needsKey; // from a start to the first key frame; counts what is passed over
    std::array<u8, maxSets> sets;
    u32 setsLen;
    // Atomic because a stop clears it while the decoder's own thread may be asking for pictures.
    std::atomic<u32> running;
};

namespace {

VDEC_HAL_CTRL channels[VDEC_HAL_MAX_CHN];

/** Logs a unit's refusal; the text has room for the channel and the result. */
bool isDone(i32 result, const char *failure, u32 chan)
{
    if (result == 0)
        return true;
    LOG_ERROR(failure, chan, result);
    return false;
}

// --- Creation ------------------------------------------------------------------------------------

i32 takePorts(VDEC_HAL_CTRL &hal)
{
    // The ports outlive a deleted channel, and a channel that is created again uses the same ones.
    if (!hal.inPort) {
        RESOURCE_PRM ports = {};
        if (i32 result = resourceGet(RESOURCE_DECODER_PATH, &ports)) {
            LOG_ERROR("VDEC_IN_OUT chan %d ret %d", hal.chan, result);
            return -1;
        }
        hal.inPort = ports.val1;
        hal.outPort = ports.val2;
    }
    if (dsp::takeProcessingDevice(
            {hal.procIndex, hal.procDevice, hal.procIn, std::span(&hal.procOut, 1)}) != 0)
        return -1;
    LOG_INFO("procIdx %d procDev %x procGrp %x procChn %x ", hal.procIndex, hal.procDevice,
             hal.procIn, hal.procOut);
    return 0;
}

bool openProcessing(u32 in, u32 out, u32 &path)
{
    i32 result = dsp::openProcessingPath(in, out, path);
    if (result != 0)
        LOG_ERROR("hd_videoproc_open error ret %d !", result);
    return result == 0;
}

i32 Vdec_halSetVideoProcCfg(VDEC_HAL_CTRL &hal)
{
    // The device is configured through its control path first. Only then is the path opened
    // through which the pictures come.
    if (!openProcessing(0, hal.procDevice, hal.procCtrlPath))
        return -1;
    const SOC_PROCESSING_CONFIG config = {.pipe = pipeScaling,
                                          .ispIndex = noIsp,
                                          .ctrl = {},
                                          .input = {.width = hal.width,
                                                    .height = hal.height,
                                                    .pixelFormat = SOC_FORMAT_NV12,
                                                    .ratio = SOC_EVERY_PICTURE}};
    const SOC_PROCESSING_CTRL ctrl = {};
    if (hd_videoproc_set(hal.procCtrlPath, HD_VIDEOPROC_PARAM_DEV_CONFIG, &config) != 0 ||
        hd_videoproc_set(hal.procCtrlPath, HD_VIDEOPROC_PARAM_CTRL, &ctrl) != 0) {
        LOG_ERROR("hd_videoproc_set HD_VIDEOPROC_PARAM_DEV_CONFIG error !");
        return -1;
    }
    return openProcessing(hal.procIn, hal.procOut, hal.procPath) ? 0 : -1;
}

i32 setCodec(VDEC_HAL_CTRL &hal, u32 codec)
{
    if (!isDone(hd_videodec_set(hal.path, HD_VIDEODEC_PARAM_IN, &codec),
                "chan %d HD_VIDEODEC_PARAM_IN failed ret %d ", hal.chan))
        return -1;
    // Noted only when the unit has accepted it, since hasSameSets and restart compare frames with
    // what the unit is really set to.
    hal.codec = codec;
    return 0;
}

// Sets up the way of the pictures from front to back: the decoder's limits and codec, the
// processing unit, then the binding that leads the decoder's output into it.
i32 configure(VDEC_HAL_CTRL &hal, u32 codec)
{
    const SOC_DECODER_CONFIG config = {codec, hal.width, hal.height, {}};
    if (!isDone(hd_videodec_set(hal.path, HD_VIDEODEC_PARAM_PATH_CONFIG, &config),
                "chan %d HD_VIDEODEC_PARAM_PATH_CONFIG failed ret %d ", hal.chan) ||
        setCodec(hal, codec) != 0)
        return -1;
    if (!isDone(Vdec_halSetVideoProcCfg(hal), "chan %d Vdec_halSetVideoProcCfg failed ret %d ",
                hal.chan) ||
        !isDone(hd_videodec_bind(hal.outPort, hal.procIn),
                "chan %d hd_videodec_bind failed ret %d ", hal.chan))
        return -1;
    return 0;
}

void Vdec_halFreeBuf(VDEC_BS_BUF &buf)
{
    // A buffer that was never allocated is passed over, so this can run after a creation that got
    // only halfway. If freeing fails, the record stays and the memory is not forgotten.
    if (buf.memory.virAddr && HAL_blkMemFree(&buf.memory) == 0)
        buf = {};
}

i32 Vdec_halAllocBuf(VDEC_BS_BUF &buf)
{
    LOG_INFO("Vdec_halAllocBuf blkSize 0x%x !!!", streamBufSize);
    const HAL_BLK_MEM_PRM prm = {.poolType = HAL_POOL_COMMON,
                                 .ddrId = HAL_DDR_FIRST,
                                 .blkSize = streamBufSize,
                                 .mapSize = streamBufSize,
                                 .modId = SYSTEM_MOD_ID_VDEC,
                                 .reserved = {}};
    buf = {};
    return HAL_blkMemAlloc("vdec", &prm, &buf.memory);
}

// --- Coded frames --------------------------------------------------------------------------------

bool hasRoom(const SAL_FRAME_BUF &picture)
{
    // Multiplied in 64 bits, because 65536x65536 would be 0 in 32 bits and pass.
    return u64(picture.width) * picture.height <= maxPixels;
}

/** The unit begins with an H.264 picture only when its first slice says that all are alike. */
bool canBeginWith(const u8 *keySlice)
{
    // In bits this is 1 0001000: the slice begins at the first block of the picture, and its type
    // is 7, which promises that all slices of the picture are intra.
    constexpr u8 wholePicture = 0x88;
    return keySlice[1] == wholePicture;
}

/** Takes the parameter sets off a frame. Encoders send them with other frames, too. */
i32 splitSets(CodedFrame &frame, const SetsForm &form)
{
    std::span<const u8> rest = frame.data;
    // Goes from unit to unit, gathering parameter sets, until the first slice. The frame's data
    // then begins with the start code of that slice; data without a slice is refused.
    while (rest.size() > unitHead) {
        const u8 *unit = rest.data() + dsp::startCodeLength(rest);
        const u32 type = form.nal.type(*unit);
        if (form.nal.isSlice(type)) {
            frame.isKey = form.nal.isKeySlice(type);
            if (frame.isKey && form.codec == SOC_CODEC_H264 && !canBeginWith(unit)) {
                LOG_ERROR("I Frame Slice Type is error !!!");
                return -1;
            }
            frame.data = rest;
            return 0;
        }
        // The search begins behind this unit's own start code, which it would otherwise find
        // again.
        const u8 *next = dsp::findStartCode(rest.subspan(unitHead));
        size_t length = next - rest.data();
        // The search finds the last three bytes of a longer start code. If a unit of 20 bytes is
        // followed by 00 00 00 01, the next begins at 21; going back to 20 leaves the zero to its
        // start code.
        if (length < rest.size() && next[-1] == 0)
            length--; // a start code of four bytes
        // Supplemental information is left out of the sets. With it, hasSameSets would see a
        // change at nearly every key frame, and each change restarts the unit.
        if ((*unit & form.mask) != form.note) {
            // Checked before the copy, which would otherwise run past the array: 500 bytes and
            // another 20 are refused.
            if (frame.setsLen + length > maxSets) {
                LOG_ERROR("count is error, count %d (> %d)", i32(frame.setsLen + length), maxSets);
                return -1;
            }
            std::copy_n(rest.begin(), length, frame.sets.begin() + frame.setsLen);
            frame.setsLen += length;
        }
        rest = rest.subspan(length);
    }
    LOG_ERROR("bufLen error, count %d bufLen %d ", i32(frame.data.size() - rest.size()),
              i32(frame.data.size()));
    return -1;
}

/** Finds out what kind of frame the data is. */
i32 classify(CodedFrame &frame)
{
    const std::span<const u8> data = frame.data;
    // Each JPEG picture stands alone, so it counts as a key frame. It has no sets, and setsLen
    // stays 0.
    if (data.size() > unitHead && dsp::isJpeg(data)) {
        frame.isKey = true;
        return 0;
    }
    if (data.size() <= unitHead || dsp::startCodeLength(data) != startCodeLength) {
        u8 first[unitHead] = {};
        // The line shows five bytes; where the data is shorter, the rest are zeros.
        std::copy_n(data.begin(), std::min(data.size(), unitHead), first);
        LOG_WARN("Bits Stream is ERROR, [%x %x %x %x %x]", first[0], first[1], first[2], first[3],
                 first[4]);
        return -1;
    }
    auto form = std::ranges::find_if(setsForms, [&](const SetsForm &row) {
        return (data[startCodeLength] & row.mask) == row.first;
    });
    // Only frames that begin with a parameter set are taken apart. All others go to the unit whole
    // and count as ordinary ones, so a key frame must have its sets in front.
    if (form == std::end(setsForms))
        return 0;
    frame.codec = form->codec;
    return splitSets(frame, *form);
}

bool hasSameSets(const VDEC_HAL_CTRL &hal, const CodedFrame &frame)
{
    // Lengths are compared first, so std::equal reads only bytes that both sides have filled. Two
    // JPEG frames are alike with no bytes at all.
    return hal.codec == frame.codec && hal.setsLen == frame.setsLen &&
           std::equal(frame.sets.begin(), frame.sets.begin() + frame.setsLen, hal.sets.begin());
}

/** The unit takes codec and parameter sets only while it stands. */
i32 restart(VDEC_HAL_CTRL &hal, const CodedFrame &frame)
{
    hal.needsKey = 1; // until all of this has worked
    // Stop, settings and start have to come in this order. If one fails, needsKey stays set:
    // ordinary frames are passed over, and the next key frame tries all of it again.
    if (!isDone(hd_videodec_stop(hal.path), "chan %d hd_videodec_stop failed ret %d", hal.chan))
        return -1;
    if (hal.codec != frame.codec) {
        LOG_WARN("Video Set Code Type %d (0: JPEG 1: h264 2: h265)!!!", frame.codec);
        if (setCodec(hal, frame.codec) != 0)
            return -1;
    }
    std::copy_n(frame.sets.begin(), frame.setsLen, hal.sets.begin());
    hal.setsLen = frame.setsLen;
    if (hal.setsLen) {
        // Points to the channel's copy, which outlives the frame; the frame's own sets are gone
        // when Vdec_halProc returns.
        const SOC_PARAMETER_SETS sets = {hal.sets.data(), hal.setsLen};
        if (i32 result = hd_videodec_set(hal.path, HD_VIDEODEC_PARAM_IN_DESC, &sets)) {
            LOG_ERROR("set dec fail=%d", result);
            return -1;
        }
    }
    if (!isDone(hd_videodec_start(hal.path), "chan %d hd_videodec_start failed ret %d ", hal.chan))
        return -1;
    hal.needsKey = 0;
    return 0;
}

/** Copies a frame into the buffer whose turn it is; nothing of the frame before stays behind it. */
SOC_BITSTREAM writeStream(VDEC_HAL_CTRL &hal, std::span<const u8> data, u64 timeUs)
{
    VDEC_BS_BUF &buf = hal.bufs[hal.bufIdx];
    // The two buffers take turns, so the frame sent just before is not overwritten by this one.
    hal.bufIdx ^= 1;
    std::ranges::copy(data, buf.memory.virAddr);
    // If this buffer last held 5000 bytes and now gets 3000, the 2000 behind them are cleared.
    if (data.size() < buf.used)
        memset(buf.memory.virAddr + data.size(), 0, buf.used - data.size());
    buf.used = data.size();

    SOC_BITSTREAM stream = {};
    stream.signature = SOC_STREAM_SIGNATURE;
    // The codec is the channel's, because an ordinary frame does not know its own.
    stream.codec = hal.codec;
    stream.timeUs = timeUs;
    stream.ddrId = dsp::largeDdr();
    stream.phyAddr = buf.memory.phyAddr;
    stream.size = data.size();
    stream.block = buf.memory.blk;
    return stream;
}

/** A frame for the unit to decode into. Others may hold the blocks for a moment. */
i32 Vdec_halAllocFrameBuf(const VDEC_HAL_CTRL &hal, SOC_VIDEO_FRAME &frame)
{
    constexpr u32 tail = 512;
    // Both sides are rounded up to multiples of 64 for the largest picture, not for this one: a
    // channel of 1920x1920 takes 5530112 bytes for each frame.
    u32 size = dsp::alignUp(hal.width, 64) * dsp::alignUp(hal.height, 64) * 3 / 2 + tail;
    u32 block = SOC_NO_BLOCK;
    for (u32 tries = 0; block == SOC_NO_BLOCK && tries < blockTries; tries++) {
        // Pauses before the second, third and fourth try, so a lack of blocks costs at most about
        // 30 ms before the frame is given up.
        if (tries)
            SAL_msleep(pauseMs);
        block = hd_common_mem_get_block(commonPool, size, dsp::largeDdr());
    }
    if (block == SOC_NO_BLOCK) {
        LOG_ERROR("Vdec_halAllocFrameBuf error(%d) !!\r", -1);
        return -1;
    }
    frame = {};
    frame.signature = SOC_FRAME_SIGNATURE;
    frame.ddrId = dsp::largeDdr() ? HAL_DDR_SECOND : HAL_DDR_FIRST;
    frame.pixelFormat = SOC_FORMAT_NV12;
    frame.width = hal.width;
    frame.height = hal.height;
    frame.phyAddr[0] = hd_common_mem_blk2pa(block);
    frame.block = block;
    return 0;
}

i32 push(const VDEC_HAL_CTRL &hal, const SOC_BITSTREAM &stream)
{
    SOC_VIDEO_FRAME out;
    if (Vdec_halAllocFrameBuf(hal, out) != 0)
        return -1;
    i32 pushed = hd_videodec_push_in_buf(hal.path, &stream, &out, 0);
    if (pushed != 0)
        LOG_ERROR("hd_videodec_push_in_buf Failed %d !!!", pushed);
    // Given back whether or not the push worked. Without this, each frame would keep a block of
    // the common pool, and Vdec_halAllocFrameBuf would soon find none.
    i32 released = hd_videodec_release_out_buf(hal.path, &out);
    if (released != 0)
        LOG_ERROR("Put Out Frame Failed, %d !!!", released);
    return pushed == 0 && released == 0 ? 0 : -1;
}

// --- Pictures ------------------------------------------------------------------------------------

i32 Vdec_halVprocSetChnAttr(u32 path, u32 width, u32 height)
{
    SOC_PROCESSING_OUTPUT output;
    if (i32 result = hd_videoproc_get(path, SOC_PROCESSING_OUTPUT_PARAM, &output)) {
        LOG_ERROR("hd_videoproc_get ret %d path 0x%x", result, path);
        return -1;
    }
    // An output that has the right size already is left alone, so asking for the same size again
    // changes nothing.
    if (output.width == width && output.height == height) {
        LOG_WARN("vproc_out_param no need to config %d", path);
        return 0;
    }
    output = {.width = width, .height = height, .pixelFormat = SOC_FORMAT_NV12, .depth = 1};
    if (i32 result = hd_videoproc_set(path, SOC_PROCESSING_OUTPUT_PARAM, &output)) {
        LOG_ERROR("hd_videoproc_set ret %d path 0x%x", result, path);
        return -1;
    }
    return 0;
}

} // namespace

u32 Vdec_halGetDecoderAbility(u32 decType)
{
    if (const DecoderKind *kind = findKind(decType))
        return kind->ability;
    // Vdec_drvDecodeBitsData takes the 0 as a refusal, and the frame never reaches the unit.
    LOG_WARN("Unknow Decoder Type !!!");
    return 0;
}

VDEC_HAL_CTRL *Vdec_halCreateChn(const VDEC_HAL_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("!!!Input pstDecHalPrm error ");
        return nullptr;
    }
    if (prm->chan >= VDEC_HAL_MAX_CHN) {
        LOG_ERROR("chan %d error !", prm->chan);
        return nullptr;
    }
    VDEC_HAL_CTRL &hal = channels[prm->chan];
    // An existing channel is handed out as it is; the sizes and the type in prm are then not
    // looked at.
    if (hal.created)
        return &hal;
    hal.chan = prm->chan;
    hal.width = prm->maxWidth;
    hal.height = prm->maxHeight;
    hal.needsKey = 1;
    if (takePorts(hal) != 0)
        return nullptr;
    if (!isDone(hd_videodec_open(hal.inPort, hal.outPort, &hal.path),
                "hd_videodec_open chan %d ret %d", hal.chan))
        return nullptr;
    // Set up only once the path is open, so that each failure below closes it and frees the
    // buffers that were already there.
    dsp::Cleanup giveBack([&] {
        for (VDEC_BS_BUF &buf : hal.bufs)
            Vdec_halFreeBuf(buf);
        hd_videodec_close(hal.path);
    });

    const DecoderKind *kind = findKind(prm->decType);
    // An unknown type does not fail here. The unit begins as a JPEG decoder, and restart sets the
    // right codec with the first key frame.
    u32 codec = kind ? kind->codec : SOC_CODEC_JPEG;
    LOG_WARN("Video Dec Create Code Type %d (0: JPEG 1: h264 2: h265) !!!", codec);
    if (configure(hal, codec) != 0)
        return nullptr;
    for (VDEC_BS_BUF &buf : hal.bufs)
        if (Vdec_halAllocBuf(buf) != 0) {
            LOG_ERROR("vdec Vdec_halAllocBuf is error!!!");
            return nullptr;
        }
    giveBack.dismiss();
    hal.created = 1;
    return &hal;
}

i32 Vdec_halDeleteChn(VDEC_HAL_CTRL *hal)
{
    if (!hal) {
        LOG_ERROR("Point Check Error.");
        return -1;
    }
    // The path is closed before its buffers are freed, since the unit reads from them. If it does
    // not close, everything stays and the channel still counts as created.
    if (!isDone(hd_videodec_close(hal->path), "hd_videodec_close chan %d ret %d", hal->chan))
        return -1;
    for (VDEC_BS_BUF &buf : hal->bufs)
        Vdec_halFreeBuf(buf);
    hal->created = 0;
    return 0;
}

i32 Vdec_halStartChn(VDEC_HAL_CTRL *hal)
{
    LOG_WARN("Video chn %d Dec Start !!!", hal->chan);
    if (!isDone(hd_videodec_start(hal->path), "hd_videodec_start chan %d  ret %d", hal->chan))
        return -1;
    // The first key frame after a start always goes through restart, even when its sets are those
    // of the last film.
    hal->needsKey = 1;
    hal->running = 1;
    LOG_WARN("Vdec chn %d Hal START SUC !!!", hal->chan);
    return 0;
}

i32 Vdec_halStopChn(VDEC_HAL_CTRL *hal)
{
    // Cleared before the unit is stopped, so that new frames and requests for pictures are turned
    // away from here on.
    hal->running = 0;
    LOG_WARN("Vdec chn %d Hal STOP !!!", hal->chan);
    if (!isDone(hd_videodec_stop(hal->path), "hd_videodec_stop chan %d  ret %d", hal->chan))
        return -1;
    LOG_WARN("Vdec chn %d Hal STOP SUC !!!", hal->chan);
    return 0;
}

const char *dsp::findPictureFault(const SAL_FRAME_BUF &key, std::span<const u8> body)
{
    if (!hasRoom(key))
        return "its pictures are too large";
    // Only H.264 has this condition. Other codecs, and data too short to hold a slice, are not
    // judged.
    if (key.dataFormat != VIDEO_ENC_TYPE_H264 || body.size() <= unitHead)
        return nullptr;
    const u8 *unit = &body[::startCodeLength];
    const bool isKey = h264Codec.nal.isKeySlice(h264Codec.nal.type(*unit));
    const bool isFirst = unit[1] & 0x80; // of the picture's slices: it can have been lost
    // A slice of type 2 is intra as well, but its byte begins with the bits 1 011, as in 0xB8, and
    // the unit does not begin with it.
    return isKey && isFirst && !canBeginWith(unit)
               ? "its key pictures have slices of another type than 7"
               : nullptr;
}

i32 Vdec_halProc(VDEC_HAL_CTRL *hal, const SAL_FRAME_BUF *in)
{
    if (!hal || !in) {
        LOG_ERROR(hal ? "pFrameIn Error." : "handle Error.");
        return -1;
    }
    if (in->width == 0 || in->height == 0 || !hasRoom(*in)) {
        LOG_ERROR("frameParam Error.(width:%d height:%d)", in->width, in->height);
        return -1;
    }
    CodedFrame frame;
    frame.data = {in->virAddr[0], in->bufLen};
    if (classify(frame) != 0)
        return -1;
    // Passing over a frame is no failure, so the caller goes on sending. Only the first one after
    // a start gets a line in the log.
    if (!frame.isKey && hal->needsKey) {
        if (hal->needsKey++ == 1)
            LOG_WARN("Need I Frame !!!");
        return 0;
    }
    // Measured without the parameter sets, as only the remaining data is copied into the stream
    // buffer.
    if (frame.data.size() > streamBufSize) {
        LOG_ERROR("pFrameIn->bufLen is error");
        return -1;
    }
    if (!hal->running)
        return 0;
    // The next film can have the size of this one, and other sets.
    const bool hasSets = frame.isKey || frame.setsLen != 0;
    // Restarting interrupts decoding, so it happens only for the first key frame after a start or
    // when codec or sets have changed. Sets that come again unchanged go no further.
    if (hasSets && (hal->needsKey || !hasSameSets(*hal, frame)) && restart(*hal, frame) != 0)
        return -1;
    const u64 timeUs = in->pts == VDEC_HIDDEN_PTS ? 0 : hd_gettime_us(); // the picture keeps it
    return push(*hal, writeStream(*hal, frame.data, timeUs));
}

i32 Vdec_halGetFrameBuf(VDEC_HAL_CTRL *hal, SAL_FRAME_BUF *desc)
{
    if (!hal || !desc)
        return -1;
    desc->pVideoFrame = &hal->frames[hal->frameIdx];
    // The records are lent in turn, and after the last comes the first again. More than
    // VDEC_HAL_FRAME_CNT descriptors would therefore share records.
    hal->frameIdx = (hal->frameIdx + 1) % VDEC_HAL_FRAME_CNT;
    return 0;
}

i32 Vdec_halGetVdecFrame(VDEC_HAL_CTRL *hal, SAL_FRAME_BUF *desc)
{
    if (!desc->pVideoFrame) {
        LOG_ERROR("procout_video_frame is NULL");
        return -1;
    }
    if (!hal->running)
        return -1;
    i32 result = hd_videoproc_pull_out_buf(hal->procPath, desc->pVideoFrame, waitMs);
    // Marks that the descriptor holds a picture, which is how Vdec_halPutVdecFrame knows that
    // there is something to give back. A timeout only means that no picture is ready and is not
    // logged.
    if (result == 0)
        desc->refCnt = 1;
    else if (result != timedOut)
        LOG_AT(result == badBlock ? LOG_LEVEL_WARN : LOG_LEVEL_ERROR,
               "videoproc pull out buf error(%d) !!\r", result);
    return result == 0 ? 0 : -1;
}

i32 Vdec_halPutVdecFrame(VDEC_HAL_CTRL *hal, SAL_FRAME_BUF *desc)
{
    // An empty descriptor, or one given back before, is accepted and nothing is released twice.
    if (!desc->pVideoFrame || !desc->refCnt)
        return 0;
    // After a failure refCnt stays set, so the picture can be given back once more.
    if (i32 result = hd_videoproc_release_out_buf(hal->procPath, desc->pVideoFrame)) {
        LOG_ERROR("Put Out Frame Failed, %d !!!", result);
        return -1;
    }
    desc->refCnt = 0;
    *desc->pVideoFrame = {};
    return 0;
}

i32 Vdec_halClearVdecFrame(VDEC_HAL_CTRL *hal)
{
    SOC_VIDEO_FRAME frame = {};
    u32 cleared = 0;
    // Takes pictures out of the decoder until it has none left. The last try finds nothing and can
    // wait the full waitMs, so clearing takes time even when the unit is empty.
    for (; hd_videodec_pull_out_buf(hal->path, &frame, waitMs) == 0; cleared++)
        if (i32 result = hd_videodec_release_out_buf(hal->path, &frame)) {
            LOG_ERROR("Put Out Frame Failed, %d !!!", result);
            return -1;
        }
    LOG_WARN("Vdec Clear %d Frame !!!", cleared);
    return 0;
}

i32 Vdec_halSetOutChnAttr(VDEC_HAL_CTRL *hal, u32 width, u32 height)
{
    // The size must be set before the path starts, as pictures are scaled to it.
    if (i32 result = Vdec_halVprocSetChnAttr(hal->procPath, width, height)) {
        LOG_ERROR("set chn Attr error %d", result);
        return -1;
    }
    LOG_INFO("vproc start path %x", hal->procPath);
    if (i32 result = hd_videoproc_start(hal->procPath)) {
        LOG_ERROR("hd_videoproc_start error %d path %x", result, hal->procPath);
        return -1;
    }
    return 0;
}

i32 Vdec_halIsBindDest(VDEC_HAL_CTRL *hal, const VDEC_BIND_PRM *dest, u32 mode)
{
    // Mode 0 undoes the binding. It does not look at dest, which may be null here, and the path is
    // stopped before it is unbound.
    if (mode == 0) {
        hd_videoproc_stop(hal->procPath);
        return hd_videoproc_unbind(hal->procOut);
    }
    if (dest->modId == SYSTEM_MOD_ID_VENC) // gets its pictures by hand
        return 0;
    if (dest->modId != SYSTEM_MOD_ID_DISP) {
        LOG_ERROR("mod type error !!!");
        return -1;
    }
    // Size, binding and start come in this order, so the display gets no picture of another size.
    // Refusals of the last two are answered with the unit's own result instead of -1.
    if (Vdec_halVprocSetChnAttr(hal->procPath, dest->width, dest->height) != 0)
        return -1;
    if (i32 result = hd_videoproc_bind(hal->procOut, dest->inPort))
        return result;
    return hd_videoproc_start(hal->procPath);
}
