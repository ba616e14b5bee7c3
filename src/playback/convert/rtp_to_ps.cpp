// Takes RTP packets apart: what they carry, when it is to be shown, and what the stream's own
// descriptors say.
#include "playback/convert/rtp_to_ps.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "pack/adts.h"
#include "pack/byte_reader.h"
#include "pack/payload_types.h"
#include "pack/video_codec.h"
#include "platform/log.h"
#include "playback/convert/received_payloads.h"
#include "playback/convert/rtp_to_ps_converter.h"
#include "playback/convert/video_headers.h"

// Takes one RTP packet per call and turns its payload into pieces of a program stream. process()
// prepares the output, and convert() picks the packets of interest, moves the clock of picture or
// sound, and passes the payload on. When descriptors are to be copied, private packets have to
// bring them before picture or sound can go out. The times, marks and frame number kept between
// calls are what the writing functions put into their headers, so they must be up to date before a
// payload is passed on.
LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

constexpr u32 h265Private = 0xB2; // the older number of H.265

/** Whether parameter sets begin here, alone or with other units. */
bool beginsKeyFrame(std::span<const u8> payload)
{
    // The codec isn't known here, so the first byte is tried as both. In H.264, 7 is a parameter
    // set and 24 an aggregate, in H.265 these are 32 and 48: 0x67 gives 7 for the one, 0x40 gives
    // 32 for the other.
    constexpr u32 h264Types[] = {7, 24};
    constexpr u32 h265Types[] = {32, 48};
    return !payload.empty() &&
           (std::ranges::count(h264Types, h264Codec.nal.type(payload[0])) != 0 ||
            std::ranges::count(h265Types, h265BaseType(payload[0])) != 0);
}

} // namespace

// writePes() needs a maxPes that is a multiple of four. The lower limit leaves space for data
// behind the headers, the upper one keeps a packet's length within 16 bits.
RtpToPsConverter::RtpToPsConverter(const RTPTOPS_PARAM &param)
    : param_(param), stream_(param.stream)
{
    constexpr u32 leastPes = 64;
    constexpr u32 largestPes = 0xFFD8;
    param_.maxPes = std::clamp(param.maxPes, leastPes, largestPes) & ~3U;
    videoType() = param.videoStreamType;
    audioType() = param.audioStreamType;
}

u32 RtpToPsConverter::process(RTPTOPS_PROC_PARAM &call)
{
    call.outputLen = 0;
    call_ = &call;
    isFull_ = false;
    // The mode is told by each packet's own extension and must not carry over from the last one.
    stream_.encryptMode = 0;
    const u32 result = convert({call.input, call.length});
    if (!isFull_)
        return result;
    // A part of the output would break the stream, so the caller gets none of it.
    call.outputLen = 0;
    return RTPTOPS_ERR_SIZE;
}

// Packets that are too short, malformed or not wanted are answered with RTPTOPS_OK as well. Only
// outputLen tells whether anything was written.
u32 RtpToPsConverter::convert(Payload packet)
{
    constexpr size_t headerSize = 12;
    if (packet.size() < headerSize)
        return RTPTOPS_OK;
    const u32 payloadType = packet[1] & 0x7F;
    const PayloadType *known = findPayloadType(&PayloadType::number, payloadType);
    if (known && !known->streamType)
        known = nullptr;
    const bool isPrivate = payloadType == privatePayload && param_.copiesDescriptors;
    const bool isSound = payloadType == param_.audioPayloadType || (known && !known->isVideo);
    const bool isAudio = isSound && param_.streamFlags & PACK_HAS_AUDIO;
    const bool isVideo =
        payloadType == param_.videoPayloadType && param_.streamFlags & PACK_HAS_VIDEO;
    if (!isPrivate && !isAudio && !isVideo)
        return RTPTOPS_OK;
    // What the table says of a payload number replaces the type given in the parameters.
    if (known)
        (known->isVideo ? videoType() : audioType()) = known->streamType;
    hasAudioType_ |= known && !known->isVideo;

    hasMarker_ = packet[1] >> 7;
    const u32 timestamp = ByteReader(packet.subspan(4)).word();
    // Each contributing source takes 4 bytes, and the last byte counts the padding with itself. A
    // packet of 100 bytes with 2 sources and 4 bytes of padding has a payload of 76.
    const size_t start = headerSize + 4 * (packet[0] & 0xF);
    const size_t padding = packet[0] & 0x20 ? packet.back() : 0;
    if (start + padding > packet.size())
        return RTPTOPS_OK;
    Payload payload = packet.subspan(start, packet.size() - start - padding);

    if (isPrivate) {
        // With KIND_I, writePack() adds the system header.
        frameKind_ = KIND_I;
        takePrivate(payload);
        return RTPTOPS_OK;
    }
    // Done ahead of the checks below, so that packets dropped there still move the clock.
    if (!isAudio)
        countVideoTime(timestamp);
    if (packet[0] & 0x10 && !readExtension(payload))
        return RTPTOPS_OK;
    // The map is to be made from the stream's descriptors, so everything before them is dropped.
    // The warning waits for a key frame and is given once.
    if (param_.copiesDescriptors && copies_.isEmpty()) {
        if (isVideo && beginsKeyFrame(payload) && !std::exchange(isForeign_, true))
            LOG_WARN("RTP stream can't be re-packed without the device's descriptors");
        return RTPTOPS_OK;
    }
    if (!videoType() && !audioType())
        return RTPTOPS_OK;

    if (isAudio) {
        // A packet of sound always counts as the end of its frame, whatever its marker says.
        hasMarker_ = true;
        if (!countAudioTime(timestamp))
            return RTPTOPS_OK;
        scr_ = pts_;
        startsAudio_ = true;
        return takeAudio(payload);
    }
    hasPicture_ = isSoundBehind_ = true;
    // With uiFrameTicks 3600 and uiAttrB 2, scr_ runs 3600 before pts_, 80 ms at 45 kHz. Near the
    // beginning it is held at 0 instead of wrapping.
    const u64 delay = u64{stream_.video.uiFrameTicks} * stream_.video.uiAttrB / 2;
    scr_ = pts_ > delay ? static_cast<u32>(pts_ - delay) : 0;
    if (!videoType())
        return RTPTOPS_OK;
    if (!payload.empty())
        takeVideo(payload);
    // Stands outside the check for an empty payload, because a packet without data can still end
    // the frame.
    if (hasMarker_) {
        hasFrameEnd_ = needsVideoPts_ = startsVideo_ = true;
        frameCount_++;
        frameKind_ = KIND_P;
    }
    return RTPTOPS_OK;
}

/** Takes off the header extension, which may tell how the packet is enciphered. */
bool RtpToPsConverter::readExtension(Payload &payload)
{
    constexpr u32 encryptProfile = 0x4000;
    ByteReader in(payload);
    const u32 profile = in.half();
    const u32 length = 4 * in.half();
    const Payload data = in.take(length);
    if (!in.isWhole())
        return false;
    payload = in.rest();
    // Extensions of other profiles are stepped over unread.
    if (profile != encryptProfile)
        return true;
    if (data.size() < 4)
        return false;
    if (data[0] == DSC_TAG_ENCRYPT && data.size() > 5)
        stream_.encryptMode = data[5] >> 4;
    return true;
}

// Keeps time in halves of the stamp's ticks. The signed step survives the wrap: from 2^32 - 1800
// to 1800 it is 3600 and adds 1800. A repeated stamp belongs to the same picture, so it asks for
// no new time.
void RtpToPsConverter::countVideoTime(u32 timestamp)
{
    const bool isFirst = !std::exchange(hasVideoTime_, true);
    const i32 step = static_cast<i32>(timestamp - videoStamp_);
    videoTime_ = isFirst ? timestamp / 2 : videoTime_ + static_cast<u32>(step / 2);
    pts_ = videoTime_;
    needsVideoPts_ = isFirst || step;
    // A new time with no marker before it also begins a new frame, which the marker would
    // otherwise have counted.
    if (needsVideoPts_ && !hasFrameEnd_)
        frameCount_++;
    videoStamp_ = timestamp;
    hasFrameEnd_ = false;
}

/**
 * Sound begins with a picture, and then has its own clock, until both are too far apart. False
 * while there has been no picture.
 */
bool RtpToPsConverter::countAudioTime(u32 timestamp)
{
    constexpr i32 mostApart = clockRate / 2;
    const bool hasVideo = param_.streamFlags & PACK_HAS_VIDEO;
    if (hasVideo && !hasPicture_)
        return false;
    const bool isFirst = !std::exchange(hasAudioTime_, true);
    // The frames' headers will have this rate.
    const u32 sampleRate = g_lSampleFrequencyIndex[sampleRateIndex(stream_.audio.uiSampleRate)];
    const i64 rate = soundClockRate(audioType(), sampleRate);
    const i64 step = isFirst ? i64{timestamp} : i64{static_cast<i32>(timestamp - audioStamp_)};
    // The rest of each division goes into the next one, so that rounding doesn't add up over many
    // packets.
    const i64 ticks = step * clockRate + audioRest_;
    audioTime_ += static_cast<u32>(ticks / rate);
    audioRest_ = ticks % rate;
    audioStamp_ = timestamp;
    // Pictures can stand for seconds, so that only a new one tells where sound should be.
    const bool isNewPicture = std::exchange(isSoundBehind_, false);
    // Taken as a signed difference, so that sound may be half a second early or late, also across
    // a wrap.
    const bool isApart = std::abs(static_cast<i32>(audioTime_ - videoTime_)) > mostApart;
    if (isNewPicture && (isFirst || isApart)) {
        audioTime_ = videoTime_;
        audioRest_ = 0;
    }
    pts_ = audioTime_;
    return true;
}

// Sections with descriptors are read and go no further, while data is written whole, with its
// head. Once data has begun, a packet of another type counts as its continuation. Nothing is
// written before the descriptor with the stream types has come.
void RtpToPsConverter::takePrivate(Payload payload)
{
    enum RecordType : u32 { streamInfo = 1, codecInfo = 2, data = 3, otherData = 0x1002 };
    ByteReader in(payload);
    const u32 type = in.half();
    const u32 length = 4 * in.half();
    if (!in.isWhole())
        return;
    if (type == streamInfo || type == codecInfo) {
        copies_.read(in.take(length));
        readDescriptors();
        return;
    }
    if (type == data || type == otherData) {
        privateType_ = type;
        // From now on writeMap() lists the private stream too.
        param_.streamFlags |= PACK_HAS_PRIVATE;
    }
    if (!privateType_ || copies_.find(DSC_TAG_STREAM).empty())
        return;
    // Only the first packet after a marker carries the time; exchange() keeps this packet's marker
    // for the next one.
    writePes({.streamId = PACK_STREAM_PRIVATE,
              .hasPts = std::exchange(needsPrivatePts_, hasMarker_),
              .endsUnit = hasMarker_,
              .data = payload,
              .kind = KIND_PRIVATE,
              .pts = pts_});
    if (!isFull_)
        startsPrivate_ = hasMarker_;
}

// Offsets count from the descriptor's first byte. The picture's size also becomes that of the
// clip, until a clip descriptor replaces it, so the picture has to be read before the clip.
void RtpToPsConverter::readDescriptors()
{
    if (const Payload basic = copies_.find(DSC_TAG_BASIC); !basic.empty()) {
        ByteReader in(basic.subspan(6));
        PACK_TIME &time = stream_.time;
        time.year = in.bits(8) + 2000;
        time.month = in.bits(4);
        time.day = in.bits(5);
        time.hour = in.bits(5);
        time.minute = in.bits(6);
        time.second = in.bits(6);
        in.bits(1);
        time.millisecond = in.bits(10);
    }
    PACK_VIDEO_INFO &video = stream_.video;
    if (const Payload picture = copies_.find(DSC_TAG_VIDEO); !picture.empty()) {
        ByteReader in(picture.subspan(6));
        video.uiWidth = video.uiClipWidth = in.half();
        video.uiHeight = video.uiClipHeight = in.half();
        video.uiAttrA = in.bits(1);
        video.uiAttrB = in.bits(2);
        in.bits(21);
        video.uiFrameTicks = in.bits(23) / 90;
    }
    if (const Payload clip = copies_.find(DSC_TAG_CLIP); !clip.empty()) {
        ByteReader in(clip.subspan(6));
        video.uiClipWidth = in.half();
        video.uiClipHeight = in.half();
    }
    if (const Payload sound = copies_.find(DSC_TAG_AUDIO); !sound.empty()) {
        ByteReader in(sound.subspan(2));
        stream_.audio.uiAudioId = in.half();
        in.bits(7);
        stream_.audio.uiAudioAttr = in.bits(1);
        stream_.audio.uiSampleRate = in.bits(22);
        in.bits(2);
        stream_.audio.uiAudioValue = in.bits(22);
    }
    if (const Payload types = copies_.find(DSC_TAG_STREAM); !types.empty()) {
        videoType() = types[2] == h265Private ? u32{PACK_STREAM_H265} : types[2];
        if (!hasAudioType_) // the packets of sound know better
            audioType() = types[3];
    }
}

void RtpToPsConverter::useVideoInfo(const SEEK_VIDEO_INFO_EX &info)
{
    constexpr float ticksPerSecond = 90000;
    stream_.video.uiWidth = info.width;
    stream_.video.uiHeight = info.height;
    stream_.video.uiAttrA = info.isInterlaced;
    // 25 pictures a second give 3600 ticks. Rates below 1 are held at 90000, one second, and a
    // rate of 0 leaves the old value.
    if (info.frameRate > 0)
        stream_.video.uiFrameTicks =
            static_cast<u32>(std::min(ticksPerSecond / info.frameRate, ticksPerSecond));
}

void RtpToPsConverter::setStreamInfo(const RTPTOPS_STREAM_INFO &stream)
{
    stream_ = stream;
    // stream_ was just replaced as a whole, so a parameter set given earlier is read into it
    // again.
    if (hasSets_ && sps_.length)
        readSps(sps_.data());
}

u32 RtpToPsConverter::setParameterSets(Payload sps, Payload pps)
{
    // Both are checked before either is stored, so a refused call leaves the old pair together.
    if (!sps_.fits(sps) || !pps_.fits(pps))
        return RTPTOPS_ERR_SIZE;
    sps_.set(sps);
    pps_.set(pps);
    hasSets_ = true;
    return RTPTOPS_OK;
}

u32 RtpToPsConverter::setVol(Payload vol)
{
    if (!vol_.fits(vol))
        return RTPTOPS_ERR_SIZE;
    vol_.set(vol);
    hasSets_ = true;
    return RTPTOPS_OK;
}

} // namespace dsp

using dsp::RtpToPsConverter;

u32 RTPTOPS_GetMemSize(RTPTOPS_PARAM *param)
{
    if (!param)
        return RTPTOPS_ERR_NULL;
    param->mem_size = sizeof(RtpToPsConverter);
    return RTPTOPS_OK;
}

// `mem` has to last as long as the handle is used, and mem_size must be at least what
// RTPTOPS_GetMemSize() told.
u32 RTPTOPS_Create(RTPTOPS_PARAM *param, void **handle)
{
    if (!param || !param->mem || !handle)
        return RTPTOPS_ERR_NULL;
    if (param->mem_size < sizeof(RtpToPsConverter))
        return RTPTOPS_ERR_SIZE;
    *handle = new (param->mem) RtpToPsConverter(*param);
    return RTPTOPS_OK;
}

u32 RTPTOPS_Process(void *handle, RTPTOPS_PROC_PARAM *param)
{
    if (!handle || !param || !param->input || !param->output)
        return RTPTOPS_ERR_NULL;
    return static_cast<RtpToPsConverter *>(handle)->process(*param);
}

u32 RTPTOPS_SetStreamInfo(void *handle, RTPTOPS_STREAM_INFO stream)
{
    if (!handle)
        return RTPTOPS_ERR_NULL;
    static_cast<RtpToPsConverter *>(handle)->setStreamInfo(stream);
    return RTPTOPS_OK;
}

// Lengths of 0 are let through here, and setStreamInfo() then finds no set to read.
// RTPTOPS_SetVOLSets() refuses them.
u32 RTPTOPS_SetAVCParamSets(void *handle, const u8 *sps, u32 spsLen, const u8 *pps, u32 ppsLen)
{
    if (!handle || !sps || !pps)
        return RTPTOPS_ERR_NULL;
    return static_cast<RtpToPsConverter *>(handle)->setParameterSets({sps, spsLen}, {pps, ppsLen});
}

u32 RTPTOPS_SetVOLSets(void *handle, const u8 *vol, u32 length)
{
    if (!handle || !vol || !length)
        return RTPTOPS_ERR_NULL;
    return static_cast<RtpToPsConverter *>(handle)->setVol({vol, length});
}
