// Sound of RTP packets: its payload headers go, and each frame gets what a file needs before it.
#include "pack/adts.h"
#include "pack/byte_reader.h"
#include "pack/packer.h"
#include "playback/convert/received_payloads.h"
#include "playback/convert/rtp_to_ps_converter.h"

namespace dsp {
namespace {

enum SpeechStreamType : u32 { AMR_NARROW = 0x9A, AMR_WIDE = 0x9B, PCM_16 = 0x9C };

/** Bytes of speech by frame type. */
constexpr u8 narrowSizes[] = {12, 13, 15, 17, 19, 20, 26, 31, 5};
constexpr u8 wideSizes[] = {17, 23, 32, 36, 40, 46, 50, 58, 60, 5};

} // namespace

void RtpToPsConverter::writeAudio(Payload data, Payload prefix, bool swapsBytes)
{
    constexpr u32 audioId = 0xC0;
    writePes({.streamId = audioId,
              .hasPts = true,
              .endsUnit = true,
              .swapsBytes = swapsBytes,
              .prefix = prefix,
              .data = data,
              .kind = KIND_AUDIO,
              .pts = pts_});
}

u32 RtpToPsConverter::takeAudio(Payload payload)
{
    if (payload.empty())
        return RTPTOPS_OK;
    // The map comes with a picture, before the first packet of sound has told its codec.
    if (mapCount_ != 0 && mapAudioType_ != audioType())
        writeMap();
    switch (audioType()) {
    case AMR_NARROW:
        takeAmr(payload, narrowSizes);
        break;
    case AMR_WIDE:
        takeAmr(payload, wideSizes);
        break;
    case PCM_16:
        writeAudio(payload, {}, true);
        break;
    case PACK_STREAM_MPEG1_AUDIO:
    case PACK_STREAM_MPEG2_AUDIO: {
        const size_t header = payload.size() > 1 ? 4 + payload[1] : 4;
        if (header < payload.size())
            writeAudio(payload.subspan(header));
        break;
    }
    case PACK_STREAM_AAC:
        return takeAac(payload) ? RTPTOPS_OK : RTPTOPS_BAD_AAC;
    default:
        writeAudio(payload);
    }
    return RTPTOPS_OK;
}

/** A table of contents, then the frames. */
void RtpToPsConverter::takeAmr(Payload payload, Payload sizes)
{
    constexpr u32 mostFrames = 20;
    ByteReader in(payload);
    in.byte();
    u8 types[mostFrames];
    u32 count = 0;
    for (bool hasMore = true; hasMore && count < mostFrames; count++) {
        hasMore = in.bits(1);
        types[count] = static_cast<u8>(in.bits(4));
        in.bits(3);
    }
    for (u32 i = 0; i < count; i++) {
        const u32 size = types[i] < sizes.size() ? sizes[types[i]] : 0;
        const Payload frame = in.take(size);
        if (!in.isWhole())
            return;
        const u8 header = static_cast<u8>(types[i] << 3 | 4);
        writeAudio(frame, {&header, stream_.encryptMode ? 0U : 1U});
    }
}

/** Access units, of which each gets an ADTS header. */
bool RtpToPsConverter::takeAac(Payload payload)
{
    if (stream_.encryptMode || adtsHeaderLength(payload) != 0) {
        writeAudio(payload);
        return true;
    }
    // Descriptors and own settings both tell whether there are two channels.
    const u32 channels = (stream_.audio.uiAudioAttr & 1) + 1;
    const u32 rate = stream_.audio.uiSampleRate;
    const u32 start = pts_;
    u64 samples = 0;
    return forEachAacUnit(payload, [&](Payload unit) {
        const u64 ticks = samples * clockRate / g_lSampleFrequencyIndex[sampleRateIndex(rate)];
        pts_ = start + static_cast<u32>(ticks);
        writeAudio(unit, makeAdtsHeader(rate, channels, unit.size()));
        samples += aacFrameSamples;
    });
}

} // namespace dsp
