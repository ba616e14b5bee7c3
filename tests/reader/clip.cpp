// Makes the clip with libavcodec's encoders and libavformat's muxer.
#include "tests/support/clip.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
#include <libavutil/opt.h>
}

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

namespace {

constexpr int soundRate = 8000;

// Owns the codec and the packets through plain pointers; makeTestClip() frees them at its end. The
// packets are in the order of encoding, so an index is also a place in decoding time.
struct Encoded {
    AVCodecContext *codec;
    std::vector<AVPacket *> packets;
};

AVCodecContext *makeVideoCodec(VIDEO_ENC_TYPE type, bool isSorted)
{
    const bool isH265 = type == VIDEO_ENC_TYPE_H265;
    AVCodecContext *codec =
        avcodec_alloc_context3(avcodec_find_encoder_by_name(isH265 ? "libx265" : "libx264"));
    codec->width = test::clipWidth;
    codec->height = test::clipHeight;
    codec->pix_fmt = AV_PIX_FMT_YUV420P;
    codec->time_base = {1, test::clipPictureRate};
    codec->framerate = {test::clipPictureRate, 1};
    // A key picture begins each group, and scenecut=0 below keeps the encoder from adding others.
    // makeTestClip() counts on this when it puts parameter sets before every clipGroup-th picture.
    codec->gop_size = test::clipGroup;
    codec->thread_count = 1;
    // Puts the parameter sets into `extradata`, where the MP4 muxer looks for them, instead of
    // into the packets. makeTestClip() adds them to the pictures again.
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    av_opt_set(codec->priv_data, "preset", "ultrafast", 0);
    // Without delay the pictures leave the encoder in the order they are shown. Otherwise up to
    // three B pictures in a row may change that order; the H.265 options ask for none in either
    // case.
    if (isSorted)
        av_opt_set(codec->priv_data, "tune", "zerolatency", 0);
    else
        codec->max_b_frames = 3;
    if (isH265)
        av_opt_set(codec->priv_data, "x265-params",
                   "slices=3:ctu=16:info=0:scenecut=0:bframes=0:frame-threads=1:"
                   "pools=1:wpp=1:log-level=error",
                   0);
    else
        av_opt_set(codec->priv_data, "x264-params", "sliced-threads=0:slices=3:scenecut=0", 0);
    return codec;
}

AVCodecContext *makeSoundCodec()
{
    AVCodecContext *codec = avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_AAC));
    codec->sample_fmt = AV_SAMPLE_FMT_FLTP;
    codec->sample_rate = soundRate;
    codec->bit_rate = 24'000;
    // Times count samples, so each sound packet lasts `frame_size` units.
    codec->time_base = {1, soundRate};
    codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    av_channel_layout_default(&codec->ch_layout, 1);
    return codec;
}

/** `fill` draws each frame. */
template <typename Fill>
Encoded encode(AVCodecContext *codec, u32 frames, Fill fill)
{
    Encoded encoded = {codec, {}};
    // Has to come before the frame is set up: `frame_size` is known once the encoder is open.
    avcodec_open2(codec, nullptr, nullptr);
    AVFrame *frame = av_frame_alloc();
    // One function serves both kinds. Sound has a width of 0 and pictures have a `frame_size` of
    // 0, and av_frame_get_buffer() tells from these what to allocate.
    frame->width = codec->width;
    frame->height = codec->height;
    frame->nb_samples = codec->frame_size;
    frame->format = codec->width ? static_cast<int>(codec->pix_fmt) : codec->sample_fmt;
    av_channel_layout_copy(&frame->ch_layout, &codec->ch_layout);
    av_frame_get_buffer(frame, 0);
    // One round more than there are frames: the last sends null, which makes the encoder give out
    // what it has held back. What `fill` draws in that round is not used.
    for (u32 i = 0; i <= frames; i++) {
        // The encoder may still refer to the buffer of the frame before; then this gives the frame
        // one of its own.
        av_frame_make_writable(frame);
        fill(*frame, i);
        frame->pts = i * (codec->width ? 1 : codec->frame_size);
        avcodec_send_frame(codec, i < frames ? frame : nullptr);
        AVPacket *packet = av_packet_alloc();
        for (; avcodec_receive_packet(codec, packet) == 0; packet = av_packet_alloc()) {
            packet->duration = codec->width ? 1 : codec->frame_size;
            encoded.packets.push_back(packet);
            // The sound encoder begins before 0, and the muxer would delay the pictures.
            const i64 number = static_cast<i64>(encoded.packets.size()) - 1;
            // With a delay of 2 the first picture gets dts 0 and pts 2, which leaves room for
            // pictures that are decoded before they are shown. With none, both times are counted
            // from 0: the second sound packet is at 1024.
            const i64 delay = codec->has_b_frames; // until the first picture can be shown
            packet->pts = delay ? packet->pts + delay : number * packet->duration;
            packet->dts = number * packet->duration;
        }
        // The loop ends with one packet allocated but not filled.
        av_packet_free(&packet);
    }
    av_frame_free(&frame);
    return encoded;
}

/**
 * The muxer reads its own file again, to put the index first. Pictures and sound take turns after
 * `turn` seconds.
 */
std::vector<u8> mux(const Encoded (&tracks)[2], const char *flags, double turn)
{
    char path[] = "/tmp/clip_XXXXXX";
    // mkstemp() makes the file and opens it; the muxer opens it again by its name, so this
    // descriptor is not needed.
    close(mkstemp(path));
    AVFormatContext *format = nullptr;
    avformat_alloc_output_context2(&format, nullptr, "mp4", path);
    avio_open(&format->pb, path, AVIO_FLAG_WRITE);
    for (const Encoded &track : tracks)
        avcodec_parameters_from_context(avformat_new_stream(format, nullptr)->codecpar,
                                        track.codec);
    AVDictionary *options = nullptr;
    av_dict_set(&options, "movflags", flags, 0);
    const int status = avformat_write_header(format, &options);
    size_t next[2] = {};
    // Decoding time of a track's next packet in seconds. A finished track answers infinity, so the
    // other one wins each comparison until both are done.
    auto timeOf = [&](int i) {
        return next[i] < tracks[i].packets.size()
                   ? static_cast<double>(tracks[i].packets[next[i]]->dts) *
                         av_q2d(tracks[i].codec->time_base)
                   : HUGE_VAL;
    };
    while (status >= 0 && (timeOf(0) != HUGE_VAL || timeOf(1) != HUGE_VAL)) {
        // Time is divided into slots of `turn` seconds, and in the same slot pictures go first.
        // With a turn of 1, all pictures before second 1 precede the sound of that second; with
        // 0.01 the two follow each other closely.
        const int i = std::floor(timeOf(0) / turn) <= std::floor(timeOf(1) / turn) ? 0 : 1;
        // The tracks are muxed three times, so the stream number and the new times go into a
        // clone.
        AVPacket *packet = av_packet_clone(tracks[i].packets[next[i]++]);
        packet->stream_index = i;
        // avformat_write_header() may choose another time base for a stream than the one its codec
        // has.
        av_packet_rescale_ts(packet, tracks[i].codec->time_base, format->streams[i]->time_base);
        // Unlike av_interleaved_write_frame(), this does not sort, so the turns chosen above stay
        // as they are.
        av_write_frame(format, packet);
        av_packet_free(&packet);
    }
    av_write_trailer(format);
    av_dict_free(&options);
    // Closing writes out what is still buffered, which must happen before the file is read back.
    avio_closep(&format->pb);
    avformat_free_context(format);

    std::ifstream file(path, std::ios::binary);
    std::vector<u8> film{std::istreambuf_iterator<char>(file), {}};
    unlink(path);
    return film;
}

std::vector<std::vector<u8>> copyPackets(const Encoded &track)
{
    std::vector<std::vector<u8>> copies;
    for (const AVPacket *packet : track.packets)
        copies.emplace_back(packet->data, packet->data + packet->size);
    return copies;
}

/** The encoder shortens the start codes within a picture. */
void lengthenStartCodes(std::vector<u8> &picture)
{
    constexpr u8 startCode[] = {0, 0, 1};
    for (auto at = picture.begin();;) {
        at = std::search(at, picture.end(), std::begin(startCode), std::end(startCode));
        if (at == picture.end())
            return;
        // 65 0 0 1 becomes 65 0 0 0 1, and a code that has its fourth byte stays. insert() may
        // move the data, so the search goes on from the iterator it returns, one further to stand
        // on the code again.
        if (at == picture.begin() || at[-1] != 0)
            at = picture.insert(at, 0) + 1;
        at += std::size(startCode);
    }
}

} // namespace

// Encodes both tracks once and makes three films and the bare packets from them, so that these can
// be compared. The caller owns the clip.
extern "C" test::Clip *makeTestClip(VIDEO_ENC_TYPE type, bool isSorted)
{
    av_log_set_level(AV_LOG_ERROR);
    Encoded tracks[] = {
        encode(makeVideoCodec(type, isSorted), test::clipPictures,
               [](AVFrame &frame, u32 i) {
                   // Each picture is one flat grey whose brightness tells its number, so it can be
                   // recognised after decoding. The whole line size is filled, padding included.
                   memset(frame.data[0], static_cast<int>(test::clipLuma(i)),
                          static_cast<size_t>(frame.linesize[0]) * test::clipHeight);
                   for (int plane : {1, 2})
                       memset(frame.data[plane], 128,
                              static_cast<size_t>(frame.linesize[plane]) * test::clipHeight / 2);
               }),
        encode(makeSoundCodec(), test::clipPictures * soundRate / test::clipPictureRate / 1024,
               [](AVFrame &frame, u32 i) {
                   // A sine at half volume that gets higher with each frame. One channel in planar
                   // format means that all samples are in data[0].
                   for (int at = 0; at < frame.nb_samples; at++)
                       reinterpret_cast<float *>(frame.data[0])[at] =
                           std::sin(static_cast<float>(at * static_cast<int>(i + 1)) / 20) / 2;
               }),
    };
    auto *clip = new test::Clip;
    constexpr double packet = 0.01; // a packet at a time
    clip->film = mux(tracks, "faststart", type == VIDEO_ENC_TYPE_H265 ? 1 : packet);
    clip->fragmentedFilm = mux(tracks, "frag_keyframe+delay_moov+default_base_moof", packet);
    clip->mixedFilm = mux(tracks, "frag_keyframe", packet);
    clip->pictures = copyPackets(tracks[0]);
    clip->sounds = copyPackets(tracks[1]);
    const AVCodecContext &video = *tracks[0].codec;
    // `i` counts in encoding order. The first picture of each group gets the parameter sets, so
    // that decoding can begin there without a film's header.
    for (size_t i = 0; i < clip->pictures.size(); i += test::clipGroup)
        clip->pictures[i].insert(clip->pictures[i].begin(), video.extradata,
                                 video.extradata + video.extradata_size);
    // After the insertion, so that start codes in the parameter sets are lengthened too.
    for (std::vector<u8> &picture : clip->pictures)
        lengthenStartCodes(picture);
    for (Encoded &track : tracks) {
        for (AVPacket *packet : track.packets)
            av_packet_free(&packet);
        avcodec_free_context(&track.codec);
    }
    return clip;
}
