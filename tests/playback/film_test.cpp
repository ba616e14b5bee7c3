// A film that the host writes into its ring is seen on a display, each picture once.
#include <gtest/gtest.h>

#include "board/memory/picture.h"
#include "dsp/decode.h"
#include "platform/log4j.h"
#include "playback/vdec_drv.h"
#include "playback/vdec_tsk.h"
#include "system/shared_ring.h"
#include "tests/playback/decode_rests.h"
#include "tests/support/clip.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

/** Writes as the ring takes it. */
void write(const SHARE_RING_INFO &ring, const std::vector<u8> &film, size_t step = 1000)
{
    // A film of 2500 bytes goes out as 1000, 1000 and 500. A piece has to be at least two bytes
    // shorter than the ring, or the wait fails even when the ring is empty.
    for (size_t at = 0; at < film.size(); at += step) {
        const u32 length = static_cast<u32>(std::min(step, film.size() - at));
        ASSERT_TRUE(waitUntil([&] {
            // Adding bufLen keeps the difference from falling below zero after a wrap: of 30000
            // bytes, wIdx 100 and rIdx 29900 leave 200 in use.
            const u32 used = (ring.wIdx + ring.bufLen - ring.rIdx) % ring.bufLen;
            return ring.bufLen - used > length + 1;
        }));
        ASSERT_EQ(SystemPrm_writeDecSharedPool(0, film.data() + at, length), 0);
    }
}

// The length has to be set before the start. The result refers into host and lives no longer than
// it. A function that returns a value can't use ASSERT, hence EXPECT.
SHARE_RING_INFO &startWithRing(TestHost &host, u32 length)
{
    host.para.decChnCnt = 1;
    host.para.decShareBuf[0].bufLen = length;
    EXPECT_EQ(host.start(), 0);
    return host.para.decShareBuf[0];
}

VDEC_CHAN_HANDLE *openDisplay()
{
    VDEC_CHAN_HANDLE *display = nullptr;
    const DUP_ASK_PRM ask = {.createFlags = DUP_OPS_FLAG_QUE};
    EXPECT_EQ(Vdec_drvAskCreateChn(0, &display, &ask), 0);
    const DUP_OUT_RES size = {160, 96};
    const DUP_CMD_PRM set = {VDEC_CMD_SET_OUT_SIZE, &size};
    EXPECT_EQ(display->SetBlitPrm(display, &set), 0);
    return display;
}

/** The next picture's luma; -1 when none comes. */
i32 takeLuma(VDEC_CHAN_HANDLE &display)
{
    SAL_FRAME_BUF frame = {};
    if (!waitUntil([&] { return display.GetBlit(&display, &frame) == 0; }))
        return -1;
    // The middle of the 160 by 96 that openDisplay sets, read before PutBlit gives the frame back.
    const i32 luma = board::openPicture(*frame.pVideoFrame)->planes[0].line(48)[80];
    display.PutBlit(&display, &frame);
    return luma;
}

TEST(HostFilm, IsSeenPictureByPicture)
{
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 30000);
    Log4j_setRecordLevel(LOG_LEVEL_WARN);
    VDEC_CHAN_HANDLE *display = openDisplay();
    const test::Clip clips[] = {test::makeClip(VIDEO_ENC_TYPE_H264),
                                test::makeClip(VIDEO_ENC_TYPE_H265)};
    for (const std::vector<u8> *film : {&clips[0].film, &clips[0].fragmentedFilm, &clips[1].film}) {
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), 0);
        const auto start = std::chrono::steady_clock::now();
        u32 rests = 0;
        // write() blocks while the ring is full, so it runs beside the loop that takes the
        // pictures.
        std::thread writer([&] { write(ring, *film); });
        for (u32 i = 0; i < test::clipPictures; i++) {
            // Displays leave pictures out for a while; those behind them need them all the same.
            if (i == 13 || i == 16) {
                // Sound only from picture 13, back to 2 at picture 16; the loop still expects 13
                // to 15 in between. The braces give both branches the type u32.
                u32 type = i == 13 ? u32{DEC_STREAM_SOUND_ONLY} : 2;
                EXPECT_EQ(host.send(HOST_CMD_DEC_STREAM_TYPE, 0, type), 0);
            }
            const i32 luma = takeLuma(*display);
            EXPECT_NEAR(luma, test::clipLuma(i), 2);
            // A break and not an ASSERT: to return with the writer not joined would end the whole
            // program.
            if (luma < 0)
                break;
            if (i == 0)
                rests = test::decodeRests();
        }
        EXPECT_LT(test::decodeRests() - rests,
                  1000 * (test::clipPictures + 5) / test::clipPictureRate)
            << "sound takes no time of its own";
        writer.join();
        const auto lasted = std::chrono::steady_clock::now() - start;
        // The film has to keep its own pace: 15 pictures at 15 a second, for example, may not take
        // less than 866 ms.
        EXPECT_GE(lasted, std::chrono::milliseconds(1000 * (test::clipPictures - 2) /
                                                    test::clipPictureRate));
        EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
    }
    EXPECT_EQ(test::logged("CurDataLen"), 0U) << "sound that waits for its time is no fault";
}

/** The film has a second of pictures, then a second of sound. */
TEST(HostFilm, IsHeardWithItsPictures)
{
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 1 << 20);
    const std::vector<u8> film = test::makeClip(VIDEO_ENC_TYPE_H265).film;
    const VDEC_DEMUX_OBJ &channel = g_stVdecObjCommon.demux[0];
    for (bool isStopped : {true, false}) {
        // The counters are compared with their values before the start, as the second round finds
        // those of the first.
        const u32 pictures = channel.vidFrmCnt;
        const u32 sounds = channel.audFrmCnt;
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), 0);
        write(ring, film);
        ASSERT_TRUE(waitUntil([&] { return channel.vidFrmCnt >= pictures + 12; }));
        // The sound lies behind the pictures in the film, so it has to be fetched from there while
        // they play. At 15 a second, twelve pictures last 800 ms and five sounds 640 ms.
        EXPECT_GE(channel.audFrmCnt, sounds + 5) << "128 ms each";
        if (!isStopped) {
            ASSERT_TRUE(waitUntil([&] { return dsp::observe(ring.rIdx) == ring.wIdx; }));
            EXPECT_GE(channel.vidFrmCnt + 1, pictures + test::clipPictures) << "it is over";
        }
        EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
    }
}

// Gives the place of the box's name, which lies four bytes behind the start of the box; the
// offsets that callers add count from there. The name has to be in the film: otherwise the result
// is end(), and nothing may be added to it.
auto findBox(std::vector<u8> &film, const char *box)
{
    return std::search(film.begin(), film.end(), box, box + 4);
}

/** Hosts stop a film when they have seen its end, and what they have seen read is theirs. */
TEST(HostFilm, IsOverWithItsLastPicture)
{
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 1 << 20);
    const VDEC_DEMUX_OBJ &channel = g_stVdecObjCommon.demux[0];
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    for (const std::vector<u8> *film : {&clip.film, &clip.fragmentedFilm})
        for (size_t step : {film->size(), size_t{10}}) {
            const u32 pictures = channel.vidFrmCnt;
            ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), 0);
            write(ring, *film, step);
            u32 readIdx = 0;
            // Each try also checks that the read index has not gone back, so the ring must not
            // wrap within a film.
            ASSERT_TRUE(waitUntil([&] {
                EXPECT_GE(ring.rIdx, readIdx);
                readIdx = dsp::observe(ring.rIdx);
                return ring.wIdx - readIdx < 255;
            }));
            // Compared without more waiting: once fewer than 255 bytes are unread, the last
            // picture must have been counted.
            EXPECT_EQ(channel.vidFrmCnt, pictures + test::clipPictures) << step;
            EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
        }
}

/** What was cut away has to be decoded: it lies behind the key frame with which the file begins. */
TEST(HostFilm, BeginsWhereItWasCut)
{
    constexpr u32 first = 12; // of 6000 units each
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 1 << 20);
    VDEC_CHAN_HANDLE *display = openDisplay();
    test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    for (std::vector<u8> *film : {&clip.film, &clip.fragmentedFilm}) {
        // 12 * 6000 is 72000, or 0x00011940, high byte first. It replaces the media time of the
        // first edit, which follows the name, version and flags, entry count and duration, four
        // bytes each.
        const u8 begin[] = {0, 1, 0x19, 0x40};
        std::ranges::copy(begin, findBox(*film, "elst") + 16);
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), 0);
        write(ring, *film);
        EXPECT_NEAR(takeLuma(*display), test::clipLuma(first), 2);
        EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
    }
}

/** A silent film with `length` * 0.7 s from picture to picture, which begins at `begin` * 0.7 s. */
std::vector<u8> makeSlides(u8 length, u8 begin)
{
    std::vector<u8> film = test::makeClip(VIDEO_ENC_TYPE_H264).film;
    // With its handler renamed, the sound track no longer counts as sound. In the next two lines,
    // offset 17 is the second highest byte of a four-byte number, so one step there is 65536
    // units, nearly eleven times the 6000 of a picture.
    std::ranges::copy("meta", findBox(film, "soun"));
    *(findBox(film, "stts") + 17) = length;
    *(findBox(film, "elst") + 17) = begin;
    return film;
}

TEST(HostFilm, SlidesStandForTheirTime)
{
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 1 << 20);
    const VDEC_DEMUX_OBJ &channel = g_stVdecObjCommon.demux[0];
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), 0);
    write(ring, makeSlides(18, 36)); // it begins at the third
    ASSERT_TRUE(waitUntil([&] { return channel.vidFrmCnt >= 4; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(channel.vidFrmCnt, 4U) << "which still waits";
    // The stop has to break off the wait: a slide stands for about 12.6 s, more than the 8
    // allowed.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
}

TEST(HostFilm, LastsToItsEndBeforeTheNextOne)
{
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 1 << 20);
    const VDEC_DEMUX_OBJ &channel = g_stVdecObjCommon.demux[0];
    const std::vector<u8> film = makeSlides(1, 30); // its last picture begins after a second
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), 0);
    const auto start = std::chrono::steady_clock::now();
    // Both films go in without a stop between them, so the second has to wait until the first has
    // run out.
    write(ring, film);
    write(ring, film);
    ASSERT_TRUE(waitUntil([&] { return channel.vidFrmCnt > test::clipPictures; }));
    // The last picture begins after a second and stands for 0.7 s, which makes 1700 ms.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1700));
    EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
}

TEST(HostFilm, SaysOnceWhyItIsNotShown)
{
    TestHost host(108);
    SHARE_RING_INFO &ring = startWithRing(host, 1); // as long as the library wants
    Log4j_setRecordLevel(LOG_LEVEL_WARN);
    // Waits for the line and counts again after the stop, as it may not be repeated. The counts go
    // on from play to play, so each play needs a line of its own.
    const auto play = [&](u32 muxType, const std::vector<u8> &stream, const char *line) {
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, muxType}), 0);
        write(ring, stream);
        EXPECT_TRUE(waitUntil([&] { return test::logged(line) == 1; })) << line;
        EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
        EXPECT_EQ(test::logged(line), 1U);
    };
    // A box of 16 bytes, then an mdat that claims 256 and has 16 here, with no moov before it.
    const std::vector<u8> mediaFirst = {0, 0, 0, 16, 'f', 't', 'y', 'p', 0, 0, 0, 0, 0, 0, 0, 0,
                                        0, 0, 1, 0,  'm', 'd', 'a', 't', 0, 0, 0, 0, 0, 0, 0, 0};
    play(STREAM_PACK_MP4, mediaFirst, "mdat before moov");
    std::vector<u8> pictures;
    // In each packet the length 7 covers three bytes of header and the unit 0, 0, 1, 0x41; no
    // stream map names the codec.
    for (u32 i = 0; i < 100; i++)
        pictures.insert(pictures.end(), {0, 0, 1, 0xE0, 0, 7, 0x80, 0, 0, 0, 0, 1, 0x41});
    play(STREAM_PACK_PS, pictures, "without a map");
    std::vector<u8> packets;
    for (u8 i = 0; i < 100; i++)
        packets.insert(packets.end(), {0x80, 0x60, 0, i, 0, 0, 0, 0, 1, 2, 3, 4, 0x41, 5, 6, 7});
    play(STREAM_PACK_RTP, packets, "without a prefix");
    packets.clear();
    // Now four bytes stand in front, and their length of 16 leaves them out: 12 of RTP header and
    // 4 of payload. The type is 97, where the packets above have 0x60, which is 96.
    for (u8 i = 0; i < 100; i++)
        packets.insert(packets.end(),
                       {'$', 0, 0, 16, 0x80, 97, 0, i, 0, 0, 0, 0, 1, 2, 3, 4, 0x41, 5, 6, 7});
    play(STREAM_PACK_RTP, packets, "payload type 97");
    std::vector<u8> otherSlices = test::makeClip(VIDEO_ENC_TYPE_H264).film;
    constexpr u8 keySlice[] = {0x65, 0x88};
    // 0x88 is 1 0001000 in bits, first block 0 and slice type 7; 0xB8 is 1 011 1000, block 0 and
    // type 2. Stepping onto the second byte also makes the next search begin behind this match.
    for (auto at = otherSlices.begin(); at != otherSlices.end();) {
        at = std::search(at, otherSlices.end(), keySlice, std::end(keySlice));
        if (at != otherSlices.end())
            *++at = 0xB8; // of type 2
    }
    play(STREAM_PACK_MP4, otherSlices, "slices of another type");
}

} // namespace
