// Units and windows of a decode ring, read in place.
#include <algorithm>
#include <cstring>
#include <utility>

#include "pack/start_code.h"
#include "platform/log.h"
#include "playback/demux/channel.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

constexpr u32 prefixSize = 4;
constexpr u32 markerSize = 4;
constexpr u32 slack = 4; // a unit may end so many bytes before the write index

/** Unread bytes at a place, which may cross the ring's end. */
class RingBytes {
public:
    RingBytes(const DEM_CHN &chn, u32 position) : chn_(chn), position_(position) {}

    u8 operator[](u32 index) const
    {
        const u32 at = position_ + index;
        return chn_.orgBufAddr[at < chn_.orgBufLen ? at : at - chn_.orgBufLen];
    }
    bool isMarker() const
    {
        return (*this)[0] == 0x88 && (*this)[1] == 0x77 && (*this)[2] == 0x66 && (*this)[3] == 0x55;
    }
    bool isPrefix(u32 at = 0) const { return (*this)[at] == 3 && (*this)[at + 1] == 0; }
    /** A unit of RTSP, with packets or reports of pictures, sound or another medium. */
    bool isInterleaved() const { return (*this)[0] == '$' && (*this)[1] < 8; }
    /** One with packets of pictures or sound. */
    bool isMedia() const { return (*this)[1] == 0 || (*this)[1] == 2; }
    /** An RTP header, where a prefix should be. */
    bool isPlainPacket() const { return !isMarker() && (*this)[0] >> 6 == 2; }

private:
    const DEM_CHN &chn_;
    u32 position_;
};

struct Unit {
    enum Kind { none, incomplete, found, other } kind;
    u32 headerSize;
    u32 length; // of the packet
};

/**
 * What stands at the read index. In foreign data each word can look like a unit: `isLogged` is set
 * for the first one alone.
 */
Unit readUnit(const DEM_CHN &chn, bool isLogged)
{
    const RingBytes bytes(chn, chn.readIdx);
    const bool isMarked = bytes.isMarker();
    const bool isPool = isMarked || bytes.isPrefix();
    const bool isInterleaved = !isPool && bytes.isInterleaved();
    if (!isPool && !isInterleaved)
        return {Unit::none, 0, 0};
    if (isPool && chn.unreadLen <= markerSize + prefixSize)
        return {Unit::incomplete, 0, 0};

    const u32 at = isMarked ? markerSize : 0;
    if (isMarked && !bytes.isPrefix(at)) {
        if (isLogged)
            LOG_ERROR("search rtp packet failed %d %d", bytes[at], bytes[at + 1]);
        return {Unit::none, 0, 0};
    }
    const u32 headerSize = at + prefixSize;
    u32 length = isInterleaved ? bytes[2] << 8 | bytes[3] : bytes[at + 3] << 8 | bytes[at + 2];
    if (isPool) {
        if (length < prefixSize)
            return {Unit::none, 0, 0};
        length -= prefixSize;
    }
    if (headerSize + length >= chn.orgBufLen)
        return {Unit::none, 0, 0}; // it could never be there whole
    if (length > chn.unreadLen - headerSize)
        return {Unit::incomplete, headerSize, length};
    const Unit unit = {isInterleaved && !bytes.isMedia() ? Unit::other : Unit::found, headerSize,
                       length};
    if (chn.unreadLen - headerSize - length <= slack)
        return unit;

    const u32 nextPosition = (chn.readIdx + headerSize + length) % chn.orgBufLen;
    const RingBytes next(chn, nextPosition);
    const bool isNext =
        isPool ? next.isMarker() || next.isPrefix() || (next[0] == 0 && nextPosition % 4 != 0)
               : next.isInterleaved();
    if (isNext)
        return unit;
    if (isLogged)
        LOG_WARN("rtp demux sync lost!%x %x %x %x pos %d nextPos %d", next[0], next[1], next[2],
                 next[3], chn.readIdx, nextPosition);
    return {Unit::none, 0, 0};
}

} // namespace

i32 DemSearchPackStart(DEM_CHN &chn)
{
    if (chn.unreadLen < DEM_UNREAD_MIN)
        return -1;
    if (!std::exchange(chn.isBegun, 1) && RingBytes(chn, chn.readIdx).isPlainPacket())
        LOG_WARN("RTP packets can't be played without a prefix with their length");
    u32 skipped = 0;
    while (chn.unreadLen > prefixSize) {
        const Unit unit = readUnit(chn, skipped == 0);
        switch (unit.kind) {
        case Unit::incomplete:
            return -1;
        case Unit::found:
            consume(chn, unit.headerSize);
            return static_cast<i32>(unit.length);
        case Unit::other:
            consume(chn, unit.headerSize + unit.length);
            break;
        case Unit::none:
            consume(chn, 1);
            skipped++;
        }
    }
    if (skipped != 0)
        LOG_WARN("chan = %d rtpUnpack search start code skip %d bytes", chn.chnNum, skipped);
    return -1;
}

bool isRepeated(DEM_CHN &chn, u32 length)
{
    DEM_PACKET_START packet = {length, {}, {}};
    constexpr u32 headerSize = sizeof(packet.header);
    constexpr u32 startSize = headerSize + sizeof(packet.payload);
    const std::span<const u8> start = ringWindow(chn, std::min(length, startSize), true);
    memcpy(&packet.header, start.data(), headerSize);
    memcpy(&packet.payload, start.data() + headerSize, start.size() - headerSize);

    auto &memory = chn.lastPackets;
    const auto last = std::span(memory).first(std::min(chn.packetCount, memory.size()));
    const auto alike = std::ranges::count(last, packet.header, &DEM_PACKET_START::header);
    // Not all senders number their packets. Where different ones have the same header, or all have,
    // equal ones are pieces of a dark picture, or of silence.
    const bool hasCome = alike != 0 && (alike == 1 || alike != std::ssize(last)) &&
                         std::ranges::count(last, packet) == alike;
    memory[chn.packetCount++ % memory.size()] = packet;
    return hasCome;
}

i32 DemSearchStartCode(std::span<const u8> data, u32 *codeLength)
{
    const i32 at = static_cast<i32>(findStartCode(data) - data.data());
    if (at + 3 >= static_cast<i32>(data.size()))
        return -1; // nothing stands behind it
    const bool isLong = at > 0 && data[at - 1] == 0;
    *codeLength = isLong ? 4 : 3;
    return isLong ? at - 1 : at;
}

void consume(DEM_CHN &chn, u32 length)
{
    if (length == 0)
        return;
    chn.readIdx = (chn.readIdx + length) % chn.orgBufLen;
    chn.unreadLen -= length;
}

bool canJoin(const DEM_CHN &chn, size_t windowLength)
{
    return windowLength < chn.unreadLen && windowLength == chn.orgBufLen - chn.readIdx &&
           windowLength < DEM_JOIN_SIZE;
}

std::span<u8> ringWindow(DEM_CHN &chn, u32 limit, bool isJoined)
{
    u8 *start = chn.orgBufAddr + chn.readIdx;
    const u32 length = std::min(chn.unreadLen, limit);
    const u32 first = std::min(length, chn.orgBufLen - chn.readIdx);
    if (!isJoined || first == length || first >= DEM_JOIN_SIZE)
        return {start, first};
    const u32 second = std::min(length, DEM_JOIN_SIZE) - first;
    memcpy(chn.joinBuf, start, first);
    memcpy(chn.joinBuf + first, chn.orgBufAddr, second);
    return {chn.joinBuf, first + second};
}

} // namespace dsp
