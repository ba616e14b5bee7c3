// The stream reader over libavformat and libavcodec.
#include "tests/support/stream_reader.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/aes.h>
}

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <string>

namespace {

constexpr int ioBufferSize = 32768;
constexpr u32 packHeaderCode = 0x000001BA;

/** Input of libavformat from memory; `next` answers the bytes of one read. */
template <typename Next>
AVIOContext *makeInput(Next &next)
{
    // A lambda without captures can serve as a C callback, so `next` travels as the state pointer.
    // It is held by address and has to live as long as the input. Its answer is copied whole and
    // must fit in the buffer; an empty one means the end.
    auto read = [](void *state, u8 *buffer, int size) {
        std::span<const u8> bytes = (*static_cast<Next *>(state))(static_cast<u32>(size));
        if (bytes.empty())
            return AVERROR_EOF;
        memcpy(buffer, bytes.data(), bytes.size());
        return static_cast<int>(bytes.size());
    };
    // Must come from av_malloc(), because libavformat may free it and put another in its place.
    u8 *buffer = static_cast<u8 *>(av_malloc(ioBufferSize));
    return avio_alloc_context(buffer, ioBufferSize, 0, &next, read, nullptr, nullptr);
}

void freeInput(AVIOContext *input)
{
    // Asks the context for the buffer, since it may no longer be the one makeInput() allocated.
    // avio_context_free() does not free it.
    av_freep(&input->buffer);
    avio_context_free(&input);
}

AVCodecID codecId(VIDEO_ENC_TYPE codec)
{
    // Any other type counts as H.264.
    return codec == VIDEO_ENC_TYPE_H265    ? AV_CODEC_ID_HEVC
           : codec == VIDEO_ENC_TYPE_MJPEG ? AV_CODEC_ID_MJPEG
                                           : AV_CODEC_ID_H264;
}

std::vector<test::StreamPacket> readPackets(AVFormatContext *format)
{
    std::vector<test::StreamPacket> packets;
    AVPacket *packet = av_packet_alloc();
    while (av_read_frame(format, packet) == 0) {
        const AVStream *stream = format->streams[packet->stream_index];
        // All times are brought to the 90 kHz clock: 40 in units of a millisecond become 3600. A
        // packet without a time gets -1 below.
        const i64 pts = av_rescale_q(packet->pts, stream->time_base, {1, 90'000});
        packets.push_back({.isVideo = stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO,
                           .streamId = static_cast<u32>(stream->id),
                           .pts = packet->pts == AV_NOPTS_VALUE ? -1 : pts,
                           .data = {packet->data, packet->data + packet->size}});
        av_packet_unref(packet);
    }
    av_packet_free(&packet);
    return packets;
}

/** Gives NAL units their start codes back. Lengths that do not fit leave a packet as it is. */
void replaceLengths(std::vector<u8> &sample)
{
    // Works on a copy and puts it in place at the end, so an error in the middle does not leave a
    // packet half converted.
    std::vector<u8> units = sample;
    for (size_t at = 0; at < units.size();) {
        if (at + 4 > units.size())
            return;
        const size_t length =
            units[at] << 24 | units[at + 1] << 16 | units[at + 2] << 8 | units[at + 3];
        // Cannot wrap, as the check above ensures that four bytes are left. An exact fit is
        // allowed and ends the loop.
        if (length > units.size() - at - 4)
            return;
        // A start code is as long as the length it replaces, so nothing moves: 0 0 0 2 AA BB
        // becomes 0 0 0 1 AA BB, and the next unit is looked for at 6.
        std::copy_n(std::array<u8, 4>{0, 0, 0, 1}.begin(), 4, units.begin() + at);
        at += 4 + length;
    }
    sample = std::move(units);
}

// Keeps no state: each method sets up its own libav contexts and frees them before it returns. The
// reading methods answer packets that decode() can take, and input that cannot be opened gives an
// empty result.
class AvStreamReader : public test::StreamReader {
public:
    std::vector<test::StreamPacket> readProgramStream(std::span<const u8> stream) override
    {
        std::vector<u8> copy(stream.begin(), stream.end());
        // Overwrites bytes 16 to 19 of each pack with 0xFF, the value of stuffing. They lie behind
        // the 14 fixed bytes of an MPEG-2 pack header. A header too near the end to have them is
        // left alone.
        for (size_t i = 0; i + 20 <= copy.size(); i++)
            if ((copy[i] << 24 | copy[i + 1] << 16 | copy[i + 2] << 8 | copy[i + 3]) ==
                static_cast<int>(packHeaderCode))
                std::fill_n(copy.begin() + static_cast<long>(i) + 16, 4, u8{0xFF});

        size_t position = 0;
        // Answers up to `size` bytes and moves on; at the end the span is empty, which makeInput()
        // reports as the end of the file.
        auto next = [&](u32 size) {
            std::span<const u8> bytes(copy.data() + position,
                                      std::min<size_t>(size, copy.size() - position));
            position += bytes.size();
            return bytes;
        };
        AVFormatContext *format = avformat_alloc_context();
        // Kept in a variable of its own: a failed open frees `format`, and closing does not free
        // an input that was supplied from outside.
        AVIOContext *input = format->pb = makeInput(next);
        // Packets come as they are stored, not joined into frames and without guessed times. That
        // is why decode() needs a parser.
        format->flags |= AVFMT_FLAG_NOPARSE | AVFMT_FLAG_NOFILLIN;
        std::vector<test::StreamPacket> packets;
        // "memory" is just a name, since the bytes come from `pb`. Giving the format spares
        // libavformat from guessing it.
        if (avformat_open_input(&format, "memory", av_find_input_format("mpeg"), nullptr) == 0) {
            packets = readPackets(format);
            avformat_close_input(&format);
        }
        freeInput(input);
        return packets;
    }

    std::vector<test::StreamPacket> readRtp(std::span<const u8> packets,
                                            VIDEO_ENC_TYPE codec) override
    {
        const std::string name = codec == VIDEO_ENC_TYPE_H265 ? "H265" : "H264";
        return readRtp(packets, 96, "m=video 5004 RTP/AVP 96\na=rtpmap:96 " + name + "/90000\n");
    }

    std::vector<test::StreamPacket> readRtpSound(std::span<const u8> packets) override
    {
        // Payload type 8 is fixed as G.711 A-law at 8000 Hz, so the description needs no rtpmap
        // line, unlike the dynamic type 96 of the video.
        return readRtp(packets, 8, "m=audio 5004 RTP/AVP 8\n");
    }

    std::vector<test::StreamPacket> readRtp(std::span<const u8> packets, u32 payloadType,
                                            const std::string &media)
    {
        const std::string description = "v=0\no=- 0 0 IN IP4 127.0.0.1\ns=test\n"
                                        "c=IN IP4 127.0.0.1\nt=0 0\n" +
                                        media;
        // The description is given once, and the next read gets nothing and ends it.
        bool isRead = false;
        auto nextText = [&](u32) {
            std::span<const u8> bytes(reinterpret_cast<const u8 *>(description.data()),
                                      isRead ? 0 : description.size());
            isRead = true;
            return bytes;
        };
        size_t position = 0;
        auto nextPacket = [&](u32) -> std::span<const u8> {
            // Four bytes of prefix and the twelve of the smallest RTP header have to be left.
            while (position + 16 <= packets.size()) {
                const u8 *prefix = packets.data() + position;
                // The length is little-endian and includes the prefix: 16 means an RTP packet of
                // 12 bytes behind it.
                u32 length = prefix[2] | prefix[3] << 8;
                position += length;
                // Byte 5 is the second of the RTP packet: the payload type below the marker bit.
                // Packets of other types are passed over. One read answers one packet, because RTP
                // has no lengths of its own to divide a longer run.
                if ((prefix[5] & 0x7F) == payloadType)
                    return {prefix + 4, length - 4};
            }
            return {};
        };

        AVFormatContext *format = avformat_alloc_context();
        AVIOContext *text = format->pb = makeInput(nextText);
        AVIOContext *input = makeInput(nextPacket);
        input->direct = 1; // the receiver's reports go nowhere
        format->flags |= AVFMT_FLAG_NOPARSE | AVFMT_FLAG_NOFILLIN;
        AVDictionary *options = nullptr;
        // Packets are to come from `pb` and not from sockets, which the addresses in the
        // description would otherwise lead to.
        av_dict_set(&options, "sdp_flags", "custom_io", 0);
        // Without a queue packets are handed on in the order they arrive, so a wrong order is not
        // put right here.
        av_dict_set(&options, "reorder_queue_size", "0", 0);
        std::vector<test::StreamPacket> read;
        if (avformat_open_input(&format, "memory", av_find_input_format("sdp"), &options) == 0) {
            // Opening has read the description from the first input; from here on the same context
            // reads packets, so the change must come before readPackets().
            format->pb = input;
            read = readPackets(format);
            avformat_close_input(&format);
        }
        // Opening leaves the options it did not use in the dictionary, which is still ours to
        // free.
        av_dict_free(&options);
        freeInput(text);
        freeInput(input);
        return read;
    }

    // Reads the whole of an MP4 or WAV film: first what its header says about the tracks, then the
    // packets. Pictures are answered with start codes, as the stream methods have them.
    test::Film readFilm(std::span<const u8> file) override
    {
        struct Next {
            std::span<const u8> file;
            size_t position = 0;

            std::span<const u8> operator()(u32 size)
            {
                const size_t start = position;
                position = std::min(file.size(), start + size);
                return file.subspan(start, position - start);
            }
        } next = {file};
        AVFormatContext *format = avformat_alloc_context();
        AVIOContext *input = format->pb = makeInput(next);
        // An MP4 may have its index behind the pictures and sound, so the reader has to be able to
        // jump.
        input->seekable = AVIO_SEEKABLE_NORMAL;
        // Shares `next` with the read callback, so a jump decides where the next read begins.
        // AVSEEK_SIZE asks for the file's length and must not move the position.
        input->seek = [](void *state, i64 offset, int whence) {
            Next &next = *static_cast<Next *>(state);
            if (whence == SEEK_SET)
                next.position = static_cast<size_t>(offset);
            return static_cast<i64>(whence == AVSEEK_SIZE ? next.file.size() : next.position);
        };
        format->flags |= AVFMT_FLAG_NOPARSE | AVFMT_FLAG_NOFILLIN;
        test::Film film;
        // A WAV file begins with "RIFF". The check for an empty file comes first because file[0]
        // would not exist.
        const char *kind = !file.empty() && file[0] == 'R' ? "wav" : "mp4";
        if (avformat_open_input(&format, "memory", av_find_input_format(kind), nullptr) == 0) {
            for (const AVStream *stream : std::span(format->streams, format->nb_streams)) {
                const AVCodecParameters &codec = *stream->codecpar;
                const i64 start = stream->start_time == AV_NOPTS_VALUE ? 0 : stream->start_time;
                // The end of the track in milliseconds, not its length: with units of 1/8000
                // second, a start of 800 and a duration of 16000 give 2100.
                const i64 end =
                    av_rescale_q(start + stream->duration, stream->time_base, {1, 1000});
                film.tracks.push_back({static_cast<u32>(end), static_cast<u32>(codec.width),
                                       static_cast<u32>(codec.height),
                                       static_cast<u32>(codec.sample_rate)});
            }
            film.packets = readPackets(format);
            avformat_close_input(&format);
        }
        freeInput(input);
        // MP4 puts a length before each NAL unit. decode() sets no `extradata` that would announce
        // this, so its parser looks for start codes.
        for (test::StreamPacket &packet : film.packets)
            if (packet.isVideo)
                replaceLengths(packet.data);
        return film;
    }

    void decipher(const u8 key[16], std::span<u8> blocks) override
    {
        AVAES *aes = av_aes_alloc();
        // The last argument, here and below, selects decryption, and 128 is the key length in
        // bits. Without an initialization vector each block of 16 bytes stands for itself (ECB).
        // The result replaces the input, and a rest shorter than a block stays as it is.
        av_aes_init(aes, key, 128, 1);
        av_aes_crypt(aes, blocks.data(), blocks.data(), static_cast<int>(blocks.size() / 16),
                     nullptr, 1);
        av_free(aes);
    }

    std::vector<test::DecodedPicture> decode(const std::vector<test::StreamPacket> &packets,
                                             VIDEO_ENC_TYPE codec) override
    {
        AVCodecContext *decoder = avcodec_alloc_context3(avcodec_find_decoder(codecId(codec)));
        // One thread avoids the delay of a picture per thread that decoding frames in parallel
        // brings.
        decoder->thread_count = 1;
        avcodec_open2(decoder, nullptr, nullptr);
        AVPacket *packet = av_packet_alloc();
        AVFrame *frame = av_frame_alloc();
        std::vector<test::DecodedPicture> pictures;
        auto receive = [&] {
            // One packet may yield no picture or several, so this goes on until the decoder wants
            // more input or has ended.
            while (avcodec_receive_frame(decoder, frame) == 0) {
                test::DecodedPicture picture = {static_cast<u32>(frame->width),
                                                static_cast<u32>(frame->height),
                                                frame->pts,
                                                {},
                                                {}};
                picture.luma.reserve(static_cast<size_t>(frame->width) * frame->height);
                for (int row = 0; row < frame->height; row++) {
                    // Lines in memory can be longer than the picture is wide, so they are copied
                    // one by one without the padding.
                    const u8 *line = frame->data[0] + row * frame->linesize[0];
                    picture.luma.insert(picture.luma.end(), line, line + frame->width);
                }
                // This plane is taken to have half the width and height, as in 4:2:0. A picture
                // without one leaves `blue` empty.
                for (int row = 0; frame->data[1] && row < frame->height / 2; row++) {
                    const u8 *line = frame->data[1] + row * frame->linesize[1];
                    picture.blue.insert(picture.blue.end(), line, line + frame->width / 2);
                }
                pictures.push_back(std::move(picture));
            }
        };
        auto send = [&](const u8 *data, int size, i64 pts) {
            // Allocates the padding that decoders need behind the data, which the parser's output
            // has to be copied into.
            av_new_packet(packet, size);
            memcpy(packet->data, data, static_cast<size_t>(size));
            packet->pts = pts;
            avcodec_send_packet(decoder, packet);
            av_packet_unref(packet);
            // Fetching after each packet keeps the decoder's output from filling up, at which
            // point it would refuse the next one.
            receive();
        };

        // Packets are parts of a frame, or several frames: the parser finds where each one ends.
        AVCodecParserContext *parser = av_parser_init(codecId(codec));
        auto parse = [&](std::span<const u8> data, i64 pts) {
            // Runs at least once, so that a call without data still reaches the parser and makes
            // it give out its last frame.
            do {
                u8 *whole = nullptr;
                int size = 0;
                int used = av_parser_parse2(parser, decoder, &whole, &size, data.data(),
                                            static_cast<int>(data.size()), pts, pts, 0);
                // The parser stops where a frame ends, so the rest of the packet goes in again.
                // Until a frame is complete `size` stays 0 and nothing is sent; its time is the
                // one the parser kept for it.
                data = data.subspan(static_cast<size_t>(used));
                if (size > 0)
                    send(whole, size, parser->pts);
            } while (!data.empty());
        };
        for (const test::StreamPacket &each : packets) {
            if (!each.isVideo)
                continue;
            // The parser may read a little beyond the end, so zeros are put there. The size passed
            // on remains that of the data.
            std::vector<u8> padded = each.data;
            padded.resize(padded.size() + AV_INPUT_BUFFER_PADDING_SIZE);
            parse({padded.data(), each.data.size()}, each.pts);
        }
        // The end of a frame shows when the next one begins, and the last has no next.
        parse({}, AV_NOPTS_VALUE);
        av_parser_close(parser);
        // A null packet starts draining: pictures held back to be put in order come out now.
        avcodec_send_packet(decoder, nullptr);
        receive();
        av_frame_free(&frame);
        av_packet_free(&packet);
        avcodec_free_context(&decoder);
        return pictures;
    }

    test::BmpPicture decodeBmp(std::span<const u8> file) override
    {
        AVCodecContext *decoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_BMP));
        avcodec_open2(decoder, nullptr, nullptr);
        AVPacket *packet = av_packet_alloc();
        AVFrame *frame = av_frame_alloc();
        av_new_packet(packet, static_cast<int>(file.size()));
        memcpy(packet->data, file.data(), file.size());
        // Stays empty, with a size of 0 by 0, if the file cannot be decoded.
        test::BmpPicture picture = {};
        if (avcodec_send_packet(decoder, packet) == 0 &&
            avcodec_receive_frame(decoder, frame) == 0) {
            picture.width = static_cast<u32>(frame->width);
            picture.height = static_cast<u32>(frame->height);
            for (int row = 0; row < frame->height; row++) {
                // Each pixel is read as one u32, so the decoder has to deliver four bytes a pixel.
                // `linesize` counts bytes and is added before the cast; `width` counts pixels and
                // is added after it.
                const auto *line =
                    reinterpret_cast<const u32 *>(frame->data[0] + row * frame->linesize[0]);
                picture.pixels.insert(picture.pixels.end(), line, line + frame->width);
            }
        }
        av_frame_free(&frame);
        av_packet_free(&packet);
        avcodec_free_context(&decoder);
        return picture;
    }
};

} // namespace

extern "C" test::StreamReader *makeStreamReader()
{
    // The caller owns the reader.
    return new AvStreamReader;
}
