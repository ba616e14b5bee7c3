// The decoder of MP3: one frame for each call.
#include <cstring>
#include <optional>

#include "board/audio/coder_instance.h"
#include "soc/audio_coders.h"

namespace {

using namespace board;

using Decoder = CoderInstance<ZOR_MPAUDDEC_PARAMETERS, SoundCodec::Mp3, false, 2>;

// readHeader reads this many bytes without a check, so its callers must see to it that they are
// there.
constexpr size_t headerBytes = 4;

struct Frame {
    MPAUDDEC_INFO info;
    u32 samples; // of a channel
    // The whole frame, with header and padding: the distance to the next one.
    u32 bytes;
};

/** What a frame's header tells; nothing when there is none. */
std::optional<Frame> readHeader(const u8 *header)
{
    // In kbit/s, for the reduced sample rates and then the whole ones. Header values 1 to 14 lead
    // to entries 0 to 13; 0 and 15 are turned away below.
    constexpr i32 bitRates[2][14] = {
        {8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
        {32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
    };
    constexpr i32 sampleRates[] = {44100, 48000, 32000};
    constexpr u32 layer3 = 1, mono = 3;

    u32 version = header[1] >> 3 & 3; // 0: a quarter of the sample rate, 2: a half, 3: the whole
    u32 bitRate = header[2] >> 4;
    u32 sampleRate = header[2] >> 2 & 3;
    // A header begins with eleven set bits: all of the first byte and the top three of the second.
    if (header[0] != 0xFF || header[1] < 0xE0 || version == 1 || (header[1] >> 1 & 3) != layer3 ||
        bitRate == 0 || bitRate == 15 || sampleRate == 3)
        return {};

    bool isWhole = version == 3;
    Frame frame;
    frame.info.bitRate = bitRates[isWhole][bitRate - 1];
    // 44,100 Hz becomes 22,050 for version 2 and 11,025 for version 0.
    frame.info.sampleRate = sampleRates[sampleRate] >> (isWhole ? 0 : version == 2 ? 1 : 2);
    frame.info.channels = header[3] >> 6 == mono ? 1 : 2;
    frame.samples = isWhole ? 1152 : 576;
    u32 padding = header[2] >> 1 & 1;
    // 128 kbit/s at 44,100 Hz: 144 * 128,000 / 44,100 gives 417, or 418 with padding.
    frame.bytes = frame.samples / 8 * frame.info.bitRate * 1000 / frame.info.sampleRate + padding;
    return frame;
}

struct FoundFrame : Frame {
    size_t begin;
};

/** The first frame, perhaps cut off: behind it comes another one or the end of the data. */
std::optional<FoundFrame> findFrame(std::span<const u8> data)
{
    for (size_t begin = 0; begin + headerBytes <= data.size(); begin++) {
        auto frame = readHeader(&data[begin]);
        size_t end = begin + (frame ? frame->bytes : 0);
        // Sound data can look like a header by chance, so another header must follow where the
        // frame ends. If the data stops before that can be read, the frame counts as found.
        if (frame && (end + headerBytes > data.size() || readHeader(&data[end])))
            return {{*frame, begin}};
    }
    return {};
}

i32 decodeFrame(Decoder &decoder, ZOR_MPAUDDEC_CALL &call)
{
    std::span<const u8> data(call.in, call.inBytes);
    auto frame = findFrame(data);
    // Set before the early returns, which bring no sound.
    call.outBytes = 0;
    if (!frame) {
        // The last three bytes may be the start of a header and stay with the caller: of 10 bytes
        // 7 are consumed, of 2 none.
        call.consumedBytes = call.inBytes - std::min<u32>(call.inBytes, headerBytes - 1);
        return ZOR_MPAUDDEC_MORE_DATA;
    }
    if (frame->begin + frame->bytes > data.size()) {
        // Only what lies before the frame is consumed, so the caller can offer the frame again
        // with more data behind it.
        call.consumedBytes = frame->begin;
        return ZOR_MPAUDDEC_MORE_DATA;
    }
    call.consumedBytes = frame->begin + frame->bytes;
    // A stereo frame of 1,152 samples takes 4,608 bytes.
    call.outBytes = frame->samples * frame->info.channels * sizeof(i16);
    u32 decoded = decoder.code(data.subspan(frame->begin, frame->bytes), call.out, call.outBytes);
    // The caller gets a frame of full length in any case; what the coder did not deliver, perhaps
    // all of it, is silence.
    memset(reinterpret_cast<u8 *>(call.out) + decoded, 0, call.outBytes - decoded);
    return ZOR_CODER_OK;
}

} // namespace

AUDIO_LIBRARY(ZOR_MPAUDDEC, Decoder, ZOR_MPAUDDEC_PARAMETERS, ZOR_CODER_MEMORY)

i32 ZOR_MPAUDDEC_Decode(void *handle, ZOR_MPAUDDEC_CALL *call)
{
    return runCoder<Decoder>(__func__, handle, call, decodeFrame);
}

// Needs no instance. A frame that is cut off is enough, since the header tells everything.
i32 MPAUDDEC_GetParam(MPAUDDEC_INFO *info, const void *buffer, i32 length)
{
    if (auto ordered = countCall(__func__))
        return *ordered;
    // A negative length would turn into a huge size below.
    if (!info || !buffer || length < 0)
        return audioFailure;
    auto frame = findFrame({static_cast<const u8 *>(buffer), size_t(length)});
    if (!frame)
        return audioFailure;
    *info = frame->info;
    return ZOR_CODER_OK;
}
