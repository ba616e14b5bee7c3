// AES through the Linux cryptodev device, for boards whose engine has no library.
#pragma once

#include "dsp/types.h"

/** The device's record of a session; keys stay the caller's. */
struct CRYPTODEV_SESSION {
    u32 cipher;
    u32 mac;
    u32 keyLength;
    const u8 *key;
    u32 macKeyLength;
    const u8 *macKey;
    u32 session; // result
};
static_assert(sizeof(CRYPTODEV_SESSION) == 28);

extern "C" {
/** Kept for its name. */
i32 aes_set_param(int device, const u8 *key, u32 keyLength, CRYPTODEV_SESSION *session);

// Each call ends its session. 0, -1 when the data was not coded, 1 when the session did not end.
/** Kept for its name. */
i32 aes_encrypt_data(int device, const u8 *in, u32 length, u8 *out, CRYPTODEV_SESSION *session);
/** Kept for its name. */
i32 aes_decrypt_data(int device, const u8 *in, u32 length, u8 *out, CRYPTODEV_SESSION *session);
}
