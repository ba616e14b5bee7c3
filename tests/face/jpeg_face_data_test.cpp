// The face that a JPEG carries in a comment segment.
#include "face/library/jpeg_face_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "tests/support/picture_files.h"
#include "tests/support/stream_reader.h"

namespace {

using test::Bytes;

// Where the fields stand in a written picture.
constexpr u32 wType = 12, secondMagic = 18, faceType = 174, count = 176, devType = 200;
// Byte offsets from the start of the whole file, valid only while the segment directly follows the
// two-byte start marker. A test that inserts a segment or points must patch its bytes with that
// shift in mind.
constexpr u32 records = 210, pointNum = records + 284, model = records + 308;

constexpr u8 noVersion[16] = {};

// Each call has to give the same picture, since tests build it again to compare with the written
// one. The pattern therefore depends on column and row alone.
Bytes plainPicture()
{
    return test::makeJpeg({128, 64, {0x11}}, [](u32 column, u32 row) {
        return std::vector<u8>{u8(column * 12 + row * 5)};
    });
}

// The rectangle mixes values that fit a record with ones that don't: -0.1 is below its range, 50
// above it, and attrB is not a number. LeavesThePictureAsItIs and IsReadBack state what becomes of
// them.
DFR_FD_INFO someFace()
{
    DFR_FD_INFO fd = {};
    fd.rect = {0.5F, -0.1F, 50, 0.25F};
    for (u32 i = 0; i < 5; i++)
        fd.points[i] = {0.1F * i, 0.05F * i};
    // The highest and the lowest bit are set, so a detour through float would show: it would round
    // the low bit away.
    fd.engineWord = 0x80000001;
    fd.eyeDist = 141;
    fd.attrB = NAN;
    fd.attrC = 3;
    fd.attrD[3] = 0.75F;
    return fd;
}

DFR_BM_INFO someModel(u32 length = 272)
{
    DFR_BM_INFO bm = {};
    // Since 7 is odd, the byte values repeat only after 256 steps, so a model that is read back
    // shifted by a few bytes doesn't compare equal.
    for (u32 i = 0; i < length; i++)
        bm.model[i] = u8(i * 7 + 1);
    bm.modelLen = length;
    return bm;
}

// Dfr_addCOM2JPEG grows the picture in place and isn't told how much room there is, so 4096 spare
// bytes are added first. The resize has to come before data() is taken, as it may move the bytes.
// The library reports the new size in pic.length; after a refusal that is still the old one, and
// the last resize takes the spare bytes off again.
u32 write(Bytes &picture, const DFR_FD_INFO *fd, const DFR_BM_INFO *bm, const void *qs = nullptr)
{
    const u32 length = picture.size();
    picture.resize(length + 4096);
    DFR_COM_PICTURE pic = {length, picture.data()};
    const u32 status = Dfr_addCOM2JPEG(fd, bm, qs, &pic);
    picture.resize(pic.length);
    return status;
}

/** Reads a copy behind which nothing may be read. */
u32 read(const Bytes &picture, DFR_FD_INFO *fd, DFR_BM_INFO *bm, void *qs = nullptr)
{
    // write() leaves spare capacity behind its picture, where a read past the end would go
    // unnoticed. The copy is allocated for its own length.
    const Bytes copy(picture.begin(), picture.end());
    const u32 length = copy.size();
    return Dfr_getJPEGCOMdata(copy.data(), &length, fd, bm, qs);
}

class JpegFaceData : public testing::Test {
protected:
    // The device name and type are global to the library. Reading compares a picture with them, so
    // they must be set before a test reads.
    void SetUp() override { Dfr_addDevInfo("J3x", noVersion, 0, 0x6002); }

    Bytes written()
    {
        Bytes picture = plainPicture();
        EXPECT_EQ(write(picture, &face, &bm), 0U);
        return picture;
    }

    const DFR_FD_INFO face = someFace();
    const DFR_BM_INFO bm = someModel();
    DFR_FD_INFO fd = {};
    DFR_BM_INFO found = {};
};

} // namespace

TEST_F(JpegFaceData, LeavesThePictureAsItIs)
{
    const Bytes plain = plainPicture();
    const Bytes picture = written();
    // The marker's 2 bytes and the 790 that the segment's length field gives, as that field counts
    // itself but not the marker.
    ASSERT_EQ(picture.size(), plain.size() + 792);
    // The segment goes right behind the start marker FF D8. Its length is stored high byte first,
    // 0x0316 = 790, as JPEG demands, while the fields within are stored low byte first.
    const u8 start[] = {0xFF, 0xD8, 0xFF, 0xFE, 0x03, 0x16, 'I', 'P', 'J', 'Q', 1, 1,
                        1,    0,    0x8C, 0x02, 0,    0,    'S', 'C', 'V', 'A', 0};
    EXPECT_TRUE(std::ranges::equal(start, std::span(picture).first(sizeof(start))));
    const u8 info[] = {6, 0, 1, 0, 'J', '3', 'x', 0};
    EXPECT_EQ(memcmp(&picture[faceType], info, sizeof(info)), 0);
    // The type 0x6002 from SetUp(), low byte first.
    const u8 end[] = {0x02, 0x60, 1, 0, 0x48, 0x02, 0, 0, 0, 0}; // then half, nothing, too much
    EXPECT_EQ(memcmp(&picture[devType], end, sizeof(end)), 0);
    // Coordinates are stored as whole numbers of 1/100,000,000: 0.5 becomes 50,000,000. What
    // doesn't fit is clamped, so -0.1 becomes 0 and 50, which would need 5,000,000,000, becomes
    // the largest u32.
    const u32 rect[] = {50'000'000, 0, UINT32_MAX, 25'000'000};
    EXPECT_EQ(memcmp(&picture[records], rect, sizeof(rect)), 0);
    int year = 0;
    // The starred fields are matched but not counted, so 1 means that the year was read. Only a
    // lower bound is checked, which keeps the test independent of today's date.
    EXPECT_EQ(
        sscanf(reinterpret_cast<const char *>(&picture[142]), "%d-%*d-%*d %*d:%*d:%*d", &year), 1);
    EXPECT_GE(year, 1970);

    // A decoder has to skip the comment segment, so both pictures must give the same luma.
    const auto decode = [](const Bytes &file) {
        return test::streamReader().decode({{true, 0, 0, file}}, VIDEO_ENC_TYPE_MJPEG);
    };
    const auto before = decode(plain), after = decode(picture);
    ASSERT_EQ(after.size(), 1U);
    EXPECT_EQ(after[0].luma, before[0].luma);
}

TEST_F(JpegFaceData, IsReadBack)
{
    ASSERT_EQ(read(written(), &fd, &found), 0U);
    EXPECT_EQ(fd.rect.x, 0.5F);
    EXPECT_EQ(fd.rect.y, 0);
    // The clamped 4,294,967,295 divided by 100,000,000, not the 50 that was passed in.
    EXPECT_NEAR(fd.rect.w, 42.94967F, 1e-5);
    for (u32 i = 0; i < 5; i++)
        EXPECT_NEAR(fd.points[i].x, face.points[i].x, 1e-7);
    EXPECT_EQ(fd.engineWord, face.engineWord);
    EXPECT_EQ(fd.eyeDist, 141U);
    EXPECT_EQ(fd.attrB, 0);
    EXPECT_EQ(fd.attrC, 3U);
    EXPECT_EQ(fd.attrD[3], 0.75F);
    // someModel() leaves this flag at 0, so it is the reader that sets it.
    EXPECT_EQ(found.valid, 1U);
    ASSERT_EQ(found.modelLen, 272U);
    EXPECT_EQ(memcmp(found.model, bm.model, 272), 0);

    // Only what is flagged must have a place.
    EXPECT_EQ(read(written(), nullptr, &found), DFR_COM_NO_ARGUMENT);
    EXPECT_EQ(read(written(), &fd, nullptr), DFR_COM_NO_ARGUMENT);
    Bytes picture = plainPicture();
    ASSERT_EQ(write(picture, nullptr, &bm), 0U);
    EXPECT_EQ(read(picture, nullptr, &found), 0U);
    picture = plainPicture();
    u32 qs = 0;
    ASSERT_EQ(write(picture, &face, &bm, &qs), 0U);
    found = {};
    EXPECT_EQ(read(picture, &fd, &found), DFR_COM_NO_ARGUMENT);
    // The call fails for want of a place for the third part, yet the model has already been filled
    // in. An error does not mean that the outputs are untouched.
    EXPECT_EQ(found.valid, 1U);
    EXPECT_EQ(read(picture, &fd, &found, &qs), 0U);
}

TEST_F(JpegFaceData, OtherDevicesWriteMorePoints)
{
    DFR_FD_INFO many = face;
    many.subPoint.pts_num = 100; // more than a record has
    // Multiples of 1/128 are exact in a float, so the last point can be compared without a
    // tolerance.
    for (u32 i = 0; i < 68; i++)
        many.subPoint.pts[i] = {i / 128.0F, 0.5F};
    Bytes picture = plainPicture();
    ASSERT_EQ(write(picture, &many, nullptr), 0U);
    ASSERT_EQ(read(picture, &fd, nullptr), 0U);
    EXPECT_EQ(fd.subPoint.pts_num, 68U);
    EXPECT_EQ(fd.subPoint.pts[67].x, 67 / 128.0F);

    // The model follows all the points, also those for which there is no room.
    picture = written();
    Bytes points(100 * 8, 0);
    picture[pointNum] = 100;
    picture.insert(picture.begin() + pointNum + 8, points.begin(), points.end());
    picture[4] += 3; // 768 of the 800 bytes
    picture[5] += 32;
    found = {};
    EXPECT_EQ(read(picture, &fd, &found), 0U);
    EXPECT_EQ(fd.subPoint.pts_num, 100U);
    EXPECT_EQ(found.modelLen, 272U);
    // 129 points are refused, and the 100 from the read before must not remain as if they were
    // valid.
    picture[pointNum] = 129;
    EXPECT_EQ(read(picture, &fd, &found), DFR_COM_INVALID);
    EXPECT_EQ(fd.subPoint.pts_num, 0U);
}

TEST_F(JpegFaceData, IsFoundAmongOtherSegments)
{
    // Puts a comment of spaces between the start marker and the face's segment, which moves the
    // latter by length + 2 bytes.
    const auto behind = [&](u32 length) {
        Bytes picture = written();
        Bytes segment(length + 2, 0x20);
        segment[0] = 0xFF;
        segment[1] = 0xFE;
        segment[2] = length >> 8;
        segment[3] = u8(length);
        picture.insert(picture.begin() + 2, segment.begin(), segment.end());
        return picture;
    };
    EXPECT_EQ(read(behind(20), &fd, &found), 0U);
    // The face's segment now starts at byte 4097, the last place where it is still found. With
    // 4094 it starts at 4098 and counts as absent.
    EXPECT_EQ(read(behind(4093), &fd, &found), 0U);
    EXPECT_EQ(read(behind(4094), &fd, &found), DFR_COM_NONE);
    EXPECT_EQ(read(plainPicture(), &fd, &found), DFR_COM_NONE);
}

TEST_F(JpegFaceData, ForeignAndWrongOnesAreToldApart)
{
    // One byte of a good picture is changed per case. A wrong second magic means a foreign
    // comment, hence none rather than invalid, and a count of 0 is a valid segment without faces.
    const struct {
        u32 at;
        u8 value;
        u32 status;
    } cases[] = {
        {0, 0, DFR_COM_INVALID},
        {wType, 2, DFR_COM_UNSUPPORTED},
        {secondMagic, 0, DFR_COM_NONE},
        {faceType, 1, DFR_COM_INVALID},
        {count, 0, DFR_COM_OK},
        {devType, 3, DFR_COM_OTHER_PLATFORM},
        {180, 'Y', DFR_COM_OTHER_PLATFORM},
        {model + 1, 2, DFR_COM_UNSUPPORTED},
    };
    for (const auto &[at, value, status] : cases) {
        Bytes picture = written();
        picture[at] = value;
        // Both are cleared for each case, or results of the case before could pass for new ones.
        fd = {};
        found = {};
        EXPECT_EQ(read(picture, &fd, &found), status) << at;
        EXPECT_EQ(found.valid, 0U) << at;
        // The face is read before the model. It is therefore delivered even if the model is of an
        // unsupported kind or belongs to another platform; in the other cases nothing is.
        EXPECT_EQ(fd.rect.x == 0.5F, status == DFR_COM_OTHER_PLATFORM || at == model + 1) << at;
    }
    const Bytes picture = written();
    const u32 length = picture.size();
    EXPECT_EQ(Dfr_getJPEGCOMdata(nullptr, &length, &fd, &found, nullptr), DFR_COM_NO_ARGUMENT);
    EXPECT_EQ(Dfr_getJPEGCOMdata(picture.data(), nullptr, &fd, &found, nullptr),
              DFR_COM_NO_ARGUMENT);
    EXPECT_EQ(read(picture, nullptr, nullptr), DFR_COM_NO_ARGUMENT);
}

TEST_F(JpegFaceData, IsNeverReadPastItsEnd)
{
    const Bytes whole = written();
    // Stops short of 790, the segment's true length, at which reading would succeed. The steps are
    // finer within the records. Only failure is demanded, as the status depends on where the cut
    // falls.
    for (u32 length = 0; length < 790; length += length < records ? 29 : 13) {
        // The picture ends here, then only the segment does.
        EXPECT_NE(read({whole.begin(), whole.begin() + length}, &fd, &found), 0U) << length;
        Bytes lying = whole;
        lying[4] = length >> 8;
        lying[5] = u8(length);
        EXPECT_NE(read(lying, &fd, &found), 0U) << length;
    }
    // Length and count both claim 65535 while the file has just 310 bytes, so neither may be
    // believed without a look at the real size.
    Bytes lying = whole;
    lying.resize(records + 100);
    lying[4] = lying[5] = 0xFF;
    lying[count] = lying[count + 1] = 0xFF;
    EXPECT_NE(read(lying, &fd, &found), 0U);
}

TEST_F(JpegFaceData, AFailedWriteChangesNothing)
{
    const Bytes plain = plainPicture();
    Bytes picture = plain;
    DFR_BM_INFO tooLong = bm;
    tooLong.modelLen = 1025;
    EXPECT_NE(write(picture, &face, &tooLong), 0U);
    EXPECT_EQ(write(picture, nullptr, nullptr), DFR_COM_NO_ARGUMENT);
    // Covers both refused writes above: neither the bytes nor the length may differ.
    EXPECT_EQ(picture, plain);
    Bytes other = {0xFF};
    EXPECT_EQ(write(other, &face, &bm), DFR_COM_INVALID);
    other = {'B', 'M', 0, 0};
    EXPECT_EQ(write(other, &face, &bm), DFR_COM_INVALID);
    // The extra parentheses keep the macro from splitting the braces at their commas.
    EXPECT_EQ(other, (Bytes{'B', 'M', 0, 0}));
    EXPECT_EQ(Dfr_addCOM2JPEG(&face, &bm, nullptr, nullptr), DFR_COM_NO_ARGUMENT);
}

// Works only while no name has been registered in the process, and nothing here takes a
// registration back. It can't follow a JpegFaceData test in the same run.
TEST(JpegFaceDataStart, NeedsTheDevicesOwnName)
{
    EXPECT_EQ(Dfr_addDevInfo(nullptr, noVersion, 0, 0), -1);
    Bytes picture = plainPicture();
    const DFR_FD_INFO face = someFace();
    DFR_FD_INFO fd;
    ASSERT_EQ(write(picture, &face, nullptr), 0U);
    EXPECT_EQ(read(picture, &fd, nullptr), DFR_COM_INVALID);
    Dfr_addDevInfo("J3x", noVersion, 0, 0x6002);
    // The picture was written before the name was known, so it doesn't match the device even now.
    EXPECT_EQ(read(picture, &fd, nullptr), DFR_COM_OTHER_PLATFORM);
}
