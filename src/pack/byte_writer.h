// Writes the fields of stream headers one after the other, big-endian unless the name says
// otherwise. The caller has made sure of the room.
#pragma once

#include <cstring>

#include "dsp/types.h"

namespace dsp {

class ByteWriter {
public:
    explicit ByteWriter(u8 *start) : start_(start), next_(start) {}

    void byte(u32 value) { *next_++ = static_cast<u8>(value); }
    void half(u32 value)
    {
        byte(value >> 8);
        byte(value);
    }
    void word(u32 value)
    {
        half(value >> 16);
        half(value);
    }
    void wordLittleEndian(u32 value)
    {
        memcpy(next_, &value, sizeof(value));
        next_ += sizeof(value);
    }
    void copy(const void *data, u32 length)
    {
        memcpy(next_, data, length);
        next_ += length;
    }
    void fill(u8 value, u32 count)
    {
        memset(next_, value, count);
        next_ += count;
    }

    /** Bit fields, the most significant first; together they must make whole bytes. */
    void bits(u32 count, u32 value)
    {
        pending_ = pending_ << count | (value & ((u64{1} << count) - 1));
        pendingBits_ += count;
        while (pendingBits_ >= 8) {
            pendingBits_ -= 8;
            byte(static_cast<u32>(pending_ >> pendingBits_));
        }
    }

    u8 *position() const { return next_; }
    u32 length() const { return static_cast<u32>(next_ - start_); }

private:
    u8 *start_;
    u8 *next_;
    u64 pending_ = 0;
    u32 pendingBits_ = 0;
};

/** Fills in a 16-bit length field that was left open. */
inline void putHalf(u8 *field, u32 value)
{
    field[0] = static_cast<u8>(value >> 8);
    field[1] = static_cast<u8>(value);
}

} // namespace dsp
