// The encryption and decryption channels, shared by the files of this folder.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "pack/cipher/aes_engine.h"
#include "pack/cipher_drv.h"
#include "platform/thread.h"

constexpr u32 CIPHER_SLOT_MAX = 4;
constexpr u32 CIPHER_NO_PACKER = ~0u;

/** What the library has allocated for the host's records without address: one after the other. */
struct CIPHER_OWN_MEMORY {
    u8 *address = nullptr;
    u32 length = 0;
};

struct CIPHER_CHN_INFO {
    u32 chan = 0;
    std::atomic<bool> isCreated = false;
    std::atomic<bool> hasKey = false;
    CIPHER_CHN_PRM prm = {};

    // The rest is for encryption only.
    bool packsRtp = false; // what the creation makes
    bool packsPs = false;
    u32 rtpHandle = CIPHER_NO_PACKER; // packers
    u32 psHandle = CIPHER_NO_PACKER;
    u32 packOutSize = 0;
    u8 *packOutputBuf = nullptr;

    std::mutex poolLock; // of the pool, which a start empties between two frames
    NET_POOL_INFO *pCryptShare = nullptr;
    SHARE_RING_INFO *pDecShare = nullptr;
    CIPHER_OWN_MEMORY ownPool;
    CIPHER_OWN_MEMORY ownDecRing;

    std::mutex lock; // of the ring, and of isCreated and isRunning when they change
    std::condition_variable changed;
    std::atomic<bool> isRunning = false;
    bool isTaken = false; // a producer fills the slot under writeIdx
    u32 readIdx = 0;
    u32 writeIdx = 0;
    u32 fullCount = 0;
    CIPHER_STREAM_SLOT slots[CIPHER_SLOT_MAX] = {};

    bool hasThread = false;
    pthread_t thread = {};

    // Debug files.
    std::atomic<bool> savesStream = false;
    std::atomic<bool> savesRtp = false;
};

struct CIPHER_COMMON {
    CIPHER_COMMON()
    {
        for (u32 i = 0; i < CIPHER_CHN_MAX; i++)
            encrypt[i].chan = decrypt[i].chan = i;
    }

    bool isStarted = false;
    CIPHER_CHN_INFO encrypt[CIPHER_CHN_MAX];
    CIPHER_CHN_INFO decrypt[CIPHER_CHN_MAX];
};
extern CIPHER_COMMON &g_stCipherCommon;

extern "C" {
/** The channel's thread; it ends with the channel. */
void *Cipher_drvThrMain(void *channel);

// Its side of the ring.

/** Waits for a frame of a running channel; -1 when the channel is no more. */
i32 Cipher_drvGetFullStreamData(u32 chn, CIPHER_STREAM_SLOT **slot);
i32 Cipher_drvPutEmptyStreamData(u32 chn, CIPHER_STREAM_SLOT *slot);
}

namespace dsp {

/** NULL with an error line for a number above 3. */
CIPHER_CHN_INFO *findEncryption(u32 chn);

} // namespace dsp
