// RTP packets (RFC 3550): their headers, the information packets before key frames, media packets
// and private data.
#include "pack/rtp_packer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "pack/adts.h"
#include "pack/byte_writer.h"
#include "pack/payload_types.h"
#include "pack/rtp_payload.h"
#include "platform/align.h"

namespace dsp {

// Builds RTP packets, each behind a prefix with its length, out of one unit of a frame per call.
// process lets beginUnit find where the data to be sent starts, puts two information packets
// before a key frame if the stream has them, and goes on with packMedia or packPrivate. These take
// room from nextPacket, write header and data, and close each packet with endPacket, which keeps
// the totals in the call record. unit_.position is the shared mark of how far the data has been
// used. The two header writers also serve the audio packets that are built elsewhere.
void writeRtpHeader(u8 *out, const RtpHeader &header)
{
    ByteWriter writer(out);
    writer.byte(header.hasExtension ? 0x90 : 0x80);
    writer.byte(header.payloadType);
    writer.half(header.sequence);
    writer.word(header.timeStamp);
    writer.word(header.ssrc);
}

void writeRtpEncryptExtension(u8 *out, const u8 encrypt[5])
{
    ByteWriter writer(out);
    writer.half(0x4000); // profile
    // The length of a header extension counts words behind its first four bytes.
    writer.half(encryptDescriptorSize / 4);
    // The fourth and third bytes are joined in one: 1 and 1 give 0x11, 2 and 1 give 0x21.
    fill_encrypt_descriptor(writer.position(), encrypt[0], encrypt[1],
                            static_cast<u8>(encrypt[3] << 4 | encrypt[2]), encrypt[4]);
}

namespace {

constexpr u32 memSize = 436;
constexpr u32 privateHeaderSize = 12;
constexpr u32 largestPacket = 5120; // taken for a size out of range
constexpr u32 largestInfoPacket = 64;
constexpr u32 extendedTrailerSize = 4;
constexpr u8 paddingBit = 0x20;

/** The private data of these types is counted by its receiver. */
bool isCounted(const u8 *privateHeader)
{
    // Such data gets the number of packets and its own index in bytes 7 and 8 of the header, and a
    // marker bit on each packet.
    return (privateHeader[0] == 0x01 && privateHeader[1] == 0x01) ||
           (privateHeader[0] == 0x10 && privateHeader[1] == 0x02);
}

class RtpPacker {
public:
    u32 reset(const RTPPACK_STREAM_INFO &stream);
    void startSequences(const RTPPACK_STREAM_INFO &stream);
    u32 process(RTPPACK_PROC_PARAM &call);

private:
    // One numbering for each sender; the 16 bits of the sequence wrap from 65535 to 0 as RTP
    // expects.
    struct Source {
        u32 ssrc;
        u16 sequence;
    };

    bool beginUnit(const RTPPACK_PROC_PARAM &call);
    u8 *nextPacket(const RTPPACK_PROC_PARAM &call, u32 largest) const;
    void endPacket(RTPPACK_PROC_PARAM &call, u8 *packet, u32 length) const;
    void writeInfoHeader(u8 *packet, const RTPPACK_PROC_PARAM &call);
    template <typename WriteDescriptors>
    bool packInfo(RTPPACK_PROC_PARAM &call, WriteDescriptors write);
    bool packStreamInfo(RTPPACK_PROC_PARAM &call);
    bool packCodecInfo(RTPPACK_PROC_PARAM &call);
    u32 packMedia(RTPPACK_PROC_PARAM &call);
    void repeatFragment(RTPPACK_PROC_PARAM &call, Source &source, const u8 *packet, u32 dataLength);
    u32 packPrivate(RTPPACK_PROC_PARAM &call);
    u32 pad(u8 *packet, u32 length) const;
    u32 finishExtended(u8 *packet, u32 length, RTPPACK_PROC_PARAM &call) const;

    Source videoSources_[PACK_STREAM_MAX];
    Source audioSources_[PACK_STREAM_MAX];
    Source infoSource_;
    u32 streamFlags_;
    u32 videoStreamType_;
    u32 audioStreamType_;
    // Chosen in reset by stream type, so that packMedia needs no case for each codec.
    WriteRtpPayloadHeader videoFormat_;
    WriteRtpPayloadHeader audioFormat_;
    u32 maxPacket_;
    u32 version_;
    u8 videoPayloadType_;
    u8 audioPayloadType_;
    bool hasInfo_;
    bool hasPadding_;
    bool hasClip_;
    bool isExtended_;
    u8 deviceDescriptor_[deviceDescriptorSize];
    u8 videoDescriptor_[videoDescriptorSize];
    u8 audioDescriptor_[audioDescriptorSize];
    u8 clipDescriptor_[clipDescriptorSize];

    // From here on the members follow the unit being sent. They outlive a call, because with
    // bOnePacket a unit takes several.
    RtpUnit unit_;
    u8 privateHeader_[privateHeaderSize];
    u8 fragmentCount_;
    u8 fragmentIndex_;
};
// A new member must fit into what RTPPACK_GetMemSize tells the caller to provide.
static_assert(sizeof(RtpPacker) <= memSize);

u32 RtpPacker::reset(const RTPPACK_STREAM_INFO &stream)
{
    // Only the identifiers are copied. The sequence numbers stay, so that receivers see no jump
    // when size or codec change.
    for (u32 i = 0; i < PACK_STREAM_MAX; i++) {
        videoSources_[i].ssrc = stream.uiVideoSsrc[i];
        audioSources_[i].ssrc = stream.uiAudioSsrc[i];
    }
    infoSource_.ssrc = stream.uiInfoSsrc;
    streamFlags_ = stream.uiStreamFlags;
    videoStreamType_ = stream.uiVideoStreamType;
    audioStreamType_ = stream.uiAudioStreamType;
    videoFormat_ = rtpVideoFormat(videoStreamType_);
    audioFormat_ = rtpAudioFormat(audioStreamType_);
    videoPayloadType_ = static_cast<u8>(stream.uiVideoPt);
    audioPayloadType_ = static_cast<u8>(stream.uiAudioPt);
    hasInfo_ = stream.bInfo;
    hasPadding_ = stream.bPadding;
    hasClip_ = stream.stVideo.bClip;
    isExtended_ = stream.bExtended;
    version_ = stream.stVideo.uiAttrK == 1 ? formatVersionMarked
                                           : streamFormatVersion(stream.stVideo, isExtended_);
    unit_.isMarkerDue = true;

    maxPacket_ = stream.uiMaxPacket;
    // A multiple of 4 is kept at any size. Others are rounded up if the result lies between 1024
    // and 8192: 1401 becomes 1404, but 1001 becomes 5120.
    if (u32 wholeWords = alignDown(maxPacket_, 4); wholeWords != maxPacket_)
        maxPacket_ = wholeWords >= 1020 && wholeWords <= 8188 ? wholeWords + 4 : largestPacket;

    fill_device_descriptor(deviceDescriptor_, stream.aucDeviceId);
    fill_video_descriptor(videoDescriptor_, stream.stVideo);
    fill_video_clip_descriptor(clipDescriptor_, stream.stVideo);
    fill_audio_descriptor(audioDescriptor_, stream.stAudio, stream.ucAudioMode);
    return PACK_OK;
}

void RtpPacker::startSequences(const RTPPACK_STREAM_INFO &stream)
{
    // Random first numbers, as RFC 3550 advises. A count above 16 is taken for 1, and sources
    // beyond the count stay at 0.
    auto start = [](Source *sources, u32 count) {
        for (u32 i = 0; i < (count > PACK_STREAM_MAX ? 1 : count); i++)
            sources[i].sequence = static_cast<u16>(rand());
    };
    start(videoSources_, stream.uiVideoNum);
    start(audioSources_, stream.uiAudioNum);
    start(&infoSource_, 1);
}

/** Pads to whole words; the last byte counts the padding. */
u32 RtpPacker::pad(u8 *packet, u32 length) const
{
    // 1401 bytes get three more, with the values 0, 0 and 3. Whole words get none, and then the
    // padding bit must stay clear, since a receiver would read the last data byte as a count.
    u32 padding = hasPadding_ ? -length & 3 : 0;
    if (padding) {
        packet[0] |= paddingBit;
        memset(packet + length, 0, padding);
        packet[length + padding - 1] = static_cast<u8>(padding);
    }
    return length + padding;
}

/** The place for a packet of up to `largest` bytes behind its prefix; null when it may not fit. */
u8 *RtpPacker::nextPacket(const RTPPACK_PROC_PARAM &call, u32 largest) const
{
    // Asks for the full size even if the packet turns out shorter, because its length is not yet
    // known.
    const bool fits = call.uiOutSize - call.uiOutLen >= largest + rtpPrefixSize;
    return fits ? call.pOut + call.uiOutLen + rtpPrefixSize : nullptr;
}

void RtpPacker::endPacket(RTPPACK_PROC_PARAM &call, u8 *packet, u32 length) const
{
    // The prefix in front is written last, when the length with padding or trailer is settled.
    writeRtpPrefix(packet - rtpPrefixSize, length, call.bInterleaved);
    call.uiOutLen += rtpPrefixSize + length;
    call.uiPacketNum++;
}

void RtpPacker::writeInfoHeader(u8 *packet, const RTPPACK_PROC_PARAM &call)
{
    // Information packets and private data share one source and one run of sequence numbers.
    writeRtpHeader(packet, {.payloadType = privatePayload,
                            .sequence = infoSource_.sequence++,
                            .timeStamp = call.uiTimeStamp,
                            .ssrc = infoSource_.ssrc,
                            .hasExtension = hasInfo_});
}

/** A packet that is all header extension: private descriptors behind their type and length. */
template <typename WriteDescriptors>
bool RtpPacker::packInfo(RTPPACK_PROC_PARAM &call, WriteDescriptors write)
{
    // Whatever descriptors the callers add must stay within this size together with the headers,
    // as nothing tests it again.
    u8 *packet = nextPacket(call, largestInfoPacket);
    if (!packet)
        return false;
    writeInfoHeader(packet, call);
    packet[1] |= rtpMarkerBit;
    ByteWriter extension(packet + rtpHeaderSize);
    extension.half(1);
    // Holds the place of the length, which is put in after the descriptors: 44 bytes of extension
    // give 44 / 4 - 1 = 10. Their sizes must add up to whole words.
    extension.half(0);
    write(extension);
    putHalf(packet + rtpHeaderSize + 2, extension.length() / 4 - 1);
    endPacket(call, packet, rtpHeaderSize + extension.length());
    return true;
}

bool RtpPacker::packStreamInfo(RTPPACK_PROC_PARAM &call)
{
    return packInfo(call, [&](ByteWriter &out) {
        // Time, encryption and frame number change with the call, so these two descriptors are
        // built anew; that of the device comes ready from reset.
        out.skip(fill_basic_descriptor(out.position(), call.stTime, call.aucEncrypt[1],
                                       call.uiCompanyCode, call.uiInfoValue, version_));
        out.skip(fill_stream_descriptor(out.position(), videoStreamType_, audioStreamType_,
                                        call.uiFrameNum));
        out.copy(deviceDescriptor_, sizeof(deviceDescriptor_));
    });
}

bool RtpPacker::packCodecInfo(RTPPACK_PROC_PARAM &call)
{
    return packInfo(call, [&](ByteWriter &out) {
        // Only streams that are present are described, and the picture always before the sound.
        if (streamFlags_ & PACK_HAS_VIDEO) {
            out.copy(videoDescriptor_, sizeof(videoDescriptor_));
            if (hasClip_)
                out.copy(clipDescriptor_, sizeof(clipDescriptor_));
        }
        if (streamFlags_ & PACK_HAS_AUDIO)
            out.copy(audioDescriptor_, sizeof(audioDescriptor_));
    });
}

/** Extended streams count the packets of a frame, in a trailer that passes for padding. */
u32 RtpPacker::finishExtended(u8 *packet, u32 length, RTPPACK_PROC_PARAM &call) const
{
    const bool isVideo = call.uiFrameType < PACK_FRAME_AUDIO;
    // Relies on packMedia having moved unit_.position past this packet's data already.
    const bool endsFrame = call.bLastUnit && call.bUnitEnd && unit_.position == call.uiDataLen;
    if (isVideo && videoStreamType_ == PACK_STREAM_H264) {
        // For H.264 the caller's packet numbers decide on the marker, replacing what packMedia has
        // set: index 4 of 5 is the last. Only the low eight bits are compared.
        const bool isLast = static_cast<u8>(call.uiPacketIdx + 1) == (call.uiPacketCnt & 0xFF);
        packet[1] = static_cast<u8>((isLast ? rtpMarkerBit : 0) | videoPayloadType_);
    }
    packet[0] |= paddingBit;
    const u32 padding = hasPadding_ ? -length & 3 : 0;
    ByteWriter trailer(packet + length);
    // One byte more than the padding; with the three below the trailer has padding + 4 bytes. A
    // packet of 1001 bytes gets 3 + 4 and ends at 1008.
    trailer.fill(0xFF, padding + 1);
    // The end of a key frame gives 0x40 + 0x30 + 0x04 = 0x74 when there is no discontinuity.
    trailer.byte(0x40 | (call.uiFrameType & 3) << 4 | (call.bDiscontinuity ? 1 << 3 : 0) |
                 (endsFrame ? 1 << 2 : 0));
    trailer.byte(call.uiPacketIdx << 4 | call.uiPacketCnt);
    trailer.byte(padding + extendedTrailerSize);
    // Only the first packet after a discontinuity reports it.
    call.bDiscontinuity = 0;
    return length + trailer.length();
}

u32 RtpPacker::packMedia(RTPPACK_PROC_PARAM &call)
{
    const u8 *encrypt = call.aucEncrypt;
    // Any zero among the five bytes, or a fourth byte other than 1, means plain data. The
    // extension needs bInfo as well, but the payload writer learns of encryption either way.
    const bool isEncrypted =
        encrypt[0] && encrypt[1] && encrypt[2] && encrypt[3] == 1 && encrypt[4];
    const bool hasExtension = hasInfo_ && isEncrypted;
    const bool isAudio = call.uiFrameType == PACK_FRAME_AUDIO;
    const WriteRtpPayloadHeader writePayloadHeader = isAudio ? audioFormat_ : videoFormat_;
    Source &source = (isAudio ? audioSources_ : videoSources_)[call.uiStreamIdx];

    bool isUnitStart = call.bUnitStart;
    while (unit_.position < call.uiDataLen) {
        u8 *packet = nextPacket(call, maxPacket_);
        if (!packet)
            return PACK_ERR_SPACE;
        writeRtpHeader(packet, {.payloadType = isAudio ? audioPayloadType_ : videoPayloadType_,
                                .sequence = source.sequence++,
                                .timeStamp = call.uiTimeStamp,
                                .ssrc = source.ssrc,
                                .hasExtension = hasExtension});
        // The writer starts at the RTP header, so room counts the headers, too. Extended streams
        // hold back four bytes for their trailer.
        RtpPayload payload = {.out = ByteWriter(packet),
                              .room = maxPacket_ - (isExtended_ ? extendedTrailerSize : 0),
                              .call = call,
                              .unit = unit_,
                              .streamType = isAudio ? audioStreamType_ : videoStreamType_,
                              .isUnitStart = isUnitStart,
                              .isEncrypted = isEncrypted};
        payload.out.skip(rtpHeaderSize);
        if (hasExtension) {
            writeRtpEncryptExtension(payload.out.position(), encrypt);
            payload.out.skip(rtpEncryptExtensionSize);
        }
        // Runs before the copy, because it settles how much data goes into this packet and whether
        // a marker is needed.
        writePayloadHeader(payload);
        const u32 dataLength = payload.dataLength();
        payload.out.copy(call.pData + unit_.position, dataLength);
        unit_.position += dataLength;

        // For audio the end of the data is enough; other frames also need bUnitEnd, as the unit
        // may go on in another call.
        const bool endsFrame =
            unit_.position == call.uiDataLen && call.bLastUnit && (isAudio || call.bUnitEnd);
        if (endsFrame || payload.needsMarker)
            packet[1] |= rtpMarkerBit;
        const u32 length = payload.out.length();
        endPacket(call, packet,
                  isExtended_ ? finishExtended(packet, length, call) : pad(packet, length));
        if (call.bOnePacket)
            break;
        // Extended packets are left out, since each has a trailer of its own.
        if (payload.isMiddleFragment && !isExtended_)
            repeatFragment(call, source, packet, dataLength);
        isUnitStart = false;
    }
    // Includes headers that beginUnit has passed over, so the caller can go on directly from here.
    call.uiConsumed = unit_.position;
    return PACK_OK;
}

/**
 * Goes on with packets like this one, as far as the unit and the room reach. Most packets of a
 * stream are fragments from the middle of a NAL unit, which differ in sequence number and data.
 */
void RtpPacker::repeatFragment(RTPPACK_PROC_PARAM &call, Source &source, const u8 *packet,
                               u32 dataLength)
{
    constexpr u32 largestHead = 32; // prefix, header, extension and three bytes of payload header
    // A middle fragment fills its packet up to maxPacket_, which is whole words, so no padding has
    // to be added.
    const u32 size = rtpPrefixSize + maxPacket_;
    u8 head[largestHead];
    memcpy(head, packet - rtpPrefixSize, sizeof(head));
    const u8 *data = call.pData + unit_.position;
    // The - 1 always leaves data for packMedia, which has to build the last fragment with its own
    // header. With 2772 bytes left and 1386 in each packet, one is repeated and 1386 bytes remain.
    const u32 count = std::min((call.uiDataLen - unit_.position - 1) / dataLength,
                               (call.uiOutSize - call.uiOutLen) / size);
    u8 *out = call.pOut + call.uiOutLen;
    for (u32 i = 0; i < count; i++) {
        memcpy(out, head, sizeof(head)); // the data overwrites what is too much
        // The sequence number stands two bytes into the RTP header.
        putHalf(out + rtpPrefixSize + 2, source.sequence++);
        // Set against the end of the packet, so the data begins right behind the payload header,
        // however long that is.
        memcpy(out + size - dataLength, data, dataLength);
        out += size;
        data += dataLength;
    }
    // Takes the place of endPacket for all these packets; their prefixes came along with the
    // copied head.
    unit_.position += count * dataLength;
    call.uiOutLen += count * size;
    call.uiPacketNum += count;
}

/** Private data brings a 12-byte header, which is the RTP header extension with its content. */
u32 RtpPacker::packPrivate(RTPPACK_PROC_PARAM &call)
{
    const u32 room = maxPacket_ - rtpHeaderSize - privateHeaderSize;
    // A unit that fits goes out unchanged, with its own 12 bytes serving as the extension. Calls
    // that go on with a unit are never whole and use the saved header.
    const bool isWhole = call.bUnitStart && call.uiDataLen <= room;
    if (call.bUnitStart && !isWhole) {
        memcpy(privateHeader_, call.pData, privateHeaderSize);
        unit_.position = privateHeaderSize;
        // Rounded up: with room for 1376 bytes, a unit of 3012 has 3000 behind its header and
        // needs 3 packets.
        fragmentCount_ = static_cast<u8>((call.uiDataLen - privateHeaderSize + room - 1) / room);
        fragmentIndex_ = 0;
    }
    const u8 *header = isWhole ? call.pData : privateHeader_;
    while (unit_.position < call.uiDataLen) {
        u8 *packet = nextPacket(call, maxPacket_);
        if (!packet)
            return PACK_ERR_SPACE;
        writeInfoHeader(packet, call);
        ByteWriter out(packet);
        out.skip(rtpHeaderSize);
        const u32 length = std::min(room, call.uiDataLen - unit_.position);
        if (!isWhole) {
            // Words behind the first four bytes of the header: 1376 bytes of data give (1376 + 8)
            // / 4 = 346.
            putHalf(privateHeader_ + 2, (length + 8) / 4);
            if (isCounted(header)) {
                privateHeader_[7] = fragmentCount_;
                privateHeader_[8] = fragmentIndex_++;
            }
            out.copy(header, privateHeaderSize);
        }
        out.copy(call.pData + unit_.position, length);
        unit_.position += length;
        // Counted data has the marker in each packet, other data only where the unit's data ends.
        if (unit_.position == call.uiDataLen || isCounted(header))
            packet[1] |= rtpMarkerBit;
        endPacket(call, packet, pad(packet, out.length()));
        if (call.bOnePacket)
            break;
    }
    call.uiConsumed = unit_.position;
    return PACK_OK;
}

/** Finds the data behind headers that are not sent; false when a picture has none. */
bool RtpPacker::beginUnit(const RTPPACK_PROC_PARAM &call)
{
    // Positions are relative to this call's pData, even when it goes on with a unit.
    unit_.position = 0;
    // Such data starts in the middle of a unit, where there is no header to pass over.
    if (!call.bUnitStart)
        return true;
    // With one packet a call, later units of the same picture go on from the offset reached so
    // far.
    if (call.bFirstUnit || !call.bOnePacket)
        unit_.jpegOffset = 0;
    // The ADTS header is not sent. A frame no longer than that header leaves nothing to pack.
    if (call.uiFrameType == PACK_FRAME_AUDIO && audioStreamType_ == PACK_STREAM_AAC)
        unit_.position = std::min(adtsHeaderSize, call.uiDataLen);
    const bool isPicture =
        call.uiFrameType < PACK_FRAME_AUDIO && videoStreamType_ == PACK_STREAM_MJPEG;
    // Only below this quality value can the picture's own headers be left out; otherwise the data
    // is packed from its start.
    if (!isPicture || !call.bJpegStrip || call.aucJpegHdr[5] >= jpegQualityOfTables)
        return true;
    const i32 scan = findScanData(call.pData, call.uiDataLen);
    if (scan < 0 || static_cast<u32>(scan) == call.uiDataLen)
        return false;
    unit_.position = static_cast<u32>(scan);
    return true;
}

u32 RtpPacker::process(RTPPACK_PROC_PARAM &call)
{
    call.uiPacketNum = 0;
    call.uiOutLen = 0;
    // Refused before any state changes, if not even one packet of full size would fit.
    if (call.uiOutSize < maxPacket_)
        return PACK_ERR_SPACE;
    if (call.uiStreamIdx >= PACK_STREAM_MAX)
        return PACK_ERR_STREAM;
    // Comes before the information packets, so a picture without scan data sends nothing at all.
    if (!beginUnit(call))
        return PACK_NOTHING;
    // The stream's information goes first, then that of the codecs, then the data. Later units and
    // later parts of a unit do not repeat it.
    if (call.bKeyFrame && call.bFirstUnit && call.bUnitStart && hasInfo_ &&
        !(packStreamInfo(call) && packCodecInfo(call)))
        return PACK_ERR_SPACE;
    return call.uiFrameType == PACK_FRAME_PRIVATE ? packPrivate(call) : packMedia(call);
}

} // namespace
} // namespace dsp

using dsp::RtpPacker;

u32 RTPPACK_GetMemSize(RTPPACK_PARAM *param)
{
    return dsp::tellMemSize(param, dsp::memSize);
}

u32 RTPPACK_Create(RTPPACK_PARAM *param, void **handle)
{
    u32 status = dsp::startPacker<RtpPacker>(param, handle);
    // The handle is valid only after success. Numbers are drawn here and not in reset, which also
    // runs in the middle of a stream.
    if (status == PACK_OK)
        static_cast<RtpPacker *>(*handle)->startSequences(param->stStream);
    return status;
}

u32 RTPPACK_ResetStreamInfo(void *handle, const RTPPACK_STREAM_INFO *stream)
{
    return dsp::callPacker(&RtpPacker::reset, handle, stream);
}

u32 RTPPACK_Process(void *handle, RTPPACK_PROC_PARAM *call)
{
    return dsp::callPacker(&RtpPacker::process, handle, call);
}

u32 RTPPACK_SetSecureInfo()
{
    // Answers the same for each call and changes nothing.
    return PACK_ERR_UNSUPPORTED;
}
