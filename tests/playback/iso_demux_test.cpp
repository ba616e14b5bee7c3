// MP4 films of an ordinary encoder come back as the frames that went in, from files and from
// streams that arrive in pieces.
#include "playback/demux/iso_demux.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "tests/support/clip.h"

namespace {

using Bytes = std::vector<u8>;

struct Frame {
    u32 type;
    u32 time;
    Bytes data;
};

struct Played {
    std::vector<Frame> pictures;
    std::vector<Frame> sounds;
    std::vector<u32> failures;

    void add(const ISODEMUX_OUTPUT &output)
    {
        (output.output_type == ISO_AUDIO_AAC ? sounds : pictures)
            .push_back({output.output_type, output.time_stamp,
                        Bytes(output.data, output.data + output.dataLen)});
    }
};

/** An instance in memory of its own size, so that the sanitizers see its end. */
class Demux {
public:
    explicit Demux(const char *path = nullptr)
    {
        param_.mode = path ? ISODEMUX_INPUT_FILE : ISODEMUX_INPUT_NET;
        param_.path = path;
        status = ISODemux_GetMemSize(&param_);
        if (status == ISODEMUX_OK)
            create();
    }
    ~Demux()
    {
        if (handle_)
            ISODemux_Destroy(handle_);
        free(param_.mem);
    }
    void create()
    {
        free(param_.mem);
        param_.mem = malloc(param_.mem_size);
        status = ISODemux_Create(&param_, &handle_);
    }
    u32 process(ISODEMUX_PROCESS_PARAM &param) { return ISODemux_Process(&param, handle_); }

    u32 status = 0;

private:
    ISODEMUX_PARAM param_ = {};
    void *handle_ = nullptr;
};

/** As the host's ring is read: up to `window` bytes at a time, what is left comes again. */
Played playStream(const Bytes &stream, size_t window)
{
    Demux demux;
    Played played;
    size_t position = 0;
    size_t given = 0;
    u32 idle = 0;
    while (idle < 3) {
        given = std::min(given + window, stream.size() - position);
        Bytes bytes(stream.begin() + static_cast<long>(position),
                    stream.begin() + static_cast<long>(position + given));
        bytes.reserve(1);
        ISODEMUX_PROCESS_PARAM param = {};
        param.data = bytes.data();
        param.length = static_cast<u32>(given);
        const u32 status = demux.process(param);
        EXPECT_LE(param.remaining, given);
        const size_t used = given - param.remaining;
        position += used;
        given = param.remaining;
        if (status == ISODEMUX_OK && param.output)
            played.add(*param.output);
        else if (status == ISODEMUX_END)
            demux.create();
        else if (status >= ISODEMUX_ERR_PARAM)
            played.failures.push_back(status);
        idle = used == 0 && !param.output && position + given == stream.size() ? idle + 1 : 0;
    }
    return played;
}

Played playFile(const Bytes &film)
{
    char path[] = "/tmp/film_XXXXXX";
    close(mkstemp(path));
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char *>(film.data()), static_cast<long>(film.size()));
    Played played;
    Demux demux(path);
    unlink(path);
    Bytes buffer(100'000);
    ISODEMUX_PROCESS_PARAM param = {};
    param.data = buffer.data();
    param.length = static_cast<u32>(buffer.size());
    while (demux.status == ISODEMUX_OK && (demux.status = demux.process(param)) == ISODEMUX_OK)
        if (param.output)
            played.add(*param.output);
    played.failures.push_back(demux.status);
    return played;
}

void expectClip(const Played &played, const test::Clip &clip, u32 codec)
{
    ASSERT_EQ(played.pictures.size(), clip.pictures.size());
    for (u32 i = 0; i < clip.pictures.size(); i++) {
        EXPECT_EQ(played.pictures[i].type, codec);
        EXPECT_EQ(played.pictures[i].time, i * 1000 / test::clipPictureRate);
        EXPECT_TRUE(played.pictures[i].data == clip.pictures[i]) << i;
    }
    ASSERT_EQ(played.sounds.size(), clip.sounds.size());
    for (u32 i = 0; i < clip.sounds.size(); i++) {
        const Bytes &data = played.sounds[i].data;
        ASSERT_EQ(data.size(), clip.sounds[i].size() + 7);
        EXPECT_TRUE(std::equal(data.begin() + 7, data.end(), clip.sounds[i].begin()));
        const u32 length = (data[3] & 3) << 11 | data[4] << 3 | data[5] >> 5;
        EXPECT_EQ(length, data.size());
    }
}

TEST(IsoDemux, GivesEveryFrameOfEachKindOfFilm)
{
    for (VIDEO_ENC_TYPE type : {VIDEO_ENC_TYPE_H264, VIDEO_ENC_TYPE_H265}) {
        const test::Clip clip = test::makeClip(type);
        const u32 codec = type == VIDEO_ENC_TYPE_H265 ? ISO_VIDEO_H265 : ISO_VIDEO_H264;
        SCOPED_TRACE(codec);
        expectClip(playFile(clip.film), clip, codec);
        for (size_t window : {300, 5000, 1 << 20}) {
            SCOPED_TRACE(window);
            expectClip(playStream(clip.film, window), clip, codec);
            expectClip(playStream(clip.fragmentedFilm, window), clip, codec);
        }
    }
}

} // namespace
