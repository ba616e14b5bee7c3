// From a host's ring to finished frames: two seconds of video, lap after lap.
extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <cstring>
#include <vector>

#include "bench/bench.h"
#include "pack/mux.h"
#include "playback/demux/demux.h"

namespace {

using Bytes = std::vector<u8>;

// Packs fifty pictures into a program stream and again into RTP packets, then times how fast a
// decode channel takes each stream apart into frames. pack makes the bytes, a Reader ties one
// channel to them and rewinds it for every lap, and readWithLibavformat reads the program stream
// with a fresh context per lap as the measure for both. A Reader refers to the bytes it was given,
// so the stream must outlive it and must not change its size.
constexpr u32 frameCount = 50;

Bytes pack(u32 type)
{
    const u8 sps[] = {0,    0, 0, 1, 0x67, 0x64, 0, 0x0C, 0xAC, 0xD9, 0x41, 0x41, 0x9F, 0x9F, 1,
                      0x10, 0, 0, 3, 0,    0x10, 0, 0,    3,    3,    0x20, 0xF1, 0x42, 0x99, 0x60};
    const u8 pps[] = {0, 0, 0, 1, 0x68, 0xEB, 0xE3, 0xCB, 0x22, 0xC0};
    // One buffer serves both kinds of frame: a key frame uses all 40,000 bytes, the others the
    // first 8,000. The filler 0x55 can form no start code inside a slice.
    Bytes slice(40'000, 0x55), out(0x180000), stream;
    MUX_IN_DATA_BUFF in = {};
    in.pNaluAddr[0] = slice.data();
    in.pSpsAddr = sps;
    in.uiSpsLen = sizeof(sps);
    in.pPpsAddr = pps;
    in.uiPpsLen = sizeof(pps);
    in.bVideo = 1;
    in.uiWidth = 320;
    in.uiHeight = 240;
    in.uiFps = 25;
    in.pOutBuf = out.data();
    in.uiOutBufSize = static_cast<u32>(out.size());
    dsp::openPacker(type, &in.uiChan);
    for (u32 i = 0; i < frameCount; i++) {
        const bool isKey = i % 25 == 0;
        // In H.264 the byte after the start code tells the unit's type in its low five bits: 0x65
        // is 5, a key picture, and 0x41 is 1, an ordinary one.
        const u8 start[] = {0, 0, 0, 1, u8(isKey ? 0x65 : 0x41)};
        memcpy(slice.data(), start, sizeof(start));
        in.uiNaluLen[0] = isKey ? 40'000 : 8'000;
        in.uiFrameType = isKey ? MUX_FRAME_KEY : MUX_FRAME_OTHER;
        in.bKeyFrame = isKey;
        // A key frame counts its two parameter sets beside the slice.
        in.uiNaluNum = isKey ? 3 : 1;
        // Milliseconds at 25 frames a second: the first frame has 1000, the last 1000 + 49 * 40 =
        // 2960.
        in.u64Pts = 1000 + i * 40;
        MuxControl(MUX_Process, &in, nullptr);
        stream.insert(stream.end(), out.begin(), out.begin() + in.uiOutLen);
    }
    dsp::closePacker(in.uiChan);
    stream.push_back(0); // a full ring has one byte to spare
    return stream;
}

/** A decode channel that reads the stream from a ring in which it lies whole. */
class Reader {
public:
    Reader(Bytes &ring, u32 demType) : ring_(ring), demType_(demType)
    {
        DEM_CHN_PRM wanted = {DEM_READER_DECODE, 0, demType, DEM_OUT_AUDIO | DEM_OUT_VIDEO};
        DemuxControl(DEM_GetChan, &wanted, &prm_.handle);
        prm_.addr = ring.data();
        prm_.length = static_cast<u32>(ring.size());
        DemuxControl(DEM_SetOrgBuf, &prm_, nullptr);
        DemuxControl(DEM_Create, &prm_, nullptr);
    }
    ~Reader() { DemuxControl(DEM_Destory, &prm_, nullptr); }

    u32 read()
    {
        // The channel is created once and rewound here, so that each lap reads the same bytes from
        // the start.
        DemuxControl(DEM_Reset, &prm_, nullptr);
        // The write position stands at the last byte, the spare one that pack added, so the
        // channel sees exactly the packed stream.
        DEM_PROC_PRM in = {prm_.handle, demType_, static_cast<u32>(ring_.size() - 1), 0};
        DEM_PROC_OUT out = {};
        u32 frames = 0;
        while (DemuxControl(DEM_Process, &in, &out) != DEM_ERR_NEED_DATA) {
            DEM_BUF frame = {};
            // A frame counts only when the channel reports one and handing it out succeeds as
            // well.
            frames += out.newFrm && DemuxControl(DEM_OutData, &prm_, &frame) == 0;
        }
        return frames;
    }

private:
    Bytes &ring_;
    u32 demType_;
    DEM_BUF_PRM prm_ = {};
};

struct Source {
    const Bytes &stream;
    size_t at;
};

int readSource(void *opaque, u8 *buffer, int size)
{
    Source &source = *static_cast<Source *>(opaque);
    const size_t count = std::min<size_t>(size, source.stream.size() - source.at);
    memcpy(buffer, source.stream.data() + source.at, count);
    source.at += count;
    // libavformat expects the end of the data as AVERROR_EOF, not as a count of 0.
    return count == 0 ? AVERROR_EOF : static_cast<int>(count);
}

u32 readWithLibavformat(const Bytes &stream)
{
    constexpr int bufferSize = 32 << 10;
    Source source = {stream, 0};
    AVFormatContext *format = avformat_alloc_context();
    format->pb = avio_alloc_context(static_cast<u8 *>(av_malloc(bufferSize)), bufferSize, 0,
                                    &source, readSource, nullptr, nullptr);
    // Kept apart because format is null after closing and also after a failed opening, while an
    // I/O context supplied by the caller is left for the caller to free.
    AVIOContext *io = format->pb;
    u32 frames = 0;
    if (avformat_open_input(&format, nullptr, av_find_input_format("mpeg"), nullptr) == 0) {
        AVPacket *packet = av_packet_alloc();
        for (; av_read_frame(format, packet) == 0; av_packet_unref(packet))
            frames++;
        av_packet_free(&packet);
        avformat_close_input(&format);
    }
    // The buffer is freed through the context, since libavformat may have replaced the one
    // allocated above.
    av_freep(&io->buffer);
    avio_context_free(&io);
    return frames;
}

} // namespace

BENCH(Demux)
{
    Bytes program = pack(MUX_PS);
    Bytes packets = pack(MUX_RTP);
    av_log_set_level(AV_LOG_QUIET); // the slices are none
    Reader programReader(program, DEM_PS);
    Reader packetReader(packets, DEM_RTP);
    auto libavformat = [&] { readWithLibavformat(program); };
    bench::compare(
        "frames from a program stream", [&] { programReader.read(); }, "libavformat", libavformat);
    bench::compare(
        "frames from RTP packets", [&] { packetReader.read(); },
        "libavformat from a program stream", libavformat);
}
