// The MPEG-2 demultiplexer's instance: mpeg2_demux.cpp reads program streams and PES packets,
// transport_stream.cpp transport streams.
#pragma once

#include <array>
#include <cstring>
#include <span>

#include "playback/demux/mpeg2_demux.h"

namespace dsp {

constexpr u32 mpeg2StreamMax = 64;

enum Mpeg2StatusBits : u32 {
    MPEG2_BAD_PACK_HEADER = 1,
    MPEG2_BAD_STREAM_MAP = 2,
    MPEG2_BAD_PES = 4,
    MPEG2_BAD_PAT = 8,
    MPEG2_BAD_PMT = 16,
    MPEG2_RESERVED_PID = 32,
    MPEG2_LOST_SYNC = 64,
};

enum SystemPacket : u32 { SYSTEM_STREAM_MAP = 1, SYSTEM_PACK_HEADER = 2 };

struct MPEG2_STREAM {
    u32 id; // of its PES packets
    u32 type;
    u32 pts; // 45 kHz
    u32 dts;
    u32 reserved;
    u32 pid; // transport streams only
    DSC_TRACK_INFO info;
};

enum class Mpeg2Result : u8 { taken, incomplete, noSync, damaged };

struct Mpeg2Packet {
    Mpeg2Result result;
    u32 length = 0;       // when it has been taken
    bool isMedia = false; // PES packets and what describes them
};

/** Whether the data begins with the start code and the id of a packet. */
bool beginsPacket(std::span<const u8> data);

/** The device's own media files are no MPEG-2 streams. */
inline bool isMediaFile(std::span<const u8> data)
{
    return data.size() >= 4 && memcmp(data.data(), "IMJQ", 4) == 0;
}

class Mpeg2Demuxer {
public:
    /** `streams` lies behind the instance, with room for the capacity. */
    Mpeg2Demuxer(const MPEG2DEMUX_PARAM &param, MPEG2_STREAM *streams);

    u32 process(MPEG2DEMUX_PROC_PARAM &call);
    /** The index of a stream id among the first `count` streams; -1 for none. */
    i32 findStream(u32 id, u32 count) const;
    u32 count() const { return count_; }
    u32 capacity() const { return static_cast<u32>(streams_.size()); }

private:
    using Data = std::span<u8>;
    using Result = Mpeg2Result;
    using Packet = Mpeg2Packet;

    u32 processProgram(MPEG2DEMUX_PROC_PARAM &call);
    Packet takePacket(Data data);
    Packet takePackHeader(Data data);
    Packet takeStreamMap(Data data);
    Packet takePes(Data data, MPEG2_STREAM &stream);
    void takeTimes(std::span<const u8> fields, u32 flags, MPEG2_STREAM &stream);
    MPEG2_STREAM *addStream(u32 id);

    u32 processTransport(MPEG2DEMUX_PROC_PARAM &call);
    Result takeTransportPacket(Data packet);
    Result takeTable(Data payload, bool hasPointer, u32 tableId);
    void takeProgramTable(std::span<const u8> section);
    bool takeProgramMap(std::span<const u8> section);

    void output(Data piece, MPEG2_STREAM &stream);
    bool hasDescriptors() const { return streamInfo_.present & DSC_SEEN; }

    void (*callback_)(MPEG2DEMUX_OUTPUT *output, void *user);
    void *user_;
    u32 format_;
    std::span<MPEG2_STREAM> streams_;
    u32 count_ = 0;
    struct Program {
        u32 number; // 0: free
        u32 mapPid;
    };
    std::array<Program, 64> programs_ = {};
    const Program *program_ = nullptr; // whose map is being read
    u32 headerFlags_ = 0;              // last byte of the PES header, inverted
    u32 scrambling_ = 0;
    u32 frameNumber_ = 0;  // from the pack header
    u32 systemPacket_ = 0; // the latest one, a SystemPacket
    u32 status_ = 0;
    DSC_STREAM_INFO streamInfo_ = {};
    MPEG2_EXT_INFO extension_ = {};
    MPEG2DEMUX_OUTPUT output_ = {};
    MPEG2DEMUX_OUTPUT *piece_ = nullptr; // what this call has found
};

} // namespace dsp
