// Frames become MP4 films, which a reader that is not our own takes apart again.
#include <algorithm>
#include <functional>

#include "pack/mp4_muxer.h"
#include "pack/start_code.h"
#include "tests/support/packer.h"
#include "tests/support/stream_reader.h"

namespace {

void append(Bytes &bytes, std::span<const u8> more)
{
    // `more` must not lie in `bytes` itself, since growing may move the storage that it points to.
    bytes.insert(bytes.end(), more.begin(), more.end());
}

/** Whether the film has just these frames, each in a packet of its own. */
void expectFrames(const test::Film &film, const std::vector<Bytes> &pictures,
                  const std::vector<Bytes> &sounds)
{
    // Index 0 takes sound and 1 takes pictures, after `isVideo`. So the order within a track is
    // checked, but not how the tracks are interleaved.
    std::vector<Bytes> found[2];
    for (const test::StreamPacket &packet : film.packets)
        found[packet.isVideo].push_back(packet.data);
    EXPECT_EQ(found[1].size(), pictures.size());
    EXPECT_EQ(found[0].size(), sounds.size());
    EXPECT_TRUE(found[1] == pictures);
    EXPECT_TRUE(found[0] == sounds);
}

// --- Recordings, as encoder and audio make them ------------------------------------------------

const Bytes vps = makeUnit({0x40, 1}, 30), sps5 = makeUnit({0x42, 1}, 60),
            pps5 = makeUnit({0x44, 1}, 12);
// Readers tell units by the type in their header. H.264 has it in the low five bits, so 0x67 is 7,
// a sequence parameter set. H.265 has it above the lowest bit: 0x42 >> 1 is 33, its counterpart.
const Bytes sps = makeUnit({0x67}, 40), pps = makeUnit({0x68}, 12);

// Sends frames through the packer and notes beside them what a reader should find. `film_` gathers
// the packed bytes, while `pictures` and `sounds` hold the expected packets; `end` puts the index
// in front, compares and empties all three for the next film. Tests may also add to the expected
// lists by hand when the muxer is to produce something that was not sent.
class Recording {
public:
    void addPicture(u64 pts, bool isKey, u32 codec = VIDEO_ENC_TYPE_H264)
    {
        const bool isH265 = codec == VIDEO_ENC_TYPE_H265;
        // Key pictures are IDR slices, 0x26 >> 1 = 19 in H.265 and 0x65 & 31 = 5 in H.264; the
        // others have type 1 in both. The 1 behind this byte completes the two-byte header of
        // H.265 and is mere content for H.264.
        const u8 header = isH265 ? (isKey ? 0x26 : 0x02) : (isKey ? 0x65 : 0x41);
        // The length depends on the time, 240 bytes at 5040 and 280 at 5080, so a size or offset
        // that belongs to another picture shows.
        const Bytes slice = makeUnit({header, 1}, 200 + pts % 100);
        if (!isKey)
            append(film_, packer.pack(packer.frame(slice, pts, codec)));
        else if (isH265)
            append(film_, packer.pack(packer.keyFrame(vps, sps5, pps5, slice, pts)));
        else
            append(film_, packer.pack(packer.keyFrame({}, sps, pps, slice, pts)));
        // The parameter sets of a key frame belong to the same packet as its slice, so they are
        // expected joined.
        pictures.push_back(!isKey   ? slice
                           : isH265 ? join({vps, sps5, pps5, slice})
                                    : join({sps, pps, slice}));
    }

    MUX_IN_DATA_BUFF sound(const Bytes &data, u64 pts, u32 codec)
    {
        MUX_IN_DATA_BUFF in = packer.frame(data, pts);
        in.bVideo = 0;
        in.uiFrameType = 4;
        in.uiAudioType = codec;
        in.uiSampleRate = codec == AUDIO_ENC_TYPE_AAC ? 16000 : 8000;
        return in;
    }

    void addSound(u64 pts, u32 codec = AUDIO_ENC_TYPE_G711A)
    {
        const bool isAac = codec == AUDIO_ENC_TYPE_AAC;
        // 320 bytes of G.711 are 40 ms at 8000 bytes a second. The fill changes with every 40 ms,
        // so swapped frames are noticed.
        sounds.push_back(Bytes(isAac ? 150 + pts % 50 : 320, static_cast<u8>(pts / 40)));
        // Streams have headers before AAC, some of them with a checksum. Films must not.
        const bool hasChecksum = pts % 128 == 0;
        Bytes header(!isAac ? 0 : hasChecksum ? 9 : 7);
        // These are the first bytes of an ADTS header. The lowest bit of the second is 1 when no
        // checksum follows.
        if (isAac)
            header[0] = 0xFF, header[1] = hasChecksum ? 0xF0 : 0xF1;
        append(film_, packer.pack(sound(join({header, sounds.back()}), pts, codec)));
    }

    // Whatever the result, the index takes the length that the muxer reports. After
    // `MUX_ERR_NO_MEM` that is the length it would have needed, so `indexLength` is then
    // meaningful while the bytes are not an index.
    i32 readIndex(u32 room)
    {
        index_.resize(room);
        MUX_OUT_INFO info = {packer.last.uiChan, index_.data(), room, 0};
        const i32 result = MuxControl(MUX_OutInfo, &info, nullptr);
        index_.resize(info.outLen);
        return result;
    }

    /** The finished film; the next frame begins another one. */
    test::Film end()
    {
        // The index can be read only after the last frame, although it stands first in the film,
        // so the frames wait in `film_` until then.
        EXPECT_EQ(readIndex(0x200000), 0);
        test::Film film = test::streamReader().readFilm(join({index_, film_}));
        film_.clear();
        expectFrames(film, pictures, sounds);
        pictures.clear();
        sounds.clear();
        return film;
    }

    u32 indexLength() const { return static_cast<u32>(index_.size()); }

    Packer packer{MUX_MP4};
    std::vector<Bytes> pictures;
    std::vector<Bytes> sounds;

private:
    Bytes film_;
    Bytes index_;
};

TEST(Mp4, KeepsPicturesAndSoundTogether)
{
    struct Case {
        u32 video;
        u32 audio;
        u32 soundMs;
        u32 sampleRate;
    };
    Recording recording;
    // The same recording makes all three films, so the muxer has to take new codecs from one film
    // to the next. An AAC frame has 1024 samples, which at 16000 a second last 64 ms.
    for (Case each : {Case{VIDEO_ENC_TYPE_H264, AUDIO_ENC_TYPE_G711A, 40, 8000},
                      Case{VIDEO_ENC_TYPE_H265, AUDIO_ENC_TYPE_AAC, 64, 16000},
                      Case{VIDEO_ENC_TYPE_H264, AUDIO_ENC_TYPE_G711U, 40, 8000}}) {
        SCOPED_TRACE(each.audio);
        constexpr u32 length = 10'240, soundStart = 1'280;
        // 8 ms is the largest step that meets both 40 and 64. Length and start of the sound are
        // multiples of both, so no frame is cut at either end.
        for (u32 ms = 0; ms < length; ms += 8) {
            if (ms % 40 == 0)
                recording.addPicture(5000 + ms, ms % 2000 == 0, each.video);
            if (ms >= soundStart && ms % each.soundMs == 0)
                recording.addSound(5000 + ms, each.audio);
        }
        const test::Film film = recording.end();
        ASSERT_EQ(film.tracks.size(), 2U);
        EXPECT_EQ(film.tracks[0].length, length);
        EXPECT_EQ(film.tracks[0].width, 1280U);
        EXPECT_NEAR(film.tracks[1].length, length, 40);
        EXPECT_EQ(film.tracks[1].sampleRate, each.sampleRate);
        for (const test::StreamPacket &packet : film.packets)
            if (!packet.isVideo) {
                // The reader counts 90 to the millisecond, so the first sound is due at 115200.
                // The late start must not be moved to 0.
                EXPECT_EQ(packet.pts, soundStart * 90);
                break;
            }
    }
}

TEST(Mp4, SoundGoesOnInTimeAfterAPause)
{
    Recording recording;
    for (auto [codec, silence] :
         {std::pair(AUDIO_ENC_TYPE_G711A, 0xD5), std::pair(AUDIO_ENC_TYPE_G711U, 0xFF)}) {
        constexpr u32 length = 6000, soundStart = 400;
        // Two pauses, of 800 and 120 ms, or 20 and 3 frames of sound.
        auto isPause = [](u32 ms) {
            return (ms >= 1200 && ms < 2000) || (ms >= 4000 && ms < 4120);
        };
        for (u32 ms = 0; ms < length; ms += 40) {
            recording.addPicture(1000 + ms, ms % 2000 == 0);
            if (ms < soundStart)
                continue;
            // Nothing is sent during a pause. The muxer itself has to fill the gap with frames of
            // the codec's silence, and so they are entered as expected sounds.
            if (isPause(ms))
                recording.sounds.push_back(Bytes(320, static_cast<u8>(silence)));
            else
                recording.addSound(1000 + ms + ms / 40 % 2 * 10, codec); // not quite steadily
        }
        const test::Film film = recording.end();
        ASSERT_EQ(film.tracks.size(), 2U);
        EXPECT_NEAR(film.tracks[1].length, length, 40);
        // Packets have to follow each other at exactly 40 ms, through the pauses and in spite of
        // the uneven input: the sound for 440 is sent 10 ms late and still belongs at 440.
        u32 time = soundStart;
        for (const test::StreamPacket &packet : film.packets)
            if (!packet.isVideo) {
                EXPECT_EQ(packet.pts, time * 90);
                time += 40;
            }
    }
}

TEST(Mp4, RefusedFramesLeaveNoTrace)
{
    Recording recording;
    Packer &packer = recording.packer;
    const Bytes slice = makeUnit({0x41}, 300), soundFrame(320), shortFrame(160), bare(300, 7);
    // Takes a copy, so that one prepared frame can be altered or sent without touching the others.
    auto refuse = [&](MUX_IN_DATA_BUFF in) { return MuxControl(MUX_Process, &in, nullptr); };
    EXPECT_EQ(refuse(packer.frame(slice, 960)), MUX_ERR_NEED_DATA) << "begins with a key frame";
    EXPECT_EQ(refuse(recording.sound(soundFrame, 960, AUDIO_ENC_TYPE_G726)), MUX_ERR_STREAM);
    // From here on a film is open. The refusals before it concern how a film may begin, those
    // after it what may not change or be malformed within one.
    recording.addSound(1000);
    recording.addPicture(1000, true);

    MUX_IN_DATA_BUFF tooLarge = packer.keyFrame({}, sps, pps, slice, 1040);
    // The sets take 40 + 12 bytes and fit, the slice of 300 does not. The muxer runs out of room
    // in the middle of a frame and has to forget the part it has already done.
    tooLarge.uiOutBufSize = 200; // enough for the parameter sets
    MUX_IN_DATA_BUFF wider = packer.frame(slice, 1040);
    wider.uiWidth = 1920;
    EXPECT_EQ(refuse(tooLarge), MUX_ERR_NO_MEM);
    EXPECT_EQ(refuse(wider), MUX_ERR_STREAM);
    EXPECT_EQ(refuse(packer.frame(slice, 1040, VIDEO_ENC_TYPE_H265)), MUX_ERR_STREAM);
    EXPECT_EQ(refuse(packer.frame(bare, 1040)), MUX_ERR_MP4_DATA);
    EXPECT_EQ(refuse(recording.sound(soundFrame, 1040, AUDIO_ENC_TYPE_AAC)), MUX_ERR_STREAM);
    EXPECT_EQ(refuse(recording.sound(shortFrame, 1040, AUDIO_ENC_TYPE_G711A)), MUX_ERR_MP4_DATA);

    // The film goes on after seven refusals, and `end` finds just the accepted frames, at the
    // places the index gives. A refused frame that was still counted would shift those behind it.
    recording.addPicture(1080, false);
    recording.addSound(1100);
    recording.addPicture(1120, true);

    // So does an index that has no room.
    EXPECT_EQ(recording.readIndex(100), MUX_ERR_NO_MEM);
    const u32 length = recording.indexLength();
    // One byte too few is the closest refusal. Equal lengths here and after `end` show that the
    // reported need was exact and that failed attempts changed nothing.
    EXPECT_EQ(recording.readIndex(length - 1), MUX_ERR_NO_MEM);
    EXPECT_EQ(recording.indexLength(), length);
    const test::Film film = recording.end();
    EXPECT_EQ(recording.indexLength(), length);
    EXPECT_EQ(film.packets[0].pts, 0);
    EXPECT_EQ(film.packets[1].pts, 0) << "the sound before the first picture is as old";
}

// --- The muxer's other ways --------------------------------------------------------------------

class Muxer {
public:
    explicit Muxer(u32 mode, u32 reserve = 0, u32 audioCodec = PACK_STREAM_G711A)
    {
        const u32 fragmentTracks = PACK_HAS_VIDEO | PACK_HAS_AUDIO;
        param.mode = mode;
        param.index_reserve = reserve;
        param.stream.trackFlags = fragmentTracks;
        param.stream.videoCodec = PACK_STREAM_H264;
        param.stream.audioCodec = audioCodec;
        param.stream.width = 640;
        param.stream.height = 480;
        param.stream.sampleRate = 8000;
        segment.buf = segmentHead_;
        segment.size = sizeof(segmentHead_);
    }
    ~Muxer() { MP4MUX_Detroy(handle_); }

    u32 create()
    {
        // The size depends on the parameters, so they must be final here. Dividing and adding one
        // rounds up: 20 bytes get three words, 24 bytes. Whole words also give the memory the
        // alignment of a `u64`. It must not move or go before the handle is destroyed.
        MP4MUX_GetMemSize(&param);
        memory_.resize(param.mem_size / sizeof(u64) + 1);
        param.mem = memory_.data();
        return MP4MUX_Create(&param, &handle_);
    }

    /** `showing`: from decoding to showing. */
    u32 add(u32 type, u32 time, const Bytes &frame, i32 showing = 0)
    {
        call = {};
        // Length and direction are passed apart: -40 becomes 40 with `cts_negative` set.
        call.cts_offset = std::abs(showing);
        call.cts_negative = showing < 0;
        call.frame_type = type;
        call.key_frame = type == PACK_FRAME_KEY;
        call.time_stamp = time;
        call.data = frame.data();
        call.data_len = static_cast<u32>(frame.size());
        call.out_buf = out_;
        call.out_size = sizeof(out_);
        call.segment = &segment;
        return MP4MUX_Process(handle_, &call);
    }

    // `out_` is used again by the next `add`, so the output has to be fetched before that.
    Bytes output() const { return Bytes(out_, out_ + call.out_len); }

    u32 buildIndex(Bytes &index, u32 isFinal = 1)
    {
        index.resize(100'000);
        record = {index.data(), 100'000, 0, isFinal, 0, 0};
        const u32 status = MP4MUX_BuildIndex(handle_, &record);
        // What belongs in the film is the index, its padding and the header of the media data
        // together, so the three lengths are added.
        index.resize(record.len + record.pad_len + record.mdat_hdr_len);
        return status;
    }

    u32 endSegment() { return MP4MUX_BuildSegmentIndex(handle_, &segment); }

    MP4MUX_PARAM param = {};
    MP4MUX_PROC_PARAM call = {};
    MP4MUX_SEGMENT_PARAM segment = {};
    MP4MUX_INDEX_PARAM record = {};

private:
    void *handle_ = nullptr;
    std::vector<u64> memory_;
    u8 out_[20'000];
    u8 segmentHead_[4'000];
};

/** A picture of two slices whose start codes have three bytes, as the encoder never gives it. */
Bytes picture(u32 number)
{
    Bytes first = makeUnit({0x41}, 100 + number), second = makeUnit({0x41}, 50);
    first.erase(first.begin());
    second.erase(second.begin());
    return join({first, second});
}

/** The same with start codes of four bytes. */
Bytes asRead(const Bytes &picture)
{
    const Bytes zero = {0};
    // Without its first zero the second slice has 49 bytes. Picture 5 has 104 + 49 = 153 bytes, so
    // the second slice begins at 104, and a zero goes before either part.
    const std::ptrdiff_t first = std::ssize(picture) - 49;
    return join({zero, Bytes(picture.begin(), picture.begin() + first), zero,
                 Bytes(picture.begin() + first, picture.end())});
}

TEST(Mp4, IndexLiesWhereTheModeWantsIt)
{
    constexpr u32 reserve = 4096;
    struct Case {
        u32 mode;
        u32 reserve;
    };
    for (Case each : {Case{MP4MUX_MODE_NORMAL, 0}, Case{MP4MUX_MODE_PREINDEX, 0},
                      Case{MP4MUX_MODE_PREINDEX, reserve}}) {
        SCOPED_TRACE(each.mode + each.reserve);
        Muxer muxer(each.mode, each.reserve);
        ASSERT_EQ(muxer.create(), MP4MUX_OK);
        Bytes film, index;
        std::vector<Bytes> pictures, sounds;
        // Puts the film together as the mode wants it: the index behind the frames, in front of
        // them, or written over the reserved bytes with which the film begins. In the last case
        // `film` itself is changed and goes on growing afterwards.
        auto finish = [&](u32 isFinal) {
            EXPECT_EQ(muxer.buildIndex(index, isFinal), MP4MUX_OK);
            if (each.mode == MP4MUX_MODE_NORMAL)
                return join({film, index});
            if (!each.reserve)
                return join({index, film});
            EXPECT_EQ(index.size(), reserve);
            std::copy(index.begin(), index.end(), film.begin());
            return film;
        };
        for (u32 i = 0; i < 60; i++) {
            Bytes frame = picture(i);
            pictures.push_back(asRead(frame));
            if (i % 30 == 0) { // parameter sets in calls of their own
                // The output of these two calls is not fetched: the sets have to come out together
                // with the picture that follows, and the film would lack them otherwise.
                EXPECT_EQ(muxer.add(PACK_FRAME_KEY, 40 * i, sps), MP4MUX_OK);
                EXPECT_EQ(muxer.add(PACK_FRAME_KEY, 40 * i, pps), MP4MUX_OK);
                pictures.back() = join({sps, pps, pictures.back()});
            }
            EXPECT_EQ(muxer.add(i % 30 ? PACK_FRAME_OTHER : PACK_FRAME_KEY, 40 * i, frame),
                      MP4MUX_OK);
            append(film, muxer.output());
            sounds.push_back(Bytes(320, static_cast<u8>(i)));
            EXPECT_EQ(muxer.add(PACK_FRAME_AUDIO, 40 * i, sounds.back()), MP4MUX_OK);
            append(film, muxer.output());
            if (each.mode == MP4MUX_MODE_NORMAL) {
                // The media data begin 28 bytes into the film, and their length has to be right
                // after every call, not just at the end.
                EXPECT_EQ(muxer.call.mdat_start, 28U);
                EXPECT_EQ(muxer.call.mdat_len, film.size() - 28);
            }
            // At pictures 10, 30 and 50 an index is built that is not the last. It must leave the
            // muxer able to go on with the same film.
            if (each.reserve && i % 20 == 10) // the film is whole at any time
                expectFrames(test::streamReader().readFilm(finish(0)), pictures, sounds);
        }
        expectFrames(test::streamReader().readFilm(finish(1)), pictures, sounds);
    }
}

TEST(Mp4, ReserveIsBoundedAndTellsWhenItIsFull)
{
    for (u32 size : {2047U, 16'777'217U}) {
        Muxer muxer(MP4MUX_MODE_PREINDEX, size);
        EXPECT_EQ(muxer.create(), MP4MUX_ERR_RESERVE);
    }
    const Bytes frame = makeUnit({0x65}, 100);
    Muxer largest(MP4MUX_MODE_PREINDEX, 16'777'216);
    ASSERT_EQ(largest.create(), MP4MUX_OK);
    // A reserve of 16 MiB is allowed, but it comes out with the first frame, and `out_` has 20,000
    // bytes.
    EXPECT_EQ(largest.add(PACK_FRAME_KEY, 0, frame), MP4MUX_ERR_SPACE);

    Muxer muxer(MP4MUX_MODE_PREINDEX, 2048);
    ASSERT_EQ(muxer.create(), MP4MUX_OK);
    u32 time = 0;
    // The time moves on only after a success, so `time / 40` is the number of frames that found
    // room: 192 / 12 = 16.
    while (muxer.add(PACK_FRAME_KEY, time, frame) == MP4MUX_OK)
        time += 40;
    // 1,848 bytes are for the rest. Each frame takes 12, the only duration 8.
    EXPECT_EQ(time / 40, (2048 - 1848 - 8) / 12);
    EXPECT_EQ(muxer.call.out_len, frame.size()) << "the frame itself is taken";
}

TEST(Mp4, FragmentsPlayBehindTheirIndex)
{
    for (u32 codec : {PACK_STREAM_G711A, PACK_STREAM_AAC})
        for (u32 mode : {MP4MUX_MODE_FMP4, MP4MUX_MODE_DASH}) {
            SCOPED_TRACE(mode);
            struct State {
                Bytes film;
                Bytes samples[2]; // sound, pictures
                u32 count;
            } state = {};
            Muxer muxer(mode, 0, codec);
            ASSERT_EQ(muxer.create(), MP4MUX_OK);
            muxer.segment.user = &state;
            // A lambda without captures, since the muxer takes a plain function; `user` brings the
            // state. The frames gathered so far are put behind the segment's head, pictures before
            // sound, which is the order that the head describes.
            muxer.segment.on_segment = [](MP4MUX_SEGMENT_PARAM *segment, void *user) {
                State &state = *static_cast<State *>(user);
                append(state.film, {segment->buf, segment->len});
                append(state.film, state.samples[1]);
                append(state.film, state.samples[0]);
                state.samples[0].clear();
                state.samples[1].clear();
                state.count++;
                return u32{MP4MUX_OK};
            };
            // 1024 samples of AAC last 128 ms at 8000 a second.
            const u32 soundMs = codec == PACK_STREAM_AAC ? 128 : 40;
            std::vector<Bytes> pictures, sounds;
            auto add = [&](u32 type, u32 time, const Bytes &frame) {
                EXPECT_EQ(muxer.add(type, time, frame), MP4MUX_OK);
                // The order matters: `add` may end a segment and call back before it returns. The
                // new frame belongs to the next segment, so it may be stored only now.
                append(state.samples[type != PACK_FRAME_AUDIO], muxer.output());
                (type == PACK_FRAME_AUDIO ? sounds : pictures).push_back(frame);
            };
            constexpr u32 length = 5'120;
            for (u32 ms = 0; ms < length; ms += 8) {
                if (ms % 1000 == 0)
                    add(PACK_FRAME_KEY, ms, join({sps, pps, makeUnit({0x65}, 300)}));
                else if (ms % 40 == 0)
                    add(PACK_FRAME_OTHER, ms, makeUnit({0x41}, 100 + ms % 50));
                if (ms % soundMs == 0)
                    add(PACK_FRAME_AUDIO, ms, Bytes(soundMs * 8, static_cast<u8>(ms)));
                // The second call finds nothing to end and must not report a segment, which the
                // count below would show.
                if (ms == 2'480) { // in the middle of a segment; none is empty
                    EXPECT_EQ(muxer.endSegment(), MP4MUX_OK);
                    EXPECT_EQ(muxer.endSegment(), MP4MUX_OK);
                }
            }
            EXPECT_EQ(muxer.endSegment(), MP4MUX_OK);
            // Fragments hold one picture each. In the other mode key frames at 1000, 2000, 3000,
            // 4000 and 5000 end five segments, the request at 2480 one and the last request one,
            // which makes 7.
            EXPECT_EQ(state.count, mode == MP4MUX_MODE_FMP4 ? pictures.size() : 7U);

            Bytes index;
            EXPECT_EQ(muxer.buildIndex(index), MP4MUX_OK);
            const test::Film film = test::streamReader().readFilm(join({index, state.film}));
            expectFrames(film, pictures, sounds);
            u32 next[2] = {};
            for (const test::StreamPacket &packet : film.packets) {
                const u32 step = packet.isVideo ? 40 : soundMs;
                EXPECT_EQ(packet.pts, next[packet.isVideo] * 90) << packet.isVideo;
                next[packet.isVideo] += step;
            }
        }
}

// --- Fields that no reader asks for ------------------------------------------------------------

/** The words of a box behind its version, from the first track that has one, or a later one. */
std::vector<u32> wordsOf(const Bytes &file, const char (&type)[5], u32 track = 0)
{
    // Each round starts one byte behind the last find, so it reaches the next box of that type.
    // The search goes by plain bytes and does not follow the nesting of boxes.
    auto at = file.begin();
    for (u32 i = 0; i <= track; i++)
        at = std::search(at + 1, file.end(), type, type + 4);
    EXPECT_NE(at, file.end()) << type;
    // The length stands in the four bytes before the type and counts itself. Measured from the
    // type, the box therefore ends at `length - 4`, and the words begin at 8, behind type and
    // version. A box of 20 bytes gives two words.
    const u32 length = at[-4] << 24 | at[-3] << 16 | at[-2] << 8 | at[-1];
    std::vector<u32> words;
    for (u32 i = 8; i + 8 <= length; i += 4)
        words.push_back(at[i] << 24 | at[i + 1] << 16 | at[i + 2] << 8 | at[i + 3]);
    return words;
}

using Words = std::vector<u32>;

TEST(Mp4, TablesCountAsTheFormatWants)
{
    Muxer muxer(MP4MUX_MODE_PREINDEX);
    ASSERT_EQ(muxer.create(), MP4MUX_OK);
    Bytes index;
    const Bytes small = makeUnit({0x41}, 100), large = makeUnit({0x41}, 120);

    EXPECT_EQ(muxer.add(PACK_FRAME_KEY, 0, small), MP4MUX_OK);
    EXPECT_EQ(muxer.add(PACK_FRAME_OTHER, 40, small), MP4MUX_OK);
    EXPECT_EQ(muxer.buildIndex(index), MP4MUX_OK);
    // One run of two pictures with 40 ms each. The last picture has no successor to measure by and
    // takes the duration before it, hence the 80 in the headers below.
    EXPECT_EQ(wordsOf(index, "stts"), (Words{1, 2, 40}));
    // Pictures of equal size need just the common size and their number. In the second film the
    // sizes differ, so 0 stands first and a list follows.
    EXPECT_EQ(wordsOf(index, "stsz"), (Words{100, 2}));
    EXPECT_EQ(wordsOf(index, "stss"), (Words{1, 1}));
    const u32 length = static_cast<u32>(index.size());
    // Offsets have 64 bits, two words each. They count from the start of the file, so the first
    // picture lies right behind the index.
    EXPECT_EQ(wordsOf(index, "co64"), (Words{2, 0, length, 0, length + 100}));
    EXPECT_EQ(wordsOf(index, "mvhd")[3], 80U);
    EXPECT_EQ(wordsOf(index, "tkhd")[4], 0U) << "whole seconds";
    EXPECT_EQ(wordsOf(index, "mdhd")[3], 80U);
    EXPECT_EQ(wordsOf(index, "mvhd").back(), 2U) << "no sound came";

    // Another film, with sound, a time that comes twice, and pictures that are not shown as they
    // come.
    for (u32 i = 0; i < 100; i++)
        EXPECT_EQ(muxer.add(PACK_FRAME_AUDIO, 40 * i, Bytes(320)), MP4MUX_OK);
    // This film begins with a picture that is no key frame, which the muxer takes here, unlike the
    // packer's way above.
    EXPECT_EQ(muxer.add(PACK_FRAME_OTHER, 0, large), MP4MUX_OK);
    EXPECT_EQ(muxer.add(PACK_FRAME_OTHER, 40, small, 40), MP4MUX_OK);
    EXPECT_EQ(muxer.add(PACK_FRAME_OTHER, 80, small, -40), MP4MUX_OK);
    EXPECT_EQ(muxer.add(PACK_FRAME_OTHER, 80, small), MP4MUX_OK);
    EXPECT_EQ(muxer.buildIndex(index), MP4MUX_OK);
    // The second 80 leaves a step of 0, and yet all four pictures count 40, in a single run.
    EXPECT_EQ(wordsOf(index, "stts"), (Words{1, 4, 40}));
    EXPECT_EQ(wordsOf(index, "stsz"), (Words{0, 4, 120, 100, 100, 100}));
    // Pairs of count and offset. The negative one is stored as its 32-bit pattern, 0xFFFFFFD8.
    EXPECT_EQ(wordsOf(index, "ctts"), (Words{4, 1, 0, 1, 40, 1, u32(-40), 1, 0}));
    // Each byte of G.711 is a sample of its own with duration 1: 100 frames of 320 make 32000. A
    // frame stays together as a chunk of 320 samples.
    EXPECT_EQ(wordsOf(index, "stts", 1), (Words{1, 32000, 1}));
    EXPECT_EQ(wordsOf(index, "stsc", 1), (Words{1, 1, 320, 1}));
    EXPECT_EQ(wordsOf(index, "stsz", 1), (Words{1, 32000}));
    EXPECT_EQ(wordsOf(index, "mdhd", 1), (Words{0, 0, 8000, 31680, 0}));
}

TEST(Mp4, TextAndPrivateDataHaveTheirOwnTracks)
{
    Muxer muxer(MP4MUX_MODE_NORMAL, 0, PACK_STREAM_AAC);
    muxer.param.stream.trackFlags = PACK_HAS_AUDIO | PACK_HAS_PRIVATE | MP4MUX_HAS_TEXT;
    muxer.param.stream.sampleRate = 48000;
    muxer.param.stream.extraAudioChannels = 1;
    // The refused `create` leaves the muxer usable, so the same object is tried again once both
    // codecs are named.
    EXPECT_EQ(muxer.create(), MP4MUX_ERR_ARGUMENT) << "no codecs";
    muxer.param.stream.privateCodec = PACK_STREAM_PRIVATE;
    muxer.param.stream.textCodec = 205;
    ASSERT_EQ(muxer.create(), MP4MUX_OK);

    const Bytes text = {'a', 'b', 'c'}, data = {1, 2, 3, 4};
    EXPECT_EQ(muxer.add(PACK_FRAME_KEY, 0, data), MP4MUX_OK) << "no pictures are wanted";
    EXPECT_EQ(muxer.call.out_len, 0U);
    for (u32 time : {0, 1000}) {
        EXPECT_EQ(muxer.add(MP4MUX_FRAME_TEXT, time, text), MP4MUX_OK);
        const Bytes sample = muxer.output();
        // A text sample starts with its length in two bytes. Just the end is compared, as other
        // bytes may come before it in the output. Two bytes count to 65535, so the text of 0x10000
        // bytes below is refused.
        EXPECT_EQ(Bytes(sample.end() - 5, sample.end()), (Bytes{0, 3, 'a', 'b', 'c'}));
        EXPECT_EQ(muxer.add(PACK_FRAME_PRIVATE, time, data), MP4MUX_OK);
        // Private data come in a box of their own, 8 bytes of header and 4 of data.
        EXPECT_EQ(muxer.output(), (Bytes{0, 0, 0, 12, 'm', 'd', 'a', 't', 1, 2, 3, 4}));
        EXPECT_EQ(muxer.add(PACK_FRAME_AUDIO, time, data), MP4MUX_OK);
    }
    EXPECT_EQ(muxer.add(MP4MUX_FRAME_TEXT, 2000, Bytes(0x10000)), MP4MUX_ERR_STREAM);
    Bytes index;
    EXPECT_EQ(muxer.buildIndex(index), MP4MUX_OK);
    for (u32 track : {0, 1, 2})
        EXPECT_EQ(wordsOf(index, "tkhd", track)[2], track + 1);
    // The last two bytes hold type 2 in five bits, rate index 3 in four and 2 channels in four:
    // 00010 0011 0010 and three zeros are 0x11, 0x90. The second channel comes from
    // `extraAudioChannels`.
    const u8 config[] = {0x05, 0x80, 0x80, 0x80, 2, 0x11, 0x90}; // AAC, 48 kHz, two channels
    EXPECT_NE(std::ranges::search(index, config).begin(), index.end());
}

TEST(Mp4, DescriptionOfMpeg4PicturesMayBeLong)
{
    const Bytes picture = {0, 0, 1, 0xB6, 1, 2, 3};
    // Each length byte carries seven bits, and a set top bit says that more follow: 255 is 1 * 128
    // + 127, so 0x81, 0x7F. From 105 on four bytes are expected, although one could still hold
    // that number.
    const struct {
        u32 size;
        Bytes length;
    } cases[] = {{104, {104}}, {105, {0x80, 0x80, 0x80, 105}}, {255, {0x80, 0x80, 0x81, 0x7F}}};
    for (const auto &each : cases) {
        Muxer muxer(MP4MUX_MODE_PREINDEX);
        muxer.param.stream.videoCodec = PACK_STREAM_MPEG4;
        ASSERT_EQ(muxer.create(), MP4MUX_OK);
        const Bytes config(each.size, 7);
        // What stands before the picture's start code 0xB6 is its configuration. It moves into the
        // index and must be missing from the output.
        EXPECT_EQ(muxer.add(PACK_FRAME_KEY, 0, join({config, picture})), MP4MUX_OK);
        EXPECT_EQ(muxer.output(), picture);
        Bytes index;
        EXPECT_EQ(muxer.buildIndex(index), MP4MUX_OK);
        const Bytes description = join({Bytes{5}, each.length, config, Bytes{6}});
        EXPECT_NE(std::ranges::search(index, description).begin(), index.end()) << each.size;
    }
}

TEST(Mp4, BrokenFramesAreRefused)
{
    // The parameter sets of 255 and 254 bytes, without their start code, lie on either side of the
    // limit. The accepted one comes last and shows that the refusals have not spoilt the muxer. It
    // gives no output either, as no picture follows it.
    const struct {
        u32 type;
        Bytes frame;
        u32 status;
    } cases[] = {
        {7, {1}, MP4MUX_ERR_UNSUPPORTED},
        {PACK_FRAME_KEY, {0, 0, 1}, MP4MUX_ERR_STREAM},
        {PACK_FRAME_KEY, {0, 0, 2, 0x65, 1}, MP4MUX_ERR_STREAM},
        {PACK_FRAME_KEY, {0, 0, 1, 0, 0, 1, 0x65}, MP4MUX_ERR_STREAM},
        {PACK_FRAME_KEY, {0, 0, 1, 0x65, 0, 0, 0, 1, 0, 0, 1, 0x65}, MP4MUX_ERR_STREAM},
        {PACK_FRAME_KEY, makeUnit({0x67}, 4 + 255), MP4MUX_ERR_INTERNAL},
        {PACK_FRAME_KEY, makeUnit({0x65}, 30'000), MP4MUX_ERR_SPACE},
        {PACK_FRAME_KEY, makeUnit({0x67}, 4 + 254), MP4MUX_OK},
    };
    Muxer muxer(MP4MUX_MODE_PREINDEX);
    ASSERT_EQ(muxer.create(), MP4MUX_OK);
    for (const auto &each : cases) {
        EXPECT_EQ(muxer.add(each.type, 0, each.frame), each.status) << each.frame.size();
        EXPECT_EQ(muxer.call.out_len, 0U);
    }
}

TEST(Mp4, SegmentBeginsWithItsOwnIndex)
{
    static Bytes head;
    Muxer muxer(MP4MUX_MODE_DASH);
    muxer.param.stream.trackFlags = PACK_HAS_VIDEO;
    ASSERT_EQ(muxer.create(), MP4MUX_OK);
    muxer.segment.on_segment = [](MP4MUX_SEGMENT_PARAM *segment, void *) {
        head.assign(segment->buf, segment->buf + segment->len);
        // An answer other than 0 has to reach the caller of the `add` that ended the segment.
        return u32{5};
    };
    const Bytes key = makeUnit({0x65}, 1000), other = makeUnit({0x41}, 100);
    for (u32 i = 0; i < 50; i++)
        EXPECT_EQ(muxer.add(i ? PACK_FRAME_OTHER : PACK_FRAME_KEY, 40 * i, i ? other : key),
                  MP4MUX_OK);
    EXPECT_EQ(muxer.add(PACK_FRAME_KEY, 2000, key), 5U) << "the host's answer";
    // 1000 + 49 * 100 = 5900 bytes of pictures. The run has 24 bytes and 8 more for each picture,
    // its duration and size, so the `moof` box takes 488.
    const u32 dataLength = 1000 + 49 * 100, moofLength = 8 + 16 + 8 + 16 + 16 + 24 + 50 * 8;
    EXPECT_EQ(head.size(), 28 + 44 + moofLength + 8);
    // The size of the segment counts from behind this box: 488 + 8 + 5900 = 6396. Its duration
    // reaches to the key frame at 2000 that ended it.
    EXPECT_EQ(wordsOf(head, "sidx"),
              (Words{1, 1000, 0, 0, 1, moofLength + 8 + dataLength, 2000, 0x80000000}));
    EXPECT_EQ(wordsOf(head, "mfhd"), (Words{0}));
    const Words run = wordsOf(head, "trun");
    // The data offset counts from the start of the `moof` box, over the 8 bytes of the `mdat`
    // header behind it: 496.
    EXPECT_EQ(Words(run.begin(), run.begin() + 5), (Words{50, moofLength + 8, 0, 40, 1000}));
}

TEST(Mp4, SegmentEndsOnRequestWithoutAFrame)
{
    static std::vector<Words> heads;
    // A static vector outlives the test, so a repeated run would find the heads of the last one.
    heads.clear();
    Muxer muxer(MP4MUX_MODE_DASH);
    muxer.param.stream.trackFlags = PACK_HAS_VIDEO;
    ASSERT_EQ(muxer.create(), MP4MUX_OK);
    muxer.segment.on_segment = [](MP4MUX_SEGMENT_PARAM *segment, void *) {
        const Bytes head(segment->buf, segment->buf + segment->len);
        const Words index = wordsOf(head, "sidx");
        heads.push_back({wordsOf(head, "mfhd")[0], index[2], index[6]});
        return u32{0};
    };
    auto add = [&](u32 type, u32 time) {
        EXPECT_EQ(muxer.add(type, time, makeUnit({0x65}, 100)), MP4MUX_OK);
    };
    add(PACK_FRAME_KEY, 0);
    add(PACK_FRAME_OTHER, 40);
    muxer.segment.flush = 1;
    // A call without data ends the segment and tells when: the picture at 40 lasts until 90, not
    // the usual 40 ms. The flag has to be taken back, since `add` passes the same `segment` every
    // time.
    EXPECT_EQ(muxer.add(PACK_FRAME_OTHER, 90, {}), MP4MUX_OK);
    muxer.segment.flush = 0;
    // This key frame finds no open segment and must not report an empty one. The next, at 130,
    // ends the second segment after 40 ms.
    add(PACK_FRAME_KEY, 90);
    add(PACK_FRAME_KEY, 130);
    EXPECT_EQ(heads, (std::vector<Words>{{0, 0, 90}, {1, 90, 40}})) << "number, start, duration";
}

TEST(StartCode, IsFoundWhereverItLies)
{
    std::minstd_rand random(3);
    // The lengths include data too short for a code and two that differ by one byte. Without a
    // code both searches have to end at the length of the data.
    for (u32 length : {0, 2, 3, 130, 131, 700})
        for (u32 round = 0; round < 300; round++) {
            Bytes data(length);
            for (u8 &byte : data) // full of zeros and ones
                byte = random() % 16 < 2 ? random() % 2 : 7;
            const u8 code[] = {0, 0, 1};
            EXPECT_EQ(dsp::findStartCode(data) - data.data(),
                      std::search(data.begin(), data.end(), code, code + 3) - data.begin());
        }
}

} // namespace
