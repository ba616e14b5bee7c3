// The converter behind the calls of rtp_to_ps.h. An RTP packet becomes PES packets; the first one
// of a frame gets a pack header, and a key frame a stream map.
#pragma once

#include <span>

#include "playback/convert/descriptor_copies.h"
#include "playback/convert/rtp_to_ps.h"

struct SEEK_VIDEO_INFO_EX;

/** What goes into one or more PES packets. */
struct PS_PES_REQ {
    u32 streamId = 0;
    bool hasPts = false; // of video: the frame's first one has it
    bool hasStartCode = false;
    bool endsUnit = false;
    bool swapsBytes = false;         // of each pair
    std::span<const u8> prefix = {}; // before the data
    std::span<const u8> data = {};
    u32 kind = 0; // RtpToPsConverter::Kind
    u32 pts = 0;  // 45 kHz
};

namespace dsp {

class RtpToPsConverter {
public:
    explicit RtpToPsConverter(const RTPTOPS_PARAM &param);

    u32 process(RTPTOPS_PROC_PARAM &call);
    void setStreamInfo(const RTPTOPS_STREAM_INFO &stream);
    u32 setParameterSets(std::span<const u8> sps, std::span<const u8> pps);
    u32 setVol(std::span<const u8> vol);

private:
    using Payload = std::span<const u8>;

    /** Kinds of frames and of other units. */
    enum Kind : u32 {
        KIND_B,
        KIND_P,
        KIND_KEY_FRAGMENT, // key frame without system header
        KIND_I,
        KIND_AUDIO,
        KIND_PRIVATE,
    };

    template <size_t size>
    struct Kept {
        u8 bytes[size];
        u32 length = 0;

        static bool fits(Payload data) { return data.size() <= size; }
        void set(Payload data)
        {
            std::copy(data.begin(), data.end(), bytes);
            length = static_cast<u32>(data.size());
        }
        Payload data() const { return {bytes, length}; }
    };

    // rtp_to_ps.cpp
    u32 convert(Payload packet);
    bool readExtension(Payload &payload);
    void countVideoTime(u32 timestamp);
    bool countAudioTime(u32 timestamp);
    void takePrivate(Payload payload);
    void readDescriptors();
    void useVideoInfo(const SEEK_VIDEO_INFO_EX &info);

    // rtp_to_ps_video.cpp
    void takeVideo(Payload payload);
    void takeH264(Payload payload);
    void takeH264Aggregate(Payload payload);
    void takeH265(Payload payload);
    void takeMjpeg(Payload payload);
    void takeMpeg4(Payload payload);
    void takeMpeg2(Payload payload);
    void takeOtherVideo(Payload payload);
    void beginFrame(bool isKey);
    void writeParameterSets();
    void writeVideo(PS_PES_REQ unit);
    void writePlainVideo(Payload payload);
    void readSps(Payload sps);
    i32 readH265Slice(u8 first, u8 second, Payload behind) const;

    // rtp_to_ps_audio.cpp
    u32 takeAudio(Payload payload);
    void takeAmr(Payload payload, Payload sizes);
    bool takeAac(Payload payload);
    void writeAudio(Payload data, Payload prefix = {}, bool swapsBytes = false);

    // ps_writer.cpp
    void writePack();
    void writeMap();
    void writePes(PS_PES_REQ unit);
    void append(Payload data);

    u32 &videoType() { return stream_.video.reserved[0]; }
    u32 &audioType() { return stream_.audio.reserved; }

    RTPTOPS_PARAM param_;
    RTPTOPS_STREAM_INFO stream_;
    DescriptorCopies copies_;
    Kept<256> sps_;
    Kept<128> pps_;
    Kept<256> vol_;
    bool hasSets_ = false;
    bool hasAudioType_ = false; // from its packets
    bool isForeign_ = false;    // key frames come without descriptors

    // Of the current call
    RTPTOPS_PROC_PARAM *call_ = nullptr;
    bool isFull_ = false;
    bool hasMarker_ = false;

    u32 frameKind_ = KIND_I;
    u32 frameCount_ = 0;
    u32 mapCount_ = 0;
    u32 mapAudioType_ = 0;
    u32 mjpegCount_ = 0;
    u32 privateType_ = 0;
    bool hasFrameEnd_ = false;
    bool startsVideo_ = true;
    bool startsAudio_ = true;
    bool startsPrivate_ = true;
    bool needsVideoPts_ = true;
    bool needsPrivatePts_ = true;
    bool hasKeyVop_ = false;

    static constexpr u32 clockRate = 45000;

    // In its ticks, but for the time stamps
    bool hasVideoTime_ = false;
    bool hasAudioTime_ = false;
    bool hasPicture_ = false;
    bool isSoundBehind_ = false; // none since the last picture
    u32 videoStamp_ = 0;
    u32 audioStamp_ = 0;
    i64 audioRest_ = 0; // of a tick, in parts of the sound's clock
    u32 videoTime_ = 0;
    u32 audioTime_ = 0;
    u32 pts_ = 0;
    u32 scr_ = 0;
};

} // namespace dsp
