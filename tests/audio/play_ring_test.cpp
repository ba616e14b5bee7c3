// Clips on their way to the speaker: how they sound, who gives way to whom, what the host hears of.
#include "audio/play/audio_ring.h"

#include <atomic>
#include <bit>
#include <numeric>
#include <string_view>

#include "audio/codec/closed_coders.h"
#include "audio/codec/g711.h"
#include "speech/audio_tts.h"
#include "tests/audio/play_board.h"
#include "tests/support/sound.h"

namespace {

using Bytes = std::vector<u8>;
using namespace std::string_view_literals;

/** The request of a clip, with its bytes. */
struct Clip : AUDIO_PLAY_PRM {
    // The base is value-initialised, so fields not set here, such as `fileID` and `playTime`, are
    // zero. Type 5 and priority 5 are the rank of a clip unless `ranked` changes it.
    Clip(u32 enType, u32 sampleRate, Bytes bytes) : AUDIO_PLAY_PRM(), bytes_(std::move(bytes))
    {
        this->enType = enType;
        this->sampleRate = sampleRate;
        audioPlayType = 5;
        priority = 5;
        // This points into the clip's own bytes, so the clip must live until the call that takes
        // the request has returned.
        audioBuf = bytes_.data();
        audioDataLen = bytes_.size();
    }

    // Moving a vector hands over its buffer, so `audioBuf` stays right in the new clip. A copy
    // would point into the bytes of the old one; declaring the moves rules copies out.
    Clip(Clip &&) = default;
    Clip &operator=(Clip &&) = default;

    /** Samples behind the header of a wave file. */
    static Clip wave(u32 sampleRate, const Samples &samples)
    {
        // The 44 bytes carry no RIFF letters, so the sampling rate has to come from the request.
        Bytes bytes(44, 0x55);
        auto *data = reinterpret_cast<const u8 *>(samples.data());
        bytes.insert(bytes.end(), data, data + samples.size() * sizeof(i16));
        return Clip(0, sampleRate, std::move(bytes));
    }

    // Returns a reference to the clip itself, meant for a temporary: the result must be moved into
    // a `Clip` in the same expression, or it dangles.
    Clip &&ranked(u32 playType, u32 rank)
    {
        audioPlayType = playType;
        priority = rank;
        return std::move(*this);
    }

private:
    Bytes bytes_;
};

Samples ramp(u32 count)
{
    // The values rise by one from 100, so a lost, doubled or misplaced stretch shows. At full
    // volume the first becomes 75, well above the limit of 8 below which `heard` takes a sample
    // for silence.
    Samples samples(count);
    std::iota(samples.begin(), samples.end(), 100);
    return samples;
}

AUDIO_PLAY_END_INFO waitForEnd()
{
    return TestHost::waitFor(STREAM_ELEMENT_AUDIO_PLAY_END).as<AUDIO_PLAY_END_INFO>();
}

// Ten seconds of one value: long enough to be still playing when the next request comes, and the
// value tells `waitForSound` which clip is heard.
Clip longClip(i16 value)
{
    return Clip::wave(16000, Samples(160000, value));
}

/** What a wave file tells of its samples. */
struct WaveKind {
    // The format tag of the wave format: 1 is PCM, 3 floating point, 6 A-law and 7 mu-law.
    u32 coding;
    u32 bits;
    u32 channels;
    u32 rate;
};

/** A sample as such a file has it, in the lower bits. */
u32 codeSample(const WaveKind &kind, i16 value)
{
    u8 code;
    if (kind.coding == 3)
        return std::bit_cast<u32>(value / 32768.0F);
    // Samples of 8 bits are unsigned around 128, so 6000 becomes 23 + 128 = 151. Wider ones are
    // moved to the top of 32 bits and then down to their width: 0x1770 becomes 0x177000 with 24
    // bits.
    if (kind.coding < 6)
        return kind.bits == 8 ? value / 256 + 128 : u32(value) << 16 >> (32 - kind.bits);
    G711ENC_Encode(kind.coding == 6 ? AUDIO_ENC_TYPE_G711A : AUDIO_ENC_TYPE_G711U, 1, &value,
                   &code);
    return code;
}

/** Half a second of 500 Hz in the last channel. */
Clip waveTone(const WaveKind &kind)
{
    constexpr u32 extended = 0xFFFE; // the coding stands at the end
    Bytes file;
    // Appends the lowest bytes of a value, lowest first, as a wave file wants them; this relies on
    // a little-endian machine.
    auto put = [&](u32 value, u32 length) {
        auto *bytes = reinterpret_cast<const u8 *>(&value);
        file.insert(file.end(), bytes, bytes + length);
    };
    // The `sv` suffix keeps the zeros inside the literal. The LIST chunk has an odd length of 3
    // and so a padding byte, which a reader must skip to find the format. The format chunk is 0x1A
    // = 26 bytes long: 2 + 2 + 4 + 6 + 2 + 8 + 2.
    for (char letter : "RIFF\0\0\0\0WAVELIST\3\0\0\0abc\0fmt \x1A\0\0\0"sv)
        put(letter, 1);
    put(kind.bits > 16 ? extended : kind.coding, 2);
    put(kind.channels, 2);
    put(kind.rate, 4);
    file.resize(file.size() + 6);
    put(kind.bits, 2);
    file.resize(file.size() + 8);
    put(kind.coding, 2);
    for (char letter : "data\xFF\xFF\xFF\xFF"sv) // as long as the file
        put(letter, 1);
    // The other channels are silent, so a reader that takes only the first would hear nothing.
    for (i16 sample : test::tone(500, kind.rate, kind.rate / 2))
        for (u32 left = kind.channels; left > 0; left--)
            put(codeSample(kind, left == 1 ? sample : 0), kind.bits / 8);
    // The request names 16,000 Hz whatever the file says, so the right length and pitch show that
    // the file's own rate is used.
    return Clip(0, 16000, std::move(file));
}

/** A text that is spoken, with the rank of `longClip().ranked(2, 5)`. */
AUDIO_TTS_PRM speech()
{
    // The request holds only a pointer to the text, so the text has to outlive this function.
    static const std::string text(25, 'a');
    return {.mode = AUDIO_TTS_PLAY,
            .text = text.data(),
            .textLen = u32(text.size()),
            .playType = 2,
            .sampleRate = 16000,
            .priority = 5,
            .voice = "kelv",
            .encoding = "UTF8",
            .speed = 50,
            .volume = 100,
            .pitch = 50,
            .rdn = 0};
}

/** Waits until the speaker plays the clip with this value. */
void waitForSound(i16 value)
{
    // The last sample played decides, after the scaling of full volume: a clip of 400 is
    // recognised by 300.
    EXPECT_TRUE(waitUntil([&] {
        const Samples samples = board::playedSound(0).samples;
        return !samples.empty() && samples.back() == value * 75 / 100;
    })) << value;
}

} // namespace

TEST(Ring, IsPlayedToTheLastSample)
{
    PlayBoard host;
    FastPlay fast;
    host.play(0);
    const Samples samples = ramp(2000);
    Clip clip = Clip::wave(16000, samples);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &clip), 0);
    // The assignment frees the bytes of the first clip while it plays, so the ring must have its
    // own copy.
    clip = Clip::wave(16000, Samples(2000)); // the host's memory is its own again
    AUDIO_PLAY_END_INFO end = waitForEnd();
    EXPECT_EQ(end.playEnd, 1U);
    EXPECT_EQ(end.playSource, AUDIO_PLAY_SOURCE_RING);
    EXPECT_EQ(heard(0), atFullVolume(samples));
    // 2,000 samples fill four blocks of 640, the last one padded with zeros; five blocks of
    // silence follow.
    EXPECT_EQ(board::playedSound(0).samples.size(), (4 + 5) * 640U) << "silence behind it";
    EXPECT_EQ(host.status.dnLine[0].ring.ringPlaying, 0U);

    // Without the first sample, whose way from silence is a slope, resampled sound is as long.
    for (const Clip &coded :
         {Clip::wave(8000, Samples(1000, 400)), Clip::wave(48000, Samples(6000, 400)),
          Clip(AUDIO_CLIP_RAW, 0, Bytes(2000, 1)),
          Clip(AUDIO_ENC_TYPE_G711A, 8000, Bytes(1000, 0x84)),
          Clip(AUDIO_ENC_TYPE_G711U, 8000, Bytes(1000, 0x80)),
          Clip(AUDIO_ENC_TYPE_G722, 8000, Bytes(1000, 0x33))}) { // it has one rate alone
        SCOPED_TRACE(testing::Message() << coded.enType << " at " << coded.sampleRate);
        // The clips differ in rate and coding but each lasts 125 ms, which is 2,000 samples at
        // 16,000 Hz: 6,000 at 48,000 Hz, for example, or 1,000 bytes of G.722 with two samples in
        // each.
        board::clearPlayedSound(0);
        ASSERT_EQ(Audio_drvSetPlayParam(0, &coded), 0);
        EXPECT_EQ(waitForEnd().playEnd, 1U);
        EXPECT_NEAR(heard(0).size(), 2000, 20);
    }

    // A file without a format chunk, so the rate of the request holds. The data chunk gives its
    // length as 0x0FA0 = 4,000 bytes, the 2,000 samples; the 20 bytes behind them would be loud if
    // they were played.
    Bytes notes;
    for (const std::string_view part :
         {"RIFF\x17\x10\0\0WAVE"sv, "LIST\3\0\0\0abc\0"sv, "data\xA0\x0F\0\0"sv})
        notes.insert(notes.end(), part.begin(), part.end());
    auto *data = reinterpret_cast<const u8 *>(samples.data());
    notes.insert(notes.end(), data, data + samples.size() * sizeof(i16));
    notes.insert(notes.end(), 20, 0x55); // and behind them
    board::clearPlayedSound(0);
    clip = Clip(0, 16000, std::move(notes));
    ASSERT_EQ(Audio_drvSetPlayParam(0, &clip), 0);
    EXPECT_EQ(waitForEnd().playEnd, 1U);
    EXPECT_EQ(heard(0), atFullVolume(samples));

    // Nothing in these bytes is an MP3 frame, yet the clip is accepted and still has to report its
    // end.
    const Clip noSound(AUDIO_ENC_TYPE_MP3, 0, Bytes(5000));
    ASSERT_EQ(Audio_drvSetPlayParam(0, &noSound), 0);
    EXPECT_EQ(waitForEnd().playEnd, 1U);
    for (u32 rate : {44100, 24000}) {
        const Clip mp3(AUDIO_ENC_TYPE_MP3, 0, test::mp3Tone(500, rate, 60));
        board::clearPlayedSound(0);
        ASSERT_EQ(Audio_drvSetPlayParam(0, &mp3), 0);
        EXPECT_EQ(waitForEnd().playEnd, 1U);
        const Samples sound = heard(0);
        EXPECT_NEAR(sound.size(), mp3.audioDataLen, 1000) << "128 kbit/s: a byte for each sample";
        // The first 0.2 seconds are left out and one second is measured, so the sound needs at
        // least 19,200 samples.
        EXPECT_GT(test::strength(std::span(sound).subspan(3200, 16000), 500, 16000), 5500);
    }
    const Clip quiet(AUDIO_ENC_TYPE_MP3, 0, test::mp3Tone(500, 24000, 250, 8000));
    board::clearPlayedSound(0);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &quiet), 0);
    EXPECT_EQ(waitForEnd().playEnd, 1U);
    EXPECT_NEAR(heard(0).size(), 6 * 16000, 2000);
    // Each clip has reported its end once, and the waits above have taken all these events.
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
}

TEST(Ring, SoundsAsItsFileTells)
{
    PlayBoard host;
    FastPlay fast;
    host.play(0);
    auto expectTone = [](const Clip &clip, double strength) {
        board::clearPlayedSound(0);
        ASSERT_EQ(Audio_drvSetPlayParam(0, &clip), 0);
        EXPECT_EQ(waitForEnd().playEnd, 1U);
        const Samples sound = heard(0);
        // Half a second at 16,000 Hz, whatever the rate of the file.
        EXPECT_NEAR(sound.size(), 8000, 500);
        EXPECT_NEAR(test::strength(sound, 500, 16000), strength, strength / 10);
    };
    for (const WaveKind &kind : {WaveKind{1, 8, 1, 11025},
                                 {1, 16, 2, 44100},
                                 {1, 24, 2, 8000},
                                 {1, 32, 1, 22050},
                                 {3, 32, 6, 48000},
                                 {6, 8, 1, 8000},
                                 {7, 8, 2, 32000}}) {
        SCOPED_TRACE(testing::Message() << kind.coding << ": " << kind.bits << " bits");
        // The channels are averaged into one, so a tone in one of six has a sixth of its strength,
        // 1,000.
        expectTone(waveTone(kind), 6000.0 / kind.channels);
    }

    AUDIO_CODER coder = {};
    ASSERT_EQ(AACENCODE_Create(&coder, 16000), 0);
    const Samples tone = test::tone(500, 16000, 10 * 1024);
    Bytes aac;
    for (u32 start = 0; start < tone.size(); start += 1024) {
        u8 frame[AUDIO_ENC_OUT_SIZE];
        u32 length = 0;
        // 2,048 bytes are the 1,024 samples of one frame. The length may be zero for a frame,
        // which then adds nothing.
        ASSERT_EQ(AACDEC_Encode(&coder, 2048, &tone[start], frame, &length), 0);
        aac.insert(aac.end(), frame, frame + length);
    }
    // The request says 8,000 Hz although the coder ran at 16,000: the stream's own rate must win,
    // or the tone would have another pitch. Of the ten frames put in, the limits of 7,500 to 8,500
    // samples fit eight.
    expectTone(Clip(AUDIO_ENC_TYPE_AAC, 8000, std::move(aac)), 6000);
}

TEST(Ring, BeginsBehindTheDescriptionOfAnMp3File)
{
    PlayBoard host;
    // Only the ring is made and no threads are started, so the test itself fetches the data and
    // can count the calls.
    ASSERT_TRUE(dsp::createRing(0));
    const Bytes sound = test::mp3Tone(500, 24000, 60);
    Bytes file(10 + 300000);
    // The last four bytes are the length of the tag with seven bits in each: 0x12 * 16384 + 0x27 *
    // 128 + 0x60 = 300,000, not counting the ten bytes of this header.
    std::ranges::copy(std::to_array<u8>({'I', 'D', '3', 3, 0, 0, 0, 0x12, 0x27, 0x60}),
                      file.begin());
    // The tag fills the whole file, and a clip without anything behind it is refused.
    const Clip noSound(AUDIO_ENC_TYPE_MP3, 0, file);
    EXPECT_EQ(Audio_drvSetPlayParam(0, &noSound), -1);
    file.insert(file.end(), sound.begin(), sound.end());
    const Clip clip(AUDIO_ENC_TYPE_MP3, 0, file);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &clip), 0);
    void *data;
    u32 len, sampleRate, turns = 1;
    // A result other than 0 means that there is no sound yet. The limit of ten turns keeps the
    // loop from running forever.
    while (Audio_drvGetRingData(0, &data, &len, &sampleRate) != 0 && turns < 10)
        turns++;
    EXPECT_LE(turns, 3U) << "a few bytes for each would be seconds";
}

TEST(Ring, GivesWayToRanksThatAreNotLower)
{
    PlayBoard host;
    host.play(0);
    AUDIO_RING &ring = host.status.dnLine[0].ring;
    // The play type is compared first and the priority only between equal types, so (6, 0)
    // outranks (5, 5). An equal rank is enough to interrupt.
    Clip first = longClip(400).ranked(5, 5), lower = longClip(800).ranked(5, 4),
         equal = longClip(1200).ranked(5, 5), higher = longClip(1600).ranked(6, 0);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &first), 0);
    waitForSound(400);
    EXPECT_EQ(Audio_drvSetPlayParam(0, &lower), -1);
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
    for (const Clip *clip : {&equal, &higher}) {
        EXPECT_EQ(Audio_drvSetPlayParam(0, clip), 0);
        // This is the end of the clip that was pushed out, hence 0 for one that was not played
        // through.
        EXPECT_EQ(waitForEnd().playEnd, 0U);
    }
    waitForSound(1600);

    EXPECT_EQ(Audio_drvStopPlayAudio(0), 0);
    ring.ttsRank = {5, 5};
    EXPECT_EQ(Audio_drvSetPlayParam(0, &lower), 0) << "speech for the host is not heard here";
    waitForSound(800);
    EXPECT_EQ(Audio_drvStopPlayAudio(0), 0);
    ring.ttsRank = {5, 5};
    // Now the speech counts as heard on the speaker, so its rank protects it: the lower clip
    // leaves it active, and the equal one ends it.
    ring.ttsActive = 1;
    EXPECT_EQ(Audio_drvSetPlayParam(0, &lower), -1);
    EXPECT_EQ(ring.ttsActive, 1U);
    EXPECT_EQ(Audio_drvSetPlayParam(0, &equal), 0);
    EXPECT_EQ(ring.ttsActive, 0U);
    waitForSound(1200);
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
}

TEST(Ring, CutsOffTheSpeechThatItHasInterruptedAlone)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[0].ring;
    // First the speech that was cut off is still the current one and must be marked as over; then
    // a newer text has begun in between and must be left running.
    for (bool isNewer : {false, true}) {
        ASSERT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, speech()), 0);
        std::unique_lock guard(ring.lock);
        const dsp::CutOffSound cutOff = dsp::takeSpeaker(0, {2, 5}, 1, false);
        // Taking the speaker needs the lock, telling of it happens without. A new text can arrive
        // in this gap, which is what the second round does.
        guard.unlock();
        if (isNewer) {
            EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, speech()), 0);
        }
        dsp::tellCutOff(0, cutOff);
        AUDIO_TTS_INFO *info;
        ASSERT_EQ(Audio_ttsGetPrcoParam(&info), 0);
        EXPECT_EQ(info->playOver, !isNewer);
    }
}

TEST(Ring, IsToldWhenATextCutsItOff)
{
    // The hook sends a command from within the event, while the text that caused the event is
    // still being set up; this must neither block nor raise a second end.
    TestHost host(108, [](HostEvent &event) { // who speaks the next text at once
        if (event.info.type == STREAM_ELEMENT_AUDIO_PLAY_END) {
            EXPECT_EQ(TestHost::send(HOST_CMD_SET_TTS_PARAM, 0, speech()), 0);
        }
    });
    ASSERT_EQ(host.start(), 0);
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[0].ring;
    // Only the request part of the clip is sent; its pointer still leads to the bytes of the clip,
    // which the caller keeps.
    auto play = [&](const Clip &clip) {
        return host.send(HOST_CMD_START_AUDIO_PLAY_BACK, 0, static_cast<AUDIO_PLAY_PRM>(clip));
    };
    auto speak = [&](u32 mode = AUDIO_TTS_PLAY) {
        AUDIO_TTS_PRM text = speech();
        text.mode = mode;
        EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, text), 0);
    };
    auto expectCutOff = [&](u32 fileID) {
        // The events are taken without waiting, so the end must have been reported by the time the
        // command returns.
        const auto events = host.takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END);
        ASSERT_EQ(events.size(), 1U);
        EXPECT_EQ(events[0].as<AUDIO_PLAY_END_INFO>().fileID, fileID);
        EXPECT_EQ(events[0].as<AUDIO_PLAY_END_INFO>().playEnd, 0U);
    };
    const Clip clip = longClip(400).ranked(2, 5);
    ASSERT_EQ(play(clip), 0);
    speak();
    expectCutOff(0);

    // The rest of a file stays out until the text is over, whichever way.
    Clip piece = longClip(400).ranked(2, 5);
    piece.fileID = 7;
    piece.channelNum = 1;
    ASSERT_EQ(play(piece), 0);
    speak();
    expectCutOff(7);
    // The rank equals that of the text and would do for an ordinary clip, but this file was cut
    // off by the text and has to wait.
    EXPECT_EQ(play(piece), -1);
    speak();
    EXPECT_EQ(play(piece), -1) << "another text is spoken here";
    // A text for the host does not use the speaker, so it ends the one spoken here and lets the
    // file in again.
    speak(AUDIO_TTS_TO_HOST);
    EXPECT_EQ(play(piece), 0);
    speak();
    expectCutOff(7);
    {
        FastPlay fast;
        EXPECT_TRUE(waitUntil([&] { return !ring.ttsActive; }));
    }
    EXPECT_EQ(play(piece), 0);
    speak();
    expectCutOff(7);
    ASSERT_EQ(play(clip), 0);
    // The file stays out although its rank equals that of the clip now playing.
    EXPECT_EQ(play(piece), -1) << "the clip has cut off the text";
    ASSERT_EQ(host.send(HOST_CMD_STOP_AUDIO_PLAY_BACK, 0), 0);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
}

TEST(Ring, StartsWithinTheEventOfTheLastOne)
{
    // Static, so that the hook can reach them without capturing anything.
    static Clip next = Clip::wave(16000, ramp(640));
    static std::atomic<u32> starts = 0;
    PlayBoard host([](HostEvent &event) {
        // The counter moves only for end events, and only the first of them starts a clip;
        // otherwise each end would start another one.
        if (event.info.type != STREAM_ELEMENT_AUDIO_PLAY_END || starts++ != 0)
            return;
        EXPECT_EQ(Audio_drvSetPlayParam(0, &next), 0);
    });
    host.play(0);
    Clip first = Clip::wave(16000, Samples(640, 400));
    ASSERT_EQ(Audio_drvSetPlayParam(0, &first), 0);
    EXPECT_EQ(waitForEnd().playEnd, 1U);
    EXPECT_EQ(waitForEnd().playEnd, 1U);
    Samples sound = board::playedSound(0).samples;
    // The first clip takes one block and five of silence, so the second must begin exactly at the
    // seventh block, with nothing lost or put in between.
    EXPECT_EQ(Samples(sound.begin() + 6 * 640, sound.begin() + 7 * 640), atFullVolume(ramp(640)));
}

TEST(Ring, PausesAndEnds)
{
    PlayBoard host;
    host.play(0);
    constexpr u32 pause = 0, resume = 1, other = 2;
    EXPECT_EQ(Audio_drvControlPlayAudio(0, &resume), -1) << "there is none";
    const Samples samples = ramp(16000);
    Clip clip = Clip::wave(16000, samples);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &clip), 0);
    EXPECT_EQ(Audio_drvControlPlayAudio(0, &other), -1);
    EXPECT_EQ(Audio_drvControlPlayAudio(0, &pause), 0);
    Clip lower = longClip(800).ranked(1, 1);
    // A paused clip still holds the speaker against (1, 1), as it would while playing.
    EXPECT_EQ(Audio_drvSetPlayParam(0, &lower), -1) << "it keeps its rank";
    EXPECT_EQ(Audio_drvControlPlayAudio(0, &resume), 0);
    EXPECT_EQ(waitForEnd().playEnd, 1U);
    // `heard` trims only the two ends, so a gap or a loss caused by the pause would show here.
    EXPECT_EQ(heard(0), atFullVolume(samples));

    // A short clip, repeated until its time is over.
    Clip repeated = Clip::wave(16000, Samples(1280, 400));
    repeated.playTime = 1000000;
    board::clearPlayedSound(0);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &repeated), 0);
    // The clip has 1,280 samples, so this length takes at least five rounds; only then is the
    // clock moved past the play time.
    EXPECT_TRUE(waitUntil([] { return heard(0).size() >= 5 * 1280; }));
    board::advanceClock(1000000);
    EXPECT_EQ(waitForEnd().playEnd, 1U);

    ASSERT_EQ(Audio_drvSetPlayParam(0, &repeated), 0);
    EXPECT_EQ(Audio_drvStopPlayAudio(0), 0);
    // Stopping when nothing plays succeeds too, but a channel that does not exist is refused.
    EXPECT_EQ(Audio_drvStopPlayAudio(0), 0);
    EXPECT_EQ(Audio_drvStopRingPlayAudio(2), -1);
    // The threads notice the stop later, so the state is waited for before the events are checked:
    // a stopped clip reports no end.
    EXPECT_TRUE(waitUntil([&] { return host.status.dnLine[0].curSource == AUDIO_CUR_NONE; }));
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
}

TEST(Ring, ChecksAClipBeforeItInterrupts)
{
    PlayBoard host;
    host.play(0);
    Clip running = longClip(400);
    ASSERT_EQ(Audio_drvSetPlayParam(0, &running), 0);
    // In turn: a header without samples, no bytes at all, one byte more than 1 MiB, a play type of
    // 0, and a coding that is not known.
    const Clip empty = Clip::wave(16000, {}), raw(AUDIO_CLIP_RAW, 16000, {}),
               large(0, 16000, Bytes(1024 * 1024 + 1)), unranked = longClip(1).ranked(0, 9),
               unknown(5, 8000, Bytes(1000));
    for (const AUDIO_PLAY_PRM *clip : std::initializer_list<const AUDIO_PLAY_PRM *>{
             nullptr, &empty, &raw, &large, &unranked, &unknown})
        EXPECT_EQ(Audio_drvSetPlayParam(0, clip), -1);
    // A coding that cannot be read, no channels, and a rate that is too high; these show only once
    // the file's header is read.
    for (const WaveKind &kind : {WaveKind{2, 16, 1, 16000}, {1, 16, 0, 16000}, {1, 16, 1, 96000}}) {
        const Clip clip = waveTone(kind);
        EXPECT_EQ(Audio_drvSetPlayParam(0, &clip), -1) << kind.coding;
    }
    // The clip is fine here, but the channel is not. None of the refusals may have cut off the
    // running clip, so no end is reported.
    EXPECT_EQ(Audio_drvSetPlayParam(2, &running), -1);
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());

    Clip largest(AUDIO_CLIP_RAW, 16000, Bytes(1024 * 1024));
    EXPECT_EQ(Audio_drvSetPlayParam(0, &largest), 0);
    // Exactly 1 MiB is allowed. 1,048,576 / 640 is 1,638.4, and only whole frames count.
    EXPECT_EQ(host.status.dnLine[0].ring.frmNum, 1638U);
}
