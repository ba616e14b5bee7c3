// Writes MP4 boxes and samples, and measures them when there is no buffer.
//
//     BoxWriter out(buf, size);
//     {
//         Box header(out, "mfhd", 0); // until the end of the scope
//         out.word(number);
//     }
//     return out.isWhole() ? MP4MUX_OK : MP4MUX_ERR_SPACE;
#pragma once

#include "pack/bounded_writer.h"

namespace dsp {

class BoxWriter : public BoundedWriter {
public:
    using BoundedWriter::BoundedWriter;

    /** The name of a box, a brand or a handler. */
    void code(const char (&name)[5]) { copy({reinterpret_cast<const u8 *>(name), 4}); }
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
