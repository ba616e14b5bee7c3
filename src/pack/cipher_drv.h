// Encryption channels, one for each stream of the visible camera. Producers hand their frames over
// in a ring of slots; the channel's thread encrypts, packs and delivers them.
//
//     CIPHER_STREAM_SLOT *slot = nullptr;
//     if (Cipher_drvGetState(chan) == 1 && Cipher_drvGetEmptyStreamData(chan, &slot) == 0) {
//         ... // fill it
//         Cipher_drvPutFullStreamData(chan, slot);
//     }
#pragma once

#include "dsp/types.h"

constexpr u32 CIPHER_DATA_SIZE = 0x40000;
constexpr u32 CIPHER_SET_SIZE = 128;

/** Kinds of frames beside those of VENC_FRAME_TYPE. */
constexpr u32 CIPHER_KIND_AUDIO = 0xF1;
constexpr u32 CIPHER_KIND_VIDEO = 0xF2; // of a host's stream

struct CIPHER_STREAM_SLOT {
    u32 kind;
    u64 timeStamp; // milliseconds
    u8 *data;      // the slot's own, of CIPHER_DATA_SIZE
    u32 dataLen;   // 0: the slot is empty
    u8 sps[CIPHER_SET_SIZE];
    u32 spsLen;
    u8 pps[CIPHER_SET_SIZE];
    u32 ppsLen;
};

extern "C" {
i32 Cipher_drvGetState(u32 chan); // 1 while the channel encrypts

/** Waits while the ring is full. The slot is the caller's until it is put. */
i32 Cipher_drvGetEmptyStreamData(u32 chan, CIPHER_STREAM_SLOT **slot);
i32 Cipher_drvPutFullStreamData(u32 chan, CIPHER_STREAM_SLOT *slot);
}
