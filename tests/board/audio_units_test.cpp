// The simulated audio units: what the inputs hear, what the outputs play, and the way between them.
#include "board/audio/control.h"
#include "soc/audio.h"

#include <gtest/gtest.h>

#include <cstring>

#include "board/device/control.h"
#include "board/memory/clock.h"
#include "board/memory/control.h"
#include "soc/memory.h"
#include "soc/start.h"

namespace {

// At 16000 Hz a captured block of 512 samples lasts 32 ms and a played frame of 640 lasts 40 ms.
constexpr u32 blockMs = 32, blockSamples = 512, frameSamples = 640;

struct Captured {
    std::vector<i16> microphone;
    std::vector<i16> line;
    std::vector<i16> reference;
    u64 timeUs;
};

// Neighbouring samples differ, so a lost, repeated or shifted one shows up in a comparison.
std::vector<i16> ramp(u32 count, i16 first)
{
    std::vector<i16> samples(count);
    for (i16 &sample : samples)
        sample = first++;
    return samples;
}

class AudioUnits : public testing::Test {
protected:
    void SetUp() override
    {
        hd_audiocap_init();
        hd_audioout_init();
        // The control path is opened apart from the two capture paths. read() asks it for the
        // buffer in which the blocks lie.
        ASSERT_EQ(hd_audiocap_open(0, 0x1000FFFF, &captureControl), 0);
        for (u32 i : {0, 1}) {
            ASSERT_EQ(hd_audiocap_open(0x10000100, 0x10000001 + i, &capture[i]), 0);
            // The number of the output device stands from bit 16 upwards in both identifiers.
            ASSERT_EQ(hd_audioout_open(0x11000100 + (i << 16), 0x11000001 + (i << 16), &output[i]),
                      0);
        }
        // One buffer serves all pushes, so a pushed frame may have at most frameSamples samples.
        ASSERT_EQ(hd_common_mem_alloc("test", &phyAddr, &address, frameSamples * 2, 0), 0);
    }

    Captured take()
    {
        SOC_AUDIOCAP_BLOCK block = {};
        EXPECT_EQ(vendor_audiocap_get(capture[0], SOC_AUDIOCAP_ITEM_BLOCK, &block, 300), 0);
        // The samples are copied out before the release, after which the block may be filled
        // again.
        Captured taken = read(block);
        EXPECT_EQ(hd_audiocap_release_out_buf(capture[0], &block), 0);
        return taken;
    }

    /** Reads a block as the library does: through the mapping of the whole buffer. */
    Captured read(const SOC_AUDIOCAP_BLOCK &block)
    {
        SOC_AUDIOCAP_BUFFER buffer = {};
        EXPECT_EQ(hd_audiocap_get(captureControl, SOC_AUDIOCAP_BUFFER_PARAM, &buffer), 0);
        auto *bytes = static_cast<u8 *>(hd_common_mem_mmap(0, buffer.phyAddr, buffer.size));
        // The physical address of a block is turned into an offset from the start of the buffer,
        // which also holds in the mapping.
        auto *pairs = reinterpret_cast<i16 *>(bytes + (block.sound.phyAddr - buffer.phyAddr));
        auto *apart = reinterpret_cast<i16 *>(bytes + (block.reference.phyAddr - buffer.phyAddr));
        Captured taken = {{}, {}, {apart, apart + block.reference.length / 2}, block.sound.timeUs};
        // Microphone and line alternate, two bytes each, so a block has 512 * 4 = 2048 bytes. The
        // reference lies apart and may be empty.
        EXPECT_EQ(block.sound.length, blockSamples * 4);
        for (u32 i = 0; i < blockSamples; i++) {
            taken.microphone.push_back(pairs[2 * i]);
            taken.line.push_back(pairs[2 * i + 1]);
        }
        hd_common_mem_munmap(bytes, buffer.size);
        return taken;
    }

    i32 push(u32 device, const std::vector<i16> &samples, i32 waitMs = 0)
    {
        memcpy(address, samples.data(), samples.size() * 2);
        SOC_AUDIO_FRAME frame = {SOC_AUDIO_SIGNATURE, 16, 1, samples.size() * 2, phyAddr, 0, 0};
        i32 result = hd_audioout_push_in_buf(output[device], &frame, nullptr, waitMs);
        memset(address, 0, frameSamples * 2); // it was copied
        return result;
    }

    u32 captureControl = 0;
    u32 capture[2] = {};
    u32 output[2] = {};

private:
    u32 phyAddr = 0;
    void *address = nullptr;
};

} // namespace

TEST_F(AudioUnits, HearsATickEachSecondUntilThereIsSound)
{
    // The second path is started but take() reads from the first, so a start through either one
    // sets the input going.
    EXPECT_EQ(hd_audiocap_start(capture[1]), 0);
    board::advanceClock(5 * blockMs);
    u64 before = 0;
    for (u32 i = 0; i < 70; i++) {
        // Moves the clock on by five blocks after every five taken, so more than two seconds of
        // sound need no real waiting.
        if (i % 5 == 4)
            board::advanceClock(5 * blockMs);
        Captured block = take();
        // A block may be missed on a slow machine, but the times must stay whole blocks apart.
        ASSERT_EQ(before ? (block.timeUs - before) % (blockMs * 1000) : 0, 0);
        before = block.timeUs;
        // Turns microseconds into samples at 16000 Hz, rounded up: 32000 us give 64124 / 125 =
        // 512.
        u64 end = (block.timeUs * 2 + 124) / 125;
        for (u32 k = 0; k < blockSamples; k++) {
            u64 place = (end - blockSamples + k) % 16000;
            // The tick fills the first 800 samples of each second, that is 50 ms. Every eighth
            // sample is zero, as in a sine of 1 kHz.
            ASSERT_EQ(block.microphone[k] != 0, place < 800 && place % 8 != 0) << place;
        }
    }
}

TEST_F(AudioUnits, UsesUpSoundOnlyInBlocksThatAreTaken)
{
    board::appendSound(board::SoundInput::Microphone, ramp(blockSamples + 100, 1));
    board::appendSound(board::SoundInput::Line, ramp(2 * blockSamples, 5000));
    SOC_AUDIOCAP_BLOCK none = {};
    // Nothing can be fetched before the start.
    EXPECT_NE(vendor_audiocap_get(capture[0], SOC_AUDIOCAP_ITEM_BLOCK, &none, 0), 0);

    EXPECT_EQ(hd_audiocap_start(capture[0]), 0);
    u32 missed = board::missedBlocks();
    board::advanceClock(100 * blockMs);
    // Nobody takes blocks while the clock jumps, so nearly all are missed. A few may be waiting,
    // hence 95 and not 100.
    EXPECT_GE(board::missedBlocks(), missed + 95);
    EXPECT_EQ(hd_audiocap_start(capture[0]), 0); // a running one goes on
    Captured first = take(), second = take();
    // The sound still begins at its first sample, although many blocks have passed.
    EXPECT_EQ(first.microphone, ramp(blockSamples, 1));
    EXPECT_EQ(first.line, ramp(blockSamples, 5000));
    std::vector<i16> rest = ramp(100, 1 + blockSamples);
    // The microphone's sound ends within the second block and is followed by zeros, while the line
    // goes on independently.
    rest.resize(blockSamples);
    EXPECT_EQ(second.microphone, rest);
    EXPECT_EQ(second.line, ramp(blockSamples, 5000 + blockSamples));

    EXPECT_EQ(hd_audiocap_stop(capture[0]), 0);
    EXPECT_NE(vendor_audiocap_get(capture[0], SOC_AUDIOCAP_ITEM_BLOCK, &none, 0), 0);
}

TEST_F(AudioUnits, LendsEightBlocksThatStayAsTheyAre)
{
    board::appendSound(board::SoundInput::Microphone, ramp(20 * blockSamples, 0));
    EXPECT_EQ(hd_audiocap_start(capture[0]), 0);
    std::vector<SOC_AUDIOCAP_BLOCK> lent(8);
    for (SOC_AUDIOCAP_BLOCK &block : lent) {
        // One block at a time, so that none is missed before it is lent.
        board::advanceClock(blockMs);
        ASSERT_EQ(vendor_audiocap_get(capture[0], SOC_AUDIOCAP_ITEM_BLOCK, &block, 300), 0);
    }
    board::advanceClock(blockMs);
    SOC_AUDIOCAP_BLOCK more = {};
    // With all eight lent there is no room for a ninth, however much sound is waiting.
    EXPECT_NE(vendor_audiocap_get(capture[0], SOC_AUDIOCAP_ITEM_BLOCK, &more, 0), 0);
    for (u32 i = 0; i < lent.size(); i++)
        EXPECT_EQ(read(lent[i]).microphone, ramp(blockSamples, i * blockSamples));
    EXPECT_EQ(hd_audiocap_release_out_buf(capture[0], &lent[3]), 0);
    // A block can be given back once. The second release of the same one is refused.
    EXPECT_NE(hd_audiocap_release_out_buf(capture[0], &lent[3]), 0);
    // The refused request has used up nothing: the next block carries on with the ninth piece of
    // the sound.
    EXPECT_EQ(take().microphone, ramp(blockSamples, 8 * blockSamples));
}

TEST_F(AudioUnits, TakesWhatFitsIntoItsQueueAndPlaysIt)
{
    EXPECT_NE(push(1, ramp(frameSamples, 0)), 0); // stands
    EXPECT_EQ(hd_audioout_start(output[1]), 0);
    std::vector<i16> pushed;
    i16 next = 0;
    // Notes a frame as pushed only when it was accepted, so pushed is what should be played,
    // without gaps.
    auto pushNext = [&](i32 waitMs) {
        std::vector<i16> frame = ramp(frameSamples, next);
        if (push(1, frame, waitMs) != 0)
            return false;
        next += frameSamples;
        pushed.insert(pushed.end(), frame.begin(), frame.end());
        return true;
    };
    u64 begin = board::nowUs();
    for (u32 i = 0; i < 12; i++)
        EXPECT_TRUE(pushNext(1000));
    // Twelve frames last 480 ms and 320 ms of them fit into the queue, so the pushes must wait for
    // about 160 ms, less 1 ms of tolerance.
    EXPECT_GE(board::nowUs() - begin, 12 * 40'000 - 320'000 - 1000); // the queue holds 320 ms
    board::PlayedSound played = board::playedSound(1);
    EXPECT_EQ(played.sampleRate, 16000);
    EXPECT_EQ(played.samples, pushed);

    EXPECT_EQ(hd_audioout_stop(output[1]), 0);
    // Played sound adds up, so the first part is cleared before the sizes are compared again.
    board::clearPlayedSound(1);
    u32 rate = 8000;
    EXPECT_EQ(hd_audioout_set(output[1], HD_AUDIOOUT_PARAM_IN, &rate), 0);
    EXPECT_EQ(hd_audioout_start(output[1]), 0);
    // At 8000 Hz a frame lasts 80 ms, so four fill the queue of 320 ms and the fifth finds no
    // room.
    for (u32 i = 0; i < 4; i++)
        EXPECT_TRUE(pushNext(0));
    EXPECT_FALSE(pushNext(0)) << "320 ms are queued";
    EXPECT_EQ(board::playedSound(1).sampleRate, 8000);
    EXPECT_EQ(board::playedSound(1).samples.size(), 4 * frameSamples);
}

TEST_F(AudioUnits, MicrophoneHearsTheSpeaker)
{
    const std::vector<i16> first = ramp(frameSamples, 1000), second = ramp(frameSamples, 5000);
    std::vector<i16> played = first;
    played.insert(played.end(), second.begin(), second.end());

    for (u32 boardType : {108, 100}) {
        SCOPED_TRACE(boardType);
        // Board 100 delivers the speaker's sound as a separate reference. On board 108 it is mixed
        // into the line instead and the reference is empty.
        bool isApart = boardType == 100;
        board::chooseBoard(boardType);
        // Constant backgrounds of 7 and 3 make the echo plain to see: it is whatever exceeds them.
        board::appendSound(board::SoundInput::Microphone, std::vector<i16>(200'000, 7));
        board::appendSound(board::SoundInput::Line, std::vector<i16>(200'000, 3));
        std::vector<i16> heard;
        // Begins with an impossible count so that the loop runs at least once, and repeats until a
        // round has missed no block.
        for (u32 missed = ~0U;
             missed != board::missedBlocks();) { // anew after a gap of the machine
            missed = board::missedBlocks();
            heard.clear();
            board::advanceClock(500); // nothing is heard any more of what was played before
            EXPECT_EQ(hd_audiocap_start(capture[0]), 0);
            EXPECT_EQ(hd_audioout_start(output[0]), 0);
            EXPECT_EQ(push(0, first), 0);
            EXPECT_EQ(push(0, second), 0);
            // What was played fills two and a half blocks. The limit of 20 ends the loop if the
            // echo never comes.
            for (u32 i = 0; i < 20 && heard.size() < played.size(); i++) {
                Captured block = take();
                ASSERT_EQ(block.reference.size(), isApart ? blockSamples : 0);
                for (u32 k = 0; k < blockSamples; k++) {
                    i16 echo = block.microphone[k] - 7;
                    ASSERT_EQ(block.line[k], isApart ? 3 : 3 + echo);
                    ASSERT_EQ(isApart ? block.reference[k] : echo, echo);
                    // The ramps begin at 1000 and 5000 and never reach zero, so a zero is a moment
                    // without echo and is left out.
                    if (echo)
                        heard.push_back(echo);
                }
            }
            // Both units are stopped so that a repeated round or the next board starts afresh.
            hd_audiocap_stop(capture[0]);
            hd_audioout_stop(output[0]);
        }
        EXPECT_EQ(heard, played);
    }
}

TEST_F(AudioUnits, NotesItsSettingsAndFailsWhenToldTo)
{
    u32 gain = 62, words[] = {1, 0}, path = 0;
    EXPECT_EQ(vendor_audiocap_set(capture[1], SOC_AUDIOCAP_ITEM_GAIN, &gain), 0);
    EXPECT_EQ(vendor_audiocap_set(captureControl, SOC_AUDIOCAP_ITEM_8, words), 0);
    auto notes = board::calls("vendor_audiocap_set");
    ASSERT_EQ(notes.size(), 2);
    // word() takes an offset in bytes: the item is at 0, the path at 4 and the value at 8.
    EXPECT_EQ(notes[0].word(0), SOC_AUDIOCAP_ITEM_GAIN);
    EXPECT_EQ(notes[0].word(4), capture[1]);
    EXPECT_EQ(notes[0].word(8), gain);

    // Refused are an unknown parameter, a capture path given to the output, and an output
    // identifier where a capture one belongs.
    EXPECT_NE(hd_audioout_set(output[0], 99, &gain), 0);
    EXPECT_NE(hd_audioout_set(capture[0], HD_AUDIOOUT_PARAM_IN, &gain), 0);
    EXPECT_NE(hd_audiocap_open(0x10000100, 0x11000001, &path), 0);
    // The order covers one call, so the start after it succeeds.
    board::failNext("hd_audiocap_start", 1, -7);
    EXPECT_EQ(hd_audiocap_start(capture[0]), -7);
    EXPECT_EQ(hd_audiocap_start(capture[0]), 0);
}
