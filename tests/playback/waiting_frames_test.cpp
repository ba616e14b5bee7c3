// In which order frames of a film are played, wherever they lie in it.
#include "playback/waiting_frames.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace {

/** "P40" is a picture that is due after 40 ms, "S40" sound. Its time is also its place. */
DEM_BUF makeFrame(const std::string &name, u32 length = 1)
{
    // Shared by all frames and static, so their addresses stay valid. It limits `length` to 1 MiB.
    static u8 data[1 << 20];
    DEM_BUF frame = {};
    frame.bufType = name[0] == 'P' ? DEM_BUF_VIDEO : DEM_BUF_AUDIO;
    // A negative time wraps around: "S-64" is stored as 4294967232, and takeFirst() gets -64 back
    // by its cast to i32.
    frame.timeMs = static_cast<u32>(std::stoi(name.substr(1)));
    frame.addr = data;
    frame.dataLen = length;
    return frame;
}

void takeFirst(dsp::WaitingFrames &waiting, std::string &played)
{
    // Just the type and the time are read from this copy, so it does not matter here how long the
    // frame's bytes live.
    const DEM_BUF frame = waiting.takeFirst().frame;
    played += (played.empty() ? "" : " ") +
              std::string(frame.bufType == DEM_BUF_VIDEO ? "P" : "S") +
              std::to_string(static_cast<i32>(frame.timeMs));
}

/** Frames are read until the first one is due, and at the end all are. "|" begins another film. */
std::string play(const std::string &film)
{
    dsp::WaitingFrames waiting;
    std::string played;
    std::istringstream names(film);
    u32 number = 1;
    for (std::string name; names >> name;) {
        // The mark adds no frame; it raises the number that the frames after it carry. Films
        // without a mark between them share a number, and their times alone tell them apart.
        if (name == "|") {
            number++;
            continue;
        }
        DEM_BUF frame = makeFrame(name);
        frame.film = number;
        waiting.add(frame, 0);
        // Asked after each frame, since one arrival can make several waiting ones due.
        while (waiting.isFirstDue())
            takeFirst(waiting, played);
    }
    // With nothing more to read, the rest comes out without asking whether it is due.
    while (!waiting.isEmpty())
        takeFirst(waiting, played);
    return played;
}

TEST(WaitingFrames, AreSortedByTime)
{
    // Pictures keep the order of reading among themselves, and so do sounds; what changes is how
    // the two are interleaved. Sound may go out a little early: S128 comes before P40 in the third
    // case, while in the first P400 goes before S650. In the fifth the pictures stay in decoding
    // order, P1600 before P800.
    const struct {
        const char *what;
        const char *film;
        const char *played;
    } cases[] = {
        {"sound behind its pictures", "P0 P400 P800 P1200 S0 S650 S1300 P1600",
         "P0 S0 P400 S650 P800 P1200 S1300 P1600"},
        {"pictures behind their sound", "S-64 S0 S650 S1300 P0 P400 P800",
         "S-64 P0 S0 P400 S650 P800 S1300"},
        {"sound a little ahead, but not of the first picture", "P0 P40 P80 P120 P160 S0 S64 S128",
         "P0 S0 S64 S128 P40 P80 P120 P160"},
        {"slides behind all of their sound", "S0 S1000 S2000 S3000 S4000 P0 P3500",
         "P0 S0 S1000 S2000 S3000 P3500 S4000"},
        {"pictures in the order of decoding", "P0 P1600 P800 P1200 S0 S650 S1300 S1950",
         "P0 S0 S650 P1600 P800 P1200 S1300 S1950"},
        {"another film behind it", "P5000 P5400 P5800 S5000 P0 P400 P800 S-64 S0 S650",
         "P5000 S5000 P5400 P5800 S-64 P0 S0 P400 S650 P800"},
        {"one with sound behind a silent one", "P5000 P5400 P0 P400 P800 S0 S650",
         "P5000 P5400 P0 S0 P400 S650 P800"},
        {"a silent one, and one that begins with sound", "P0 P400 P800 | S-64 S0 P0 P400",
         "P0 P400 P800 S-64 P0 S0 P400"},
        {"one without pictures, and another", "S0 S650 S1300 | P0 P400 S0 S650",
         "S0 S650 S1300 P0 S0 P400 S650"},
        {"clocks that have nothing to do with each other", "P900000 P900400 S0 S650 P900800",
         "P900000 P900400 S0 S650 P900800"},
    };
    for (const auto &[what, film, played] : cases)
        EXPECT_EQ(play(film), played) << what;
}

TEST(WaitingFrames, AreNotTooMany)
{
    dsp::WaitingFrames waiting;
    // 300 pictures, 40 ms apart, and no sound. None may be due while they span less than 12
    // seconds; the one at 12000 ends the waiting, or a silent film would not begin before its end.
    for (u32 time = 0; time < 12'000; time += 40) {
        EXPECT_FALSE(waiting.isFirstDue()) << "sound may still come";
        waiting.add(makeFrame("P" + std::to_string(time)), time);
    }
    waiting.add(makeFrame("P12000"), 12'000);
    EXPECT_TRUE(waiting.isFirstDue());

    waiting = {};
    // Two of these take 1,400,000 bytes. Of 2 MiB, 2,097,152 bytes, 697,152 are left: enough for
    // 680,000 and something for bookkeeping, but not for a third. Taking one out makes room again.
    constexpr u32 size = 700'000;
    EXPECT_TRUE(waiting.hasRoom(size));
    waiting.add(makeFrame("P0", size), 0);
    waiting.add(makeFrame("P40", size), 0);
    EXPECT_TRUE(waiting.hasRoom(size - 20'000));
    EXPECT_FALSE(waiting.hasRoom(size));
    waiting.takeFirst();
    EXPECT_TRUE(waiting.hasRoom(size));

    waiting = {};
    u32 tiny = 0;
    // If just the single byte of each frame counted, about two million would fit. The bound below
    // shows that the record kept for each frame has to count as well.
    for (; waiting.hasRoom(1); tiny++)
        waiting.add(makeFrame("S0"), 0);
    EXPECT_LE(tiny, (2 << 20) / sizeof(dsp::WaitingFrame));
}

TEST(WaitingFrames, TellWhereTheOldestWasRead)
{
    dsp::WaitingFrames waiting;
    waiting.add(makeFrame("P40"), 900);
    // The next place is 100, so the smallest number is not the oldest frame. readIdx() has to go
    // by the order of reading.
    waiting.add(makeFrame("P80"), 950); // the ring ends here
    waiting.add(makeFrame("S0"), 100);
    EXPECT_EQ(waiting.readIdx(), 900U);
    waiting.takeFirst();
    EXPECT_EQ(waiting.readIdx(), 900U) << "only the sound has been played";
    // Takes P40. The answer goes to 950 and not to 100, as the sound read at 100 has been played
    // already.
    waiting.takeFirst();
    EXPECT_EQ(waiting.readIdx(), 950U);
}

TEST(WaitingFrames, KeepTheirBytes)
{
    u8 bytes[] = {1, 2, 3, 4, 5, 6};
    DEM_BUF frame = makeFrame("P0");
    frame.addr = frame.spsAddr = bytes;
    frame.dataLen = sizeof(bytes);
    // Points into the middle of the frame. In a copy it has to keep its distance from `addr`, so
    // bodyAddr[1] is the sixth byte.
    frame.bodyAddr = bytes + 4;
    dsp::WaitingFrames waiting;
    waiting.add(frame, 0);
    // Wipes the source after add(), so the values below can come only from a copy. A null pointer
    // has to stay null and not become an address in that copy.
    std::ranges::fill(bytes, u8{0});
    // The whole entry is kept, not just its `frame`, while the pointers are followed.
    const dsp::WaitingFrame first = waiting.takeFirst();
    EXPECT_EQ(first.frame.spsAddr[1], 2);
    EXPECT_EQ(first.frame.bodyAddr[1], 6);
    EXPECT_EQ(first.frame.ppsAddr, nullptr);
}

} // namespace
