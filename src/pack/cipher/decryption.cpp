// Deciphers what playback has received, on its thread.
#include <span>

#include "pack/cipher/channel.h"
#include "pack/cipher/unit_range.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VENC", "cipher_drv");

i32 Cipher_drvDecryptData(u32 chn, const CIPHER_STREAM_SLOT *frame, u32 *outLen)
{
    if (!frame) {
        LOG_ERROR("Cipher Chn %d pstSrcData Is NULL !!!", chn);
        return -1;
    }
    if (chn >= CIPHER_CHN_MAX) {
        LOG_ERROR("Chn(%d) is Large Than MAX(%d)!", chn, CIPHER_CHN_MAX);
        return -1;
    }
    CIPHER_CHN_INFO &info = g_stCipherCommon.decrypt[chn];
    if (!info.hasKey)
        return -1;
    std::span<u8> data(frame->data, frame->dataLen);
    if (frame->kind != CIPHER_KIND_AUDIO)
        data = dsp::rangeToDecipher(data);
    CIPHER_ALG_DATA piece = {1, {data.data()}, {u32(data.size())}, {data.data()}};
    if (Cipher_halAesDecrypt(chn, &info.prm, &piece) != 0) {
        LOG_ERROR("Cipher Hal Chn %d Aes Decrypt Failed !!!", chn);
        return -1;
    }
    *outLen = frame->dataLen;
    return 0;
}
