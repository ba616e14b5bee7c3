// The font is drawn here, as digits of seven segments.
#include "text.h"

#include <cstdio>
#include <iterator>

#include "dsp/osd.h"

namespace {

constexpr u32 glyphHeight = 16; // a byte for each row, the leftmost pixel in its top bit

struct Bar {
    u8 pixels; // of each of its rows
    u8 top;
    u8 height;
};

enum Segment : u8 {
    Top = 1,
    Middle = 2,
    Bottom = 4,
    LeftUp = 8,
    RightUp = 16,
    LeftDown = 32,
    RightDown = 64
};

constexpr Bar segments[] = {{0x7E, 1, 2}, {0x7E, 7, 2}, {0x7E, 13, 2}, {0x60, 1, 8},
                            {0x06, 1, 8}, {0x60, 7, 8}, {0x06, 7, 8}};

constexpr u8 digits[] = {
    Top | Bottom | LeftUp | RightUp | LeftDown | RightDown,
    RightUp | RightDown,
    Top | Middle | Bottom | RightUp | LeftDown,
    Top | Middle | Bottom | RightUp | RightDown,
    Middle | LeftUp | RightUp | RightDown,
    Top | Middle | Bottom | LeftUp | RightDown,
    Top | Middle | Bottom | LeftUp | LeftDown | RightDown,
    Top | RightUp | RightDown,
    Top | Middle | Bottom | LeftUp | RightUp | LeftDown | RightDown,
    Top | Middle | Bottom | LeftUp | RightUp | RightDown,
};

void draw(u8 *glyph, const Bar &bar)
{
    for (u32 row = bar.top; row < bar.top + bar.height; row++)
        glyph[row] |= bar.pixels;
}

constexpr u32 dateAndTime[] = {
    OSD_TAG_YEAR, '-', OSD_TAG_MONTH,  '-', OSD_TAG_DAY,    ' ',
    OSD_TAG_HOUR, ':', OSD_TAG_MINUTE, ':', OSD_TAG_SECOND,
};

struct TextTarget {
    const char *name;
    u32 set;
    u32 start;
};

constexpr TextTarget streams = {"streams", HOST_CMD_SET_ENC_OSD, HOST_CMD_START_ENC_OSD};
constexpr TextTarget snapshots = {"snapshots", HOST_CMD_SET_JPEG_OSD, HOST_CMD_START_JPEG_OSD};

} // namespace

void bringFont(DSP_INIT_PARA &para)
{
    auto glyphOf = [&](char character) { return para.fontAscLib + character * glyphHeight; };
    for (u32 digit = 0; digit < 10; digit++)
        for (u32 i = 0; i < std::size(segments); i++)
            if (digits[digit] & 1 << i)
                draw(glyphOf('0' + digit), segments[i]);
    draw(glyphOf('-'), {0x7E, 7, 2});
    draw(glyphOf(':'), {0x18, 4, 3});
    draw(glyphOf(':'), {0x18, 10, 3});
}

void showTime()
{
    OSD_CHN_PARAM text = {};
    OSD_LINE_PARAM &line = text.lines[0];
    line.x = 32; // on a grid of 704 x 576
    line.y = 64;
    line.size[0] = line.size[1] = 2; // large
    for (u32 character : dateAndTime)
        line.chars[line.charCount++] = character;
    for (const TextTarget &target : {streams, snapshots})
        for (u32 chan : {0, 1}) // main and sub stream, visible and infrared camera
            if (SendCmdToDsp(target.set, chan, 0, &text) != 0 ||
                SendCmdToDsp(target.start, chan, 0, nullptr) != 0) {
                fprintf(stderr, "no date and time in the %s\n", target.name);
                break;
            }
}
