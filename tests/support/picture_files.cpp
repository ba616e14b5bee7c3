// Small picture files with known colours.
#include "tests/support/picture_files.h"

#include <algorithm>
#include <array>
#include <bit>

namespace test {
namespace {

void put16(Bytes &out, u32 value)
{
    out.push_back(value >> 8);
    out.push_back(value);
}

void putSegment(Bytes &out, u8 marker, const Bytes &body)
{
    out.insert(out.end(), {0xFF, marker});
    put16(out, body.size() + 2);
    out.insert(out.end(), body.begin(), body.end());
}

/** Entropy-coded data: bits from the top, a 0 after each byte of ones. */
class BitWriter {
public:
    explicit BitWriter(Bytes &out) : out_(out) {}

    void put(u32 value, u32 bits)
    {
        while (bits--) {
            byte_ = byte_ << 1 | (value >> bits & 1);
            if (++count_ == 8)
                flush();
        }
    }

    void finish()
    {
        while (count_)
            put(1, 1);
    }

private:
    void flush()
    {
        out_.push_back(byte_);
        if (byte_ == 0xFF)
            out_.push_back(0);
        byte_ = 0;
        count_ = 0;
    }

    Bytes &out_;
    u8 byte_ = 0;
    u32 count_ = 0;
};

constexpr u32 dcCodeBits = 4; // the code of a size (0 to 11) is the size itself in four bits
constexpr u32 acCodeBits = 1; // the only code, 0, ends the block

/** A change of the mean value: its size, then its bits, as the standard has them. */
void putDifference(BitWriter &bits, i32 difference)
{
    u32 size = std::bit_width(u32(std::abs(difference)));
    bits.put(size, dcCodeBits);
    bits.put(difference < 0 ? difference - 1 : difference, size);
}

} // namespace

Bytes makeJpeg(const JpegLayout &layout, const Tiles &tiles)
{
    u32 components = layout.sampling.size();
    Bytes out = {0xFF, 0xD8};
    if (components == 4) // says that the four are not luma, chroma and black
        putSegment(out, 0xEE, {'A', 'd', 'o', 'b', 'e', 0, 100, 0, 0, 0, 0, 0});

    // Steps of 8 make the mean coefficient of a flat block equal to its sample less 128.
    Bytes steps(65, 8);
    steps[0] = 0;
    putSegment(out, 0xDB, steps);

    Bytes frame = {8};
    put16(frame, layout.height);
    put16(frame, layout.width);
    frame.push_back(components);
    Bytes scan = {u8(components)};
    u32 widest = 1, highest = 1;
    for (u32 i = 0; i < components; i++) {
        frame.insert(frame.end(), {u8(i + 1), layout.sampling[i], 0});
        scan.insert(scan.end(), {u8(i + 1), 0});
        widest = std::max<u32>(widest, layout.sampling[i] >> 4);
        highest = std::max<u32>(highest, layout.sampling[i] & 15);
    }
    putSegment(out, layout.isProgressive ? 0xC2 : 0xC0, frame);

    Bytes dcCodes(17, 0);
    dcCodes[dcCodeBits] = 12;
    for (u8 size = 0; size < 12; size++)
        dcCodes.push_back(size);
    putSegment(out, 0xC4, dcCodes);
    Bytes acCodes(18, 0);
    acCodes[0] = 0x10;
    acCodes[acCodeBits] = 1;
    putSegment(out, 0xC4, acCodes);

    // A progressive picture is complete after its first scan, that of the mean values.
    scan.insert(scan.end(), {0, u8(layout.isProgressive ? 0 : 63), 0});
    putSegment(out, 0xDA, scan);

    if (components == 1)
        widest = highest = 1; // a single component is stored block by block
    u32 columns = (layout.width + 8 * widest - 1) / (8 * widest);
    u32 rows = (layout.height + 8 * highest - 1) / (8 * highest);
    BitWriter bits(out);
    std::array<i32, 4> previous = {};
    for (u32 row = 0; row < rows; row++) {
        for (u32 column = 0; column < columns; column++) {
            std::vector<u8> samples = tiles(column, row);
            for (u32 i = 0; i < components; i++) {
                u32 blocks =
                    components == 1 ? 1 : (layout.sampling[i] >> 4) * (layout.sampling[i] & 15);
                for (u32 block = 0; block < blocks; block++) {
                    i32 value = samples[i] - 128;
                    putDifference(bits, value - previous[i]);
                    previous[i] = value;
                    if (!layout.isProgressive)
                        bits.put(0, acCodeBits);
                }
            }
        }
    }
    bits.finish();
    out.insert(out.end(), {0xFF, 0xD9});
    return out;
}

} // namespace test
