// Texts that are spoken: the synthesiser of the board spells them in tones.
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "audio/audio_status.h"
#include "audio/play/speech_play.h"
#include "board/audio/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/speech/synthesis_control.h"
#include "entry/soc_start.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "soc/speech_synthesis.h"
#include "speech/audio_tts.h"
#include "speech/spoken_texts/audio_tts_ring.h"
#include "speech/spoken_texts/audio_tts_text.h"
#include "system/callback.h"
#include "tests/support/sound.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

using Samples = std::vector<i16>;

// The record borrows the text and the voice: it holds their addresses, so both must outlive it. A
// temporary such as longText(600) lasts until the end of the whole expression, which covers the
// call of Audio_ttsParamSet in it. The tests take one off the priority of 5 to get a weaker text.
AUDIO_TTS_PRM request(const std::string &text, u32 mode, u32 sampleRate = 16000,
                      const char *voice = "kelv")
{
    return {.mode = mode,
            .text = text.data(),
            .textLen = u32(text.size()),
            .playType = 2,
            .sampleRate = sampleRate,
            .priority = 5,
            .voice = voice,
            .encoding = "UTF8",
            .speed = 50,
            .volume = 100,
            .pitch = 50,
            .rdn = 0};
}

/** What a piece sounds like: whole frames. */
Samples speechOf(const std::string &piece, u32 rate)
{
    // One byte becomes 50 ms of its own tone, that is rate / 20 samples: 800 at 16 kHz and 400 at
    // 8 kHz.
    Samples samples;
    for (char byte : piece) {
        const Samples tone = test::tone(board::speechTone(byte), rate, rate / 20);
        samples.insert(samples.end(), tone.begin(), tone.end());
    }
    // A frame is 40 ms, or 640 samples at 16 kHz. The sum is rounded up and zeros fill the last
    // frame: "hello." has 6 * 800 = 4800 samples, which makes (4800 + 639) / 640 = 8 frames, or
    // 5120 samples.
    const u32 frame = rate / 25;
    samples.resize((samples.size() + frame - 1) / frame * frame);
    return samples;
}

/** Both round, each in its own way. */
bool soundsLike(const Samples &heard, const Samples &expected)
{
    // Different lengths also make this false, so a lost or surplus frame is noticed, not just a
    // wrong sample.
    return std::ranges::equal(heard, expected, [](i16 a, i16 b) { return abs(a - b) <= 1; });
}

/** The text that the synthesiser got, from a piece on. */
std::string writtenText(size_t first = 0)
{
    // The list of pieces grows over the whole test. Callers note its size before a request and
    // pass it as first, which leaves out the texts that came earlier.
    std::string text;
    const auto pieces = board::writtenTexts();
    for (size_t i = first; i < pieces.size(); i++)
        text += pieces[i];
    return text;
}

/** Takes the place of the speaker until the last frame. */
Samples listen(u32 rate, u32 pauseMs = 0)
{
    // The inner loop takes frames as long as they come; when none is ready, waitUntil calls again.
    // A call that sets isLast adds no samples, so a text of which nothing was spoken gives an
    // empty result.
    Samples samples;
    u32 isLast = 0;
    EXPECT_TRUE(waitUntil([&] {
        void *frame;
        u32 frameRate;
        // The size is in bytes: 640 samples of two bytes make 1280 at 16 kHz, and 640 bytes at 8
        // kHz.
        while (Audio_ttsSendData(&frame, rate / 25 * 2, &isLast, &frameRate) == 0 && !isLast) {
            EXPECT_EQ(frameRate, rate);
            auto *first = static_cast<i16 *>(frame);
            samples.insert(samples.end(), first, first + rate / 25);
            if (pauseMs)
                SAL_msleep(pauseMs);
        }
        return isLast != 0;
    }));
    return samples;
}

// It creates the tasks itself and does not call start(), because the tests that use it take the
// frames with listen(). A second taker would leave gaps in what they compare.
struct SpeechHost : TestHost {
    explicit SpeechHost(EventHook hook = nullptr) : TestHost(108, hook)
    {
        EXPECT_EQ(Sys_tskCreate(108), 0);
        board::setSynthesisSpeed(1000);
    }
};

// The squares make the words differ, so a piece that is lost, doubled or out of order changes the
// joined text. Commas come after the words with i = 0, 7, 14 and so on, as places to cut. The last
// word may be cut short, since the length is exact.
std::string longText(size_t length)
{
    std::string text;
    for (u32 i = 0; text.size() < length; i++)
        text += "word " + std::to_string(i * i) + (i % 7 == 0 ? ", " : " ");
    text.resize(length);
    return text;
}

} // namespace

TEST(Speech, IsCutAtPunctuation)
{
    const std::string x(300, 'x');
    // The GB2312 text starts with a single byte, so its two-byte characters begin at odd offsets.
    // The UTF-8 text has three bytes for a character. Both grow beyond any cut that is expected
    // below.
    std::string utf8, gb2312 = "x";
    while (gb2312.size() < 300) {
        utf8 += "中";
        gb2312 += "\xD6\xD0";
    }
    // A text that ends before the limit stays whole, comma or not. Otherwise the cut lies behind
    // the last mark that counts: the comma at byte 100 and not the later quote, but the full stop
    // that ends at 99 + 3 + 75 + 3 = 180. Without a mark the limit is 256, less what would split a
    // character: 85 * 3 = 255 in UTF-8, 1 + 127 * 2 = 255 in GB2312, and 2 + 127 * 2 = 256 where
    // the characters begin at an even offset.
    struct {
        u32 language;
        std::string text;
        u32 length;
    } cases[] = {
        {AUDIO_TTS_ENGLISH, "a, b", 4},
        {AUDIO_TTS_ENGLISH, x, 256},
        {AUDIO_TTS_ENGLISH, x.substr(0, 99) + "," + x.substr(0, 50) + "\"" + x, 100},
        {AUDIO_TTS_ENGLISH, x.substr(0, 99) + "(" + x, 100},
        {AUDIO_TTS_CHINESE, x.substr(0, 99) + "，" + x.substr(0, 75) + "。" + x, 180},
        {AUDIO_TTS_CHINESE, x.substr(0, 99) + "《" + x, 102},
        {AUDIO_TTS_CHINESE, utf8, 255},
        {AUDIO_TTS_CHINESE, gb2312, 255},
        {AUDIO_TTS_CHINESE, "xx" + gb2312.substr(1), 256},
    };
    for (const auto &[language, text, length] : cases) {
        char piece[AUDIO_TTS_PIECE_LEN];
        u32 cut = 0;
        // The piece buffer has AUDIO_TTS_PIECE_LEN bytes, so the function is given no more than
        // that of the text.
        const u32 given = std::min<u32>(text.size(), AUDIO_TTS_PIECE_LEN);
        EXPECT_EQ(Audio_ttsTextSegmentation(language, text.data(), given, piece, &cut), 0);
        EXPECT_EQ(cut, length) << text;
        EXPECT_EQ(std::string(piece, cut), text.substr(0, cut));
    }
}

// The ring holds three frames of ones, of which the speaker takes one. The flood does not fit, so
// its write reports failure, and after it there is no room even for one byte. Neither the frame in
// hand nor the next one may have changed.
TEST(Speech, WithoutRoomIsDroppedBehindWhatWaits)
{
    dsp::SpeechRing ring;
    ASSERT_TRUE(ring.create());
    ring.beginPlay();
    const std::vector<u8> old(1280 * 3, 1), flood(3'000'000, 2);
    ASSERT_TRUE(ring.write(old.data(), old.size()));
    const u8 *inHand = ring.read(1280);
    EXPECT_FALSE(ring.write(flood.data(), flood.size()));
    EXPECT_FALSE(ring.write(flood.data(), 1));
    EXPECT_TRUE(std::equal(inHand, inHand + 1280, old.begin()));
    EXPECT_EQ(*ring.read(1280), 1);

    // This is the third and last frame of ones. beginPlay() gives up the old text, yet the memory
    // of this frame has to stay untouched until the speaker asks for another.
    inHand = ring.read(1280);
    ring.beginPlay(); // another text, while the speaker still has the frame
    EXPECT_FALSE(ring.write(flood.data(), flood.size()));
    EXPECT_TRUE(std::equal(inHand, inHand + 1280, old.begin()));
}

// A refused write still stores what fits: the file has more than 1.8 million bytes of the flood
// although write() returned false. The file must lie in one stretch that spares the held frame.
TEST(Speech, ForTheHostSparesTheFrameInTheSpeakersHands)
{
    dsp::SpeechRing ring;
    ASSERT_TRUE(ring.create());
    const std::vector<u8> frame(1280, 1), flood(3'000'000, 2);
    // With 200 frames the held one ends 200 * 1280 = 256,000 bytes after the start of its text, so
    // the space for the file does not begin in the same place as with one frame.
    for (u32 frameNum : {1, 200}) { // the speaker is still busy there when the new text comes
        ring.beginPlay();
        const u8 *inHand = nullptr;
        for (u32 i = 0; i < frameNum; i++) {
            ASSERT_TRUE(ring.write(frame.data(), frame.size()));
            inHand = ring.read(frame.size());
        }
        ring.beginFile();
        EXPECT_FALSE(ring.write(flood.data(), flood.size()));
        u32 size = 0;
        // The first 44 bytes are the wave header. All behind them has to be flood, with nothing
        // left of the frames that were played.
        const u8 *file = ring.finishFile(16000, size);
        EXPECT_TRUE(std::equal(frame.begin(), frame.end(), inHand));
        EXPECT_GT(size, 1'800'000U); // nearly the whole ring
        EXPECT_EQ(std::string(file, file + 4), "RIFF");
        EXPECT_TRUE(std::all_of(file + 44, file + size, [](u8 byte) { return byte == 2; }));
    }
}

// The synthesiser gets the text in pieces, and each piece comes back as one event with a complete
// wave file.
TEST(Speech, ReachesTheHostAsWaveFiles)
{
    SpeechHost host;
    for (u32 rate : {8000, 16000}) {
        const std::string text = longText(600);
        const size_t before = board::writtenTexts().size();
        ASSERT_EQ(Audio_ttsParamSet(std::array{request(text, AUDIO_TTS_TO_HOST, rate)}.data()), 0);
        // Once the joined pieces equal the text, no more of them will come, and the list can be
        // used for the number of events to expect.
        ASSERT_TRUE(waitUntil([&] { return writtenText(before) == text; }));
        const auto pieces = board::writtenTexts();
        for (u32 i = 0; i < pieces.size() - before; i++) {
            const HostEvent event = host.waitFor(STREAM_ELEMENT_TTS_DATA);
            // The number of the piece starts at 1 again with the second text.
            EXPECT_EQ(event.info.subCode, i + 1);
            const Samples expected = speechOf(pieces[before + i], rate);
            ASSERT_EQ(event.payload.size(), 44 + expected.size() * 2);
            const test::Film file = test::streamReader().readFilm(event.payload);
            ASSERT_EQ(file.tracks.size(), 1U);
            EXPECT_EQ(file.tracks[0].sampleRate, rate);
            const std::vector<u8> bytes = test::joinPackets(file.packets, false);
            Samples samples(bytes.size() / 2);
            memcpy(samples.data(), bytes.data(), samples.size() * 2);
            EXPECT_TRUE(soundsLike(samples, expected)) << pieces[before + i];
        }
    }
}

TEST(Speech, IsPlayedToTheLastByte)
{
    SpeechHost host;
    // At 16 kHz this is 75 * 32,000 = 2.4 million bytes, so the synthesiser has to wait for the
    // speaker to make room. At 8 kHz it is half of that.
    const std::string text = longText(1500); // 75 s: more than the ring holds at 16 kHz
    for (u32 rate : {16000, 8000})
        for (u32 pauseMs : {0, 1}) { // a speaker that waits for the synthesiser, and a slower one
            const size_t before = board::writtenTexts().size();
            ASSERT_EQ(Audio_ttsParamSet(std::array{request(text, AUDIO_TTS_PLAY, rate)}.data()), 0);
            const Samples heard = listen(rate, pauseMs);
            EXPECT_EQ(writtenText(before), text);
            const auto pieces = board::writtenTexts();
            Samples expected;
            // Each piece is padded to whole frames by itself, so the expectation is built piece by
            // piece; speechOf(text) would lack the silence between them.
            for (size_t i = before; i < pieces.size(); i++) {
                const Samples piece = speechOf(pieces[i], rate);
                expected.insert(expected.end(), piece.begin(), piece.end());
            }
            EXPECT_EQ(heard.size(), expected.size());
            EXPECT_TRUE(soundsLike(heard, expected));
        }
}

// The new text has the voice "kelv", so it replaces one of the same voice and one of another, in
// each of the three modes.
TEST(Speech, OfAReplacedTextIsNotHeard)
{
    SpeechHost host;
    board::setSynthesisSpeed(20);
    const std::string old = longText(400), next = "the new one";
    for (const char *oldVoice : {"kelv", "qelmari"})
        for (u32 oldMode : {0, 1, 2}) {
            ASSERT_EQ(Audio_ttsParamSet(std::array{request(old, oldMode, 16000, oldVoice)}.data()),
                      0);
            SAL_msleep(300); // in the middle of its speech
            // While a text of priority 5 is spoken, 4 is refused and 5 replaces it. When that one
            // has ended, even 0 is accepted.
            AUDIO_TTS_PRM weaker = request(next, AUDIO_TTS_PLAY);
            weaker.priority--;
            EXPECT_EQ(Audio_ttsParamSet(&weaker), -1);
            AUDIO_TTS_PRM equal = request(next, AUDIO_TTS_PLAY);
            ASSERT_EQ(Audio_ttsParamSet(&equal), 0);
            EXPECT_TRUE(soundsLike(listen(16000), speechOf(next, 16000))) << oldVoice << oldMode;
            weaker.priority = 0;
            EXPECT_EQ(Audio_ttsParamSet(&weaker), 0) << "nothing else speaks";
            EXPECT_TRUE(soundsLike(listen(16000), speechOf(next, 16000)));
        }
}

TEST(Speech, IgnoresWhatAStoppedVoiceStillSays)
{
    SpeechHost host;
    board::setSynthesisSpeed(20);
    const std::string text = longText(60);
    ASSERT_EQ(Audio_ttsParamSet(std::array{request(text, AUDIO_TTS_PLAY)}.data()), 0);
    // The false events must arrive while the text is being spoken, so the test first waits for
    // some of its sound.
    ASSERT_TRUE(waitUntil([] {
        AUDIO_TTS_INFO *info;
        return Audio_ttsGetPrcoParam(&info) == 0 && info->audLen > 0;
    }));
    constexpr u32 otherVoice = 0;
    Samples late(1000, 5000);
    // Sound under the other number must not be mixed in, and its end must not end this text: the
    // comparison below fails on either.
    for (u32 event : {TTS_EVENT_AUDIO, TTS_EVENT_DONE})
        Audio_ttsEventCallback(event, otherVoice, 0, 0, late.data(), late.size() * sizeof(i16));
    EXPECT_TRUE(soundsLike(listen(16000), speechOf(text, 16000)));
}

TEST(Speech, MayBeReplacedFromWithinItsEvent)
{
    // The hook captures nothing, so what it uses has to be static.
    static const std::string next = "and now this.";
    SpeechHost host([](HostEvent &event) {
        // The replacement causes such an event as well. Without this flag the hook would answer
        // that one with yet another text.
        static std::atomic<bool> isSent;
        if (event.info.type == STREAM_ELEMENT_TTS_DATA && !isSent.exchange(true)) {
            EXPECT_TRUE(dsp::isInEvent()) << "a stop would wait for other events";
            EXPECT_EQ(Audio_ttsParamSet(std::array{request(next, AUDIO_TTS_TO_HOST)}.data()), 0);
        }
    });
    ASSERT_EQ(Audio_ttsParamSet(std::array{request(longText(600), AUDIO_TTS_TO_HOST)}.data()), 0);
    host.waitFor(STREAM_ELEMENT_TTS_DATA);
    // The second event is already the first piece of the new text: its number is 1 again. The old
    // text of 600 bytes had more pieces to come, since none is longer than 256.
    const HostEvent event = host.waitFor(STREAM_ELEMENT_TTS_DATA);
    EXPECT_EQ(event.info.subCode, 1U);
    EXPECT_EQ(event.payload.size(), 44 + speechOf(next, 16000).size() * 2);
    // Piece 0 belongs to the old text. Everything the synthesiser got after it is the new one.
    EXPECT_EQ(writtenText(1), next);
}

// Texts come from this thread and from within events while a third thread takes frames. Whatever
// state they leave behind, the last text must be heard whole and alone.
TEST(Speech, IsThatOfTheLastAmongManyTexts)
{
    struct Turns {
        std::mutex lock;
        u32 count; // 0: no more of them
    };
    static Turns turns = {{}, 1};
    // Each has another rank, voice, rate and mode; all but the first come while others are spoken.
    static auto sendNext = [] {
        static const std::string text = longText(400);
        constexpr const char *names[] = {"qelmari", "sorvinta", "kelv", "emberlina"};
        // The lock is held over the whole request, so whoever sets the count to 0 under it knows
        // that no request is under way and none will follow.
        std::lock_guard guard(turns.lock);
        if (turns.count == 0)
            return;
        const u32 turn = turns.count++;
        AUDIO_TTS_PRM next = request(text, turn % 3, turn % 5 < 3 ? 16000 : 8000, names[turn % 4]);
        // The priority lies between 0 and 3: turn 1 has 7 / 3 = 2, turn 2 has 14 % 11 / 3 = 1,
        // turn 3 has 21 % 11 / 3 = 3. Some are thus refused, which is why the result is not
        // checked, and the last text with its 5 outranks them all.
        next.priority = turn * 7 % 11 / 3;
        Audio_ttsParamSet(&next);
    };
    SpeechHost host([](HostEvent &event) {
        if (event.info.type == STREAM_ELEMENT_TTS_DATA)
            sendNext();
    });
    const std::string last = "and that was all";
    for (double speed : {20, 1000}) {
        board::setSynthesisSpeed(speed);
        std::atomic<bool> isOver = false;
        // The size asked for follows the rate that the call before reported, as the texts change
        // between 8 and 16 kHz.
        std::thread speaker([&] {
            u32 isLast, rate = 16000;
            for (void *frame; !isOver; SAL_msleep(1))
                Audio_ttsSendData(&frame, rate / 25 * 2, &isLast, &rate);
        });
        for (u32 i = 0; i < 60; i++) {
            sendNext();
            SAL_msleep(i * 7 % 10);
        }
        // This thread must be gone before listen() starts, or it would take frames of the last
        // text.
        isOver = true;
        speaker.join();
        u32 count;
        {
            std::lock_guard guard(turns.lock); // an event may still be answered
            count = std::exchange(turns.count, 0);
        }
        const AUDIO_TTS_PRM final = request(last, AUDIO_TTS_PLAY);
        ASSERT_EQ(Audio_ttsParamSet(&final), 0);
        EXPECT_TRUE(soundsLike(listen(16000), speechOf(last, 16000))) << speed;
        std::lock_guard guard(turns.lock);
        // The next speed goes on with the turn where this one stopped; a 0 would keep sendNext
        // from sending.
        turns.count = count;
    }
}

TEST(Speech, RefusesWhatItCannotSpeak)
{
    SpeechHost host;
    const std::string text = "good morning", tooLong(20'481, 'x');
    AUDIO_TTS_PRM good = request(text, AUDIO_TTS_PLAY);
    // These values are out of range or unusual, but do not make the text fail. The JSON below
    // shows what becomes of them: a speed of 250 turns into 100, a rate of 22050 into 16000, an
    // rdn of 3 into 0, while a pitch of 0 stays.
    good.speed = 250;
    good.pitch = 0;
    good.rdn = 3;
    good.sampleRate = 22050;
    ASSERT_EQ(Audio_ttsParamSet(&good), 0);
    EXPECT_EQ(Audio_ttsParamSet(nullptr), -1);
    // The copy has the priority of the text being spoken, which would be enough to replace it. So
    // the refusal is due to the one thing that was changed.
    auto refuses = [&](auto change) {
        AUDIO_TTS_PRM bad = good;
        change(bad);
        EXPECT_EQ(Audio_ttsParamSet(&bad), -1);
    };
    refuses([](auto &prm) { prm.text = nullptr; });
    refuses([](auto &prm) { prm.textLen = 0; });
    refuses([&](auto &prm) { prm.text = tooLong.data(), prm.textLen = tooLong.size(); });
    refuses([](auto &prm) { prm.voice = nullptr; });
    refuses([](auto &prm) { prm.voice = "nobody"; });
    refuses([](auto &prm) { prm.encoding = nullptr; });
    // This one would end its string in the JSON and add a second volume.
    refuses([](auto &prm) { prm.encoding = "UTF8\",\"volume\": \"0"; });
    refuses([&](auto &prm) { prm.encoding = tooLong.c_str(); });
    // A start fails only if there is one, so the voice has to differ from that of the text being
    // spoken, whose session is open.
    board::failNext("StartBiz");
    refuses([](auto &prm) { prm.voice = "emberlina"; });
    // None of them has touched the text that is spoken.
    EXPECT_TRUE(soundsLike(listen(16000), speechOf(text, 16000)));
    const std::string json = board::lastSynthesisJson();
    for (const char *part : {"common_en.irf", "\"sample_rate\": 16000", "\"speed\": 100",
                             "\"volume\": 100", "\"pitch\": 0", "\"rdn\": 0"})
        EXPECT_NE(json.find(part), json.npos) << part;
}

TEST(Speech, GoesOnAfterFailures)
{
    SpeechHost host;
    const std::string text = "hello.";
    const AUDIO_TTS_PRM play = request(text, AUDIO_TTS_PLAY);
    board::failNext("StartBiz", 1, 7);
    EXPECT_EQ(Audio_ttsParamSet(&play), -1);
    const u32 heap = SAL_memTotalLen();
    // The request succeeds because the text is written later. The failure then shows as an end
    // without sound, so that a speaker does not wait for a text that will not come.
    for (u32 i = 0; i < 7; i++) {
        board::failNext("WriteData");
        ASSERT_EQ(Audio_ttsParamSet(&play), 0);
        EXPECT_TRUE(listen(16000).empty()) << "the speaker is told that nothing comes";
    }
    ASSERT_EQ(Audio_ttsParamSet(&play), 0);
    EXPECT_EQ(listen(16000).size(), speechOf(text, 16000).size());
    // Neither the failed texts nor the good one may leave memory behind.
    EXPECT_EQ(SAL_memTotalLen(), heap);
}

TEST(Speech, GetsNewSessionsEachDay)
{
    SpeechHost host;
    const std::string text = longText(600);
    const AUDIO_TTS_PRM file = request(text, AUDIO_TTS_TO_HOST);
    for (u32 i = 1; i <= 3; i++) {
        const size_t before = board::writtenTexts().size();
        ASSERT_EQ(Audio_ttsParamSet(&file), 0);
        // This is a day and two seconds, and it passes while the second text is under way. That
        // text keeps its session, which is stopped at its end; the third text starts a new one.
        // Hence one start and one stop after the second, two starts and one stop after the third.
        if (i == 2)
            board::advanceClock(86'402'000);
        ASSERT_TRUE(waitUntil([] {
            AUDIO_TTS_INFO *info;
            return Audio_ttsGetPrcoParam(&info) == 0 && info->playOver;
        }));
        EXPECT_EQ(writtenText(before), text) << "not cut off";
        EXPECT_EQ(board::callCount("StartBiz"), i == 3 ? 2U : 1U);
        EXPECT_EQ(board::callCount("StopBiz"), i == 1 ? 0U : 1U);
    }
}

TEST(Speech, ComesFromTheSpeaker)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    // The 25 equal letters give 1.25 s of one tone, long enough to fill the half second that is
    // measured.
    const std::string text = "aaaaaaaaaaaaaaaaaaaaaaaaa";
    ASSERT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, request(text, AUDIO_TTS_PLAY)), 0);
    const u32 hertz = board::speechTone('a');
    EXPECT_TRUE(waitUntil([&] {
        const board::PlayedSound sound = board::playedSound(0);
        // Half a second at most is taken from the end. As long as nothing has been played this is
        // 0, and the wait goes on.
        const size_t second = std::min<size_t>(sound.samples.size(), sound.sampleRate / 2);
        return second &&
               test::strength(std::span(sound.samples).last(second), hertz, sound.sampleRate) > 500;
    }));
    EXPECT_TRUE(waitUntil([] { return !g_stAudioDrvStatus.dnLine[0].ring.ttsActive; }));
}

// The start of the real speaker lines lets clips and texts compete for them, here with two
// channels.
TEST(Speech, TakesTheSpeakerByItsRank)
{
    TestHost host(108);
    host.para.audioAttr.chnCnt = 2;
    ASSERT_EQ(host.start(), 0);
    const std::vector<i16> tone = test::tone(700, 16000, 20 * 16000);
    AUDIO_PLAY_PRM clip = test::rawClip(tone);
    clip.audioPlayType = 2;
    clip.priority = 5;
    ASSERT_EQ(host.send(HOST_CMD_START_AUDIO_PLAY_BACK, 0, clip), 0);

    const std::string text = longText(100);
    const AUDIO_TTS_PRM equal = request(text, AUDIO_TTS_PLAY);
    AUDIO_TTS_PRM weaker = equal, broken = equal, forHost = request(text, AUDIO_TTS_TO_HOST);
    weaker.priority--;
    broken.voice = "nobody";
    // With this play type the text for the host leaves the clip alone; with type 2, further down,
    // it takes the synthesiser from the speaker that has it.
    forHost.playType = 1;
    EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, weaker), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, broken), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, forHost), 0);
    host.waitFor(STREAM_ELEMENT_TTS_DATA);
    const AUDIO_RING &first = g_stAudioDrvStatus.dnLine[0].ring;
    const AUDIO_RING &second = g_stAudioDrvStatus.dnLine[1].ring;
    // Two refusals and a text for the host have passed, and the clip still plays. A text that is
    // refused must not stop it first.
    EXPECT_TRUE(first.ringPlaying && !first.ttsActive);
    EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, equal), 0);
    EXPECT_TRUE(!first.ringPlaying && first.ttsActive);

    // There is one synthesiser: the speaker that loses it is free.
    EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 1, equal), 0);
    EXPECT_TRUE(!first.ttsActive && second.ttsActive);
    EXPECT_TRUE(waitUntil([] { // also when its thread has just found it speaking
        AUDIO_TTS_INFO *info;
        return Audio_ttsGetPrcoParam(&info) == 0 && info->readLen > 0;
    }));
    void *frame;
    u32 length, rate;
    EXPECT_EQ(Audio_drvGetTTSData(0, &frame, &length, &rate), -1);
    forHost.playType = 2;
    EXPECT_EQ(host.send(HOST_CMD_SET_TTS_PARAM, 0, forHost), 0);
    EXPECT_FALSE(first.ttsActive || second.ttsActive);
    EXPECT_EQ(host.waitFor(STREAM_ELEMENT_TTS_DATA).payload.size(),
              44 + speechOf(text, 16000).size() * 2);
}
