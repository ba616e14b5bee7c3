// Films of the packer go through the converters, and the other side reads the same units.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "pack/packer.h"
#include "pack/ps_muxer.h"
#include "playback/convert/rtp_to_ps.h"
#include "playback/demux/mpeg2_demux.h"
#include "tests/support/packer.h"

namespace {

const Bytes sps = makeUnit({0x67}, 40);
const Bytes pps = makeUnit({0x68}, 12);
const Bytes vps5 = makeUnit({0x40, 1}, 30);
const Bytes sps5 = makeUnit({0x42, 1}, 60);
const Bytes pps5 = makeUnit({0x44, 1}, 12);

/** As a decode channel creates it. */
class RtpToPs {
public:
    explicit RtpToPs(u32 copiesDescriptors = 1, u32 videoType = PACK_STREAM_H264)
    {
        RTPTOPS_PARAM param = {};
        param.copiesDescriptors = copiesDescriptors;
        param.maxPes = 0xFFFF;
        param.streamFlags = 7;
        param.videoPayloadType = 96;
        param.videoStreamType = videoType;
        param.audioStreamType = PACK_STREAM_G711U;
        EXPECT_EQ(RTPTOPS_GetMemSize(&param), RTPTOPS_OK);
        memory_ = std::make_unique<u64[]>(param.mem_size / 8 + 1);
        param.mem = memory_.get();
        EXPECT_EQ(RTPTOPS_Create(&param, &handle), RTPTOPS_OK);
    }

    /** One packet, which has no byte to spare behind it and stays as it is. */
    Bytes convert(const Bytes &packet, u32 room = 0x20000)
    {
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
        output.resize(call.outputLen);
        return output;
    }
    Bytes convertAll(const Bytes &stream)
    {
        Bytes all;
        for (const Bytes &packet : splitRtp(stream)) {
            Bytes plain = packet;
            plain[0] &= ~0x20; // its padding is gone
            all = join({all, convert(plain)});
        }
        return all;
    }

    void *handle = nullptr;
    u32 status = 0;

private:
    std::unique_ptr<u64[]> memory_;
};

/** What the demultiplexer finds in a program stream. */
Bytes readVideo(Bytes stream, u32 type)
{
    MPEG2DEMUX_PARAM param = {};
    param.format = MPEG2_FORMAT_PS;
    param.capacity = 40;
    EXPECT_EQ(MPEG2Demux_GetMemSize(&param), MPEG2DEMUX_OK);
    const auto memory = std::make_unique<u64[]>(param.mem_size / 8 + 1);
    param.mem = memory.get();
    void *handle = nullptr;
    EXPECT_EQ(MPEG2Demux_Create(&param, &handle), MPEG2DEMUX_OK);
    Bytes video;
    for (std::span<u8> left = stream; !left.empty();) {
        MPEG2DEMUX_PROC_PARAM call = {};
        call.input = left.data();
        call.length = static_cast<u32>(left.size());
        MPEG2Demux_Process(&call, handle);
        if (const MPEG2DEMUX_OUTPUT *piece = call.p_output; piece && piece->output_type == type)
            video.insert(video.end(), piece->output_buf, piece->output_buf + piece->output_len);
        if (call.left == left.size())
            break;
        left = left.last(call.left);
    }
    return video;
}

TEST(RtpToPs, FilmsKeepTheirUnits)
{
    Packer packer(MUX_RTP);
    RtpToPs converter;
    Bytes stream;
    Bytes expected;
    for (u32 frame = 0; frame < 4; frame++) {
        const Bytes slice = makeUnit({frame ? u8{0x41} : u8{0x65}, 0x9A}, 20000 + frame);
        const auto in =
            frame ? packer.frame(slice, 40 * frame) : packer.keyFrame({}, sps, pps, slice, 0);
        stream = join({stream, converter.convertAll(packer.pack(in))});
        expected = frame ? join({expected, slice}) : join({sps, pps, slice});
    }
    EXPECT_TRUE(readVideo(stream, PACK_STREAM_H264) == expected);

    RtpToPs other;
    const Bytes key = makeUnit({0x26, 1, 0xAC}, 9000);
    const Bytes film = packer.pack(packer.keyFrame(vps5, sps5, pps5, key, 400));
    EXPECT_TRUE(readVideo(other.convertAll(film), PACK_STREAM_H265) ==
                join({vps5, sps5, pps5, key}));
}

Bytes packetOf(u8 type, u32 timestamp, const Bytes &payload)
{
    return join(
        {{0x80, type, 0, 0, static_cast<u8>(timestamp >> 24), static_cast<u8>(timestamp >> 16),
          static_cast<u8>(timestamp >> 8), static_cast<u8>(timestamp), 0, 0, 0, 1},
         payload});
}
constexpr u8 marked = 0x80;

TEST(RtpToPs, FragmentsMarkWhereUnitsAndFramesEnd)
{
    RtpToPs converter(0);
    const Bytes first = converter.convert(packetOf(96, 900, {0x7C, 0x85, 0x88, 1, 2}));
    const Bytes middle = converter.convert(packetOf(96, 900, {0x7C, 0x05, 3, 4}));
    const Bytes last = converter.convert(packetOf(96 | marked, 900, {0x7C, 0x45, 5}));
    ASSERT_GT(first.size(), 44U);
    EXPECT_EQ(first[19], 1); // frame number
    EXPECT_EQ(first[23], 0xBB);
    EXPECT_EQ(first[47], 0xBC);
    const u32 mapLength = 6 + (first[48] << 8 | first[49]);
    const u32 crc = PSMUX_mpeg2_crc(first.data() + 44, mapLength - 4);
    EXPECT_TRUE(std::equal(first.begin() + 40 + mapLength, first.begin() + 44 + mapLength,
                           reinterpret_cast<const u8 *>(&crc)));
    const Bytes unit(first.end() - 9, first.end());
    EXPECT_EQ(unit, (Bytes{0xFD, 0, 0, 0, 1, 0x65, 0x88, 1, 2}));
    EXPECT_EQ(middle[7], 0); // no time
    EXPECT_EQ(middle[8 + middle[8]], 0xFF);
    EXPECT_EQ(last[8 + last[8]], 0xFA);
    EXPECT_EQ(middle.size() % 4, 0U);

    const Bytes next = converter.convert(packetOf(96 | marked, 4500, {0x41, 0x9A, 1}));
    EXPECT_EQ(next[19], 2);
    EXPECT_EQ(next[23], 0xE0); // neither system header nor map

    EXPECT_TRUE(converter.convert(packetOf(96, 9000, Bytes(500, 0x41)), 300).empty());
    EXPECT_EQ(converter.status, RTPTOPS_ERR_SIZE);
}

TEST(RtpToPs, SoundFollowsThePicture)
{
    RtpToPs converter(0);
    const Bytes sound = packetOf(0, 80, {1, 2, 3, 4});
    EXPECT_TRUE(converter.convert(sound).empty());
    converter.convert(packetOf(96 | marked, 90000, {0x41, 0x9A, 1}));
    const Bytes pes = converter.convert(sound);
    ASSERT_GT(pes.size(), 18U);
    EXPECT_EQ(pes[3], 0xC0);
    EXPECT_EQ(pes[pes.size() - 5], 0xF8);
    EXPECT_EQ(pes[12] << 7 | pes[13] >> 1, 90000 & 0x7FFF);
    const Bytes later = converter.convert(packetOf(0, 80 + 160, {1, 2, 3, 4}));
    EXPECT_EQ(later[12] << 7 | later[13] >> 1, (90000 + 1800) & 0x7FFF);
}

TEST(RtpToPs, PicturesGetTheirHeaders)
{
    RtpToPs converter(0, PACK_STREAM_MJPEG);
    const Bytes packet = {0, 0, 0, 0, 1, 50, 80, 45, 0x12, 0x34};
    const Bytes first = converter.convert(packetOf(96 | marked, 0, packet));
    const Bytes second = converter.convert(packetOf(96 | marked, 3600, packet));
    EXPECT_EQ(first[47], 0xE0); // no map before the first one
    EXPECT_EQ(second[23], 0xBC);
    constexpr u8 begin[] = {0xFF, 0xD8, 0xFF, 0xFE};
    const auto header = std::search(first.begin(), first.end(), begin, std::end(begin));
    ASSERT_GE(first.end() - header, 618);
    constexpr u8 scan[] = {0xFF, 0xDA, 0, 12};
    EXPECT_TRUE(std::equal(scan, std::end(scan), header + 618 - 14));
}

TEST(RtpToPs, DamagedPacketsStayHarmless)
{
    std::minstd_rand random(5);
    Packer packer(MUX_RTP);
    const std::vector<Bytes> packets =
        splitRtp(packer.pack(packer.keyFrame({}, sps, pps, makeUnit({0x65}, 3000), 40)));
    for (u32 type : {0x1B, 0x24, 0xB1, 0x10, 2, 0xB0, 7})
        for (u32 sound : {0x91, 0x9A, 0x9B, 0x9C, 3, 0x0F}) {
            RtpToPs converter(0, type);
            RTPTOPS_STREAM_INFO info = {};
            info.video.reserved[0] = type;
            info.audio.reserved = sound;
            RTPTOPS_SetStreamInfo(converter.handle, info);
            for (u32 round = 0; round < 60; round++) {
                Bytes packet = packets[random() % packets.size()];
                packet.resize(1 + random() % packet.size());
                for (u32 flips = 0; flips < 4; flips++)
                    packet[random() % std::min<size_t>(packet.size(), 40)] = random();
                if (packet.size() > 1 && round % 2)
                    packet[1] = round % 4 == 1 ? 96 : 0;
                converter.convert(packet, 1 + random() % 5000);
            }
        }
}

} // namespace
