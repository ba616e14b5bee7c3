// The coders of G.722 and G.726: a fixed number of bits for each sample.
#include "board/audio/coder_instance.h"
#include "soc/audio_coders.h"

namespace {

using namespace board;

template <SoundCodec codec, bool isEncoder>
struct Coder : CoderInstance<ZOR_CODER_PARAMETERS, codec, isEncoder> {
    // Codes one call and demands an exact size: a result of another length is a failure, though
    // `call.outBytes` then still tells how much came out.
    i32 codeCall(ZOR_CODER_CALL &call, u32 inBytes, u32 outBytes)
    {
        // `this->` is needed because the base class depends on the template's parameters; without
        // it the name would not be looked up there.
        call.outBytes = this->code({static_cast<const u8 *>(call.in), inBytes}, call.out, outBytes);
        return call.outBytes == outBytes ? ZOR_CODER_OK : audioFailure;
    }
};

using G722Encoder = Coder<SoundCodec::G722, true>;
using G722Decoder = Coder<SoundCodec::G722, false>;
using G726Encoder = Coder<SoundCodec::G726, true>;
using G726Decoder = Coder<SoundCodec::G726, false>;

constexpr u32 g722Samples = 640, g726Samples = 320; // of an encoder's call
// G.722 turns 640 samples, 1280 bytes, into 320 coded bytes; G.726 turns 320 samples, 640 bytes,
// into 80.
constexpr u32 g722Ratio = 4, g726Ratio = 8;         // bytes of samples for each coded byte

template <typename Encoder>
i32 encode(const char *function, void *handle, ZOR_CODER_CALL *call, u32 samples, u32 ratio)
{
    // The size is fixed by the codec and `call->inBytes` is not consulted, so `call->in` must hold
    // a full frame.
    u32 bytes = samples * sizeof(i16);
    return runCoder<Encoder>(function, handle, call, [=](Encoder &encoder, ZOR_CODER_CALL &call) {
        return encoder.codeCall(call, bytes, bytes / ratio);
    });
}

// Unlike encode(), takes the length from the call. The output needs room for `inBytes * ratio`
// bytes: 100 coded bytes of G.722 give 400 bytes of samples.
template <typename Decoder>
i32 decode(const char *function, void *handle, ZOR_CODER_CALL *call, u32 ratio)
{
    return runCoder<Decoder>(function, handle, call, [=](Decoder &decoder, ZOR_CODER_CALL &call) {
        return decoder.codeCall(call, call.inBytes, call.inBytes * ratio);
    });
}

} // namespace

AUDIO_LIBRARY(ZOR_G722ENC, G722Encoder, ZOR_CODER_PARAMETERS, ZOR_CODER_MEMORY)
AUDIO_LIBRARY(ZOR_G722DEC, G722Decoder, ZOR_CODER_PARAMETERS, ZOR_CODER_MEMORY)
AUDIO_LIBRARY(ZOR_G726ENC, G726Encoder, ZOR_CODER_PARAMETERS, ZOR_CODER_MEMORY)
AUDIO_LIBRARY(ZOR_G726DEC, G726Decoder, ZOR_CODER_PARAMETERS, ZOR_CODER_MEMORY)

i32 ZOR_G722ENC_GetInfoParam(i32 info[4])
{
    // The same constant sets how much ZOR_G722ENC_Encode reads, so the two must change together.
    return tellFrame(__func__, info, g722Samples);
}

i32 ZOR_G722ENC_Encode(void *handle, ZOR_CODER_CALL *call)
{
    return encode<G722Encoder>(__func__, handle, call, g722Samples, g722Ratio);
}

i32 ZOR_G722DEC_Decode(void *handle, ZOR_CODER_CALL *call)
{
    return decode<G722Decoder>(__func__, handle, call, g722Ratio);
}

i32 ZOR_G726ENC_GetInfoParam(i32 info[4])
{
    return tellFrame(__func__, info, g726Samples);
}

i32 ZOR_G726ENC_Encode(void *handle, ZOR_CODER_CALL *call)
{
    return encode<G726Encoder>(__func__, handle, call, g726Samples, g726Ratio);
}

i32 ZOR_G726DEC_Decode(void *handle, ZOR_CODER_CALL *call)
{
    return decode<G726Decoder>(__func__, handle, call, g726Ratio);
}
