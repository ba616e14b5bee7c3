// The converter behind the calls of ps_to_rtp.h. PES packets are gathered until a unit is whole,
// which then leaves as one or more RTP packets.
#pragma once

#include <span>

#include "pack/video_codec.h"
#include "playback/convert/descriptor_copies.h"
#include "playback/convert/ps_to_rtp.h"

namespace dsp {

class PsToRtpConverter {
public:
    /** `buffers` lies behind the instance, as large as buffersSize() says. */
    PsToRtpConverter(const PSTORTP_PARAM &param, u8 *buffers);
    static u32 buffersSize(const PSTORTP_PARAM &param);

    void setOutput(u8 *buffer, u32 size);
    u32 process(PSTORTP_PROC_PARAM &call);

private:
    using Payload = std::span<const u8>;
    enum Stream : u32 { VIDEO, AUDIO, PRIVATE, STREAM_COUNT };

    /** What is known of a stream from the map. */
    struct Track {
        u32 id = ~0U;
        u32 type = 0;
        u32 payloadType = 0; // of sound
    };
    /** A unit that is not whole yet. */
    struct Gathered {
        u8 *data = nullptr;
        u32 length = 0;

        Payload bytes() const { return {data, length}; }
    };
    /** What a PES packet tells of its payload. */
    struct Pes {
        Payload payload;
        bool hasPts;
        u32 pts; // 90 kHz
        bool isUnitStart;
        bool isUnitEnd;
        bool isFrameEnd;
    };

    // ps_to_rtp.cpp
    u32 parse_PS(Payload window, u32 &left);
    u32 PS_parse_PES(Payload data, u32 &length);
    u32 PS_parse_PSH(Payload data, u32 &length);
    void PS_parse_PSM(Payload map);
    u32 PS_parse_elementary_PES(Stream stream, Payload packet);
    bool takeVideoUnit(const Pes &pes);
    bool takePicture(const Pes &pes, bool isMpeg2);
    bool takeOther(Stream stream, const Pes &pes);
    void countAudioTime(const Pes &pes);
    bool takeTemperature(const Pes &pes);
    bool gather(Gathered &unit, Payload data);

    // rtp_writer.cpp
    bool packVideoUnit(bool hasMarker);
    bool RTP_pack_mpeg2_stream(Payload unit);
    bool RTP_pack_other_stream(u32 payloadType, Payload unit, bool hasMarker);
    bool packJpeg(Payload picture, bool hasMarker);
    bool RTP_pack_temperature_stream(Payload record, u8 a, u8 b, bool hasMarker);
    bool RTP_pack_descriptors();
    bool create_basic_stream_info_rtp();
    bool create_codec_info_rtp();
    bool sendRecord(u32 type, Payload descriptors);
    bool send(u32 payloadType, bool hasMarker, Payload header, Payload data);

    PSTORTP_PARAM param_;
    DescriptorCopies copies_;
    Track tracks_[STREAM_COUNT];
    Gathered video_; // H.264 and H.265
    Gathered other_;
    u32 times_[STREAM_COUNT] = {};
    i64 audioPts_ = 0; // 90 kHz, beyond the 32 bits of a packet's
    u32 frameCount_ = 0;
    u32 written_ = 0;
    u32 packetCount_ = 0;
    bool hasMap_ = false;
    bool hasLostSync_ = false;
    bool hasTime_ = false;
    bool owesDescriptors_ = false;
};

} // namespace dsp
