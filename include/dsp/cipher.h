// Stream-encryption commands (group 0x800E): the host gets a stream of the visible camera a second
// time, enciphered, while the clear one goes on. `chan` of SendCmdToDsp is the encryption channel,
// 0 to 3: the camera's main, sub or third stream with the sound that it carries. On board 107 it is
// the stream that the host writes into the decode ring of HOST_CMD_AES_START. The same key
// deciphers what the decode channel of this number receives.
//
// Packets tell of H.264, whatever the stream carries, and only that can be read back. A unit is
// enciphered with AES-128 in single blocks, from its header on: whole blocks, at most 4,096 bytes.
// In its packets the header stands before them once more, in clear. Sound is enciphered as a whole,
// except for the bytes behind its last whole block.
#pragma once

#include <cstddef>

#include "dsp/dsp.h"

enum CIPHER_HOST_CMD : u32 {
    HOST_CMD_AES_CONFIG = 0x800E0001, // CIPHER_CONFIG_INFO; also gives a running stream a new key
    HOST_CMD_AES_START = 0x800E0002,  // CIPHER_START_PRM, on board 107 CIPHER_DEC_START_PRM
    HOST_CMD_AES_STOP = 0x800E0003,
    // The same three under other codes.
    HOST_CMD_AES_CONFIG_2 = 0x800E0004,
    HOST_CMD_AES_START_2 = 0x800E0005,
    HOST_CMD_AES_STOP_2 = 0x800E0006,
};

constexpr u32 CIPHER_WORK_MODE_ECB = 1; // the only one
constexpr u32 CIPHER_KEY_MAX = 32;

struct CIPHER_CONFIG_INFO {
    u32 workMode;
    u32 bitWidth;           // bytes of the key: 16, 24 or 32, of which the first 16 count
    u8 key[CIPHER_KEY_MAX]; // only so many bytes are read
};
static_assert(sizeof(CIPHER_CONFIG_INFO) == 40);

/**
 * Where the enciphered stream goes: packets as in the other network pools. The record stays in use.
 * Without an address it gets a pool of the library's, the same for all such records of a channel.
 * Every start empties it; first come the pictures, up to four, that the last stop has left.
 */
struct CIPHER_START_PRM {
    u32 reserved0[2];
    NET_POOL_INFO netPool;
};
static_assert(sizeof(CIPHER_START_PRM) == 88);

/** The same for board 107. Rings without an address or a length get 2 MiB. */
struct CIPHER_DEC_START_PRM {
    u32 reserved0[2];
    SHARE_RING_INFO decRing; // the host's stream
    NET_POOL_INFO netPool;
};
static_assert(sizeof(CIPHER_DEC_START_PRM) == 124);
static_assert(offsetof(CIPHER_DEC_START_PRM, netPool) == 44);
