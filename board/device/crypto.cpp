// The crypto engine. A host that defines the same functions takes their place.
#include "soc/crypto.h"

#include <cstring>

#include "board/device/calls.h"
#include "board/video/codec.h"

namespace {

// Encryption and decryption share one function, which checks the arguments, hands the whole
// 16-byte blocks to the codecs and copies the rest unchanged.
constexpr u32 blockBytes = 16;

/** What is left behind the last whole block stays readable: audio frames have any length. */
i32 code(const char *function, bool decrypts, const void *key, u32 keyLength, const void *in,
         u32 inLength, void *out, u32 outLength)
{
    // Only counted, without a copy of key or data. An ordered result above 0 becomes errno, while
    // -1 becomes EIO.
    if (auto refused = board::countCall(function))
        return board::failWith(*refused);
    if (!key || keyLength != blockBytes || !in || !out || inLength != outLength)
        return board::failWith(EINVAL);
    u32 blocks = inLength / blockBytes;
    u32 coded = blocks * blockBytes;
    board::codecs().codeBlocks(static_cast<const u8 *>(key), decrypts, static_cast<const u8 *>(in),
                               static_cast<u8 *>(out), blocks);
    // Of 100 bytes, 6 blocks or 96 bytes are coded and the last 4 are moved as they are. memmove
    // allows `in` and `out` to be the same buffer.
    memmove(static_cast<u8 *>(out) + coded, static_cast<const u8 *>(in) + coded, inLength - coded);
    return 0;
}

} // namespace

i32 crypto_engine_init(i32 engine)
{
    return board::noteCall("crypto_engine_init", engine).value_or(0);
}

i32 crypto_engine_exit()
{
    return board::noteCall("crypto_engine_exit").value_or(0);
}

// ECB codes each block by itself, so the unnamed pointer, where other modes have their start
// vector, is ignored.
i32 crypto_engine_enc_aes_ecb(const void *key, u32 keyLength, const void *in, u32 inLength,
                              const void *, void *out, u32 outLength)
{
    return code("crypto_engine_enc_aes_ecb", false, key, keyLength, in, inLength, out, outLength);
}

i32 crypto_engine_dec_aes_ecb(const void *key, u32 keyLength, const void *in, u32 inLength,
                              const void *, void *out, u32 outLength)
{
    return code("crypto_engine_dec_aes_ecb", true, key, keyLength, in, inLength, out, outLength);
}
