// The ring of slots between the producers of a channel and its thread. One condition serves both
// sides, so every change wakes all.
#include <cstring>

#include "pack/cipher/channel.h"

i32 Cipher_drvGetEmptyStreamData(u32 chn, CIPHER_STREAM_SLOT **slot)
{
    CIPHER_CHN_INFO *info = slot ? dsp::findEncryption(chn) : nullptr;
    if (!info)
        return -1;
    std::unique_lock guard(info->lock);
    auto isFree = [&] { return !info->isTaken && info->fullCount < CIPHER_SLOT_MAX; };
    info->changed.wait(guard, [&] { return isFree() || !info->isRunning; });
    if (!isFree() || !info->isCreated)
        return -1;
    info->isTaken = true;
    *slot = &info->slots[info->writeIdx];
    return 0;
}

i32 Cipher_drvPutFullStreamData(u32 chn, CIPHER_STREAM_SLOT *slot)
{
    CIPHER_CHN_INFO *info = slot ? dsp::findEncryption(chn) : nullptr;
    if (!info)
        return -1;
    std::lock_guard guard(info->lock);
    if (!info->isTaken || slot != &info->slots[info->writeIdx])
        return -1;
    info->isTaken = false;
    info->writeIdx = (info->writeIdx + 1) % CIPHER_SLOT_MAX;
    info->fullCount++;
    info->changed.notify_all();
    return 0;
}

i32 Cipher_drvGetFullStreamData(u32 chn, CIPHER_STREAM_SLOT **slot)
{
    CIPHER_CHN_INFO *info = slot ? dsp::findEncryption(chn) : nullptr;
    if (!info)
        return -1;
    std::unique_lock guard(info->lock);
    info->changed.wait(
        guard, [&] { return !info->isCreated || (info->isRunning && info->fullCount > 0); });
    if (!info->isCreated)
        return -1;
    *slot = &info->slots[info->readIdx];
    return 0;
}

i32 Cipher_drvPutEmptyStreamData(u32 chn, CIPHER_STREAM_SLOT *slot)
{
    CIPHER_CHN_INFO *info = slot ? dsp::findEncryption(chn) : nullptr;
    if (!info)
        return -1;
    std::lock_guard guard(info->lock);
    if (info->fullCount == 0 || slot != &info->slots[info->readIdx])
        return -1;
    memset(slot->sps, 0, slot->spsLen);
    memset(slot->pps, 0, slot->ppsLen);
    memset(slot->data, 0, slot->dataLen);
    slot->spsLen = slot->ppsLen = slot->dataLen = 0;
    slot->isDropped = false;
    info->readIdx = (info->readIdx + 1) % CIPHER_SLOT_MAX;
    info->fullCount--;
    info->changed.notify_all();
    return 0;
}

void Cipher_drvDropSound(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info)
        return;
    std::scoped_lock guard(info->poolLock, info->lock);
    for (u32 i = 0; i < info->fullCount; i++) {
        CIPHER_STREAM_SLOT &slot = info->slots[(info->readIdx + i) % CIPHER_SLOT_MAX];
        if (slot.kind == CIPHER_KIND_AUDIO)
            slot.isDropped = true;
    }
}
