// The bounded reader gives back what the writers have written, and zeros behind the end.
#include "pack/byte_reader.h"

#include <gtest/gtest.h>

#include <vector>

#include "pack/metadata/ivs_stream.h"

using Bytes = std::vector<u8>;

TEST(ByteReader, ReadsFieldsOfAnyLengthAtAnyBit)
{
    for (u32 offset = 0; offset < 8; offset++)
        for (u32 length = 1; length <= 25; length++) {
            Bytes bytes((offset + 2 * length + 7) / 8); // to the last bit
            dsp::BoundedWriter out(bytes.data(), static_cast<u32>(bytes.size()));
            // The constant has 25 bits and the top one is set, so the longest field uses all of it
            // and shorter ones take its low bits.
            const u32 value = 0x155AA33 & ((1U << length) - 1);
            out.bits(offset, 0);
            out.bits(length, value);
            // The bits of ~value above the field are set, so the writer has to cut them off or
            // they would spoil the neighbouring field.
            out.bits(length, ~value);
            out.align();
            dsp::ByteReader in(bytes);
            EXPECT_EQ(in.bits(offset), 0U);
            EXPECT_EQ(in.bits(length), value);
            EXPECT_EQ(in.bits(length), ~value & ((1U << length) - 1));
            EXPECT_TRUE(in.isWhole());
        }
}

TEST(ByteReader, TellsWhenTheDataHasEnded)
{
    const Bytes bytes = {0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC};
    dsp::ByteReader in(bytes);
    EXPECT_EQ(in.half(), 0x1234U);
    EXPECT_EQ(in.bits(4), 5U);
    // Only 28 bits are left, 0x6789ABC, so the last four come as zeros and isWhole() turns false.
    EXPECT_EQ(in.bits(32), 0x6789ABC0U);
    EXPECT_FALSE(in.isWhole());
    EXPECT_EQ(in.word(), 0U);
    EXPECT_TRUE(in.rest().empty());

    in = dsp::ByteReader(bytes);
    in.bits(1);
    // take() starts at a whole byte: after one bit of byte 0 it goes on at byte 1.
    EXPECT_EQ(in.take(4).data(), &bytes[1]);
    EXPECT_TRUE(in.isWhole());
    EXPECT_EQ(in.take(~0U).size(), 1U);
    EXPECT_FALSE(in.isWhole());
}

TEST(ByteReader, ReadsExpGolombCodes)
{
    const Bytes codes = {0b10100110, 0b01000010, 0b10000000}; // 1 010 011 00100 00101 0000000
    dsp::ByteReader in(codes), signedIn(codes);
    IVS_BIT_READER symbols = {};
    IVS_SYS_init_bitstream(&symbols, codes.data(), 3); // too short to be a stream
    EXPECT_EQ(symbols.byte(), 0U);
    const Bytes padded = {codes[0], codes[1], codes[2], 0};
    IVS_SYS_init_bitstream(&symbols, padded.data(), 4);
    const i32 signedValues[] = {0, 1, -1, 2, -2};
    // The info is what follows the leading one of a code: 00101 has length 5 and info 01.
    const u32 lengths[] = {1, 3, 3, 5, 5}, infos[] = {0, 0, 1, 0, 1};
    for (u32 i = 0; i < 5; i++) {
        EXPECT_EQ(in.golomb(), i);
        EXPECT_EQ(signedIn.signedGolomb(), signedValues[i]);
        u32 info;
        EXPECT_EQ(IVS_SYS_GetVLCSymbol(&symbols, &info), lengths[i]);
        EXPECT_EQ(info, infos[i]);
    }
    EXPECT_TRUE(in.isWhole());
    EXPECT_EQ(in.golomb(), ~0U);
    EXPECT_FALSE(in.isWhole());

    // 31 zeros, a one and 31 further ones give 0xFFFFFFFF, less one 0xFFFFFFFE. Even numbers are
    // the negative ones when signed, hence -0x7FFFFFFF.
    const Bytes longest = {0, 0, 0, 1, 0xFF, 0xFF, 0xFF, 0xFE};
    in = dsp::ByteReader(longest);
    EXPECT_EQ(in.golomb(), 0xFFFFFFFEU);
    signedIn = dsp::ByteReader(longest);
    EXPECT_EQ(signedIn.signedGolomb(), -0x7FFFFFFF);
}
