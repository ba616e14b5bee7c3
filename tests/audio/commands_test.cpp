// What the host's commands leave behind for the threads, and what they refuse.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "audio/audio_control.h"
#include "audio/audio_status.h"
#include "audio/audio_tsk.h"
#include "audio/stream_sound.h"
#include "audio/talk/stream_carriers.h"
#include "board/audio/control.h"
#include "board/device/control.h"
#include "pack/adts.h"
#include "platform/clock.h"
#include "tests/support/log.h"
#include "tests/support/sound.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// The tests read the driver's global record directly, since the answer to a command does not tell
// what it has changed there.
AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;

constexpr AUDIO_ENABLE_PRM on = {1}, off = {0};

/** Plays a tone of a second as a ring. */
i32 ring(u32 chan, u32 hertz = 500)
{
    const std::vector<i16> samples = test::tone(hertz, 8000, 8000);
    return TestHost::send(HOST_CMD_START_AUDIO_PLAY_BACK, chan, test::rawClip(samples, 8000));
}

} // namespace

TEST(AudioStart, GoesOnAfterAFailure)
{
    TestHost host(123);
    EXPECT_EQ(ring(0), -1) << "before the start";
    // Each round lets another step of the start fail, so that the next start has to cope with what
    // the broken-off one left behind. Until a start succeeds, a ring has to be refused.
    for (const char *function :
         {"/dev/DDM/sound 0x401C5307", "hd_audioout_open", "ZOR_AGC_Create"}) {
        board::failNext(function);
        EXPECT_EQ(host.start(), -1);
        EXPECT_EQ(ring(0), -1);
    }
    ASSERT_EQ(host.start(), 0);
    // Four starts have been tried by now, three that failed and one that succeeded. A count of 3
    // therefore means that at least one of them did without opening the capture device.
    EXPECT_EQ(board::callCount("hd_audiocap_open"), 3U) << "the device was there already";
    ASSERT_EQ(ring(0), 0);
    EXPECT_EQ(host.waitFor(STREAM_ELEMENT_AUDIO_PLAY_END).as<AUDIO_PLAY_END_INFO>().playEnd, 1U);
    EXPECT_FALSE(board::playedSound(0).samples.empty()) << "on another output";
    EXPECT_EQ(ring(1), -1) << "not asked for";

    // Another start changes nothing under the running threads.
    host.send(HOST_CMD_SET_TALKBACK, 0, on);
    // Both calls answer 0 while talk-back is on. The flag that is read after them shows that
    // neither has reset the record that the threads use.
    ASSERT_EQ(Audio_tskDeInit(), 0);
    ASSERT_EQ(Audio_tskInit(), 0);
    EXPECT_EQ(status.upLine[0].stSdkTb.enable, 1U);
}

TEST(AudioStart, FollowsHostAndBoard)
{
    TestHost host(130); // has an equaliser, and no inputs
    host.para.audioAttr = {.present = 1, .chnCnt = 9, .workMode = 1, .codeType = 0};
    ASSERT_EQ(host.start(), 0);
    // The host asked for 9 channels in chnCnt. The number is cut down to the maximum instead of
    // making the start fail.
    EXPECT_EQ(status.stAudAttr.chnNum, AUDIO_CHN_MAX);
    EXPECT_EQ(status.eqEnabled, 1U);
    EXPECT_EQ(status.upLine[0].aiVolume, 7U);
    EXPECT_EQ(status.upLine[1].aiVolume, 6U);
    EXPECT_EQ(status.aoVolumeTalk, 6U);
    EXPECT_EQ(status.upLine[0].aiStopped, 0U) << "no capture thread";
}

TEST(AudioStart, LeavesOutWhatTheHostDoesNotWant)
{
    TestHost host(123);
    // The empty record also clears the flag that says sound is present. The start still has to
    // succeed, but without opening an output.
    host.para.audioAttr = {};
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(board::callCount("hd_audioout_open"), 0U);
    EXPECT_EQ(ring(0), -1);
    EXPECT_EQ(Audio_drvDecPreviewStart(0), 0) << "its pictures are shown all the same";
}

TEST(AudioThreads, RestUntilTheyAreNeeded)
{
    TestHost host(108);
    host.para.audioAttr.chnCnt = 2;
    ASSERT_EQ(host.start(), 0);
    // Adds up the voluntary context switches of the threads with "DSP_Audio" in their name. Linux
    // counts one whenever a thread goes to sleep by itself, so a thread that polls shows up here
    // even if it does next to nothing.
    auto countWakeUps = [] {
        u32 sum = 0;
        for (const auto &task : std::filesystem::directory_iterator("/proc/self/task")) {
            std::ifstream file(task.path() / "status");
            std::string line, name;
            std::getline(file, name);
            // The empty loop stops with the wanted line still in `line`. The count of involuntary
            // switches does not match, as its name begins with "nonvoluntary".
            while (std::getline(file, line) && !line.starts_with("voluntary_ctxt_switches"))
                continue;
            if (name.find("DSP_Audio") != name.npos)
                sum += std::stoul(line.substr(line.find('\t')));
        }
        return sum;
    };
    // All audio threads together may wake up fewer than 5 times in half a second. A single one
    // that polled every 20 ms would already come to 25.
    auto isQuiet = [&] {
        const u32 start = countWakeUps();
        SAL_msleep(500);
        return countWakeUps() < start + 5;
    };
    // Tried again and again, because the threads may still be busy with the start during the first
    // half second.
    EXPECT_TRUE(waitUntil(isQuiet));
    EXPECT_EQ(ring(1), 0);
    EXPECT_EQ(host.waitFor(STREAM_ELEMENT_AUDIO_PLAY_END).as<AUDIO_PLAY_END_INFO>().playEnd, 1U);
    EXPECT_TRUE(waitUntil(isQuiet)) << "when the output is closed";
    EXPECT_EQ(status.dnLine[1].curSource, AUDIO_CUR_NONE);
}

TEST(AudioCommands, NeedTheirRecordAndAChannel)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    // These are sent without a record. Each one has to refuse that before it reads any parameter.
    for (u32 cmd : {HOST_CMD_TEST, HOST_CMD_SET_TALKBACK, HOST_CMD_START_AUDIO_PLAY_BACK,
                    HOST_CMD_START_AUDIO_RECORD, HOST_CMD_SET_AI_VOLUME, HOST_CMD_SET_AO_VOLUME,
                    HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, HOST_CMD_SET_DOOR_TALKTO_RESIDENT,
                    HOST_CMD_SET_AI_VOLUMETEST, HOST_CMD_SET_AO_VOLUMETEST, HOST_CMD_SET_TTS_PARAM,
                    HOST_CMD_SET_SPEECH_RECOG_PARAM, HOST_CMD_START_AUDIO_BROADCAST,
                    HOST_CMD_STOP_AUDIO_BROADCAST, HOST_CMD_SET_AMER_PARAM})
        EXPECT_EQ(host.send(cmd), -1) << std::hex << cmd;
    // Here the records are present. What is lacking is the second channel, which other tests get
    // by setting chnCnt to 2.
    EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 1, on), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 0, AUDIO_LOOPBACK_PRM{1, 1}), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, 0, on), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_DOOR_TALKTO_RESIDENT, 0, AUDIO_BRIDGE_PRM{1, 0, 1, 0, 1}), -1);
    // A refused command must not leave the microphone running for a listener that never came.
    EXPECT_FALSE(status.upLine[0].isListenedTo());
}

TEST(AudioCommands, OnlyHearTheHostWithACodecThatTalkIsTooSlowFor)
{
    TestHost host(123);
    host.para.talkBackAudType = AUDIO_ENC_TYPE_G722;
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
    EXPECT_EQ(status.dnLine[0].sdkTbActive, 1U);
    EXPECT_EQ(status.upLine[0].stSdkTb.enable, 0U);
}

TEST(AudioCommands, SetVolumes)
{
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    // The record names the input, not the channel of the command: this one is sent on channel 1
    // and changes input 0. The volume of 12 is cut down to 10.
    EXPECT_EQ(host.send(HOST_CMD_SET_AI_VOLUME, 1, AUDIO_AI_VOLUME{0, 12}), 0);
    EXPECT_EQ(status.upLine[0].aiVolume, 10U);
    EXPECT_EQ(host.send(HOST_CMD_SET_AI_VOLUME, 0, AUDIO_AI_VOLUME{1, 3}), 0);
    EXPECT_EQ(status.upLine[0].aiVolume, 10U);
    EXPECT_EQ(status.upLine[1].aiVolume, 3U);
    EXPECT_EQ(host.send(HOST_CMD_SET_AI_VOLUME, 0, AUDIO_AI_VOLUME{2, 3}), -1);

    EXPECT_EQ(host.send(HOST_CMD_SET_AO_VOLUME, 0, AUDIO_AO_VOLUME{0, 12, AUDIO_RING_VOLUME}), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_AO_VOLUME, 0, AUDIO_AO_VOLUME{0, 2, AUDIO_TALK_VOLUME}), 0);
    // The third value has to be one of the known kinds of volume. With 3 the command fails, and
    // both volumes keep what they had, 10 and 2.
    EXPECT_EQ(host.send(HOST_CMD_SET_AO_VOLUME, 0, AUDIO_AO_VOLUME{0, 5, 3}), -1);
    EXPECT_EQ(status.aoVolumeRing, 10U);
    EXPECT_EQ(status.aoVolumeTalk, 2U);
}

TEST(AudioCommands, GiveEachMixedSourceItsOwnPriority)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_AMER_PARAM, 0, AUDIO_AMER_PRM{{}, {6, 5, 4, 3, 2, 1}, 8, 50}),
              0);
    EXPECT_EQ(status.stAmer[0].priority[AUDIO_MIX_LOOPBACK], 1U);
    EXPECT_EQ(status.stAmer[0].subVolume, 50U);
    // The number 7 appears twice in this list. The record is refused as a whole, so the main
    // volume below is still 8 and not the 1 that came with it.
    EXPECT_EQ(host.send(HOST_CMD_SET_AMER_PARAM, 0, AUDIO_AMER_PRM{{}, {7, 8, 7, 1, 2, 3}, 1, 1}),
              -1);
    EXPECT_EQ(status.stAmer[0].mainVolume, 8U);
}

TEST(StreamCarriers, AreThoseOfTheHostsStreams)
{
    TestHost host(123);
    host.para.encChnCnt = 2;
    host.addPools();
    host.para.mainPackFlag = STREAM_PACK_PS;
    host.para.subPackFlag = STREAM_PACK_RTP;
    // Takes the pool from a single stream, to see further down that such a stream gets no packer.
    host.para.netPool[1][1].TotalLen = 0;
    ASSERT_EQ(host.start(), 0);
    const AUDIO_UPLINE_CHN &up = status.upLine[0];
    // Switches one stream of one device; a type of 0 takes its sound away again.
    auto set = [](u32 dev, u32 stream, u32 type) {
        ENCODER_PARAM prm = {};
        prm.streamType = type;
        EXPECT_EQ(Audio_drvAudStreamInfoSet(dev, stream, &prm), 0);
    };
    // Puts both flags into one number: 1 is PS alone, 2 is RTP alone and 3 is both.
    auto packers = [&] { return up.stAudTb.psPack | up.stAudTb.rtpPack << 1; };
    set(2, 0, ENCODER_STREAM_AUDIO); // the USB camera
    EXPECT_EQ(up.stAudTb.enable, 0U);
    set(0, 2, ENCODER_STREAM_AUDIO_VIDEO);
    EXPECT_EQ(packers(), 2U) << "as the pictures of a third stream";
    EXPECT_EQ(up.stAudTb.enable, 1U);
    set(1, 0, ENCODER_STREAM_AUDIO);
    // The main stream adds PS to the RTP of the third stream, so 1 | 2 gives 3.
    EXPECT_EQ(packers(), 3U);
    set(0, 2, 0);
    set(1, 1, ENCODER_STREAM_AUDIO);
    // The third stream has gone and took RTP with it. Stream 1 would bring RTP back, but its pool
    // has no length, so only the PS of the main stream is left.
    EXPECT_EQ(packers(), 1U) << "without a pool";

    Audio_drvEncPackStop(0);
    // Working out the flags anew must not undo the stop, although a stream still wants sound. Only
    // the start below switches it on again, with nothing set anew.
    Audio_drvUpdateTbPackFlag(0);
    EXPECT_EQ(up.stAudTb.enable, 0U) << "a stop holds";
    Audio_drvEncPackStart(0);
    EXPECT_EQ(up.stAudTb.enable, 1U);
    set(1, 0, 0);
    set(1, 1, 0);
    EXPECT_EQ(up.stAudTb.enable, 0U);
}

TEST(DecodePreview, RefusesWhatHasNoRoomAndDropsOldSound)
{
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    AUDIO_STREAM_SOUND &sound = status.dnLine[0].stAudTbDn;
    const u8 bytes[2049] = {};
    // The answer is 0 when the frame was taken, 2 when there is no room for it now and -1 when it
    // can't be played at all.
    auto send = [&](u32 codec, u32 len) {
        const AUDIO_TB_DATA frame = {0, codec, bytes, len};
        return Audio_drvTBDataExchange(0, &frame);
    };
    EXPECT_EQ(send(0x7111, 2048), 0); // nobody plays it yet
    EXPECT_EQ(sound.enType, AUDIO_ENC_TYPE_G711A);
    // The 2048 bytes before have filled the buffer to the brim, so a single byte more is turned
    // away and the fill stays as it was.
    EXPECT_EQ(send(0x7111, 1), 2);
    EXPECT_EQ(sound.fill, 2048U);
    // Another codec drops what is waiting, since the buffer holds bytes of one codec at a time.
    // That is why 100 bytes find room in a full buffer and the fill is then 100, not 2148.
    EXPECT_EQ(send(0x7110, 100), 0);
    EXPECT_EQ(sound.enType, AUDIO_ENC_TYPE_G711U);
    EXPECT_EQ(sound.fill, 100U);
    EXPECT_EQ(send(0x1234, 100), -1);
    EXPECT_EQ(Audio_drvDecPreviewStop(0), 0);
    EXPECT_EQ(sound.fill, 0U);
    EXPECT_EQ(Audio_drvTBDataExchange(2, nullptr), -1);

    // A frame of AAC has room however long it is, also when the end of the last one waits.
    std::vector<u8> longest(8191);
    // The length in an ADTS header has 13 bits and counts the header too, so 8191 bytes is the
    // longest frame there is. The payload is what remains of them after the header.
    const auto header = dsp::makeAdtsHeader(48000, 6, longest.size() - dsp::adtsHeaderSize);
    std::ranges::copy(header, longest.begin());
    const AUDIO_TB_DATA frame = {0, 0x2001, longest.data(), u32(longest.size())};
    EXPECT_EQ(Audio_drvTBDataExchange(0, &frame), 0);
    // False here means that there is no need to wait: the next frame of the same length still goes
    // in. After that one the answer turns to true.
    EXPECT_FALSE(dsp::canWaitForRoom(frame));
    EXPECT_EQ(Audio_drvTBDataExchange(0, &frame), 0);
    EXPECT_TRUE(dsp::canWaitForRoom(frame));
    // Waiting would be in vain, because 5000 bytes of this codec are more than the 2048 that an
    // empty buffer takes.
    EXPECT_FALSE(dsp::canWaitForRoom({0, 0x7111, longest.data() + 100, 5000})) << "never fits";
    EXPECT_EQ(Audio_drvDecPreviewStop(0), 0);

    // Short ones sound as long as others: 64 ms.
    const auto quiet = dsp::makeAdtsHeader(16000, 1, 10);
    std::ranges::copy(quiet, longest.begin());
    // The 17 bytes are 7 of header and 10 of payload. What the longest frame had behind them is
    // not looked at.
    const AUDIO_TB_DATA shortFrame = {0, 0x2001, longest.data(), 17};
    u32 taken = 0;
    // The limit of 100 ends the loop even if every frame is taken, so that a missing bound fails
    // the test instead of hanging it.
    while (taken < 100 && Audio_drvTBDataExchange(0, &shortFrame) == 0)
        taken++;
    // A frame of AAC has 1024 samples, which last 64 ms at 16000 Hz. Six of them make 384 ms but
    // only 102 bytes, so it is the time that fills the buffer here, not the size.
    EXPECT_EQ(taken, 6U);
    EXPECT_TRUE(dsp::canWaitForRoom(shortFrame));
    EXPECT_FALSE(dsp::canWaitForRoom({0, 0x7111, longest.data(), 5000})) << "not AAC";
    EXPECT_EQ(Audio_drvDecPreviewStop(0), 0);

    // Talk-back waits for its end.
    EXPECT_EQ(Audio_drvDecPreviewStart(0), 0);
    // While a preview runs, talk-back can't be switched on, but switching it off is still answered
    // with 0. Once the preview has stopped, the same command succeeds.
    EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, off), 0);
    EXPECT_EQ(Audio_drvDecPreviewStop(0), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_TALKBACK, 0, on), 0);
}
