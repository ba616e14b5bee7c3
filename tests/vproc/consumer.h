// A consumer of camera pictures with an out channel of its own.
#pragma once

#include <gtest/gtest.h>

#include "board/capture/control.h"
#include "board/memory/picture.h"
#include "tests/support/wait.h"
#include "vproc/dup_chan.h"
#include "vproc/dup_drv.h"

class Consumer {
public:
    explicit Consumer(u32 camera, u32 pathType = DUP_CHN_EXTENDED_PATH,
                      u32 flags = DUP_OPS_FLAG_QUE, u32 modId = SYSTEM_MOD_ID_DFR)
    {
        DUP_ASK_PRM ask = {modId, flags, pathType};
        result = DUP_askCreateChan(camera, &handle, &ask);
    }
    ~Consumer() { EXPECT_TRUE(!handle || DUP_askDeleteChan(handle) == 0); }
    Consumer(const Consumer &) = delete;
    Consumer &operator=(const Consumer &) = delete;

    template <typename Record>
    i32 set(DUP_CMD cmd, const Record &record)
    {
        DUP_CMD_PRM prm = {cmd, &record};
        return DUP_askChanSetParam(handle, &prm);
    }
    i32 set(const DUP_OUT_ATTR &attr) { return set(DUP_CMD_SET_OUTCHN, attr); }

    i32 take(SAL_FRAME_BUF &frame) { return DUP_askChanGetFrame(handle, &frame); }
    i32 giveBack(SAL_FRAME_BUF &frame) { return DUP_askChanPutFrame(handle, &frame); }

    i32 result;
    DUP_CHAN_HANDLE *handle = nullptr;
};

/** The luma in the middle of a cell, when a picture is divided into columns and rows. */
inline u32 lumaAt(const SAL_FRAME_BUF &frame, u32 column, u32 columns, u32 row = 0, u32 rows = 1)
{
    auto picture = board::openPicture(*frame.pVideoFrame);
    EXPECT_TRUE(picture);
    u32 x = (2 * column + 1) * frame.width / (2 * columns);
    return picture->planes[0].line((2 * row + 1) * frame.height / (2 * rows))[x];
}

/** Whether the picture stands upright and shows its own time. */
inline bool showsItsTime(const SAL_FRAME_BUF &frame)
{
    auto picture = board::openPicture(*frame.pVideoFrame);
    return picture && board::shownTime(picture->planes[0].data, frame.width, frame.height,
                                       frame.stride[0]) == frame.pts / 1000;
}

/** The scene's colour bars, from left to right. */
constexpr u32 barLuma[] = {180, 162, 131, 112, 84, 65, 35, 16};
