// Encryption channels, one for each stream of the visible camera. Producers hand their frames over
// in a ring of slots; the channel's thread encrypts, packs and delivers them.
//
//     CIPHER_STREAM_SLOT *slot = nullptr;
//     if (Cipher_drvGetState(chan) == 1 && Cipher_drvGetEmptyStreamData(chan, &slot) == 0) {
//         ... // fill it
//         Cipher_drvPutFullStreamData(chan, slot);
//     }
//
// A decryption channel is no more than a key: playback deciphers with that of its own number.
#pragma once

#include "dsp/cipher.h"
#include "dsp/types.h"

constexpr u32 CIPHER_CHN_MAX = 4; // of each direction
constexpr u32 CIPHER_ALG_AES = 1;
constexpr u32 CIPHER_DATA_SIZE = 0x40000;
constexpr u32 CIPHER_SET_SIZE = 128;

/** Kinds of frames beside those of VENC_FRAME_TYPE. */
constexpr u32 CIPHER_KIND_AUDIO = 0xF1;
constexpr u32 CIPHER_KIND_VIDEO = 0xF2; // of a host's stream

struct CIPHER_STREAM_SLOT {
    u32 kind;
    u32 audioType; // AUDIO_ENC_TYPE of the sound, or of that beside a picture; 0: as it was
    u64 timeStamp; // milliseconds
    u8 *data;      // the slot's own, of CIPHER_DATA_SIZE
    u32 dataLen;
    u8 sps[CIPHER_SET_SIZE]; // of key frames
    u32 spsLen;
    u8 pps[CIPHER_SET_SIZE];
    u32 ppsLen;
    bool isDropped; // sound that a stop has overtaken: it goes nowhere
};

extern "C" {
i32 Cipher_drvInit();
i32 Cipher_drvDeInit();

// --- Channels, for the host's commands -----------------------------------------------------------

/** Chooses what the channel's creation will make. */
i32 Cipher_drvSetRtpPack(u32 chn);
i32 Cipher_drvSetPSPack(u32 chn);                  // kept for its name
i32 Cipher_drvEncryptCreate(u32 chn, u32 algType); // once; later calls change nothing
i32 Cipher_drvDecryptCreate(u32 chn, u32 algType);
i32 Cipher_drvSetEncryptPrm(u32 chn, const CIPHER_CONFIG_INFO *cfg);
i32 Cipher_drvSetDecryptPrm(u32 chn, const CIPHER_CONFIG_INFO *cfg);

i32 Cipher_drvStartEnc(u32 chn, CIPHER_START_PRM *prm);
i32 Cipher_drvConfigdecBuf(u32 chn, CIPHER_DEC_START_PRM *prm); // board 107, before StartDec
i32 Cipher_drvStartDec(u32 chn);
/** Frees producers that wait. Pictures in the ring stay there until the next start. */
i32 Cipher_drvStop(u32 chn);

/** The host's stream on board 107. */
SHARE_RING_INFO *Cipher_GetDecStruct(u32 chn);

// --- Producers -----------------------------------------------------------------------------------

i32 Cipher_drvGetState(u32 chn); // 1 while the channel encrypts
u32 Cipher_drvIsAvaliable(u32 chn);

/**
 * Waits while the ring is full; -1 when it is and the channel stops. The slot is the caller's until
 * it is put.
 */
i32 Cipher_drvGetEmptyStreamData(u32 chn, CIPHER_STREAM_SLOT **slot);
i32 Cipher_drvPutFullStreamData(u32 chn, CIPHER_STREAM_SLOT *slot);

/** Sound that is still in the ring does not reach the host any more. */
void Cipher_drvDropSound(u32 chn);

// --- Playback ------------------------------------------------------------------------------------

/** Deciphers one unit or audio frame in place. Reads kind, data and length alone. */
i32 Cipher_drvDecryptData(u32 chn, const CIPHER_STREAM_SLOT *frame, u32 *outLen);
}
