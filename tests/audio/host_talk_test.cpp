// Talk as a host has it: by its commands and rings alone.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>

#include "audio/audio_status.h"
#include "audio/check/audio_test_mode.h"
#include "audio/play/output.h"
#include "audio/signal/audio_volume.h"
#include "board/audio/control.h"
#include "board/device/control.h"
#include "dsp/audio.h"
#include "dsp/encode.h"
#include "platform/clock.h"
#include "platform/log4j.h"
#include "soc/log_service.h"
#include "tests/audio/talk_ring.h"
#include "tests/support/gate.h"
#include "tests/support/log.h"
#include "tests/support/sound.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"

namespace {

constexpr u32 deviceRate = 16000, talkRate = 8000;
constexpr u32 visitor = 440, resident = 1000, station = 700; // the tones in which they speak

constexpr AUDIO_ENABLE_PRM on = {1}, off = {0};

/** Lets somebody speak before an input, without an end. */
void speak(board::SoundInput input, u32 hertz)
{
    board::appendSound(input, test::tone(hertz, deviceRate, 20 * deviceRate));
}

/** A second of what an output plays from now on, without the half in which talk may begin. */
std::vector<i16> played(u32 device)
{
    // With 16000 samples a second, this waits for 24000 samples and returns the last 16000 of
    // them.
    constexpr u32 start = deviceRate / 2, end = start + deviceRate;
    board::clearPlayedSound(device);
    std::vector<i16> samples;
    EXPECT_TRUE(waitUntil([&] {
        samples = board::playedSound(device).samples;
        return samples.size() >= end;
    }));
    // More may have arrived between two looks, so the surplus is cut off and the result always has
    // the same length.
    samples.resize(end);
    return {samples.begin() + start, samples.end()};
}

class HostTalk : public testing::TestWithParam<AUDIO_ENC_TYPE> {};

test::Gate gate;
// Read by every thread that writes a log line, while the tests change it. Only the pointer is
// stored, so the text has to outlive its use, as string literals do.
std::atomic<const char *> heldText = ""; // of the log line whose writer waits there

} // namespace

/** In place of the board's, as on a device. */
i32 log4j_msg_write_with_type(i32 kind, i32 type, const char *module, const char *format, ...)
{
    // RTLD_NEXT finds the next definition of the same name after this one, which is the board's.
    // It is looked up once, at the first line that is logged.
    static const auto board = reinterpret_cast<decltype(&log4j_msg_write_with_type)>(
        dlsym(RTLD_NEXT, "log4j_msg_write_with_type"));
    char line[4096];
    va_list arguments;
    va_start(arguments, format);
    // Formatted here, because the text can only be compared once its arguments are filled in.
    // Longer lines are cut off at 4095 characters.
    vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    // The wait happens in the thread that logs, in the middle of whatever it is doing. That is how
    // a test stops a command or an audio thread at a known point.
    if (strstr(line, heldText))
        gate.pass();
    // The finished line is passed as an argument and not as a format, since it may contain percent
    // signs of its own.
    return board(kind, type, module, "%s", line);
}

TEST_P(HostTalk, GoesBothWaysWithoutGapOrEcho)
{
    const AUDIO_ENC_TYPE codec = GetParam();
    TestHost host(123);
    host.para.talkBackAudType = codec;
    ASSERT_EQ(host.start(), 0);
    speak(board::SoundInput::Microphone, visitor);
    ASSERT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    Talker talker(host.para.talkBackPool,
                  codeTalk(codec, test::tone(resident, talkRate, 20 * talkRate)));

    const std::vector<i16> sent = played(0);
    EXPECT_GT(test::strength(sent, resident, deviceRate), 4000);
    EXPECT_LT(test::unsteadiness(sent, resident, deviceRate), 0.1);
    // The visitor's own voice must not come back from the speaker at the door.
    EXPECT_LT(test::strength(sent, visitor, deviceRate), 40);

    // A busy machine loses captured blocks, but not every time.
    const u32 bytes = codec == AUDIO_ENC_TYPE_AAC ? 3200 : 12160;
    // The 1 is above the limit of 0.1, so that the loop runs at least once. After that the values
    // of the last try count.
    double stray = 1, level = 0, echo = 0;
    for (u32 tries = 0; tries < 5 && stray > 0.1; tries++) {
        host.send(HOST_CMD_SET_TALKBACK, 0, off);
        // Skips the frames of the try before. This is done while talk is off, so that only frames
        // of the new start follow behind the index.
        host.para.talkBackPool.HostRIdx = host.para.talkBackPool.DspWIdx;
        host.send(HOST_CMD_SET_TALKBACK, 0, on);
        const std::vector<i16> heard = decodeTalk(codec, hearTalk(host.para.talkBackPool, bytes));
        // Leaves out the first 0.4 s, 3200 samples, in which the sound may still settle.
        const auto steady = std::span(heard).subspan(talkRate * 2 / 5);
        level = test::strength(steady, visitor, talkRate);
        echo = test::strength(steady, resident, talkRate);
        stray = test::unsteadiness(steady, visitor, talkRate);
    }
    EXPECT_LT(stray, 0.1);
    EXPECT_GT(level, 4000);
    EXPECT_LT(echo, 80);
}
INSTANTIATE_TEST_SUITE_P(, HostTalk, testing::Values(AUDIO_ENC_TYPE_G711U, AUDIO_ENC_TYPE_AAC));

TEST(HostTalkStop, EndsWhatOnlyStarts)
{
    struct {
        u32 command;
        u32 chan;
        const char *text; // told in the midst of the start
    } cases[] = {
        {HOST_CMD_SET_TALKBACK, 0, "SDK TalkBack bEnable"},
        {HOST_CMD_SET_AUDIO_LOOPBACK, 1, "= AI chn"},
        {HOST_CMD_SET_DOOR_TALKTO_RESIDENT, 0, "= AI chn"},
        {HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, 0, "Capt Audio Start chan: 1"},
    };
    // All four commands get the same bytes, and each reads as much as its own record has. For the
    // loopback, {1, 0} at the front means enable on output 0.
    constexpr AUDIO_BRIDGE_PRM start = {1, 0, 1, 0, 1}, stop = {0, 0, 1, 0, 1}; // or a part of it
    TestHost host(123);
    host.para.audioAttr.chnCnt = 2;
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    // A start can only be held at a line that is really written, so the level has to let these
    // lines through.
    Log4j_setRecordLevel(LOG_LEVEL_INFO);
    for (auto [command, chan, text] : cases) {
        SCOPED_TRACE(text);
        auto send = [command, chan](AUDIO_BRIDGE_PRM prm) {
            // Everything is captured by value, because the closure is run after this call has
            // returned and its parameter is gone.
            return [=] { return TestHost::send(command, chan, prm); };
        };
        heldText = text;
        // The start is caught in the middle by its log line when the stop is sent. A stop that
        // looked only at what was already running would miss the rest of the start.
        test::expectInTurn(gate, send(start), send(stop));
        // Both channels are checked, since some of these commands work on an input and an output
        // of different numbers.
        for (u32 i : {0, 1}) {
            const AUDIO_DNLINE_CHN &down = g_stAudioDrvStatus.dnLine[i];
            EXPECT_FALSE(g_stAudioDrvStatus.upLine[i].isListenedTo()) << i;
            EXPECT_FALSE(down.sdkTbActive || down.loopbackActive || down.stAudTbDn.active) << i;
        }
    }
}

TEST(HostTalkStop, EndsARecordingThatOnlyStarts)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    // One full round comes first, because the line at which the start is to be held is written
    // only from the second start on.
    ASSERT_EQ(host.send(HOST_CMD_START_DVPR_REGIST), 0); // the first one tells nothing
    ASSERT_EQ(host.send(HOST_CMD_STOP_DVPR_REGIST), 0);
    Log4j_setRecordLevel(LOG_LEVEL_WARN);
    heldText = "Dvpr has been init";
    test::expectInTurn(
        gate, [] { return TestHost::send(HOST_CMD_START_DVPR_REGIST); },
        [] { return TestHost::send(HOST_CMD_STOP_DVPR_REGIST); });
    EXPECT_FALSE(g_stAudioDrvStatus.upLine[0].isListenedTo());

    const AUDIO_TEST_AI file = {0, 0, 50, "/tmp/microphone.pcm"};
    auto test = [&](u32 code) {
        // The code is copied, as it is a parameter of the outer lambda. The file may be referred
        // to, since it lives until the end of the test.
        return [&, code] { return TestHost::send(HOST_CMD_TEST, 0, AUDIO_TEST_PRM{code, &file}); };
    };
    heldText = "TEST  Ai chn";
    test::expectInTurn(gate, test(AUDIO_TEST_AI_START), test(AUDIO_TEST_AI_STOP));
    EXPECT_NE(Audio_drvTestIsAiTestMode(), 0);
}

TEST(HostTalkStop, HoldsBackTheFrameThatIsOnItsWay)
{
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    Log4j_setRecordLevel(LOG_LEVEL_INFO);
    AUDIO_UPLINE_CHN &microphone = g_stAudioDrvStatus.upLine[0];
    microphone.dumpStream.enable = 1; // tells of the first coded frame
    heldText = "saving data to";
    // Closed before talk starts, or the first frame could slip through before anybody waits for
    // it.
    gate.close();
    ASSERT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    ASSERT_TRUE(gate.awaitCaller());
    // The audio thread is still held with a coded frame in its hands. The stop has to return
    // nevertheless.
    EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, off), 0);
    // A mark that the thread overwrites when it goes on. Without it the index below might be
    // checked too early and be 0 merely because the held frame had not got that far.
    microphone.dupAudThrTime = ~0U;
    gate.open();
    EXPECT_TRUE(waitUntil([&] { return microphone.dupAudThrTime != ~0U; }));
    // The frame was coded before the stop but would be delivered after it. It must not reach the
    // host.
    EXPECT_EQ(host.para.talkBackPool.DspWIdx, 0U);
}

TEST(HostTalkStart, RefusesACodecThatNobodyCodes)
{
    TestHost host(123);
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    ENCODER_PARAM stream = {};
    stream.streamType = ENCODER_STREAM_AUDIO;
    for (u32 codec : {u32{0}, u32{99}, u32{AUDIO_ENC_TYPE_MP3}}) {
        host.para.talkBackAudType = host.para.streamAudType = codec;
        EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), -1) << codec;
        // Switching off succeeds even though switching on was refused, so a host can clean up
        // without knowing the outcome.
        EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, off), 0) << codec;
        EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_PARAM, 0, stream), -1) << codec;
    }
    EXPECT_FALSE(g_stAudioDrvStatus.upLine[0].isListenedTo());
    // Three codecs with two refused commands each, talk-back and the stream. Switching off adds no
    // line.
    EXPECT_EQ(test::logged("is not supported"), 6U);
}

TEST(HostTalkAlone, IsLiveAgainAfterAPauseOfItsSender)
{
    constexpr u32 frameTime = 20;
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    TALKBACK_POOL &pool = host.para.talkBackPool;
    // How far the speaker is behind the sender, in milliseconds: the frames not yet fetched from
    // the pool, at 20 ms each, and the sound that is already ahead at the output.
    auto delay = [&] {
        const u32 reader = std::atomic_ref(pool.DspRIdx);
        // The count is added before the subtraction, so the unsigned difference does not wrap
        // below 0 when the writer has started over at the front of the pool.
        return (pool.HostWIdx + TALKBACK_FRAME_CNT - reader) % TALKBACK_FRAME_CNT * frameTime +
               dsp::soundAhead(0, 0);
    };
    const u32 start = SysHal_drvGettime();
    u32 sent = 0;
    // Moves only the write index, as many frames as the clock allows. After a pause of 500 ms it
    // catches up with 25 frames at once, like a sender whose data was held up.
    auto talkOn = [&] { // all that was said until now
        for (; sent * frameTime < SysHal_drvGettime() - start; sent++)
            std::atomic_ref(pool.HostWIdx) = (pool.HostWIdx + 1) % TALKBACK_FRAME_CNT;
        return delay();
    };
    EXPECT_TRUE(waitUntil([&] { return talkOn() > 0 && sent > 20; }));
    SAL_msleep(500);
    // The frames of the pause have just arrived together, so nearly all of the 500 ms is waiting
    // now.
    EXPECT_GT(talkOn(), 400U);
    // The sender goes on in real time, so playing at normal speed would keep the delay forever. It
    // falls below 100 ms only if the backlog is skipped.
    EXPECT_TRUE(waitUntil([&] { return talkOn() < 100; }));
}

TEST(HostBridge, JoinsDoorAndStationWhileTalkGoesOn)
{
    TestHost host(108); // which alone can mix both for the speaker
    host.para.audioAttr.chnCnt = 2;
    ASSERT_EQ(host.start(), 0);
    speak(board::SoundInput::Microphone, visitor);
    speak(board::SoundInput::Line, station);
    Talker talker(host.para.talkBackPool,
                  codeTalk(AUDIO_ENC_TYPE_G711U, test::tone(resident, talkRate, 20 * talkRate)));
    AUDIO_AMER_PRM mixer = {{}, {1, 5, 2, 3, 4, 6}, 7, 100};
    ASSERT_EQ(host.send(HOST_CMD_SET_AMER_PARAM, 0, mixer), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_AUDIO_MIX, 0), 0);
    // Mixing is refused on the second channel, although this host has two.
    EXPECT_EQ(host.send(HOST_CMD_START_AUDIO_MIX, 1), -1);

    ASSERT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    AUDIO_BRIDGE_PRM bridge = {1, 0, 1, 0, 1};
    ASSERT_EQ(host.send(HOST_CMD_SET_DOOR_TALKTO_RESIDENT, 0, bridge), 0);
    // Output 0 is at the door and output 1 indoors. They are recorded one after the other, while
    // all three voices go on.
    const std::vector<i16> door = played(0), indoors = played(1);
    // The limits are lower than for talk alone, as the sounds share the output here.
    EXPECT_GT(test::strength(door, station, deviceRate), 2000);
    EXPECT_GT(test::strength(door, resident, deviceRate), 2000);
    EXPECT_GT(test::strength(indoors, visitor, deviceRate), 2000);
    const std::vector<i16> heard =
        decodeTalk(AUDIO_ENC_TYPE_G711U, hearTalk(host.para.talkBackPool, 8000));
    EXPECT_GT(test::strength(heard, visitor, talkRate), 2000);

    bridge.bEnable = 0;
    ASSERT_EQ(host.send(HOST_CMD_SET_DOOR_TALKTO_RESIDENT, 0, bridge), 0);
    // Only the bridge has ended. What the door still plays must hold nothing of the station.
    EXPECT_LT(test::strength(played(0), station, deviceRate), 80);
}

TEST(HostLoop, DoesNotHoldUpTalkWhenItsOutputPlaysAnotherInput)
{
    TestHost host(123);
    host.para.audioAttr.chnCnt = 2;
    ASSERT_EQ(host.start(), 0);
    speak(board::SoundInput::Microphone, visitor);
    ASSERT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 0, AUDIO_LOOPBACK_PRM{1, 0}), 0);
    // The second loop takes output 0 from the first, whose sound is then no longer fetched by
    // anybody.
    ASSERT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 1, AUDIO_LOOPBACK_PRM{1, 0}), 0);
    ASSERT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    constexpr u32 bytes = 2 * talkRate; // more than the loop's ring holds
    // These are 2 s of G.711. If the abandoned loop blocked the capture once its ring was full,
    // the rest of them would never arrive.
    EXPECT_EQ(hearTalk(host.para.talkBackPool, bytes).size(), bytes);
}

TEST(HostLoop, MovesToTheOutputThatWasAskedForLast)
{
    TestHost host(123);
    host.para.audioAttr.chnCnt = 2;
    ASSERT_EQ(host.start(), 0);
    speak(board::SoundInput::Microphone, visitor);
    auto loop = [&](u32 input, u32 output, u32 enable) {
        return host.send(HOST_CMD_SET_AUDIO_LOOPBACK, input, AUDIO_LOOPBACK_PRM{enable, output});
    };
    auto isHeard = [](u32 output) { // a busy machine loses captured blocks, but not every time
        // Each try clears the output and listens to a fresh second and a half, so one lost block
        // does not decide the result.
        return waitUntil([&] {
            const std::vector<i16> sound = played(output);
            return test::strength(sound, visitor, deviceRate) > 2000 &&
                   test::unsteadiness(sound, visitor, deviceRate) < 0.1;
        });
    };
    EXPECT_EQ(loop(0, 0, 1), 0);
    // The same input is sent to another output without a stop in between. This moves the loop, so
    // the later stop for output 0 finds nothing to end but still answers 0.
    EXPECT_EQ(loop(0, 1, 1), 0);
    EXPECT_TRUE(isHeard(1));
    EXPECT_EQ(loop(0, 0, 0), 0) << "of the old one, late";
    EXPECT_TRUE(isHeard(1));

    // A late stop does not concern another input either.
    speak(board::SoundInput::Line, visitor);
    // Input 1 now has output 1, and it carries the same tone so that isHeard() works for it too.
    // The stop that follows names the right output but the wrong input.
    EXPECT_EQ(loop(1, 1, 1), 0);
    EXPECT_EQ(loop(0, 1, 0), 0);
    EXPECT_TRUE(isHeard(1));
}

TEST(HostStream, CarriesTheVisitorAndThenTheStation)
{
    TestHost host(123);
    host.para.audioAttr.chnCnt = 2;
    host.para.streamAudType = AUDIO_ENC_TYPE_G711A;
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    speak(board::SoundInput::Microphone, visitor);
    speak(board::SoundInput::Line, station);
    ENCODER_PARAM stream = {};
    stream.streamType = ENCODER_STREAM_AUDIO;
    ASSERT_EQ(host.send(HOST_CMD_SET_ENCODE_PARAM, 0, stream), 0);
    // Waits for more than 20000 bytes behind the given place in the pool, then takes the sound out
    // of their RTP packets.
    auto soundFrom = [&](u32 start) {
        constexpr u32 length = 20000;
        EXPECT_TRUE(waitUntil([&] { return host.live(0, 0, start).size() > length; }));
        return joinPackets(test::streamReader().readRtpSound(host.live(0, 0, start)), false);
    };
    const std::vector<u8> sound = soundFrom(0);
    const std::vector<i16> samples = decodeTalk(AUDIO_ENC_TYPE_G711A, sound);
    EXPECT_GT(test::strength(samples, visitor, talkRate), 3000);

    // The manager talks with the station: its words take the visitor's place.
    ASSERT_EQ(host.send(HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, 0, on), 0);
    SAL_msleep(100);
    const std::vector<u8> recording =
        joinPackets(test::streamReader().readProgramStream(host.recorded(0, 0)), false);
    // Live stream and recording are packed differently but have to carry the same coded bytes. The
    // recording must be at least as long as `sound` here.
    EXPECT_TRUE(std::ranges::equal(std::span(recording).first(sound.size()), sound));
    // Reading starts at the present end of the pool, so nothing from before the switch is
    // measured.
    const std::vector<i16> later =
        decodeTalk(AUDIO_ENC_TYPE_G711A, soundFrom(host.para.netPool[0][0].wIdx));
    EXPECT_GT(test::strength(later, station, talkRate), 3000);
    EXPECT_LT(test::strength(later, visitor, talkRate), 80);
}

TEST(HostStream, IsSilentAfterEachStop)
{
    TestHost host(123);
    host.para.streamAudType = AUDIO_ENC_TYPE_G711A;
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    const AUDIO_UPLINE_CHN &microphone = g_stAudioDrvStatus.upLine[0];
    ENCODER_PARAM stream = {};
    stream.streamType = ENCODER_STREAM_AUDIO_VIDEO;
    // Nothing runs yet. This stop is accepted, but it must not hold back the parameters that
    // follow.
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_PARAM, 0, stream), 0);
    EXPECT_TRUE(microphone.isListenedTo()) << "a stop before that has ended nothing";
    // After a stop, parameters alone do not bring the sound back. The second round shows that a
    // repeated stop changes nothing about that.
    for (u32 round = 0; round < 2; round++) {
        EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE), 0);
        EXPECT_FALSE(microphone.isListenedTo());
        EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_PARAM, 0, stream), 0);
        EXPECT_FALSE(microphone.isListenedTo()) << "until the next start";
    }

    // Another thread stops it while a line of the start is being written.
    Log4j_setRecordLevel(LOG_LEVEL_INFO);
    stream.streamType = ENCODER_STREAM_AUDIO; // begins with its parameters each time
    constexpr struct {
        u32 command;
        const char *text;
    } starts[] = {
        {HOST_CMD_SET_ENCODE_PARAM, "bNeedAud: 1"},
        {HOST_CMD_START_ENCODE, "no need HOST_CMD_START_ENCODE"},
        {HOST_CMD_START_ENCODE, "cmd: 0x80020001"},
    };
    for (auto [command, text] : starts) {
        SCOPED_TRACE(text);
        heldText = text;
        gate.close();
        auto start = std::async(std::launch::async, [&] { return host.send(command, 0, stream); });
        EXPECT_TRUE(gate.awaitCaller());
        auto stop = std::async(std::launch::async, [&] { return host.send(HOST_CMD_STOP_ENCODE); });
        // Gives the stop time to overtake the held start. It may just as well be waiting for it,
        // so the outcome is not looked at; the gate is opened in either case.
        stop.wait_for(std::chrono::milliseconds(100));
        gate.open();
        EXPECT_EQ(start.get(), 0);
        EXPECT_EQ(stop.get(), 0);
        // Checked only when both commands have returned. Whatever their order inside, the stop was
        // the later one and has to win.
        EXPECT_FALSE(microphone.isListenedTo());
    }
}

TEST(HostStream, CarriesNoneOfTheRingsThatEndOrAreStopped)
{
    TestHost host(123);
    host.para.streamAudType = AUDIO_ENC_TYPE_G711A;
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    board::appendSound(board::SoundInput::Microphone, {}); // a silent room
    ENCODER_PARAM stream = {};
    stream.streamType = ENCODER_STREAM_AUDIO;
    ASSERT_EQ(host.send(HOST_CMD_SET_ENCODE_PARAM, 0, stream), 0);
    // Waits until the stream has grown by this many bytes from now on. At one byte per sample,
    // 8000 of them are about a second.
    auto hear = [&](u32 length) {
        const u32 start = host.para.netPool[0][0].wIdx;
        EXPECT_TRUE(waitUntil([&] { return host.live(0, 0, start).size() > length; }));
    };
    const std::vector<i16> clip = test::tone(resident, talkRate, talkRate);
    // The first ring runs to its end, as the clip lasts 1 s and about 2.5 s of stream are awaited.
    // The second one is stopped about halfway.
    for (bool isStopped : {false, true}) {
        ASSERT_EQ(host.send(HOST_CMD_START_AUDIO_PLAY_BACK, 0, test::rawClip(clip, talkRate)), 0);
        hear(talkRate / 2);
        if (isStopped) {
            EXPECT_EQ(host.send(HOST_CMD_STOP_AUDIO_PLAY_BACK, 0), 0);
        }
        hear(2 * talkRate);
    }
    const std::vector<i16> samples =
        decodeTalk(AUDIO_ENC_TYPE_G711A,
                   joinPackets(test::streamReader().readRtpSound(host.live(0, 0)), false));
    // Taken over the whole stream, both rings included. A tone that got into it anywhere would
    // spread the values far wider than this.
    const auto [least, most] = std::ranges::minmax(samples);
    EXPECT_LT(most - least, 200);
}

TEST(HostStream, CarriesNoStationWhereThereIsNone)
{
    TestHost host(127);
    host.para.audioAttr.chnCnt = 2;
    host.para.encChnCnt = 0;
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, 0, on), 0);
    SAL_msleep(500);
    // Talk with the station is switched on all the same, but in half a second nothing may be
    // written to a pool that is not there. The reason is told once and not for each frame.
    EXPECT_EQ(test::logged("SystemPrm_writeToNetPool"), 0U);
    EXPECT_EQ(test::logged("there is no stream"), 1U);
}

TEST(HostTalkFailure, IsToldOnceAndThenTalkGoesOn)
{
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    speak(board::SoundInput::Microphone, visitor);
    Talker talker(host.para.talkBackPool,
                  codeTalk(AUDIO_ENC_TYPE_G711U, test::tone(resident, talkRate, 20 * talkRate)));
    // Arranged before talk begins, so that both directions meet their failures on the way up and
    // have to recover without another command.
    board::failNext("hd_audiocap_start", 2);
    board::failNext("vendor_audiocap_get", 69);
    board::failNext("hd_audioout_start", 3);
    ASSERT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    host.waitFor(STREAM_ELEMENT_SYS_ERROR);
    EXPECT_GT(test::strength(played(0), resident, deviceRate), 4000);
    const std::vector<i16> heard =
        decodeTalk(AUDIO_ENC_TYPE_G711U, hearTalk(host.para.talkBackPool, 8000));
    EXPECT_GT(test::strength(heard, visitor, talkRate), 4000);
    // waitFor() has taken the one event. A second one would mean that the error is told again with
    // later failures.
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_SYS_ERROR).empty());
}
