// The closed audio libraries, called as the library calls them: each instance in a zeroed block of
// its own.
#include "soc/audio_coders.h"
#include "soc/audio_signal.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <random>
#include <vector>

#include "board/device/control.h"
#include "board/video/codec.h"
#include "tests/support/sound.h"

namespace {

// What the libraries return for a refused call. The cast is needed because the literal is
// unsigned.
constexpr i32 failure = static_cast<i32>(0x80000001);

/** An instance with its block. */
class Instance {
public:
    // Follows the order the libraries ask for: learn the size, provide the block, create the
    // instance in it. Some libraries take const parameters when asked for the size and others do
    // not, hence remove_const_t, which also allows a braced list as the last argument.
    template <typename Parameters, typename Memory>
    Instance(i32 (*getMemSize)(Parameters *, Memory *),
             i32 (*create)(const std::remove_const_t<Parameters> *, Memory *, void **),
             std::remove_const_t<Parameters> parameters)
    {
        Memory memory = {};
        // The code for success differs between libraries, so create is measured against what
        // getMemSize returned.
        i32 success = getMemSize(&parameters, &memory);
        // The division rounds down, and the extra words make up for it: 100 bytes give 12 + 2
        // words, that is 112 bytes. make_unique zeroes them.
        block_ = std::make_unique<u64[]>(memory.size / 8 + 2);
        memory.base = block_.get();
        EXPECT_EQ(create(&parameters, &memory, &handle_), success);
    }
    // Lets an instance be passed straight to the C functions as their handle.
    operator void *() const { return handle_; }

private:
    // Moving an Instance moves this pointer but not the block, so handle_ stays right when a
    // vector of instances grows.
    std::unique_ptr<u64[]> block_;
    void *handle_ = nullptr;
};

using Samples = std::vector<i16>;
using test::strength;
using test::tone;

// The generator starts from its default seed in each call, so the same count gives the same
// samples. The cast keeps the low 16 bits.
Samples noise(u32 count)
{
    std::minstd_rand random;
    Samples samples(count);
    for (i16 &sample : samples)
        sample = i16(random());
    return samples;
}

} // namespace

TEST(AudioSignal, LibrariesWorkOnWholeFrames)
{
    constexpr u32 length = 256;
    ZOR_AUDIO_PARAMETERS parameters = {1, 16000, 16, length};
    // The noise covers the full range and the tone reaches 20000, so sums and differences also run
    // into the limits.
    const Samples a = noise(length), b = tone(700, 16000, length, 20000);
    Samples difference, sum, half;
    for (u32 i = 0; i < length; i++) {
        // The operands become int before the subtraction, so clamp sees the true value: -20000 -
        // 20000 is -40000 and becomes -32768.
        difference.push_back(std::clamp(a[i] - b[i], -32768, 32767));
        sum.push_back(std::clamp(a[i] + b[i], -32768, 32767));
        // Integer division cuts towards zero: -33 becomes -1320 / 100 = -13. The level library
        // must round in the same way.
        half.push_back(a[i] * 40 / 100);
    }
    Samples out(length), speech(length);

    Instance canceller(ZOR_AECSP_GetMemSize, ZOR_AECSP_Create, parameters);
    ZOR_AECSP_IN echoIn = {a.data(), b.data(), {}};
    ZOR_AECSP_OUT echoOut = {out.data(), speech.data(), {}};
    EXPECT_EQ(ZOR_AECSP_Process(canceller, &echoIn, sizeof(echoIn), &echoOut, sizeof(echoOut)), 1);
    EXPECT_EQ(out, difference);
    // Both outputs of the canceller carry the microphone less the reference, sample by sample.
    EXPECT_EQ(speech, difference);

    Instance mixer(ZOR_AMER_GetMemSize, ZOR_AMER_Create, parameters);
    ZOR_AMER_IN mixIn = {{a.data(), b.data()}, {}};
    ZOR_AMER_OUT mixOut = {{}, out.data(), {}};
    EXPECT_EQ(ZOR_AMER_Process(mixer, &mixIn, sizeof(mixIn), &mixOut, sizeof(mixOut)), 1);
    EXPECT_EQ(out, sum);

    Instance level(ZOR_ALC_GetMemSize, ZOR_ALC_Create, parameters);
    ZOR_AUDIO_CONFIG percent = {1, 40};
    // The 40 given here is the percentage by which the expected samples were scaled above.
    EXPECT_EQ(ZOR_ALC_SetCongfig(level, ZOR_AUDIO_ONE_KEY, &percent, sizeof(percent)), 1);
    // This call takes bare pointers and lengths in bytes, unlike its neighbours, which take
    // structures with their sizes.
    EXPECT_EQ(ZOR_ALC_Process(level, a.data(), length * 2, out.data(), length * 2), 1);
    EXPECT_EQ(out, half);

    Instance reducer(ZOR_ANR_GetMemSize, ZOR_ANR_Create, parameters);
    Instance gain(ZOR_AGC_GetMemSize, ZOR_AGC_Create, parameters);
    ZOR_AUDIO_IN in = {a.data()};
    ZOR_AUDIO_OUT copy = {out.data(), 0};
    EXPECT_EQ(ZOR_ANR_Process(reducer, &in, sizeof(in), &copy, sizeof(copy)), 1);
    EXPECT_EQ(out, a);
    // A different input for the second library, since out still holds the first one's copy of a
    // and would hide a call that writes nothing.
    in.samples = b.data();
    EXPECT_EQ(ZOR_AGC_Process(gain, &in, sizeof(in), &copy, sizeof(copy)), 1);
    EXPECT_EQ(out, b);

    // Refused are a wrong structure size, then the handle of another library, then no handle.
    EXPECT_EQ(ZOR_AGC_Process(gain, &in, sizeof(in) + 4, &copy, sizeof(copy)), failure);
    EXPECT_EQ(ZOR_AGC_Process(reducer, &in, sizeof(in), &copy, sizeof(copy)), failure);
    EXPECT_EQ(ZOR_AGC_Process(nullptr, &in, sizeof(in), &copy, sizeof(copy)), failure);
    // The next call returns the 5 that was ordered, although its arguments are good.
    board::failNext("ZOR_AGC_Process", 1, 5);
    EXPECT_EQ(ZOR_AGC_Process(gain, &in, sizeof(in), &copy, sizeof(copy)), 5);
}

TEST(AudioSignal, InstancesKeepTheirConfiguration)
{
    Instance gain(ZOR_AGC_GetMemSize, ZOR_AGC_Create, {1, 16000, 16, 640});
    for (i32 key = 0; key < 7; key++) {
        // The values run from -30 for key 0 to 30 for key 6, so no two keys share one: key 5 has
        // 20.
        ZOR_AUDIO_CONFIG given = {key, 10 * key - 30};
        EXPECT_EQ(ZOR_AGC_SetConfig(gain, ZOR_AUDIO_ONE_KEY, &given, sizeof(given)), 1);
    }
    ZOR_AUDIO_CONFIG asked = {5, 0};
    EXPECT_EQ(ZOR_AGC_GetConfig(gain, ZOR_AUDIO_ONE_KEY, &asked, sizeof(asked)), 1);
    EXPECT_EQ(asked.value, 20);
    // The third noted call is that of key 2, with 10 * 2 - 30 = -10. Notes consist of unsigned
    // words, hence the cast.
    EXPECT_EQ(board::calls("ZOR_AGC_SetConfig")[2].word(8), u32(-10));

    Instance canceller(ZOR_AECSP_GetMemSize, ZOR_AECSP_Create, {1, 8000, 16, 128});
    const i32 six[] = {1, 20, 0, 0, 60, 65};
    // The size given here counts words, not bytes. The same six words under the command for a
    // single key are refused.
    EXPECT_EQ(ZOR_AECSP_SetConfig(canceller, ZOR_AECSP_SIX_WORDS, six, 6), 1);
    EXPECT_EQ(ZOR_AECSP_SetConfig(canceller, ZOR_AUDIO_ONE_KEY, six, 6), failure);

    // ZOR_EQ_Create needs the settings as a further argument, so this wrapper supplies them and
    // has the signature that Instance expects.
    auto create = [](const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                     void **handle) {
        i32 setting[36];
        // The words count from 100 to 135, so a value read back tells its place in the block: 130
        // is word 30.
        std::iota(setting, setting + 36, 100);
        return ZOR_EQ_Create(parameters, memory, setting, handle);
    };
    // The plus turns the lambda into a plain function pointer, without which the template could
    // not deduce its types.
    Instance equaliser(ZOR_EQ_GetMemSize, +create, {1, 16000, 16, 640});
    auto get = [&](i32 key) {
        ZOR_AUDIO_CONFIG asked = {key, -1};
        i32 result = ZOR_EQ_GetConfig(equaliser, ZOR_AUDIO_ONE_KEY, &asked, sizeof(asked));
        // Gives either the value or the code of the failure, so one comparison covers both
        // outcomes.
        return result == 1 ? asked.value : result;
    };
    EXPECT_EQ(get(ZOR_EQ_GET_LIB_ENABLE), 130);
    EXPECT_EQ(get(ZOR_EQ_GET_LOWSHELF_ENABLE), 135);
    EXPECT_EQ(get(ZOR_EQ_GET_HIGHPASS_FREQUENCY), 124);
    EXPECT_EQ(get(ZOR_EQ_GET_LOWSHELF_GAIN), 129);
    // The bands cannot be asked for as a single value. They have a command and a structure of
    // their own, used below.
    EXPECT_EQ(get(ZOR_EQ_GET_PEAKING_PARA), failure);
    ZOR_AUDIO_CONFIG lowPass = {ZOR_EQ_SET_LOWPASS_FREQUENCY, 4000};
    EXPECT_EQ(ZOR_EQ_SetConfig(equaliser, ZOR_AUDIO_ONE_KEY, &lowPass, sizeof(lowPass)), 1);
    EXPECT_EQ(get(ZOR_EQ_GET_LOWPASS_FREQUENCY), 4000);
    ZOR_EQ_PEAKING peaking;
    EXPECT_EQ(ZOR_EQ_GetConfig(equaliser, ZOR_EQ_PEAKING_BANDS, &peaking, sizeof(peaking)), 1);
    // The settings hold eight centres, then eight widths, then eight gains. Band 7 is thus in
    // words 7, 15 and 23.
    EXPECT_EQ(peaking.bands[7].centre, 107);
    EXPECT_EQ(peaking.bands[7].width, 115);
    EXPECT_EQ(peaking.bands[7].gain, 123);
}

TEST(AudioSignal, ResamplerTurnsFramesWithoutABreak)
{
    // The output frame is the input frame scaled by the rates: 882 * 16000 / 22050 = 640.
    const struct {
        i32 frame;
        i32 inRate;
        i32 outRate;
        u32 outFrame;
    } cases[] = {
        {320, 8000, 16000, 640},  {512, 16000, 8000, 256},    {640, 16000, 8000, 320},
        {882, 22050, 16000, 640}, {1764, 44100, 48000, 1920}, {640, 16000, 16000, 640},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.inRate);
        ZOR_RES_PARAMETERS parameters = {1, 16, 2, each.frame, each.inRate, each.outRate, 0, 0};
        ZOR_CODER_MEMORY memory;
        EXPECT_EQ(ZOR_RES_GetMemSize(&parameters, &memory), ZOR_RES_OK);
        // Asking for the size also fills in the two byte counts, which were passed as 0.
        EXPECT_EQ(parameters.inBytes, each.frame * 2);
        EXPECT_EQ(parameters.outBytes, i32(each.outFrame * 2));

        Instance resampler(ZOR_RES_GetMemSize, ZOR_RES_Create, parameters);
        // One unbroken tone is cut into five frames. A resampler that forgot the end of a frame
        // would leave a jump at each seam.
        Samples in = tone(400, each.inRate, each.frame * 5), out;
        for (u32 i = 0; i < 5; i++) {
            Samples frame(each.outFrame);
            ZOR_RES_CALL call = {&in[i * each.frame], frame.data(), 0};
            EXPECT_EQ(ZOR_RES_Process(resampler, &call), ZOR_RES_OK);
            EXPECT_EQ(call.outSamples, each.outFrame);
            out.insert(out.end(), frame.begin(), frame.end());
        }
        // A sine that only came one sample late.
        double step = 2 * std::numbers::pi * 400 / each.outRate;
        // The delay is one sample of the input, so its phase follows from the input rate, while
        // the step between results follows from the output rate.
        double late = 2 * std::numbers::pi * 400 / each.inRate;
        // The first results lie before the delayed sine has begun and are left out: from 8000 to
        // 16000 the comparison starts at 16000 / 8000 + 1 = 3.
        for (u32 i = each.outRate / each.inRate + 1; i < out.size(); i++)
            ASSERT_NEAR(out[i], 8000 * std::sin(step * i - late), 110) << i;
    }
}

TEST(AudioSignal, CheckJudgesSpeakerAndMicrophone)
{
    Instance check(ZORALD_GetMemSize, ZORALD_Create, {1, 16000, 0, 16});
    const Samples reference = tone(1000, 16000, 16000);
    // One instance judges all the recordings in turn, so a verdict must not depend on the one
    // before. Both lengths are in samples.
    auto judge = [&](const Samples &captured) {
        ZORALD_IN in = {reference.data(), reference.size(), captured.data(), captured.size(), {}};
        ZORALD_OUT out = {};
        EXPECT_EQ(ZORALD_Process(check, &in, sizeof(in), &out, sizeof(out)), 1);
        return out.verdict;
    };
    // With the same reference, a faint tone of 100 is still healthy, one of 20 counts as not
    // working, and noise without the tone is noisy.
    EXPECT_EQ(judge(tone(1000, 16000, 16000, 100)), ZORALD_HEALTHY);
    EXPECT_EQ(judge(tone(1000, 16000, 16000, 20)), ZORALD_NOT_WORKING);
    EXPECT_EQ(judge(noise(16000)), ZORALD_NOISY);
}

namespace {

// Puts the coders behind one set of function pointers, so the tests below run the same steps for
// each of them. The last three fields describe one frame.
struct CoderLibrary {
    i32 (*getEncoderSize)(const ZOR_CODER_PARAMETERS *, ZOR_CODER_MEMORY *);
    i32 (*createEncoder)(const ZOR_CODER_PARAMETERS *, ZOR_CODER_MEMORY *, void **);
    i32 (*encode)(void *, ZOR_CODER_CALL *);
    i32 (*getDecoderSize)(const ZOR_CODER_PARAMETERS *, ZOR_CODER_MEMORY *);
    i32 (*createDecoder)(const ZOR_CODER_PARAMETERS *, ZOR_CODER_MEMORY *, void **);
    i32 (*decode)(void *, ZOR_CODER_CALL *);
    i32 rate;
    u32 samples;
    u32 bytes; // 0: they differ from frame to frame
};

// 640 samples at 16000 Hz last 40 ms, and 320 bytes in that time make 64 kbit/s.
constexpr CoderLibrary g722 = {ZOR_G722ENC_GetMemSize,
                               ZOR_G722ENC_Create,
                               ZOR_G722ENC_Encode,
                               ZOR_G722DEC_GetMemSize,
                               ZOR_G722DEC_Create,
                               ZOR_G722DEC_Decode,
                               16000,
                               640,
                               320};
// Also 40 ms, but 80 bytes for 320 samples, which is two bits for each.
constexpr CoderLibrary g726 = {ZOR_G726ENC_GetMemSize,
                               ZOR_G726ENC_Create,
                               ZOR_G726ENC_Encode,
                               ZOR_G726DEC_GetMemSize,
                               ZOR_G726DEC_Create,
                               ZOR_G726DEC_Decode,
                               8000,
                               320,
                               80};
constexpr CoderLibrary aac(i32 rate)
{
    return {ZOR_AACENC_GetMemSize,
            ZOR_AACENC_Create,
            ZOR_AACENC_Encode,
            ZOR_AACDEC_GetMemSize,
            ZOR_AACDEC_Create,
            ZOR_AACDEC_Decode,
            rate,
            1024,
            0};
}

std::vector<u8> encodeAll(const CoderLibrary &library, void *encoder, const Samples &samples)
{
    std::vector<u8> coded;
    // The encoders take whole frames, so samples left at the end that do not fill one are dropped.
    for (u32 i = 0; i + library.samples <= samples.size(); i += library.samples) {
        u8 frame[640];
        ZOR_CODER_CALL call = {&samples[i], frame, 0, 0, 0};
        EXPECT_EQ(library.encode(encoder, &call), 1);
        // Without a fixed size a frame must at least be longer than the seven bytes of an ADTS
        // header.
        EXPECT_TRUE(library.bytes ? call.outBytes == library.bytes : call.outBytes > 7);
        coded.insert(coded.end(), frame, frame + call.outBytes);
    }
    return coded;
}

// Feeds the stream in pieces of at most cut bytes, which need not match the frames. Each piece is
// handed over once and whole, so the decoder has to keep an unfinished frame itself.
Samples decodeAll(const CoderLibrary &library, void *decoder, std::span<const u8> coded, u32 cut)
{
    Samples samples;
    while (!coded.empty()) {
        u32 size = std::min<u32>(cut, coded.size());
        // A piece may complete several frames or none, so there is ample room, and outBytes tells
        // how much of it counts.
        Samples out(40 * 1024);
        ZOR_CODER_CALL call = {coded.data(), out.data(), size, 0, 0};
        EXPECT_EQ(library.decode(decoder, &call), 1);
        samples.insert(samples.end(), out.begin(), out.begin() + call.outBytes / 2);
        coded = coded.subspan(size);
    }
    return samples;
}

} // namespace

TEST(AudioCoders, TonesComeBackInWhateverPieces)
{
    for (const CoderLibrary &library : {g722, g726, aac(8000), aac(16000)}) {
        SCOPED_TRACE(testing::Message() << library.samples << " samples, " << library.rate);
        Instance encoder(library.getEncoderSize, library.createEncoder,
                         {library.rate, 1, 16000, 0, 0, 0});
        Instance decoder(library.getDecoderSize, library.createDecoder, {});
        const Samples samples = tone(500, library.rate, 20 * library.samples);
        std::vector<u8> coded = encodeAll(library, encoder, samples);
        // 37 divides none of the fixed frame sizes, so the pieces begin and end within frames.
        Samples back = decodeAll(library, decoder, coded, 37);
        // Nothing may be missing, not even while a decoder is starting up.
        ASSERT_EQ(back.size(), samples.size());
        // The adaptive coders need time to settle, so the first half is not measured.
        auto settled = std::span(back).subspan(back.size() / 2);
        EXPECT_NEAR(strength(settled, 500, library.rate), 8000, 800);
        // Hardly anything may appear at a pitch that was not played, which tells a clean tone from
        // a distorted one.
        EXPECT_LT(strength(settled, 900, library.rate), 400);
    }
}

TEST(AudioCoders, AacFramesOfATickInSilenceKeepTheirLimit)
{
    constexpr CoderLibrary library = aac(8000);
    Instance encoder(library.getEncoderSize, library.createEncoder, {8000, 1, 16000, 0, 2, 0});
    // One minute gives 468 whole frames of 1024, and the last 768 samples are dropped.
    Samples samples(60 * 8000);
    const Samples tick = tone(1000, 8000, 400);
    // Each second begins with 50 ms of tone and is silent for the rest. The checks are those that
    // encodeAll makes on each frame.
    for (u32 second = 0; second < 60; second++)
        std::ranges::copy(tick, samples.begin() + second * 8000);
    encodeAll(library, encoder, samples);
}

TEST(AudioCoders, AacDecoderFindsItsWayInACutStream)
{
    constexpr CoderLibrary library = aac(16000);
    Instance encoder(library.getEncoderSize, library.createEncoder, {16000, 1, 16000, 0, 2, 0});
    std::vector<u8> coded = encodeAll(library, encoder, tone(500, 16000, 10 * 1024));
    // The stream begins with an ADTS header: twelve set bits for synchronisation, then the flags
    // of a frame without checksum.
    EXPECT_EQ(coded[0], 0xFF);
    EXPECT_EQ(coded[1], 0xF1);
    // Bytes of 0xFF still look like the start of a header, so the decoder has to reject them and
    // search on.
    std::fill_n(coded.begin(), 5, u8{0xFF}); // the first header is gone
    Instance decoder(library.getDecoderSize, library.createDecoder, {});
    // Of the ten frames just the damaged one is lost.
    EXPECT_EQ(decodeAll(library, decoder, coded, 320).size(), 9 * 1024);
}

TEST(AudioCoders, ManyInstancesWorkSideBySide)
{
    // The vector grows while the encoders are in use, which works because their blocks stay where
    // they are.
    std::vector<Instance> encoders;
    const Samples samples = tone(500, 16000, 1280);
    std::vector<u8> first;
    for (u32 i = 0; i < 40; i++) {
        encoders.emplace_back(g722.getEncoderSize, g722.createEncoder,
                              ZOR_CODER_PARAMETERS{16000, 1, 16000, 0, 0, 0});
        std::vector<u8> coded = encodeAll(g722, encoders.back(), samples);
        // A new encoder always begins in the same state, so equal samples give equal bytes. The
        // first round has nothing to compare with and takes its own result.
        EXPECT_EQ(i ? first : coded, coded);
        first = coded;
    }
    // The oldest were closed meanwhile: they begin anew. The newest goes on.
    EXPECT_EQ(encodeAll(g722, encoders.front(), samples), first);
    // This encoder has already coded the samples once, and its adapted state makes the bytes
    // differ.
    EXPECT_NE(encodeAll(g722, encoders.back(), samples), first);
}

TEST(AudioCoders, Mp3ComesFrameByFrame)
{
    constexpr u32 rate = 44100, frames = 20;
    auto encoder = board::codecs().makeSoundCoder({board::SoundCodec::Mp3, true, 2, rate});
    // The count is for one channel, so the vector holds twice as many samples, left and right in
    // turn. The right channel has double the pitch, as the last check shows.
    const Samples samples = tone(500, rate, frames * 1152, 8000, 2);
    // An ID3 header of ten bytes announces five more, and these begin like an MP3 frame. The
    // decoder must not take them for one.
    std::vector<u8> file = {'I', 'D', '3', 3, 0, 0, 0, 0, 0, 5, 0xFF, 0xFB, 0x90, 0x64, 1};
    const u32 tag = file.size();
    for (u32 i = 0; i < frames; i++) {
        // 2304 values are one MP3 frame: 1152 for each of the two channels.
        auto frame = std::as_bytes(std::span(samples).subspan(i * 2304, 2304));
        auto coded = encoder->code({reinterpret_cast<const u8 *>(frame.data()), frame.size()});
        file.insert(file.end(), coded.begin(), coded.end());
    }

    Instance decoder(ZOR_MPAUDDEC_GetMemSize, ZOR_MPAUDDEC_Create, {});
    std::vector<u8> staged;
    Samples left, right;
    u32 decoded = 0;
    for (const u8 &byte : file) {
        staged.push_back(byte);
        // The decoder is called when the staged bytes reach a multiple of 100, and once more at
        // the last byte, which is recognised by its address. A frame thus usually arrives in
        // several pieces.
        if (staged.size() % 100 && &byte != &file.back())
            continue;
        // Goes on as long as frames come out, since the staged bytes may hold more than one.
        for (i32 result = 1; result == 1;) {
            i16 out[2304];
            ZOR_MPAUDDEC_CALL call = {staged.data(), out, staged.size(), 0, 0};
            result = ZOR_MPAUDDEC_Decode(decoder, &call);
            if (result == 1) {
                MPAUDDEC_INFO info = {};
                EXPECT_EQ(MPAUDDEC_GetParam(&info, staged.data(), staged.size()), 1);
                EXPECT_EQ(info.bitRate, 128);
                EXPECT_EQ(info.sampleRate, i32(rate));
                EXPECT_EQ(info.channels, 2);
                EXPECT_EQ(call.outBytes, sizeof(out));
                // The tag, too, when it was still there; all but what could begin a frame is not.
                EXPECT_NEAR(call.consumedBytes, decoded ? 417.5 : 422.5, 0.5);
                // At 128 kbit/s and 44100 Hz a frame has 144 * 128000 / 44100 = 417.96 bytes, so
                // it is 417 or 418 long. The first one takes the five bytes after the ID3 header
                // with it.
                decoded++;
                for (u32 i = 0; i < 2304; i += 2) {
                    left.push_back(out[i]);
                    right.push_back(out[i + 1]);
                }
            } else {
                EXPECT_EQ(result, ZOR_MPAUDDEC_MORE_DATA);
                EXPECT_EQ(call.outBytes, 0);
            }
            // Bytes are removed after a call without a frame as well, because the decoder may have
            // passed over some that belong to none.
            staged.erase(staged.begin(), staged.begin() + call.consumedBytes);
        }
    }
    EXPECT_TRUE(staged.empty());
    // The encoder may hold back frames, so the count comes from the bytes. The odd 418th bytes are
    // too few to add a frame: 20 frames have at most 8360, and 8360 / 417 is still 20.
    EXPECT_EQ(decoded, (file.size() - tag) / 417);
    auto settled = std::span(left).subspan(left.size() / 2);
    EXPECT_NEAR(strength(settled, 500, rate), 8000, 500);
    EXPECT_NEAR(strength(std::span(right).subspan(right.size() / 2), 1000, rate), 8000, 500);
}
