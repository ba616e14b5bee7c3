// The closed libraries that work on sound: echo cancellation, noise reduction, gain and level
// control, mixer, equaliser, resampler, and the check of speaker and microphone.
//
// An instance lies in one block of its caller's, zeroed, of the size and alignment that GetMemSize
// tells, and ends with that block. One thread at a time may use it. 1 is success, for the resampler
// 0. Samples are signed, 16 bits, one channel.
#pragma once

#include "dsp/types.h"

constexpr i32 ZOR_AUDIO_OK = 1;

struct ZOR_AUDIO_PARAMETERS {
    i32 channels; // of the mixer: sources
    i32 sampleRate;
    i32 bitWidth;
    i32 frameSamples;
};
static_assert(sizeof(ZOR_AUDIO_PARAMETERS) == 16);

struct ZOR_AUDIO_MEMORY {
    u32 size;
    u32 alignment;
    u32 reserved8[2];
    void *base;
};
static_assert(sizeof(ZOR_AUDIO_MEMORY) == 20);

/** The command with which SetConfig and GetConfig take one ZOR_AUDIO_CONFIG. */
constexpr i32 ZOR_AUDIO_ONE_KEY = 1;

struct ZOR_AUDIO_CONFIG {
    i32 key;
    i32 value;
};
static_assert(sizeof(ZOR_AUDIO_CONFIG) == 8);

// --- Echo cancellation --------------------------------------------------------------------------

/** A command of the echo canceller alone: takes six words, and 6 as their length. */
constexpr i32 ZOR_AECSP_SIX_WORDS = 20200302;

struct ZOR_AECSP_IN {
    const i16 *microphone;
    const i16 *reference;
    u32 reserved8[4];
};
static_assert(sizeof(ZOR_AECSP_IN) == 24);

struct ZOR_AECSP_OUT {
    i16 *talk;
    i16 *speech; // for its recognition
    u32 reserved8[5];
};
static_assert(sizeof(ZOR_AECSP_OUT) == 28);

extern "C" {
i32 ZOR_AECSP_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
i32 ZOR_AECSP_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                     void **handle);
i32 ZOR_AECSP_SetConfig(void *handle, i32 command, const void *values, i32 length);
i32 ZOR_AECSP_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
}

// --- Noise reduction and gain control -----------------------------------------------------------

struct ZOR_AUDIO_IN {
    const i16 *samples;
};
static_assert(sizeof(ZOR_AUDIO_IN) == 4);

struct ZOR_AUDIO_OUT {
    i16 *samples;
    u32 word4;
};
static_assert(sizeof(ZOR_AUDIO_OUT) == 8);

extern "C" {
i32 ZOR_ANR_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
i32 ZOR_ANR_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory, void **handle);
i32 ZOR_ANR_SetConfig(void *handle, i32 command, const void *values, i32 length);
i32 ZOR_ANR_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);

i32 ZOR_AGC_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
i32 ZOR_AGC_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory, void **handle);
i32 ZOR_AGC_SetConfig(void *handle, i32 command, const void *values, i32 length);
i32 ZOR_AGC_GetConfig(void *handle, i32 command, void *values, i32 length);
i32 ZOR_AGC_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
}

// --- Level control ------------------------------------------------------------------------------

extern "C" {
i32 ZOR_ALC_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
i32 ZOR_ALC_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory, void **handle);
i32 ZOR_ALC_SetCongfig(void *handle, i32 command, const void *values, i32 length); // so spelt

/** Takes the samples themselves, of any length. */
i32 ZOR_ALC_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
}

// --- Mixer --------------------------------------------------------------------------------------

struct ZOR_AMER_IN {
    const i16 *sources[2];
    u32 reserved8[30];
};
static_assert(sizeof(ZOR_AMER_IN) == 128);

struct ZOR_AMER_OUT {
    i16 *work[2];
    i16 *mixed;
    u32 reserved12[33];
};
static_assert(sizeof(ZOR_AMER_OUT) == 144);

extern "C" {
i32 ZOR_AMER_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
i32 ZOR_AMER_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                    void **handle);
i32 ZOR_AMER_SetConfig(void *handle, i32 command, const void *values, i32 length);
i32 ZOR_AMER_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
}

// --- Equaliser ----------------------------------------------------------------------------------

/** Keys of SetConfig and GetConfig. */
enum ZOR_EQ_KEY : i32 {
    ZOR_EQ_SET_LIB_ENABLE = 4096,
    ZOR_EQ_SET_HIGHPASS_ENABLE,
    ZOR_EQ_SET_LOWPASS_ENABLE,
    ZOR_EQ_SET_PEAKING_ENABLE,
    ZOR_EQ_SET_HIGHSHELF_ENABLE,
    ZOR_EQ_SET_LOWSHELF_ENABLE,
    ZOR_EQ_SET_HIGHPASS_FREQUENCY,
    ZOR_EQ_SET_LOWPASS_FREQUENCY,
    ZOR_EQ_SET_HIGHSHELF_FREQUENCY,
    ZOR_EQ_SET_HIGHSHELF_GAIN,
    ZOR_EQ_SET_LOWSHELF_FREQUENCY,
    ZOR_EQ_SET_LOWSHELF_GAIN,

    ZOR_EQ_GET_LIB_ENABLE = 8192,
    ZOR_EQ_GET_HIGHPASS_ENABLE,
    ZOR_EQ_GET_LOWPASS_ENABLE,
    ZOR_EQ_GET_PEAKING_ENABLE,
    ZOR_EQ_GET_HIGHSHELF_ENABLE,
    ZOR_EQ_GET_LOWSHELF_ENABLE,
    ZOR_EQ_GET_HIGHPASS_FREQUENCY,
    ZOR_EQ_GET_LOWPASS_FREQUENCY,
    ZOR_EQ_GET_HIGHSHELF_FREQUENCY,
    ZOR_EQ_GET_HIGHSHELF_GAIN,
    ZOR_EQ_GET_LOWSHELF_FREQUENCY,
    ZOR_EQ_GET_LOWSHELF_GAIN,
    ZOR_EQ_GET_PEAKING_PARA, // through ZOR_EQ_PEAKING_BANDS only
};

/** The command with which GetConfig fills a ZOR_EQ_PEAKING. */
constexpr i32 ZOR_EQ_PEAKING_BANDS = 2;

struct ZOR_EQ_PEAKING {
    struct Band {
        i32 centre;
        i32 width;
        i32 gain;
    };
    Band bands[8];
    i32 reserved96[77];
};
static_assert(sizeof(ZOR_EQ_PEAKING) == 404);

struct ZOR_EQ_IN {
    const i16 *samples;
    u32 count;
    u32 reserved8[4];
};
static_assert(sizeof(ZOR_EQ_IN) == 24);

struct ZOR_EQ_OUT {
    i16 *samples;
    u32 reserved4[6];
};
static_assert(sizeof(ZOR_EQ_OUT) == 28);

extern "C" {
i32 ZOR_EQ_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);

/**
 * The setting has 36 words: centres, widths and gains of the eight peaking bands, then the values
 * of the keys from HIGHPASS_FREQUENCY to LOWSHELF_GAIN, then those from LIB_ENABLE to
 * LOWSHELF_ENABLE.
 */
i32 ZOR_EQ_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                  const void *setting, void **handle);
i32 ZOR_EQ_SetConfig(void *handle, i32 command, const void *values, i32 length);
i32 ZOR_EQ_GetConfig(void *handle, i32 command, void *values, i32 length);
i32 ZOR_EQ_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
}

// --- Resampler ----------------------------------------------------------------------------------

constexpr i32 ZOR_RES_OK = 0;
constexpr i32 ZOR_RES_MORE_INPUT = 1;

struct ZOR_RES_PARAMETERS {
    i32 channels;
    i32 bitWidth;
    i32 mode; // 1 fixed, 2 changing rate
    i32 frameSamples;
    i32 inRate;
    i32 outRate;
    i32 inBytes; // filled by GetMemSize, as the next
    i32 outBytes;
};
static_assert(sizeof(ZOR_RES_PARAMETERS) == 32);

/** Also the form of the coders' memory record. */
struct ZOR_CODER_MEMORY {
    void *base;
    u32 size;
    u32 alignment;
};
static_assert(sizeof(ZOR_CODER_MEMORY) == 12);

struct ZOR_RES_CALL {
    const i16 *in;
    i16 *out;
    u32 outSamples; // written
};
static_assert(sizeof(ZOR_RES_CALL) == 12);

extern "C" {
i32 ZOR_RES_GetMemSize(ZOR_RES_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_RES_Create(const ZOR_RES_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory, void **handle);

/** Each call turns a whole frame into a whole frame. */
i32 ZOR_RES_Process(void *handle, ZOR_RES_CALL *call);
}

// --- Check of speaker and microphone ------------------------------------------------------------

/** The command with which the check takes one ZOR_AUDIO_CONFIG. */
constexpr i32 ZORALD_ONE_KEY = 2;

struct ZORALD_MEMORY {
    u32 size;
    u32 alignment;
    void *base; // from aligned_malloc
};
static_assert(sizeof(ZORALD_MEMORY) == 12);

struct ZORALD_IN {
    const i16 *reference;
    u32 referenceCount;
    const i16 *captured;
    u32 capturedCount;
    u32 reserved16[5];
};
static_assert(sizeof(ZORALD_IN) == 36);

enum ZORALD_VERDICT : u32 { ZORALD_HEALTHY, ZORALD_NOISY, ZORALD_NOT_WORKING };

struct ZORALD_OUT {
    u32 verdict;
    u32 reserved4[97];
};
static_assert(sizeof(ZORALD_OUT) == 392);

extern "C" {
i32 ZORALD_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZORALD_MEMORY *memory);
i32 ZORALD_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZORALD_MEMORY *memory, void **handle);
i32 ZORALD_SetCongfig(void *handle, i32 command, const void *values, i32 length); // so spelt
i32 ZORALD_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);

void *aligned_malloc(u32 size, u32 alignment);
void aligned_free(void *block);
}
