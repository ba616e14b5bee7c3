// JPEGs of the cameras for the host, and of pictures that other modules bring.
#include "board/memory/control.h"
#include "encode/jpeg_drv.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/test_frame.h"

namespace {

test::DecodedPicture decodeJpeg(const u8 *data, u32 size)
{
    std::vector<test::StreamPacket> file = {{true, 0, 0, {data, data + size}}};
    auto pictures = test::streamReader().decode(file, VIDEO_ENC_TYPE_MJPEG);
    EXPECT_EQ(pictures.size(), 1U);
    return pictures.empty() ? test::DecodedPicture{} : pictures[0];
}

} // namespace

TEST(FaceSnapshot, IsTheGivenPictureWithTheGivenQuality)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(Jpeg_drvExtraCreate(1), -1);
    EXPECT_EQ(Jpeg_drvExtraCreate(JPEG_DEV_MAX), -1);
    for (u32 dev : {JPEG_DEV_FACE, JPEG_DEV_MODEL}) {
        SCOPED_TRACE(dev);
        std::vector<u8> buffer(100'000);
        SAL_FRAME_BUF destination = {};
        auto code = [&](const TestFrame &source, u32 quality, u32 capacity) {
            destination.quality = quality;
            destination.virAddr[0] = buffer.data();
            destination.bufLen = capacity;
            return Jpeg_drvEncDev(dev, &source.buf, &destination);
        };
        TestFrame wide(640, 480, {60, 128, 128}), high(202, 300, {200, 128, 128});
        wide.paint(320, 0, 320, 480, {180, 128, 128});
        for (u32 x = 0; x < 320; x += 12)
            wide.paint(x, x, 6, 6, {90, 128, 128}); // details, which cost bytes
        EXPECT_EQ(code(wide, 95, buffer.size()), -1) << "the device is not there yet";
        ASSERT_EQ(Jpeg_drvExtraCreate(dev), 0);
        ASSERT_EQ(Jpeg_drvExtraCreate(dev), 0);

        ASSERT_EQ(code(wide, 95, buffer.size()), 0);
        u32 fineSize = destination.bufLen;
        auto shown = decodeJpeg(buffer.data(), fineSize);
        ASSERT_EQ(shown.width, 640U);
        ASSERT_EQ(shown.height, 480U);
        EXPECT_NEAR(shown.luma[640 * 240 + 310], 60, 2);
        EXPECT_NEAR(shown.luma[640 * 240 + 330], 180, 2);

        EXPECT_EQ(code(wide, 95, fineSize - 1), -1);
        EXPECT_EQ(destination.bufLen, 0U);
        ASSERT_EQ(code(high, 95, buffer.size()), 0);
        shown = decodeJpeg(buffer.data(), destination.bufLen);
        ASSERT_EQ(shown.width, 202U);
        ASSERT_EQ(shown.height, 300U);
        EXPECT_NEAR(shown.luma[202 * 299 + 201], 200, 2);

        destination = {};
        destination.quality = 20;
        ASSERT_EQ(Jpeg_drvEncDev(dev, &wide.buf, &destination), 0);
        EXPECT_LT(destination.bufLen, fineSize);
        EXPECT_EQ(decodeJpeg(destination.virAddr[0], destination.bufLen).width, 640U);
    }
}
