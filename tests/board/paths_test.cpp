// Ids and paths of the simulated units.
#include "board/memory/paths.h"

#include <gtest/gtest.h>

#include "soc/start.h"

using board::PathKind;
using board::Unit;

// The order inside matters: one request comes before the units start, then the table runs against
// all seven, and at the end ids are looked up without a request.
TEST(BoardPaths, OpenTakesThePairsOfEveryUnit)
{
    // Must stay ahead of the init loop, because a started processing unit opens this same control
    // id.
    EXPECT_FALSE(board::requestedPath(Unit::Processing, 0, 0x2400FFFF)) << "not started yet";
    for (auto start : {hd_videocap_init, hd_videoproc_init, hd_videoenc_init, hd_videoout_init,
                       hd_videodec_init, hd_audioout_init, hd_audiocap_init})
        EXPECT_EQ(start(), 0);

    // An accepted output path is the out id plus 0x40000000: 0x2409000A becomes 0x6409000A. An
    // overlay adds its bare number to the in id instead: 0x22000200 + 129 + 0x40000000 =
    // 0x62000281.
    struct {
        Unit unit;
        u32 in;
        u32 out;
        u32 path; // 0: refused
        PathKind kind;
        // Counted from 0. Encoder and decoder take it from the port, so 0x22000800 is 7; the
        // others have it in the id's third byte from the right, so 0x24090100 is 9.
        u32 device;
        // A physical output is its low byte minus one (0x0A gives 9), while an overlay keeps its
        // number (229 stays 229).
        u32 output;
    } cases[] = {
        {Unit::Capture, 0, 0x2001FFFF, 0x2001FFFF, PathKind::Control, 1, 0},
        {Unit::Capture, 0x20020100, 0x20020004, 0x60020004, PathKind::Output, 2, 3},
        {Unit::Capture, 0x20030100, 0x20030001, 0, {}, 0, 0},
        {Unit::Processing, 0x24090100, 0x2409000A, 0x6409000A, PathKind::Output, 9, 9},
        {Unit::Processing, 0x24090100, 0x2408000A, 0, {}, 0, 0},
        {Unit::Processing, 0x24090100, 0x6409000A, 0, {}, 0, 0},
        {Unit::Display, 0x21010100, 229, 0x610101E5, PathKind::Overlay, 1, 229},
        {Unit::Display, 0x21010100, 230, 0, {}, 0, 0},
        {Unit::Encoder, 0x22000800, 0x22000008, 0x62000008, PathKind::Output, 7, 0},
        {Unit::Encoder, 0x22000200, 129, 0x62000281, PathKind::Overlay, 1, 129},
        {Unit::Encoder, 0, 0x2200FFFF, 0, {}, 0, 0},
        {Unit::Decoder, 0x23000500, 0x23000005, 0x63000005, PathKind::Output, 4, 0},
        {Unit::Decoder, 0x23000600, 0x23000006, 0, {}, 0, 0},
        {Unit::AudioCapture, 0x10000100, 0x10000002, 0x50000002, PathKind::Output, 0, 1},
        {Unit::AudioOutput, 0x11010100, 0x11010001, 0x51010001, PathKind::Output, 1, 0},
        {Unit::AudioOutput, 0x24010100, 0x24010001, 0, {}, 0, 0},
    };
    for (const auto &c : cases) {
        auto place = board::requestedPath(c.unit, c.in, c.out);
        // ASSERT ends the test on a mismatch, so an accepted row never reaches the reads below
        // with an empty place.
        ASSERT_EQ(place.has_value(), c.path != 0) << std::hex << c.in << " " << c.out;
        if (!place)
            continue;
        EXPECT_EQ(place->path, c.path);
        EXPECT_EQ(place->kind, c.kind);
        EXPECT_EQ(place->device, c.device);
        EXPECT_EQ(place->output, c.output);
        EXPECT_EQ(board::findPath(c.unit, place->path)->path, c.path);
    }
    // Without a unit the lookup also knows in ids, and it turns a bare out id into its path.
    EXPECT_EQ(board::findPath(0x24030100)->kind, PathKind::Input);
    EXPECT_EQ(board::findPath(0x24030002)->path, 0x64030002U);
    // A named unit narrows the lookup: this id belongs to the processing unit.
    EXPECT_FALSE(board::findPath(Unit::Encoder, 0x24030002));
    EXPECT_FALSE(board::findPath(0));
    EXPECT_FALSE(board::findPath(0xFFFFFFFF));
}
