// Writes MP4 boxes and samples. What finds no room is counted, but not written: so a writer without
// a buffer measures, and one that has run out of room tells how much it takes.
//
//     BoxWriter out(buf, size);
//     {
//         Box header(out, "mfhd", 0); // until the end of the scope
//         out.word(number);
//     }
//     return out.isWhole() ? MP4MUX_OK : MP4MUX_ERR_SPACE;
#pragma once

#include <span>

#include "pack/byte_writer.h"

namespace dsp {

class BoxWriter {
public:
    BoxWriter() = default;
    BoxWriter(u8 *buf, u32 size) : buf_(buf), size_(size) {}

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
    void zeros(u32 count)
    {
        write(count, [=](ByteWriter out) { out.fill(0, count); });
    }
    void copy(std::span<const u8> bytes)
    {
        const u32 length = static_cast<u32>(bytes.size());
        write(length, [=](ByteWriter out) { out.copy(bytes.data(), length); });
    }
    /** The name of a box, a brand or a handler. */
    void code(const char (&name)[5])
    {
        write(4, [&](ByteWriter out) { out.copy(name, 4); });
    }

    /** Fills in a word that was left open. */
    void putWord(u32 at, u32 value)
    {
        if (at + u64{4} <= size_)
            ByteWriter(buf_ + at).word(value);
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
};

/** A box from here to the end of the scope. */
class Box {
public:
    Box(BoxWriter &out, const char (&type)[5]) : out_(out), start_(out.length())
    {
        out.word(0);
        out.code(type);
    }
    /** One that begins with version and flags. */
    Box(BoxWriter &out, const char (&type)[5], u32 flags, u32 version = 0) : Box(out, type)
    {
        out.word(version << 24 | flags);
    }
    ~Box() { out_.putWord(start_, out_.length() - start_); }
    Box(const Box &) = delete;
    Box &operator=(const Box &) = delete;

private:
    BoxWriter &out_;
    u32 start_;
};

} // namespace dsp
