// The coders of AAC. Each frame stands behind an ADTS header.
#include <vector>

#include "board/audio/coder_instance.h"
#include "soc/audio_coders.h"

namespace {

using namespace board;

// Puts the board's AAC coder behind the ZOR_AACENC and ZOR_AACDEC calls. Encoding turns 1024
// samples into one frame and adds the header afterwards, when the length is known. Decoding
// accepts a stream cut anywhere: decodeFrames joins the bytes kept from the last call with the new
// ones, decodes the frames that are complete and keeps the rest in the Decoder.
constexpr u32 frameSamples = 1024;
constexpr u32 frameBytes = frameSamples * sizeof(i16);
constexpr u32 mostCodedBytes = 640;
constexpr u32 headerBytes = 7;

using Encoder = CoderInstance<ZOR_CODER_PARAMETERS, SoundCodec::Aac, true>;

struct Decoder : CoderInstance<ZOR_CODER_PARAMETERS, SoundCodec::Aac, false> {
    u32 keptBytes;
    u8 kept[8192]; // the longest frame has one byte less
};

/** No check sum, low complexity, one channel, one frame without a fixed rate. */
void writeHeader(u8 *header, u32 sampleRate, u32 length)
{
    // ADTS numbers its rates: 11 is 8000 Hz and 8 is 16000 Hz, which is written for every rate but
    // 8000.
    u32 rateIndex = sampleRate == 8000 ? 11 : 8;
    // The length includes the header and has 13 bits spread over three bytes. For 300 they get 0,
    // 37 and 4 << 5, and readLength puts 37 * 8 + 4 together again.
    const u8 bytes[headerBytes] = {0xFF,
                                   0xF1,
                                   u8(1 << 6 | rateIndex << 2),
                                   u8(1 << 6 | length >> 11),
                                   u8(length >> 3),
                                   u8(length << 5 | 0x1F),
                                   0xFC};
    std::ranges::copy(bytes, header);
}

/** The length of the frame that begins here; 0 when none does. */
u32 readLength(std::span<const u8> bytes)
{
    // The mask leaves out the bits for the MPEG version and the check sum, so headers with either
    // value pass.
    if (bytes[0] != 0xFF || (bytes[1] & 0xF6) != 0xF0)
        return 0;
    u32 length = (bytes[3] & 3) << 11 | bytes[4] << 3 | bytes[5] >> 5;
    return length > headerBytes ? length : 0;
}

i32 decodeFrames(Decoder &decoder, ZOR_CODER_CALL &call)
{
    std::vector<u8> stream(decoder.kept, decoder.kept + decoder.keptBytes);
    auto *in = static_cast<const u8 *>(call.in);
    stream.insert(stream.end(), in, in + call.inBytes);

    call.outBytes = 0;
    std::span<const u8> left = stream;
    // Stops as well when another full frame would not fit the output; what is left waits for the
    // next call.
    while (left.size() >= headerBytes && call.outBytes + frameBytes <= ZOR_AACDEC_OUT_MAX) {
        u32 length = readLength(left);
        // The end of this frame has not arrived yet.
        if (length > left.size())
            break;
        u32 decoded = length ? decoder.code(left.first(length),
                                            static_cast<u8 *>(call.out) + call.outBytes, frameBytes)
                             : 0;
        call.outBytes += decoded;
        left = left.subspan(decoded ? length : 1); // what is no frame only looked like a header
    }
    // If more is left than kept can hold, the oldest bytes are dropped. The rest lies in stream, a
    // copy, so writing to kept cannot overwrite it.
    left = left.last(std::min(left.size(), sizeof(decoder.kept)));
    std::ranges::copy(left, decoder.kept);
    decoder.keptBytes = left.size();
    return ZOR_CODER_OK;
}

} // namespace

AUDIO_LIBRARY(ZOR_AACENC, Encoder, ZOR_CODER_PARAMETERS, ZOR_CODER_MEMORY)
AUDIO_LIBRARY(ZOR_AACDEC, Decoder, ZOR_CODER_PARAMETERS, ZOR_CODER_MEMORY)

i32 ZOR_AACENC_GetInfoParam(i32 info[4])
{
    return tellFrame(__func__, info, frameSamples);
}

i32 ZOR_AACENC_Encode(void *handle, ZOR_CODER_CALL *call)
{
    return runCoder<Encoder>(__func__, handle, call, [](Encoder &encoder, ZOR_CODER_CALL &call) {
        auto *out = static_cast<u8 *>(call.out);
        // Coded behind the space for the header, which counts towards the 640 bytes and leaves the
        // coder 633.
        u32 coded = encoder.code({static_cast<const u8 *>(call.in), frameBytes}, out + headerBytes,
                                 mostCodedBytes - headerBytes);
        call.outBytes = coded ? coded + headerBytes : 0;
        if (coded)
            writeHeader(out, encoder.parameters.sampleRate, call.outBytes);
        return coded ? ZOR_CODER_OK : audioFailure;
    });
}

i32 ZOR_AACDEC_Decode(void *handle, ZOR_CODER_CALL *call)
{
    return runCoder<Decoder>(__func__, handle, call, decodeFrames);
}
