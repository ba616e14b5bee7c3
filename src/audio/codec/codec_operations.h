// What a context does with each codec, for Audio_drvProcess: an Init makes the codec's instance,
// the others turn input into output.
#pragma once

#include "audio/codec/audio_codec.h"

extern "C" {
/** Forgets what has been collected, and what was not played. */
i32 Audio_halEncClear(AUDIO_CODEC_HNDL *ctx);

i32 Audio_HalG711Enc(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG711Dec(u32 chan, AUDIO_CODEC_HNDL *ctx);

i32 Audio_HalG722EncInit(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG722Enc(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG722DecInit(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG722Dec(u32 chan, AUDIO_CODEC_HNDL *ctx);

i32 Audio_HalG726EncInit(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG726Enc(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG726DecInit(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalG726Dec(u32 chan, AUDIO_CODEC_HNDL *ctx);

i32 Audio_HalAACEncodeInit(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalAACEnc(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalAACDecodeInit(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalAACDec(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalAACDecodeDeInit(AUDIO_CODEC_HNDL *ctx); // kept for its name

// These have nothing to do here.
i32 Audio_HalAACEncInit(); // kept for its name
i32 Audio_HalAACEncProc(); // kept for its name
i32 Audio_HalAACDecInit(); // kept for its name
i32 Audio_HalAACDecProc(); // kept for its name
}

namespace dsp {

/** Puts the input behind what workBuf holds, or in its place when there is no room. */
void collectInput(AUDIO_CODEC_HNDL &ctx);

/** Removes what a coder has taken from the front of workBuf. */
void dropInput(AUDIO_CODEC_HNDL &ctx, u32 length);

} // namespace dsp
