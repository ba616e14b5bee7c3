// What the muxer has put into a program stream comes out of the demultiplexer again; transport
// streams are written here.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "dsp/descriptors.h"
#include "pack/descriptor.h"
#include "pack/packer.h"
#include "playback/demux/mpeg2_demux.h"
#include "tests/support/packer.h"

namespace {

// The low five bits of the byte behind the start code give the H.264 unit type: 0x67 is 7, a
// sequence parameter set, and 0x68 is 8, a picture parameter set.
const Bytes sps = makeUnit({0x67}, 40);
const Bytes pps = makeUnit({0x68}, 12);

// Owns the memory the demultiplexer works in and a copy of the latest input. `call`, `status` and
// `handle` are public so that a test can look at them after a read.
class Reader {
public:
    explicit Reader(u32 format = MPEG2_FORMAT_PS, u32 capacity = 40)
    {
        MPEG2DEMUX_PARAM param = {};
        param.format = format;
        param.capacity = capacity;
        EXPECT_EQ(MPEG2Demux_GetMemSize(&param), MPEG2DEMUX_OK);
        // GetMemSize has to run first, as it fills in `mem_size`. Words of 8 bytes keep the memory
        // aligned, and the added word covers the remainder: 20 bytes take 20 / 8 + 1 = 3 words.
        memory_ = std::make_unique<u64[]>(param.mem_size / 8 + 1);
        param.mem = memory_.get();
        EXPECT_EQ(MPEG2Demux_Create(&param, &handle), MPEG2DEMUX_OK);
    }

    /** One call on data that has no byte to spare behind it. */
    const MPEG2DEMUX_OUTPUT *read(std::span<const u8> data)
    {
        // The copy has exactly the size of the data, so a memory checker sees a read past the end.
        // It replaces the copy of the call before, so a piece must be used before the next read.
        data_ = std::make_unique<u8[]>(data.size());
        std::copy(data.begin(), data.end(), data_.get());
        call = {};
        call.input = data_.get();
        call.length = static_cast<u32>(data.size());
        status = MPEG2Demux_Process(&call, handle);
        return call.p_output;
    }

    /** All pieces; what is left at the end stays in `call`. */
    template <typename Take>
    void readAll(std::span<const u8> data, Take take)
    {
        // Each pass offers the last `call.left` bytes again. With empty data nothing is called,
        // and `call` keeps what it held before.
        while (!data.empty()) {
            if (const MPEG2DEMUX_OUTPUT *piece = read(data))
                take(*piece);
            // Without progress the rest is an incomplete element that needs more data, and the
            // loop would never end. The piece is taken before this check, so one returned by such
            // a call still counts.
            if (call.left == data.size())
                break;
            data = data.last(call.left);
        }
    }

    Bytes readVideo(std::span<const u8> data)
    {
        Bytes video;
        readAll(data, [&](const MPEG2DEMUX_OUTPUT &piece) {
            if (piece.output_type == PACK_STREAM_H264)
                video.insert(video.end(), piece.output_buf, piece.output_buf + piece.output_len);
        });
        return video;
    }

    MPEG2DEMUX_PROC_PARAM call = {};
    u32 status = 0;
    void *handle = nullptr;

private:
    std::unique_ptr<u64[]> memory_;
    std::unique_ptr<u8[]> data_;
};

TEST(ProgramStream, UnitsComeBackWithTimesMarksAndDescriptors)
{
    Packer packer(MUX_PS);
    Reader reader;
    const Bytes key = makeUnit({0x65}, 30000);
    u32 starts = 0, unitEnds = 0, frameEnds = 0;
    Bytes video;
    // The three units of the key frame must give three starts and three ends but a single frame
    // end, however many pieces the 30000 bytes come in.
    reader.readAll(
        packer.pack(packer.keyFrame({}, sps, pps, key, 1000)), [&](const MPEG2DEMUX_OUTPUT &piece) {
            // ASSERT leaves just this lambda, so reading goes on with the next piece after a
            // failure.
            ASSERT_NE(piece.ext_info, nullptr);
            EXPECT_EQ(piece.streamId, 0xE0U);
            EXPECT_EQ(piece.output_type, PACK_STREAM_H264);
            EXPECT_EQ(piece.pts, packer.last.uiTimeStamp);
            EXPECT_EQ(piece.ext_info->track.video.width, 1280U);
            EXPECT_EQ(piece.ext_info->track.video.frameKind, 1U);
            starts += piece.ext_info->unitStart;
            unitEnds += piece.ext_info->unitEnd;
            frameEnds += piece.ext_info->frameEnd;
            video.insert(video.end(), piece.output_buf, piece.output_buf + piece.output_len);
        });
    EXPECT_TRUE(video == join({sps, pps, key}));
    EXPECT_EQ(starts, 3U);
    EXPECT_EQ(unitEnds, 3U);
    EXPECT_EQ(frameEnds, 1U);
    EXPECT_EQ(reader.status, MPEG2DEMUX_OK);
    EXPECT_EQ(mpeg2_get_es_index(0xE0, reader.handle), 0);

    // The sound goes through the same reader as the film before it, so the change of stream within
    // one handle is covered too.
    const Bytes samples(160, 7);
    MUX_IN_DATA_BUFF sound = packer.frame(samples, 1040);
    sound.bVideo = 0;
    sound.uiFrameType = MUX_FRAME_AUDIO;
    sound.uiAudioType = AUDIO_ENC_TYPE_G711U;
    u32 soundLength = 0;
    reader.readAll(packer.pack(sound), [&](const MPEG2DEMUX_OUTPUT &piece) {
        EXPECT_EQ(piece.output_type, PACK_STREAM_G711U);
        EXPECT_EQ(piece.ext_info->frameEnd, 1U);
        soundLength += piece.output_len;
    });
    EXPECT_EQ(soundLength, 160U);
}

TEST(ProgramStream, StreamsCutAnywhereGoOnWhereTheyWereLeft)
{
    Packer packer(MUX_PS);
    const Bytes key = makeUnit({0x65}, 200);
    const Bytes stream = packer.pack(packer.keyFrame({}, sps, pps, key, 1000));
    // Both ends are included: at 0 the first part is empty, at `stream.size()` it is the whole
    // stream. A new reader for each cut keeps the cuts independent.
    for (size_t cut = 0; cut <= stream.size(); cut++) {
        Reader reader;
        Bytes video = reader.readVideo(std::span(stream).first(cut));
        EXPECT_EQ(reader.status, MPEG2DEMUX_OK);
        // The caller has to offer unread bytes again. If a cut at 100 leaves 12 bytes, the second
        // part starts at 88.
        const Bytes rest = reader.readVideo(
            std::span(stream).last(stream.size() - cut + (cut ? reader.call.left : 0)));
        video.insert(video.end(), rest.begin(), rest.end());
        ASSERT_TRUE(video == join({sps, pps, key})) << cut;
    }
}

TEST(ProgramStream, GarbageAndDamageCostOnlyThemselves)
{
    Packer packer(MUX_PS);
    const Bytes key = makeUnit({0x65}, 700), slice = makeUnit({0x41}, 700);
    const Bytes first = packer.pack(packer.keyFrame({}, sps, pps, key, 1000));
    const Bytes second = packer.pack(packer.frame(slice, 1040));

    Reader reader;
    // Six bytes of garbage, with a start code prefix among them, stand before the stream. One call
    // passes over them and the first 20 bytes of `first`; the return value stays OK while
    // `call.status` reports 64.
    reader.read(join({{9, 0, 0, 1, 8, 7}, first}));
    EXPECT_EQ(reader.status, MPEG2DEMUX_OK);
    EXPECT_EQ(reader.call.status, 64U);
    EXPECT_EQ(reader.call.left, first.size() - 20);
    reader.readVideo(first);

    Bytes damaged = second;
    // The PES packet starts behind 20 bytes of pack header. Byte 6 of it must have 10 as its top
    // two bits, which a zero clears.
    damaged[20 + 6] = 0; // the marker of a PES header
    const Bytes both = join({damaged, second});
    // The damaged copy must add nothing, and the intact one behind it must come out whole.
    EXPECT_TRUE(reader.readVideo(both) == slice);

    // There is no start code in this data. The last 3 bytes stay, since they are too few to rule
    // out a code of 4 bytes beginning there.
    reader.read(Bytes(1000, 5));
    EXPECT_EQ(reader.call.left, 3U);
    EXPECT_EQ(reader.call.p_output, nullptr);

    // The fixed seed gives the same damage in each run. Nothing is compared in these rounds: they
    // check that reading ends and keeps within its buffers, with state carried from one round to
    // the next.
    std::minstd_rand random(3);
    const Bytes stream = join({first, second});
    for (u32 round = 0; round < 300; round++) {
        Bytes noisy = stream;
        for (u32 i = 0; i < 3; i++)
            noisy[random() % noisy.size()] = static_cast<u8>(random() % 3 ? random() : 255);
        // About half of the streams are also cut short, possibly down to nothing.
        noisy.resize(random() % 2 ? noisy.size() : random() % noisy.size());
        reader.readVideo(noisy);
    }
    Reader fresh;
    EXPECT_TRUE(fresh.readVideo(stream) == join({sps, pps, key, slice}));
}

/** A packet of 188 bytes, filled up with stuffing in its adaptation field. */
Bytes transportPacket(u32 pid, bool beginsUnit, const Bytes &payload)
{
    // The payload may have at most 184 bytes, or this difference wraps around. With 100 bytes,
    // `room` is 84: a length byte of 83, a flag byte and 82 bytes of stuffing, which ends at 88 =
    // 188 - 100.
    const size_t room = 184 - payload.size();
    // The sync byte is followed by the unit start flag and the 13 bits of the PID. 0x30 announces
    // an adaptation field before the payload, 0x10 payload alone; the continuity counter stays 0.
    Bytes packet = {0x47, static_cast<u8>((beginsUnit ? 0x40 : 0) | pid >> 8), static_cast<u8>(pid),
                    static_cast<u8>(room ? 0x30 : 0x10)};
    // The length does not count its own byte. When `room` is 1 it is 0, and no flag byte may
    // follow.
    if (room)
        packet.push_back(static_cast<u8>(room - 1));
    if (room > 1)
        packet.push_back(0);
    packet.resize(188 - payload.size(), 0xFF);
    return join({packet, payload});
}

Bytes programTable(u8 mapPid)
{
    // The section length 13 covers five bytes of table head, four for program 1 with its map PID,
    // and four in the place of the CRC. `mapPid` fills just the low byte of the PID.
    return transportPacket(0, true,
                           {0, 0, 0xB0, 13, 0, 1, 0xC1, 0, 0, 0, 1, 0xE0, mapPid, 1, 2, 3, 4});
}

TEST(TransportStream, ProgramsLeadToTheirStreams)
{
    // The map lists one stream: type 0x1B, which is H.264, on PID 0xE100 & 0x1FFF = 256.
    const Bytes map = {0,    2, 0xB0, 18,   0, 1,    0xC1, 0, 0, 0xE1, 0,
                       0xF0, 0, 0x1B, 0xE1, 0, 0xF0, 0,    1, 2, 3,    4};
    const Bytes unit = makeUnit({0x65}, 100), rest = makeUnit({}, 184);
    // The PES length 0 leaves the end open. The time stamp has its low bits in the last byte, 0x15
    // >> 1 = 10 ticks of 90 kHz; the pieces give it halved, as 5.
    const Bytes pes = join({{0, 0, 1, 0xE0, 0, 0, 0x80, 0x80, 5, 0x21, 0, 1, 0, 0x15}, unit});
    // The second program table moves the map from PID 80 to 90, and only the map on 90 leads to
    // the video. The three stray bytes make the reader find the sync byte again in the middle of
    // the PES packet.
    const Bytes stream = join({programTable(80),
                               programTable(90),
                               transportPacket(90, true, map),
                               transportPacket(256, true, pes),
                               {1, 2, 3},
                               transportPacket(256, false, rest),
                               programTable(90)});
    Reader reader(MPEG2_FORMAT_TS);
    Bytes video;
    reader.readAll(stream, [&](const MPEG2DEMUX_OUTPUT &piece) {
        EXPECT_EQ(piece.output_type, PACK_STREAM_H264);
        EXPECT_EQ(piece.streamId, 256U);
        EXPECT_EQ(piece.pts, 5U);
        video.insert(video.end(), piece.output_buf, piece.output_buf + piece.output_len);
    });
    EXPECT_TRUE(video == join({unit, rest}));
    // One byte short of a packet, so nothing may be consumed.
    reader.read(std::span(stream).first(187));
    EXPECT_EQ(reader.call.left, 187U);

    std::minstd_rand random(3);
    for (u32 round = 0; round < 500; round++) {
        Bytes noisy = stream;
        for (u32 i = 0; i < 4; i++)
            noisy[random() % noisy.size()] = static_cast<u8>(random() % 3 ? random() : 255);
        noisy.resize(random() % 2 ? noisy.size() : random() % noisy.size());
        reader.readVideo(noisy);
    }
}

TEST(Descriptors, EachReaderTakesWhatThePackersWrite)
{
    PACK_VIDEO_INFO video = {};
    video.uiYear = 2008;
    video.uiWidth = 1280;
    video.uiHeight = 720;
    // In ticks of 90 kHz: 90000 / 1350 gives the 66.67 pictures per second expected below.
    video.uiFrameTicks = 1350;
    video.uiClipX = 16;
    // Above 255, so a reader that takes only the low byte would be noticed.
    video.uiClipY = 301;
    PACK_AUDIO_INFO audio = {};
    audio.uiSampleRate = 16000;
    audio.uiAudioValue = 32000;
    const u8 deviceId[16] = {1, 2, 3};
    const PACK_TIME time = {2026, 12, 25, 6, 41, 59, 999};
    u8 area[256];
    // Each call returns the number of bytes it wrote, and the sum is where the next descriptor
    // goes.
    u32 length = dsp::fill_basic_descriptor(area, time, 2, dsp::packCompanyCode, 132, 256);
    length += dsp::fill_device_descriptor(area + length, deviceId);
    length += dsp::fill_stream_descriptor(area + length, PACK_STREAM_H264, PACK_STREAM_AAC, 77);
    // The descriptors of the whole stream end here and those of its tracks begin. A reader that is
    // given no place for track data has to stop at this offset.
    const u32 tracksAt = length;
    length += dsp::fill_video_descriptor(area + length, video);
    length += dsp::fill_video_clip_descriptor(area + length, video);
    length += dsp::fill_audio_descriptor(area + length, audio, 1);
    length += dsp::fill_encrypt_descriptor(area + length, 2, 2, 0x31, 3);

    // Both functions have to share one signature for this list to compile, and they must give the
    // same results.
    for (auto read : {rtp_parse_descriptor_area, mpeg2_parse_descriptor_area}) {
        DSC_STREAM_INFO stream = {};
        DSC_VIDEO_INFO picture = {};
        DSC_AUDIO_INFO sound = {};
        EXPECT_EQ(read(area, length, &stream, nullptr, nullptr), tracksAt);
        EXPECT_EQ(read(area, length, &stream, &picture, &sound), length);
        EXPECT_EQ(stream.company, dsp::packCompanyCode);
        EXPECT_EQ(stream.marker, -1);
        // ZORDSC_parse_descriptor_area gives 2 for the same area further down, so the two values
        // cannot be exchanged.
        EXPECT_EQ(stream.encryptType, 19U);
        EXPECT_EQ(stream.minute, 41U);
        EXPECT_EQ(stream.millisecond, 999U);
        EXPECT_EQ(picture.width, 1280U);
        EXPECT_NEAR(picture.frameRate, 66.67, 0.01);
        EXPECT_EQ(picture.clipY, 301U);
        EXPECT_EQ(sound.sampleRate, 16000U);
        EXPECT_EQ(sound.bitRate, 32000U);
        EXPECT_EQ(sound.modes[1], 1);
        // For each shortened area the reader may not claim more than it was given. The temporary
        // copy has exactly `cut` bytes and lives until the call is over.
        for (u32 cut = 0; cut < length; cut++)
            EXPECT_LE(read(Bytes(area, area + cut).data(), cut, &stream, &picture, &sound), cut);
    }

    DSC_INFO info = {};
    EXPECT_EQ(ZORDSC_parse_descriptor_area(area, length, 1, &info), length);
    EXPECT_EQ(info.valid, 1U);
    EXPECT_EQ(info.encryptType, 2U);
    EXPECT_EQ(info.deviceId[2], 3);
    EXPECT_EQ(info.frameNumber, 77U);
    EXPECT_EQ(info.frameTicks, 1350U);
    EXPECT_EQ(info.clipY, 301U);
    EXPECT_EQ(info.second, 59U);
    // Only the last argument differs from the first call, 257 instead of 256, and the whole area
    // is refused. `info` is used again so that `valid` is seen to fall from 1 to 0.
    dsp::fill_basic_descriptor(area, time, 2, dsp::packCompanyCode, 132, 257);
    EXPECT_EQ(ZORDSC_parse_descriptor_area(area, length, 1, &info), 0U);
    EXPECT_EQ(info.valid, 0U);
}

} // namespace
