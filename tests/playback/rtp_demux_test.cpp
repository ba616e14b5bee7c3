// What the packer has put into RTP packets comes out of the demultiplexer again; packets of other
// senders are written here.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "board/video/codec.h"
#include "pack/rtp_payload.h"
#include "playback/demux/rtp_demux.h"
#include "tests/support/packer.h"
#include "tests/support/stream_reader.h"

namespace {

const Bytes sps = makeUnit({0x67}, 40);
const Bytes pps = makeUnit({0x68}, 12);
// H.265 units have a header of two bytes, with the type in bits 1 to 6 of the first: 0x40 >> 1 is
// 32 (VPS), 0x42 gives 33 (SPS) and 0x44 gives 34 (PPS).
const Bytes vps5 = makeUnit({0x40, 1}, 30);
const Bytes sps5 = makeUnit({0x42, 1}, 60);
const Bytes pps5 = makeUnit({0x44, 1}, 12);

/** A demultiplexer with the tracks of a decode channel. */
class Reader {
public:
    Reader()
    {
        // Each track pairs a codec with the payload type that selects it. 26 and 0 are the static
        // RTP numbers of JPEG and G.711 mu-law; the other three are agreed between the two sides.
        param_.tracks[0] = {RTP_VIDEO_H264, 96};
        param_.tracks[1] = {RTP_VIDEO_JPEG, 26};
        param_.tracks[2] = {RTP_PRIVATE, 112};
        param_.tracks[3] = {RTP_AUDIO_G711U, 0};
        param_.tracks[4] = {RTP_AUDIO_AAC, 104};
        param_.trackCount = 5;
        EXPECT_EQ(RTPDemux_GetMemSize(&param_), RTPDEMUX_OK);
        // Words of 8 bytes keep the memory aligned, and the added word covers the remainder of the
        // division. It has to live as long as the handle.
        memory_ = std::make_unique<u64[]>(param_.mem_size / 8 + 1);
        param_.mem = memory_.get();
        EXPECT_EQ(RTPDemux_Create(&param_, &handle_), RTPDEMUX_OK);
    }

    /** The piece of one unit of the pool, or null; the unit has no byte to spare behind it. */
    const RTPDEMUX_OUTPUT *read(const u8 *unit, size_t length)
    {
        // The copy replaces the one of the call before, so a piece has to be used or copied before
        // the next read.
        unit_ = std::make_unique<u8[]>(length);
        std::copy_n(unit, length, unit_.get());
        // The members are set by position, so this line depends on their order in the struct.
        // `codec` carries what earlier pieces have shown into this call.
        RTPDEMUX_PROC_PARAM call = {unit_.get(), static_cast<u32>(length), 0, 0, nullptr, codec};
        status = RTPDemux_Process(&call, handle_);
        left = call.left;
        // The codec of a video piece is kept for the next call, which lets a stream change between
        // H.264 and H.265. Sound, JPEG and private pieces leave it as it is.
        if (call.p_output && call.p_output->output_type == RTP_VIDEO_H265)
            codec = RTP_VIDEO_H265;
        else if (call.p_output && call.p_output->output_type == RTP_VIDEO_H264)
            codec = RTP_VIDEO_H264;
        return call.p_output;
    }
    const RTPDEMUX_OUTPUT *readPacket(const Bytes &packet)
    {
        // The four bytes in front take the place of the head of a pool unit. Their length field
        // stays 0, as the length is handed over separately. The joined temporary lives until
        // `read` has copied it.
        return read(join({{0, 3, 0, 0}, packet}).data(), packet.size() + 4);
    }

    u32 codec = 0; // what playback takes the video for
    u32 status = 0;
    u32 left = 0;

private:
    RTPDEMUX_PARAM param_ = {};
    std::unique_ptr<u64[]> memory_;
    std::unique_ptr<u8[]> unit_;
    void *handle_ = nullptr;
};

Bytes bytesOf(const RTPDEMUX_OUTPUT &piece)
{
    return {piece.output_buf, piece.output_buf + piece.output_len};
}

template <typename Take>
void forEachUnit(const Bytes &stream, Take take)
{
    // The stream has to consist of whole units: a length of 0 would never end the loop, and a cut
    // head would be read past its end.
    for (size_t at = 0, length; at < stream.size(); at += length) {
        // The low byte comes first, and the length includes the head: 0x2C, 0x01 gives 44 + 256 =
        // 300, which is also the step to the next unit.
        length = stream[at + 2] | stream[at + 3] << 8;
        take(stream.data() + at, length);
    }
}

/** The NAL units of a stream with start codes, as playback joins them. */
Bytes readUnits(Reader &reader, const Bytes &stream)
{
    Bytes units;
    forEachUnit(stream, [&](const u8 *unit, size_t length) {
        const RTPDEMUX_OUTPUT *piece = reader.read(unit, length);
        if (!piece)
            return;
        // `held` is a reference, so the reset below reaches the demultiplexer's own record. A
        // pending unit replaces all that was collected so far, because the codec was still taken
        // wrongly then; without the reset the next piece would start over once more.
        if (RTP_HELD_UNIT &held = *piece->heldUnit; held.isPending) {
            // The set before this one starts the frame again.
            units = join({{0, 0, 0, 1}, Bytes(held.last, held.last + held.lastLen)});
            held.lastLen = held.isPending = 0;
        }
        // Pieces come without start codes. One is put before the first piece of each unit, and
        // later fragments are simply appended.
        if (piece->nal_start)
            units.insert(units.end(), {0, 0, 0, 1});
        units.insert(units.end(), piece->output_buf, piece->output_buf + piece->output_len);
    });
    return units;
}

Bytes packetOf(u32 payloadType, u32 sequence, const Bytes &payload, u8 ssrc = 1)
{
    // The 12 bytes of a plain RTP header: version 2 without extras, the payload type with the
    // marker clear, the sequence number with its high byte first, a constant time stamp, and a
    // sender number that differs only in its last byte.
    return join({{0x80, static_cast<u8>(payloadType), static_cast<u8>(sequence >> 8),
                  static_cast<u8>(sequence), 0, 0, 1, 0, 0, 0, 0, ssrc},
                 payload});
}

TEST(RtpDemux, FilmsComeBackAlsoWhenTheCodecChangesWithinTheStream)
{
    Packer packer(MUX_RTP);
    Reader reader;
    // The second round begins while the reader still expects H.265, so the change back to H.264 is
    // tested as well.
    for (u32 round = 0; round < 2; round++) {
        // Sizes one byte apart reveal an error of a single byte where a unit no longer fits one
        // packet; 50000 needs many fragments.
        for (size_t size : {6, 1380, 1381, 1382, 1383, 1384, 2770, 50000}) {
            const Bytes key = makeUnit({0x65}, size);
            EXPECT_TRUE(readUnits(reader, packer.pack(packer.keyFrame({}, sps, pps, key, 40))) ==
                        join({sps, pps, key}))
                << size;
            const Bytes slice = makeUnit({0x41}, size);
            EXPECT_TRUE(readUnits(reader, packer.pack(packer.frame(slice, 80))) == slice) << size;
        }
        EXPECT_EQ(reader.codec, RTP_VIDEO_H264);

        // The smallest size is one more than for H.264, as the unit header is one byte longer.
        for (size_t size : {7, 1381, 1382, 1383, 1384, 50000}) {
            const Bytes key = makeUnit({0x26, 1}, size);
            EXPECT_TRUE(
                readUnits(reader, packer.pack(packer.keyFrame(vps5, sps5, pps5, key, 120))) ==
                join({vps5, sps5, pps5, key}))
                << size;
        }
        EXPECT_EQ(reader.codec, RTP_VIDEO_H265);
    }
}

TEST(RtpDemux, PiecesTellTimeFrameEndAndDescriptors)
{
    Packer packer(MUX_RTP);
    Reader reader;
    u32 ends = 0;
    forEachUnit(packer.pack(packer.keyFrame({}, sps, pps, makeUnit({0x65}, 5000), 1000)),
                [&](const u8 *unit, size_t length) {
                    const RTPDEMUX_OUTPUT *piece = reader.read(unit, length);
                    if (!piece)
                        return;
                    // The sum must be 1 at the end, so a mark on each unit, or on each fragment,
                    // would fail the test.
                    ends += piece->frame_end;
                    EXPECT_EQ(piece->time_stamp, packer.last.uiTimeStamp);
                    EXPECT_FALSE(piece->hasGap);
                    ASSERT_TRUE(piece->streamInfo && piece->trackInfo);
                    EXPECT_EQ(piece->streamInfo->version, 256U);
                    EXPECT_EQ(piece->trackInfo->video.width, 1280U);
                    EXPECT_EQ(piece->trackInfo->video.height, 720U);
                    EXPECT_FLOAT_EQ(piece->trackInfo->video.frameRate, 25);
                });
    EXPECT_EQ(ends, 1U);
    EXPECT_EQ(reader.status, RTPDEMUX_OK);
}

TEST(RtpDemux, PrivateRecordsComeWithoutTheirHead)
{
    Bytes block = makeUnit({}, 400);
    // The words have 4 bytes: 99 * 4 = 396, which is the block of 400 without this head.
    const u8 head[] = {0, 7, 0, 99}; // type and words behind it
    std::copy(std::begin(head), std::end(head), block.begin());
    Packer packer(MUX_RTP);
    MUX_IN_DATA_BUFF in = packer.frame(block, 1000);
    in.bVideo = 0;
    in.uiFrameType = MUX_FRAME_PRIVATE;
    Reader reader;
    const Bytes stream = packer.pack(in);
    // The whole output is read as one unit, so this works only while the packer needs a single
    // packet for the record.
    const RTPDEMUX_OUTPUT *piece = reader.read(stream.data(), stream.size());
    ASSERT_NE(piece, nullptr);
    EXPECT_EQ(piece->output_type, RTP_PRIVATE);
    EXPECT_EQ(bytesOf(*piece), Bytes(block.begin() + 4, block.end()));
}

// A unit's type cannot be read from its data then.
TEST(RtpDemux, EncipheredUnitsTellTheirType)
{
    Packer packer(MUX_RTP);
    Reader reader;
    std::vector<u32> types;
    Bytes data;
    // The frame is taken by value, so setting `bEncrypt` does not change the caller's copy.
    auto send = [&](MUX_IN_DATA_BUFF in) {
        in.bEncrypt = 1;
        forEachUnit(packer.pack(in), [&](const u8 *unit, size_t length) {
            const RTPDEMUX_OUTPUT *piece = reader.read(unit, length);
            if (!piece)
                return;
            EXPECT_EQ(piece->encrypt, 2U);
            // The type counts once per unit, at its first piece; the sound adds no entry to the
            // list.
            if (piece->nal_start)
                types.push_back(piece->trackInfo->video.nalType);
            data.insert(data.end(), piece->output_buf, piece->output_buf + piece->output_len);
        });
    };
    // Read as a unit header, 0xAA would give type 0xAA & 0x1F = 10. The expected 5 and 1 can
    // therefore come only from the descriptors.
    const Bytes key = makeUnit({0xAA}, 5000), small = makeUnit({0xAA}, 500);
    send(packer.keyFrame({}, sps, pps, key, 40));
    send(packer.frame(small, 80));
    const Bytes sound = makeUnit({0xAA}, 300);
    MUX_IN_DATA_BUFF in = packer.frame(sound, 120);
    in.bVideo = 0;
    in.uiFrameType = MUX_FRAME_AUDIO;
    in.uiAudioType = AUDIO_ENC_TYPE_AAC;
    send(in);
    EXPECT_EQ(types, (std::vector<u32>{7, 8, 5, 1}));
    // The video units arrive without their start codes of 4 bytes, while the sound has none to
    // lose and is compared whole.
    Bytes sent;
    for (const Bytes *unit : {&sps, &pps, &key, &small})
        sent.insert(sent.end(), unit->begin() + 4, unit->end());
    EXPECT_TRUE(data == join({sent, sound}));
}

TEST(RtpDemux, PacketsOfEachPayloadFormat)
{
    const Bytes none;
    // An ADTS head of 7 bytes and two bytes of data. Its length field spans three bytes, here 1 <<
    // 3 | 0x3F >> 5 = 9, which matches the whole frame.
    const Bytes adts = {0xFF, 0xF1, 0x60, 0x40, 1, 0x3F, 0xFC, 7, 8};
    const struct {
        const char *name;
        u32 payloadType;
        u32 codec;
        Bytes payload;
        // For the first fragment the unit header is put together again. FU-A: 0x7C & 0xE0 | 0x85 &
        // 0x1F = 0x65. H.265: the type is 0x93 & 0x3F = 19, and 19 << 1 = 0x26. Later fragments
        // bring only their data.
        Bytes piece;
        u32 packing;
        u32 flags; // start, end
    } cases[] = {
        {"single unit", 96, RTP_VIDEO_H264, {0x41, 5, 6}, {0x41, 5, 6}, 0, 3},
        {"STAP-A", 96, RTP_VIDEO_H264, {0x78, 0, 1, 9}, {0, 1, 9}, RTP_PACKING_STAP, 0},
        {"STAP-B", 96, RTP_VIDEO_H264, {0x79, 0, 0, 0, 1, 9}, {0, 1, 9}, RTP_PACKING_STAP, 0},
        {"MTAP16", 96, RTP_VIDEO_H264, {0x7A, 0, 0, 9}, {9}, RTP_PACKING_MTAP16, 0},
        {"MTAP24, short", 96, RTP_VIDEO_H264, {0x7B, 0}, none, 0, 0},
        {"FU-A, start", 96, RTP_VIDEO_H264, {0x7C, 0x85, 5}, {0x65, 5}, RTP_PACKING_FU_A, 1},
        {"FU-A, end", 96, RTP_VIDEO_H264, {0x7C, 0x45, 5}, {5}, RTP_PACKING_FU_A, 2},
        {"FU-B, start", 96, RTP_VIDEO_H264, {0x7D, 0x85, 0, 0, 5}, {0x65, 5}, RTP_PACKING_FU_B, 1},
        {"FU-B, middle", 96, RTP_VIDEO_H264, {0x7D, 0x05, 0, 0, 5}, {5}, RTP_PACKING_FU_B, 0},
        {"H.265 fragment", 96, RTP_VIDEO_H265, {0x62, 1, 0x93, 5}, {0x26, 1, 5}, 0, 1},
        {"H.265 end", 96, RTP_VIDEO_H265, {0x62, 1, 0x53, 5}, {5}, 0, 2},
        {"H.265 aggregation",
         96,
         RTP_VIDEO_H265,
         {0x60, 1, 0, 1, 9},
         {0, 1, 9},
         RTP_PACKING_STAP,
         0},
        {"codec not known", 96, 0, {0x41, 5, 6}, none, 0, 0},
        {"AAC of the device", 104, RTP_VIDEO_H264, adts, adts, 0, 0},
        {"G.711", 0, RTP_VIDEO_H264, {7, 8}, {7, 8}, 0, 0},
        {"no such track", 33, RTP_VIDEO_H264, {7, 8}, none, 0, 0},
    };
    for (const auto &[name, payloadType, codec, payload, piece, packing, flags] : cases) {
        Reader reader;
        reader.codec = codec;
        // An aggregation head with nothing behind it. Its number 6 comes right before the 7 of the
        // case, so no gap is involved.
        reader.readPacket(packetOf(96, 6, {0x78})); // whose packing must not stay
        const RTPDEMUX_OUTPUT *output = reader.readPacket(packetOf(payloadType, 7, payload));
        // No piece and an empty piece compare alike here; the fields are checked only when there
        // is a piece.
        EXPECT_EQ(output ? bytesOf(*output) : none, piece) << name;
        if (output) {
            EXPECT_EQ(output->packet_type, packing) << name;
            // The shift binds first, so start is bit 0 and end is bit 1: a unit in one packet
            // gives 3, a middle fragment 0.
            EXPECT_EQ(output->nal_start | output->nal_end << 1, flags) << name;
        }
    }
}

TEST(RtpDemux, GapsAndSendersOfATrack)
{
    Reader reader;
    reader.codec = RTP_VIDEO_H264;
    const Bytes slice = {0x41, 5, 6};
    // Sends one packet and gives the status of that call. A piece is expected even when a gap is
    // reported.
    auto statusOf = [&](u32 sequence, u8 ssrc) {
        EXPECT_NE(reader.readPacket(packetOf(96, sequence, slice, ssrc)), nullptr);
        return reader.status;
    };
    EXPECT_EQ(statusOf(65534, 1), RTPDEMUX_OK);
    EXPECT_EQ(statusOf(65535, 1), RTPDEMUX_OK);
    // The sequence number has 16 bits, so 0 follows 65535 without a gap.
    EXPECT_EQ(statusOf(0, 1), RTPDEMUX_OK);
    EXPECT_EQ(statusOf(5, 1), RTPDEMUX_OK); // number 0 is also that of a new track
    // Number 6 is missing between 5 and 7. The 8 that follows is in order again, so a gap is
    // reported once.
    EXPECT_EQ(statusOf(7, 1), RTPDEMUX_BAD_PACKET);
    EXPECT_EQ(statusOf(8, 1), RTPDEMUX_OK);

    for (u8 sender = 2; sender <= 15; sender++)
        EXPECT_EQ(statusOf(100, sender), RTPDEMUX_OK) << int(sender);
    // Sender 1 still has its entry with number 8, and this packet makes it more recent than
    // senders 2 to 15.
    EXPECT_EQ(statusOf(9, 1), RTPDEMUX_OK);
    // The table is full: each new sender takes the place of the one that was silent longest.
    for (u8 sender = 16; sender <= 25; sender++)
        EXPECT_EQ(statusOf(100, sender), RTPDEMUX_OK) << int(sender);
    // The ten new senders pushed out older entries but not this one. A lost entry would give OK
    // here too; only the gap from 10 to 12 in the next call proves that the number was kept.
    EXPECT_EQ(statusOf(10, 1), RTPDEMUX_OK);
    EXPECT_EQ(statusOf(12, 1), RTPDEMUX_BAD_PACKET);
}

/** Pictures as a sender with RFC 2435 cuts them. */
std::vector<Bytes> cutPicture(const Bytes &picture, u32 width, u32 height)
{
    Bytes tables;
    // Walks the segments behind the two bytes of the start marker up to the start of scan, 0xDA. A
    // picture without that segment would be read past its end.
    for (size_t at = 2; picture[at + 1] != 0xDA;) {
        // The high byte comes first, and the length counts its own two bytes but not the marker,
        // hence the step of 2 + length.
        const size_t length = picture[at + 2] << 8 | picture[at + 3];
        // A segment may hold several tables of 64 bytes, each behind its number.
        for (size_t table = at + 4; picture[at + 1] == 0xDB && table < at + 2 + length; table += 65)
            tables.insert(tables.end(), &picture[table + 1], &picture[table + 65]);
        at += 2 + length;
    }
    const u32 scan =
        static_cast<u32>(dsp::findScanData(picture.data(), static_cast<u32>(picture.size())));
    std::vector<Bytes> packets;
    for (u32 at = scan; at < picture.size(); at += 1000) {
        const u32 offset = at - scan;
        // Type and quality stand in bytes 4 and 5, with the size in blocks of 8 pixels behind
        // them. Quality 255 says that the tables come along. Only the low 16 bits of the offset
        // are written, so the scan data has to stay below 65536 bytes.
        Bytes payload = {0, 0,   static_cast<u8>(offset >> 8), static_cast<u8>(offset),
                         1, 255, static_cast<u8>(width / 8),   static_cast<u8>(height / 8)};
        // Only the packet at offset 0 carries the tables. One byte holds their length, so there
        // may be at most three tables of 64 bytes.
        if (!offset)
            payload = join({payload, {0, 0, 0, static_cast<u8>(tables.size())}, tables});
        const size_t end = std::min<size_t>(at + 1000, picture.size());
        payload.insert(payload.end(), picture.begin() + at, picture.begin() + end);
        packets.push_back(packetOf(26, 1 + offset / 1000, payload));
    }
    return packets;
}

TEST(RtpDemux, PicturesGetTheirHeadersBack)
{
    constexpr u32 width = 160, height = 112;
    Bytes nv12(width * height * 3 / 2);
    for (u32 i = 0; i < nv12.size(); i++)
        nv12[i] = static_cast<u8>(i * i / 97 + i % width);
    auto encoder = board::codecs().makeEncoder({board::Codec::Jpeg, width, height, 80});
    const std::span<const u8> coded =
        encoder->encode(board::pictureOver(nv12.data(), width, height));
    // The packets and comparisons below work on this copy and do not depend on the encoder's
    // buffer.
    const Bytes picture(coded.begin(), coded.end());

    Reader reader;
    Bytes rebuilt;
    for (const Bytes &packet : cutPicture(picture, width, height)) {
        const RTPDEMUX_OUTPUT *piece = reader.readPacket(packet);
        ASSERT_NE(piece, nullptr);
        rebuilt.insert(rebuilt.end(), piece->output_buf, piece->output_buf + piece->output_len);
    }
    // `at(0)` throws when no picture was decoded, which fails the test instead of reading an
    // absent element.
    auto decode = [](const Bytes &data) {
        return test::streamReader().decode({{true, 0, 0, data}}, VIDEO_ENC_TYPE_MJPEG).at(0);
    };
    EXPECT_EQ(decode(rebuilt).width, width);
    // Pixels are compared and not bytes, as the rebuilt headers need not be written like those of
    // the encoder.
    EXPECT_TRUE(decode(rebuilt).luma == decode(picture).luma);

    // One grey block row by quality: its first value counts 4 steps of 16.
    const Bytes scaled = {0, 0, 0, 0, 1, 50, 2, 2, 0x92, 0x8A, 0x28, 0xA2, 0x80};
    const RTPDEMUX_OUTPUT *piece = reader.readPacket(packetOf(26, 100, scaled));
    ASSERT_NE(piece, nullptr);
    // Quality 50 leaves the standard tables unscaled. The first coefficient is 4 * 16 = 64, which
    // adds 64 / 8 = 8 to the middle grey: 128 + 8 = 136.
    EXPECT_EQ(decode(bytesOf(*piece)).luma[0], 136);

    // Quality 255 promises tables, but their length is 0, so no header can be built and no piece
    // may come.
    const Bytes noTables = {0, 0, 0, 0, 1, 255, 2, 2, 0, 0, 0, 0, 1};
    EXPECT_EQ(reader.readPacket(packetOf(26, 101, noTables)), nullptr);

    // The device's own packer sends pictures whole.
    Packer packer(MUX_RTP);
    Bytes whole;
    forEachUnit(packer.pack(packer.frame(picture, 40, VIDEO_ENC_TYPE_MJPEG)), [&](const u8 *unit,
                                                                                  size_t length) {
        Bytes packet(unit + 4, unit + length);
        // The mask removes the marker bit. Packets of other payload types, which do not carry the
        // picture, are passed over.
        if ((packet[1] & 0x7F) != 96)
            return;
        // The reader has H.264 on payload type 96, so the packet is moved to the JPEG track, with
        // its marker bit kept.
        packet[1] = static_cast<u8>((packet[1] & 0x80) | 26);
        piece = reader.readPacket(packet);
        ASSERT_NE(piece, nullptr);
        whole.insert(whole.end(), piece->output_buf, piece->output_buf + piece->output_len);
    });
    // The headers travelled along here, so the result must match byte for byte, unlike the rebuilt
    // picture above.
    EXPECT_TRUE(whole == picture);
}

// Under the sanitizers an access outside a packet ends the test.
TEST(RtpDemux, DamagedPacketsStayHarmless)
{
    Packer packer(MUX_RTP);
    const Bytes key = makeUnit({0x65}, 3000);
    const Bytes stream = packer.pack(packer.keyFrame({}, sps, pps, key, 1000));
    std::minstd_rand random(3);
    Reader reader;
    // One reader goes through all rounds, so what a damaged packet leaves behind meets the packets
    // after it.
    for (u32 round = 0; round < 40; round++)
        forEachUnit(stream, [&](const u8 *unit, size_t length) {
            Bytes damaged(unit, unit + length);
            // The damage falls within the first 80 bytes, where the headers are, and not far into
            // the data, where it would have little effect.
            for (u32 i = 0; i < 3; i++)
                damaged[random() % std::min<size_t>(length, 80)] = static_cast<u8>(random());
            // Half of the calls give a shorter length, possibly 0. `read` copies just that many
            // bytes, so an access beyond them is noticed.
            reader.read(damaged.data(), random() % 2 ? length : random() % length);
            for (u32 payloadType : {26, 104, 112}) {
                // Byte 5 is the second byte of the RTP header, behind the four of the unit head.
                // The same damage thus also reaches the paths for JPEG, AAC and private data.
                damaged[5] = static_cast<u8>(payloadType);
                reader.read(damaged.data(), length);
            }
        });
    // Three bytes are fewer than a unit head, so all of them must be left over.
    reader.read(stream.data(), 3);
    EXPECT_EQ(reader.left, 3U);
    Reader fresh;
    EXPECT_TRUE(readUnits(fresh, stream) == join({sps, pps, key}));
}

} // namespace
