// Films of the packer go through the converters, and the other side reads the same units.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "pack/byte_reader.h"
#include "pack/packer.h"
#include "pack/ps_muxer.h"
#include "playback/convert/ps_to_rtp.h"
#include "playback/convert/rtp_to_ps.h"
#include "playback/demux/mpeg2_demux.h"
#include "tests/support/packer.h"
#include "tests/support/picture_files.h"
#include "tests/support/stream_reader.h"

namespace {

const Bytes sps = makeUnit({0x67}, 40);
const Bytes pps = makeUnit({0x68}, 12);
const Bytes vps5 = makeUnit({0x40, 1}, 30);
const Bytes sps5 = makeUnit({0x42, 1}, 60);
const Bytes pps5 = makeUnit({0x44, 1}, 12);

/** As a decode channel creates it. */
class RtpToPs {
public:
    // With copiesDescriptors at 1 the converter gives nothing for bare packets without
    // descriptors, so tests that build their packets by hand pass 0.
    explicit RtpToPs(u32 copiesDescriptors = 1, u32 videoType = PACK_STREAM_H264,
                     u32 audioPayload = 0, u32 audioType = PACK_STREAM_G711U)
    {
        RTPTOPS_PARAM param = {};
        param.copiesDescriptors = copiesDescriptors;
        param.maxPes = 0xFFFF;
        param.streamFlags = 7;
        param.videoPayloadType = 96;
        param.videoStreamType = videoType;
        param.audioPayloadType = audioPayload;
        param.audioStreamType = audioType;
        param.stream.audio.uiSampleRate = 44100;
        // The size depends on the parameters, so it is asked for after they are filled in and
        // before the memory is handed over.
        EXPECT_EQ(RTPTOPS_GetMemSize(&param), RTPTOPS_OK);
        // Words of u64 give the memory an alignment of eight, and the extra one makes up for the
        // division: 20 bytes need 20 / 8 + 1 = 3 words, which hold 24.
        memory_ = std::make_unique<u64[]>(param.mem_size / 8 + 1);
        param.mem = memory_.get();
        EXPECT_EQ(RTPTOPS_Create(&param, &handle), RTPTOPS_OK);
    }

    /** One packet, which has no byte to spare behind it and stays as it is. */
    Bytes convert(const Bytes &packet, u32 room = 0x20000)
    {
        // A block of exactly the packet's size puts a read past the end outside the allocation,
        // where a memory checker can see it.
        const auto input = std::make_unique<u8[]>(packet.size());
        std::copy(packet.begin(), packet.end(), input.get());
        Bytes output(room);
        RTPTOPS_PROC_PARAM call = {};
        call.input = input.get();
        call.length = static_cast<u32>(packet.size());
        call.output = output.data();
        call.outputSize = room;
        status = RTPTOPS_Process(handle, &call);
        EXPECT_TRUE(std::equal(packet.begin(), packet.end(), input.get()));
        // The call starts zeroed, so a packet that yields nothing comes back as an empty array,
        // and the reason stands in `status`.
        output.resize(call.outputLen);
        return output;
    }
    // Feeds the packets in order through the one converter, whose state carries over from packet
    // to packet and from call to call.
    Bytes convertAll(const Bytes &stream)
    {
        Bytes all;
        for (const Bytes &packet : splitRtp(stream)) {
            Bytes plain = packet;
            // Bit 0x20 of the first RTP byte announces padding. Left set, it would make the last
            // byte of the payload count as a padding length.
            plain[0] &= ~0x20; // its padding is gone
            all = join({all, convert(plain)});
        }
        return all;
    }

    void *handle = nullptr;
    // Result of the latest convert() alone; convertAll() leaves that of its last packet.
    u32 status = 0;

private:
    // The converter lives in this memory, so it has to stay as long as the handle is used.
    std::unique_ptr<u64[]> memory_;
};

/** What the demultiplexer finds in a program stream. */
Bytes readStream(Bytes stream, u32 type)
{
    MPEG2DEMUX_PARAM param = {};
    param.format = MPEG2_FORMAT_PS;
    param.capacity = 40;
    EXPECT_EQ(MPEG2Demux_GetMemSize(&param), MPEG2DEMUX_OK);
    const auto memory = std::make_unique<u64[]>(param.mem_size / 8 + 1);
    param.mem = memory.get();
    void *handle = nullptr;
    EXPECT_EQ(MPEG2Demux_Create(&param, &handle), MPEG2DEMUX_OK);
    Bytes data;
    // Each call gets the whole rest of the stream and reports in `left` how much of it is unread.
    // The next call begins there.
    for (std::span<u8> left = stream; !left.empty();) {
        MPEG2DEMUX_PROC_PARAM call = {};
        call.input = left.data();
        call.length = static_cast<u32>(left.size());
        MPEG2Demux_Process(&call, handle);
        // Pieces of other types are passed over, so picture and sound of one stream can be checked
        // apart.
        if (const MPEG2DEMUX_OUTPUT *piece = call.p_output; piece && piece->output_type == type)
            data.insert(data.end(), piece->output_buf, piece->output_buf + piece->output_len);
        // A call that used up nothing would be repeated for ever. The check comes behind the
        // copying, so a piece given out by that last call still counts.
        if (call.left == left.size())
            break;
        left = left.last(call.left);
    }
    return data;
}

TEST(RtpToPs, FilmsKeepTheirUnits)
{
    Packer packer(MUX_RTP);
    RtpToPs converter;
    Bytes stream;
    Bytes expected;
    for (u32 frame = 0; frame < 4; frame++) {
        // 0x65 heads a key picture and 0x41 an ordinary one. The lengths 20000 to 20003 leave each
        // remainder of a division by four, which matters because the converter fills its packets
        // up to multiples of four.
        const Bytes slice = makeUnit({frame ? u8{0x41} : u8{0x65}, 0x9A}, 20000 + frame);
        const auto in =
            frame ? packer.frame(slice, 40 * frame) : packer.keyFrame({}, sps, pps, slice, 0);
        stream = join({stream, converter.convertAll(packer.pack(in))});
        // The key frame's sets are expected in front of its slice, and from the later frames their
        // slice alone.
        expected = frame ? join({expected, slice}) : join({sps, pps, slice});
    }
    // Two independent readers have to find the same units, so an error that the demultiplexer
    // shares with the converter would still show.
    EXPECT_TRUE(readStream(stream, PACK_STREAM_H264) == expected);
    EXPECT_TRUE(test::joinPackets(test::streamReader().readProgramStream(stream)) == expected);

    // Created for H.264 like the first one, yet its output must read as H.265: the type has to
    // come from the stream, not from the parameters.
    RtpToPs other;
    const Bytes key = makeUnit({0x26, 1, 0xAC}, 9000);
    const Bytes film = packer.pack(packer.keyFrame(vps5, sps5, pps5, key, 400));
    EXPECT_TRUE(readStream(other.convertAll(film), PACK_STREAM_H265) ==
                join({vps5, sps5, pps5, key}));
}

// Builds the 12 bytes of an RTP header: version 2, then marker and type, sequence number 0, the
// time with its highest byte first, and source 1. A time of 90000 becomes 0, 1, 0x5F, 0x90.
// Callers add `marked` to the type to end a frame.
Bytes packetOf(u8 type, u32 timestamp, const Bytes &payload)
{
    return join(
        {{0x80, type, 0, 0, static_cast<u8>(timestamp >> 24), static_cast<u8>(timestamp >> 16),
          static_cast<u8>(timestamp >> 8), static_cast<u8>(timestamp), 0, 0, 0, 1},
         payload});
}

/** Re-packing begins anywhere in a stream: the device's descriptors come with its key frames. */
TEST(RtpToPs, OnlyForeignKeyFramesAreTold)
{
    // No packet here brings descriptors, and this converter waits for them, so the output stays
    // empty and only the printed message tells the cases apart.
    RtpToPs converter;
    // The packet is taken by value because the extension bit is set in its first byte. Only what a
    // single conversion prints is captured.
    const auto log = [&](Bytes packet, u8 hasExtension = 0) {
        packet[0] |= hasExtension;
        testing::internal::CaptureStdout();
        EXPECT_TRUE(converter.convert(packet).empty());
        return testing::internal::GetCapturedStdout();
    };
    EXPECT_EQ(log(packetOf(96, 0, {0x41, 0x9A, 1, 2})), "") << "a slice";
    // The bit 0x10 announces a header extension: two bytes of its own, a length of one 32-bit
    // word, then that word. The unit 0x41 starts only behind these eight bytes.
    EXPECT_EQ(log(packetOf(96, 0, {0x40, 0, 0, 1, 0x0B, 2, 0, 0, 0x41, 0x9A}), 0x10), "")
        << "an enciphered one";
    // A parameter set shows that a key frame has come without the device's descriptors. The
    // message appears for the first one and not for the second.
    EXPECT_NE(log(packetOf(96, 0, {0x67, 0x42, 1, 2})), "");
    EXPECT_EQ(log(packetOf(96, 0, {0x67, 0x42, 1, 2})), "") << "once";
}
// The marker bit of RTP shares its byte with the payload type, so 96 | 0x80 sends 0xE0.
constexpr u8 marked = 0x80;

TEST(RtpToPs, FragmentsMarkWhereUnitsAndFramesEnd)
{
    RtpToPs converter(0);
    // Fragments carry the unit's header in two halves: 0x7C gives the upper bits and the low five
    // bits of the second byte the type, so 0x60 | 5 = 0x65. In that second byte 0x80 marks the
    // first fragment and 0x40 the last.
    const Bytes first = converter.convert(packetOf(96, 900, {0x7C, 0x85, 0x88, 1, 2}));
    const Bytes middle = converter.convert(packetOf(96, 900, {0x7C, 0x05, 3, 4}));
    const Bytes last = converter.convert(packetOf(96 | marked, 900, {0x7C, 0x45, 5}));
    ASSERT_GT(first.size(), 44U);
    EXPECT_EQ(first[19], 1); // frame number
    // The pack header takes 20 bytes, 14 fixed and six of stuffing, whose last byte holds the
    // frame number. The system header therefore starts at 20 and, being 24 bytes long, puts the
    // map at 44.
    EXPECT_EQ(first[23], 0xBB);
    EXPECT_EQ(first[47], 0xBC);
    // The length field leaves out the start code and itself, six bytes in all. The checksum fills
    // the map's last four bytes and covers what stands before them.
    const u32 mapLength = 6 + (first[48] << 8 | first[49]);
    const u32 crc = PSMUX_mpeg2_crc(first.data() + 44, mapLength - 4);
    // The bytes of the u32 are compared as they lie in memory, so the checksum is expected in the
    // machine's own byte order.
    EXPECT_TRUE(std::equal(first.begin() + 40 + mapLength, first.begin() + 44 + mapLength,
                           reinterpret_cast<const u8 *>(&crc)));
    const Bytes unit(first.end() - 9, first.end());
    // 0xFD is the last byte of the PES header. Behind it the start code and the joined header 0x65
    // are put back in front of the fragment's data.
    EXPECT_EQ(unit, (Bytes{0xFD, 0, 0, 0, 1, 0x65, 0x88, 1, 2}));
    EXPECT_EQ(middle[7], 0); // no time
    // Byte 8 holds the length of the header's optional part, so this index finds the header's last
    // byte. A start clears bit 1 there (0xFD), an end clears bits 2 and 0 (0xFA), and a fragment
    // in between leaves them set.
    EXPECT_EQ(middle[8 + middle[8]], 0xFF);
    EXPECT_EQ(last[8 + last[8]], 0xFA);
    EXPECT_EQ(middle.size() % 4, 0U);

    // An ordinary picture of a single packet: the frame number goes up, and the video packet
    // follows the pack header at once.
    const Bytes next = converter.convert(packetOf(96 | marked, 4500, {0x41, 0x9A, 1}));
    EXPECT_EQ(next[19], 2);
    EXPECT_EQ(next[23], 0xE0); // neither system header nor map

    // 500 bytes of payload cannot fit into 300, so the packet is refused as a whole and nothing of
    // it comes out.
    EXPECT_TRUE(converter.convert(packetOf(96, 9000, Bytes(500, 0x41)), 300).empty());
    EXPECT_EQ(converter.status, RTPTOPS_ERR_SIZE);
}

TEST(RtpToPs, SoundFollowsThePicture)
{
    RtpToPs converter(0);
    const Bytes sound = packetOf(0, 80, {1, 2, 3, 4});
    // Until a picture has come there is no time to tie the sound to, so the sound is dropped.
    EXPECT_TRUE(converter.convert(sound).empty());
    converter.convert(packetOf(96 | marked, 90000, {0x41, 0x9A, 1}));
    const Bytes pes = converter.convert(sound);
    ASSERT_GT(pes.size(), 18U);
    EXPECT_EQ(pes[3], 0xC0);
    // The four bytes of sound end the packet, so the fifth from the end is the last of its header.
    // 0xF8 marks a start and an end together.
    EXPECT_EQ(pes[pes.size() - 5], 0xF8);
    // These two bytes hold the low 15 bits of the time, with a fixed bit at the very end. Of 90000
    // that leaves 24464.
    EXPECT_EQ(pes[12] << 7 | pes[13] >> 1, 90000 & 0x7FFF);
    // Its frames stay as far apart as they were, whenever pictures come.
    const auto timeOf = [&](u32 timestamp) {
        const Bytes pes = converter.convert(packetOf(0, timestamp, {1, 2, 3, 4}));
        return pes[12] << 7 | pes[13] >> 1;
    };
    for (u32 i = 1; i <= 20; i++) {
        // 160 samples at 8000 Hz last 20 ms, which is 1800 ticks of the 90 kHz clock. The pictures
        // in between come up to 4000 ticks late, and the sound must not follow them.
        EXPECT_EQ(timeOf(80 + 160 * i), (90000 + 1800 * i) & 0x7FFF);
        converter.convert(packetOf(96 | marked, 90000 + 1800 * i + i % 3 * 2000, {0x41, 0x9A, 1}));
    }
    // One of the two has begun anew.
    converter.convert(packetOf(96 | marked, 900000, {0x41, 0x9A, 1}));
    // By its own count the sound would stand at 127800, more than eight seconds behind the
    // picture. So it is tied to the picture's time again and counts on from there in steps of
    // 1800.
    EXPECT_EQ(timeOf(80 + 160 * 21), 900000 & 0x7FFF);
    EXPECT_EQ(timeOf(80 + 160 * 22), (900000 + 1800) & 0x7FFF);
}

/** Standard senders put several frames into a packet. */
TEST(RtpToPs, FramesOfAacStandAlone)
{
    RtpToPs converter(0, PACK_STREAM_H264, 104, PACK_STREAM_AAC);
    converter.convert(packetOf(96 | marked, 90000, {0x41, 0x9A, 1}));
    // The first two bytes tell that 32 bits of frame headers follow, so two of 16 bits. Each has
    // its size above three bits of index: sizes 1 and 2, for the data {1} and {2, 3}.
    const Bytes stream =
        converter.convert(packetOf(104, 80, {0, 32, 0, 1 << 3, 0, 2 << 3, 1, 2, 3}));
    // One PES packet of 24 bytes and one of 28, both multiples of four.
    ASSERT_EQ(stream.size(), 52U);
    for (u32 at : {0, 24}) {
        EXPECT_EQ(stream[at + 3], 0xC0);
        const u32 time = stream[at + 12] << 7 | stream[at + 13] >> 1;
        // A frame of AAC lasts 1024 samples. In whole numbers 1024 * 45000 / 44100 is 1044, so the
        // second frame stands 2088 ticks behind the first.
        EXPECT_EQ(time, (90000 + (at ? 2 * (1024 * 45000 / 44100) : 0)) & 0x7FFF);
    }
}

/** Older doors call all sound mu-law in their descriptors. */
TEST(RtpToPs, SoundIsWhatItsPacketsSay)
{
    Packer packer(MUX_RTP);
    RtpToPs toPs;
    Bytes stream;
    const Bytes sound(160, 7);
    const Bytes slice = makeUnit({0x65, 0x88}, 300);
    // Sound steps of 320 samples at 8000 Hz match the 40 ms between the pictures.
    for (u32 i = 0; i < 2; i++) {
        const auto key = packer.keyFrame({}, sps, pps, slice, 40 * i);
        stream = join(
            {stream, toPs.convertAll(packer.pack(key)), toPs.convert(packetOf(8, 320 * i, sound))});
    }
    // RTP reserves payload type 8 for A-law. That has to win over the mu-law the converter was
    // created with.
    EXPECT_EQ(readStream(stream, PACK_STREAM_G711A), join({sound, sound}));
}

TEST(RtpToPs, PicturesGetTheirHeaders)
{
    RtpToPs converter(0, PACK_STREAM_MJPEG);
    // The payload starts with the eight bytes of RTP's JPEG header: offset 0, type 1, quality 50,
    // and the size in units of eight, so 80 and 45 mean 640 x 360. Only the last two bytes are
    // picture data.
    const Bytes packet = {0, 0, 0, 0, 1, 50, 80, 45, 0x12, 0x34};
    const Bytes first = converter.convert(packetOf(96 | marked, 0, packet));
    const Bytes second = converter.convert(packetOf(96 | marked, 3600, packet));
    EXPECT_EQ(first[47], 0xE0); // no map before the first one
    // From the second picture on the map is there, directly behind the 20 bytes of pack header.
    EXPECT_EQ(second[23], 0xBC);
    constexpr u8 begin[] = {0xFF, 0xD8, 0xFF, 0xFE};
    const auto header = std::search(first.begin(), first.end(), begin, std::end(begin));
    // The rebuilt file header is 618 bytes long and ends with the scan segment, a marker of two
    // bytes and 12 more. Hence the search for it at 618 - 14.
    ASSERT_GE(first.end() - header, 618);
    constexpr u8 scan[] = {0xFF, 0xDA, 0, 12};
    EXPECT_TRUE(std::equal(scan, std::end(scan), header + 618 - 14));
}

TEST(RtpToPs, SpeechFramesStandAlone)
{
    RtpToPs converter(0, PACK_STREAM_H264, 97, 0x9A);
    converter.convert(packetOf(96 | marked, 90000, {0x41, 0x9A, 1}));
    // The high bit of 0x84 says that another frame's entry follows, and the 4 behind it is the
    // last. The 24 bytes of data are then two frames of 12.
    const Bytes stream = converter.convert(packetOf(97, 80, join({{0xF0, 0x84, 4}, Bytes(24, 7)})));
    ASSERT_EQ(stream.size(), 64U);
    for (size_t at : {0, 32}) {
        EXPECT_EQ(stream[at + 3], 0xC0);
        // Each packet of 32 bytes has 19 of header, the frame's own entry and 12 of speech. The
        // first entry loses its high bit, 0x84 becoming 4, because its frame now stands alone.
        EXPECT_EQ(Bytes(stream.begin() + at + 18, stream.begin() + at + 20),
                  (Bytes{at ? u8{0xFA} : u8{0xF8}, 4}))
            << at;
    }
}

TEST(RtpToPs, DamagedPacketsStayHarmless)
{
    // A fixed seed makes each run take the same damage, so a failure can be repeated.
    std::minstd_rand random(5);
    Packer packer(MUX_RTP);
    const std::vector<Bytes> packets =
        splitRtp(packer.pack(packer.keyFrame({}, sps, pps, makeUnit({0x65}, 3000), 40)));
    for (u32 type : {0x1B, 0x24, 0xB1, 0x10, 2, 0xB0, 7})
        for (u32 sound : {0x91, 0x9A, 0x9B, 0x9C, 3, 0x0F}) {
            // One converter lives through the 60 rounds of its pair of types, so a packet also
            // meets the state that earlier damaged ones have left.
            RtpToPs converter(0, type, 97, sound);
            for (u32 round = 0; round < 60; round++) {
                Bytes packet = packets[random() % packets.size()];
                packet.resize(1 + random() % packet.size());
                // The changes hit the first 40 bytes at most, where the headers are, and the cut
                // before them leaves at least one byte.
                for (u32 flips = 0; flips < 4; flips++)
                    packet[random() % std::min<size_t>(packet.size(), 40)] = random();
                // Odd rounds force the type of the picture or of the sound, since a random type
                // would seldom reach either path. Even rounds keep what chance made of it.
                if (packet.size() > 1 && round % 2)
                    packet[1] = round % 4 == 1 ? 96 : 97;
                // Rooms of 1 to 5000 bytes let the output run out at many places. The test passes
                // if nothing crashes and convert() finds its input unchanged.
                converter.convert(packet, 1 + random() % 5000);
            }
        }
}

/** As a decode channel creates it. */
class PsToRtp {
public:
    explicit PsToRtp(u32 room = 0x100000, u32 videoPayload = 96, u32 audioPayload = 0)
        : output_(room)
    {
        PSTORTP_PARAM param = {};
        param.videoPayloadType = videoPayload;
        param.audioPayloadType = audioPayload;
        param.mtu = 1400;
        param.sendsDescriptors = param.hasUnitBuffer = param.sendsAudio = 1;
        EXPECT_EQ(PSTORTP_GetMemSize(&param), PSTORTP_OK);
        memory_ = std::make_unique<u64[]>(param.mem_size / 8 + 1);
        param.mem = memory_.get();
        EXPECT_EQ(PSTORTP_Create(&param, &handle_), PSTORTP_OK);
        // The converter keeps this address for its later calls, so output_ must not change its
        // size afterwards.
        EXPECT_EQ(PSTORTP_SetOutBuf(output_.data(), room, handle_), PSTORTP_OK);
    }

    /** One window, which has no byte to spare behind it and stays as it is. */
    Bytes convert(std::span<const u8> window)
    {
        const auto input = std::make_unique<u8[]>(window.size());
        std::copy(window.begin(), window.end(), input.get());
        call = {};
        call.input = input.get();
        call.length = static_cast<u32>(window.size());
        status = PSTORTP_Process(&call, handle_);
        EXPECT_TRUE(std::equal(window.begin(), window.end(), input.get()));
        EXPECT_LE(call.left, window.size());
        // Output starts at the front of the same buffer with each call, so the packets are copied
        // out before the next one.
        return {output_.begin(), output_.begin() + call.outputLen};
    }
    /** In windows that grow by `step`. */
    Bytes convertAll(const Bytes &stream, size_t step)
    {
        Bytes all;
        size_t begin = 0;
        // The end moves on by `step`, while the beginning goes back to the first unread byte. If
        // 30 of the first 97 bytes stay unread, the next window reaches from 67 to 194. What the
        // last window leaves unread is dropped.
        for (size_t end = 0; end < stream.size();) {
            end = std::min(end + step, stream.size());
            all = join({all, convert(std::span(stream).subspan(begin, end - begin))});
            EXPECT_EQ(status, PSTORTP_OK);
            begin = end - call.left;
        }
        return all;
    }

    PSTORTP_PROC_PARAM call = {};
    u32 status = 0;

private:
    Bytes output_;
    std::unique_ptr<u64[]> memory_;
    void *handle_ = nullptr;
};

/** Only the packets of one payload type, in the pools' form. */
Bytes packetsOf(const Bytes &stream, u32 payloadType)
{
    Bytes some;
    for (size_t at = 0, length; at < stream.size(); at += length) {
        // Bytes 2 and 3 hold the length, lowest byte first, and it counts the four bytes in front
        // of the RTP packet too. The payload type thus stands at 5, with the marker bit masked
        // off. Copies keep this prefix, so splitRtp() can read the result.
        length = stream[at + 2] | stream[at + 3] << 8;
        if ((stream[at + 5] & 0x7F) == payloadType)
            some.insert(some.end(), stream.begin() + at, stream.begin() + at + length);
    }
    return some;
}

/** Time stamps and marked packets. */
std::vector<std::pair<u32, size_t>> frameEnds(const Bytes &stream)
{
    std::vector<std::pair<u32, size_t>> ends;
    // Only the last packet of a frame is marked. Its size tells whether the frame was cut at the
    // same places.
    for (const Bytes &packet : splitRtp(stream))
        if (packet[1] & marked)
            ends.emplace_back(dsp::ByteReader(std::span(packet).subspan(4)).word(), packet.size());
    return ends;
}

TEST(PsToRtp, FilmsComeBackWithUnitsTimesAndMarkers)
{
    for (VIDEO_ENC_TYPE codec : {VIDEO_ENC_TYPE_H264, VIDEO_ENC_TYPE_H265}) {
        const bool isH265 = codec == VIDEO_ENC_TYPE_H265;
        Packer packer(MUX_RTP);
        RtpToPs toPs;
        Bytes film;
        Bytes stream;
        for (u32 frame = 0; frame < 5; frame++) {
            // Frames of 700 to 6220 bytes: the first fits into one packet, the others have to be
            // split.
            const Bytes slice =
                isH265 ? makeUnit({frame ? u8{2} : u8{0x26}, 1, frame ? u8{0xD0} : u8{0xAC}},
                                  1380 * frame + 700)
                       : makeUnit({frame ? u8{0x41} : u8{0x65}, 0x9A}, 1380 * frame + 700);
            const Bytes packed =
                packer.pack(frame    ? packer.frame(slice, 1000 + 40 * frame, codec)
                            : isH265 ? packer.keyFrame(vps5, sps5, pps5, slice, 1000)
                                     : packer.keyFrame({}, sps, pps, slice, 1000));
            // The packer's own picture packets are kept as the measure for what comes back after
            // both conversions.
            film = join({film, packetsOf(packed, 96)});
            stream = join({stream, toPs.convertAll(packed)});
        }
        const auto expected = test::streamReader().readRtp(film, codec);
        // Windows of 97 bytes end in the middle of headers and units, and the last step hands over
        // everything at once. The result may not depend on it.
        for (size_t step : {size_t{97}, size_t{5000}, stream.size()}) {
            PsToRtp toRtp;
            const Bytes again = toRtp.convertAll(stream, step);
            const Bytes video = packetsOf(again, 96);
            const auto found = test::streamReader().readRtp(video, codec);
            EXPECT_TRUE(test::joinPackets(found) == test::joinPackets(expected)) << step;
            EXPECT_EQ(frameEnds(video), frameEnds(film));
            // Type 112 carries the descriptors, two packets for the film's single key frame.
            EXPECT_EQ(splitRtp(packetsOf(again, 112)).size(), 2U);
        }
    }
}

Bytes pesOf(u8 id, u32 pts, const Bytes &payload)
{
    // The length counts what follows it: two bytes of flags, one for the header length and five of
    // time, so eight beside the payload. The time is spread over those five bytes with fixed bits
    // between: 900000 gives 0x21, 0, 0x37, 0x77, 0x41.
    const u32 length = static_cast<u32>(payload.size()) + 8;
    return join(
        {{0, 0, 1, id, static_cast<u8>(length >> 8), static_cast<u8>(length), 0x80, 0x80, 5,
          static_cast<u8>(0x21 | pts >> 30 << 1), static_cast<u8>(pts >> 22),
          static_cast<u8>(pts >> 14 | 1), static_cast<u8>(pts >> 7), static_cast<u8>(pts << 1 | 1)},
         payload});
}
// A map of two streams: type 0x1B with id 0xE0 and type 0x91 with id 0xC0. Its length of 18 is
// made of six bytes of fields, two entries of four, and four for the checksum, which stay zero.
const Bytes plainMap = {0,    0,    1, 0xBC, 0,    18,   0xE0, 0xFF, 0, 0, 0, 8,
                        0x1B, 0xE0, 0, 0,    0x91, 0xC0, 0,    0,    0, 0, 0, 0};

TEST(PsToRtp, PlainStreamsAreCutAtStartCodes)
{
    PsToRtp converter;
    const Bytes slice = makeUnit({0x65}, 100);
    const Bytes sound(160, 1); // begins like a temperature record
    const Bytes stream = join({plainMap, pesOf(0xE0, 900000, slice), pesOf(0xE0, 903600, slice),
                               pesOf(0xC0, 900000, sound)});
    const Bytes packets = converter.convert(stream);
    // Each slice fits into one packet: 12 bytes of RTP header and the 100 of the unit without its
    // start code.
    EXPECT_EQ(frameEnds(packetsOf(packets, 96)),
              (std::vector<std::pair<u32, size_t>>{{900000, 108}, {903600, 108}}));
    const std::vector<Bytes> audio = splitRtp(packetsOf(packets, 0));
    ASSERT_EQ(audio.size(), 1U);
    const auto timeOf = [](const Bytes &packet) {
        return dsp::ByteReader(std::span(packet).subspan(4)).word();
    };
    // The clock changes from 90 kHz to the sound's 8 kHz: 900000 / 90000 * 8000.
    EXPECT_EQ(timeOf(audio[0]), 80000U);
    EXPECT_EQ(audio[0].size(), 172U);

    // The time of program streams begins anew after half a day.
    const Bytes wrapped =
        converter.convert(join({pesOf(0xC0, 0xFFFFFFFF - 1799, sound), pesOf(0xC0, 1800, sound)}));
    const std::vector<Bytes> two = splitRtp(packetsOf(wrapped, 0));
    ASSERT_EQ(two.size(), 2U);
    // The two times lie 1800 ticks before and 1800 behind the wrap of 32 bits. Those 3600 ticks
    // are 40 ms or 320 samples, and the unsigned subtraction gives the same across a wrap.
    EXPECT_EQ(timeOf(two[1]) - timeOf(two[0]), 320U);

    // Frames of AAC tell their rate.
    Bytes aacMap = plainMap;
    *std::ranges::find(aacMap, 0x91) = PACK_STREAM_AAC;
    // In 0x60 the four bits under the top two are 8, which stands for 16000 Hz, so ten seconds
    // become 160000. The length, spread over bytes 3 to 5, is 1 << 3 | 0x9F >> 5 = 12, the whole
    // frame.
    const Bytes frame = {0xFF, 0xF1, 0x60, 0x40, 1, 0x9F, 0xFC, 1, 2, 3, 4, 5};
    const Bytes aac = converter.convert(join({aacMap, pesOf(0xC0, 900000, frame)}));
    const std::vector<Bytes> described = splitRtp(packetsOf(aac, 104));
    ASSERT_EQ(described.size(), 1U);
    EXPECT_EQ(timeOf(described[0]), 160000U);
}

TEST(PsToRtp, LostSyncAndFullOutput)
{
    Packer packer(MUX_PS);
    PsToRtp converter;
    const Bytes film = packer.pack(packer.keyFrame({}, sps, pps, makeUnit({0x65}, 3000), 40));
    EXPECT_TRUE(converter.convert(Bytes(100, 1)).empty());
    // The last three bytes could be the beginning of a start code, so they stay for the next
    // window.
    EXPECT_EQ(converter.call.left, 3U);
    const Bytes first = converter.convert(film);
    EXPECT_FALSE(first.empty());
    const Bytes damaged = join({Bytes(50, 7), film});
    // Conversion stops in front of the first byte that is no start code and still reports success.
    // The damage shows only when a window begins with it.
    EXPECT_EQ(converter.convert(join({film, damaged})).size(), first.size());
    EXPECT_EQ(converter.status, PSTORTP_OK);
    EXPECT_EQ(converter.call.left, damaged.size());
    converter.convert(damaged);
    EXPECT_EQ(converter.status, PSTORTP_LOST_SYNC);
    // The call that reports the loss skips the 50 bytes up to the next start code and leaves the
    // whole film for the next call.
    EXPECT_EQ(converter.call.left, film.size());
    EXPECT_EQ(converter.convert(film).size(), first.size());

    PsToRtp small(2000);
    // Packets that fit into the 2000 bytes are delivered although the call reports that space ran
    // out.
    EXPECT_FALSE(small.convert(film).empty());
    EXPECT_EQ(small.status, PSTORTP_ERR_SPACE);
}

TEST(PsToRtp, PicturesAndSoundComeBackAsTheyWere)
{
    RtpToPs toPs(0, PACK_STREAM_MJPEG, 104, PACK_STREAM_AAC);
    PsToRtp toRtp(0x10000, 26, 104);
    const Bytes picture = {0, 0, 0, 0, 1, 50, 80, 45, 0x12, 0x34, 0x56, 0x78};
    const Bytes sound = {0, 16, 0, 5 << 3, 1, 2, 3, 4, 5};
    Bytes stream;
    // Two pictures are needed, because the map comes only with the second. The first has no type
    // yet, hence the single packet found below.
    for (u32 frame = 0; frame < 2; frame++)
        stream = join({stream, toPs.convert(packetOf(96 | marked, 3600 * frame, picture))});
    const Bytes adts = toPs.convert(packetOf(104, 0, sound));
    // The frame's header of seven bytes is rebuilt in front of its five of data: 0x50 holds index
    // 4 for 44100 Hz, and the length comes to 12.
    EXPECT_EQ(Bytes(adts.end() - 12, adts.end() - 5),
              (Bytes{0xFF, 0xF9, 0x50, 0x40, 0x01, 0x9F, 0xFC}));
    const Bytes packets = toRtp.convert(join({stream, adts}));
    for (const auto &[type, payload] : {std::pair{26U, picture}, std::pair{104U, sound}}) {
        const std::vector<Bytes> found = splitRtp(packetsOf(packets, type));
        ASSERT_EQ(found.size(), 1U) << type;
        EXPECT_EQ(Bytes(found[0].begin() + 12, found[0].end()), payload);
    }
}

/** Whatever codec a door speaks, the next receiver takes it for the same, and in time. */
TEST(PsToRtp, SoundKeepsItsCodecAndTimes)
{
    const Bytes sound = {0xFF, 0xF1, 0x60, 0x40, 1, 0x9F, 0xFC, 1, 2, 3, 4, 5}; // a frame of AAC
    const Bytes auHeader = {0, 16, 0, 5 << 3};
    for (const auto &[payloadType, streamType] :
         {std::pair{0U, 0x91U}, {8, 0x90}, {98, 0x92}, {102, 0x96}, {104, 0x0F}}) {
        SCOPED_TRACE(payloadType);
        RtpToPs toPs(0);
        PsToRtp toRtp;
        const Bytes key = {0x65, 0x88, 1};
        const u8 type = static_cast<u8>(payloadType);
        // The first picture and sound only teach the converter; their output is thrown away. The
        // next key picture then brings a map that names this codec.
        toPs.convert(packetOf(96 | marked, 90000, key));
        toPs.convert(packetOf(type, 80, sound)); // the map tells of it from now on
        const Bytes stream = join({toPs.convert(packetOf(96 | marked, 93600, key)),
                                   toPs.convert(packetOf(type, 80, sound)),
                                   toPs.convert(packetOf(type, 400, sound))});
        EXPECT_EQ(readStream(stream, streamType), join({sound, sound}));
        const Bytes packets = packetsOf(toRtp.convert(stream), payloadType);
        const std::vector<Bytes> found = splitRtp(packets);
        ASSERT_EQ(found.size(), 2U);
        if (payloadType != 104) { // its frame and the stream tell of different rates here
            const auto ends = frameEnds(packets);
            // The packets were 400 - 80 = 320 samples apart when they went in.
            EXPECT_EQ(ends[1].first - ends[0].first, 320U);
        }
        // For AAC the seven bytes of frame header give way to RTP's four, which tell the size 5.
        // Other codecs pass unchanged, whatever their bytes look like.
        const Bytes expected =
            payloadType == 104 ? join({auHeader, {sound.begin() + 7, sound.end()}}) : sound;
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), found[0].begin() + 12));
    }
}

TEST(PsToRtp, JpegPicturesOfTheDeviceStayWhole)
{
    const Bytes jpeg = test::makeLongJpeg();
    Packer packer(MUX_RTP);
    RtpToPs toPs;
    PsToRtp toRtp;
    Bytes stream;
    for (u64 time : {1000, 1040})
        stream = join(
            {stream, toPs.convertAll(packer.pack(packer.frame(jpeg, time, VIDEO_ENC_TYPE_MJPEG)))});
    // The first picture comes before the map.
    EXPECT_TRUE(readStream(stream, PACK_STREAM_MJPEG) == jpeg);
    Bytes again;
    // 12 bytes of RTP header and eight more stand before the picture's data in each packet.
    for (const Bytes &packet : splitRtp(packetsOf(toRtp.convert(stream), 96)))
        again.insert(again.end(), packet.begin() + 20, packet.end());
    EXPECT_TRUE(again == jpeg);
}

/** The segment in front of a picture's own tables can hold a whole small picture. */
TEST(PsToRtp, PicturesLeaveWithTheirOwnSizeAndTables)
{
    const auto makeGrey = [](u32 width, u32 height, u8 step) {
        Bytes picture = test::makeJpeg({width, height, {0x11}}, [](u32 column, u32) {
            return Bytes{static_cast<u8>(column)};
        });
        // Start marker, segment marker, length and table number take 2 + 2 + 2 + 1 bytes, so the
        // 64 steps begin at 7. Different steps tell the thumbnail's table from the picture's own.
        constexpr size_t table = 7;
        std::fill_n(picture.begin() + table, 64, step);
        return picture;
    };
    const Bytes plain = makeGrey(320, 240, 8);
    const Bytes thumbnail = makeGrey(64, 32, 99);
    const u8 length = static_cast<u8>(thumbnail.size() + 2);
    // The segment's length includes its own two bytes. It must fit into one byte, as the upper one
    // is written as 0.
    ASSERT_EQ(length, thumbnail.size() + 2);
    Bytes picture = join({{0xFF, 0xD8, 0xFF, 0xE1, 0, length}, thumbnail});
    picture.insert(picture.end(), plain.begin() + 2, plain.end());

    Bytes map = plainMap;
    *std::ranges::find(map, 0x1B) = PACK_STREAM_MJPEG;
    const auto convert = [&map](const Bytes &jpeg) {
        Bytes pes = pesOf(0xE0, 3600, jpeg);
        // Byte 13 is the header's last one. Its lowest bit, when cleared, ends the frame, as in
        // the 0xFA of the other converter.
        pes[13] &= ~1; // the picture ends here
        return packetsOf(PsToRtp(0x10000, 26).convert(join({map, pes})), 26);
    };
    EXPECT_FALSE(convert(plain).empty());
    // A new converter for each picture lets whole packets be compared. They are equal only if size
    // and tables come from the outer picture.
    EXPECT_EQ(convert(picture), convert(plain));
}

/** The time of a frame can stand with its delimiter alone. */
TEST(PsToRtp, FramesBehindDelimitersKeepTheirTimes)
{
    RtpToPs toPs;
    PsToRtp toRtp;
    Packer packer(MUX_RTP);
    const Bytes key = makeUnit({0x65, 0x88}, 300);
    Bytes stream = toPs.convertAll(packer.pack(packer.keyFrame({}, sps, pps, key, 0)));
    // The delimiter travels in a packet of its own and without a marker, so it must neither count
    // as a frame nor take the time away from the slice behind it.
    for (u32 time : {3600, 7200})
        stream = join({stream, toPs.convert(packetOf(96, time, {0x09, 0x30})),
                       toPs.convert(packetOf(96 | marked, time, {0x41, 0x9A, 1}))});
    const auto ends = frameEnds(packetsOf(toRtp.convert(stream), 96));
    ASSERT_EQ(ends.size(), 3U);
    EXPECT_EQ(ends[2].first - ends[1].first, 3600U);
}

TEST(PsToRtp, TemperatureRecordsAreCutAnew)
{
    PsToRtp converter;
    const auto pieceOf = [](u8 count, u8 index, size_t length) {
        return pesOf(
            0xBD, 900,
            join({{1, 1, 0, 0, 8, 9, 1, count, index, 0xFF, 0xFF, 0xFF}, Bytes(length, 5)}));
    };
    const Bytes one = converter.convert(join({plainMap, pieceOf(0, 0, 100)}));
    const std::vector<Bytes> single = splitRtp(packetsOf(one, 112));
    ASSERT_EQ(single.size(), 3U); // behind the descriptors
    EXPECT_EQ(Bytes(single[2].begin() + 16, single[2].begin() + 21), (Bytes{8, 9, 1, 0, 0}));
    // 12 bytes of RTP header and 12 of record header precede the 100 of data.
    EXPECT_EQ(single[2].size(), 124U);

    const Bytes many = converter.convert(join({pieceOf(2, 0, 1500), pieceOf(2, 1, 1500)}));
    const std::vector<Bytes> pieces = splitRtp(packetsOf(many, 112));
    ASSERT_EQ(pieces.size(), 3U);
    EXPECT_EQ(pieces[2][19], 3);
    EXPECT_EQ(pieces[2][20], 2);
    // Two pieces of 1500 bytes are joined and cut again to 1400 - 24 = 1376 each. The third packet
    // gets the remaining 248, and its header says index 2 of 3.
    EXPECT_EQ(pieces[2].size(), 24U + 3000 - 2 * 1376);
}

TEST(PsToRtp, DamagedStreamsStayHarmless)
{
    std::minstd_rand random(9);
    Packer packer(MUX_PS);
    const Bytes film = packer.pack(packer.keyFrame({}, sps, pps, makeUnit({0x65}, 3000), 40));
    for (u32 type : {0x1B, 0x24, 0xB1, 0x10, 2}) {
        Bytes stream = film;
        // Gives the map another picture type: the pair 0x1B, 0xE0 is the entry of the H.264
        // stream.
        for (size_t at = 0; at + 1 < stream.size(); at++)
            if (stream[at] == 0x1B && stream[at + 1] == 0xE0)
                stream[at] = static_cast<u8>(type);
        PsToRtp converter(20000);
        for (u32 round = 0; round < 200; round++) {
            Bytes damaged = stream;
            // Up to seven bytes change per round, and none in each eighth. Every other one falls
            // into the first 300 bytes, where the headers are.
            for (u32 flips = round % 8; flips > 0; flips--)
                damaged[random() % (flips % 2 ? 300 : damaged.size())] = random();
            damaged.resize(1 + random() % damaged.size());
            converter.convert(damaged);
        }
        // The first whole film may go to finding the way back into step. The second has to yield
        // packets whatever the damage left behind.
        converter.convert(stream);
        EXPECT_FALSE(converter.convert(stream).empty()) << type;
    }
}

} // namespace
