// Streams that the host writes into a small ring, lap after lap, come out as the frames that went
// in, whatever their container.
#include "playback/demux/demux.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "pack/packer.h"
#include "platform/log.h"
#include "playback/demux/channel.h"
#include "tests/support/clip.h"
#include "tests/support/log.h"
#include "tests/support/packer.h"
#include "tests/support/picture_files.h"

namespace {

// One frame as the reader got it. The bytes are copied out of the demultiplexer at once. If
// DEM_OutData fails, info stays zeroed and data empty, but the frame is still counted, so a
// failure shows up in the comparisons of the tests.
struct Frame {
    DEM_BUF info;
    Bytes data;
};

/** A ring of just its length, so that the sanitizers see its end, and one reader. */
class Ring {
public:
    // The order matters: DEM_GetChan fills in the handle that the later commands find in prm_, and
    // DEM_SetOrgBuf names the ring before DEM_Create starts the channel. The abilities say what
    // the channel may do, while demType is what each DEM_Process call asks for.
    Ring(u32 length, u32 abilities, u32 demType) : bytes_(length), demType_(demType)
    {
        DEM_CHN_PRM wanted = {DEM_READER_DECODE, 0, abilities, DEM_OUT_AUDIO | DEM_OUT_VIDEO};
        EXPECT_EQ(DemuxControl(DEM_GetChan, &wanted, &prm_.handle), 0);
        prm_.addr = bytes_.data();
        prm_.length = length;
        EXPECT_EQ(DemuxControl(DEM_SetOrgBuf, &prm_, nullptr), 0);
        EXPECT_EQ(DemuxControl(DEM_Create, &prm_, nullptr), 0);
    }
    ~Ring() { DemuxControl(DEM_Destory, &prm_, nullptr); }

    /** Writes up to the limit, then reads all that is there, until the stream has gone through. */
    void play(const Bytes &stream, u32 step = ~0U)
    {
        const u32 length = static_cast<u32>(bytes_.size());
        for (size_t at = 0; at < stream.size();) {
            // One byte stays free, so that equal indices mean an empty ring and never a full one.
            // With a length of 10, indices 0 and 0 leave room for 9 bytes, and a reader at 3 with
            // a writer at 2 leaves none. Adding the length first keeps the unsigned sum from going
            // below zero.
            const u32 space = (readIdx_ + length - writeIdx_ - 1) % length;
            const size_t count = std::min<size_t>({space, step, stream.size() - at});
            for (size_t i = 0; i < count; i++, writeIdx_ = (writeIdx_ + 1) % length)
                bytes_[writeIdx_] = stream[at++];
            // The ring is read after each write, also when nothing fitted. If no byte could be
            // written and the reader did not move either, the next round would be the same, so the
            // rest of the stream is dropped instead of looping forever.
            if (!readAll() && count == 0)
                return;
        }
    }

    // Both indices go back to the start together with the demultiplexer's own state. The frames
    // and the number of calls stay, so a test that counts afresh has to clear the frames itself.
    void reset()
    {
        EXPECT_EQ(DemuxControl(DEM_Reset, &prm_, nullptr), 0);
        readIdx_ = writeIdx_ = 0;
    }

    std::vector<Frame> frames;
    i32 status = 0;
    // Counts the DEM_Process calls over the whole life of the ring, those that find nothing
    // included.
    u32 calls = 0;

private:
    // Calls DEM_Process until it has nothing more to give, and tells whether the read index moved.
    // At most length - 1 bytes are waiting, so a reader that stays behind the writer cannot come
    // round to where it began and look idle.
    bool readAll()
    {
        const u32 start = readIdx_;
        u32 idle = 0;
        // A single call without a result does not prove that the ring is exhausted. Three in a row
        // do for these tests, and a frame or a moved index starts the count again.
        while (idle < 3) {
            DEM_PROC_PRM in = {prm_.handle, demType_, writeIdx_, 0};
            DEM_PROC_OUT out = {};
            status = DemuxControl(DEM_Process, &in, &out);
            calls++;
            idle = out.newFrm || out.readIdx != readIdx_ ? 0 : idle + 1;
            readIdx_ = out.readIdx;
            if (!out.newFrm)
                continue;
            // The frame is fetched before the next DEM_Process call, and its bytes are copied
            // because info.addr points to memory that is not the test's own.
            Frame frame = {};
            if (DemuxControl(DEM_OutData, &prm_, &frame.info) == 0)
                frame.data = Bytes(frame.info.addr, frame.info.addr + frame.info.dataLen);
            frames.push_back(frame);
        }
        return readIdx_ != start;
    }

    Bytes bytes_;
    u32 demType_;
    DEM_BUF_PRM prm_ = {};
    u32 readIdx_ = 0;
    u32 writeIdx_ = 0;
};

/** The units of a picture without start codes. */
std::vector<Bytes> splitUnits(const Bytes &picture)
{
    std::vector<Bytes> units;
    std::span<const u8> rest = picture;
    u32 code = 0;
    // The search gives the position of the next start code, or a negative number if there is none,
    // and puts the length of the code into its second argument. {0, 0, 1, 9, 8, 0, 0, 1, 7, 6}
    // becomes {9, 8} and {7, 6}. Bytes before the first code are dropped, and the last unit
    // reaches to the end of the picture.
    for (i32 at = dsp::DemSearchStartCode(rest, &code); at >= 0;) {
        rest = rest.subspan(at + code);
        at = dsp::DemSearchStartCode(rest, &code);
        const auto unit = at < 0 ? rest : rest.first(at);
        units.emplace_back(unit.begin(), unit.end());
    }
    return units;
}

// Tells slices and parameter sets from the units that the demultiplexer leaves out, such as
// delimiters and supplemental information. The unit must not be empty, as its first byte is read
// unchecked.
bool isPictureUnit(const Bytes &unit, u32 codec = VIDEO_ENC_TYPE_H264)
{
    if (codec == VIDEO_ENC_TYPE_H265) {
        // H.265 has its type in the six bits below the top one: 0x26 gives 19, a key slice. Types
        // up to 21 are slices, and 32 to 34 are the video, sequence and picture parameter sets.
        const u32 type = unit[0] >> 1 & 63;
        return type <= 21 || (type >= 32 && type <= 34);
    }
    // H.264 has its type in the low five bits: 0x65 gives 5, a key slice, and 0x41 gives 1,
    // another slice. 7 and 8 are the sequence and picture parameter sets.
    const u32 type = unit[0] & 31;
    return type == 1 || type == 5 || type == 7 || type == 8;
}

/** What the decoder gets of a picture: parameter sets and slices behind long start codes. */
Bytes expectedFrame(const Bytes &picture, u32 codec)
{
    Bytes frame;
    for (const Bytes &unit : splitUnits(picture))
        if (isPictureUnit(unit, codec))
            frame = join({frame, {0, 0, 0, 1}, unit});
    return frame;
}

/** Packets as the host's pools hold them. */
class RtpSender {
public:
    // Without numbering, each packet carries the sequence number 0.
    explicit RtpSender(u32 codec = VIDEO_ENC_TYPE_H264, bool isNumbered = true)
        : isH265_(codec == VIDEO_ENC_TYPE_H265), isNumbered_(isNumbered)
    {
    }

    void sendPicture(const Bytes &picture, u32 time)
    {
        const std::vector<Bytes> units = splitUnits(picture);
        // The last unit is known by its address, not its content, since equal units may occur in
        // one picture. Its last packet gets the marker that ends the picture.
        for (const Bytes &unit : units)
            sendUnit(unit, time, &unit == &units.back());
    }
    /** All units in one packet, as senders do with small pictures. */
    void sendTogether(const Bytes &picture, u32 time)
    {
        // The header says that units are gathered here: type 24 in H.264, type 48 in the two-byte
        // header of H.265. Before each unit stands its size in 16 bits, high byte first, so 300 is
        // written as 1, 44.
        Bytes payload = isH265_ ? Bytes{48 << 1, 1} : Bytes{24};
        for (const Bytes &unit : splitUnits(picture))
            payload = join({payload, {u8(unit.size() >> 8), u8(unit.size())}, unit});
        send(96, time, true, payload);
    }
    void sendUnit(const Bytes &unit, u32 time, bool isLast)
    {
        constexpr size_t largest = 200; // so that slices are cut
        if (unit.size() <= largest) {
            send(96, time, isLast, unit);
            return;
        }
        // The unit's own header is not sent in the pieces, because its bits are spread over the
        // bytes in front of them and the receiver builds it again.
        const size_t header = isH265_ ? 2 : 1;
        // An H.264 unit of 450 bytes is cut at 1, 201 and 401 into pieces of 200, 200 and 49
        // bytes, with the flags 0x80 for the start, 0 and 0x40 for the end.
        for (size_t at = header; at < unit.size(); at += largest) {
            const size_t end = std::min(at + largest, unit.size());
            const u8 flags = (at == header ? 0x80 : 0) | (end == unit.size() ? 0x40 : 0);
            // The first byte keeps the upper three bits of the unit's header and has type 28, and
            // the second has the flags and the unit's type. The first piece of a unit with header
            // 0x65 begins with 0x7C, 0x85.
            Bytes payload = {u8((unit[0] & 0xE0) | 28), u8(flags | (unit[0] & 31))};
            if (isH265_)
                payload = {49 << 1, unit[1], u8(flags | (unit[0] >> 1 & 63))};
            payload.insert(payload.end(), unit.begin() + long(at), unit.begin() + long(end));
            send(96, time, isLast && end == unit.size(), payload);
        }
    }
    void send(u8 type, u32 time, bool hasMarker, const Bytes &payload)
    {
        // Each payload type counts for itself, beginning at 1, so sound between the pictures makes
        // no gap in the numbers of the video. The type must be below 128.
        const u16 sequence = isNumbered_ ? ++sequences_[type] : 0;
        // The length covers the four bytes in front of the RTP header too, and has to fit into 16
        // bits. A payload of 160 bytes gives 176.
        const size_t length = 4 + 12 + payload.size();
        // The length is written low byte first, but the fields of the RTP header high byte first.
        // Tests rely on this layout: they walk the packets by bytes 2 and 3, change the first RTP
        // byte at 4, and change the last byte of the sender's identifier at 15.
        stream = join({stream,
                       {3, 0, u8(length), u8(length >> 8), 0x80, u8(type | (hasMarker ? 0x80 : 0)),
                        u8(sequence >> 8), u8(sequence), u8(time >> 24), u8(time >> 16),
                        u8(time >> 8), u8(time), 0, 0, 0, 1},
                       payload});
    }
    /** The search waits for more than a short packet: this one belongs to nobody. */
    void end() { send(50, 0, true, Bytes(300)); }

    // Grows with each packet. Tests may clear it between pictures; the sequence numbers go on
    // regardless, so a packet cut away leaves a gap that the receiver can see.
    Bytes stream;

private:
    bool isH265_;
    bool isNumbered_;
    u16 sequences_[128] = {};
};

void expectClip(const std::vector<Frame> &frames, const test::Clip &clip, const char *container,
                u32 codec = VIDEO_ENC_TYPE_H264)
{
    SCOPED_TRACE(container);
    std::vector<Frame> pictures;
    // Sound is left out, so that streams with and without it can be compared with the same clip.
    std::ranges::copy_if(frames, std::back_inserter(pictures),
                         [](const Frame &frame) { return frame.info.bufType == DEM_BUF_VIDEO; });
    // This ends only the helper, not the test that called it, but it keeps the code below from
    // reading a picture that did not come.
    ASSERT_EQ(pictures.size(), clip.pictures.size());
    const u32 start = pictures[0].info.timeMs;
    for (u32 i = 0; i < pictures.size(); i++) {
        const DEM_BUF &info = pictures[i].info;
        EXPECT_TRUE(pictures[i].data == expectedFrame(clip.pictures[i], codec)) << i;
        // Times count from the first picture, because the containers begin at different values.
        // One millisecond is allowed for rounding: 6000 ticks of the 90 kHz clock are 66.67 ms.
        EXPECT_NEAR(info.timeMs - start, i * 1000 / test::clipPictureRate, 1) << i;
        EXPECT_EQ(info.frameType, i % test::clipGroup ? DEM_FRAME_OTHER : DEM_FRAME_KEY);
        // The codec serves as a truth value here, so this holds as long as VIDEO_ENC_TYPE_H264 is
        // zero.
        EXPECT_EQ(info.encType, codec ? u32{PACK_STREAM_H265} : u32{PACK_STREAM_H264});
        EXPECT_EQ(info.width, test::clipWidth);
    }
}

TEST(Demux, AClipIsTheSameInEachContainer)
{
    constexpr u32 all = DEM_RTP | DEM_PS | DEM_MP4;
    for (VIDEO_ENC_TYPE codec : {VIDEO_ENC_TYPE_H264, VIDEO_ENC_TYPE_H265}) {
        const test::Clip clip = test::makeClip(codec);
        // Both lengths are no multiple of the 777 bytes written at most at a time, so that the
        // ring's end cuts the stream at changing places.
        const u32 length = codec == VIDEO_ENC_TYPE_H264 ? 4099 : 20011;
        RtpSender sender(codec);
        for (u32 i = 0; i < clip.pictures.size(); i++) {
            // Video times run at 90 kHz and those of the sound below at 8 kHz, where 533 ticks are
            // about 67 ms.
            sender.sendPicture(clip.pictures[i], 1000 + i * 90000 / test::clipPictureRate);
            sender.send(0, i * 533, true, Bytes(160, u8(i))); // sound between the pictures
        }
        sender.end();
        Ring rtp(length, all, DEM_RTP);
        rtp.play(sender.stream, 777);
        expectClip(rtp.frames, clip, "RTP", codec);

        RtpSender together(codec);
        for (u32 i = 0; i < clip.pictures.size(); i++)
            together.sendTogether(clip.pictures[i], 1000 + i * 90000 / test::clipPictureRate);
        together.end();
        Ring aggregated(length, all, DEM_RTP);
        aggregated.play(together.stream, 777);
        expectClip(aggregated.frames, clip, "RTP, aggregated", codec);

        for (const Bytes *film : {&clip.film, &clip.fragmentedFilm, &clip.mixedFilm}) {
            Ring mp4(length, all, DEM_MP4);
            mp4.play(*film, 777);
            expectClip(mp4.frames, clip, film == &clip.film ? "MP4" : "MP4 with fragments", codec);
        }
    }
}

// Pictures that are shown in another order are due at even distances all the same.
TEST(Demux, FilmsAreReadAtAnEvenPace)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264, false);
    Ring ring(20011, DEM_MP4, DEM_MP4);
    ring.play(clip.film, 777);
    expectClip(ring.frames, clip, "MP4");
}

// The next film lies behind the one that ends, in a ring that is full and goes on at its start.
TEST(Demux, FilmsFollowOneAnother)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    const u32 length = 2 * DEM_JOIN_SIZE;
    Ring ring(length, DEM_MP4, DEM_MP4);
    Bytes films;
    u32 count = 0;
    // The first run leaves the writer at least a quarter into the ring. The second is at least a
    // whole ring long and so has to pass its end. The count goes on through both loops.
    for (; films.size() < length / 4; count++)
        films = join({films, clip.film});
    ring.play(films);
    for (films.clear(); films.size() < length; count++)
        films = join({films, clip.film});
    ring.play(films);
    EXPECT_EQ(std::ranges::count(ring.frames, u32{DEM_BUF_VIDEO},
                                 [](const Frame &frame) { return frame.info.bufType; }),
              count * clip.pictures.size());
    // Numbers start at 1 and go up with each film, so the last frame bears the number of films
    // played.
    EXPECT_EQ(ring.frames.back().info.film, count) << "each has its number";
}

// A picture whose end was lost is given up, and so are pieces of a unit without its start.
TEST(Demux, ALostPacketCostsNoOtherPicture)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    RtpSender sender;
    Bytes stream;
    for (u32 i = 0; i < clip.pictures.size(); i++) {
        sender.stream.clear();
        sender.sendPicture(clip.pictures[i], 1000 + i * 6000);
        if (i == 12) // its last packet
            for (size_t at = 0, next; at < sender.stream.size(); at = next) {
                next = at + (sender.stream[at + 2] | sender.stream[at + 3] << 8);
                if (next == sender.stream.size())
                    sender.stream.resize(at);
            }
        stream = join({stream, sender.stream});
    }
    sender.stream.clear();
    sender.end();
    Ring ring(20011, DEM_RTP, DEM_RTP);
    ring.play(join({stream, sender.stream}));
    // Exactly picture 12 is missing: frame 11 is picture 11, and frame 12 is picture 13.
    ASSERT_EQ(ring.frames.size(), clip.pictures.size() - 1);
    for (u32 i = 0; i < ring.frames.size(); i++)
        EXPECT_TRUE(ring.frames[i].data ==
                    expectedFrame(clip.pictures[i < 12 ? i : i + 1], VIDEO_ENC_TYPE_H264))
            << i;
}

TEST(Demux, AProgramStreamOfTheDeviceComesBack)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    Packer packer(MUX_PS);
    Bytes stream;
    for (u32 i = 0; i < clip.pictures.size(); i++) {
        std::vector<Bytes> sets;
        std::vector<Bytes> slices;
        for (const Bytes &unit : splitUnits(clip.pictures[i])) {
            // Types 1 and 5 are slices and go to one list, 7 and 8 are parameter sets and go to
            // the other. A picture with sets is packed as a key frame and needs both of them.
            if (isPictureUnit(unit))
                (unit[0] % 32 < 7 ? slices : sets).push_back(join({{0, 0, 0, 1}, unit}));
        }
        const u64 time = 1000 + u64{i} * 1000 / test::clipPictureRate;
        MUX_IN_DATA_BUFF frame = sets.empty()
                                     ? packer.frame(slices[0], time)
                                     : packer.keyFrame({}, sets[0], sets[1], slices[0], time);
        // The packer's helpers take one slice, so the others are added by hand. The frame only
        // points to them, and must be packed before slices goes out of scope at the end of this
        // round.
        for (size_t k = 1; k < slices.size(); k++) {
            frame.pNaluAddr[k] = slices[k].data();
            frame.uiNaluLen[k] = static_cast<u32>(slices[k].size());
            frame.uiNaluNum++;
        }
        stream = join({stream, packer.pack(frame)});
    }
    stream = join({stream, Bytes(300)});
    Ring ring(20011, DEM_RTP | DEM_PS, DEM_PS);
    ring.play(stream, 777);
    expectClip(ring.frames, clip, "program stream");
}

TEST(Demux, PicturesOfTheDeviceComeWhole)
{
    const Bytes jpeg = test::makeLongJpeg();
    Packer packer(MUX_RTP);
    Bytes stream;
    for (u32 i = 0; i < 4; i++) {
        MUX_IN_DATA_BUFF in = packer.frame(jpeg, 1000 + 40 * i, VIDEO_ENC_TYPE_MJPEG);
        stream = join({stream, packer.pack(in)});
    }
    RtpSender sender;
    sender.end();
    Ring ring(20011, DEM_RTP, DEM_RTP);
    ring.play(join({stream, sender.stream}), 777);
    ASSERT_EQ(ring.frames.size(), 4U);
    for (const Frame &frame : ring.frames) {
        EXPECT_EQ(frame.info.frameType, DEM_FRAME_MJPEG);
        EXPECT_EQ(frame.info.width, 320U);
        EXPECT_TRUE(frame.data == jpeg);
    }
}

TEST(Demux, PrivateRecordsOfTheDeviceComeApart)
{
    Packer packer(MUX_RTP);
    // The header says 99 words of four bytes, which are the 396 bytes behind it. The reader gets
    // those without the four bytes of the header.
    const Bytes record = join({{0, 7, 0, 99}, Bytes(396, 5)}); // type and words behind it
    MUX_IN_DATA_BUFF in = packer.frame(record, 1000);
    in.bVideo = 0;
    in.uiFrameType = MUX_FRAME_PRIVATE;
    RtpSender sender;
    sender.end();
    Ring ring(4099, DEM_RTP, DEM_RTP);
    ring.play(join({packer.pack(in), sender.stream}));
    ASSERT_EQ(ring.frames.size(), 1U);
    EXPECT_EQ(ring.frames[0].info.bufType, DEM_BUF_PRIVATE);
    EXPECT_EQ(ring.frames[0].data, Bytes(396, 5));
}

TEST(Demux, SoundOfEveryPacketCrossesTheRingsEnd)
{
    RtpSender sender;
    // The two sound formats take turns, and sizes run from 100 to 160 bytes, so the packets meet
    // the end of the small ring at ever different offsets. Contents change from packet to packet,
    // which makes a lost or swapped one visible.
    for (u32 i = 0; i < 500; i++)
        sender.send(i % 2 ? 0 : 8, i * 160, i < 2, Bytes(100 + i % 61, u8(i + 1)));
    sender.end();
    Ring ring(1009, DEM_RTP, DEM_RTP);
    ring.play(sender.stream, 333);
    ASSERT_EQ(ring.frames.size(), 500U);
    for (u32 i = 0; i < 500; i++) {
        EXPECT_TRUE(ring.frames[i].data == Bytes(100 + i % 61, u8(i + 1))) << i;
        EXPECT_EQ(ring.frames[i].info.encType, i % 2 ? 0x7110U : 0x7111U);
        // 160 ticks at 8 kHz are 20 ms.
        EXPECT_EQ(ring.frames[i].info.timeMs, i * 20);
    }
}

// The decoder looks for the headers of AAC frames. Standard senders leave them out, and put several
// frames into a packet.
TEST(Demux, FramesOfAacGetTheirHeaders)
{
    // A frame that has its header already must come out unchanged. The length in the header counts
    // its own seven bytes: 1 and the upper three bits of 0x9F give 1 * 8 + 4 = 12.
    const Bytes whole = {0xFF, 0xF1, 0x60, 0x40, 1, 0x9F, 0xFC, 1, 2, 3, 4, 5};
    // The headers that the demultiplexer is to make. They differ in the length alone: 0x9F stands
    // for 12 bytes in the first, and 0x1F for 8 in the second, which has one byte of sound.
    const Bytes first = {0xFF, 0xF9, 0x6C, 0x40, 1, 0x9F, 0xFC, 1, 2, 3, 4, 5};
    const Bytes second = {0xFF, 0xF9, 0x6C, 0x40, 1, 0x1F, 0xFC, 6};
    RtpSender sender;
    // The payload begins with the size of its frame headers in bits, here 16 for one. Such a
    // header has the frame's size in its upper 13 bits, hence 5 << 3 for five bytes.
    sender.send(104, 0, true, {0, 16, 0, 5 << 3, 1, 2, 3, 4, 5});
    sender.send(104, 1024, true, whole);
    // 32 bits of headers announce two frames, of five bytes and of one. They come out as one frame
    // of the reader, each part with its own header.
    sender.send(104, 2048, true, {0, 32, 0, 5 << 3, 0, 1 << 3, 1, 2, 3, 4, 5, 6});
    // In turn: a frame of three bytes of which two are there, two headers announced but one
    // present, no headers at all, and a payload too short for the size of the headers. None may
    // give a frame.
    for (const Bytes &damaged : {Bytes{0, 16, 0, 3 << 3, 7, 8}, {0, 32, 0, 8}, {0, 0, 1}, {0}})
        sender.send(104, 4096, true, damaged);
    sender.end();
    Ring ring(1009, DEM_RTP, DEM_RTP);
    ring.play(sender.stream);
    ASSERT_EQ(ring.frames.size(), 3U);
    EXPECT_EQ(ring.frames[0].data, first);
    EXPECT_EQ(ring.frames[1].data, whole);
    EXPECT_EQ(ring.frames[2].data, join({first, second}));
    // 2048 ticks are 256 ms at 8 kHz, a rate that no packet has told so far, and therefore the
    // time is marked as guessed.
    EXPECT_EQ(ring.frames[2].info.timeMs, 256U);
    EXPECT_TRUE(ring.frames[2].info.isTimeGuessed);

    // Each run of a sender is another one for the demultiplexer.
    Packer packer(MUX_RTP);
    const Bytes set = makeUnit({0x67}, 40);
    // The device's key frame goes first. Behind it the same kind of sound packets are no longer
    // marked as guessed, although 30 senders follow one another.
    Bytes described = packer.pack(packer.keyFrame({}, set, set, makeUnit({0x65}, 50), 0));
    for (u8 i = 0; i < 30; i++) {
        sender.stream.clear();
        sender.send(104, 8000 * i, true, {0, 16, 0, 5 << 3, 1, 2, 3, 4, 5});
        // Changes the last byte of the sender's identifier, so that each packet seems to come from
        // a new sender.
        sender.stream[15] = i + 1;
        described = join({described, sender.stream});
    }
    sender.stream.clear();
    sender.end();
    ring.frames.clear();
    ring.play(join({described, sender.stream}));
    ASSERT_GE(ring.frames.size(), 30U);
    EXPECT_FALSE(ring.frames.back().info.isTimeGuessed);
    // The last packet has the time 8000 * 29, which is 29000 ms at 8 kHz.
    EXPECT_EQ(ring.frames.back().info.timeMs, 29000U);
}

/** Encoders can have no key slice but the first: decoding begins again where sets come. */
TEST(Demux, PicturesWithSetsAreKeyFrames)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    Bytes picture;
    // Puts the sets of the first picture before the slices of the second, which is no key picture
    // by itself.
    for (const Bytes &unit : splitUnits(clip.pictures[0]))
        if (unit[0] % 32 == 7 || unit[0] % 32 == 8)
            picture = join({picture, {0, 0, 0, 1}, unit});
    picture = join({picture, clip.pictures[1]});
    RtpSender sender;
    sender.sendPicture(clip.pictures[0], 1000);
    sender.sendPicture(picture, 7000);
    sender.sendPicture(clip.pictures[2], 13000);
    sender.end();
    Ring ring(20011, DEM_RTP, DEM_RTP);
    ring.play(sender.stream);
    ASSERT_EQ(ring.frames.size(), 3U);
    EXPECT_EQ(ring.frames[1].info.frameType, DEM_FRAME_KEY);
    EXPECT_TRUE(ring.frames[1].data == expectedFrame(picture, VIDEO_ENC_TYPE_H264));
    EXPECT_EQ(ring.frames[2].info.frameType, DEM_FRAME_OTHER);
}

/** Networks with two paths bring each packet twice, and so do mirrored ports. */
TEST(Demux, PacketsThatComeAgainAreReadOnce)
{
    Packer packer(MUX_RTP);
    const Bytes set = makeUnit({0x67}, 40);
    Bytes device;
    RtpSender sound;
    for (u32 i = 0; i < 20; i++) {
        const Bytes slice = makeUnit({i ? u8{0x41} : u8{0x65}, 0x9A}, 5000);
        sound.stream.clear();
        // All sound packets have the same content and differ just in number and time, so a check
        // for copies that looked at the content alone would drop them.
        sound.send(0, i * 160, false, Bytes(160, 0xFF));
        device = join(
            {device,
             packer.pack(i ? packer.frame(slice, 40 * i) : packer.keyFrame({}, set, set, slice, 0)),
             sound.stream});
    }
    const std::vector<Bytes> packets = splitRtp(device);
    // Plays the packets with the given number of copies, each sent again after the given number of
    // further packets, and returns the bytes of the frames.
    const auto read = [&](u32 demType, u32 copies, size_t delay) {
        Bytes stream;
        const auto send = [&](const Bytes &packet) {
            const size_t length = packet.size();
            // In this framing the length has its high byte first and leaves out the four bytes in
            // front, unlike that of RtpSender.
            stream.insert(stream.end(), {'$', 0, u8(length >> 8), u8(length)});
            stream.insert(stream.end(), packet.begin(), packet.end());
        };
        // The loop runs on past the last packet by the delay, so that the copies of the last ones
        // are sent too. The check of i against the delay keeps the index from going below zero.
        for (size_t i = 0; i < packets.size() + delay; i++) {
            if (i < packets.size())
                send(packets[i]);
            for (u32 copy = 0; i >= delay && copy < copies; copy++)
                send(packets[i - delay]);
        }
        send(Bytes(300, 0x80));
        Ring ring(20011, demType, demType);
        ring.play(stream);
        std::vector<Bytes> frames;
        for (const Frame &frame : ring.frames)
            frames.push_back(frame.data);
        return frames;
    };
    for (u32 demType : {DEM_RTP, DEM_RTP_TO_PS}) {
        // The run without copies is the measure for the others: one copy at once, one after nine
        // packets, and two at once.
        const std::vector<Bytes> frames = read(demType, 0, 0);
        EXPECT_GE(frames.size(), 20U);
        for (const auto &[copies, delay] : {std::pair{1U, 0U}, {1U, 9U}, {2U, 0U}})
            EXPECT_TRUE(read(demType, copies, delay) == frames) << copies << " after " << delay;
    }
}

/** Some senders number no packets, and some have no times either. */
TEST(Demux, EqualPacketsWithoutNumbersAreRead)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    RtpSender sender(VIDEO_ENC_TYPE_H264, false);
    for (u32 i = 0; i < clip.pictures.size(); i++) {
        sender.sendPicture(clip.pictures[i], 1000 + i * 6000);
        sender.send(0, i * 160, false, Bytes(160, 0xFF));
    }
    sender.end();
    Ring ring(20011, DEM_RTP, DEM_RTP);
    ring.play(sender.stream);
    expectClip(ring.frames, clip, "RTP");
    // Each round sent one picture and one packet of sound, and neither may be taken for a
    // repetition.
    EXPECT_EQ(ring.frames.size(), 2 * clip.pictures.size()) << "with its silence";

    sender.stream.clear();
    // These packets are equal to the last byte, time included, and still have to be read as
    // separate ones. One of the hundred may go missing.
    for (u32 i = 0; i < 100; i++)
        sender.send(8, 0, false, Bytes(160, 0xD5));
    sender.end();
    ring.reset();
    ring.frames.clear();
    ring.play(sender.stream);
    EXPECT_GE(ring.frames.size(), 99U);
}

/** RTSP has reports between the packets of the stream, and those of a third medium. */
TEST(Demux, OtherChannelsCostNoPackets)
{
    constexpr u8 others[] = {1, 3, 4, 5, 7};
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    RtpSender sender;
    for (u32 i = 0; i < clip.pictures.size(); i++)
        sender.sendPicture(clip.pictures[i], 1000 + i * 6000);
    sender.end();
    Bytes stream;
    u32 count = 0;
    for (size_t at = 0, next; at < sender.stream.size(); at = next) {
        next = at + (sender.stream[at + 2] | sender.stream[at + 3] << 8);
        // The four bytes in front of each packet are replaced by the framing of RTSP, whose length
        // does not count itself.
        const size_t length = next - at - 4;
        const auto packet = sender.stream.begin() + long(at) + 4;
        stream = join({stream, {'$', 0, u8(length >> 8), u8(length)}, {packet, packet + length}});
        // The count has already gone up when it picks the channel: 1, 4, 7, 10 and 13 give the
        // channels 3, 7, 4, 1 and 5, so all five get their turn. The content is full of '$', and a
        // reader that did not skip it by its length would see new packets in it.
        if (count++ % 3 == 0)
            stream =
                join({stream, {'$', others[count % std::size(others)], 0, 28}, Bytes(28, '$')});
    }
    Ring ring(4099, DEM_RTP, DEM_RTP);
    ring.play(stream, 777);
    expectClip(ring.frames, clip, "RTSP");
}

/** A stop waits for the end of a call, whatever is in the ring. */
TEST(Demux, ACallEndsAlsoWithoutAFrame)
{
    RtpSender damaged;
    damaged.send(96, 0, true, {0, 1, 0, 9});
    // With this bit the payload is read as a header extension of 9 words, 36 bytes, where only
    // four are left.
    damaged.stream[4] |= 0x10; // an extension longer than the packet
    RtpSender sets;            // which tell the codec
    sets.send(96, 0, false, {0x67, 1, 2, 3});
    sets.send(96, 0, false, {0x68, 1, 2, 3});
    RtpSender sound;
    sound.send(0, 0, true, Bytes(160, 1));
    sound.end();
    const struct {
        u32 demType;
        Bytes piece;
    } cases[] = {{DEM_RTP, damaged.stream},
                 {DEM_RTP_TO_PS, damaged.stream},
                 {DEM_PS, {0, 0, 1, 0xBE, 0, 0}},
                 {DEM_MP4, {0, 0, 0, 16, 'f', 't', 'y', 'p', 0, 0, 0, 0, 0, 0, 0, 0}}};
    for (const auto &[demType, piece] : cases) {
        SCOPED_TRACE(demType);
        Bytes stream = sets.stream;
        // The largest of these streams has 400,000 bytes and fits into the ring at once, so that
        // one call could run through all of it if it did not stop by itself.
        for (u32 i = 0; i < 20'000; i++)
            stream.insert(stream.end(), piece.begin(), piece.end());
        Ring ring(500'000, demType, demType);
        ring.play(join({stream, sound.stream}));
        // At least five calls made progress, so the work was divided among several.
        EXPECT_GE(ring.calls, 8U) << "three of them find nothing";
        // The sound behind the damaged packets shows that reading goes on after them.
        EXPECT_EQ(ring.frames.size(), demType == DEM_RTP ? 1U : 0U);
    }
}

/** Each of its words can look like the beginning of a packet. */
TEST(Demux, ForeignDataIsToldOnce)
{
    Bytes foreign;
    for (u32 i = 0; i < 1000; i++)
        foreign.insert(foreign.end(), {0x88, 0x77, 0x66, 0x55});
    Ring ring(10007, DEM_RTP, DEM_RTP);
    ring.play(foreign);
    EXPECT_EQ(test::logged("search rtp packet failed"), 1U);
}

TEST(Demux, EachFilmSaysOnceWhatCannotBePlayed)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    Log4j_setRecordLevel(LOG_LEVEL_WARN);
    constexpr struct {
        std::string_view box;
        i32 offset; // from its name
        std::string_view change;
        const char *line;
        bool hasFragments = false;
    } cases[] = {
        {"vide", 0, "sbtl", "has no pictures"},  {"avc1", 0, "vp09", "pictures in 'vp09'"},
        {"mp4a", 0, "Opus", "sound in 'Opus'"},  {"moov", -4, "\x01", "an index of"},
        {"mvhd", -4, "\x01", "a damaged index"}, {"trun", 16, "\x7F", "a fragment of", true},
    };
    for (const auto &[box, offset, change, line, hasFragments] : cases) {
        SCOPED_TRACE(line);
        Bytes film = hasFragments ? clip.fragmentedFilm : clip.film;
        // Changes each place where the name occurs. The step forward is needed where the name
        // itself stays, as with an offset of -4, or the search would find the same place forever.
        // An offset of -4 is the top byte of the box's size, where 1 adds 16 MiB.
        for (auto at = film.begin();; at++) {
            at = std::search(at, film.end(), box.begin(), box.end());
            if (at == film.end())
                break;
            std::ranges::copy(change, at + offset);
        }
        Ring ring(10007, DEM_MP4, DEM_MP4);
        ring.play(join({film, film}));
        // The film is played twice, and each time gives one line, however many of its frames are
        // affected.
        EXPECT_EQ(test::logged(line), 2U);
        EXPECT_EQ(test::logged("ISODemux_Process failed"), 0U);
        ring.frames.clear();
        ring.play(clip.film);
        expectClip(ring.frames, clip, "the next film");
    }
}

/** Also in a fragment that is not too large itself. */
TEST(Demux, AFilmSaysThatAFrameIsTooLarge)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    Log4j_setRecordLevel(LOG_LEVEL_WARN);
    Bytes film = clip.fragmentedFilm;
    const auto find = [&film](std::string_view box) {
        return std::search(film.begin(), film.end(), box.begin(), box.end());
    };
    const auto media = find("mdat");
    const auto firstUnit = media + 4;
    // The second byte of a 32-bit size grows by 0x10, which is 1 << 20. The sizes of the frame, of
    // the box around it and of the unit have to grow alike to match the bytes inserted below.
    for (const auto size : {find("trun") + 20, media - 4, firstUnit})
        size[1] += 0x10; // 1 MiB
    firstUnit[4] = 0x65; // a key slice
    // Comes last, because an insertion can move the film's memory and make the iterators above
    // invalid.
    film.insert(firstUnit + 10, 1 << 20, 1);
    Ring ring(2'000'003, DEM_MP4, DEM_MP4);
    ring.play(film);
    EXPECT_EQ(test::logged("a frame of"), 1U);
    EXPECT_EQ(test::logged("a frame lost"), 0U);
}

TEST(Demux, DamagedStreamsEndNowhereAndTheNextOneIsRead)
{
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    RtpSender sender;
    for (const Bytes &picture : clip.pictures)
        sender.sendPicture(picture, 1000);
    Packer packer(MUX_PS);
    const Bytes unit = makeUnit({0x65}, 3000);
    const Bytes set = makeUnit({0x67}, 20);
    const Bytes program = packer.pack(packer.keyFrame({}, set, set, unit, 40));
    struct {
        u32 demType;
        const Bytes &stream;
    } cases[] = {{DEM_RTP, sender.stream},
                 {DEM_PS, program},
                 {DEM_MP4, clip.film},
                 {DEM_MP4, clip.fragmentedFilm}};
    // A fixed seed makes the same damage in each run, so a failure can be repeated.
    std::minstd_rand random(3);
    for (const auto &[demType, stream] : cases) {
        Ring ring(10007, DEM_RTP | DEM_PS | DEM_MP4, demType);
        for (u32 round = 0; round < 20; round++) {
            Bytes damaged = stream;
            // Damage grows from one byte in the first round to as many as 20 in the last. Every
            // third round writes 0xFF, which makes sizes and lengths large, and the others write
            // random values.
            for (u32 i = 0; i < 1 + round; i++)
                damaged[random() % damaged.size()] = round % 3 ? u8(random()) : u8(0xFF);
            ring.play(damaged);
            ring.reset();
        }
    }
    RtpSender next;
    for (u32 i = 0; i < 10; i++)
        next.send(0, i, true, Bytes(160, 1));
    next.end();
    Ring ring(10007, DEM_RTP, DEM_RTP);
    ring.play(sender.stream);
    // The reset comes after a stream without its closing packet. Exactly ten frames afterwards
    // mean that no rest of the old pictures is left in the channel.
    ring.reset();
    ring.frames.clear();
    ring.play(next.stream);
    EXPECT_EQ(ring.frames.size(), 10U);
}

TEST(Demux, CommandsRefuseWhatTheyCannotDo)
{
    DEM_CHN_PRM wanted = {DEM_READER_REPACK, 0, 0, 3};
    u32 handle = 99;
    EXPECT_EQ(DemuxControl(DEM_GetChan, &wanted, &handle), -1);
    // A refused request leaves the caller's handle as it was.
    EXPECT_EQ(handle, 99U);
    DEM_PROC_PRM in = {32, DEM_RTP, 0, 0};
    DEM_PROC_OUT out = {};
    EXPECT_EQ(DemuxControl(DEM_Process, &in, &out), DEM_ERR_CHAN);
    EXPECT_EQ(DemuxControl(DEM_Process, nullptr, &out), DEM_ERR_NULL_PTR);
    EXPECT_EQ(DemuxControl(7, &in, &out), DEM_ERR_CMD);

    wanted.demuxAbility = DEM_PS_TO_RTP;
    std::vector<u32> taken(MAX_RTPDEM_NUM);
    // Takes all channels, which works only if the rings of earlier tests have given theirs back.
    // The request after the loop must then fail.
    for (u32 &channel : taken)
        EXPECT_EQ(DemuxControl(DEM_GetChan, &wanted, &channel), 0);
    EXPECT_EQ(DemuxControl(DEM_GetChan, &wanted, &handle), -1);
    in = {taken[0], DEM_RTP_TO_PS, 0, 0};
    // The channel was taken for another conversion, and refuses one that is not among its
    // abilities.
    EXPECT_EQ(DemuxControl(DEM_Process, &in, &out), DEM_ERR_CMD);
    DEM_BUF frame = {};
    EXPECT_EQ(DemuxControl(DEM_OutData, &taken[0], &frame), -1);
    for (u32 &channel : taken)
        EXPECT_EQ(DemuxControl(DEM_Destory, &channel, nullptr), 0);
}

} // namespace
