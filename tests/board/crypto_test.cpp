// The crypto engine of the simulated board.
#include "soc/crypto.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

TEST(BoardCrypto, CodesWholeBlocksAndCopiesTheRest)
{
    // The example of the cipher's standard: key 00 01 .. 0F, text 00 11 .. FF.
    u8 key[16], text[20], coded[20];
    std::iota(key, key + 16, 0);
    // The last four values pass 0xFF and are cut to a byte: 16 * 0x11 is 0x110 and becomes 0x10.
    for (u32 i = 0; i < 20; i++)
        text[i] = u8(i * 0x11);
    constexpr u8 expected[] = {0x69, 0xC4, 0xE0, 0xD8, 0x6A, 0x7B, 0x04, 0x30,
                               0xD8, 0xCD, 0xB7, 0x80, 0x70, 0xB4, 0xC5, 0x5A};
    ASSERT_EQ(crypto_engine_enc_aes_ecb(key, 16, text, 20, nullptr, coded, 20), 0);
    EXPECT_EQ(memcmp(coded, expected, 16), 0);
    // Twenty bytes are one block of 16 and a rest of 4, which stays as it was.
    EXPECT_EQ(memcmp(coded + 16, text + 16, 4), 0);
    // Decodes in place, with coded as both source and target.
    ASSERT_EQ(crypto_engine_dec_aes_ecb(key, 16, coded, 20, nullptr, coded, 20), 0);
    EXPECT_EQ(memcmp(coded, text, 20), 0);

    // A key of 32 bytes is refused, and so is room for 16 bytes when the text has 20.
    EXPECT_EQ(crypto_engine_enc_aes_ecb(key, 32, text, 20, nullptr, coded, 20), -1);
    EXPECT_EQ(errno, EINVAL);
    EXPECT_EQ(crypto_engine_enc_aes_ecb(key, 16, text, 20, nullptr, coded, 16), -1);
}
