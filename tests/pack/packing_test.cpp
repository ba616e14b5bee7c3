// Frames go through the packing dispatcher and come back through a reader that is not our own.
#include <gtest/gtest.h>

#include <algorithm>

#include "pack/ps_muxer.h"
#include "tests/support/packer.h"
#include "tests/support/stream_reader.h"

namespace {

// The low five bits of an H.264 unit header give its type: 0x67 holds 7, a sequence parameter set,
// and 0x68 below holds 8, a picture parameter set.
const Bytes sps = makeUnit({0x67}, 40);
const Bytes pps = makeUnit({0x68}, 12);

// Reads four bytes as a big-endian number, the order of RTP and MPEG headers. The index is not
// checked, so the caller must leave at least four bytes from it to the end.
u32 wordAt(const Bytes &bytes, size_t at)
{
    return bytes[at] << 24 | bytes[at + 1] << 16 | bytes[at + 2] << 8 | bytes[at + 3];
}

TEST(Packing, UnitsOfEveryBoundarySizeComeBackFromRtpAndProgramStream)
{
    Packer rtp(MUX_RTP);
    Packer ps(MUX_PS);
    Bytes rtpStream, psStream, sent;
    u64 pts = 1000;
    // Appends one packed frame to its stream, so that the reader later gets one unbroken run of
    // packets across frame borders.
    auto send = [&](Packer &packer, const MUX_IN_DATA_BUFF &in, Bytes &stream) {
        Bytes packed = packer.pack(in);
        stream.insert(stream.end(), packed.begin(), packed.end());
    };
    Bytes key = makeUnit({0x65}, 20000);
    send(rtp, rtp.keyFrame({}, sps, pps, key, pts), rtpStream);
    send(ps, ps.keyFrame({}, sps, pps, key, pts), psStream);
    sent = join({sps, pps, key});

    // The neighbouring lengths here and the two runs below step over packet limits byte by byte,
    // so a split that is off by one loses or doubles data in at least one unit.
    std::vector<size_t> sizes = {5, 6, 7, 8, 100, 2769, 2770, 2771, 100000};
    for (size_t size = 1386; size <= 1396; size++)
        sizes.push_back(size);
    for (size_t size = 5960; size <= 5990; size++)
        sizes.push_back(size);
    for (size_t size : sizes) {
        Bytes unit = makeUnit({0x41}, size);
        // Times are in milliseconds. Both packers get the same one, so the two streams describe
        // the same sequence of frames.
        pts += 40;
        send(rtp, rtp.frame(unit, pts), rtpStream);
        send(ps, ps.frame(unit, pts), psStream);
        sent.insert(sent.end(), unit.begin(), unit.end());
    }
    // Both streams must give back the same bytes, parameter sets included, because one list of
    // sent units serves as the expectation for either container.
    test::StreamReader &reader = test::streamReader();
    EXPECT_TRUE(joinPackets(reader.readRtp(rtpStream, VIDEO_ENC_TYPE_H264)) == sent);
    EXPECT_TRUE(joinPackets(reader.readProgramStream(psStream)) == sent);
}

TEST(Packing, H265KeyFramesKeepTheirThreeParameterSets)
{
    // H.265 headers take two bytes, with the type in bits 1 to 6 of the first: 0x40 >> 1 is 32
    // (VPS), 0x42 gives 33 (SPS), 0x44 gives 34 (PPS) and 0x26 gives 19, a slice of a key picture.
    Bytes vps = makeUnit({0x40, 1}, 30);
    Bytes sps5 = makeUnit({0x42, 1}, 60);
    Bytes pps5 = makeUnit({0x44, 1}, 12);
    Bytes slice = makeUnit({0x26, 1}, 9000);
    Bytes sent = join({vps, sps5, pps5, slice});
    Packer rtp(MUX_RTP);
    Packer ps(MUX_PS, 1);
    Bytes rtpStream = rtp.pack(rtp.keyFrame(vps, sps5, pps5, slice, 1000));
    Bytes psStream = ps.pack(ps.keyFrame(vps, sps5, pps5, slice, 1000));
    test::StreamReader &reader = test::streamReader();
    EXPECT_TRUE(joinPackets(reader.readRtp(rtpStream, VIDEO_ENC_TYPE_H265)) == sent);
    EXPECT_TRUE(joinPackets(reader.readProgramStream(psStream)) == sent);
}

TEST(Packing, KeyFrameBeginsWithInformationPackets)
{
    Packer rtp(MUX_RTP);
    Bytes packed = rtp.pack(rtp.keyFrame({}, sps, pps, makeUnit({0x65}, 3000), 1000));
    // Stream information: prefix, header with extension, three descriptors.
    EXPECT_EQ(packed[0], 0x03);
    // The prefix stores the length with the low byte first and counts its own four bytes: 4 + 12
    // of RTP header + 4 of extension header + 48 of descriptors = 68.
    EXPECT_EQ(packed[2] | packed[3] << 8, 4 + 64);
    // 0x90 is RTP version 2 with the extension bit set; the next byte joins the marker bit to
    // payload type 112.
    EXPECT_EQ(packed[4], 0x90);
    EXPECT_EQ(packed[5], 0x80 | 112);
    EXPECT_EQ(wordAt(packed, 12), 0x55667788U);
    // The extension header holds an identifier of 1 and a length of 12 words, which is the 48
    // bytes of the three descriptors: 16 + 12 + 20.
    EXPECT_EQ(wordAt(packed, 16), 0x0001000CU);
    EXPECT_EQ(wordAt(packed, 20), 0x400E514AU);
    // Tag and length take two bytes ahead of each descriptor's data. The first one fills bytes 20
    // to 35, so this cut has the whole second one (2 + 10 bytes) and the start of the third.
    Bytes streams(packed.begin() + 36, packed.begin() + 52);
    EXPECT_EQ(streams, (Bytes{0x45, 10, 0x1B, 0x91, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0x41, 18,
                              0x51, 0x4A}));
    // Codec information: video and audio descriptor.
    Bytes codecs(packed.begin() + 68 + 16, packed.begin() + 68 + 48);
    // The second packet starts at byte 68, and its extension 16 bytes later. Seven words, or 28
    // bytes, follow the extension header: a descriptor of 2 + 14 bytes and one of 2 + 10.
    EXPECT_EQ(codecs, (Bytes{0, 1, 0,    7,    0x42, 14,   0, 0,    0x10, 0,    5,
                             0, 2, 0xD0, 0x11, 0,    0x3F, 0, 0x1C, 0x20, 0x43, 10,
                             0, 0, 2,    0,    0x7D, 0x03, 0, 0x3E, 0x83, 0xFF}));
    // The slice goes in three fragments; only the last one ends the frame.
    std::vector<std::pair<u8, u8>> fragments;
    // Here byte 12 is the first behind the RTP header. Type 28 marks a fragment (FU-A); the
    // information packets have the high byte of their extension identifier there, which is 0, and
    // so drop out.
    for (const Bytes &packet : splitRtp(packed))
        if ((packet[12] & 0x1F) == 28)
            fragments.emplace_back(packet[13], packet[1] >> 7);
    // The fragment header has a start bit 0x80, an end bit 0x40 and the unit type in the low five
    // bits: 0x85 opens a unit of type 5, 0x05 continues it and 0x45 closes it.
    EXPECT_EQ(fragments, (std::vector<std::pair<u8, u8>>{{0x85, 0}, {0x05, 0}, {0x45, 1}}));
}

TEST(Packing, KeyFrameOfProgramStreamBeginsWithItsMap)
{
    Packer ps(MUX_PS, 1);
    Bytes packed = ps.pack(ps.keyFrame({}, sps, pps, makeUnit({0x65}, 100), 1000));
    EXPECT_EQ(wordAt(packed, 0), 0x000001BAU);
    // The low three bits count the stuffing bytes of the pack header: 6 here, so the header takes
    // 14 + 6 = 20 bytes and the system header starts at 20.
    EXPECT_EQ(packed[13], 0xFE);
    EXPECT_EQ(wordAt(packed, 20), 0x000001BBU);
    // The map's length field says 98 and leaves out the six bytes up to and including itself,
    // hence 104 bytes in all, with the checksum in the last four.
    Bytes map(packed.begin() + 44, packed.begin() + 44 + 104);
    // Written least significant byte first.
    const u8 digits[] = "123456789";
    // This is the published check value of CRC-32/MPEG-2 for these digits. It pins the function
    // down by itself, so that the next check may use it to judge the map.
    EXPECT_EQ(PSMUX_mpeg2_crc(digits, 9), 0x0376E6E7U);
    EXPECT_EQ(wordAt(map, 100), __builtin_bswap32(PSMUX_mpeg2_crc(map.data(), 100)));
    // The checksum covers the date, so it had to be checked before the date is blanked. Clearing
    // those bytes makes the rest comparable on whatever day the test runs.
    map.resize(100);
    std::fill_n(map.begin() + 16, 5, u8{0}); // the date
    // clang-format off
    EXPECT_EQ(map, (Bytes{0, 0, 1, 0xBC, 0, 98, 0xE0, 0xFF, 0, 36,
        0x40, 14, 'Q', 'J', 1, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF,
        0x41, 18, 'Q', 'J', 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15,
        0, 52,
        0x1B, 0xE0, 0, 40,
        0x42, 14, 0, 123, 0x0E, 0x8D, 5, 0, 2, 0xD0, 0x11, 0, 0x3F, 0, 0x1C, 0x21,
        0x44, 10, 0, 0, 0x80, 0, 5, 0, 2, 0xD0, 0xFF, 0xFF,
        0x2A, 10, 0x7F, 0xFF, 0, 0, 7, 8, 0x1F, 0xFE, 160, 90,
        0x91, 0xC0, 0, 0,
        0xBD, 0xBD, 0, 0}));
    // clang-format on
    // The access unit delimiter is the first packet behind the map.
    Bytes first(packed.begin() + 44 + 104, packed.begin() + 44 + 104 + 32);
    EXPECT_EQ(wordAt(first, 0), 0x000001E0U);
    // The optional header data takes 7 bytes, 5 of them for the time stamp. With the 9 fixed bytes
    // before it, the payload starts at 16.
    EXPECT_EQ(first[8], 5 + 2);
    EXPECT_EQ(first[15], 0xFC);
    // Type 9 is the delimiter. Its top three bits tell which slices may follow: 0x10 has 0 there,
    // for intra slices alone, which suits a key frame.
    EXPECT_EQ((Bytes(first.begin() + 16, first.begin() + 24)), (Bytes{0, 0, 0, 1, 9, 0x10, 0, 0}));
}

// Pictures and sound have packers of their own, but only the pictures' tells of the codecs.
TEST(Packing, KeyFramesTellOfTheSoundBesideThem)
{
    const Bytes slice = makeUnit({0x65}, 100);
    Packer rtp(MUX_RTP), ps(MUX_PS, 1);
    const std::pair<u32, u8> codecs[] = {{AUDIO_ENC_TYPE_G711A, 0x90},
                                         {AUDIO_ENC_TYPE_G726, 0x96},
                                         {AUDIO_ENC_TYPE_AAC, 0x0F},
                                         {AUDIO_ENC_TYPE_G711U, 0x91}};
    // The same two packers serve the whole list, so a sound type remembered from an earlier frame
    // would show up as a wrong entry.
    for (const auto &[codec, streamType] : codecs) {
        MUX_IN_DATA_BUFF in = ps.keyFrame({}, sps, pps, slice, 1000);
        in.uiAudioType = codec;
        const Bytes map = ps.pack(in);
        const u8 entry[] = {streamType, 0xC0, 0, 0};
        // An entry of the map is the stream type, the stream id 0xC0 and a descriptor length of 0.
        // The search ends at 148 = 44 + 104, the end of the map, so that later data cannot match
        // by chance.
        EXPECT_FALSE(std::ranges::search(std::span(map).first(148), entry).empty()) << codec;
        in = rtp.keyFrame({}, sps, pps, slice, 1000);
        in.uiAudioType = codec;
        // Byte 39 is the fourth of the stream descriptor that starts at 36, just behind the type
        // of the video.
        EXPECT_EQ(rtp.pack(in)[39], streamType) << codec;
    }
}

// Sound may have begun long before the pictures, and its packer with it.
TEST(Packing, AllPackersOfAProgramStreamShareOneClock)
{
    const Bytes sound(160, 0x55), slice = makeUnit({0x41}, 100);
    Packer pictures(MUX_PS), sounds(MUX_PS);
    // 2^33 / 90 is about 95443717 ms, so the clock wraps a little after 1000 ms of the test. The
    // first picture lies 62 ticks before the wrap, and the next, 3600 ticks later, gets 3538.
    constexpr u64 start = (u64{1} << 33) / 90 - 1000; // its 33 bits wrap meanwhile
    Bytes stream;
    auto add = [&](const Bytes &packed) {
        stream.insert(stream.end(), packed.begin(), packed.end());
    };
    for (u32 time = 0; time < 2000; time += 40) {
        MUX_IN_DATA_BUFF in = sounds.frame(sound, start + time);
        in.bVideo = 0;
        in.uiFrameType = MUX_FRAME_AUDIO;
        in.uiAudioType = AUDIO_ENC_TYPE_G711A;
        add(sounds.pack(in));
        // The pictures' packer sees its first frame 1000 ms after the sound's. A clock that
        // counted from a packer's own first frame would put the pictures a second too early.
        if (time >= 1000)
            add(pictures.pack(pictures.frame(slice, start + time)));
    }
    u32 seen[2] = {};
    for (size_t at = 0; at + 40 < stream.size(); at++) {
        // A frame may fill several packets, but one directly behind a 20-byte pack header is its
        // first, so each frame counts once. The stream opens with such a header, and the lookup 20
        // bytes back runs only after a stream id has matched.
        const u32 code = wordAt(stream, at);
        if ((code != 0x1C0 && code != 0x1E0) || wordAt(stream, at - 20) != 0x1BA)
            continue;
        const bool isVideo = code == 0x1E0;
        // The expected time follows from how many frames of this kind were seen: the third picture
        // is due at start + 1000 + 80.
        const u64 time = start + (isVideo ? 1000 : 0) + 40 * seen[isVideo]++;
        const u8 *pts = &stream[at + 9];
        // The 33 bits of the time stamp come in pieces of 3, 15 and 15, each followed by a marker
        // bit that the shifts drop.
        EXPECT_EQ((u64{pts[0]} >> 1 & 7) << 30 | (pts[1] << 8 | pts[2]) >> 1 << 15 |
                      (pts[3] << 8 | pts[4]) >> 1,
                  90 * time % (u64{1} << 33));
    }
    EXPECT_EQ(seen[0], 50U);
    EXPECT_EQ(seen[1], 25U);
}

TEST(Packing, OnlyH264HasDelimiters)
{
    Bytes slice = makeUnit({0x41}, 100);
    for (u32 codec : {VIDEO_ENC_TYPE_H264, VIDEO_ENC_TYPE_H265, VIDEO_ENC_TYPE_MJPEG}) {
        Packer ps(MUX_PS, 1);
        Bytes packed = ps.pack(ps.frame(slice, 1000, codec));
        // 0x30 has 1 in its top three bits, for intra and predicted slices, unlike the 0x10 ahead
        // of a key frame.
        const u8 delimiter[] = {0, 0, 0, 1, 9, 0x30, 0, 0};
        bool isFound = std::search(packed.begin(), packed.end(), std::begin(delimiter),
                                   std::end(delimiter)) != packed.end();
        EXPECT_EQ(isFound, codec == VIDEO_ENC_TYPE_H264);
    }
}

TEST(Packing, EncryptedUnitsTravelBehindTheirHiddenHeaders)
{
    Packer rtp(MUX_RTP);
    Bytes slice = makeUnit({0xAA}, 5000); // the data shows no unit type
    // The low five bits of 0xAA give type 10, so the 0x65 expected below cannot come from the
    // data; the packer has to derive it from the frame being a key frame.
    MUX_IN_DATA_BUFF in = rtp.keyFrame({}, sps, pps, slice, 1000);
    in.bEncrypt = 1;
    Bytes received;
    for (const Bytes &packet : splitRtp(rtp.pack(in))) {
        if ((packet[1] & 0x7F) == 112)
            continue;
        EXPECT_EQ(packet[0] & 0x10, 0x10);
        // The extension is 4 bytes of header, whose length field says 2 words, and 8 bytes of
        // data. The payload therefore starts at 12 + 12 = 24.
        EXPECT_EQ((Bytes(packet.begin() + 12, packet.begin() + 24)),
                  (Bytes{0x40, 0, 0, 2, 0x80, 6, 0, 1, 0x11, 0x21, 2, 1}));
        bool isFragment = (packet[24] & 0x1F) == 28;
        // A fragmented unit has no header byte of its own. It is rebuilt at the first fragment
        // from the top three bits of the indicator and the type in the fragment header: 0x60 | 5 =
        // 0x65.
        if (isFragment && packet[25] & 0x80)
            received.push_back((packet[24] & 0xE0) | (packet[25] & 0x1F));
        received.insert(received.end(), packet.begin() + (isFragment ? 26 : 24), packet.end());
    }
    // Only the four bytes of start code go. The unit's own first byte stays as part of the hidden
    // data, so a readable header stands in front of the original one.
    auto hidden = [](u8 header, const Bytes &unit) {
        return join({{header}, Bytes(unit.begin() + 4, unit.end())});
    };
    EXPECT_TRUE(received == join({hidden(0x67, sps), hidden(0x68, pps), hidden(0x65, slice)}));
}

// A receiver takes a private packet for one record, whose length must fill the packet.
TEST(Packing, PrivateBlocksComeBackFromRtpAndProgramStream)
{
    for (u32 length : {60, 1376, 1380, 7740}) {
        Bytes block = makeUnit({}, length);
        // The length counts words behind the first four bytes: a block of 60 bytes stores 14, as 4
        // + 4 * 14 = 60. This works out because the sizes tested are multiples of 4.
        u32 words = length / 4 - 1;
        block[0] = 0;
        block[1] = 7;
        block[2] = static_cast<u8>(words >> 8);
        block[3] = static_cast<u8>(words);
        auto pack = [&](Packer packer) {
            MUX_IN_DATA_BUFF in = packer.frame(block, 1000);
            in.bVideo = 0;
            in.uiFrameType = MUX_FRAME_PRIVATE;
            return packer.pack(in);
        };

        // Each RTP packet is a record of its own with a fresh length, and repeats bytes 4 to 11 of
        // the block. These 12 bytes are therefore taken once from the block, and from each packet
        // only what follows byte 24.
        Bytes received(block.begin(), block.begin() + 12);
        for (const Bytes &packet : splitRtp(pack(Packer(MUX_RTP)))) {
            EXPECT_EQ(packet[0], 0x90);
            EXPECT_EQ(16U + 4 * (packet[14] << 8 | packet[15]), packet.size());
            EXPECT_TRUE(std::equal(packet.begin() + 16, packet.begin() + 24, block.begin() + 4));
            received.insert(received.end(), packet.begin() + 24, packet.end());
        }
        EXPECT_TRUE(received == block);

        Bytes stream = pack(Packer(MUX_PS));
        received.clear();
        for (size_t at = 20, end; at < stream.size(); at = end) {
            EXPECT_EQ(wordAt(stream, at), 0x000001BDU);
            // The length field counts from behind itself, hence the 6. The data starts behind 9
            // fixed bytes and as many optional ones as byte 8 tells.
            end = at + 6 + (stream[at + 4] << 8 | stream[at + 5]);
            received.insert(received.end(), stream.begin() + at + 9 + stream[at + 8],
                            stream.begin() + end);
        }
        EXPECT_TRUE(received == block);
    }
}

TEST(Packing, AudioPacketsCarryCodecAndEncryption)
{
    struct Case {
        u32 codec;
        u32 isEncrypted;
        u8 payloadType;
    };
    Bytes audio(160, 0x55);
    for (Case each : {Case{AUDIO_ENC_TYPE_G711A, 0, 8}, Case{AUDIO_ENC_TYPE_G711A, 1, 8},
                      Case{AUDIO_ENC_TYPE_G722, 0, 98}, Case{AUDIO_ENC_TYPE_AAC, 0, 104}}) {
        Packer rtp(MUX_RTP);
        MUX_IN_DATA_BUFF in = rtp.frame(audio, 1000);
        in.bVideo = 0;
        in.uiFrameType = 0;
        in.uiAudioType = each.codec;
        in.bEncrypt = each.isEncrypted;
        Bytes packed = rtp.pack(in);
        // The prefix takes 4 bytes and the RTP header 12. Encryption adds an extension of 12 more,
        // which makes 28.
        ASSERT_EQ(packed.size(), each.isEncrypted ? 28 + 160U : 16 + 160U);
        EXPECT_EQ(packed[2] | packed[3] << 8, static_cast<int>(packed.size()));
        EXPECT_EQ(packed[4], each.isEncrypted ? 0x90 : 0x80);
        EXPECT_EQ(packed[5], 0x80 | each.payloadType);
        if (each.isEncrypted) {
            EXPECT_EQ((Bytes(packed.begin() + 16, packed.begin() + 28)),
                      (Bytes{0x40, 0, 0, 2, 0x80, 6, 0, 1, 0x21, 0x21, 2, 1}));
        }

        // One byte less than the 188 of an encrypted packet. The plain packet would fit with its
        // 176 bytes, but is refused as well: room for the extension is required either way.
        in.uiOutBufSize = 160 + 27;
        in.uiOutLen = 0;
        EXPECT_EQ(MuxControl(MUX_Process, &in, nullptr), MUX_ERR_NO_MEM);
        EXPECT_EQ(in.uiOutLen, 0U);
    }
}

TEST(Packing, ClocksCountersAndRestarts)
{
    Bytes unit = makeUnit({0x41}, 500);
    Packer rtp(MUX_RTP);
    rtp.pack(rtp.frame(unit, 1000));
    u32 start = rtp.last.uiTimeStamp;
    rtp.pack(rtp.frame(unit, 1040));
    // The clock runs at 90 ticks a millisecond, so 40 ms are 3600. Only differences are compared,
    // since the starting value is not fixed here.
    EXPECT_EQ(rtp.last.uiTimeStamp - start, 3600U);
    EXPECT_EQ(rtp.last.uiVideoCnt, 2U);

    // A frame that fails leaves the clock of the next ones right, and what lies behind its buffer.
    Bytes large = makeUnit({0x41}, 20000), small(5 * 1404);
    MUX_IN_DATA_BUFF tooLarge = rtp.frame(large, 1080);
    tooLarge.pOutBuf = small.data();
    tooLarge.uiOutBufSize = static_cast<u32>(small.size());
    EXPECT_EQ(MuxControl(MUX_Process, &tooLarge, nullptr), MUX_ERR_NO_MEM);
    rtp.pack(rtp.frame(unit, 1120));
    // 120 ms after the first frame, though the frame at 1080 failed. Adding one step for each
    // successful frame would give just 2 * 3600.
    EXPECT_EQ(rtp.last.uiTimeStamp - start, 3 * 3600U);

    MUX_IN_DATA_BUFF wider = rtp.frame(unit, 1160);
    wider.uiWidth = 1920;
    rtp.pack(wider);
    // A new picture size restarts the frame counter, so this frame is number 1 again.
    EXPECT_EQ(rtp.last.uiVideoCnt, 1U);
    EXPECT_EQ(rtp.last.uiTimeStamp - start, 4 * 3600U) << "its time goes on";

    MUX_IN_DATA_BUFF empty = rtp.frame(unit, 1200);
    empty.uiNaluLen[0] = 0;
    EXPECT_EQ(MuxControl(MUX_Process, &empty, nullptr), MUX_ERR_NEED_DATA);
}

TEST(Packing, ChannelsAreBoundedAndReused)
{
    u32 type = MUX_PS;
    std::vector<MUX_PRM> taken(40);
    for (u32 i = 0; i < taken.size(); i++) {
        ASSERT_EQ(MuxControl(MUX_GetChan, &type, &taken[i]), 0);
        // Numbers are expected from 0 upwards, so no channel may still be taken when this test
        // starts.
        EXPECT_EQ(taken[i].chan, i);
    }
    MUX_PRM extra = {};
    // With all 40 channels taken the request fails with -1, unlike a bad type below, which has an
    // error code of its own. Freeing number 4 makes just that one available again.
    EXPECT_EQ(MuxControl(MUX_GetChan, &type, &extra), -1);
    EXPECT_EQ(MuxControl(MUX_Destory, &taken[4], nullptr), 0);
    EXPECT_EQ(MuxControl(MUX_GetChan, &type, &extra), 0);
    EXPECT_EQ(extra.chan, 4U);

    u32 badType = 3, badKind = 2, size;
    EXPECT_EQ(MuxControl(MUX_GetChan, &badType, &extra), MUX_ERR_TYPE);
    EXPECT_EQ(MuxControl(MUX_StreamSize, &badKind, &size), MUX_ERR_TYPE);
    MUX_OUT_INFO info = {.chan = 0, .pBuf = nullptr, .bufSize = 0, .outLen = 0};
    EXPECT_EQ(MuxControl(MUX_OutInfo, &info, nullptr), MUX_ERR_TYPE);
    EXPECT_EQ(MuxControl(99, nullptr, nullptr), -1);
}

} // namespace
