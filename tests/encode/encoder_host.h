// A host with running cameras and their streams, which a reader that is not our own takes out of
// the pools.
#pragma once

#include "dsp/encode.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"
#include "vproc/dup_chan.h"

/** What the commands of one stream are apart from those of the next. */
constexpr u32 streamStep = HOST_CMD_START_SUB_ENCODE - HOST_CMD_START_ENCODE;

class EncoderHost : public TestHost {
public:
    /**
     * Starts the board and its cameras, which give so many pictures a second. `packing` is the
     * STREAM_PACK_FLAG of all streams, or 0 for the usual.
     */
    EncoderHost(u32 boardType, u32 cameraRate, EventHook hook = nullptr, u32 packing = 0);
    /** The same on the board that the test has described. */
    explicit EncoderHost(u32 cameraRate, EventHook hook = nullptr);

    static i32 configure(u32 chan, u32 stream, const ENCODER_PARAM &param);

    /** How many frames have come to the network pool; of the last one maybe only the first part. */
    u32 frameCount(u32 chan, u32 stream) const { return para.netPool[stream][chan].FrmCnt; }
    /** Waits until a running stream has given so many whole frames: the next one has begun. */
    bool waitForFrames(u32 chan, u32 stream, u32 count) const;
    bool waitForMoreFrames(u32 chan, u32 stream, u32 count) const;

    std::vector<test::DecodedPicture> pictures(u32 chan, u32 stream, u32 from = 0,
                                               VIDEO_ENC_TYPE type = VIDEO_ENC_TYPE_H264) const;

private:
    void begin(u32 cameraRate, u32 packing);
};

/** The code of the command that has come last, also when it is still under way. */
u32 newestCommand();

/** Takes all out channels that a camera has left for other modules. */
std::vector<DUP_CHAN_HANDLE *> takeChannels(u32 chan);

/** The times in milliseconds that the pictures show in their top edge. */
std::vector<u32> timesIn(const std::vector<test::DecodedPicture> &pictures);

/** The luma in the middle of a picture, so far from its left edge as a thousandth of its width. */
u32 lumaAt(const test::DecodedPicture &picture, u32 thousandth);

/** For a host's snapshots: keeps the picture to which the event only points. */
void keepPicture(HostEvent &event);

test::DecodedPicture decodeJpeg(std::span<const u8> file);
