// The crypto engine, which on a device the host process offers.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 crypto_engine_init(i32 engine);
i32 crypto_engine_exit();

/** AES-128 in single blocks; 0, or -1 with errno. The vector is not used. */
i32 crypto_engine_enc_aes_ecb(const void *key, u32 keyLength, const void *in, u32 inLength,
                              const void *vector, void *out, u32 outLength);
i32 crypto_engine_dec_aes_ecb(const void *key, u32 keyLength, const void *in, u32 inLength,
                              const void *vector, void *out, u32 outLength);
}
