// RTP packets (RFC 3550) and what the device's own packers add to them: descriptors, private
// records and trailers.
#include "playback/demux/rtp_demux.h"

#include <algorithm>
#include <new>

#include "pack/byte_reader.h"
#include "playback/demux/rtp_demuxer.h"

namespace dsp {
namespace {

// Unpacks one RTP packet a call: process() skips the prefix, takePacket() strips header, padding
// and extension, and takePayload() gets the rest. findTrack() chooses the track by payload type
// and sender before that, since the later steps and output() work on track_. Descriptors from
// extensions and private records are kept in streamInfo_ and the tracks' infos, and go out with
// later pieces by pointer. The caller asks for the memory size, creates the instance in that
// memory, then processes packets.
constexpr u32 headerSize = 12;
constexpr u32 recordHeadSize = 4; // of header extensions and private records

enum ExtensionProfile : u32 {
    profileElements = 0x1000,
    profileEncrypt = 0x4000,
    profileOneByte = 0xBEDE
};

enum PrivateRecord : u32 { recordDescriptors = 1, recordMixed = 2 };

/** Private records that are handed on as they are. */
bool isKnownRecord(u32 type)
{
    constexpr struct {
        u32 first;
        u32 last;
    } ranges[] = {{2, 9},         {11, 18},       {20, 20},       {0x101, 0x106},
                  {0x200, 0x200}, {0x801, 0x802}, {0x804, 0x804}, {0x1005, 0x1007}};
    return std::any_of(std::begin(ranges), std::end(ranges),
                       [type](auto range) { return type >= range.first && type <= range.last; });
}

bool needsPacketCopies(u32 codec)
{
    return codec == RTP_VIDEO_H264 || codec == RTP_VIDEO_H265;
}

} // namespace

// An upper bound: each track is counted, while the constructor takes buffers once for JPEG and
// once for H.264 and H.265 together. Two H.264 tracks count four buffers, and two are used.
u32 RtpDemuxer::buffersSize(const RTPDEMUX_PARAM &param)
{
    u32 size = 0;
    for (u32 i = 0; i < param.trackCount; i++) {
        const u32 codec = param.tracks[i].codec;
        size += codec == RTP_VIDEO_JPEG ? rtpBufferSize : 0;
        size += needsPacketCopies(codec) ? 2 * rtpBufferSize : 0;
    }
    return size;
}

RtpDemuxer::RtpDemuxer(const RTPDEMUX_PARAM &param, u8 *buffers)
    : callback_(param.callback), user_(param.user)
{
    auto takeBuffer = [&buffers] {
        buffers += rtpBufferSize;
        return buffers - rtpBufferSize;
    };
    for (; trackCount_ < param.trackCount; trackCount_++) {
        const auto &[codec, payloadType] = param.tracks[trackCount_];
        tracks_[trackCount_].codec = codec;
        tracks_[trackCount_].payloadType = payloadType;
        if (codec == RTP_VIDEO_JPEG && !jpeg_)
            jpeg_ = takeBuffer();
        if (needsPacketCopies(codec) && !held_.last) {
            held_.last = takeBuffer();
            held_.current = takeBuffer();
        }
    }
    // Private data needs a track even if the caller named none; tracks_ has one place beyond
    // RTPDEMUX_TRACK_MAX for it. The test for zero keeps the index from wrapping.
    if (!trackCount_ || tracks_[trackCount_ - 1].codec != RTP_PRIVATE) {
        tracks_[trackCount_].codec = RTP_PRIVATE;
        tracks_[trackCount_].payloadType = privatePayload;
        trackCount_++;
    }
}

/**
 * Further senders of a payload type get tracks of their own, as long as there is room, and then
 * that of the sender who has been silent longest.
 */
RTP_TRACK *RtpDemuxer::findTrack(u32 payloadType, u32 ssrc)
{
    RTP_TRACK *silent = nullptr;
    for (RTP_TRACK &track : std::span(tracks_).first(trackCount_)) {
        if (track.payloadType != payloadType)
            continue;
        // A track without a sender goes to the first who comes.
        if (track.ssrc == 0 || track.ssrc == ssrc) {
            track.ssrc = ssrc;
            return &track;
        }
        // Ages are compared, not packet numbers, so the choice holds when the count wraps: at
        // packet 50, a track last used at 10 is 40 old and beats one used at 45.
        if (!silent || packetCount_ - track.lastPacket > packetCount_ - silent->lastPacket)
            silent = &track;
    }
    if (!silent)
        return nullptr;
    const bool hasRoom = trackCount_ < RTPDEMUX_TRACK_MAX;
    RTP_TRACK &track = hasRoom ? tracks_[trackCount_++] : *silent;
    track.codec = silent->codec;
    track.payloadType = payloadType;
    track.ssrc = ssrc;
    // With 0 here checkSequence() expects 1, which it takes for a fresh start, so the new sender's
    // first number is no gap.
    track.lastSequence = 0;
    track.hasPictures = false;
    return &track;
}

DSC_TRACK_INFO *RtpDemuxer::firstInfo(RtpMedia media)
{
    for (RTP_TRACK &track : std::span(tracks_).first(trackCount_))
        if (const Format *format = findFormat(track.codec); format && format->media == media)
            return &track.info;
    return nullptr;
}

/** Descriptors tell of the stream's sound, whichever track has it. */
DSC_TRACK_INFO &RtpDemuxer::currentInfo()
{
    const Format *format = findFormat(track_->codec);
    const bool isAudio = format && format->media == RtpMedia::audio;
    // firstInfo() can't be null here, as the current track is itself one of sound.
    return isAudio ? *firstInfo(RtpMedia::audio) : track_->info;
}

/** Type, length in words, and data; the record is alone in its packet. */
bool RtpDemuxer::takePrivateRecord(Payload record)
{
    ByteReader in(record);
    const u32 type = in.half();
    const u32 length = 4 * in.half();
    // The first test keeps the subtraction from wrapping. A length of 4 words needs 16 bytes, so a
    // record of 20 just fits.
    if (record.size() < recordHeadSize || length > record.size() - recordHeadSize)
        return false;
    const Payload data = record.subspan(recordHeadSize, length);
    const u32 tag = in.byte();
    const bool beginsWithTag = length && tag >= DSC_TAG_BASIC && tag <= DSC_TAG_STREAM;
    // A mixed record is told apart by its first byte: with a descriptor tag it is parsed,
    // otherwise it is handed on, since 2 is a known type.
    if (type == recordDescriptors || (type == recordMixed && beginsWithTag)) {
        DSC_TRACK_INFO *video = firstInfo(RtpMedia::video);
        DSC_TRACK_INFO *audio = firstInfo(RtpMedia::audio);
        rtp_parse_descriptor_area(data.data(), length, &streamInfo_,
                                  video ? &video->video : nullptr, audio ? &audio->audio : nullptr);
    } else if (isKnownRecord(type)) {
        track_->info.privateType = type;
        output(data);
    }
    // An unknown type is dropped without refusing the packet.
    return true;
}

/** Leaves in `payload` what stands behind the extension. */
bool RtpDemuxer::takeExtension(Payload &payload)
{
    ByteReader in(payload);
    const u32 profile = in.half();
    const u32 length = 4 * in.half();
    if (payload.size() < recordHeadSize || length > payload.size() - recordHeadSize)
        return false;
    // The four head bytes stay in, as takePrivateRecord() reads them again as type and length.
    const Payload extension = payload.first(recordHeadSize + length);
    payload = payload.subspan(extension.size());
    if (profile == profileEncrypt) {
        if (in.byte() == DSC_TAG_ENCRYPT)
            rtp_parse_descriptor_area(extension.data() + recordHeadSize, length, &streamInfo_,
                                      nullptr, nullptr);
        return true;
    }
    const bool isRecord = profile != profileOneByte && profile != profileElements &&
                          track_->payloadType == privatePayload && payload.empty();
    return !isRecord || takePrivateRecord(extension);
}

/** A new track has no gap, nor has the packet after number 0. */
void RtpDemuxer::checkSequence(u32 sequence)
{
    // Numbers have 16 bits: 65535 is followed by 0. A repeated packet counts as a gap too, as 7
    // after 7 where 8 is due.
    const u32 expected = (track_->lastSequence + 1) & 0xFFFF;
    hasGap_ = sequence != expected && expected != 1;
    track_->lastSequence = sequence;
}

bool RtpDemuxer::takePacket(Payload packet)
{
    ByteReader in(packet);
    const u32 version = in.bits(2);
    const bool hasPadding = in.bits(1);
    const bool hasExtension = in.bits(1);
    const u32 start = headerSize + 4 * in.bits(4); // behind the contributing sources
    const bool hasMarker = in.bits(1);
    const u32 payloadType = in.bits(7);
    const u32 sequence = in.half();
    const u32 timeStamp = in.word();
    const u32 ssrc = in.word();
    if (version != 2 || packet.size() < start)
        return false;

    // Both belong to one packet; left over, they would go out with the next one's pieces.
    mfi_ = {};
    streamInfo_.encryptType = 0;
    Payload payload = packet.subspan(start);
    if (hasPadding) {
        // The last byte gives the padding's length, itself included: 8 takes a payload of 100
        // bytes down to 92. There is a last byte, as the size was checked against start.
        const u32 padding = packet.back();
        if (padding > payload.size())
            return false;
        if (padding >= 4 && !(hasDescriptors() && streamInfo_.marker == 0))
            mfi_ = readMfiTrailer(payload.last(4));
        payload = payload.first(payload.size() - padding);
    }

    track_ = findTrack(payloadType, ssrc);
    if (!track_)
        return false;
    track_->lastPacket = ++packetCount_;
    track_->timeStamp = timeStamp;
    // Assigned, not added, so that the previous packet's unit start and end bits are gone.
    track_->flags = hasMarker ? u32{RTP_MARKER} : 0;
    if (hasExtension && !takeExtension(payload))
        return false;
    if (payload.empty())
        return true;
    checkSequence(sequence);
    return takePayload(payload);
}

// The piece isn't copied: output_ points at its bytes and at members of this instance, which the
// next call may change. Without a callback, process() returns it through piece_.
void RtpDemuxer::output(Payload piece)
{
    const RTP_TRACK &track = *track_;
    output_ = {.heldUnit = &held_,
               .output_buf = piece.data(),
               .output_len = static_cast<u32>(piece.size()),
               .packet_type = track.packing,
               .output_type = track.codec,
               .time_stamp = track.timeStamp,
               .nal_start = (track.flags & RTP_NAL_START) != 0,
               .nal_end = (track.flags & RTP_NAL_END) != 0,
               .frame_end = (track.flags & RTP_MARKER) != 0,
               .encrypt = streamInfo_.encryptType,
               .ssrc = track.ssrc,
               .hasGap = hasGap_,
               .streamInfo = hasDescriptors() ? &streamInfo_ : nullptr,
               .trackInfo = hasDescriptors() || isEncrypted() ? &currentInfo() : nullptr,
               .mfi = &mfi_};
    if (callback_)
        callback_(&output_, user_);
    else
        piece_ = &output_;
}

u32 RtpDemuxer::process(RTPDEMUX_PROC_PARAM &call)
{
    piece_ = nullptr;
    if (output_.frame_end)
        output_ = {};
    codec_ = call.stream_type;
    // Input that is too long, or shorter than the prefix, is not read, and left keeps its whole
    // length.
    call.left = call.length;
    bool isGood = call.length <= RTPDEMUX_PREFIX + RTPDEMUX_PACKET_MAX;
    if (isGood && call.length >= RTPDEMUX_PREFIX) {
        call.left = 0;
        isGood = takePacket({call.input + RTPDEMUX_PREFIX, call.length - RTPDEMUX_PREFIX});
    }
    call.p_output = piece_;
    // Tested after the packet, so a piece may be there even with this error.
    if (!codec_)
        return RTPDEMUX_ERR_CODEC;
    return isGood && !hasGap_ ? RTPDEMUX_OK : RTPDEMUX_BAD_PACKET;
}

} // namespace dsp

using dsp::RtpDemuxer;

u32 RTPDemux_GetMemSize(RTPDEMUX_PARAM *param)
{
    if (!param || param->trackCount > RTPDEMUX_TRACK_MAX)
        return RTPDEMUX_ERR_PARAM;
    param->mem_size = sizeof(RtpDemuxer) + RtpDemuxer::buffersSize(*param);
    return RTPDEMUX_OK;
}

u32 RTPDemux_Create(RTPDEMUX_PARAM *param, void **handle)
{
    // The count is tested before buffersSize() walks the tracks, which would otherwise run past
    // the array. The size that RTPDemux_GetMemSize() writes into the same parameters just meets
    // the last test.
    if (!param || !param->mem || !handle || param->trackCount > RTPDEMUX_TRACK_MAX ||
        param->mem_size < sizeof(RtpDemuxer) + RtpDemuxer::buffersSize(*param))
        return RTPDEMUX_ERR_PARAM;
    *handle =
        new (param->mem) RtpDemuxer(*param, static_cast<u8 *>(param->mem) + sizeof(RtpDemuxer));
    return RTPDEMUX_OK;
}

u32 RTPDemux_Process(RTPDEMUX_PROC_PARAM *param, void *handle)
{
    if (!param || !handle)
        return RTPDEMUX_ERR_NULL;
    if (!param->input)
        return RTPDEMUX_ERR_PARAM;
    return static_cast<RtpDemuxer *>(handle)->process(*param);
}
