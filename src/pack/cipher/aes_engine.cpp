#include "pack/cipher/aes_engine.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>

#include "pack/cipher_drv.h"
#include "platform/log.h"
#include "soc/crypto.h"

LOG_SOURCE("DSP", "cipher");

namespace {

constexpr u32 engineKeyLength = 16; // whatever length the host's key has

struct CIPHER_KEY_TABLE {
    CIPHER_ALG_ATTR encrypt[CIPHER_CHN_MAX];
    CIPHER_ALG_ATTR decrypt[CIPHER_CHN_MAX];
};
CIPHER_KEY_TABLE keys;
std::mutex engineLock; // guards the keys, too: a frame has one key

using Engine = decltype(&crypto_engine_enc_aes_ecb);

bool areUsable(u32 chn, const CIPHER_CHN_PRM *prm, const CIPHER_ALG_DATA *data)
{
    if (chn >= CIPHER_CHN_MAX)
        LOG_ERROR("Chn(%u) is Large Than MAX(%u)!", chn, CIPHER_CHN_MAX);
    else if (!prm)
        LOG_ERROR("Cipher Alg Handle is NULL!");
    else if (!data)
        LOG_ERROR("Cipher Alg Data is NULL!");
    else
        return true;
    return false;
}

/** Codes piece by piece; answers how many are done before the engine fails. */
u32 codePieces(Engine engine, const CIPHER_ALG_ATTR &key, CIPHER_CHN_PRM &prm,
               const CIPHER_ALG_DATA &data)
{
    for (u32 i = 0; i < data.count; i++)
        for (u32 at = 0; at < data.length[i]; at += CIPHER_WORK_SIZE) {
            const u32 length = std::min(data.length[i] - at, CIPHER_WORK_SIZE);
            memcpy(prm.workBuffer, data.source[i] + at, length);
            if (engine(key.key, engineKeyLength, prm.workBuffer, length, nullptr,
                       data.destination[i] + at, length) < 0)
                return i;
        }
    return data.count;
}

} // namespace

i32 Cipher_halInitDevice()
{
    const i32 result = crypto_engine_init(0);
    if (result < 0) {
        std::lock_guard guard(engineLock);
        std::ranges::fill(keys.encrypt, CIPHER_ALG_ATTR{});
    }
    if (result == 0)
        LOG_INFO("Cipher Init success!");
    return result;
}

i32 Cipher_halDeInitDevice()
{
    std::lock_guard guard(engineLock);
    crypto_engine_exit();
    std::ranges::fill(keys.encrypt, CIPHER_ALG_ATTR{});
    return 0;
}

i32 Cipher_halConfigAes(u32 chn, const CIPHER_ALG_ATTR *attr, u32 isEncryption)
{
    if (chn >= CIPHER_CHN_MAX) {
        LOG_ERROR("Chn(%u) is Large Than MAX(%u)!", chn, CIPHER_CHN_MAX);
        return -1;
    }
    if (!attr) {
        LOG_ERROR("Cipher Alg Attr is NULL !!!");
        return -1;
    }
    std::lock_guard guard(engineLock);
    (isEncryption ? keys.encrypt : keys.decrypt)[chn] = *attr;
    return 0;
}

i32 Cipher_halAesEncrypt(u32 chn, CIPHER_CHN_PRM *prm, const CIPHER_ALG_DATA *data)
{
    if (!areUsable(chn, prm, data))
        return -1;
    std::lock_guard guard(engineLock);
    const u32 done = codePieces(crypto_engine_enc_aes_ecb, keys.encrypt[chn], *prm, *data);
    if (done == data->count)
        return 0;
    LOG_ERROR("crypto_engine_enc_aes_ecb(%u) error %s", done, strerror(errno));
    return -1;
}

i32 Cipher_halAesDecrypt(u32 chn, CIPHER_CHN_PRM *prm, const CIPHER_ALG_DATA *data)
{
    if (!areUsable(chn, prm, data))
        return -1;
    std::lock_guard guard(engineLock);
    const u32 done = codePieces(crypto_engine_dec_aes_ecb, keys.decrypt[chn], *prm, *data);
    if (done == data->count)
        return 0;
    LOG_ERROR("crypto_engine_dec_aes_ecb error, index(%u), error info: %s", done, strerror(errno));
    return -1;
}
