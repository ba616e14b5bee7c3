// The payload types of RTP streams, sent and received: what each carries, as the demultiplexer and
// as program streams call it, and what its time stamps count.
#pragma once

#include <algorithm>
#include <iterator>

#include "pack/packer.h"

/** Four letters as one word: the codecs of RTP tracks and MP4 films. */
constexpr u32 codecTag(const char (&letters)[5])
{
    return u32{u8(letters[0])} << 24 | u8(letters[1]) << 16 | u8(letters[2]) << 8 | u8(letters[3]);
}

enum RTP_CODEC : u32 {
    RTP_VIDEO_H264 = codecTag("H264"),
    RTP_VIDEO_H265 = codecTag("H265"),
    RTP_VIDEO_JPEG = codecTag("JPEG"),
    RTP_VIDEO_SVAC = codecTag("SVAC"),
    RTP_VIDEO_MPG4 = codecTag("MP4V"),
    RTP_VIDEO_MPG2 = codecTag("MP2V"),
    RTP_AUDIO_MPEG = codecTag("MPA "),
    RTP_AUDIO_G722 = codecTag("G722"),
    RTP_AUDIO_G726 = codecTag("G726"),
    RTP_AUDIO_AAC = codecTag("AAC\0"),
    RTP_AUDIO_AAC_RAW = codecTag("AAC\1"),
    RTP_AUDIO_G711A = codecTag("PCMA"),
    RTP_AUDIO_G711U = codecTag("PCMU"),
    RTP_AUDIO_PCM = codecTag("RPCM"),
    RTP_AUDIO_OPUS = codecTag("OPUS"),
    RTP_AUDIO_DVI4 = codecTag("DVI4"),
    RTP_PRIVATE = 0xBDBF,
};

namespace dsp {

/** H.264 or H.265: the parameter sets tell. The device also sends its JPEG pictures with it. */
constexpr u32 filmPayload = 96;
constexpr u32 jpegPayload = 26;
constexpr u32 mpegAudioPayload = 14;
constexpr u32 privatePayload = 112; // of device and faces

constexpr u32 rtpVideoClock = 90000;
constexpr u32 rtpSpeechClock = 8000;

struct PayloadType {
    u32 number;
    bool isVideo;
    u32 codec;      // RTP_CODEC; 0: not played
    u32 streamType; // PackStreamType and others; 0: not re-packed by it
    u32 clockRate;  // what time stamps count in a second; 0: samples
};

/** Of a number that stands in several rows the first one is written and played. */
inline constexpr PayloadType payloadTypes[] = {
    {filmPayload, true, RTP_VIDEO_H264, 0, rtpVideoClock},
    {jpegPayload, true, RTP_VIDEO_JPEG, PACK_STREAM_MJPEG, rtpVideoClock},
    {32, true, 0, PACK_STREAM_MPEG2, rtpVideoClock},
    {0, false, RTP_AUDIO_G711U, PACK_STREAM_G711U, rtpSpeechClock},
    {5, false, RTP_AUDIO_PCM, 0, rtpSpeechClock},
    {6, false, RTP_AUDIO_DVI4, 0, rtpSpeechClock},
    {8, false, RTP_AUDIO_G711A, PACK_STREAM_G711A, rtpSpeechClock},
    {mpegAudioPayload, false, RTP_AUDIO_MPEG, PACK_STREAM_MPEG1_AUDIO, rtpVideoClock},
    {mpegAudioPayload, false, 0, PACK_STREAM_MPEG2_AUDIO, rtpVideoClock},
    // Of its 16,000 samples a second every other one is counted (RFC 3551).
    {98, false, RTP_AUDIO_G722, PACK_STREAM_G722, rtpSpeechClock},
    {100, false, RTP_AUDIO_AAC_RAW, 0xA6, rtpVideoClock},
    {102, false, RTP_AUDIO_G726, PACK_STREAM_G726, rtpSpeechClock},
    {102, false, 0, 0x98, rtpSpeechClock},
    {104, false, RTP_AUDIO_AAC, PACK_STREAM_AAC, 0},
    {115, false, RTP_AUDIO_OPUS, 0xA5, rtpVideoClock},
    {privatePayload, false, RTP_PRIVATE, 0, rtpVideoClock},
};

/** The first row with this value; null for none. */
constexpr const PayloadType *findPayloadType(u32 PayloadType::*field, u32 value)
{
    const auto *row = std::ranges::find(payloadTypes, value, field);
    return row == std::end(payloadTypes) ? nullptr : row;
}

/** What the time stamps of sound count in a second, for frames of a program stream's type. */
constexpr u32 soundClockRate(u32 streamType, u32 sampleRate)
{
    if (const PayloadType *row = findPayloadType(&PayloadType::streamType, streamType))
        return row->clockRate ? row->clockRate : sampleRate;
    constexpr u32 firstSpeech = 0x90;
    constexpr u32 lastSpeech = 0x9C;
    constexpr u32 wideSpeech = 0x9B;
    if (streamType == wideSpeech)
        return 16000;
    return streamType >= firstSpeech && streamType <= lastSpeech ? rtpSpeechClock : rtpVideoClock;
}

} // namespace dsp
