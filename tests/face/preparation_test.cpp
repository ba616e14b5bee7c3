// How the host's pictures are read, and made ready for the engine.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "board/device/control.h"
#include "encode/jpeg_drv.h"
#include "face/dfr_hal.h"
#include "face/pictures/bm_debug.h"
#include "face/pictures/compressed_head.h"
#include "face/pictures/decode_buffer.h"
#include "face/pictures/picture_engine.h"
#include "face/pictures/picture_reader.h"
#include "soc/compressed_picture.h"
#include "tests/support/picture_files.h"
#include "tests/support/test_host.h"

namespace {

using test::Bytes;

BmBufInfo buf;

Bytes greyBmp(u32 width, u32 height)
{
    return test::makeBmp(width, height, 24, [](u32, u32) { return test::Colour{90, 90, 90}; });
}

Bytes greyJpeg(u32 width, u32 height)
{
    return test::makeJpeg({width, height, {0x22, 0x11, 0x11}}, [](u32, u32) {
        return Bytes{90, 128, 128};
    });
}

Bytes compressed(u32 width, u32 height)
{
    const Bytes pixels(width * height * 3 / 2, 90);
    Bytes file(BM_COMPRESSED_HEAD + SOC_COMPRESSED_SIZE);
    const ImgCompHead head = {0, BM_COMPRESSED_HEAD, u32(file.size()), width, height};
    const DfrFaceRec face = {};
    Dfr_ImagePutCompressHead(file.data(), &head, &face);
    image_compress(pixels.data(), width, height, SOC_COMPRESSED_FORMAT, &file[BM_COMPRESSED_HEAD],
                   SOC_COMPRESSED_SIZE);
    return file;
}

class PicturePreparation : public testing::Test {
protected:
    void SetUp() override
    {
        constexpr DFR_SIZE size = {BM_FRAME_SIDE, BM_FRAME_SIDE};
        ASSERT_EQ(host.start(), 0);
        ASSERT_EQ(Dfr_drvImageEngInit(), 0);
        ASSERT_EQ(Jpeg_drvExtraCreate(JPEG_DEV_FACE), 0);
        ASSERT_EQ(Dfr_ImageDecBufInit(), 0);
        ASSERT_EQ(DfrHal_PhyAllocBuf(&buf.frame, &size, DFR_ALLOC_MEDIA), 0);
        dsp::lendEngineFrames(buf);
        picture.resize(BM_PICTURE_MAX);
        buf.picture = picture.data();
    }

    /** The result code. */
    static u32 read(const Bytes &file, u32 kind = BM_KIND_JPEG)
    {
        std::ranges::copy(file, buf.picture);
        buf.length = file.size();
        buf.kind = kind;
        buf.isReduced = buf.rotation = buf.code = 0;
        const i32 status = kind == BM_KIND_COMPRESSED ? Dfr_ImageGetCompPicBmInfo(&buf)
                                                      : Dfr_ImageGetPicBmInfo(&buf);
        EXPECT_EQ(status, buf.code ? -1 : 0);
        return buf.code;
    }

    static u32 prepare()
    {
        EXPECT_EQ(Dfr_ImageFacePreProcess(&buf), buf.code ? -1 : 0);
        return buf.code;
    }

    TestHost host{108};
    Bytes picture;
};

} // namespace

TEST_F(PicturePreparation, ReadsPicturesOfAllSizes)
{
    constexpr struct {
        u32 width, height, code, frameWidth, frameHeight;
    } cases[] = {
        {640, 480, BM_OK, 640, 480},         {482, 646, BM_OK, 480, 644},
        {1000, 600, BM_OK, 960, 576},        {962, 962, BM_OK, 960, 960},
        {500, 1250, BM_OK, 384, 960},        {31, 500, BM_UNREADABLE, 0, 0},
        {2000, 40, BM_SCALING_FAILED, 0, 0},
    };
    for (const auto &[width, height, code, frameWidth, frameHeight] : cases) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        for (const Bytes &file : {greyBmp(width, height), greyJpeg(width, height)}) {
            if (file.size() > BM_PICTURE_MAX)
                continue;
            ASSERT_EQ(read(file), code);
            if (code != BM_OK)
                continue;
            const SAL_FRAME_BUF &frame = buf.frame;
            EXPECT_EQ(frame.width, frameWidth);
            EXPECT_EQ(frame.height, frameHeight);
            EXPECT_NEAR(frame.virAddr[0][0], 90, 7);
            EXPECT_EQ(frame.virAddr[0][frameWidth * (frameHeight - 5)], frame.virAddr[0][0]);
            EXPECT_NEAR(frame.virAddr[0][frameWidth * frameHeight * 3 / 2 - 1], 128, 1);
        }
    }
    ASSERT_EQ(read(greyBmp(482, 646)), BM_OK);
    EXPECT_FLOAT_EQ(buf.scale[0], 482 / 480.0F);
    EXPECT_FLOAT_EQ(buf.scale[1], 646 / 644.0F);

    EXPECT_EQ(read({}), BM_NO_PICTURE);
    EXPECT_EQ(read(Bytes(100, 7)), BM_UNREADABLE);
    g_bmDecode.maxPix = 640 * 480 - 1;
    EXPECT_EQ(read(greyBmp(640, 480)), BM_UNREADABLE);
}

TEST_F(PicturePreparation, ReadsCompressedPicturesWithASoundHeader)
{
    const Bytes file = compressed(640, 480);
    ASSERT_EQ(read(file, BM_KIND_COMPRESSED), BM_OK);
    EXPECT_EQ(buf.frame.width, 640U);
    EXPECT_EQ(buf.frame.height, 480U);
    EXPECT_EQ(buf.frame.virAddr[0][640 * 480 - 1], 90);
    ASSERT_EQ(read(compressed(354, 434), BM_KIND_COMPRESSED), BM_OK);
    EXPECT_EQ(buf.frame.width, 352U);
    EXPECT_EQ(buf.frame.height, 432U);

    for (u32 byte : {0, 1, 7, 32, 34}) { // version, length, marker; the payload's sides
        Bytes wrong = file;
        wrong[byte] ^= 0x11;
        EXPECT_EQ(read(wrong, BM_KIND_COMPRESSED), BM_UNREADABLE) << "byte " << byte;
    }
    for (size_t length : {size_t(3), size_t(32), file.size() - 1})
        EXPECT_EQ(read({file.begin(), file.begin() + length}, BM_KIND_COMPRESSED), BM_UNREADABLE);
}

TEST_F(PicturePreparation, ConvertsACompressedPictureToABmp)
{
    ASSERT_EQ(read(compressed(768, 432), BM_KIND_COMPRESSED), BM_OK);
    buf.mode = BM_MODE_TO_BMP;
    buf.skipDetection = 1;
    buf.frame.virAddr[0][0] = 250; // the left top pixel: brighter blue than there is
    std::fill_n(buf.frame.virAddr[1], 2, 200);
    ASSERT_EQ(prepare(), BM_OK);
    EXPECT_EQ(buf.length, 995'382U);
    const u8 *topRow = buf.picture + 54 + 768 * 3 * 431;
    EXPECT_EQ(Bytes(topRow, topRow + 6), (Bytes{255, 174, 255, 217, 14, 191}));
    EXPECT_EQ(Bytes(buf.picture + 54, buf.picture + 57), (Bytes{90, 90, 90}));

    ASSERT_EQ(read(compressed(960, 960), BM_KIND_COMPRESSED), BM_OK);
    EXPECT_EQ(prepare(), BM_UNREADABLE) << "more than the buffer holds";
}

TEST_F(PicturePreparation, SearchesAFaceAsOftenAsTheShellSays)
{
    struct {
        u32 isTurning, isTrying, searches;
    } const cases[] = {{0, 0, 1}, {1, 0, 4}, {0, 1, 15}, {1, 1, 18}};
    // The larger one can't be enlarged.
    for (u32 side : {640, 1000}) {
        for (const auto &[isTurning, isTrying, searches] : cases) {
            g_bmSwitches.isTurning = isTurning;
            g_bmSwitches.isTrying = isTrying;
            ASSERT_EQ(read(greyJpeg(side, side)), BM_OK);
            const u32 before = board::callCount("QRN_InputData_V2");
            EXPECT_EQ(prepare(), BM_NO_FACE);
            EXPECT_EQ(board::callCount("QRN_InputData_V2") - before, searches) << side;
        }
    }
    g_bmSwitches.isTrying = 0;
    ASSERT_EQ(read(greyJpeg(640, 640)), BM_OK);
    board::failNext("hd_gfx_rotate");
    EXPECT_EQ(prepare(), BM_DETECTION_FAILED) << "it may be in a turn that is missing";
}

TEST_F(PicturePreparation, KeepsTheHostsOwnJpegOnRequest)
{
    const Bytes file = greyJpeg(352, 432);
    const auto isKept = [&] { return std::equal(file.begin(), file.end(), buf.picture); };
    ASSERT_EQ(read(file), BM_OK);
    EXPECT_EQ(prepare(), BM_OK);
    EXPECT_FALSE(isKept());
    g_bmSwitches.isForced = 0;
    ASSERT_EQ(read(file), BM_OK);
    EXPECT_EQ(prepare(), BM_OK);
    EXPECT_TRUE(isKept());
    EXPECT_EQ(buf.length, file.size());
    buf.rotation = 2;
    EXPECT_EQ(prepare(), BM_OK);
    EXPECT_FALSE(isKept()) << "the face stands elsewhere in it";
}
