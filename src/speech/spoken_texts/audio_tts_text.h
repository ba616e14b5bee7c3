// Cuts a text into pieces that the synthesiser takes, at its punctuation.
#pragma once

#include "dsp/types.h"

constexpr u32 AUDIO_TTS_PIECE_LEN = 256;

enum AUDIO_TTS_LANGUAGE : u32 { AUDIO_TTS_CHINESE = 1, AUDIO_TTS_ENGLISH = 2 };

extern "C" {
/**
 * Copies the beginning of what is left of a text: `textIn` holds its next bytes, fewer than
 * AUDIO_TTS_PIECE_LEN only at its end.
 */
i32 Audio_ttsTextSegmentation(u32 language, const char *textIn, u32 inLen, char *textOut,
                              u32 *outLen);
}
