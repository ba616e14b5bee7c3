// A crypto engine that a test can hold. As on a device, the host's functions take the place of the
// board's: one file of a test program includes this.
#pragma once

#include <dlfcn.h>

#include <atomic>

#include "soc/crypto.h"

namespace test {

inline std::atomic<bool> isEngineHeld;
inline std::atomic<u32> callsInEngine;

inline void holdEngine()
{
    isEngineHeld = true;
}

inline void releaseEngine()
{
    isEngineHeld = false;
    isEngineHeld.notify_all();
}

} // namespace test

i32 crypto_engine_enc_aes_ecb(const void *key, u32 keyLength, const void *in, u32 inLength,
                              const void *vector, void *out, u32 outLength)
{
    static const auto board = reinterpret_cast<decltype(&crypto_engine_enc_aes_ecb)>(
        dlsym(RTLD_NEXT, "crypto_engine_enc_aes_ecb"));
    test::callsInEngine++;
    test::isEngineHeld.wait(true);
    test::callsInEngine--;
    return board(key, keyLength, in, inLength, vector, out, outLength);
}
