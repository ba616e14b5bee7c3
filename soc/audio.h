// The SoC's audio units. One device captures the microphone (path 0) and the line input (path 1);
// output devices are the speaker (0) and the line output (1). Samples are signed, 16 bits.
#pragma once

#include "dsp/types.h"

// --- Records of both units ----------------------------------------------------------------------

struct SOC_AUDIO_DEVICE {
    u32 sampleRate; // 16000, as outputRate
    u32 bitWidth;   // 16
    u32 soundMode;  // capture 3, output 1
    u32 frameSamples;
    u32 frameCount;
    u32 outputRate; // of an output
    u32 reserved24[2];
};
static_assert(sizeof(SOC_AUDIO_DEVICE) == 32);

struct SOC_AUDIO_DRIVER {
    u32 word0;
    u32 word4; // capture 0, output 1
    u32 reserved8[6];
};
static_assert(sizeof(SOC_AUDIO_DRIVER) == 32);

struct SOC_AUDIO_FORMAT {
    u32 sampleRate;
    u32 bitWidth; // 16 or 8
    u32 channels;
    u32 samples; // of a captured block, 512
};
static_assert(sizeof(SOC_AUDIO_FORMAT) == 16);

// --- Capture ------------------------------------------------------------------------------------

/** Records of hd_audiocap_set and hd_audiocap_get. */
enum SOC_AUDIOCAP_PARAM : u32 {
    HD_AUDIOCAP_PARAM_DEV_CONFIG = 3, // control path: SOC_AUDIO_DEVICE
    HD_AUDIOCAP_PARAM_DRV_CONFIG = 4, // control path: SOC_AUDIO_DRIVER
    HD_AUDIOCAP_PARAM_IN = 5,         // capture path: SOC_AUDIO_FORMAT
    HD_AUDIOCAP_PARAM_OUT = 6,        // capture path: u32 0
    SOC_AUDIOCAP_BUFFER_PARAM = 10,   // control path, read: SOC_AUDIOCAP_BUFFER
};

/** Where captured blocks lie. */
struct SOC_AUDIOCAP_BUFFER {
    u32 phyAddr;
    u32 size;
};
static_assert(sizeof(SOC_AUDIOCAP_BUFFER) == 8);

/** Values of vendor_audiocap_set: a word each, but for item 8. */
enum SOC_AUDIOCAP_ITEM : u32 {
    VENDOR_AUDIOCAP_ITEM_DEFAULT_SETTING = 1, // capture path
    SOC_AUDIOCAP_ITEM_4 = 4,                  // control path: 0
    SOC_AUDIOCAP_ITEM_GAIN = 5,               // capture path: 0 to 100
    SOC_AUDIOCAP_ITEM_8 = 8,                  // control path: two words, 1 and 0
    SOC_AUDIOCAP_ITEM_BLOCK = 9,              // read: SOC_AUDIOCAP_BLOCK
    SOC_AUDIOCAP_ITEM_10 = 10,                // control path: 16
};

/** What the inputs heard in 32 ms. Its bytes stay until it is released. */
struct SOC_AUDIOCAP_BLOCK {
    struct Part {
        u32 phyAddr;
        u32 length; // bytes
        u64 timeUs;
    };
    Part sound;     // pairs: microphone, then line input with the echo reference
    Part reference; // of boards that have the echo reference apart; else of length 0
};
static_assert(sizeof(SOC_AUDIOCAP_BLOCK) == 32);

extern "C" {
i32 hd_audiocap_open(u32 in, u32 out, u32 *path);
i32 hd_audiocap_set(u32 path, u32 parameter, const void *record);
i32 hd_audiocap_get(u32 path, u32 parameter, void *record);
i32 vendor_audiocap_set(u32 path, u32 item, const u32 *value);
i32 hd_audiocap_start(u32 path);
i32 hd_audiocap_stop(u32 path);

/** Always through path 0, also when only path 1 runs. Non-zero after the whole wait. */
i32 vendor_audiocap_get(u32 path, u32 item, SOC_AUDIOCAP_BLOCK *block, i32 waitMs);
i32 hd_audiocap_release_out_buf(u32 path, const SOC_AUDIOCAP_BLOCK *block);
}

// --- Output -------------------------------------------------------------------------------------

/** Records of hd_audioout_set. */
enum SOC_AUDIOOUT_PARAM : u32 {
    HD_AUDIOOUT_PARAM_DEV_CONFIG = 3, // control path: SOC_AUDIO_DEVICE
    HD_AUDIOOUT_PARAM_DRV_CONFIG = 4, // control path: SOC_AUDIO_DRIVER
    HD_AUDIOOUT_PARAM_OUT = 5,        // output path: SOC_AUDIO_FORMAT
    HD_AUDIOOUT_PARAM_IN = 6,         // output path: u32 rate of pushed samples, 0 the device's
    HD_AUDIOOUT_PARAM_VOLUME = 7,     // control path: u32 gain, 0 to 100
};

/** Values of vendor_audioout_set, a word each. */
enum SOC_AUDIOOUT_ITEM : u32 {
    SOC_AUDIOOUT_ITEM_1 = 1,                // control path: 1
    SOC_AUDIOOUT_ITEM_GAIN = 8,             // output path of semi-digital devices: 0 to 100
    VENDOR_AUDIOOUT_ITEM_PREPWR_ENABLE = 9, // control path: 1
};

struct SOC_AUDIO_FRAME {
    u32 signature; // SOC_AUDIO_SIGNATURE
    u32 bitWidth;  // 16
    u32 channels;  // 1
    u32 length;    // bytes
    u32 phyAddr;
    u32 reserved20;
    u64 timeUs;
};
static_assert(sizeof(SOC_AUDIO_FRAME) == 32);

constexpr u32 SOC_AUDIO_SIGNATURE = 0x4D524641; // "AFRM"

extern "C" {
i32 hd_audioout_open(u32 in, u32 out, u32 *path);
i32 hd_audioout_set(u32 path, u32 parameter, const void *record);
i32 vendor_audioout_set(u32 path, u32 item, const u32 *value);
i32 hd_audioout_start(u32 path);
i32 hd_audioout_stop(u32 path); // what was not played yet is dropped

/** Copies the samples, and waits while the output has enough: this paces the playback. */
i32 hd_audioout_push_in_buf(u32 path, const SOC_AUDIO_FRAME *frame, void *reserved, i32 waitMs);
}
