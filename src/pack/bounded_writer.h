// Writes fields as ByteWriter does, into a buffer that may be too short. What finds no room is
// counted, but not written: so a writer without a buffer measures, and one that has run out of room
// tells how much it takes.
//
//     BoundedWriter out(buf, size);
//     out.word(number);
//     return out.isWhole() ? 0 : -1;
#pragma once

#include <span>

#include "pack/byte_writer.h"

namespace dsp {

class BoundedWriter {
public:
    BoundedWriter() = default;
    BoundedWriter(u8 *buf, u32 size) : buf_(buf), size_(size) {}

    void byte(u32 value)
    {
        write(1, [=](ByteWriter out) { out.byte(value); });
    }
    void half(u32 value)
    {
        write(2, [=](ByteWriter out) { out.half(value); });
    }
    void word(u32 value)
    {
        write(4, [=](ByteWriter out) { out.word(value); });
    }
    void quad(u64 value)
    {
        word(static_cast<u32>(value >> 32));
        word(static_cast<u32>(value));
    }
    void fill(u8 value, u32 count)
    {
        write(count, [=](ByteWriter out) { out.fill(value, count); });
    }
    void zeros(u32 count) { fill(0, count); }
    void copy(std::span<const u8> bytes)
    {
        const u32 length = static_cast<u32>(bytes.size());
        write(length, [=](ByteWriter out) { out.copy(bytes.data(), length); });
    }

    /** Bit fields of up to 25 bits, most significant first. */
    void bits(u32 count, u32 value)
    {
        collector_.add(count, value, [this](u32 whole) { byte(whole); });
    }
    /** Completes the last byte with zeros. */
    void align() { bits(collector_.missing(), 0); }

    /** Fills in a word that was left open. */
    void putWord(u32 at, u32 value)
    {
        if (at + u64{4} <= size_)
            ByteWriter(buf_ + at).word(value);
    }

    /** Adds bits to a byte that was written before. */
    void setBits(u32 at, u32 value)
    {
        if (at < size_)
            buf_[at] |= value;
    }

    u32 length() const { return static_cast<u32>(length_); }
    bool isWhole() const { return length_ <= size_; }

private:
    template <typename Write>
    void write(u32 length, Write write)
    {
        if (length > 0 && length_ + length <= size_)
            write(ByteWriter(buf_ + length_));
        length_ += length;
    }

    u8 *buf_ = nullptr;
    u32 size_ = 0;
    u64 length_ = 0;
    BitCollector collector_;
};

} // namespace dsp
