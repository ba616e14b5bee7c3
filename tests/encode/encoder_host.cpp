/*
 * Sets up a running host for the encoder tests and turns what its pools hold into pictures and
 * numbers to check. Both constructors end in begin(), which starts the host before its cameras and
 * sets their rate last. A test then sends its stream commands, waits on the frame counter of the
 * network pool, and passes the pool's RTP packets through the stream reader to get pictures. The
 * free functions measure such pictures or look into the state of the board.
 */
#include "tests/encode/encoder_host.h"

#include "board/capture/camera.h"
#include "board/capture/control.h"
#include "system/history.h"
#include "tests/support/wait.h"

EncoderHost::EncoderHost(u32 boardType, u32 cameraRate, EventHook hook, u32 packing)
    : TestHost(boardType, hook)
{
    begin(cameraRate, packing);
}

EncoderHost::EncoderHost(u32 cameraRate, EventHook hook) : TestHost(hook)
{
    begin(cameraRate, 0);
}

void EncoderHost::begin(u32 cameraRate, u32 packing)
{
    if (packing)
        para.mainPackFlag = para.subPackFlag = packing;
    addPools();
    EXPECT_EQ(start(), 0);
    EXPECT_EQ(startCameras(), 0);
    for (u32 chan : {0, 1})
        board::setFrameRate(chan, cameraRate);
}

i32 EncoderHost::configure(u32 chan, u32 stream, const ENCODER_PARAM &param)
{
    return send(HOST_CMD_SET_ENCODE_PARAM + stream * streamStep, chan, param);
}

bool EncoderHost::waitForFrames(u32 chan, u32 stream, u32 count) const
{
    // More than count, because the newest counted frame may still be incomplete: four whole frames
    // need a counter of 5.
    return waitUntil([&] { return frameCount(chan, stream) > count; });
}

bool EncoderHost::waitForMoreFrames(u32 chan, u32 stream, u32 count) const
{
    // The counter is read once, before the wait. From 10, two more frames mean waiting for 13.
    return waitForFrames(chan, stream, frameCount(chan, stream) + count);
}

std::vector<test::DecodedPicture> EncoderHost::pictures(u32 chan, u32 stream, u32 from,
                                                        VIDEO_ENC_TYPE type) const
{
    test::StreamReader &reader = test::streamReader();
    return reader.decode(reader.readRtp(live(chan, stream, from), type), type);
}

u32 newestCommand()
{
    const APP_HOST_CMD_INFO *history = SystemPrm_getAppHostCmd();
    // wIdx is one past the newest entry.
    return history ? history->entries[history->wIdx - 1].cmd : 0;
}

std::vector<DUP_CHAN_HANDLE *> takeChannels(u32 chan)
{
    // The last element is a spare for the next call to fill. The call that fails leaves it unused,
    // and pop_back() drops it, so without channels the result is empty.
    std::vector<DUP_CHAN_HANDLE *> taken(1);
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_MD, DUP_OPS_FLAG_QUE, DUP_CHN_PHYSICAL_PATH};
    while (DUP_askCreateChan(chan, &taken.back(), &ask) == 0)
        taken.emplace_back();
    taken.pop_back();
    return taken;
}

std::vector<u32> timesIn(const std::vector<test::DecodedPicture> &pictures)
{
    std::vector<u32> times;
    for (const auto &[width, height, pts, luma, blue] : pictures)
        times.push_back(board::shownTime(luma.data(), width, height, width));
    return times;
}

u32 lumaAt(const test::DecodedPicture &picture, u32 thousandth)
{
    // The middle row, then the share of the width: 250 in a picture 640 wide is column 160. From
    // 1000 on, the index would run into the next row.
    return picture.luma[picture.height / 2 * picture.width + picture.width * thousandth / 1000];
}

void keepPicture(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_JPEG_PIC)
        return;
    auto picture = event.as<JPEG_PIC_INFO>();
    event.payload.assign(picture.data, picture.data + picture.size);
}

test::DecodedPicture decodeJpeg(std::span<const u8> file)
{
    std::vector<test::StreamPacket> packets = {{true, 0, 0, {file.begin(), file.end()}}};
    auto pictures = test::streamReader().decode(packets, VIDEO_ENC_TYPE_MJPEG);
    // The whole file is one packet and must give one picture. If it gives none, the test fails
    // here but goes on with an empty picture.
    EXPECT_EQ(pictures.size(), 1U);
    return pictures.empty() ? test::DecodedPicture{} : pictures[0];
}
