// Reads the fields of streams and headers one after the other, big-endian unless the name says
// otherwise. It never leaves its data: beyond the end everything reads as 0. So a parser runs
// through, and asks at the end whether it has seen real data only.
//
//     ByteReader in(data);
//     u32 profile = in.byte();
//     u32 width = in.golomb();
//     return in.isWhole() ? 0 : -1;
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "dsp/types.h"

namespace dsp {

class ByteReader {
public:
    ByteReader() = default;
    explicit ByteReader(std::span<const u8> data) : data_(data) {}

    u32 byte() { return bits(8); }
    u32 half() { return bits(16); }
    u32 word() { return bits(32); }
    u32 wordLittleEndian() { return __builtin_bswap32(word()); }

    /** A field of up to 32 bits, most significant first. */
    u32 bits(u32 count)
    {
        const u32 value = static_cast<u32>(u64{next32()} >> (32 - count));
        position_ += count;
        return value;
    }

    /** Exp-Golomb codes, ue(v) and se(v) of the video standards; ~0 for 32 zero bits. */
    u32 golomb()
    {
        const u32 zeros = std::countl_zero(next32());
        position_ += zeros;
        return zeros == 32 ? ~0U : bits(zeros + 1) - 1;
    }
    i32 signedGolomb()
    {
        const u32 code = golomb();
        const i32 size = static_cast<i32>(code / 2 + code % 2);
        return code % 2 ? size : -size;
    }

    /** Leaves the rest of a byte that has been begun. */
    void align() { position_ = (position_ + 7) & ~u64{7}; }
    void skip(u32 bytes) { position_ += u64{8} * bytes; }

    /** What has not been read, from the next whole byte on. */
    std::span<const u8> rest() const
    {
        return data_.subspan(std::min<u64>((position_ + 7) / 8, data_.size()));
    }
    /** The next bytes; fewer where the data ends. */
    std::span<const u8> take(u32 count)
    {
        const std::span<const u8> left = rest();
        align();
        skip(count);
        return left.first(std::min<size_t>(count, left.size()));
    }

    /** Whether the data had all that was read. */
    bool isWhole() const { return position_ <= u64{8} * data_.size(); }

private:
    /** The next 32 bits, which stay. */
    u32 next32() const
    {
        const u64 at = position_ / 8;
        u64 window = 0;
        if (at + sizeof(window) <= data_.size())
            memcpy(&window, data_.data() + at, sizeof(window));
        else if (at < data_.size())
            memcpy(&window, data_.data() + at, data_.size() - at);
        return static_cast<u32>(__builtin_bswap64(window) << position_ % 8 >> 32);
    }

    std::span<const u8> data_;
    u64 position_ = 0; // in bits
};

} // namespace dsp
