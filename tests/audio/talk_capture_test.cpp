// Who captures, for whom, and what happens when the device does not.
#include <gtest/gtest.h>

#include <cstring>

#include "board/device/control.h"
#include "tests/audio/talk_host.h"

namespace {

// Switches the listeners of the capture threads on and off (talk, loop-back, speech and dumps) and
// checks what each receives and when the input stops. Listeners are flags in the shared up-line
// state, and their output is read from the talk ring, the loop-back ring or a dump file. Different
// tones on the microphone and the line input show which input a recording came from. An input
// without listeners reports aiStopped, which the tests await before they rely on it being idle.
constexpr u32 frameSamples = 320;

/** Takes the next frames out of a loop-back ring, as the playback thread does. */
std::vector<i16> takeLoop(AUDIO_LOOP_RING &ring, u32 frames)
{
    std::vector<i16> samples;
    for (u32 i = 0; i < frames; i++) {
        // The capture thread moves wIdx, so both indices are compared under the ring's lock. Equal
        // indices mean an empty ring.
        auto isThere = [&] {
            std::lock_guard guard(ring.lock);
            return ring.rIdx != ring.wIdx;
        };
        if (!waitUntil(isThere)) {
            ADD_FAILURE() << "no frame " << i;
            break;
        }
        // Copied before rIdx moves on, because that step gives the slot back to the writer.
        auto *slot = reinterpret_cast<const i16 *>(ring.slot[ring.rIdx]);
        samples.insert(samples.end(), slot, slot + frameSamples);
        std::lock_guard guard(ring.lock);
        ring.rIdx = (ring.rIdx + 1) % ring.slotCnt;
    }
    return samples;
}

std::vector<i16> readSamples(const std::string &name)
{
    const std::vector<u8> bytes = readDump(name);
    // An odd last byte is dropped: 5 bytes give 2 samples.
    std::vector<i16> samples(bytes.size() / sizeof(i16));
    memcpy(samples.data(), bytes.data(), samples.size() * sizeof(i16));
    return samples;
}

bool hasTone(std::span<const i16> samples, u32 hertz)
{
    return test::strength(samples, hertz, AUDIO_TALK_RATE) > 3000;
}

} // namespace

TEST(TalkCapture, ServesTwoChannelsInEveryOrder)
{
    constexpr u32 voice = 400, line = 1000, seconds = 15;
    TalkHost host(100, 2);
    host.startTalk();
    board::appendSound(board::SoundInput::Microphone,
                       test::tone(voice, AUDIO_DEVICE_RATE, seconds * AUDIO_DEVICE_RATE));
    board::appendSound(board::SoundInput::Line,
                       test::tone(line, AUDIO_DEVICE_RATE, seconds * AUDIO_DEVICE_RATE));
    // The order covers a channel that starts beside a running one, one that stops while the other
    // goes on, both off, and both changing at once.
    for (auto [isMicrophoneOn, isLineOn] :
         {std::pair{0, 1}, {1, 1}, {0, 1}, {0, 0}, {1, 0}, {1, 1}, {1, 0}}) {
        SCOPED_TRACE(testing::Message() << isMicrophoneOn << isLineOn);
        host.microphone.loopEnable = isMicrophoneOn;
        host.lineInput.loopEnable = isLineOn;
        for (AUDIO_UPLINE_CHN *up : {&host.microphone, &host.lineInput}) {
            if (!up->loopEnable) {
                EXPECT_TRUE(waitUntil([&] { return up->aiStopped == 1; }));
                continue;
            }
            // The first frames may date from before this step, so they are taken out and ignored.
            takeLoop(up->loopRing, 5); // of before
            const std::vector<i16> heard = takeLoop(up->loopRing, 10);
            // Each ring must hold the tone of its own input and not that of the other.
            EXPECT_EQ(hasTone(heard, voice), up == &host.microphone);
            EXPECT_EQ(hasTone(heard, line), up == &host.lineInput);
        }
    }
}

TEST(TalkCapture, TellsOfADeviceThatStaysSilentAndGoesOn)
{
    TalkHost host;
    host.startTalk();
    // Two refused starts and 69 refused reads are enough for the error event. It must come once,
    // with a single dmesg, and talk has to flow afterwards.
    board::failNext("hd_audiocap_start", 2);
    board::failNext("vendor_audiocap_get", 69);
    host.beginTalk(AUDIO_ENC_TYPE_G711U);
    const HostEvent event = host.waitFor(STREAM_ELEMENT_SYS_ERROR);
    EXPECT_EQ(event.info.size, 0U);
    host.hear(640);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_SYS_ERROR).empty());
    EXPECT_EQ(std::ranges::count(board::shellCommands(), "dmesg"), 1);

    // An input that refuses to stop is asked again.
    board::failNext("hd_audiocap_stop", 2);
    host.microphone.stSdkTb.enable = 0;
    EXPECT_TRUE(waitUntil([&] { return host.microphone.aiStopped == 1; }));
    // 70 more refusals stay without an event, because stopping the input has ended the old count.
    // Were it carried on, these would bring a second event.
    board::failNext("vendor_audiocap_get", 70);
    host.beginTalk(AUDIO_ENC_TYPE_G711U);
    host.hear(640);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_SYS_ERROR).empty()) << "counted anew";
}

TEST(TalkCapture, FeedsSpeechBesideTalk)
{
    TalkHost host;
    host.startTalk();
    board::appendSound(board::SoundInput::Microphone,
                       test::tone(440, AUDIO_DEVICE_RATE, 5 * AUDIO_DEVICE_RATE));
    host.beginTalk(AUDIO_ENC_TYPE_G711U);
    host.microphone.kwsEnable = 1;
    host.microphone.dumpAsrAec.enable = 1;
    host.hear(25 * 320); // more than the buffers of a block hold
    host.microphone.kwsEnable = 0;
    // Talk must still arrive after speech has been switched off, as both use the same capture.
    host.hear(10 * 320);
    const std::vector<i16> speech = readSamples("Audio_16KAsrbeforeAlc_Chn0.pcm");
    ASSERT_GT(speech.size(), 20 * 640);
    EXPECT_NEAR(test::strength(speech, 440, AUDIO_DEVICE_RATE), 8000, 400);
}

TEST(TalkCapture, RecordsWhenNobodyListens)
{
    TalkHost host;
    host.startTalk();
    board::appendSound(board::SoundInput::Microphone,
                       test::tone(440, AUDIO_DEVICE_RATE, 5 * AUDIO_DEVICE_RATE));
    host.microphone.dumpPcm.enable = 1;
    EXPECT_TRUE(waitUntil([&] { return host.microphone.dumpPcm.count >= 10; }));
    host.microphone.dumpPcm.enable = 0;
    // Once the input has stopped, no more frames are written, so count and file size can be
    // compared.
    EXPECT_TRUE(waitUntil([&] { return host.microphone.aiStopped == 1; }));
    const std::vector<i16> recorded = readSamples("Audio_UpLine_chn0.pcm");
    EXPECT_EQ(recorded.size(), host.microphone.dumpPcm.count * frameSamples);
    EXPECT_TRUE(hasTone(recorded, 440));
}

TEST(TalkCapture, WaitsForALoopUntilThatIsSwitchedOff)
{
    TalkHost host;
    host.startTalk();
    AUDIO_LOOP_RING &ring = host.microphone.loopRing;
    // Frames not yet taken. Adding slotCnt keeps the difference from going below zero: with 8
    // slots, wIdx 1 and rIdx 6 give (1 + 8 - 6) % 8 = 3.
    auto waiting = [&] {
        std::lock_guard guard(ring.lock);
        return (ring.wIdx + ring.slotCnt - ring.rIdx) % ring.slotCnt;
    };
    host.beginTalk(AUDIO_ENC_TYPE_G711U);
    host.microphone.loopEnable = 1;
    // One slot stays free in a full ring, as equal indices already mean empty. Nobody reads here,
    // so the ring fills up to that point.
    EXPECT_TRUE(waitUntil([&] { return waiting() == ring.slotCnt - 1; }));
    host.microphone.loopEnable = 0;
    // Talk comes from the same capture thread, so hearing this much shows that the thread no
    // longer waits for room in the loop ring.
    host.hear(30 * 320); // more than came until now
    EXPECT_EQ(waiting(), ring.slotCnt - 1);
    host.microphone.loopEnable = 1;
    // The full ring was left as it was while switched off. Switching on has to empty it, or the
    // listener would get old sound and the writer would wait again.
    EXPECT_TRUE(waitUntil([&] { return waiting() < 5; })) << "begins anew";
}
