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

void put32(Bytes &out, u32 value)
{
    put16(out, value >> 16);
    put16(out, value);
}

void putLittle(Bytes &out, u32 value, u32 size)
{
    for (u32 i = 0; i < size; i++)
        out.push_back(value >> 8 * i);
}

// --- PNG ----------------------------------------------------------------------------------------

u32 crc32(const u8 *data, size_t size)
{
    u32 crc = ~0U;
    for (size_t i = 0; i < size; i++) {
        crc ^= data[i];
        for (int bit = 0; bit < 8; bit++)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

void putChunk(Bytes &out, const char *type, const Bytes &body)
{
    put32(out, body.size());
    size_t start = out.size();
    out.insert(out.end(), type, type + 4);
    out.insert(out.end(), body.begin(), body.end());
    put32(out, crc32(out.data() + start, out.size() - start));
}

/** The data in stored blocks, without compression. */
Bytes deflate(const Bytes &data)
{
    constexpr size_t largestBlock = 65535;
    Bytes out = {0x78, 0x01};
    u32 low = 1, high = 0;
    for (size_t at = 0; at < data.size(); at += largestBlock) {
        size_t size = std::min(largestBlock, data.size() - at);
        out.push_back(at + size == data.size());
        putLittle(out, size, 2);
        putLittle(out, ~size, 2);
        out.insert(out.end(), data.begin() + at, data.begin() + at + size);
    }
    for (u8 byte : data) {
        low = (low + byte) % 65521;
        high = (high + low) % 65521;
    }
    put32(out, high << 16 | low);
    return out;
}

// --- JPEG ---------------------------------------------------------------------------------------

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

Bytes makeLongJpeg()
{
    Bytes jpeg = makeJpeg({320, 240, {0x22, 0x11, 0x11}}, [](u32 x, u32 y) {
        return Bytes{u8(x * y), u8(x), u8(y)};
    });
    jpeg.insert(jpeg.end() - 2, 4000, 9);
    return jpeg;
}

Bytes makeBmp(u32 width, u32 height, u32 bitCount, const Pixels &pixels)
{
    constexpr u32 headerSize = 54;
    u32 rowSize = (width * bitCount / 8 + 3) & ~3;
    Bytes out = {'B', 'M'};
    putLittle(out, headerSize + rowSize * height, 4);
    putLittle(out, 0, 4);
    putLittle(out, headerSize, 4);
    putLittle(out, 40, 4);
    putLittle(out, width, 4);
    putLittle(out, height, 4);
    putLittle(out, 1, 2);
    putLittle(out, bitCount, 2);
    putLittle(out, 0, 4);
    putLittle(out, rowSize * height, 4);
    out.resize(headerSize);
    for (u32 row = height; row-- > 0;) {
        size_t start = out.size();
        for (u32 x = 0; x < width; x++) {
            Colour colour = pixels(x, row);
            const u8 bytes[] = {bitCount == 8 ? colour.red : colour.blue, colour.green, colour.red,
                                77}; // the fourth byte means nothing
            out.insert(out.end(), bytes, bytes + bitCount / 8);
        }
        out.resize(start + rowSize, 99);
    }
    return out;
}

Bytes makePng(u32 width, u32 height, const Pixels &pixels, u32 bitCount)
{
    Bytes out = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    Bytes header;
    put32(header, width);
    put32(header, height);
    const bool isGrey = bitCount != 24;
    header.insert(header.end(), {u8(isGrey ? bitCount : 8), u8(isGrey ? 0 : 2), 0, 0, 0});
    putChunk(out, "IHDR", header);
    Bytes data;
    for (u32 y = 0; y < height; y++) {
        data.push_back(0); // no filter
        const size_t start = data.size();
        data.resize(start + (width * bitCount + 7) / 8);
        for (u32 x = 0; x < width; x++) {
            Colour colour = pixels(x, y);
            const u32 bit = x * bitCount;
            u8 *pixel = &data[start + bit / 8];
            if (isGrey)
                pixel[0] |= colour.red >> (8 - bitCount) << (8 - bitCount - bit % 8);
            else
                std::ranges::copy(std::array{colour.red, colour.green, colour.blue}, pixel);
        }
    }
    putChunk(out, "IDAT", deflate(data));
    putChunk(out, "IEND", {});
    return out;
}

} // namespace test
