// The RTP demultiplexer's instance: rtp_demux.cpp reads packets, rtp_payloads.cpp what each codec
// puts into them, rtp_jpeg.cpp the headers of JPEG pictures.
#pragma once

#include <array>
#include <span>

#include "playback/demux/rtp_demux.h"

namespace dsp {

constexpr u32 rtpBufferSize = 0x10000; // holds any packet

/** Of one packet. */
enum RtpPacketFlags : u32 { RTP_NAL_END = 1, RTP_NAL_START = 2, RTP_MARKER = 4 };

struct RTP_TRACK {
    u32 codec; // RTP_CODEC
    u32 payloadType;
    u32 lastSequence;
    u32 timeStamp;
    u32 ssrc;       // 0: none yet
    u32 lastPacket; // its number among all packets
    u32 flags;
    u32 packing;      // RTP_PACKING
    bool hasPictures; // JPEG where a film was announced
    DSC_TRACK_INFO info;
};

enum class RtpMedia : u8 { other, video, audio };

class RtpDemuxer {
public:
    /** `buffers` lies behind the instance, as large as buffersSize() says. */
    RtpDemuxer(const RTPDEMUX_PARAM &param, u8 *buffers);
    static u32 buffersSize(const RTPDEMUX_PARAM &param);

    u32 process(RTPDEMUX_PROC_PARAM &call);

private:
    using Payload = std::span<u8>;
    struct Format {
        u32 codec;
        RtpMedia media;
        bool (RtpDemuxer::*take)(Payload payload);
    };
    static const Format formats[];
    static const Format *findFormat(u32 codec);

    // Each answers false for a packet that is refused.
    bool takePacket(Payload packet);
    bool takeExtension(Payload &payload);
    bool takePrivateRecord(Payload record);
    bool takePayload(Payload payload);
    RTP_TRACK *findTrack(u32 payloadType, u32 ssrc);
    DSC_TRACK_INFO *firstInfo(RtpMedia media);
    DSC_TRACK_INFO &currentInfo();
    void checkSequence(u32 sequence);
    void output(Payload piece);

    bool takeFilm(Payload payload);
    u32 detectCodec(Payload payload);
    bool takeH264(Payload payload);
    bool takeH265(Payload payload);
    bool takeSvac(Payload payload);
    bool takeMpeg(Payload payload);
    bool takeWhole(Payload payload);
    bool takeSingleUnit(Payload payload);
    bool takeFragment(Payload payload, u32 headerSize);
    void recordEncrypted(u32 nalType);

    /** The fields of a JPEG payload's headers. */
    struct JpegFrame {
        u32 type;
        u32 quality;
        u32 width;
        u32 height;
        u32 restartInterval;
    };
    bool takeJpeg(Payload payload);
    bool findJpegTables(class ByteReader &in, u32 quality, std::span<const u8> &tables);
    static bool writeJpegHeader(class ByteWriter &out, const JpegFrame &frame,
                                std::span<const u8> tables);

    bool isEncrypted() const { return streamInfo_.encryptType != 0; }
    bool hasDescriptors() const { return streamInfo_.present & DSC_SEEN; }

    void (*callback_)(RTPDEMUX_OUTPUT *output, void *user);
    void *user_;
    std::array<RTP_TRACK, RTPDEMUX_TRACK_MAX + 1> tracks_ = {}; // and private data
    u32 trackCount_ = 0;
    RTP_TRACK *track_ = nullptr; // of the current packet
    u32 packetCount_ = 0;
    bool hasGap_ = false;
    u32 codec_ = 0; // of the video, within one call
    DSC_STREAM_INFO streamInfo_ = {};
    MFI_INFO mfi_ = {};
    RTPDEMUX_OUTPUT output_ = {};
    RTPDEMUX_OUTPUT *piece_ = nullptr; // what this call has found
    RTP_HELD_UNIT held_ = {};

    u8 *jpeg_ = nullptr; // a picture's first piece, behind its header
    struct JpegTables {
        u8 length;
        u8 bytes[128];
    };
    std::array<JpegTables, 128> jpegTables_ = {}; // of qualities from 128
};

} // namespace dsp
