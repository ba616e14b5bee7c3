// MPEG-2 program stream (ISO/IEC 13818-1).
#include "pack/ps_muxer.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "pack/byte_writer.h"
#include "platform/align.h"

namespace dsp {
namespace {

// Packs one unit of a frame in each call into PES packets, behind a pack header, system header and
// stream map where the frame calls for them. reset copies the settings and builds the fixed
// descriptors; process checks the call, lets appendHeaders write at the start of a frame and
// repeats appendPes until the data is used up. uiOutLen and uiConsumed in the call record carry
// the progress between these steps. The object lives in memory of the caller, and between calls it
// keeps the settings, the map version and the last private header.
constexpr u32 memSize = 304;
constexpr u32 packHeaderSize = 20;
constexpr u32 systemHeaderSize = 24;
constexpr u32 largestStreamMap = 1100;
constexpr u32 pesHeaderSize = 9; // up to the header length field
constexpr u32 ptsSize = 5;
constexpr u32 privateHeaderSize = 12;
// The length field of a PES packet has 16 bits, so even the largest packet with a repeated private
// header has to stay below 65536 bytes.
constexpr u32 largestPesRequest = 65496;
constexpr u32 firstVideoId = 0xE0;
constexpr u32 firstAudioId = 0xC0;
constexpr u32 privateId = 0xBD;

/** CRC of the byte `index`, polynomial 0x04C11DB7. */
constexpr std::array<u32, 256> crcTable = [] {
    std::array<u32, 256> table = {};
    for (u32 index = 0; index < table.size(); index++) {
        // Each of the eight steps shifts out the top bit and applies the polynomial if it was set.
        // Index 1 reaches the top after seven steps, so its entry is the polynomial itself.
        u32 crc = index << 24;
        for (int bit = 0; bit < 8; bit++)
            crc = crc << 1 ^ (crc & 0x80000000 ? 0x04C11DB7 : 0);
        table[index] = crc;
    }
    return table;
}();

/** How a PES packet is divided; it always fills whole words. */
struct PesLayout {
    u32 ptsLength;
    u32 stuffing;
    u32 payload;
};

/** The 33 bits of a 90 kHz clock in three groups, each closed by a marker bit: 36 bits. */
u64 clockField(u32 halfTicks)
{
    constexpr u64 groupMask = 0x7FFF;
    // The input counts at 45 kHz, so its 32 bits doubled need 33. For 45000 the clock is 90000,
    // which divides into the groups 0, 2 and 24464.
    const u64 clock = u64{halfTicks} << 1;
    return (clock >> 30) << 33 | u64{1} << 32 | (clock >> 15 & groupMask) << 17 | 1 << 16 |
           (clock & groupMask) << 1 | 1;
}

class PsMuxer {
public:
    u32 reset(PSMUX_STREAM_INFO &stream);
    u32 process(PSMUX_PROC_PARAM &call);

private:
    u32 writePackHeader(u8 *out, const PSMUX_PROC_PARAM &call) const;
    u32 writeSystemHeader(u8 *out) const;
    u32 writeStreamMap(u8 *out, const PSMUX_PROC_PARAM &call);
    void writeMapEntry(ByteWriter &map, u32 streamType, u32 id, u32 descriptors) const;
    bool appendHeaders(PSMUX_PROC_PARAM &call);
    bool appendPes(PSMUX_PROC_PARAM &call, u32 streamId);
    PesLayout layOutPes(u32 left, bool hasPts) const;
    void writeStuffing(ByteWriter &pes, const PSMUX_PROC_PARAM &call, u32 stuffing, u8 flags,
                       bool endsFrame) const;
    bool repeatsPrivateHeader() const;

    u32 streamFlags_;
    u32 descriptorFlags_;
    u32 muxRate_; // in units of 50 bytes a second
    u32 maxPes_;
    u32 videoStreamType_;
    u32 audioStreamType_;
    u32 privateStreamType_;
    u32 encryptType_;
    u32 videoNum_;
    u32 audioNum_;
    u32 version_;
    // Not set by reset, so the numbering of the maps runs on over a reset; it starts at 0 because
    // startPacker creates the object with all members zeroed.
    u32 mapVersion_;
    bool hasPackPerFrame_;
    bool hasPrivateBytes_;
    bool isExtended_;
    u8 deviceDescriptor_[deviceDescriptorSize];
    u8 videoDescriptor_[videoDescriptorSize];
    u8 audioDescriptor_[audioDescriptorSize];
    u8 clipDescriptor_[clipDescriptorSize];
    u8 timingDescriptor_[timingDescriptorSize];
    // Kept between calls, since with bOnePes a unit is spread over several of them and only the
    // first one brings this header.
    u8 privateHeader_[privateHeaderSize];
};
// The caller provides just memSize bytes, so a new member must still fit into them.
static_assert(sizeof(PsMuxer) <= memSize);

u32 PsMuxer::reset(PSMUX_STREAM_INFO &stream)
{
    // 0 and counts from 16 upwards become 1: 3 stays 3, but 16 gives 1.
    auto usedCount = [](u32 count) { return count == 0 || count >= PACK_STREAM_MAX ? 1 : count; };
    const PACK_VIDEO_INFO &video = stream.stVideo;
    // The bound goes back into the caller's record. A request of 70000 becomes 65496 there and
    // 65484 in maxPes_.
    stream.uiMaxPes = std::min(stream.uiMaxPes, largestPesRequest);
    // A repeated private header still fits.
    maxPes_ = alignDown(stream.uiMaxPes, 4) - privateHeaderSize;
    // Rounds up past the requested rate, so the field is never 0, a value the standard forbids:
    // 1,000,000 bytes a second give 20001.
    muxRate_ = stream.uiMuxRate / 50 + 1;
    streamFlags_ = stream.uiStreamFlags;
    descriptorFlags_ = stream.uiDescFlags | (video.bClip ? u32{PS_DESC_CLIP} : 0);
    videoStreamType_ = stream.uiVideoStreamType;
    audioStreamType_ = stream.uiAudioStreamType;
    privateStreamType_ = stream.uiPrivStreamType;
    encryptType_ = stream.uiEncryptType;
    videoNum_ = usedCount(stream.uiVideoNum);
    audioNum_ = usedCount(stream.uiAudioNum);
    hasPackPerFrame_ = stream.bPackPerFrame;
    hasPrivateBytes_ = stream.bPrivBytes;
    isExtended_ = stream.bExtended;
    version_ = video.uiAttrK == 1 || video.uiAttrK == 2 ? formatVersionMarked
                                                        : streamFormatVersion(video, isExtended_);

    // These descriptors are built once and copied into each map, so new values take effect only
    // with another reset. The basic and encryption descriptors depend on the call and are built in
    // writeStreamMap.
    fill_device_descriptor(deviceDescriptor_, stream.aucDeviceId);
    fill_video_descriptor(videoDescriptor_, video);
    fill_video_clip_descriptor(clipDescriptor_, video);
    // Takes frames a second: 3600 ticks give 25, and so does an unknown duration of 0.
    fill_timing_hrd_descriptor(timingDescriptor_,
                               video.uiFrameTicks ? 90000 / video.uiFrameTicks : 25, video.uiWidth,
                               video.uiHeight);
    fill_audio_descriptor(audioDescriptor_, stream.stAudio, stream.ucAudioMode);
    return PACK_OK;
}

u32 PsMuxer::writePackHeader(u8 *out, const PSMUX_PROC_PARAM &call) const
{
    ByteWriter header(out);
    header.word(0x000001BA);
    // 48 bits in all: the leading bits 01, the 36 bits of the clock field, nine bits of extension
    // and a last marker bit. They go out as 16 and 32 bits.
    const u64 clock = (u64{1} << 36 | clockField(call.uiScr)) << 10 | 1; // with an extension of 0
    header.half(static_cast<u32>(clock >> 32));
    header.word(static_cast<u32>(clock));
    header.bits(22, muxRate_);
    header.bits(2, 3);
    header.byte(0xFE); // six stuffing bytes
    header.half(0xFFFF);
    // The last four of the stuffing bytes can carry the frame number; a reader that skips stuffing
    // is not disturbed by it.
    header.word(hasPrivateBytes_ ? call.uiFrameNum : 0xFFFFFFFF);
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
    header.bits(22, muxRate_);
    header.bits(1, 1);
    header.byte(0x04); // one audio stream
    header.byte(0xE1); // both locks, one video stream
    header.byte(0x7F);
    // Behind each id stand the bits 11, a scale bit and a bound of 13 bits: 0xE0 0x80 means 128
    // units of 1024 bytes, 0xC0 0x08 means 8 units of 128 bytes.
    header.copy(streams, sizeof(streams));
    return header.length();
}

void PsMuxer::writeMapEntry(ByteWriter &map, u32 streamType, u32 id, u32 descriptors) const
{
    map.byte(streamType);
    map.byte(id);
    // The length is known only after the chosen descriptors are written, so the place is kept for
    // closeLength. With no flags set the list stays empty.
    u8 *lengthField = map.position();
    map.half(0);
    if (descriptors & PS_DESC_VIDEO)
        map.copy(videoDescriptor_, sizeof(videoDescriptor_));
    if (descriptors & PS_DESC_CLIP)
        map.copy(clipDescriptor_, sizeof(clipDescriptor_));
    if (descriptors & PS_DESC_TIMING)
        map.copy(timingDescriptor_, sizeof(timingDescriptor_));
    if (descriptors & PS_DESC_AUDIO)
        map.copy(audioDescriptor_, sizeof(audioDescriptor_));
    closeLength(lengthField, map);
}

u32 PsMuxer::writeStreamMap(u8 *out, const PSMUX_PROC_PARAM &call)
{
    ByteWriter map(out);
    map.word(0x000001BC);
    u8 *mapLength = map.position();
    map.half(0);
    // Each map gets the next version, even with the same content; five bits are sent, so 31 is
    // followed by 0.
    map.byte(0xE0 | (mapVersion_++ & 0x1F));
    map.byte(0xFF);

    u8 *infoLength = map.position();
    map.half(0);
    if (descriptorFlags_ & PS_DESC_BASIC)
        map.skip(fill_basic_descriptor(map.position(), call.stTime, encryptType_,
                                       call.uiCompanyCode, call.uiInfoValue, version_));
    if (descriptorFlags_ & PS_DESC_DEVICE)
        map.copy(deviceDescriptor_, sizeof(deviceDescriptor_));
    const u8 *encrypt = call.aucEncrypt;
    // One zero byte among the four is enough to leave the descriptor out.
    if ((descriptorFlags_ & PS_DESC_ENCRYPT) && encrypt[0] && encrypt[1] && encrypt[2] &&
        encrypt[3])
        map.skip(fill_encrypt_descriptor(map.position(), encrypt[0], encrypt[1], encrypt[2],
                                         encrypt[3]));
    closeLength(infoLength, map);

    u8 *streamsLength = map.position();
    map.half(0);
    constexpr u32 videoDescriptors = PS_DESC_VIDEO | PS_DESC_CLIP | PS_DESC_TIMING;
    if (streamFlags_ & PACK_HAS_VIDEO)
        for (u32 i = 0; i < videoNum_; i++)
            writeMapEntry(map, videoStreamType_, firstVideoId + i,
                          descriptorFlags_ & videoDescriptors);
    if (streamFlags_ & PACK_HAS_AUDIO)
        for (u32 i = 0; i < audioNum_; i++)
            writeMapEntry(map, audioStreamType_, firstAudioId + i,
                          descriptorFlags_ & PS_DESC_AUDIO);
    if (streamFlags_ & PACK_HAS_PRIVATE)
        writeMapEntry(map, privateStreamType_, privateId, 0);
    closeLength(streamsLength, map);

    constexpr u32 crcSize = 4;
    // Counts what follows the field, with the CRC still to come: 100 bytes so far give 98. It must
    // be written before the CRC is taken, which covers it.
    putHalf(mapLength, map.length() + crcSize - 6);
    map.wordLittleEndian(PSMUX_mpeg2_crc(out, map.length()));
    return map.length();
}

/** Pack header, system header and stream map before a frame; false when they do not fit. */
bool PsMuxer::appendHeaders(PSMUX_PROC_PARAM &call)
{
    const bool isVideo = call.uiFrameType < PACK_FRAME_AUDIO;
    const bool isKey = isVideo && call.bKeyFrame;
    // Without bPackPerFrame, audio, private data and video of type 0 go out with no pack header.
    // Key frames and video of types 1 to 3 get one.
    if (!hasPackPerFrame_ && !isKey && !(isVideo && call.uiFrameType > 0))
        return true;
    if (call.uiOutSize < packHeaderSize + (isKey ? systemHeaderSize : 0))
        return false;
    // Starts the output length; the system header, the map and the PES packets add to it.
    call.uiOutLen = writePackHeader(call.pOut, call);
    if (!isKey)
        return true;
    call.uiOutLen += writeSystemHeader(call.pOut + call.uiOutLen);
    // Built aside, because the length of the map is known only when it is finished and the
    // caller's room is tested against that.
    u8 map[largestStreamMap];
    const u32 mapLength = writeStreamMap(map, call);
    if (call.uiOutSize - call.uiOutLen < mapLength)
        return false;
    memcpy(call.pOut + call.uiOutLen, map, mapLength);
    call.uiOutLen += mapLength;
    return true;
}

PesLayout PsMuxer::layOutPes(u32 left, bool hasPts) const
{
    // Both values leave the same remainder when divided by 4, so the rounding below, which reckons
    // with 2, serves extended streams as well.
    const u32 leastStuffing = isExtended_ ? 6 : 2;
    const u32 ptsLength = hasPts ? ptsSize : 0;
    const u32 whole = left + pesHeaderSize + 2 + ptsLength;
    // With 101 bytes left and a time stamp, whole is 117 and stuffing 2 + 3: the packet has 9 + 5
    // + 5 + 101 = 120 bytes.
    const u32 stuffing = leastStuffing + (-whole & 3);
    // Data that does not fit fills the packet to exactly maxPes_, itself a multiple of 4, and
    // leaves at least one byte for the next packet.
    const u32 payload = whole <= maxPes_ ? left : maxPes_ - pesHeaderSize - ptsLength - stuffing;
    return {ptsLength, stuffing, payload};
}

void PsMuxer::writeStuffing(ByteWriter &pes, const PSMUX_PROC_PARAM &call, u32 stuffing, u8 flags,
                            bool endsFrame) const
{
    // All bytes are filled first and some then overwritten. Bytes 1 and 2 and the last one never
    // collide, because extended streams have at least 6.
    u8 *bytes = pes.position();
    pes.fill(0xFF, stuffing);
    if (isExtended_) {
        // The last packet of a key frame, type 3, gets 0x40 + 0x30 + 0x04 = 0x74 when bExtFlag is
        // 0.
        bytes[1] = static_cast<u8>(0x40 | (call.uiFrameType & 3) << 4 |
                                   (call.bExtFlag ? 1 << 3 : 0) | (endsFrame ? 1 << 2 : 0));
        bytes[2] = static_cast<u8>(call.ucExtNibble | call.uiExtValue << 4);
    }
    if (hasPrivateBytes_)
        bytes[stuffing - 1] = flags;
}

/** Private data of some types has its header, with the number of packets, in each packet. */
bool PsMuxer::repeatsPrivateHeader() const
{
    // The low byte comes first: data that begins with 0x08 0x04 has type 0x0408.
    const u32 type = privateHeader_[0] | privateHeader_[1] << 8;
    return type == 0x0408 || type == 0x0101 || type == 0x0D00;
}

/** A PES packet with the next part of the unit; false when it does not fit. */
bool PsMuxer::appendPes(PSMUX_PROC_PARAM &call, u32 streamId)
{
    const u32 position = call.uiConsumed;
    const bool hasOwnHeader = streamId == privateId && repeatsPrivateHeader();
    PesLayout layout = layOutPes(call.uiDataLen - position, position == 0);
    // The private header states its length in words, so a packet must not end within one.
    if (hasOwnHeader)
        layout.payload &= ~3U;
    // An upper bound: in the first packet of a unit the private header takes the place of 12 data
    // bytes, in later ones it comes on top.
    const u32 largest = pesHeaderSize + layout.ptsLength + layout.stuffing + layout.payload +
                        (hasOwnHeader ? privateHeaderSize : 0);
    if (call.uiOutSize - call.uiOutLen < largest)
        return false;

    const bool startsUnit = position == 0 && call.bUnitStart;
    const bool endsUnit = position + layout.payload == call.uiDataLen && call.bUnitEnd;
    // Cleared bits tell the position: bit 1 the start of a unit, bit 0 its end, bit 2 the end of
    // the frame. A last unit in a single packet gets 0xF8, a middle packet 0xFF.
    u8 flags = startsUnit ? 0xFD : 0xFF;
    if (endsUnit)
        flags &= call.bLastUnit ? ~0x05 : ~0x01;

    ByteWriter pes(call.pOut + call.uiOutLen);
    pes.word(0x00000100 | streamId);
    u8 *lengthField = pes.position();
    pes.half(0);
    const u32 scrambling = call.aucEncrypt[1] & 3;
    const bool hasPriority = call.uiFrameType != 0;
    pes.byte(0x80 | scrambling << 4 | hasPriority << 3 | startsUnit << 2); // aligned at the start
    pes.byte(layout.ptsLength ? 0x80 : 0);
    pes.byte(layout.ptsLength + layout.stuffing);
    if (layout.ptsLength) {
        // The bits 0010 before the 36 of the clock field make the five bytes of ptsSize.
        const u64 pts = u64{2} << 36 | clockField(call.uiPts);
        pes.byte(static_cast<u32>(pts >> 32));
        pes.word(static_cast<u32>(pts));
    }
    writeStuffing(pes, call, layout.stuffing, flags, endsUnit && call.bLastUnit);

    // The unit's first 12 bytes are already in privateHeader_ and go out from there with changed
    // fields, so they are skipped in the data.
    u32 skipped = 0;
    if (hasOwnHeader) {
        if (startsUnit) {
            skipped = privateHeaderSize;
            privateHeader_[7] = static_cast<u8>(call.uiDataLen / maxPes_ + 1);
            privateHeader_[8] = 0;
        }
        // Words behind the first four bytes of the header: a first packet with 112 bytes of
        // payload gives (112 - 12 + 8) / 4 = 27.
        putHalf(privateHeader_ + 2, (layout.payload - skipped + 8) / 4);
        pes.copy(privateHeader_, privateHeaderSize);
    }
    pes.copy(call.pData + position + skipped, layout.payload - skipped);
    closeLength(lengthField, pes);
    call.uiOutLen += pes.length();
    // Skipped header bytes count as consumed, too, because layout.payload includes them.
    call.uiConsumed += layout.payload;
    return true;
}

u32 PsMuxer::process(PSMUX_PROC_PARAM &call)
{
    // Both results count within this call only. A caller that goes on with a unit passes pData
    // from the first byte not yet consumed.
    call.uiOutLen = 0;
    call.uiConsumed = 0;
    const bool isAudio = call.uiFrameType == PACK_FRAME_AUDIO;
    const bool isPrivate = call.uiFrameType == PACK_FRAME_PRIVATE;
    if (call.uiFrameType > PACK_FRAME_PRIVATE)
        return PACK_ERR_STREAM;
    if (!isPrivate && call.uiStreamIdx >= (isAudio ? audioNum_ : videoNum_))
        return PACK_ERR_STREAM;
    if (isPrivate && call.uiDataLen % 4 != 0)
        return PACK_ERR_UNSUPPORTED;

    // Must come before the first appendPes, which decides by this header whether to repeat it.
    // Data shorter than 12 bytes leaves it zeroed, and so it is not repeated.
    if (isPrivate && call.bUnitStart) {
        memset(privateHeader_, 0, sizeof(privateHeader_));
        if (call.uiDataLen >= privateHeaderSize)
            memcpy(privateHeader_, call.pData, privateHeaderSize);
    }
    if (call.bFirstUnit && call.bUnitStart && !appendHeaders(call))
        return PACK_ERR_SPACE;
    const u32 streamId =
        isPrivate ? privateId : (isAudio ? firstAudioId : firstVideoId) + call.uiStreamIdx;
    // An empty unit writes no PES packet but still succeeds, and the headers before it stay.
    while (call.uiConsumed < call.uiDataLen) {
        if (!appendPes(call, streamId))
            return PACK_ERR_SPACE;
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
    return dsp::tellMemSize(param, dsp::memSize);
}

u32 PSMUX_Create(PSMUX_PARAM *param, void **handle)
{
    // More than 16 streams are refused here, while exactly 16 pass and are then taken for 1 by
    // reset.
    if (param && std::max(param->stStream.uiVideoNum, param->stStream.uiAudioNum) > PACK_STREAM_MAX)
        return PACK_NOTHING;
    return dsp::startPacker<PsMuxer>(param, handle);
}

u32 PSMUX_ResetStreamInfo(void *handle, PSMUX_STREAM_INFO *stream)
{
    return dsp::callPacker(&PsMuxer::reset, handle, stream);
}

u32 PSMUX_Process(void *handle, PSMUX_PROC_PARAM *call)
{
    return dsp::callPacker(&PsMuxer::process, handle, call);
}

u32 PSMUX_is_vaild_stream_id(u32 id, void *)
{
    // Video ids run from 0xE0 to 0xEF.
    return id >= dsp::firstVideoId && id < dsp::firstVideoId + PACK_STREAM_MAX;
}

u32 PSMUX_mpeg2_crc(const u8 *data, u32 length)
{
    // Starts with all bits set, which is also the answer for no data. Each byte then meets the top
    // byte of the CRC to choose the table entry.
    u32 crc = 0xFFFFFFFF;
    for (u32 i = 0; i < length; i++)
        crc = crc << 8 ^ dsp::crcTable[crc >> 24 ^ data[i]];
    return crc;
}
