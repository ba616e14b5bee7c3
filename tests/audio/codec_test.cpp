// Coders and decoders of streams, each through the context of its owner.
#include "audio/codec/audio_codec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numeric>

#include "audio/audio_status.h"
#include "audio/codec/g711.h"
#include "audio/codec/mp3.h"
#include "board/device/control.h"
#include "platform/heap.h"
#include "tests/support/log.h"
#include "tests/support/sound.h"

namespace {

using Samples = std::vector<i16>;
using Bytes = std::vector<u8>;

/** A context with its owner's buffers. */
class Context : public AUDIO_CODEC_HNDL {
public:
    static Context encoder()
    {
        Context context(AUDIO_ENC_OUT_SIZE, AUDIO_ENC_WORK_SIZE);
        Audio_DrvEncReister(&context);
        return context;
    }
    static Context decoder(u32 owner = AUDIO_DEC_OTHER)
    {
        Context context(AUDIO_DEC_OUT_SIZE, AUDIO_MP3_WORK_SIZE);
        Audio_DrvDecReister(&context, owner);
        return context;
    }

    // Every codec runs through here with its input given as bytes: 640 samples make an inLen of
    // 1280. As the tests below use it, 0 means that the input was taken, 1 that more is needed,
    // and -1 a refusal. The output stays in the buffer, so it has to be copied before the next
    // call.
    template <typename Unit>
    i32 process(u32 type, std::span<const Unit> in)
    {
        enType = type;
        inAddr = reinterpret_cast<const u8 *>(in.data());
        inLen = in.size_bytes();
        return Audio_drvProcess(0, this);
    }

    Bytes coded() const { return {outAddr, outAddr + outLen}; }
    Samples decoded() const
    {
        auto *samples = reinterpret_cast<const i16 *>(outAddr);
        return {samples, samples + outLen / 2};
    }

private:
    Context(u32 outSize, u32 workSize) : AUDIO_CODEC_HNDL(), out_(outSize), work_(workSize)
    {
        // These point into the vectors' storage, which stays where it is when a vector is moved,
        // so a Context may be returned from encoder() and decoder(). A copy would still point into
        // the buffers of the first.
        this->outAddr = out_.data();
        this->outSize = outSize;
        this->workBuf = work_.data();
        this->workSize = workSize;
    }

    Bytes out_;
    Bytes work_;
};

void setRates(u32 sampleRate)
{
    g_stAudioDrvStatus.procPrm[0].upRate = sampleRate;
    g_stAudioDrvStatus.procPrm[0].dnRate = sampleRate;
}

/** What comes back of samples that are sent in frames of 40 ms. */
Samples sendThrough(Context &encoder, Context &decoder, u32 type, const Samples &samples,
                    u32 sampleRate)
{
    Samples back;
    // At 8000 samples a second a frame has 320, at 16000 it has 640. The length must be a multiple
    // of that, as first() may not reach past the end.
    for (std::span<const i16> rest = samples; !rest.empty(); rest = rest.subspan(sampleRate / 25)) {
        i32 result = encoder.process(type, rest.first(sampleRate / 25));
        EXPECT_TRUE(result == 0 || (result == 1 && type == AUDIO_ENC_TYPE_AAC));
        if (result != 0)
            continue;
        EXPECT_EQ(decoder.process<u8>(type, encoder.coded()), 0);
        std::ranges::copy(decoder.decoded(), std::back_inserter(back));
    }
    return back;
}

constexpr std::array<u8, 320> g711Silence = [] {
    std::array<u8, 320> silence = {};
    silence.fill(0xFF);
    return silence;
}();

} // namespace

TEST(G711, LevelsFollowTheSamples)
{
    const struct {
        u32 type;
        u8 ofZero, ofMinusOne, ofHighest, ofLowest;
        // The levels that come back: A-law has none at 0, and its smallest is 8.
        i16 zero, highest;
    } laws[] = {
        {AUDIO_ENC_TYPE_G711U, 0xFF, 0x7F, 0x80, 0x00, 0, 32124},
        {AUDIO_ENC_TYPE_G711A, 0xD5, 0x55, 0xAA, 0x2A, 8, 32256},
    };
    for (const auto &law : laws) {
        SCOPED_TRACE(law.type);
        Samples samples(65536), levels(256);
        // Index i holds the sample i - 32768, so that codes[32768] belongs to 0 and codes[32767]
        // to -1.
        std::iota(samples.begin(), samples.end(), -32768);
        Bytes codes(samples.size()), allCodes(256);
        std::iota(allCodes.begin(), allCodes.end(), 0);
        EXPECT_EQ(G711ENC_Encode(law.type, samples.size(), samples.data(), codes.data()), 0);
        EXPECT_EQ(G711DEC_Decode(law.type, allCodes.size(), levels.data(), allCodes.data()), 0);

        EXPECT_EQ(codes[32768], law.ofZero);
        EXPECT_EQ(codes[32767], law.ofMinusOne);
        EXPECT_EQ(codes[65535], law.ofHighest);
        EXPECT_EQ(codes[0], law.ofLowest);
        EXPECT_EQ(levels[law.ofZero], law.zero);
        EXPECT_EQ(levels[law.ofHighest], law.highest);
        EXPECT_EQ(levels[law.ofLowest], -law.highest);

        for (u32 i = 0; i < samples.size(); i++) {
            i32 level = levels[codes[i]];
            // Steps grow with the level, so the error may too: at 32767 up to 1031 is allowed, and
            // 32124 is off by 643.
            ASSERT_LE(std::abs(level - samples[i]), std::abs(samples[i]) / 32 + 8) << samples[i];
            ASSERT_GE(level, levels[codes[i ? i - 1 : 0]]) << samples[i];
        }
        std::ranges::sort(codes);
        // unique() only drops equal neighbours, hence the sort; what remains shows that every one
        // of the 256 codes is in use.
        EXPECT_EQ(std::ranges::unique(codes).begin() - codes.begin(), 256);
    }
    EXPECT_EQ(G711ENC_Encode(AUDIO_ENC_TYPE_G711U, 1, nullptr, nullptr), -1);
}

TEST(Codec, TonesComeBackFromStreamsSideBySide)
{
    const struct {
        u32 type, sampleRate;
    } cases[] = {
        {AUDIO_ENC_TYPE_G711U, 8000}, {AUDIO_ENC_TYPE_G711A, 8000}, {AUDIO_ENC_TYPE_G722, 16000},
        {AUDIO_ENC_TYPE_G726, 8000},  {AUDIO_ENC_TYPE_AAC, 8000},   {AUDIO_ENC_TYPE_AAC, 16000},
    };
    // Two streams take turns second by second, with tones of 500 and 900 Hz; state shared between
    // the contexts would put one tone into the other. The contexts also stay the same from codec
    // to codec.
    Context encoders[] = {Context::encoder(), Context::encoder()};
    Context decoders[] = {Context::decoder(), Context::decoder()};
    for (const auto &each : cases) {
        SCOPED_TRACE(testing::Message() << "codec " << each.type << ", " << each.sampleRate);
        setRates(each.sampleRate);
        Samples back[2];
        for (u32 second = 0; second < 2; second++)
            for (u32 i = 0; i < 2; i++) {
                // Both tones fill a second with whole cycles, so the next second goes on without a
                // jump.
                Samples samples = test::tone(500 + 400 * i, each.sampleRate, each.sampleRate);
                std::ranges::copy(
                    sendThrough(encoders[i], decoders[i], each.type, samples, each.sampleRate),
                    std::back_inserter(back[i]));
            }
        for (u32 i = 0; i < 2; i++) {
            // Less than one AAC frame may still be waiting: 16000 samples give 15 frames of 1024,
            // which is 15360 and more than 14976.
            EXPECT_GT(back[i].size(), 2 * each.sampleRate - 1024);
            auto settled = std::span(back[i]).last(each.sampleRate / 2);
            EXPECT_NEAR(test::strength(settled, 500 + 400 * i, each.sampleRate), 8000, 800);
            // 900 - 400 * i is the tone of the other stream.
            EXPECT_LT(test::strength(settled, 900 - 400 * i, each.sampleRate), 400);
        }
    }
}

TEST(Codec, AacTakes1024SamplesAtATime)
{
    setRates(8000);
    Context encoder = Context::encoder();
    const Samples samples = test::tone(500, 8000, 1024);
    auto encode = [&](u32 first, u32 count) {
        return encoder.process(AUDIO_ENC_TYPE_AAC, std::span(samples).subspan(first, count));
    };
    // 1023 is one short of a frame; two more make 1025, which yield one frame and leave one
    // sample. That one and 1022 are short by one again.
    EXPECT_EQ(encode(0, 1023), 1);
    EXPECT_EQ(encode(0, 2), 0);
    EXPECT_GT(encoder.outLen, 7U);
    EXPECT_EQ(encode(0, 1022), 1) << "one sample waited";
    EXPECT_EQ(encode(0, 1), 0);

    // Refused frames are gone, and the next one is coded.
    board::failNext("ZOR_AACENC_Encode", 20);
    for (u32 i = 0; i < 20; i++)
        EXPECT_EQ(encode(0, 1024), -1);
    EXPECT_EQ(encode(0, 1024), 0);
}

TEST(Codec, AacHasRoomForWhateverComes)
{
    setRates(8000);
    Context encoder = Context::encoder(), decoder = Context::decoder();
    ASSERT_EQ(encoder.process<i16>(AUDIO_ENC_TYPE_AAC, Samples(1024)), 0);
    const Bytes silence = encoder.coded();
    // The longest frame that a header can promise, in which there are only short ones.
    Bytes stream = {0xFF, 0xF1, 0x6C, 0x43, 0xFF, 0xFF, 0xFC};
    u32 frames = 0;
    // The header promises 3 * 2048 + 255 * 8 + 7 = 8191 bytes. 12 KiB reach well past that, so the
    // decoder has to find its way back to the short frames.
    for (; stream.size() < 12 * 1024; frames++)
        std::ranges::copy(silence, std::back_inserter(stream));
    u32 decoded = 0;
    for (std::span<const u8> rest = stream; rest.size() >= 640; rest = rest.subspan(640)) {
        ASSERT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_AAC, rest.first(640)), 0);
        ASSERT_LE(decoder.outLen, AUDIO_DEC_OUT_SIZE);
        // A frame decodes to 1024 mono samples of two bytes.
        decoded += decoder.outLen / 2048;
    }
    EXPECT_GT(decoded, frames * 9 / 10);
}

TEST(Codec, GoesOnUntilItIsToldToBeginAnew)
{
    setRates(16000);
    Context encoder = Context::encoder();
    const Samples samples = test::tone(500, 16000, 640);
    auto encode = [&](u32 type) { return encoder.process<i16>(type, samples); };

    board::failNext("ZOR_G722ENC_Create", 1, 7);
    EXPECT_EQ(encode(AUDIO_ENC_TYPE_G722), -1);
    EXPECT_EQ(test::logged("ZOR_G722ENC_Create err! ret 0x7"), 1U);
    EXPECT_EQ(encode(AUDIO_ENC_TYPE_G722), 0) << "tried again";
    const Bytes first = encoder.coded();
    EXPECT_EQ(first.size(), 320U);
    // Measured with the G.722 coder in place, to show at the end that beginning anew takes no
    // further memory.
    const u32 memory = SAL_memTotalLen();
    EXPECT_EQ(encode(AUDIO_ENC_TYPE_G711A), 0);
    EXPECT_EQ(encode(AUDIO_ENC_TYPE_G722), 0);
    // The same samples code differently because the coder keeps its state, even across a block of
    // another codec.
    EXPECT_NE(encoder.coded(), first) << "went on";

    // The owner asks and the next call obeys: the coder starts from the beginning, gives the first
    // block again and sets the request back to 0.
    encoder.clearReq = 1;
    EXPECT_EQ(encode(AUDIO_ENC_TYPE_G722), 0);
    EXPECT_EQ(encoder.coded(), first);
    EXPECT_EQ(encoder.clearReq, 0U);
    EXPECT_EQ(SAL_memTotalLen(), memory);
}

TEST(Codec, RefusesWhatItCannotCode)
{
    Context encoder = Context::encoder(), decoder = Context::decoder();
    const Samples samples(640);
    const Bytes coded(320);
    for (u32 type : {0U, 4U, 5U, 6U, 9U, 10U, 12U, 0xFFFFFFFFU}) {
        EXPECT_EQ(encoder.process<i16>(type, samples), -1);
        EXPECT_EQ(decoder.process<u8>(type, coded), -1);
    }
    EXPECT_EQ(encoder.process<i16>(AUDIO_ENC_TYPE_MP3, samples), -1);
    Context talk = Context::decoder();
    // The MP3 decoder works in its owner's buffer; without one it must refuse.
    talk.workBuf = nullptr;
    EXPECT_EQ(talk.process<u8>(AUDIO_ENC_TYPE_MP3, coded), -1);

    setRates(8000);
    EXPECT_EQ(encoder.process<i16>(AUDIO_ENC_TYPE_G722, samples), -1);
    EXPECT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G722, coded), -1);
    EXPECT_EQ(test::logged("G722 only support 16K sample rate! sample rate 8000"), 2U);
    setRates(16000);
    EXPECT_EQ(encoder.process<i16>(AUDIO_ENC_TYPE_G726, samples), -1);
    EXPECT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G726, coded), -1);
    EXPECT_EQ(test::logged("G726 only support 8K sample rate! sample rate 16000"), 2U);

    board::failNext("ZOR_G722ENC_Encode");
    EXPECT_EQ(encoder.process<i16>(AUDIO_ENC_TYPE_G722, samples), -1);
    EXPECT_EQ(encoder.process<i16>(AUDIO_ENC_TYPE_G722, samples), 0);
}

TEST(Codec, NextBlockBeginsWithWhatWasNotPlayed)
{
    Context decoder = Context::decoder();
    Bytes coded(100);
    std::iota(coded.begin(), coded.end(), 0);
    ASSERT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G711U, coded), 0);
    const Samples block = decoder.decoded();
    ASSERT_EQ(block.size(), 100U);

    // Expected output: the last samples of the old block that were left unplayed, then the whole
    // new one.
    auto joined = [&](u32 left) {
        Samples samples(block.end() - left, block.end());
        samples.insert(samples.end(), block.begin(), block.end());
        return samples;
    };
    // Counted in bytes: 60 for 30 samples, which the decoder takes from the end of its output to
    // the front.
    decoder.pcmLeft = 2 * 30;
    ASSERT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G711U, coded), 0);
    EXPECT_EQ(decoder.decoded(), joined(30));
    EXPECT_EQ(decoder.pcmLeft, 0U);

    // Dropped by a restart and by another codec.
    decoder.pcmLeft = 2 * 30;
    decoder.clearReq = 1;
    ASSERT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G711U, coded), 0);
    EXPECT_EQ(decoder.decoded(), block);
    decoder.pcmLeft = 2 * 30;
    ASSERT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G711A, coded), 0);
    EXPECT_EQ(decoder.outLen, 200U);

    // A stream that is faster than the speaker does not outgrow the buffer.
    for (u32 i = 0; i < 2000; i++) {
        ASSERT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_G711U, g711Silence), 0);
        ASSERT_LT(decoder.outLen, decoder.outSize / 4);
        // Pretends that nothing was played. Keeping it all would add 640 bytes a turn, so the
        // decoder has to drop some to stay under a quarter of its buffer.
        decoder.pcmLeft = decoder.outLen;
    }
}

namespace {

constexpr u32 mp3Rate = 44100;

/** A file as its player decodes it: in steps, of which the last is told. */
Samples playFile(Context &decoder, std::span<const u8> file, u32 step)
{
    Samples samples;
    // hasMore means that output is waiting which did not fit; the decoder then gets empty pieces
    // until it is all out, even after the file's end.
    while (!file.empty() || decoder.hasMore) {
        auto piece = file.first(decoder.hasMore ? 0 : std::min<size_t>(step, file.size()));
        file = file.subspan(piece.size());
        decoder.lastData = file.empty();
        if (decoder.process<u8>(AUDIO_ENC_TYPE_MP3, piece) == 0)
            std::ranges::copy(decoder.decoded(), std::back_inserter(samples));
        // Tells the decoder that the output was taken; MP3 output is otherwise added to what is
        // there.
        decoder.outLen = 0;
    }
    EXPECT_EQ(Audio_HalMP3DecDeInit(&decoder), 0);
    return samples;
}

} // namespace

TEST(Mp3, FilesSoundAlikeInWhateverSteps)
{
    const Bytes file = test::mp3Tone(500, mp3Rate, 60);
    Context fileDecoder = Context::decoder(),
            liveDecoder = Context::decoder(AUDIO_DEC_REALTIME_BROADCAST);
    const Samples whole = playFile(fileDecoder, file, 4096);
    EXPECT_EQ(fileDecoder.mp3SampleRate, mp3Rate);
    EXPECT_EQ(fileDecoder.mp3Channels, 2U);
    // 128 kbit/s at 44100 make frames of 144 * 128000 / 44100 = 417 whole bytes, each with 1152
    // samples for two channels, 2304 in all.
    EXPECT_EQ(whole.size(), file.size() / 417 * 2304);
    EXPECT_EQ(playFile(fileDecoder, file, 4096), whole) << "a new instance for each file";
    for (u32 step : {100, 1000, 3333}) {
        EXPECT_EQ(playFile(fileDecoder, file, step), whole) << step;
        Samples live = playFile(liveDecoder, file, step);
        EXPECT_TRUE(std::ranges::equal(live, std::span(whole).first(live.size()))) << step;
        EXPECT_GE(live.size() + 2 * 2304, whole.size()) << step;
    }

    // A step of few bytes for each second fills the output more than once.
    const Bytes quiet = test::mp3Tone(500, 24000, 250, 8000);
    // 8000 bit/s at 24000 make 24 bytes a frame, so 4096 bytes hold 170 frames, or 391'680 bytes
    // of sound. Each frame has 576 samples for two channels, hence 1152.
    for (Context *decoder : {&fileDecoder, &liveDecoder})
        EXPECT_EQ(playFile(*decoder, quiet, 4096).size(), quiet.size() / 24 * 1152);
}

TEST(Mp3, FilesMayBeginAndEndWithATag)
{
    const Bytes tag(4096), sound = test::mp3Tone(500, mp3Rate, 9);
    Context decoder = Context::decoder();
    auto decode = [&](std::span<const u8> piece, bool isLast) {
        decoder.lastData = isLast;
        decoder.outLen = 0;
        return decoder.process<u8>(AUDIO_ENC_TYPE_MP3, piece);
    };
    EXPECT_EQ(decode(tag, false), 1);
    EXPECT_EQ(decoder.outLen, 0U);
    EXPECT_EQ(decode(sound, false), 0);
    decode(tag, false); // with frames that were kept back
    EXPECT_EQ(decode(tag, true), 1);

    // Forgets the sound of the first file; only then does a file that ends without any get -1
    // rather than 1.
    EXPECT_EQ(Audio_HalMP3DecDeInit(&decoder), 0);
    EXPECT_EQ(decode(tag, false), 1);
    EXPECT_EQ(decode(tag, true), -1) << "no sound at all";
}

TEST(Mp3, GetsOverBrokenInput)
{
    const Bytes file = test::mp3Tone(500, mp3Rate, 60);
    Context decoder = Context::decoder();

    // A decoder that is stuck in something does not see the end of it.
    board::failNext("ZOR_MPAUDDEC_Decode", 10, 5);
    decoder.lastData = 1;
    for (u32 i = 0; i < 10; i++)
        EXPECT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_MP3, std::span(file).first(4096)), -1);
    EXPECT_EQ(decoder.process<u8>(AUDIO_ENC_TYPE_MP3, std::span(file).first(4096)), 0);
    // 4096 bytes hold nine whole frames of 417, each 4608 bytes when decoded.
    EXPECT_GT(decoder.outLen, 8U * 4608);

    // An owner that never takes the output.
    for (u32 i = 0; i < 20; i++)
        decoder.process<u8>(AUDIO_ENC_TYPE_MP3, std::span(file).first(4096));
    EXPECT_LE(decoder.outLen, decoder.outSize);
}

// The length follows from the header: 144 * bit rate / sample rate, or 72 at a low rate such as
// 22050, where frames have half the samples. 417.96 allows 417 or, padded, 418; 16 kbit/s at 22050
// give 52.2 and so allow 53.
TEST(Mp3, FramesAreAsLongAsTheirHeadersPromise)
{
    const struct {
        MPAUDDEC_INFO info;
        u32 consumed, decoded;
        i32 result;
    } cases[] = {
        {{128, 44100, 2}, 417, 4608, 0},  {{128, 44100, 2}, 418, 4608, 0},
        {{128, 44100, 2}, 500, 4608, -1}, {{128, 44100, 2}, 0, 0, -1},
        {{32, 44100, 2}, 104, 4608, 0},   {{32, 44100, 2}, 105, 4608, 0},
        {{16, 22050, 1}, 53, 1152, 0},    {{8, 22050, 2}, 26, 2304, 0},
        {{8, 22050, 2}, 30, 2304, -1},    {{0, 44100, 2}, 417, 4608, -1},
        {{128, 0, 2}, 417, 4608, -1},     {{128, 44100, 0}, 417, 4608, -1},
    };
    // A rate or channel count of 0 allows no length and is refused, as is a call that consumed
    // nothing.
    for (const auto &each : cases) {
        ZOR_MPAUDDEC_CALL call = {nullptr, nullptr, 4096, each.consumed, each.decoded};
        EXPECT_EQ(Audio_HalCheckMP3Dec(&each.info, &call), each.result)
            << each.info.bitRate << " kbit/s, " << each.consumed << " bytes";
    }
}
