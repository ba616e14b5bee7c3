// The coders of G.722, G.726 and AAC, which are closed libraries. An instance works for one stream.
#pragma once

#include "audio/codec/audio_codec.h"

extern "C" {
/** These make an instance, in place of the one that is there. */
i32 G722ENCODE_Create_16K(AUDIO_CODER *coder);
i32 G722DECODE_Create_16K(AUDIO_CODER *coder);
i32 G726ENCODE_Create_8K(AUDIO_CODER *coder);
i32 G726DECODE_Create_8K(AUDIO_CODER *coder);
i32 AACENCODE_Create(AUDIO_CODER *coder, u32 sampleRate);
i32 AACDECODE_Create(AUDIO_CODER *coder);

/**
 * Encoders take a frame: 40 ms of speech, 1,024 samples for AAC. Decoders take any number of bytes.
 * Lengths are in bytes; `outLen` is a result, 0 after a failure.
 */
i32 G722DEC_Encode_16K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);
i32 G722DEC_Decode_16K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);
i32 G726DEC_Encode_8K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);
i32 G726DEC_Decode_8K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);
i32 AACDEC_Encode(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);
i32 AACDEC_Decode(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);
}
