// Recordings of the cameras' streams: an ordinary reader finds in the file what the host has got
// live.
#include <algorithm>
#include <array>
#include <fstream>
#include <utility>

#include <sys/statvfs.h>

#include "board/device/control.h"
#include "encode/venc_drv.h"
#include "encode/venc_mp4.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/packer.h"
#include "tests/support/wait.h"

namespace {

// Checks MP4 recordings by reading the finished file back and comparing it with the recording pool
// and the live RTP stream. RecordingHost goes the host's way: it sets saveMp4 on a channel, forces
// a key frame and lets the encoder deliver. Frames instead feeds pictures and sound that it makes
// itself to the packer of the second stream. In both ways waitForEnd() has to come before the file
// is judged, as the end of a recording is not immediate. freeSpace is what the replaced fstatvfs()
// reports, so a test can let the disk fill up.
std::atomic<u32> freeSpace = ~0U; // on the disk

}

/** In place of the machine's. */
extern "C" int fstatvfs(int, struct statvfs *disk)
{
    *disk = {};
    // With blocks of one byte, f_bavail is a number of bytes: a freeSpace of 100'000 means 100,000
    // bytes left.
    disk->f_frsize = 1;
    disk->f_bavail = freeSpace;
    return 0;
}

namespace {

// A file that can't be opened gives no bytes rather than an error, so callers notice it by the
// size or the content.
Bytes readFile(u32 stream)
{
    const std::string path =
        board::machinePath("/home/config/dspdata/venc_stream_0_") + std::to_string(stream) + ".mp4";
    std::ifstream file(path, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

/** Waits until the recording has ended and its file is complete. */
void waitForEnd(u32 stream)
{
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[0][stream];
    EXPECT_TRUE(waitUntil([&] {
        // The lock covers both looks, so the count of parts and the index belong to the same
        // moment.
        dsp::MutexGuard guard(packer.lock);
        return packer.parts == 0 && !packer.index.pBuf;
    }));
}

/** The times between the frames. */
std::vector<i64> stepsOf(const std::vector<test::StreamPacket> &packets)
{
    // Packets with the same time count as one frame: the times 0, 0, 40, 80 give the steps 40, 40.
    // The list must not be empty, as its first packet is read unconditionally.
    std::vector<i64> steps;
    i64 last = packets.front().pts;
    for (const test::StreamPacket &packet : packets)
        if (packet.pts != last)
            steps.push_back(packet.pts - std::exchange(last, packet.pts));
    return steps;
}

class RecordingHost : public EncoderHost {
public:
    // Both packers run, so that check() can hold the recording against the RTP stream of the same
    // pictures.
    RecordingHost() : EncoderHost(131, 10, nullptr, STREAM_PACK_RTP | STREAM_PACK_MP4) {}

    void configure(u32 stream, ENCODER_RESOLUTION size)
    {
        ENCODER_PARAM param = {};
        param.resolution = size;
        param.videoType = codecs[stream];
        param.fps = 10;
        // A failed ASSERT leaves only this function; the test that has called it goes on.
        ASSERT_EQ(EncoderHost::configure(0, stream, param), 0);
    }

    /** Records at least so many frames. */
    void record(u32 stream, u32 frames)
    {
        // The flag has to be there before the key frame is forced. The other way round, that frame
        // could pass unrecorded and the recording would have to wait for another one.
        dsp::findVencChannel(0, stream)->saveMp4 = 1;
        EXPECT_EQ(send(HOST_CMD_FORCE_IFRAME + stream * streamStep, 0), 0); // with which it begins
        // Growth beyond the earlier recordings' bytes shows that this one has begun. Only then are
        // the frames counted, so that all of them fall into it.
        EXPECT_TRUE(waitUntil([&] { return recorded(0, stream).size() > recordedSize[stream]; }));
        EXPECT_TRUE(waitForMoreFrames(0, stream, frames));
    }

    /** Looks at a finished recording, in the file and in the pool; how many frames it has. */
    u32 check(u32 stream)
    {
        SCOPED_TRACE(stream);
        waitForEnd(stream);
        const Bytes file = readFile(stream);
        // The pool keeps the earlier recordings too; this one starts where the last check() has
        // stopped.
        const std::span<const u8> pool = recorded(0, stream, recordedSize[stream]);
        recordedSize[stream] += pool.size();
        EXPECT_EQ(pool.size(), file.size());
        // The pool has the index behind the pictures.
        Bytes turned(pool.begin(), pool.end());
        // The first 28 bytes of the file mark where the index starts in the pool. If they are not
        // found, the rotation changes nothing and the comparison below fails.
        auto index = std::search(turned.begin(), turned.end(), file.begin(), file.begin() + 28);
        std::rotate(turned.begin(), index, turned.end());
        EXPECT_TRUE(turned == file);

        test::StreamReader &reader = test::streamReader();
        const test::Film film = reader.readFilm(file);
        const u32 frames = film.packets.size();
        EXPECT_EQ(film.tracks.size(), 1U);
        // The part must occur in the whole without a gap. Equality would be too much to ask, as
        // the live stream also has frames from before and after the recording.
        auto expectPart = [](const auto &whole, const auto &part) {
            EXPECT_NE(std::ranges::search(whole, part).begin(), whole.end());
        };
        const auto sent = reader.readRtp(live(0, stream), codecs[stream]);
        expectPart(joinPackets(sent), joinPackets(film.packets));
        // Steps are compared instead of times, so the two may count from different beginnings.
        const std::vector<i64> steps = stepsOf(film.packets);
        // The reader takes the live stream's first time, 0, for none.
        expectPart(stepsOf(sent), std::span(steps).subspan(1));
        // These times are read from the decoded pictures themselves, so they also show that each
        // frame can be decoded and that the order is right.
        std::vector<u32> times = timesIn(reader.decode(film.packets, codecs[stream]));
        EXPECT_EQ(times.size(), frames);
        EXPECT_TRUE(std::ranges::is_sorted(times));
        return frames;
    }

    // Indexed by the stream's number, so that the two streams cover both codecs.
    static constexpr VIDEO_ENC_TYPE codecs[] = {VIDEO_ENC_TYPE_H264, VIDEO_ENC_TYPE_H265};
    // How much of the pool the checked recordings have taken, for each stream. Only check() moves
    // it on, so it must run between two calls of record() for a stream; otherwise the second would
    // take the old bytes for its own.
    u32 recordedSize[2] = {};
};

TEST(Recording, PlaysWhatTheStreamShows)
{
    RecordingHost host;
    for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN}) {
        host.configure(stream, ENCODER_RES_640X480);
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, 0), 0);
    }
    // The second recording starts while the first still runs, so both streams record at once.
    for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN})
        host.record(stream, 5);
    for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN}) {
        dsp::findVencChannel(0, stream)->saveMp4 = 0;
        EXPECT_GE(host.check(stream), 5U);
    }

    // The next one begins anew. It ends with the old size, but the stream goes on.
    host.record(MAIN_STREAM_CHN, 3);
    host.configure(MAIN_STREAM_CHN, ENCODER_RES_800X600);
    EXPECT_GE(host.check(MAIN_STREAM_CHN), 3U);
    EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 2));

    host.record(SUB_STREAM_CHN, 3);
    // A third way to end, after the cleared flag and the new size: the encoder stops while saveMp4
    // is still set.
    EXPECT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0);
    EXPECT_GE(host.check(SUB_STREAM_CHN), 3U);
}

/** Frames for recordings that the test makes itself, of the second stream. */
class Frames {
public:
    Frames()
    {
        u32 handle;
        EXPECT_EQ(dsp::createMp4Packer(0, SUB_STREAM_CHN, &handle), 0);
    }

    // Only the first picture is a key frame, known by time_ still being 0. The result refers to
    // in_, which the next picture or sound overwrites, so it has to be appended before that.
    MUX_IN_DATA_BUFF &picture(u32 width = 1280)
    {
        const bool isKey = time_ == 0;
        in_ = isKey ? maker_.keyFrame({}, sps_, pps_, slice_, 1000) : maker_.frame(slice_, 1000);
        in_.uiWidth = width;
        // time_ moves on first and is then added: the first picture gets 40 more than the maker's
        // time, the second 80.
        in_.u64Pts += time_ += 40;
        return in_;
    }

    MUX_IN_DATA_BUFF &sound()
    {
        // Sound takes the newest picture's time_ but doesn't move it on, so a picture after any
        // amount of sound can still be the first, a key frame.
        in_ = maker_.frame(sound_, 1000 + time_);
        in_.bVideo = 0;
        in_.uiFrameType = 4;
        in_.uiAudioType = AUDIO_ENC_TYPE_G711A;
        return in_;
    }

    i32 append(MUX_IN_DATA_BUFF &in) { return dsp::appendMp4(0, SUB_STREAM_CHN, in); }

    /** How many packets a reader finds in the file: sound and pictures. */
    static std::array<u32, 2> count()
    {
        waitForEnd(SUB_STREAM_CHN);
        // isVideo serves as the index: sound is counted at 0, pictures at 1.
        std::array<u32, 2> counts = {};
        for (const auto &packet : test::streamReader().readFilm(readFile(SUB_STREAM_CHN)).packets)
            counts[packet.isVideo]++;
        return counts;
    }

private:
    Packer maker_{MUX_MP4};
    u32 time_ = 0;
    MUX_IN_DATA_BUFF in_ = {};
    const Bytes sps_ = makeUnit({0x67}, 40), pps_ = makeUnit({0x68}, 12);
    const Bytes slice_ = makeUnit({0x41}, 300), sound_ = Bytes(320, 0x55);
};

TEST(Recording, SoundJoinsThePicturesOrGoesAlone)
{
    constexpr u32 stream = SUB_STREAM_CHN;
    using Counts = std::array<u32, 2>;
    TestHost host(108);
    Frames frames;
    // No part has begun yet, so there is nothing to append to.
    EXPECT_EQ(frames.append(frames.sound()), -1);
    ASSERT_EQ(dsp::beginMp4(0, stream, VENC_MP4_SOUND), 0);
    for (u32 i = 0; i < 10; i++)
        EXPECT_EQ(frames.append(frames.sound()), 0);
    EXPECT_EQ(dsp::closeMp4(0, stream, VENC_MP4_SOUND), 0);
    EXPECT_EQ(frames.count(), (Counts{10, 0}));

    ASSERT_EQ(dsp::beginMp4(0, stream, VENC_MP4_PICTURES), 0);
    // The sound joins the recording that the pictures have begun; both go into one file.
    ASSERT_EQ(dsp::beginMp4(0, stream, VENC_MP4_SOUND), 0);
    for (u32 i = 0; i < 5; i++) {
        EXPECT_EQ(frames.append(frames.picture()), 0);
        EXPECT_EQ(frames.append(frames.sound()), 0);
    }
    // Closing the sound leaves the pictures' part open, and the sound may join again later.
    EXPECT_EQ(dsp::closeMp4(0, stream, VENC_MP4_SOUND), 0);
    EXPECT_EQ(frames.append(frames.picture()), 0);
    ASSERT_EQ(dsp::beginMp4(0, stream, VENC_MP4_SOUND), 0);
    EXPECT_EQ(frames.append(frames.sound()), 0);
    EXPECT_EQ(dsp::closeMp4(0, stream, VENC_MP4_PICTURES), 0);
    EXPECT_EQ(frames.append(frames.sound()), -1) << "the pictures have ended it for both";
    // Five of each from the loop and one of each after it; the refused sound doesn't count.
    EXPECT_EQ(frames.count(), (Counts{6, 6}));
}

TEST(Recording, BeginsWithItsFirstPicture)
{
    constexpr u32 stream = SUB_STREAM_CHN;
    RecordingHost host;
    host.configure(stream, ENCODER_RES_640X480); // now it has its channel
    Frames frames;
    dsp::findVencChannel(0, stream)->saveMp4 = 1;
    ASSERT_EQ(dsp::beginMp4(0, stream, VENC_MP4_SOUND), 0);
    // Unlike the -1 for no recording, this says that one is open but can't take sound before a
    // picture has come.
    EXPECT_EQ(frames.append(frames.sound()), MUX_ERR_NEED_DATA);
    ASSERT_EQ(dsp::beginMp4(0, stream, VENC_MP4_PICTURES), 0);
    EXPECT_EQ(frames.append(frames.sound()), MUX_ERR_NEED_DATA);
    for (u32 i = 0; i < 5; i++) {
        EXPECT_EQ(frames.append(frames.picture()), 0);
        EXPECT_EQ(frames.append(frames.sound()), 0);
    }
    EXPECT_EQ(dsp::closeMp4(0, stream, VENC_MP4_PICTURES), 0);
    // The two early sounds are not in the file, and closing the pictures has ended the sound as
    // well.
    EXPECT_EQ(frames.count(), (std::array<u32, 2>{5, 5}));
}

TEST(Recording, EndsWhereAPictureOfAnotherSizeComes)
{
    TestHost host(108);
    Frames frames;
    static VENC_CHN chn;
    chn.SubChan = SUB_STREAM_CHN;
    chn.packers.mp4Flag = 1;
    chn.saveMp4 = 1;
    for (u32 i = 0; i < 5; i++)
        dsp::packMp4(chn, frames.picture());
    // The narrower picture ends the recording instead of joining it, and the channel's flag is
    // cleared with it. The next one finds the flag cleared and is left out too, hence five.
    dsp::packMp4(chn, frames.picture(640));
    EXPECT_EQ(chn.saveMp4, 0U);
    dsp::packMp4(chn, frames.picture(640));
    EXPECT_EQ(frames.count(), (std::array<u32, 2>{0, 5}));

    chn.saveMp4 = 1; // before the channel's thread has looked
    // A new maker starts with a key frame again, which the next recording needs.
    Frames next;
    for (u32 i = 0; i < 3; i++)
        dsp::packMp4(chn, next.picture(640));
    EXPECT_EQ(Venc_drvBackOut(&chn, 1), 0);
    EXPECT_EQ(next.count(), (std::array<u32, 2>{0, 3}));
}

TEST(Recording, EndsWhileTheDiskTakesItsIndex)
{
    constexpr u32 disk = 100'000;
    TestHost host(108);
    Frames frames;
    ASSERT_EQ(dsp::beginMp4(0, SUB_STREAM_CHN, VENC_MP4_PICTURES), 0);
    u32 count = 0;
    // After each picture the free space is set to what a disk of 100,000 bytes would have left
    // beside the file. The loop ends with the first refused picture, which count leaves out.
    for (freeSpace = disk; frames.append(frames.picture()) == 0; count++)
        freeSpace = disk - readFile(SUB_STREAM_CHN).size();
    // It must not give up long before the disk is full, nor, as seen below, so late that the index
    // no longer fits.
    EXPECT_GT(count, 200U);
    EXPECT_EQ(frames.count(), (std::array<u32, 2>{0, count}));
    EXPECT_LT(readFile(SUB_STREAM_CHN).size(), disk);
    EXPECT_EQ(frames.append(frames.picture()), -1);
}

TEST(Recording, IsCompleteWhenTheProcessEnds)
{
    TestHost host(108);
    Frames frames;
    ASSERT_EQ(dsp::beginMp4(0, SUB_STREAM_CHN, VENC_MP4_PICTURES), 0);
    for (u32 i = 0; i < 10; i++)
        EXPECT_EQ(frames.append(frames.picture()), 0);
    dsp::endRecordings();
    // Read without waitForEnd(): the file has to be complete as soon as endRecordings() returns.
    EXPECT_EQ(test::streamReader().readFilm(readFile(SUB_STREAM_CHN)).packets.size(), 10U);
}

} // namespace
