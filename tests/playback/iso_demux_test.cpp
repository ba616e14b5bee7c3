// MP4 films of an ordinary encoder come back as the frames that went in, from files and from
// streams that arrive in pieces.
#include "playback/demux/iso_demux.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>

#include "tests/support/clip.h"
#include "tests/support/packer.h"

namespace {

struct Frame {
    u32 type;
    u32 time;
    i32 decodeTime; // of streams
    Bytes data;
};

struct Played {
    std::vector<Frame> pictures;
    std::vector<Frame> sounds;
    std::vector<u32> failures;

    void add(const ISODEMUX_OUTPUT &output)
    {
        (output.output_type == ISO_AUDIO_AAC ? sounds : pictures)
            .push_back({output.output_type, output.time_stamp, static_cast<i32>(output.decodeTime),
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
    }
    void create()
    {
        // Fresh pages for each instance would take most of the time.
        static std::map<u32, Bytes> memories;
        Bytes &memory = memories[param_.mem_size];
        memory.resize(param_.mem_size);
        param_.mem = memory.data();
        status = ISODemux_Create(&param_, &handle_);
    }
    u32 process(ISODEMUX_PROCESS_PARAM &param) { return ISODemux_Process(&param, handle_); }

    u32 status = 0;

private:
    ISODEMUX_PARAM param_ = {};
    void *handle_ = nullptr;
};

/** As the host's ring is read: up to `window` bytes at a time, what is left comes again. */
Played playStream(Bytes stream, size_t window)
{
    Demux demux;
    Played played;
    size_t position = 0;
    size_t given = 0;
    u32 idle = 0;
    while (idle < 3) {
        given = std::min(given + window, stream.size() - position);
        ISODEMUX_PROCESS_PARAM param = {};
        param.data = stream.data() + position;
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
            expectClip(playStream(clip.mixedFilm, window), clip, codec);
        }
    }
}

/** Where the name of a box stands. */
size_t find(const Bytes &film, const char *name, size_t from = 0)
{
    return static_cast<size_t>(
        std::search(film.begin() + static_cast<long>(from), film.end(), name, name + 4) -
        film.begin());
}

const test::Clip &h264Clip()
{
    static const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    return clip;
}

/** Films of some recorders have the headers already, although they should not. */
TEST(IsoDemux, GivesSoundOneHeader)
{
    Bytes film = h264Clip().film;
    std::vector<Bytes> sounds = h264Clip().sounds;
    for (Bytes &sound : sounds) {
        const auto at = std::ranges::search(film, sound).begin();
        ASSERT_NE(at, film.end());
        for (auto byte : {at, sound.begin()}) {
            byte[0] = 0xFF;
            byte[1] = 0xF1;
        }
    }
    for (const Played &played : {playStream(film, 1000), playFile(film)}) {
        ASSERT_EQ(played.sounds.size(), sounds.size());
        for (u32 i = 0; i < sounds.size(); i++)
            EXPECT_TRUE(played.sounds[i].data == sounds[i]) << i;
    }
}

TEST(IsoDemux, PassesOverWhatIsNotRead)
{
    const test::Clip &clip = h264Clip();
    for (Bytes film : {clip.film, clip.fragmentedFilm, clip.mixedFilm}) {
        memcpy(&film[find(film, "soun")], "meta", 4);
        for (size_t window : {300, 1 << 20}) {
            const Played played = playStream(film, window);
            EXPECT_TRUE(played.failures.empty());
            EXPECT_TRUE(played.sounds.empty());
            ASSERT_EQ(played.pictures.size(), clip.pictures.size());
            for (u32 i = 0; i < clip.pictures.size(); i++)
                EXPECT_TRUE(played.pictures[i].data == clip.pictures[i]) << i;
        }
    }
}

TEST(IsoDemux, PlaysTheFirstTrackOfAKind)
{
    const test::Clip &clip = h264Clip();
    for (Bytes film : {clip.film, clip.fragmentedFilm, clip.mixedFilm}) {
        memcpy(&film[find(film, "soun")], "vide", 4);
        const Played played = playStream(film, 4000);
        EXPECT_TRUE(played.failures.empty());
        EXPECT_TRUE(played.sounds.empty());
        EXPECT_EQ(played.pictures.size(), clip.pictures.size());
    }
}

/** The first unit of the clip, which is encoder information, becomes a delimiter. */
TEST(IsoDemux, PutsParameterSetsAtADelimiter)
{
    const test::Clip &clip = h264Clip();
    const Bytes information = {0, 0, 0, 1, 6};
    Bytes film = clip.film, picture = clip.pictures[0];
    const size_t unit = find(film, "mdat") + 8;
    ASSERT_EQ(film[unit], 6);
    film[unit] = 9;
    const auto delimiter =
        std::search(picture.begin(), picture.end(), information.begin(), information.end());
    ASSERT_NE(delimiter, picture.end());
    delimiter[4] = 9;
    EXPECT_TRUE(playStream(film, 1 << 20).pictures.at(0).data == picture);

    const u32 length = film[unit - 2] << 8 | film[unit - 1];
    std::rotate(picture.begin(), delimiter, delimiter + 4 + static_cast<long>(length));
    EXPECT_TRUE(playFile(film).pictures.at(0).data == picture) << "files keep it in front";
}

TEST(IsoDemux, EachFragmentTellsItsTime)
{
    const test::Clip &clip = h264Clip();
    Bytes film = clip.fragmentedFilm;
    u32 fragments = 0;
    for (size_t at = find(film, "tfdt"); at < film.size(); at = find(film, "tfdt", at + 1)) {
        ASSERT_EQ(film[at + 4], 1) << "64 bits";
        film[at + 10] = 0x95; // in 2027, as live streams count
        film[at + 13] += fragments++;
    }
    const Played played = playStream(film, 4000);
    ASSERT_EQ(played.pictures.size(), clip.pictures.size());
    const u32 group = test::clipGroup;
    const auto timeOf = [&](u32 i) { return played.pictures[i].time; };
    EXPECT_NEAR(timeOf(group - 1) - timeOf(0), (group - 1) * 1000 / test::clipPictureRate, 1);
    // Two tracks a fragment.
    EXPECT_NEAR(timeOf(group) - timeOf(0), group * 1000 / test::clipPictureRate + 2 * 65536 / 90,
                1);
    for (const Frame &picture : played.pictures)
        EXPECT_GE(picture.decodeTime, 0) << "not before the film";
}

/** Its first fragment begins where the samples of the index end. */
TEST(IsoDemux, FragmentsWithoutATimeGoOn)
{
    Bytes film = h264Clip().mixedFilm;
    for (size_t at = find(film, "tfdt"); at < film.size(); at = find(film, "tfdt", at))
        memcpy(&film[at], "free", 4);
    expectClip(playStream(film, 4000), h264Clip(), ISO_VIDEO_H264);
}

TEST(IsoDemux, OneFilmFollowsAnother)
{
    const test::Clip &clip = h264Clip();
    const Bytes films =
        join({clip.fragmentedFilm, clip.film, clip.mixedFilm, clip.fragmentedFilm, clip.film});
    const Played played = playStream(films, 4000);
    EXPECT_TRUE(played.failures.empty());
    ASSERT_EQ(played.pictures.size(), 5 * clip.pictures.size());
    for (u32 i = 0; i < played.pictures.size(); i++)
        EXPECT_TRUE(played.pictures[i].data == clip.pictures[i % clip.pictures.size()]) << i;
    EXPECT_EQ(played.sounds.size(), 5 * clip.sounds.size());
}

/** Encoders of AAC begin with a frame that is not to be heard. */
TEST(IsoDemux, TracksBeginWhereTheirEditsSay)
{
    Bytes film = h264Clip().film;
    const size_t edit = find(film, "elst", find(film, "elst") + 1); // of the second track
    ASSERT_LT(edit, film.size());
    film[edit + 18] = 4; // from sample 1024 on
    const Played played = playStream(film, 4000);
    ASSERT_EQ(played.sounds.size(), h264Clip().sounds.size());
    EXPECT_EQ(played.pictures[0].decodeTime, 0);
    EXPECT_EQ(played.sounds[0].decodeTime, -128);
    EXPECT_EQ(played.sounds[1].decodeTime, 0);
    EXPECT_EQ(played.sounds[0].time, 0U);
}

/** A recording of the device: each byte of its sound counts as a sample. */
TEST(IsoDemux, GivesSoundOfRecordingsChunkByChunk)
{
    constexpr u32 soundLead = 400;
    Packer packer(MUX_MP4);
    const Bytes sps = makeUnit({0x67}, 40), pps = makeUnit({0x68}, 12);
    Bytes media;
    std::vector<Bytes> pictures, sounds;
    for (u32 i = 0; i < 20; i++) {
        const Bytes slice = makeUnit({u8(i % 10 ? 0x41 : 0x65)}, 300 + i);
        const Bytes picture =
            packer.pack(i % 10 ? packer.frame(slice, 1000 + 40 * i)
                               : packer.keyFrame({}, sps, pps, slice, 1000 + 40 * i));
        sounds.push_back(Bytes(320, u8(i)));
        MUX_IN_DATA_BUFF sound = packer.frame(sounds.back(), 1000 + 40 * i - soundLead);
        sound.bVideo = 0;
        sound.uiFrameType = 4;
        sound.uiAudioType = AUDIO_ENC_TYPE_G711A;
        sound.uiSampleRate = 8000;
        media = join({media, picture, packer.pack(sound)});
        pictures.push_back(i % 10 ? slice : join({sps, pps, slice}));
    }
    Bytes index(100'000);
    MUX_OUT_INFO info = {packer.last.uiChan, index.data(), static_cast<u32>(index.size()), 0};
    ASSERT_EQ(MuxControl(MUX_OutInfo, &info, nullptr), 0);
    index.resize(info.outLen);

    const Bytes film = join({index, media});
    for (bool isFile : {false, true}) {
        const Played played = isFile ? playFile(film) : playStream(film, 1000);
        std::vector<Frame> foundSounds, foundPictures;
        for (const Frame &frame : played.pictures)
            (frame.type == ISO_AUDIO_G711A ? foundSounds : foundPictures).push_back(frame);
        ASSERT_EQ(foundPictures.size(), pictures.size());
        ASSERT_EQ(foundSounds.size(), sounds.size());
        for (u32 i = 0; i < pictures.size(); i++) {
            // A file's frames keep their own parameter sets behind those of the index.
            const Bytes &picture = foundPictures[i].data;
            ASSERT_GE(picture.size(), pictures[i].size());
            EXPECT_TRUE(std::equal(pictures[i].rbegin(), pictures[i].rend(), picture.rbegin()));
            EXPECT_TRUE(foundSounds[i].data == sounds[i]) << i;
            EXPECT_NEAR(foundPictures[i].time, 40 * i, 1);
            EXPECT_NEAR(foundSounds[i].time, 40 * (i + 1), 1);
            EXPECT_NEAR(foundPictures[i].decodeTime, isFile ? 0 : 40 * i + soundLead, 1);
            EXPECT_NEAR(foundSounds[i].decodeTime, isFile ? 0 : 40 * i, 1);
        }
    }
}

TEST(IsoDemux, GoesToTheNearestKeyFrame)
{
    const test::Clip &clip = h264Clip();
    struct Case {
        u32 mode;
        u32 target;
        u32 picture;
    };
    for (Case each :
         {Case{ISODEMUX_LOCATE_BY_TIME, 0, 0}, Case{ISODEMUX_LOCATE_BY_TIME, 333, 0},
          Case{ISODEMUX_LOCATE_BY_TIME, 334, 10}, Case{ISODEMUX_LOCATE_BY_TIME, 99'999, 20},
          Case{ISODEMUX_LOCATE_BY_NUM, 7, 7}}) {
        SCOPED_TRACE(each.target);
        ISODEMUX_PROCESS_PARAM param = {};
        param.locateMode = each.mode;
        param.locateNum = param.locateTime = each.target;

        // In a stream the host is told from where it has to send.
        Demux demux;
        Bytes film = clip.film;
        ISODEMUX_PROCESS_PARAM begin = {};
        begin.data = film.data();
        begin.length = static_cast<u32>(film.size());
        ASSERT_EQ(demux.process(begin), ISODEMUX_OK);
        EXPECT_EQ(begin.isMediaReached, 1U);
        ASSERT_EQ(demux.process(param), ISODEMUX_OK);
        ASSERT_TRUE(param.output);
        EXPECT_EQ(param.output->dataLen, 0U);
        const u64 offset = param.output->fileOffset;
        ASSERT_LT(offset, film.size());
        param.locateMode = ISODEMUX_LOCATE_NONE;
        param.data = film.data() + offset;
        param.length = static_cast<u32>(film.size() - offset);
        ASSERT_EQ(demux.process(param), ISODEMUX_OK);
        Played played;
        played.add(*param.output);
        ASSERT_EQ(played.pictures.size(), 1U);
        EXPECT_TRUE(played.pictures[0].data == clip.pictures[each.picture]);

        // Sound goes along.
        while (param.length = param.remaining, param.data = &film.back() + 1 - param.length,
               demux.process(param) == ISODEMUX_OK)
            played.add(*param.output);
        EXPECT_EQ(played.pictures.size(), clip.pictures.size() - each.picture);
        ASSERT_FALSE(played.sounds.empty());
        EXPECT_NEAR(played.sounds[0].time, played.pictures[0].time, 140);
    }
}

// --- Damage: nothing is read or written beside the buffers, no call hangs, the next film plays ---

void expectNextFilm(const Bytes &damaged)
{
    const test::Clip &clip = h264Clip();
    const Played played = playStream(join({damaged, clip.film}), 1 << 20);
    ASSERT_GE(played.pictures.size(), clip.pictures.size());
    EXPECT_TRUE(played.pictures.back().data == clip.pictures.back());
}

TEST(IsoDemux, SurvivesAnIndexCutAnywhere)
{
    const Bytes &film = h264Clip().film;
    const auto index = film.begin() + static_cast<long>(find(film, "moov")) - 4;
    const u32 length = static_cast<u32>(find(film, "mdat") - find(film, "moov"));
    for (u32 cut = 8; cut < length; cut++) {
        SCOPED_TRACE(cut);
        Bytes shorter(film.begin(), index + cut);
        u8 *size = &shorter[shorter.size() - cut];
        size[2] = static_cast<u8>(cut >> 8);
        size[3] = static_cast<u8>(cut);
        expectNextFilm(shorter);
        if (cut % 16 == 0)
            playFile(shorter);
    }
}

/** Billions of samples that lie nowhere: the film ends, and keeps nobody waiting. */
TEST(IsoDemux, SurvivesAnEndlessIndex)
{
    Bytes film = h264Clip().film;
    const auto put = [&film](size_t at, u32 value) {
        for (u32 i = 0; i < 4; i++)
            film[at + i] = static_cast<u8>(value >> (24 - 8 * i));
    };
    const size_t sizes = find(film, "stsz") + 8;
    put(sizes, 1'000'000);
    put(sizes + 4, 0xFFFFFFFF);
    put(find(film, "stsc") + 16, 0x7FFFFFFF);
    expectNextFilm(film);
}

TEST(IsoDemux, SurvivesDamagedFilms)
{
    const test::Clip &clip = h264Clip();
    std::minstd_rand random(1);
    for (const Bytes *film : {&clip.film, &clip.fragmentedFilm}) {
        const size_t indexStart = find(*film, "moov") + 4;
        const size_t indexEnd = find(*film, "mdat") + 4;
        for (u32 i = 0; i < 300; i++) {
            SCOPED_TRACE(i);
            Bytes damaged = *film;
            const size_t at = indexStart + random() % (indexEnd - indexStart - 4);
            if (i % 3 == 0)
                std::fill_n(damaged.begin() + static_cast<long>(at), 4, u8(0xFF));
            else if (i % 3 == 1)
                std::fill_n(damaged.begin() + static_cast<long>(at), 4, u8(0));
            else
                damaged[at] ^= 1 << random() % 8;
            expectNextFilm(damaged);
            if (i % 4 == 0)
                playFile(damaged);
        }
    }
}

// --- Films of a few KB that take long ------------------------------------------------------------

Bytes words(std::initializer_list<u32> values)
{
    Bytes bytes;
    for (u32 value : values)
        for (u32 shift : {24, 16, 8, 0})
            bytes.push_back(static_cast<u8>(value >> shift));
    return bytes;
}

Bytes box(const char *name, const Bytes &payload = {})
{
    return join({words({u32(8 + payload.size())}), Bytes(name, name + 4), payload});
}

Bytes repeat(u32 count, const Bytes &part)
{
    Bytes all;
    for (u32 i = 0; i < count; i++)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

/** One track of pictures, with its times, sizes, samples of each chunk, and places of chunks. */
Bytes makeIndex(const Bytes &times, const Bytes &sizes, const Bytes &runs, const Bytes &chunks)
{
    constexpr u32 entrySize = 86;
    const Bytes entry =
        join({words({0, 1, entrySize}), {'a', 'v', 'c', '1'}, Bytes(entrySize - 8)});
    const Bytes tables = join({box("stsd", entry), box("stts", times), box("stsz", sizes),
                               box("stsc", runs), box("stco", chunks)});
    const Bytes handler = join({words({0, 0}), {'v', 'i', 'd', 'e'}, Bytes(13)});
    const Bytes media = join({box("mdhd", words({0, 0, 0, 1000, 1000, 0})), box("hdlr", handler),
                              box("minf", box("stbl", tables))});
    return box("moov", box("trak", box("mdia", media)));
}

/** Fragments name tracks by the numbers of their headers. */
TEST(IsoDemux, FindsItsTracksBehindManySubtitles)
{
    const test::Clip &clip = h264Clip();
    Bytes film = clip.fragmentedFilm;
    const size_t index = find(film, "moov") - 4;
    const size_t track = find(film, "trak") - 4;
    const auto at = [&film](size_t place) { return film.begin() + static_cast<long>(place); };
    Bytes subtitle(at(track), at(find(film, "trak", track + 8) - 4));
    memcpy(&subtitle[find(subtitle, "vide")], "sbtl", 4);
    subtitle[find(subtitle, "tkhd") + 19] = 3; // the number
    const Bytes subtitles = repeat(8, subtitle);
    film.insert(at(track), subtitles.begin(), subtitles.end());
    std::ranges::copy(words({find(film, "moof") - 4 - index}), at(index));
    expectClip(playStream(film, 4000), clip, ISO_VIDEO_H264);
}

TEST(IsoDemux, TakesNoLongerThanAFilmIs)
{
    constexpr u32 count = 1'000'000;
    const Bytes oneTime = words({0, 1, count, 1});
    const Bytes oneChunk = words({0, 1, 1, count, 1});
    const Bytes small = words({0, 1, count});
    constexpr u32 emptyCount = 400'000;
    constexpr u32 lostCount = 10'000;
    Bytes lostRuns = words({0, 2 * lostCount});
    Bytes lostChunks = lostRuns;
    for (u32 i = 0; i < lostCount; i++) {
        std::ranges::copy(words({2 * i + 1, 90'000, 1, 2 * i + 2, 1, 1}),
                          std::back_inserter(lostRuns));
        std::ranges::copy(words({~0U, 400'000 + i}), std::back_inserter(lostChunks));
    }
    const auto run = [](u32 samples) { return box("trun", words({0, samples})); };
    const struct {
        const char *name;
        Bytes index;
    } cases[] = {
        {"runs whose sizes add up to 2^64",
         join({makeIndex(words({0, 0}), words({0, 0, 0}), words({0, 0}), words({0, 0})),
               box("moof", box("traf", join({box("tfhd", words({0x10, 1, 1U << 31})), run(~0U),
                                             run(~0U), run(2)})))})},
        {"boxes behind each other",
         box("moov", box("trak", join({repeat(300, join({box("mdia"), box("minf")})),
                                       repeat(300, join({box("stbl"), box("stts", Bytes(8))})),
                                       repeat(2000, box("free"))})))},
        {"empty samples at the beginning",
         makeIndex(oneTime, join({words({0, 0, emptyCount}), Bytes(4 * emptyCount)}), oneChunk,
                   words({0, 1, 0}))},
        {"samples without a time",
         makeIndex(join({words({0, 100'000}), repeat(100'000, words({0, 1}))}), small, oneChunk,
                   words({0, 1, 801'000}))},
        {"lost samples between others",
         makeIndex(oneTime, words({0, 1, ~0U}), lostRuns, lostChunks)},
    };
    h264Clip();
    for (const auto &[name, index] : cases) {
        SCOPED_TRACE(name);
        const auto start = std::chrono::steady_clock::now();
        expectNextFilm(join({box("ftyp", Bytes(16)), index, box("mdat", Bytes(count))}));
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    }
}

} // namespace
