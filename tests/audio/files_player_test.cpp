// Sound files that the host sends in pieces, as a ring and as a broadcast.
#include <array>

#include "audio/play/audio_ring.h"
#include "tests/audio/play_board.h"
#include "tests/support/sound.h"

namespace {

using Bytes = std::vector<u8>;

// A whole file in memory, together with what the host tells about it. For MP3 the rate and the
// channels stay 0, so the player has to find them in the stream itself.
struct SoundFile {
    u32 enType; // 0: samples
    u32 sampleRate;
    u32 channels;
    Bytes bytes;

    static SoundFile samples(u32 sampleRate, u32 channels, const Samples &samples)
    {
        // Samples go to the player as plain bytes in the order of this machine. They are copied,
        // so the file does not depend on the vector it was made from.
        auto *bytes = reinterpret_cast<const u8 *>(samples.data());
        return {0, sampleRate, channels, {bytes, bytes + samples.size() * sizeof(i16)}};
    }

    static SoundFile mp3(u32 frames, u32 sampleRate = 44100, u32 bitRate = 128000)
    {
        return {AUDIO_ENC_TYPE_MP3, 0, 0, test::mp3Tone(500, sampleRate, frames, bitRate)};
    }
};

/** One of the two ways in which the host plays files. */
struct Way {
    const char *name;
    AUDIO_PLAY_SOURCE source;
    // The return value tells whether the piece was accepted as valid; `result` tells what became
    // of it. A full list is reported in `result` together with an answer of 0.
    i32 (*sendPiece)(u32 fileID, u32 rank, const SoundFile &file, std::span<const u8> piece,
                     bool isFinal, u32 &result);
    i32 (*stop)();
};

i32 sendRing(u32 fileID, u32 rank, const SoundFile &file, std::span<const u8> piece, bool isFinal,
             u32 &result)
{
    AUDIO_PLAY_PRM prm = {};
    prm.fileID = fileID;
    prm.audioPlayType = 1;
    prm.priority = rank;
    prm.enType = file.enType;
    prm.sampleRate = file.sampleRate;
    prm.channelNum = file.channels;
    prm.audioBuf = piece.data();
    prm.audioDataLen = piece.size();
    prm.isFinalData = isFinal;
    i32 answer = Audio_drvSetQueRingPlayParam(0, &prm);
    // The call writes its result into the record, so it can only be read afterwards.
    result = prm.result;
    return answer;
}

i32 sendBroadcast(u32 fileID, u32 rank, const SoundFile &file, std::span<const u8> piece,
                  bool isFinal, u32 &result)
{
    AUDIO_BROADCAST_PRM prm = {};
    prm.broadcastType = AUDIO_BROADCAST_FILE;
    prm.fileID = fileID;
    prm.priority = rank;
    prm.enAudFileType = file.enType;
    prm.sampleRate = file.sampleRate;
    prm.chanNum = file.channels;
    prm.audioBuf = piece.data();
    prm.audioDataLen = piece.size();
    prm.isFinalData = isFinal;
    i32 answer = Audio_drvStartBroadcast(0, &prm);
    result = prm.result;
    return answer;
}

i32 stopBroadcast()
{
    AUDIO_BROADCAST_PRM prm = {};
    // The kind is needed to stop files rather than the live stream. No file is named.
    prm.broadcastType = AUDIO_BROADCAST_FILE;
    return Audio_drvStopBroadcast(0, &prm);
}

// GoogleTest finds this by its name and uses it for the parameter in its messages. Without it the
// bytes of the structure would be printed, pointers included.
void PrintTo(const Way &way, std::ostream *out)
{
    *out << way.name;
}

const Way ways[] = {
    {"Ring", AUDIO_PLAY_SOURCE_RING, sendRing, [] { return Audio_drvStopPlayAudio(0); }},
    {"Broadcast", AUDIO_PLAY_SOURCE_BROADCAST, sendBroadcast, stopBroadcast},
};

class Files : public testing::TestWithParam<Way> {
protected:
    /** Sends a file as a host does: again and again while the list is full. */
    void send(u32 fileID, const SoundFile &file, std::initializer_list<size_t> cuts)
    {
        std::span<const u8> rest = file.bytes;
        auto cut = cuts.begin();
        while (!rest.empty()) {
            // The cuts are used in turn and start over when they run out. With {4099, 7001, 333,
            // 1}, a file of 20000 bytes goes out as those four, then 4099 and a last piece of
            // 4467.
            auto piece = rest.first(std::min(*cut, rest.size()));
            if (++cut == cuts.end())
                cut = cuts.begin();
            // Shortened before the piece is sent, so that an empty rest marks this piece as the
            // final one.
            rest = rest.subspan(piece.size());
            u32 result = 0;
            // The same piece is offered until the list has room. The next one must not overtake
            // it, since the player puts the bytes together in the order of their arrival.
            ASSERT_TRUE(waitUntil([&] {
                EXPECT_EQ(GetParam().sendPiece(fileID, 1, file, piece, rest.empty(), result), 0);
                return result != AUDIO_PIECE_LIST_FULL;
            }));
        }
    }

    /** What is played of a file, when it has ended. */
    Samples play(u32 fileID, const SoundFile &file, std::initializer_list<size_t> cuts)
    {
        // Cleared before the first piece goes out, as the sound may begin before the last one is
        // sent.
        board::clearPlayedSound(0);
        send(fileID, file, cuts);
        auto end = TestHost::waitFor(STREAM_ELEMENT_AUDIO_PLAY_END).as<AUDIO_PLAY_END_INFO>();
        EXPECT_EQ(end.fileID, fileID);
        EXPECT_EQ(end.playEnd, 1U);
        EXPECT_EQ(end.playSource, GetParam().source);
        return board::playedSound(0).samples;
    }
};

} // namespace

TEST_P(Files, SoundAlikeHoweverTheyAreCut)
{
    PlayBoard host;
    FastPlay fast;
    host.play(0);
    u32 fileID = 0;
    for (const SoundFile &file :
         {SoundFile::samples(44100, 2, test::tone(500, 44100, 30000, 8000, 2)),
          SoundFile::samples(16000, 1, test::tone(500, 16000, 10000)), SoundFile::mp3(40)}) {
        SCOPED_TRACE(testing::Message() << file.enType << " at " << file.sampleRate);
        const Samples whole = play(++fileID, file, {file.bytes.size()});
        // Odd lengths cut samples and MP3 frames in two, and the last cut is a single byte. The
        // sound must not differ in one sample from that of the uncut file.
        EXPECT_EQ(play(++fileID, file, {4099, 7001, 333, 1}), whole);
        EXPECT_GT(test::strength(std::span(whole).subspan(1600, 6400), 500, 16000), 5500);
    }
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
}

TEST_P(Files, PlayMp3OfAnyRateWhole)
{
    PlayBoard host;
    FastPlay fast;
    host.play(0);
    u32 fileID = 0;
    for (u32 rate : {11025, 12000, 24000}) {
        const Samples sound = play(++fileID, SoundFile::mp3(40, rate), {4099});
        // MP3 at these lower rates has 576 samples in a frame. For 11025 Hz that gives 40 * 576 *
        // 16000 / 11025, or 33436 samples, and up to 8 frames of 640 may be lacking or added.
        EXPECT_NEAR(sound.size(), 40 * 576 * 16000 / rate, 8 * 640) << rate;
        EXPECT_GT(test::strength(std::span(sound).subspan(1600, 6400), 500, 16000), 5500) << rate;
    }
    const Samples sound = play(++fileID, SoundFile::mp3(250, 24000, 8000), {10000}); // 6 s
    EXPECT_NEAR(sound.size(), 6 * 16000, 8 * 640);
}

TEST_P(Files, EndWithATagToo)
{
    PlayBoard host;
    FastPlay fast;
    host.play(0);
    SoundFile file = SoundFile::mp3(20);
    file.bytes.resize(file.bytes.size() + 10000); // the last steps give no samples
    // At 44100 Hz a frame has 1152 samples, so 20 frames become about 8359 at the output. The
    // 10000 bytes behind them must add no more than the tolerance.
    EXPECT_NEAR(play(1, file, {file.bytes.size()}).size(), 20 * 1152 * 16000 / 44100, 6 * 640);
    // Not a single MP3 frame is in here. The file still has to report its end, or play() would
    // wait in vain.
    SoundFile noSound = {AUDIO_ENC_TYPE_MP3, 0, 0, Bytes(5000)};
    play(2, noSound, {noSound.bytes.size()});
}

TEST_P(Files, AreCutOffWithoutARest)
{
    PlayBoard host;
    host.play(0);
    // At 16000 Hz this lasts 12.5 s and the next file 4 s. Both are long enough to be interrupted
    // while they sound.
    const SoundFile longFile = SoundFile::samples(16000, 1, Samples(200000, 400));
    const SoundFile nextFile = SoundFile::samples(16000, 1, Samples(64000, 800));
    u32 result = 0;
    auto sendWhole = [&](u32 fileID, u32 rank, const SoundFile &file) {
        return GetParam().sendPiece(fileID, rank, file, file.bytes, true, result);
    };
    auto waitForSound = [](i16 value) {
        EXPECT_TRUE(waitUntil([&] {
            const Samples sound = board::playedSound(0).samples;
            // The output has the samples at 75 percent, so 400 is found as 300 and 800 as 600.
            return !sound.empty() && sound.back() == value * 75 / 100;
        })) << value;
    };
    auto isClean = [] { // the old sound is over when the new one has begun
        const Samples sound = board::playedSound(0).samples;
        auto next = std::ranges::find(sound, 600);
        // Without any 600 the search would begin at the end and find nothing wrong. It is
        // therefore called only after waitForSound(800).
        return std::find(next, sound.end(), 300) == sound.end();
    };

    // Stopped and started anew while the thread waits for room.
    ASSERT_EQ(sendWhole(1, 5, longFile), 0);
    waitForSound(400);
    EXPECT_EQ(GetParam().stop(), 0);
    ASSERT_EQ(sendWhole(2, 5, nextFile), 0);
    waitForSound(800);
    EXPECT_TRUE(isClean());
    // A file that the host itself has stopped gets no event.
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());

    // Interrupted by another file: what the host still sends of the first one is refused.
    EXPECT_EQ(sendWhole(3, 4, longFile), -1) << "a lower rank";
    // An equal rank is enough to interrupt; only the lower rank 4 above was refused.
    ASSERT_EQ(sendWhole(4, 5, longFile), 0);
    waitForSound(400);
    EXPECT_EQ(sendWhole(2, 5, nextFile), -1);
    // A higher rank does not bring an interrupted file back either: its number stays refused.
    EXPECT_EQ(sendWhole(2, 9, nextFile), -1);
    // The interruption is told for a ring but not for a broadcast.
    const bool isTold = GetParam().source == AUDIO_PLAY_SOURCE_RING;
    auto events = TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END);
    ASSERT_EQ(events.size(), isTold ? 1U : 0U);
    if (isTold) {
        EXPECT_EQ(events[0].as<AUDIO_PLAY_END_INFO>().fileID, 2U);
        EXPECT_EQ(events[0].as<AUDIO_PLAY_END_INFO>().playEnd, 0U);
    }

    // A piece that can't be played interrupts nothing.
    SoundFile bad = nextFile;
    for (auto [enType, sampleRate, channels, length] : {std::array{3U, 16000U, 1U, 1000U},
                                                        {0, 11025, 1, 1000},
                                                        {0, 16000, 3, 1000},
                                                        {0, 16000, 1, 0},
                                                        {0, 16000, 1, 512 * 1024 + 1}}) {
        bad.enType = enType;
        bad.sampleRate = sampleRate;
        bad.channels = channels;
        bad.bytes.resize(length);
        // Rank 9 would interrupt the file of rank 5 if the piece were valid. So it is the content
        // that must be checked first: the type, the rate, the channels, no bytes at all, and one
        // byte over 512 KiB.
        EXPECT_EQ(sendWhole(5, 9, bad), -1);
    }
    // Without this the old samples of 400 would satisfy the wait, even if the file had been cut
    // off.
    board::clearPlayedSound(0);
    waitForSound(400);
}

TEST_P(Files, StartWithinTheEventOfTheLastOne)
{
    static const SoundFile next = SoundFile::samples(16000, 1, Samples(640, 800));
    static const Way *way = &GetParam();
    static u32 events = 0;
    PlayBoard host([](HostEvent &event) {
        u32 result;
        // Only the first end starts another file; otherwise the end of file 2 would start it once
        // more.
        if (event.info.type != STREAM_ELEMENT_AUDIO_PLAY_END || events++ != 0)
            return;
        // Sent from within the handler of the event. The player must therefore not hold anything
        // there that taking a new piece needs.
        EXPECT_EQ(way->sendPiece(2, 1, next, next.bytes, true, result), 0);
    });
    host.play(0);
    const Samples first = play(1, SoundFile::samples(16000, 1, Samples(640, 400)), {1280});
    // play() has taken the first event. The second one has to come before the samples are counted,
    // or part of file 2 might still be missing.
    TestHost::waitFor(STREAM_ELEMENT_AUDIO_PLAY_END);
    EXPECT_EQ(std::ranges::count(board::playedSound(0).samples, 600), 640);
}

INSTANTIATE_TEST_SUITE_P(, Files, testing::ValuesIn(ways),
                         [](const auto &info) { return info.param.name; });
