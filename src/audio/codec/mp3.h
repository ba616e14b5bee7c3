// MP3, decoded frame by frame from whatever pieces come: of a file, or of a live broadcast.
#pragma once

#include "audio/codec/audio_codec.h"
#include "soc/audio_coders.h"

extern "C" {
i32 Audio_HalMP3DecInit(u32 chan, AUDIO_CODEC_HNDL *ctx);

/** 0 when samples have come behind those of outLen, else 1; -1 when a file ends without any. */
i32 Audio_HalMP3DecProc(u32 chan, AUDIO_CODEC_HNDL *ctx);
i32 Audio_HalMP3RTBDecProc(u32 chan, AUDIO_CODEC_HNDL *ctx);

/** 0 when a decoded frame has the length that its header promises, else -1. */
i32 Audio_HalCheckMP3Dec(const MPAUDDEC_INFO *info, const ZOR_MPAUDDEC_CALL *record);
}
