// Each ring has one writer and one reader, who move only their own index.
#include "streams.h"

#include <atomic>

#include "boards.h"
#include "dsp/codec.h"
#include "dsp/encode.h"
#include "playback.h"
#include "video_file.h"

namespace {

constexpr u32 ringLength = 4 * 1024 * 1024;

struct StreamKind {
    const char *name;
    const char *suffix;
    u32 set;
    u32 start;
    u32 stop;
    ENCODER_RESOLUTION resolution;
    ENCODER_RESOLUTION highResolution; // where pictures are higher than wide
    u32 bitRate;
    u32 frameRate;
};

constexpr StreamKind kinds[] = {
    {"main", "ps", HOST_CMD_SET_ENCODE_PARAM, HOST_CMD_START_ENCODE, HOST_CMD_STOP_ENCODE,
     ENCODER_RES_1280X720, ENCODER_RES_720X1280, 2'000'000, 15},
    {"sub", "h264", HOST_CMD_SET_SUB_ENCODE_PARAM, HOST_CMD_START_SUB_ENCODE,
     HOST_CMD_STOP_SUB_ENCODE, ENCODER_RES_640X480, ENCODER_RES_640X480, 600'000, 25},
};

/** What a ring has taken since the last time, up to the writer's index. */
std::vector<u8> takeNew(const u8 *ring, u32 length, u32 from, u32 to)
{
    if (from <= to)
        return {ring + from, ring + to};
    std::vector<u8> data(ring + from, ring + length);
    data.insert(data.end(), ring, ring + to);
    return data;
}

/** The index of the writer: what lies before it has been written completely. */
u32 writtenUpTo(u32 &index)
{
    return std::atomic_ref(index).load(std::memory_order_acquire);
}

} // namespace

Streams::Streams(DSP_INIT_PARA &para, const std::string &folder) : para_(para), folder_(folder)
{
    para.mainPackFlag = STREAM_PACK_RTP | STREAM_PACK_PS;
    para.subPackFlag = STREAM_PACK_RTP;
    para.streamAudType = AUDIO_ENC_TYPE_AAC; // players know it in program streams
    for (u32 chan = 0; chan < para.encChnCnt; chan++) {
        para.recPool[MAIN_STREAM_CHN][chan].TotalLen = ringLength;
        for (u32 stream = 0; stream < streamCount; stream++)
            para.netPool[stream][chan].TotalLen = ringLength;
    }
}

void Streams::start(u32 chan)
{
    for (u32 stream = 0; stream < streamCount; stream++) {
        const StreamKind &kind = kinds[stream];
        ENCODER_PARAM param = {}; // zeros: H.264, a key frame each 2 seconds
        param.streamType = ENCODER_STREAM_AUDIO_VIDEO;
        param.resolution = hasHighPictures(para_) ? kind.highResolution : kind.resolution;
        param.bps = kind.bitRate;
        param.fps = kind.frameRate;
        if (SendCmdToDsp(kind.set, chan, 0, &param) != 0 ||
            SendCmdToDsp(kind.start, chan, 0, nullptr) != 0) {
            fprintf(stderr, "camera %u: the %s stream does not start\n", chan, kind.name);
        } else if (!folder_.empty()) {
            Reader &reader = readers_[chan][stream];
            reader.path = folder_ + "/" + kind.name + std::to_string(chan) + "." + kind.suffix;
            reader.file = fopen(reader.path.c_str(), "wb"); // until the process ends
        }
    }
    if (chan == 0) {
        // Players that know these packets draw a frame and a text at each face.
        VENC_PRIV_PRM faces = {};
        faces.type = VENC_PRIV_PACKETS;
        faces.value = 1;
        if (SendCmdToDsp(HOST_CMD_SET_ENCODE_PRIV_PARAM, chan, 0, &faces) != 0)
            fprintf(stderr, "the main stream does not tell of faces\n");
    }
}

void Streams::stop(u32 chan)
{
    for (const StreamKind &kind : kinds)
        SendCmdToDsp(kind.stop, chan, 0, nullptr);
}

void Streams::drain()
{
    for (u32 chan = 0; chan < para_.encChnCnt; chan++) {
        for (u32 stream = 0; stream < streamCount; stream++) {
            NET_POOL_INFO &live = para_.netPool[stream][chan];
            Reader &reader = readers_[chan][stream];
            u32 end = writtenUpTo(live.wIdx);
            auto packets = takeNew(live.vAddr, live.TotalLen, reader.readIdx, end);
            reader.readIdx = end;
            reader.bytes += packets.size();
            if (chan == 0 && stream == SUB_STREAM_CHN)
                playBack(packets);
            reader.frames +=
                writeLiveStream(stream == SUB_STREAM_CHN ? reader.file : nullptr, packets);
        }

        REC_POOL_INFO &recording = para_.recPool[MAIN_STREAM_CHN][chan];
        u32 end = writtenUpTo(recording.wOffset);
        auto data = takeNew(recording.vAddr, recording.TotalLen, recording.rOffset, end);
        writeProgramStream(readers_[chan][MAIN_STREAM_CHN].file, data);
        // This gives the room back: the library drops frames when the ring is full.
        std::atomic_ref(recording.rOffset).store(end, std::memory_order_release);
    }
}

void Streams::print(double seconds) const
{
    for (u32 chan = 0; chan < para_.encChnCnt; chan++)
        for (u32 stream = 0; stream < streamCount; stream++) {
            const Reader &reader = readers_[chan][stream];
            if (reader.frames == 0)
                continue;
            fprintf(stderr, "camera %u, %s stream: %.1f frames and %.0f kilobits a second%s%s\n",
                    chan, kinds[stream].name, reader.frames / seconds,
                    reader.bytes * 8 / 1000 / seconds, reader.file ? ", in " : "",
                    reader.path.c_str());
        }
}
