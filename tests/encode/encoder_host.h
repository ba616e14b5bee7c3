// A host with running cameras: starts streams by commands, and takes them out of the pools for a
// reader that is not our own.
#pragma once

#include <gtest/gtest.h>

#include <span>
#include <vector>

#include "dsp/encode.h"
#include "tests/support/stream_reader.h"

/** What the commands of one stream are apart from those of the next. */
constexpr u32 streamStep = HOST_CMD_START_SUB_ENCODE - HOST_CMD_START_ENCODE;

class EncoderHost : public testing::Test {
protected:
    /** Starts the board and its cameras, which give so many pictures a second. */
    void start(u32 boardType, u32 cameraRate, u32 mainPackFlag = STREAM_PACK_PS | STREAM_PACK_RTP);

    /** Sends a stream's command, named as the main stream's. */
    static i32 send(u32 cmd, u32 chan, u32 stream = MAIN_STREAM_CHN, void *param = nullptr);
    static i32 configure(u32 chan, u32 stream, ENCODER_PARAM param);

    /** How many frames have come to the network pool; of the last one maybe only the first part. */
    u32 frameCount(u32 chan, u32 stream) const { return para->netPool[stream][chan].FrmCnt; }
    /** Waits until a running stream has given so many whole frames: the next one has begun. */
    bool waitForFrames(u32 chan, u32 stream, u32 count) const;

    /** The pools' content from a position on; nothing has wrapped yet. */
    std::span<const u8> live(u32 chan, u32 stream, u32 from = 0) const;
    std::span<const u8> recorded(u32 chan, u32 stream, u32 from = 0) const;

    std::vector<test::DecodedPicture> pictures(u32 chan, u32 stream, u32 from = 0,
                                               VIDEO_ENC_TYPE type = VIDEO_ENC_TYPE_H264) const;

    DSP_INIT_PARA *para = nullptr;
};

/** The times in milliseconds that the pictures show in their top edge. */
std::vector<u32> timesIn(const std::vector<test::DecodedPicture> &pictures);
