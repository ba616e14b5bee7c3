// MPEG-2 program stream (ISO/IEC 13818-1).
#include "pack/ps_muxer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

#include "pack/byte_writer.h"

namespace dsp {
namespace {

constexpr u32 memSize = 304;
constexpr u32 packHeaderSize = 20;
constexpr u32 systemHeaderSize = 24;
constexpr u32 largestStreamMap = 1100;
constexpr u32 pesHeaderSize = 9; // up to the header length field
constexpr u32 ptsSize = 5;
constexpr u32 privateHeaderSize = 12;
constexpr u32 largestPesRequest = 65496;
constexpr u32 firstVideoId = 0xE0;
constexpr u32 firstAudioId = 0xC0;
constexpr u32 privateId = 0xBD;

/** CRC of the byte `index`, polynomial 0x04C11DB7. */
constexpr std::array<u32, 256> crcTable = [] {
    std::array<u32, 256> table = {};
    for (u32 index = 0; index < table.size(); index++) {
        u32 crc = index << 24;
        for (int bit = 0; bit < 8; bit++)
            crc = crc << 1 ^ (crc & 0x80000000 ? 0x04C11DB7 : 0);
        table[index] = crc;
    }
    return table;
}();

/** How one PES packet is divided; it always fills whole words. */
struct PesLayout {
    u32 ptsLength;
    u32 stuffing;
    u32 payload;
};

struct PsMuxer {
    void reset(PSMUX_STREAM_INFO &stream);
    u32 process(PSMUX_PROC_PARAM &call);

private:
    u32 writePackHeader(u8 *out, const PSMUX_PROC_PARAM &call) const;
    u32 writeSystemHeader(u8 *out) const;
    u32 writeStreamMap(u8 *out, const PSMUX_PROC_PARAM &call);
    void writeMapEntry(ByteWriter &map, u32 streamType, u32 id, u32 descriptors) const;
    bool writeHeaders(PSMUX_PROC_PARAM &call);
    bool repeatsPrivateHeader(const PSMUX_PROC_PARAM &call) const;
    PesLayout layOutPes(u32 left, bool hasPts) const;
    u32 writePes(u8 *out, const PSMUX_PROC_PARAM &call, u32 streamId, u32 position,
                 PesLayout layout);
    void writeStuffing(ByteWriter &pes, const PSMUX_PROC_PARAM &call, u32 stuffing, u8 flags,
                       bool endsFrame) const;

    u32 streamFlags;
    u32 descriptorFlags;
    u32 muxRate; // in units of 50 bytes a second
    u32 maxPes;
    u32 videoStreamType;
    u32 audioStreamType;
    u32 privateStreamType;
    u32 encryptType;
    u32 videoNum;
    u32 audioNum;
    u32 version;
    u32 mapVersion;
    bool hasPackPerFrame;
    bool hasPrivateBytes;
    bool isExtended;
    bool hasAttrK;
    u8 deviceDescriptor[deviceDescriptorSize];
    u8 videoDescriptor[videoDescriptorSize];
    u8 audioDescriptor[audioDescriptorSize];
    u8 clipDescriptor[clipDescriptorSize];
    u8 timingDescriptor[timingDescriptorSize];
    u8 privateHeader[privateHeaderSize];
};
static_assert(sizeof(PsMuxer) <= memSize);

void PsMuxer::reset(PSMUX_STREAM_INFO &stream)
{
    auto usedCount = [](u32 count) { return count == 0 || count >= PACK_STREAM_MAX ? 1 : count; };
    stream.uiMaxPes = std::min(stream.uiMaxPes, largestPesRequest);
    maxPes = (stream.uiMaxPes & ~3U) - privateHeaderSize; // a repeated private header still fits
    muxRate = stream.uiMuxRate / 50 + 1;
    streamFlags = stream.uiStreamFlags;
    descriptorFlags = stream.uiDescFlags | (stream.stVideo.bClip ? u32{PS_DESC_CLIP} : 0);
    videoStreamType = stream.uiVideoStreamType;
    audioStreamType = stream.uiAudioStreamType;
    privateStreamType = stream.uiPrivStreamType;
    encryptType = stream.uiEncryptType;
    videoNum = usedCount(stream.uiVideoNum);
    audioNum = usedCount(stream.uiAudioNum);
    hasPackPerFrame = stream.bPackPerFrame;
    hasPrivateBytes = stream.bPrivBytes;
    isExtended = stream.bExtended;
    hasAttrK = stream.stVideo.uiAttrK == 1 || stream.stVideo.uiAttrK == 2;
    version = streamFormatVersion(stream.stVideo, isExtended);

    const PACK_VIDEO_INFO &video = stream.stVideo;
    fill_device_descriptor(deviceDescriptor, stream.aucDeviceId);
    fill_video_descriptor(videoDescriptor, video);
    fill_video_clip_descriptor(clipDescriptor, video);
    fill_timing_hrd_descriptor(timingDescriptor,
                               video.uiFrameTicks ? 90000 / video.uiFrameTicks : 25, video.uiWidth,
                               video.uiHeight);
    fill_audio_descriptor(audioDescriptor, stream.stAudio, stream.ucAudioMode);
}

u32 PsMuxer::writePackHeader(u8 *out, const PSMUX_PROC_PARAM &call) const
{
    u64 clock = u64{call.uiScr} * 2;
    ByteWriter header(out);
    header.word(0x000001BA);
    header.bits(2, 1);
    header.bits(3, static_cast<u32>(clock >> 30));
    header.bits(1, 1);
    header.bits(15, static_cast<u32>(clock >> 15));
    header.bits(1, 1);
    header.bits(15, static_cast<u32>(clock));
    header.bits(1, 1);
    header.bits(9, 0); // clock extension
    header.bits(1, 1);
    header.bits(22, muxRate);
    header.bits(2, 3);
    header.byte(0xFE); // six stuffing bytes
    header.half(0xFFFF);
    header.word(hasPrivateBytes ? call.uiFrameNum : 0xFFFFFFFF);
    return header.length();
}

u32 PsMuxer::writeSystemHeader(u8 *out) const
{
    // Stream id and buffer bound of video, audio, and both kinds of private data.
    constexpr u8 streams[] = {0xE0, 0xE0, 0x80, 0xC0, 0xC0, 0x08,
                              0xBD, 0xE0, 0x80, 0xBF, 0xE0, 0x80};
    ByteWriter header(out);
    header.word(0x000001BB);
    header.half(systemHeaderSize - 6);
    header.bits(1, 1);
    header.bits(22, muxRate);
    header.bits(1, 1);
    header.byte(0x04); // one audio stream
    header.byte(0xE1); // both locks, one video stream
    header.byte(0x7F);
    header.copy(streams, sizeof(streams));
    return header.length();
}

void PsMuxer::writeMapEntry(ByteWriter &map, u32 streamType, u32 id, u32 descriptors) const
{
    map.byte(streamType);
    map.byte(id);
    u8 *lengthField = map.position();
    map.half(0);
    if (descriptors & PS_DESC_VIDEO)
        map.copy(videoDescriptor, sizeof(videoDescriptor));
    if (descriptors & PS_DESC_CLIP)
        map.copy(clipDescriptor, sizeof(clipDescriptor));
    if (descriptors & PS_DESC_TIMING)
        map.copy(timingDescriptor, sizeof(timingDescriptor));
    if (descriptors & PS_DESC_AUDIO)
        map.copy(audioDescriptor, sizeof(audioDescriptor));
    putHalf(lengthField, static_cast<u32>(map.position() - lengthField) - 2);
}

u32 PsMuxer::writeStreamMap(u8 *out, const PSMUX_PROC_PARAM &call)
{
    ByteWriter map(out);
    map.word(0x000001BC);
    u8 *mapLength = map.position();
    map.half(0);
    map.byte(0xE0 | (mapVersion++ & 0x1F));
    map.byte(0xFF);

    u8 *infoLength = map.position();
    map.half(0);
    if (descriptorFlags & PS_DESC_BASIC) {
        u8 descriptor[basicDescriptorSize];
        fill_basic_descriptor(descriptor, call.stTime, encryptType, call.uiCompanyCode,
                              call.uiInfoValue, version);
        if (hasAttrK)
            descriptor[5] = 3;
        map.copy(descriptor, sizeof(descriptor));
    }
    if (descriptorFlags & PS_DESC_DEVICE)
        map.copy(deviceDescriptor, sizeof(deviceDescriptor));
    const u8 *encrypt = call.aucEncrypt;
    if ((descriptorFlags & PS_DESC_ENCRYPT) && encrypt[0] && encrypt[1] && encrypt[2] &&
        encrypt[3]) {
        u8 descriptor[encryptDescriptorSize];
        fill_encrypt_descriptor(descriptor, encrypt[0], encrypt[1], encrypt[2], encrypt[3]);
        map.copy(descriptor, sizeof(descriptor));
    }
    putHalf(infoLength, static_cast<u32>(map.position() - infoLength) - 2);

    u8 *streamsLength = map.position();
    map.half(0);
    constexpr u32 videoDescriptors = PS_DESC_VIDEO | PS_DESC_CLIP | PS_DESC_TIMING;
    if (streamFlags & PACK_HAS_VIDEO)
        for (u32 i = 0; i < videoNum; i++)
            writeMapEntry(map, videoStreamType, firstVideoId + i,
                          descriptorFlags & videoDescriptors);
    if (streamFlags & PACK_HAS_AUDIO)
        for (u32 i = 0; i < audioNum; i++)
            writeMapEntry(map, audioStreamType, firstAudioId + i, descriptorFlags & PS_DESC_AUDIO);
    if (streamFlags & PACK_HAS_PRIVATE)
        writeMapEntry(map, privateStreamType, privateId, 0);
    putHalf(streamsLength, static_cast<u32>(map.position() - streamsLength) - 2);

    putHalf(mapLength, static_cast<u32>(map.position() - mapLength) - 2 + 4); // with the CRC
    map.wordLittleEndian(PSMUX_mpeg2_crc(out, map.length()));
    return map.length();
}

/** Pack header, system header and stream map before the first unit of a frame. */
bool PsMuxer::writeHeaders(PSMUX_PROC_PARAM &call)
{
    bool isKey = call.bKeyFrame && call.uiFrameType < PACK_FRAME_AUDIO;
    bool isTypedVideo = call.uiFrameType >= 1 && call.uiFrameType <= 3;
    if (!isKey && !isTypedVideo && !hasPackPerFrame)
        return true;
    u32 left = call.uiOutSize - call.uiOutLen;
    u32 needed = packHeaderSize + (isKey ? systemHeaderSize : 0);
    if (left < needed)
        return false;
    u8 *out = call.pOut + call.uiOutLen;
    u32 length = writePackHeader(out, call);
    if (isKey) {
        length += writeSystemHeader(out + length);
        u8 map[largestStreamMap];
        u32 mapLength = writeStreamMap(map, call);
        if (left - length < mapLength) {
            call.uiOutLen += length;
            return false;
        }
        memcpy(out + length, map, mapLength);
        length += mapLength;
    }
    call.uiOutLen += length;
    return true;
}

/** Private data of some types has its header, with the number of packets, in each packet. */
bool PsMuxer::repeatsPrivateHeader(const PSMUX_PROC_PARAM &call) const
{
    if (call.uiFrameType != PACK_FRAME_PRIVATE)
        return false;
    if (call.bUnitStart && call.uiDataLen < privateHeaderSize)
        return false;
    u32 type = privateHeader[0] | privateHeader[1] << 8;
    return type == 0x0408 || type == 0x0101 || type == 0x0D00;
}

PesLayout PsMuxer::layOutPes(u32 left, bool hasPts) const
{
    u32 leastStuffing = isExtended ? 6 : 2;
    u32 ptsLength = hasPts ? ptsSize : 0;
    u32 whole = left + pesHeaderSize + 2 + ptsLength;
    u32 stuffing =
        whole % 4 == 0 || whole == maxPes ? leastStuffing : leastStuffing + 4 - whole % 4;
    u32 payload = whole <= maxPes ? left : maxPes - pesHeaderSize - ptsLength - stuffing;
    return {ptsLength, stuffing, payload};
}

void PsMuxer::writeStuffing(ByteWriter &pes, const PSMUX_PROC_PARAM &call, u32 stuffing, u8 flags,
                            bool endsFrame) const
{
    u8 *bytes = pes.position();
    pes.fill(0xFF, stuffing);
    if (isExtended) {
        bytes[1] = static_cast<u8>(0x40 | (call.uiFrameType & 3) << 4 |
                                   (call.bExtFlag ? 1 << 3 : 0) | (endsFrame ? 1 << 2 : 0));
        bytes[2] = static_cast<u8>(call.ucExtNibble | call.uiExtValue << 4);
    }
    if (hasPrivateBytes)
        bytes[stuffing - 1] = flags;
}

/** One PES packet from `position` of the unit; answers its length. */
u32 PsMuxer::writePes(u8 *out, const PSMUX_PROC_PARAM &call, u32 streamId, u32 position,
                      PesLayout layout)
{
    bool startsUnit = position == 0 && call.bUnitStart;
    bool endsUnit = position + layout.payload == call.uiDataLen && call.bUnitEnd;
    u8 flags = startsUnit ? 0xFD : 0xFF;
    if (endsUnit)
        flags &= call.bLastUnit ? ~0x05 : ~0x01;

    ByteWriter pes(out);
    pes.word(0x00000100 | streamId);
    u8 *lengthField = pes.position();
    pes.half(0);
    pes.bits(2, 2);
    pes.bits(2, call.aucEncrypt[1]); // scrambling control
    pes.bits(1, call.uiFrameType != 0);
    pes.bits(1, startsUnit); // data alignment
    pes.bits(2, 0);
    pes.byte(layout.ptsLength ? 0x80 : 0);
    pes.byte(layout.ptsLength + layout.stuffing);
    if (layout.ptsLength) {
        u64 pts = u64{call.uiPts} * 2;
        pes.bits(4, 2);
        pes.bits(3, static_cast<u32>(pts >> 30));
        pes.bits(1, 1);
        pes.bits(15, static_cast<u32>(pts >> 15));
        pes.bits(1, 1);
        pes.bits(15, static_cast<u32>(pts));
        pes.bits(1, 1);
    }
    writeStuffing(pes, call, layout.stuffing, flags, endsUnit && call.bLastUnit);

    const u8 *data = call.pData + position;
    u32 length = layout.payload;
    if (repeatsPrivateHeader(call)) {
        if (position == 0 && call.bUnitStart) {
            putHalf(privateHeader + 2, (length - 4) / 4);
            privateHeader[7] = static_cast<u8>(call.uiDataLen / maxPes + 1);
            privateHeader[8] = 0;
            data += privateHeaderSize;
            length -= privateHeaderSize;
        } else {
            putHalf(privateHeader + 2, (length + 8) / 4);
        }
        pes.copy(privateHeader, privateHeaderSize);
    }
    pes.copy(data, length);
    putHalf(lengthField, pes.length() - 6);
    return pes.length();
}

u32 PsMuxer::process(PSMUX_PROC_PARAM &call)
{
    call.uiOutLen = 0;
    call.uiConsumed = 0;
    bool isAudio = call.uiFrameType == PACK_FRAME_AUDIO;
    bool isPrivate = call.uiFrameType == PACK_FRAME_PRIVATE;
    if (call.uiFrameType > PACK_FRAME_PRIVATE)
        return PACK_ERR_STREAM;
    if (!isPrivate && call.uiStreamIdx >= (isAudio ? audioNum : videoNum))
        return PACK_ERR_STREAM;
    if (isPrivate && call.uiDataLen % 4 != 0)
        return PACK_ERR_UNSUPPORTED;

    u32 streamId =
        isPrivate ? privateId : (isAudio ? firstAudioId : firstVideoId) + call.uiStreamIdx;
    if (isPrivate && call.bUnitStart) {
        memset(privateHeader, 0, sizeof(privateHeader));
        memcpy(privateHeader, call.pData, std::min(call.uiDataLen, privateHeaderSize));
    }
    if (call.bFirstUnit && call.bUnitStart && !writeHeaders(call))
        return PACK_ERR_SPACE;

    bool isCounted = repeatsPrivateHeader(call);
    while (call.uiConsumed < call.uiDataLen) {
        PesLayout layout = layOutPes(call.uiDataLen - call.uiConsumed, call.uiConsumed == 0);
        if (isCounted)
            layout.payload &= ~3U;
        u32 largest = pesHeaderSize + layout.ptsLength + layout.stuffing + layout.payload +
                      (isCounted ? privateHeaderSize : 0);
        if (call.uiOutSize - call.uiOutLen < largest)
            return PACK_ERR_SPACE;
        call.uiOutLen +=
            writePes(call.pOut + call.uiOutLen, call, streamId, call.uiConsumed, layout);
        call.uiConsumed += layout.payload;
        if (call.bOnePes)
            break;
    }
    return PACK_OK;
}

} // namespace
} // namespace dsp

using dsp::PsMuxer;

u32 PSMUX_GetMemSize(PSMUX_PARAM *param)
{
    if (!param)
        return PACK_ERR_NULL;
    param->mem_size = dsp::memSize;
    return PACK_OK;
}

u32 PSMUX_Create(PSMUX_PARAM *param, void **handle)
{
    if (!param || !handle || !param->mem)
        return PACK_ERR_NULL;
    if (param->stStream.uiVideoNum > PACK_STREAM_MAX ||
        param->stStream.uiAudioNum > PACK_STREAM_MAX)
        return PACK_NOTHING;
    PsMuxer *muxer = new (param->mem) PsMuxer();
    muxer->reset(param->stStream);
    *handle = muxer;
    return PACK_OK;
}

u32 PSMUX_ResetStreamInfo(void *handle, PSMUX_STREAM_INFO *stream)
{
    if (!handle || !stream)
        return PACK_ERR_NULL;
    static_cast<PsMuxer *>(handle)->reset(*stream);
    return PACK_OK;
}

u32 PSMUX_Process(void *handle, PSMUX_PROC_PARAM *call)
{
    if (!handle || !call || !call->pOut || (!call->pData && call->uiDataLen))
        return PACK_ERR_NULL;
    return static_cast<PsMuxer *>(handle)->process(*call);
}

u32 PSMUX_is_vaild_stream_id(u32 id, void *)
{
    return id >= dsp::firstVideoId && id < dsp::firstVideoId + PACK_STREAM_MAX;
}

u32 PSMUX_mpeg2_crc(const u8 *data, u32 length)
{
    u32 crc = 0xFFFFFFFF;
    for (u32 i = 0; i < length; i++)
        crc = crc << 8 ^ dsp::crcTable[crc >> 24 ^ data[i]];
    return crc;
}
