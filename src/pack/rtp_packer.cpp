// RTP packets of H.264 (RFC 6184), H.265 (RFC 7798), JPEG (RFC 2435), MPEG video and audio
// (RFC 2250), AAC (RFC 3640) and private data.
#include "pack/rtp_packer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>

#include "pack/byte_writer.h"

namespace dsp {

void writeRtpPrefix(u8 *out, u32 length, bool isInterleaved)
{
    u32 total = length + rtpPrefixSize;
    ByteWriter writer(out);
    writer.byte(isInterleaved ? '$' : 0x03);
    writer.byte(0);
    writer.half(isInterleaved ? total : __builtin_bswap16(static_cast<u16>(total)));
}

void writeRtpEncryptExtension(u8 *out, const u8 encrypt[5])
{
    ByteWriter writer(out);
    writer.half(0x4000); // profile
    writer.half(encryptDescriptorSize / 4);
    fill_encrypt_descriptor(writer.position(), encrypt[0], encrypt[1],
                            static_cast<u8>(encrypt[3] << 4 | encrypt[2]), encrypt[4]);
}

namespace {

constexpr u32 memSize = 436;
constexpr u32 infoPayloadType = 112;
constexpr u32 privateHeaderSize = 12;
constexpr u32 largestPacket = 5120; // taken for a size out of range
constexpr u32 largestInfoPacket = 64;
constexpr u32 extendedTrailerSize = 4;
constexpr u8 markerBit = 0x80;
constexpr u8 paddingBit = 0x20;
constexpr u8 extensionBit = 0x10;

struct Packer;

/** One media packet's payload under construction. */
struct Payload {
    ByteWriter out;
    u32 room;
    const RTPPACK_PROC_PARAM &call;

    bool isUnitStart = false; // the packet begins the unit
    bool forcesMarker = false;

    u32 left() const { return room - out.length(); }
};

using WritePayload = void (Packer::*)(Payload &payload);

/** Bytes of the start code at the head of a NAL unit. */
u32 startCodeSize(const u8 *unit, u32 length)
{
    bool isShort = length >= 3 && unit[0] == 0 && unit[1] == 0 && unit[2] == 1;
    return std::min<u32>(length, isShort ? 3 : 4);
}

/** Offset of the scan data of a JPEG picture, behind its headers; -1 when there is none. */
i32 findScanData(const u8 *data, u32 length)
{
    constexpr u8 skipped[] = {0xC0, 0xC4, 0xDB, 0xDD, 0xE0, 0xEF, 0xFE};
    for (u32 at = 0; at + 4 <= length;) {
        u32 segmentEnd = at + 2 + (data[at + 2] << 8 | data[at + 3]);
        if (data[at] == 0xFF && data[at + 1] == 0xDA)
            return segmentEnd <= length ? static_cast<i32>(segmentEnd) : -1;
        bool isSegment = data[at] == 0xFF && std::find(std::begin(skipped), std::end(skipped),
                                                       data[at + 1]) != std::end(skipped);
        at = isSegment ? segmentEnd : at + 1;
    }
    return -1;
}

/** The private data of these types is counted by its receiver. */
bool isCountedPrivateData(const u8 *header)
{
    return (header[0] == 0x01 && header[1] == 0x01) || (header[0] == 0x10 && header[1] == 0x02);
}

struct Packer {
    u32 videoSsrc[PACK_STREAM_MAX];
    u32 audioSsrc[PACK_STREAM_MAX];
    u32 infoSsrc;
    u16 videoSequence[PACK_STREAM_MAX];
    u16 audioSequence[PACK_STREAM_MAX];
    u16 infoSequence;

    u32 streamFlags;
    u32 videoStreamType;
    u32 audioStreamType;
    u32 maxPacket;
    u32 videoNum;
    u32 audioNum;
    u32 version;
    u8 videoPayloadType;
    u8 audioPayloadType;
    bool hasInfo;
    bool hasPadding;
    bool hasClip;
    bool isExtended;
    bool hasAttrK;
    u8 deviceDescriptor[deviceDescriptorSize];
    u8 videoDescriptor[videoDescriptorSize];
    u8 audioDescriptor[audioDescriptorSize];
    u8 clipDescriptor[clipDescriptorSize];

    // The current unit; it may come in pieces over several calls.
    u32 readPosition;
    u8 nalHeader[2];
    u8 nalType;
    bool audioMarkerDue;
    u32 jpegOffset;
    u8 privateHeader[privateHeaderSize];
    u32 fragmentCount;
    u32 fragmentIndex;

    void reset(const RTPPACK_STREAM_INFO &stream);
    u32 process(RTPPACK_PROC_PARAM &call);

private:
    bool isEncrypted(const RTPPACK_PROC_PARAM &call) const;
    u32 writeFixedHeader(u8 *packet, u32 payloadType, const RTPPACK_PROC_PARAM &call);
    u32 finishPacket(u8 *packet, u32 length, bool hasMarker) const;
    u32 buildStreamInfo(u8 *packet, const RTPPACK_PROC_PARAM &call);
    u32 buildCodecInfo(u8 *packet, const RTPPACK_PROC_PARAM &call);
    u32 buildMediaPacket(u8 *packet, const RTPPACK_PROC_PARAM &call);
    u32 buildPrivatePacket(u8 *packet, const RTPPACK_PROC_PARAM &call);
    u32 writeExtendedTrailer(u8 *packet, u32 length, const RTPPACK_PROC_PARAM &call) const;
    bool skipHeaders(const RTPPACK_PROC_PARAM &call);

    WritePayload payloadWriter(const RTPPACK_PROC_PARAM &call) const;
    void copyUnit(Payload &payload);
    void writeNalUnit(Payload &payload, u32 headerSize);
    void writeH264(Payload &payload);
    void writeH265(Payload &payload);
    void writeJpeg(Payload &payload);
    void writeMpeg2(Payload &payload);
    void writeMpeg4(Payload &payload);
    void writeAac(Payload &payload);
    void writeMpegAudio(Payload &payload);
    void writeNibbleAudio(Payload &payload);

    struct Format {
        u32 streamType;
        WritePayload write;
    };
    static const Format videoFormats[6];
    static const Format audioFormats[5];
};
static_assert(sizeof(Packer) <= memSize);

const Packer::Format Packer::videoFormats[] = {
    {PACK_STREAM_H264, &Packer::writeH264},   {PACK_STREAM_H264_PRIVATE, &Packer::writeH264},
    {PACK_STREAM_H265, &Packer::writeH265},   {PACK_STREAM_MJPEG, &Packer::writeJpeg},
    {PACK_STREAM_MPEG2, &Packer::writeMpeg2}, {PACK_STREAM_MPEG4, &Packer::writeMpeg4},
};

const Packer::Format Packer::audioFormats[] = {
    {PACK_STREAM_AAC, &Packer::writeAac},
    {PACK_STREAM_MPEG1_AUDIO, &Packer::writeMpegAudio},
    {PACK_STREAM_MPEG2_AUDIO, &Packer::writeMpegAudio},
    {0x9A, &Packer::writeNibbleAudio},
    {0x9B, &Packer::writeNibbleAudio},
};

WritePayload Packer::payloadWriter(const RTPPACK_PROC_PARAM &call) const
{
    bool isAudio = call.uiFrameType == PACK_FRAME_AUDIO;
    u32 streamType = isAudio ? audioStreamType : videoStreamType;
    const Format *first = isAudio ? std::begin(audioFormats) : std::begin(videoFormats);
    const Format *last = isAudio ? std::end(audioFormats) : std::end(videoFormats);
    for (const Format *format = first; format != last; format++)
        if (format->streamType == streamType)
            return format->write;
    return &Packer::copyUnit;
}

void Packer::reset(const RTPPACK_STREAM_INFO &stream)
{
    memcpy(videoSsrc, stream.uiVideoSsrc, sizeof(videoSsrc));
    memcpy(audioSsrc, stream.uiAudioSsrc, sizeof(audioSsrc));
    infoSsrc = stream.uiInfoSsrc;
    streamFlags = stream.uiStreamFlags;
    videoStreamType = stream.uiVideoStreamType;
    audioStreamType = stream.uiAudioStreamType;
    videoNum = stream.uiVideoNum > PACK_STREAM_MAX ? 1 : stream.uiVideoNum;
    audioNum = stream.uiAudioNum > PACK_STREAM_MAX ? 1 : stream.uiAudioNum;
    videoPayloadType = static_cast<u8>(stream.uiVideoPt);
    audioPayloadType = static_cast<u8>(stream.uiAudioPt);
    hasInfo = stream.bInfo;
    hasPadding = stream.bPadding;
    hasClip = stream.stVideo.bClip;
    hasAttrK = stream.stVideo.uiAttrK == 1;
    isExtended = stream.bExtended;
    version = streamFormatVersion(stream.stVideo, isExtended);
    audioMarkerDue = true;

    maxPacket = stream.uiMaxPacket;
    if (u32 wholeWords = maxPacket & ~3U; wholeWords != maxPacket)
        maxPacket = wholeWords >= 1020 && wholeWords <= 8188 ? wholeWords + 4 : largestPacket;

    fill_device_descriptor(deviceDescriptor, stream.aucDeviceId);
    if (streamFlags & PACK_HAS_VIDEO) {
        fill_video_descriptor(videoDescriptor, stream.stVideo);
        fill_video_clip_descriptor(clipDescriptor, stream.stVideo);
    }
    if (streamFlags & PACK_HAS_AUDIO)
        fill_audio_descriptor(audioDescriptor, stream.stAudio, stream.ucAudioMode);
}

bool Packer::isEncrypted(const RTPPACK_PROC_PARAM &call) const
{
    const u8 *encrypt = call.aucEncrypt;
    return encrypt[0] && encrypt[1] && encrypt[2] && encrypt[3] == 1 && encrypt[4];
}

u32 Packer::writeFixedHeader(u8 *packet, u32 payloadType, const RTPPACK_PROC_PARAM &call)
{
    bool isInfo = payloadType == infoPayloadType;
    bool isAudio = !isInfo && call.uiFrameType == PACK_FRAME_AUDIO;
    u32 stream = call.uiStreamIdx;
    u16 &sequence = isInfo ? infoSequence : isAudio ? audioSequence[stream] : videoSequence[stream];
    u32 ssrc = isInfo ? infoSsrc : isAudio ? audioSsrc[stream] : videoSsrc[stream];

    ByteWriter writer(packet);
    writer.byte(0x80 | (hasInfo && (isInfo || isEncrypted(call)) ? extensionBit : 0));
    writer.byte(payloadType);
    writer.half(sequence++);
    writer.word(call.uiTimeStamp);
    writer.word(ssrc);
    return writer.length();
}

/** Sets the marker and pads to whole words; the last padding byte counts them. */
u32 Packer::finishPacket(u8 *packet, u32 length, bool hasMarker) const
{
    if (hasMarker)
        packet[1] |= markerBit;
    u32 padding = hasPadding ? -length & 3 : 0;
    if (padding) {
        packet[0] |= paddingBit;
        memset(packet + length, 0, padding);
        packet[length + padding - 1] = static_cast<u8>(padding);
    }
    return length + padding;
}

/** First information packet of a key frame: time, streams and device. */
u32 Packer::buildStreamInfo(u8 *packet, const RTPPACK_PROC_PARAM &call)
{
    ByteWriter writer(packet + writeFixedHeader(packet, infoPayloadType, call));
    writer.half(1);
    writer.half((basicDescriptorSize + streamDescriptorSize + deviceDescriptorSize) / 4);
    u8 *descriptor = writer.position();
    u32 size = fill_basic_descriptor(descriptor, call.stTime, call.aucEncrypt[1],
                                     call.uiCompanyCode, call.uiInfoValue, version);
    if (hasAttrK)
        descriptor[5] = 3;
    size += fill_stream_descriptor(descriptor + size, videoStreamType, audioStreamType,
                                   call.uiFrameNum);
    memcpy(descriptor + size, deviceDescriptor, sizeof(deviceDescriptor));
    size += sizeof(deviceDescriptor);
    return finishPacket(packet, static_cast<u32>(descriptor - packet) + size, true);
}

/** Second information packet of a key frame: picture, clip and sound. */
u32 Packer::buildCodecInfo(u8 *packet, const RTPPACK_PROC_PARAM &call)
{
    ByteWriter writer(packet + writeFixedHeader(packet, infoPayloadType, call));
    writer.half(1);
    u8 *lengthField = writer.position();
    writer.half(0);
    u8 *descriptors = writer.position();
    if (streamFlags & PACK_HAS_VIDEO) {
        writer.copy(videoDescriptor, sizeof(videoDescriptor));
        if (hasClip)
            writer.copy(clipDescriptor, sizeof(clipDescriptor));
    }
    if (streamFlags & PACK_HAS_AUDIO)
        writer.copy(audioDescriptor, sizeof(audioDescriptor));
    putHalf(lengthField, static_cast<u32>(writer.position() - descriptors) / 4);
    return finishPacket(packet, static_cast<u32>(writer.position() - packet), true);
}

void Packer::copyUnit(Payload &payload)
{
    u32 length = std::min(payload.left(), payload.call.uiDataLen - readPosition);
    payload.out.copy(payload.call.pData + readPosition, length);
    readPosition += length;
}

/** A whole unit, or one fragment of it behind a payload header that repeats the unit's own. */
void Packer::writeNalUnit(Payload &payload, u32 headerSize)
{
    constexpr u32 startBit = 0x80;
    constexpr u32 endBit = 0x40;
    const RTPPACK_PROC_PARAM &call = payload.call;
    bool isH265 = headerSize == 2;

    u32 fragmentBits = 0;
    if (payload.isUnitStart) {
        readPosition = startCodeSize(call.pData, call.uiDataLen);
        const u8 *unit = call.pData + readPosition;
        u32 length = call.uiDataLen - readPosition;
        // The header byte of an encrypted H.264 unit comes beside the data, not in it.
        bool hasOwnHeader = isH265 || !isEncrypted(call);
        u32 whole = length + (hasOwnHeader ? 0 : 1);
        if (call.bUnitEnd && whole <= payload.left()) {
            if (!hasOwnHeader)
                payload.out.byte(call.ucNalHdr);
            copyUnit(payload);
            return;
        }
        if (hasOwnHeader && length < headerSize) {
            readPosition = call.uiDataLen;
            return;
        }
        u8 first = hasOwnHeader ? unit[0] : call.ucNalHdr;
        nalType = isH265 ? first >> 1 & 0x3F : first & 0x1F;
        nalHeader[0] = isH265 ? (first & 0x81) | 49 << 1 : (first & 0xE0) | 28;
        nalHeader[1] = isH265 ? unit[1] : 0;
        readPosition += hasOwnHeader ? headerSize : 0;
        fragmentBits = startBit;
    }
    payload.out.copy(nalHeader, headerSize);
    u32 rest = call.uiDataLen - readPosition;
    if (!fragmentBits && call.bUnitEnd && rest <= payload.left() - 1)
        fragmentBits = endBit;
    payload.out.byte(fragmentBits | nalType);
    copyUnit(payload);
}

void Packer::writeH264(Payload &payload)
{
    writeNalUnit(payload, 1);
}
void Packer::writeH265(Payload &payload)
{
    writeNalUnit(payload, 2);
}

void Packer::writeJpeg(Payload &payload)
{
    constexpr u32 qualityOfTables = 128; // from here on the tables travel with the picture
    const RTPPACK_PROC_PARAM &call = payload.call;
    const u8 *header = call.aucJpegHdr;
    payload.out.byte(header[0]);
    payload.out.bits(24, jpegOffset);
    payload.out.copy(header + 4, 4);
    if (payload.isUnitStart && call.bJpegStrip && header[5] >= qualityOfTables) {
        i32 scan = findScanData(call.pData, call.uiDataLen);
        if (scan >= 0 && static_cast<u32>(scan) + 4 <= payload.left()) {
            payload.out.half(0);
            payload.out.half(static_cast<u32>(scan));
            payload.out.copy(call.pData, static_cast<u32>(scan));
            readPosition = static_cast<u32>(scan);
        }
    }
    u32 before = readPosition;
    copyUnit(payload);
    jpegOffset += readPosition - before;
}

void Packer::writeMpeg2(Payload &payload)
{
    const RTPPACK_PROC_PARAM &call = payload.call;
    bool isKey = call.uiFrameType == PACK_FRAME_KEY;
    payload.out.bits(6, 0);
    payload.out.bits(10, call.uiTemporalRef);
    payload.out.bits(2, 0);
    payload.out.bits(1, call.bKeyFrame && call.bUnitStart);
    payload.out.bits(1, call.bUnitStart != 0);
    payload.out.bits(1, call.bUnitEnd != 0);
    payload.out.bits(3, isKey ? 1 : 2);
    payload.out.byte(isKey ? 0 : 0x0F);
    copyUnit(payload);
}

void Packer::writeMpeg4(Payload &payload)
{
    if (payload.isUnitStart && isEncrypted(payload.call)) {
        payload.out.byte(payload.call.ucNalHdr);
        payload.out.byte(payload.call.ucExtra);
    }
    copyUnit(payload);
}

void Packer::writeAac(Payload &payload)
{
    if (payload.isUnitStart) {
        payload.out.half(16); // bits of access-unit headers
        payload.out.half((payload.call.uiDataLen - readPosition) << 3);
    }
    copyUnit(payload);
}

void Packer::writeMpegAudio(Payload &payload)
{
    payload.out.half(0);
    payload.out.half(readPosition);
    copyUnit(payload);
}

void Packer::writeNibbleAudio(Payload &payload)
{
    bool isTypeA = audioStreamType == 0x9A;
    u32 kind = payload.call.pData[0] >> 3 & 0x0F;
    if (kind < (isTypeA ? 8 : 9) && audioMarkerDue) {
        payload.forcesMarker = true;
        audioMarkerDue = false;
    } else if (kind >= 9 && kind <= (isTypeA ? 11 : 9)) {
        audioMarkerDue = true;
    }
    payload.out.byte(payload.call.uiAudioNibble << 4);
    copyUnit(payload);
}

u32 Packer::writeExtendedTrailer(u8 *packet, u32 length, const RTPPACK_PROC_PARAM &call) const
{
    u32 padding = hasPadding ? -length & 3 : 0;
    bool endsFrame = call.bLastUnit && call.bUnitEnd && readPosition == call.uiDataLen;
    ByteWriter writer(packet + length);
    writer.fill(0xFF, padding);
    writer.byte(0xFF);
    writer.byte(0x40 | (call.bDiscontinuity ? 1 << 3 : 0) | (endsFrame ? 1 << 2 : 0) |
                (call.uiFrameType & 3) << 4);
    writer.byte(call.uiPacketIdx << 4 | call.uiPacketCnt);
    writer.byte(padding + extendedTrailerSize);
    packet[0] |= paddingBit;
    return length + writer.length();
}

u32 Packer::buildMediaPacket(u8 *packet, const RTPPACK_PROC_PARAM &call)
{
    bool isAudio = call.uiFrameType == PACK_FRAME_AUDIO;
    u32 headerSize = writeFixedHeader(packet, isAudio ? audioPayloadType : videoPayloadType, call);
    if (hasInfo && isEncrypted(call)) {
        writeRtpEncryptExtension(packet + headerSize, call.aucEncrypt);
        headerSize += rtpEncryptExtensionSize;
    }
    u32 trailerSize = isExtended && hasPadding ? extendedTrailerSize : 0;
    Payload payload = {.out = ByteWriter(packet + headerSize),
                       .room = maxPacket - headerSize - trailerSize,
                       .call = call,
                       .isUnitStart = call.bUnitStart && readPosition == 0};
    if (isAudio && audioStreamType == PACK_STREAM_AAC && payload.isUnitStart)
        readPosition = std::min<u32>(7, call.uiDataLen); // the ADTS header stays behind
    (this->*payloadWriter(call))(payload);

    u32 length = headerSize + payload.out.length();
    bool endsFrame = readPosition == call.uiDataLen && call.bLastUnit && (isAudio || call.bUnitEnd);
    if (!isExtended)
        return finishPacket(packet, length, endsFrame || payload.forcesMarker);
    if (static_cast<u8>(call.uiPacketIdx + 1) == static_cast<u8>(call.uiPacketCnt))
        packet[1] |= markerBit;
    return writeExtendedTrailer(packet, length, call);
}

/** Private data brings a 12-byte header, which is the RTP extension header with its content. */
u32 Packer::buildPrivatePacket(u8 *packet, const RTPPACK_PROC_PARAM &call)
{
    u32 room = maxPacket - rtpHeaderSize - privateHeaderSize;
    ByteWriter writer(packet + writeFixedHeader(packet, infoPayloadType, call));
    if (readPosition == 0 && call.uiDataLen <= room) {
        writer.copy(call.pData, call.uiDataLen);
        readPosition = call.uiDataLen;
    } else {
        if (readPosition == 0) {
            memcpy(privateHeader, call.pData, privateHeaderSize);
            readPosition = privateHeaderSize;
            fragmentCount = (call.uiDataLen - privateHeaderSize + room - 1) / room;
            fragmentIndex = 0;
        }
        u32 length = std::min(room, call.uiDataLen - readPosition);
        putHalf(privateHeader + 2, (length + 8) / 4);
        if (isCountedPrivateData(privateHeader)) {
            privateHeader[7] = static_cast<u8>(fragmentCount);
            privateHeader[8] = static_cast<u8>(fragmentIndex++);
        }
        writer.copy(privateHeader, privateHeaderSize);
        writer.copy(call.pData + readPosition, length);
        readPosition += length;
    }
    bool isCounted = call.uiDataLen >= 2 && isCountedPrivateData(call.pData);
    return finishPacket(packet, rtpHeaderSize + writer.length(),
                        isCounted || readPosition == call.uiDataLen);
}

/** Moves past the headers of a JPEG picture that are not sent; false when nothing is left. */
bool Packer::skipHeaders(const RTPPACK_PROC_PARAM &call)
{
    bool isStripped = call.uiFrameType < PACK_FRAME_AUDIO && videoStreamType == PACK_STREAM_MJPEG &&
                      call.bJpegStrip && call.aucJpegHdr[5] < 128;
    if (!isStripped)
        return true;
    for (u32 at = 0; at + 4 <= call.uiDataLen; at++) {
        if (call.pData[at] == 0xFF && call.pData[at + 1] == 0xDA) {
            readPosition = at + 2 + (call.pData[at + 2] << 8 | call.pData[at + 3]);
            return readPosition < call.uiDataLen;
        }
    }
    return false;
}

u32 Packer::process(RTPPACK_PROC_PARAM &call)
{
    call.uiPacketNum = 0;
    call.uiOutLen = 0;
    if (call.uiOutSize < maxPacket)
        return PACK_ERR_SPACE;
    if (call.uiStreamIdx >= PACK_STREAM_MAX)
        return PACK_ERR_STREAM;
    readPosition = 0;
    if (call.bUnitStart && (call.bFirstUnit || !call.bOnePacket))
        jpegOffset = 0;
    if (!skipHeaders(call))
        return PACK_NOTHING;

    // Each packet is tested with its prefix, the information packets too.
    auto append = [&](u32 (Packer::*build)(u8 *, const RTPPACK_PROC_PARAM &), u32 largest) {
        if (call.uiOutSize - call.uiOutLen < largest + rtpPrefixSize)
            return false;
        u8 *prefix = call.pOut + call.uiOutLen;
        u32 length = (this->*build)(prefix + rtpPrefixSize, call);
        writeRtpPrefix(prefix, length, call.bInterleaved);
        call.uiOutLen += rtpPrefixSize + length;
        call.uiPacketNum++;
        call.bDiscontinuity = 0;
        return true;
    };

    if (call.bKeyFrame && call.bFirstUnit && call.bUnitStart && hasInfo) {
        if (!append(&Packer::buildStreamInfo, largestInfoPacket) ||
            !append(&Packer::buildCodecInfo, largestInfoPacket))
            return PACK_ERR_SPACE;
    }
    auto build = call.uiFrameType == PACK_FRAME_PRIVATE ? &Packer::buildPrivatePacket
                                                        : &Packer::buildMediaPacket;
    while (readPosition < call.uiDataLen) {
        if (!append(build, maxPacket))
            return PACK_ERR_SPACE;
        if (call.bOnePacket) {
            call.uiConsumed = readPosition;
            break;
        }
    }
    return PACK_OK;
}

} // namespace
} // namespace dsp

using dsp::Packer;

u32 RTPPACK_GetMemSize(RTPPACK_PARAM *param)
{
    if (!param)
        return PACK_ERR_NULL;
    param->mem_size = dsp::memSize;
    return PACK_OK;
}

u32 RTPPACK_Create(RTPPACK_PARAM *param, void **handle)
{
    if (!param || !handle || !param->mem)
        return PACK_ERR_NULL;
    Packer *packer = new (param->mem) Packer();
    packer->reset(param->stStream);
    auto randomStart = [] { return static_cast<u16>(rand()); };
    std::generate_n(packer->videoSequence, packer->videoNum, randomStart);
    std::generate_n(packer->audioSequence, packer->audioNum, randomStart);
    packer->infoSequence = randomStart();
    *handle = packer;
    return PACK_OK;
}

u32 RTPPACK_ResetStreamInfo(void *handle, const RTPPACK_STREAM_INFO *stream)
{
    if (!handle || !stream)
        return PACK_ERR_NULL;
    static_cast<Packer *>(handle)->reset(*stream);
    return PACK_OK;
}

u32 RTPPACK_Process(void *handle, RTPPACK_PROC_PARAM *call)
{
    if (!handle || !call || !call->pOut || (!call->pData && call->uiDataLen))
        return PACK_ERR_NULL;
    return static_cast<Packer *>(handle)->process(*call);
}

u32 RTPPACK_SetSecureInfo()
{
    return PACK_ERR_UNSUPPORTED;
}
