// The closed library of the light keyword spotter. It hears one wake word and 16 commands.
//
// Model and instance lie in blocks of their caller's, zeroed, of the size and alignment that the
// two functions for it tell, and end with these blocks. One thread at a time may use an instance.
// ZOR_AUDIO_OK is success.
#pragma once

#include "soc/audio_signal.h"

struct ZORSPEECH_KWS_MODEL {
    u32 type;
    char path[1024];
    u32 reserved1028[2];
};
static_assert(sizeof(ZORSPEECH_KWS_MODEL) == 1036);

struct ZORSPEECH_KWS_MODELS {
    u32 count;
    ZORSPEECH_KWS_MODEL models[4];
};
static_assert(sizeof(ZORSPEECH_KWS_MODELS) == 4148);

struct ZORSPEECH_KWS_PARAMETERS {
    u32 channels;
    u32 sampleRate;
    u32 bitWidth;
    u32 samples; // of each call
    u32 reserved16[4];
    void *model;
};
static_assert(sizeof(ZORSPEECH_KWS_PARAMETERS) == 36);

/** The command with which SetConfig takes a whole ZORSPEECH_KWS_CONFIG. */
constexpr i32 ZORSPEECH_KWS_ALL_KEYS = 2;

struct ZORSPEECH_KWS_CONFIG {
    i32 commandThreshold; // of scores
    i32 wakeThreshold;
    i32 mode; // 0 listens for the wake word, 1 for commands
    i32 word12;
    i32 word16;
    i32 reserved20;
    i32 useEnergy; // 1: sound below the next is no speech
    i32 energyThreshold;
    i32 reserved32[2];
};
static_assert(sizeof(ZORSPEECH_KWS_CONFIG) == 40);

struct ZORSPEECH_KWS_IN {
    const i16 *samples;
    u32 count;
    u32 countHigh; // of 64 bits
    u32 reserved12[2];
};
static_assert(sizeof(ZORSPEECH_KWS_IN) == 20);

/** The last word that ended in the samples: 0 the wake word, 1 to 16 commands. */
struct ZORSPEECH_KWS_OUT {
    i32 id;
    i32 score; // −100 when there was no word
    i32 reserved8[7];
};
static_assert(sizeof(ZORSPEECH_KWS_OUT) == 36);

extern "C" {
i32 ZORSPEECH_KWS_GetModelMemSize(const ZORSPEECH_KWS_MODELS *models, ZOR_AUDIO_MEMORY *memory);
i32 ZORSPEECH_KWS_CreateModel(const ZORSPEECH_KWS_MODELS *models, ZOR_AUDIO_MEMORY *memory,
                              void **model);
i32 ZORSPEECH_KWS_GetMemSize(const ZORSPEECH_KWS_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
i32 ZORSPEECH_KWS_Create(const ZORSPEECH_KWS_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                         void **handle);
i32 ZORSPEECH_KWS_SetConfig(void *handle, i32 command, const void *values, i32 length);
i32 ZORSPEECH_KWS_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
}
