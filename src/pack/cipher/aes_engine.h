// The keys of all channels and the SoC's crypto engine, which one caller uses at a time.
#pragma once

#include "dsp/cipher.h"
#include "dsp/types.h"

struct CIPHER_ALG_ATTR {
    u32 keyLength;
    u8 key[CIPHER_KEY_MAX];
};

constexpr u32 CIPHER_PIECE_MAX = 5;

/** Pieces of memory to code; source and destination may be one. */
struct CIPHER_ALG_DATA {
    u32 count;
    const u8 *source[CIPHER_PIECE_MAX];
    u32 length[CIPHER_PIECE_MAX];
    u8 *destination[CIPHER_PIECE_MAX];
};

constexpr u32 CIPHER_WORK_SIZE = 4096; // what the engine takes at once

/** What a channel brings along. */
struct CIPHER_CHN_PRM {
    u8 workBuffer[CIPHER_WORK_SIZE];
    u32 algType;
};

extern "C" {
i32 Cipher_halInitDevice(); // the engine's result
i32 Cipher_halDeInitDevice();
i32 Cipher_halConfigAes(u32 chn, const CIPHER_ALG_ATTR *attr, u32 isEncryption);
i32 Cipher_halAesEncrypt(u32 chn, CIPHER_CHN_PRM *prm, const CIPHER_ALG_DATA *data);
i32 Cipher_halAesDecrypt(u32 chn, CIPHER_CHN_PRM *prm, const CIPHER_ALG_DATA *data);
}
