// Writes the fields of stream headers one after the other, big-endian unless the name says
// otherwise. The caller has made sure of the room.
#pragma once

#include <cstring>

#include "dsp/types.h"

namespace dsp {

/** Collects bit fields, most significant first, until they make whole bytes. */
class BitCollector {
public:
    /** A field of up to 25 bits; `put` gets each byte that is whole. */
    template <typename Put>
    void add(u32 count, u32 value, Put put)
    {
        pending_ = pending_ << count | (value & ((1U << count) - 1));
        pendingBits_ += count;
        while (pendingBits_ >= 8) {
            pendingBits_ -= 8;
            put(pending_ >> pendingBits_);
        }
    }

    /** How many bits the last byte lacks. */
    u32 missing() const { return (8 - pendingBits_) % 8; }

private:
    u32 pending_ = 0;
    u32 pendingBits_ = 0;
};

class ByteWriter {
public:
    explicit ByteWriter(u8 *start) : start_(start), next_(start) {}

    void byte(u32 value) { *next_++ = static_cast<u8>(value); }
    void half(u32 value) { put(__builtin_bswap16(static_cast<u16>(value))); }
    void word(u32 value) { put(__builtin_bswap32(value)); }
    void wordLittleEndian(u32 value) { put(value); }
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
    /** Goes on behind what another function has written at position(). */
    void skip(u32 count) { next_ += count; }

    /** Bit fields of up to 25 bits, most significant first; together they make whole bytes. */
    void bits(u32 count, u32 value)
    {
        collector_.add(count, value, [this](u32 whole) { byte(whole); });
    }

    u8 *position() const { return next_; }
    u32 length() const { return static_cast<u32>(next_ - start_); }

private:
    template <typename Value>
    void put(Value value)
    {
        memcpy(next_, &value, sizeof(value));
        next_ += sizeof(value);
    }

    u8 *start_;
    u8 *next_;
    BitCollector collector_;
};

/** Fills in a 16-bit field that was left open. */
inline void putHalf(u8 *field, u32 value)
{
    ByteWriter(field).half(value);
}

/** Fills in a 16-bit length field, which counts what has been written behind it. */
inline void closeLength(u8 *field, const ByteWriter &writer)
{
    putHalf(field, static_cast<u32>(writer.position() - field) - 2);
}

} // namespace dsp
