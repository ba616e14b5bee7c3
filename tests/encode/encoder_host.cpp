#include "tests/encode/encoder_host.h"

#include "board/capture/camera.h"
#include "board/capture/control.h"
#include "board/device/control.h"
#include "dsp/capture.h"
#include "dsp/system.h"
#include "tests/support/wait.h"

void EncoderHost::start(u32 boardType, u32 cameraRate, u32 mainPackFlag)
{
    constexpr u32 ringLength = 8 * 1024 * 1024;
    board::chooseBoard(boardType);
    ASSERT_EQ(InitDspSys(&para, [](DSP_CB_INFO *, void *, u32) {}), 0);
    para->mainPackFlag = mainPackFlag;
    para->subPackFlag = STREAM_PACK_RTP;
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
        for (u32 chan = 0; chan < para->encChnCnt; chan++)
            para->netPool[stream][chan].TotalLen = para->recPool[stream][chan].TotalLen =
                ringLength;
    ASSERT_EQ(send(HOST_CMD_DSP_INIT, 0), 0);
    for (u32 chan = 0; chan < 2; chan++) {
        ASSERT_EQ(send(HOST_CMD_CAPT_START, chan), 0);
        board::setFrameRate(chan, cameraRate);
    }
}

i32 EncoderHost::send(u32 cmd, u32 chan, u32 stream, void *param)
{
    return SendCmdToDsp(cmd + stream * streamStep, chan, 0, param);
}

i32 EncoderHost::configure(u32 chan, u32 stream, ENCODER_PARAM param)
{
    return send(HOST_CMD_SET_ENCODE_PARAM, chan, stream, &param);
}

bool EncoderHost::waitForFrames(u32 chan, u32 stream, u32 count) const
{
    return waitUntil([&] { return frameCount(chan, stream) > count; });
}

std::span<const u8> EncoderHost::live(u32 chan, u32 stream, u32 from) const
{
    const NET_POOL_INFO &pool = para->netPool[stream][chan];
    return std::span<const u8>(pool.vAddr, pool.wIdx).subspan(from);
}

std::span<const u8> EncoderHost::recorded(u32 chan, u32 stream, u32 from) const
{
    const REC_POOL_INFO &pool = para->recPool[stream][chan];
    return std::span<const u8>(pool.vAddr, pool.wOffset).subspan(from);
}

std::vector<test::DecodedPicture> EncoderHost::pictures(u32 chan, u32 stream, u32 from,
                                                        VIDEO_ENC_TYPE type) const
{
    test::StreamReader &reader = test::streamReader();
    return reader.decode(reader.readRtp(live(chan, stream, from), type), type);
}

std::vector<u32> timesIn(const std::vector<test::DecodedPicture> &pictures)
{
    std::vector<u32> times;
    for (const auto &[width, height, pts, luma] : pictures)
        times.push_back(board::shownTime(luma.data(), width, height, width));
    return times;
}
