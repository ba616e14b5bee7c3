// The closed coders of sound: G.722, G.726, AAC, and the decoder of MP3. 1 is success.
//
// An instance lies in one block of its caller's, zeroed, of the size and alignment that GetMemSize
// tells, and ends with that block. One thread at a time may use it. Samples are signed, 16 bits.
#pragma once

#include "dsp/types.h"
#include "soc/audio_signal.h"

constexpr i32 ZOR_CODER_OK = 1;

/**
 * What a coder is made with. Encoders: the words as named, bit rate 16000. Decoders: G.722 {16000},
 * G.726 {16000, 1}, AAC zeros.
 */
struct ZOR_CODER_PARAMETERS {
    i32 sampleRate;
    i32 channels;
    i32 bitRate;
    i32 word12;
    i32 word16; // AAC 2
    i32 word20; // G.726 1
};
static_assert(sizeof(ZOR_CODER_PARAMETERS) == 24);

struct ZOR_CODER_CALL {
    const void *in;
    void *out;
    u32 inBytes;  // of a decoder
    u32 outBytes; // written
    u32 reset;    // G.726: 1 with the first call
};
static_assert(sizeof(ZOR_CODER_CALL) == 20);

// --- Encoders: each call takes a whole frame ----------------------------------------------------

extern "C" {
// 640 samples of 16,000 Hz become 320 bytes.
i32 ZOR_G722ENC_GetInfoParam(i32 info[4]); // info[0]: samples of a call
i32 ZOR_G722ENC_GetMemSize(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_G722ENC_Create(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                       void **handle);
i32 ZOR_G722ENC_Encode(void *handle, ZOR_CODER_CALL *call);

// 320 samples of 8,000 Hz become 80 bytes.
i32 ZOR_G726ENC_GetInfoParam(i32 info[4]);
i32 ZOR_G726ENC_GetMemSize(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_G726ENC_Create(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                       void **handle);
i32 ZOR_G726ENC_Encode(void *handle, ZOR_CODER_CALL *call);

// 1,024 samples of 8,000 or 16,000 Hz become a frame of at most 640 bytes with an ADTS header.
i32 ZOR_AACENC_GetInfoParam(i32 info[4]);
i32 ZOR_AACENC_GetMemSize(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_AACENC_Create(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                      void **handle);
i32 ZOR_AACENC_Encode(void *handle, ZOR_CODER_CALL *call);
}

/** The most bytes that a call of the AAC decoder writes. */
constexpr u32 ZOR_AACDEC_OUT_MAX = 131072;

// --- Decoders: take any number of bytes ---------------------------------------------------------

extern "C" {
// A byte becomes two samples.
i32 ZOR_G722DEC_GetMemSize(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_G722DEC_Create(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                       void **handle);
i32 ZOR_G722DEC_Decode(void *handle, ZOR_CODER_CALL *call);

// A byte becomes four samples.
i32 ZOR_G726DEC_GetMemSize(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_G726DEC_Create(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                       void **handle);
i32 ZOR_G726DEC_Decode(void *handle, ZOR_CODER_CALL *call);

// Each frame that these bytes complete becomes 1,024 samples; what is left of them is kept, and so
// are frames for which a call's output has no room.
i32 ZOR_AACDEC_GetMemSize(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_AACDEC_Create(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                      void **handle);
i32 ZOR_AACDEC_Decode(void *handle, ZOR_CODER_CALL *call);
}

// --- MP3 ----------------------------------------------------------------------------------------

struct ZOR_MPAUDDEC_PARAMETERS {
    u32 words[17]; // zeros
};
static_assert(sizeof(ZOR_MPAUDDEC_PARAMETERS) == 68);

struct ZOR_MPAUDDEC_CALL {
    const u8 *in;
    i16 *out; // stereo samples alternate; a frame has at most 4,608 bytes
    u32 inBytes;
    u32 consumedBytes; // written, as the next
    u32 outBytes;
};
static_assert(sizeof(ZOR_MPAUDDEC_CALL) == 20);

/** An answer of Decode: no whole frame is there. */
constexpr i32 ZOR_MPAUDDEC_MORE_DATA = 2;

/** The first frame in a buffer. */
struct MPAUDDEC_INFO {
    i32 bitRate; // kbit/s
    i32 sampleRate;
    i32 channels;
};
static_assert(sizeof(MPAUDDEC_INFO) == 12);

extern "C" {
i32 ZOR_MPAUDDEC_GetMemSize(const ZOR_MPAUDDEC_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);
i32 ZOR_MPAUDDEC_Create(const ZOR_MPAUDDEC_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory,
                        void **handle);

/** Decodes one frame at most. */
i32 ZOR_MPAUDDEC_Decode(void *handle, ZOR_MPAUDDEC_CALL *call);
i32 MPAUDDEC_GetParam(MPAUDDEC_INFO *info, const void *buffer, i32 length);
}
