// Films on their way from coded frames to the pictures that displays take.
#include <filesystem>

#include "board/device/control.h"
#include "board/memory/blocks.h"
#include "board/memory/control.h"
#include "board/memory/picture.h"
#include "dsp/codec.h"
#include "dsp/decode.h"
#include "playback/vdec_decoder.h"
#include "playback/vdec_hal.h"
#include "playback/vdec_tsk.h"
#include "soc/video_encoder.h"
#include "system/resource.h"
#include "system/task_id.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

using Bytes = std::vector<u8>;

/** An encoder whose pictures are of one grey each. */
class Film {
public:
    Film(u32 codec, u32 width, u32 height) : codec_(codec), width_(width), height_(height)
    {
        RESOURCE_PRM ports = {};
        EXPECT_EQ(resourceGet(RESOURCE_ENCODER_PATH, &ports), 0);
        EXPECT_EQ(hd_videoenc_open(ports.val1, ports.val2, &path_), 0);
        SOC_ENCODER_CONFIG config = {};
        config.codec = codec;
        config.maxBitRate = 0x800000;
        config.bufferMs = 1000;
        EXPECT_EQ(hd_videoenc_set(path_, SOC_ENCODER_CONFIG_PARAM, &config), 0);
        SOC_ENCODER_INPUT input = {width, height, SOC_FORMAT_NV12, 0, 0};
        EXPECT_EQ(hd_videoenc_set(path_, SOC_ENCODER_INPUT_PARAM, &input), 0);
        SOC_ENCODER_CODEC parameters = {};
        parameters.codec = codec;
        // A key frame comes once in 100 pictures. No test encodes that many with one film, so with
        // H.264 and H.265 only the first picture can be decoded alone.
        parameters.gop = 100;
        parameters.quality = codec == SOC_CODEC_JPEG ? 90 : 0;
        EXPECT_EQ(hd_videoenc_set(path_, HD_VIDEOENC_PARAM_OUT_ENC_PARAM, &parameters), 0);
        SOC_ENCODER_RATE rate = {SOC_RATE_CONSTANT, 0x100000, 25, 1, {26, 45, 10},
                                 {26, 45, 10},      {},       4,  0};
        EXPECT_EQ(hd_videoenc_set(path_, HD_VIDEOENC_PARAM_OUT_RATE_CONTROL, &rate), 0);
        EXPECT_EQ(hd_videoenc_start(path_), 0);
    }
    // Gives the encoder path back, so tests can have several films one after another.
    ~Film() { hd_videoenc_close(path_); }

    Bytes encode(u8 luma)
    {
        SOC_VIDEO_FRAME frame = {};
        auto picture = board::makeFrame(frame, {width_, height_, 0, 0});
        for (u32 y = 0; y < height_; y++)
            std::fill_n(picture->planes[0].line(y), width_, luma);
        // The colour plane has half the lines, but both colours side by side in each, so a line is
        // still `width_` bytes. 128 means no colour.
        for (u32 y = 0; y < height_ / 2; y++)
            std::fill_n(picture->planes[1].line(y), width_, 128);
        EXPECT_EQ(hd_videoenc_push_in_buf(path_, &frame, nullptr, 0), 0);
        // The test lets go of its own hold on the picture as soon as the encoder has been given
        // it.
        board::dropBlock(frame.block);
        SOC_ENCODED coded = {};
        EXPECT_EQ(hd_videoenc_pull_out_buf(path_, &coded, 5000), 0);
        Bytes bytes;
        // The units lie in the encoder's memory, so they are joined into a copy before the output
        // is released.
        for (u32 i = 0; i < coded.unitCount; i++) {
            const u8 *unit = board::memoryAt(coded.units[i].phyAddr, coded.units[i].size);
            bytes.insert(bytes.end(), unit, unit + coded.units[i].size);
        }
        EXPECT_EQ(hd_videoenc_release_out_buf(path_, &coded), 0);
        return bytes;
    }

    // Tells the decoder this film's codec and size, even when the bytes come from another film.
    // Some tests use that to announce a wrong size.
    i32 play(Bytes coded, u32 chan = 0) const
    {
        SAL_FRAME_BUF in = {};
        in.width = width_;
        in.height = height_;
        in.virAddr[0] = coded.data();
        in.bufLen = coded.size();
        in.dataFormat = codec_ == SOC_CODEC_H264   ? VIDEO_ENC_TYPE_H264
                        : codec_ == SOC_CODEC_H265 ? VIDEO_ENC_TYPE_H265
                                                   : VIDEO_ENC_TYPE_MJPEG;
        return Vdec_drvProc(chan, &in);
    }

private:
    u32 codec_;
    u32 width_;
    u32 height_;
    u32 path_ = 0;
};

// Looks at the middle pixel only, which is enough as the pictures are of one grey.
u8 greyOf(const SAL_FRAME_BUF &frame)
{
    auto picture = board::openPicture(*frame.pVideoFrame);
    return picture->planes[0].line(picture->height / 2)[picture->width / 2];
}

/** Where the picture of an H.264 key frame begins, with its start code. */
size_t findSlice(const Bytes &key)
{
    // Without such a slice the result is the length of the whole frame.
    const u8 head[] = {0, 0, 0, 1, 0x65};
    return std::ranges::search(key, head).begin() - key.begin();
}

class Decoder : public testing::Test {
protected:
    explicit Decoder(TestHost::EventHook hook = nullptr) : host(108, hook) {}

    // The display's size is set before the start, so pictures come out at 160 x 128 whatever the
    // size of the film.
    void SetUp() override
    {
        ASSERT_EQ(host.start(), 0);
        ASSERT_EQ(Vdec_drvCreate(0), 0);
        const DUP_ASK_PRM ask = {.createFlags = DUP_OPS_FLAG_QUE};
        ASSERT_EQ(Vdec_drvAskCreateChn(0, &display, &ask), 0);
        EXPECT_EQ(setSize(160, 128), 0);
        ASSERT_EQ(Vdec_drvStart(0), 0);
    }

    i32 setSize(u32 width, u32 height)
    {
        const DUP_OUT_RES size = {width, height};
        const DUP_CMD_PRM set = {VDEC_CMD_SET_OUT_SIZE, &size};
        return display->SetBlitPrm(display, &set);
    }

    // Waits for a picture, which then belongs to the caller until PutBlit(). When none comes in
    // time, the frame is returned empty.
    SAL_FRAME_BUF take()
    {
        SAL_FRAME_BUF frame = {};
        EXPECT_TRUE(waitUntil([&] { return display->GetBlit(display, &frame) == 0; }));
        return frame;
    }

    // Takes one picture and gives it back, so it leaves no picture on loan. Coding loses a little,
    // hence the tolerance of 3.
    void expectGrey(u8 luma)
    {
        SAL_FRAME_BUF frame = take();
        ASSERT_TRUE(frame.pVideoFrame);
        EXPECT_EQ(frame.pVideoFrame->width, 160U);
        EXPECT_NEAR(greyOf(frame), luma, 3);
        EXPECT_EQ(display->PutBlit(display, &frame), 0);
    }

    TestHost host;
    VDEC_CHAN_HANDLE *display = nullptr;
};

// Codec, size and parameter sets change while the stream goes on.
TEST_F(Decoder, ShowsEachPictureOfEveryFilm)
{
    const board::MemoryUse before = board::memoryUse();
    constexpr struct {
        u32 codec;
        u32 width;
        u32 height;
        u32 kind;
    } films[] = {
        {SOC_CODEC_H264, 320, 240, VDEC_KIND_PLAT_H264},
        {SOC_CODEC_H264, 640, 480, VDEC_KIND_PLAT_H264},
        {SOC_CODEC_H265, 640, 480, VDEC_KIND_PLAT_H265},
        {SOC_CODEC_JPEG, 320, 240, VDEC_KIND_PLAT_MJPEG},
    };
    for (const auto &[codec, width, height, kind] : films) {
        SCOPED_TRACE(codec);
        Film film(codec, width, height);
        // Four pictures for each film, 40, 80, 120 and 160, each checked before the next is sent,
        // so none can be pushed out unseen.
        for (u8 luma = 40; luma < 200; luma += 40) {
            ASSERT_EQ(film.play(film.encode(luma)), 0);
            expectGrey(luma);
        }
        EXPECT_EQ(g_stVdecDrvStatus.obj[0].decKind, kind);
    }
    EXPECT_EQ(Vdec_drvStop(0), 0);
    // Changing films may not leave old pictures behind: after the stop as many blocks are in use
    // as before the first film.
    EXPECT_EQ(board::memoryUse().blocks, before.blocks);
}

TEST_F(Decoder, TakesNewParameterSetsInMidStream)
{
    Film film(SOC_CODEC_H264, 320, 240);
    const Bytes key = film.encode(60);
    board::clearCalls();
    ASSERT_EQ(film.play(key), 0);
    EXPECT_EQ(board::callCount("hd_videodec_start"), 1U) << "for the sets alone";
    expectGrey(60);
    board::clearCalls();
    ASSERT_EQ(film.play(key), 0);
    expectGrey(60);
    // A unit of type 6 goes between the sets and the slice. The sets stay the same, so the decoder
    // need not start again for it.
    Bytes noted = key; // as encoders do that write the time into each key frame
    const u8 note[] = {0, 0, 0, 1, 0x06, 0x05, 0x01, 0x77, 0x80};
    noted.insert(noted.begin() + findSlice(key), std::begin(note), std::end(note));
    ASSERT_EQ(film.play(noted), 0);
    expectGrey(60);
    EXPECT_EQ(board::callCount("hd_videodec_start"), 0U) << "the same sets";

    // The picture that the next film's sets describe is told to have the size of the last one's.
    Film next(SOC_CODEC_H264, 640, 480);
    // `film` still announces 320 x 240 while the sets say 640 x 480. The sets must win, at the
    // cost of one new start.
    ASSERT_EQ(film.play(next.encode(90)), 0);
    expectGrey(90);
    EXPECT_EQ(board::callCount("hd_videodec_start"), 1U);
}

/** Encoders can send their sets with any picture, and have no more key frames than the first. */
TEST_F(Decoder, TakesSetsWithOrdinaryPictures)
{
    for (u32 codec : {SOC_CODEC_H264, SOC_CODEC_H265}) {
        Film film(codec, 320, 240);
        const Bytes key = film.encode(60);
        const u8 slice = codec == SOC_CODEC_H264 ? 0x65 : 0x26;
        const u8 head[] = {0, 0, 0, 1, slice};
        // What stands in front of the key slice: the parameter sets with their start codes.
        const Bytes sets(key.begin(), std::ranges::search(key, head).begin());
        ASSERT_EQ(film.play(key), 0);
        expectGrey(60);
        board::clearCalls();
        // These are ordinary pictures behind repeated sets. A new start would lose the picture
        // they refer to, so none may happen.
        for (u8 luma : {90, 120}) {
            const Bytes other = film.encode(luma);
            Bytes frame = sets;
            frame.insert(frame.end(), other.begin(), other.end());
            ASSERT_EQ(film.play(frame), 0);
            expectGrey(luma);
        }
        EXPECT_EQ(board::callCount("hd_videodec_start"), 0U);
    }
}

/** Some encoders call their H.264 key pictures less important: the bits beside a unit's type. */
TEST_F(Decoder, TakesKeyFramesOfOtherEncoders)
{
    Film film(SOC_CODEC_H264, 320, 240);
    Bytes key = film.encode(60);
    const u8 startCode[] = {0, 0, 0, 1};
    // Clears one of the two importance bits behind each start code: 0x67 becomes 0x27 and 0x65
    // becomes 0x25, while the type in the low five bits stays.
    for (size_t at = 0; at + 4 < key.size(); at++)
        if (std::equal(startCode, std::end(startCode), &key[at]))
            key[at + 4] &= ~0x40;
    ASSERT_EQ(film.play(key), 0);
    expectGrey(60);
}

TEST_F(Decoder, RefusesWhatTheUnitCannotTake)
{
    Film film(SOC_CODEC_H264, 320, 240);
    const Bytes key = film.encode(60), other = film.encode(61);
    const size_t slice = findSlice(key);
    Bytes oddSlice = key;
    // The byte behind the unit's header starts the slice header. 0xB8 reads there as macroblock 0
    // and slice type 2, the bits 1 and 011.
    oddSlice.at(slice + 5) = 0xB8;

    board::clearCalls();
    EXPECT_EQ(film.play(other), 0) << "waits for a key frame";
    EXPECT_EQ(film.play(oddSlice), -1);
    EXPECT_EQ(film.play({key.begin() + 1, key.end()}), -1) << "short start code";
    // Cuts within the first start code, behind it, behind one unit header, behind the sets, and
    // behind the header of the slice.
    for (size_t length : {size_t(1), size_t(4), size_t(5), slice, slice + 5})
        EXPECT_EQ(film.play({key.begin(), key.begin() + length}), -1) << length;
    EXPECT_EQ(film.play({}), -1);
    SAL_FRAME_BUF in = {};
    in.virAddr[0] = const_cast<u8 *>(key.data());
    in.bufLen = key.size();
    // A side of zero, a height above the limit, and 65536 x 65536, whose product is 0 in 32 bits.
    for (auto [width, height] :
         {std::pair(0U, 240U), {320U, 0U}, {1920U, 1089U}, {65536U, 65536U}}) {
        in.width = width;
        in.height = height;
        EXPECT_EQ(Vdec_drvProc(0, &in), -1) << width;
    }
    // Nothing so far reached the decoding unit, not even the ordinary picture that was answered
    // with 0.
    EXPECT_EQ(board::callCount("hd_videodec_push_in_buf"), 0U);
    EXPECT_EQ(film.play(key), 0);
    expectGrey(60);
}

// Two displays hold pictures at once; the decoder is stopped below them.
TEST_F(Decoder, LendsPicturesUntilTheyComeBack)
{
    Film film(SOC_CODEC_H264, 320, 240);
    SAL_FRAME_BUF none = {};
    // Giving back an empty frame is allowed and does nothing.
    EXPECT_EQ(display->PutBlit(display, &none), 0);
    ASSERT_EQ(film.play(film.encode(60)), 0);
    SAL_FRAME_BUF first = take();
    ASSERT_EQ(film.play(film.encode(90)), 0);
    SAL_FRAME_BUF second = take();

    EXPECT_EQ(display->PutBlit(display, &second), 0);
    EXPECT_NEAR(greyOf(first), 60, 3);
    EXPECT_EQ(display->PutBlit(display, &second), 0) << "a second time changes nothing";
    EXPECT_EQ(Vdec_drvStop(0), 0);
    EXPECT_EQ(display->GetBlit(display, &none), -1);
    // The stop must leave a picture on loan readable until its holder returns it.
    EXPECT_NEAR(greyOf(first), 60, 3);
    EXPECT_EQ(display->PutBlit(display, &first), 0);

    ASSERT_EQ(Vdec_drvStart(0), 0);
    // The restarted decoder has no picture to build on, so this one is accepted and not shown. The
    // new film's first picture is a key frame, and 150 in the copy shows that it was the one
    // displayed.
    ASSERT_EQ(film.play(film.encode(120)), 0) << "not a key frame";
    ASSERT_EQ(film.play(Film(SOC_CODEC_H264, 320, 240).encode(150)), 0);
    TestFrame copy(80, 64, {0, 0, 0});
    EXPECT_TRUE(waitUntil([&] { return display->CopyBlit(display, &copy.buf) == 0; }));
    EXPECT_NEAR(copy.at(40, 32).y, 150, 3);
}

TEST_F(Decoder, ShowsTheNewestToASlowDisplay)
{
    Film film(SOC_CODEC_H264, 320, 240);
    for (u8 luma = 40; luma < 200; luma += 10) {
        // The count is taken before the picture is sent, so that its own effect is not missed.
        u32 pulls = board::callCount("hd_videoproc_release_out_buf");
        ASSERT_EQ(film.play(film.encode(luma)), 0);
        // From the fifth on each picture pushes out another one.
        EXPECT_TRUE(luma < 80 || waitUntil([&] {
                        return board::callCount("hd_videoproc_release_out_buf") > pulls;
                    }));
    }
    // The last picture was 190. With four of them kept the oldest left would be 160, so 140 leaves
    // some margin.
    EXPECT_GE(greyOf(take()), 140);
}

/** Over wireless networks pictures come in groups. */
TEST_F(Decoder, LetsPicturesWaitWhileTwoWindowsKeepTheirs)
{
    Film film(SOC_CODEC_H264, 320, 240);
    for (u8 luma : {40, 60}) {
        ASSERT_EQ(film.play(film.encode(luma)), 0);
        // The two pictures are deliberately not given back, so the next three have to find room
        // beside them.
        take();
    }
    for (u8 luma : {100, 120, 140})
        ASSERT_EQ(film.play(film.encode(luma)), 0);
    EXPECT_TRUE(waitUntil([] { return SAL_queGetCount(dsp::decoders[0].fullQue) == 3; }));
    // All three come out in the order they were sent; a waiting group may not shrink to its
    // newest.
    for (u8 luma : {100, 120, 140})
        expectGrey(luma);
}

TEST_F(Decoder, ReportsARefusedSize)
{
    EXPECT_EQ(setSize(160, 128), 0) << "as it is";
    // Only a real change of size reaches the unit, so the refusal is prepared after the call that
    // repeats the old size.
    board::failNext("hd_videoproc_set");
    EXPECT_EQ(setSize(320, 240), -1);
    const DUP_CMD_PRM other = {DUP_CMD_SET_OUTCHN_START, nullptr};
    EXPECT_EQ(display->SetBlitPrm(display, &other), 0);
    EXPECT_EQ(display->SetBlitPrm(display, nullptr), -1);
}

TEST_F(Decoder, FeedsABoundUnitByItself)
{
    RESOURCE_PRM encoder = {};
    ASSERT_EQ(resourceGet(RESOURCE_ENCODER_PATH, &encoder), 0);
    VDEC_BIND_PRM target = {SYSTEM_MOD_ID_DISP, 0, encoder.val1, 320, 240};
    board::clearCalls();
    EXPECT_EQ(Vdec_drvBindBlit(display, &target, 1), 0);
    ASSERT_EQ(board::callCount("hd_videoproc_bind"), 1U);
    EXPECT_EQ(board::calls("hd_videoproc_bind")[0].word(4), encoder.val1);
    EXPECT_EQ(Vdec_drvBindBlit(display, &target, 0), 0);
    EXPECT_EQ(board::callCount("hd_videoproc_unbind"), 1U);
    target.modId = SYSTEM_MOD_ID_DUP;
    EXPECT_EQ(Vdec_drvBindBlit(display, &target, 1), -1);
}

TEST_F(Decoder, SavesWhatItDecodes)
{
    // The command is copied into a string of its own because the function takes a writable text.
    const auto type = [](std::string text) { return Vdec_drvProcProcess(text.data()); };
    const std::filesystem::path file = board::machinePath("/home/config/vdec_0.h264");
    std::filesystem::remove(file);
    EXPECT_EQ(type("stream 1 1"), -1) << "no such decoder";
    EXPECT_EQ(type("stream 0 2"), -1);
    EXPECT_EQ(type("stream 4 1"), -1);
    EXPECT_EQ(type("stream 0"), -1);
    ASSERT_EQ(type("stream 0 1"), 0);
    Film film(SOC_CODEC_H264, 320, 240);
    const Bytes key = film.encode(60);
    EXPECT_EQ(film.play(key), 0);
    EXPECT_EQ(type("stream 0 0"), 0);
    EXPECT_EQ(film.play(key), 0);
    // The second key frame came after saving was switched off, so the file holds exactly one.
    EXPECT_EQ(std::filesystem::file_size(file), key.size());

    const std::filesystem::path pictures = board::machinePath("/home/config/vdec_0.yuv");
    std::filesystem::remove(pictures);
    EXPECT_EQ(type("yuv 1 2"), -1);
    ASSERT_EQ(type("yuv 0 2"), 0);
    for (u32 i = 0; i < 3; i++)
        EXPECT_EQ(film.play(key), 0);
    // Pictures are saved at the display's size: 160 * 128 * 3 / 2 = 30720 bytes. Three are played,
    // but the command asked for two.
    constexpr u32 pictureBytes = 160 * 128 * 3 / 2;
    EXPECT_TRUE(waitUntil([&] {
        // file_size() throws for a missing file, so its existence is checked first.
        return std::filesystem::exists(pictures) &&
               std::filesystem::file_size(pictures) == 2 * pictureBytes;
    }));

    EXPECT_EQ(type("chninfo 3 1 1"), 0);
    EXPECT_EQ(DemPrintChnInfoCheckFlag(3, 1), 1U);
    EXPECT_EQ(DemPrintChnInfoCheckFlag(3, 0), 0U);
    EXPECT_EQ(type("declog 0 1"), 0);
    EXPECT_EQ(Vdec_drvOpenDecLog(2), 1U);
}

TEST_F(Decoder, IsDeletedAndCreatedAgain)
{
    SAL_FRAME_BUF held;
    {
        Film film(SOC_CODEC_H264, 320, 240);
        ASSERT_EQ(film.play(film.encode(60)), 0);
        held = take();
        // The channel goes while a picture is still on loan. Until it is created again, starting,
        // playing and taking all have to fail.
        ASSERT_EQ(Vdec_drvDelete(0), 0);
        EXPECT_EQ(Vdec_drvStart(0), -1);
        EXPECT_EQ(film.play(film.encode(60)), -1);
        EXPECT_EQ(display->GetBlit(display, &held), -1);
    }
    ASSERT_EQ(Vdec_drvCreate(0), 0);
    ASSERT_EQ(Vdec_drvStart(0), 0);
    Film film(SOC_CODEC_H265, 320, 240);
    ASSERT_EQ(film.play(film.encode(90)), 0);
    // The display handle from SetUp() is used on, and its size is not set again, so both must
    // outlast the deletion.
    expectGrey(90);
}

TEST(DecoderUnit, LeavesPathsToOthersWhenItsCreationFails)
{
    RESOURCE_PRM taken = {};
    // Takes the processing devices until none is left, so that creating a decoder has to fail.
    while (resourceGet(RESOURCE_PROCESSING_DEVICE, &taken) == 0) {
    }
    const VDEC_HAL_PRM prm = {0, 320, 240, VIDEO_ENC_TYPE_H264, 0};
    for (u32 tries = 0; tries < 5; tries++)
        EXPECT_EQ(Vdec_halCreateChn(&prm), nullptr);
    // Five failed tries must have returned the decoder path they may have taken, or none would be
    // left here.
    EXPECT_EQ(resourceGet(RESOURCE_DECODER_PATH, &taken), 0);
}

// Stops the decoder from inside its own report of the size, so the stop must not wait for the
// caller that is reporting.
void stopFromEvent(HostEvent &event)
{
    if (event.info.type == STREAM_ELEMENT_DEC_CAP_INFO) {
        EXPECT_EQ(Vdec_drvStop(0), 0);
    }
}

class DecoderOfAHastyHost : public Decoder {
protected:
    DecoderOfAHastyHost() : Decoder(stopFromEvent) {}
};

TEST_F(DecoderOfAHastyHost, TellsTheSizeOnceAndStaysStopped)
{
    ASSERT_EQ(Vdec_drvSetCapEn(0), 0);
    Film film(SOC_CODEC_H264, 320, 240);
    for (u8 luma : {40, 60, 80}) {
        // Checked before each of the three pictures: the size is told only once the third has been
        // played.
        EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_DEC_CAP_INFO).empty());
        EXPECT_EQ(film.play(film.encode(luma)), 0);
    }
    auto size = host.waitFor(STREAM_ELEMENT_DEC_CAP_INFO).as<DEC_CAP_INFO>();
    EXPECT_EQ(size.width, 320U);
    EXPECT_EQ(size.height, 240U);
    board::clearCalls();
    // The stopped decoder answers with 0 but must neither start again nor pass the picture on.
    EXPECT_EQ(film.play(film.encode(100)), 0);
    EXPECT_EQ(board::callCount("hd_videodec_push_in_buf"), 0U);
    EXPECT_EQ(board::callCount("hd_videodec_start"), 0U);
}

} // namespace
