// How the stages of the face pipeline share a buffer.
#include "face/dfr_buffer.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/heap.h"

namespace {

class FaceBuffer : public testing::Test {
protected:
    // Cb1vNThQue is longer than the other queues because one buffer can wait in it up to
    // DFR_DELIVERY_MAX times, once for each result.
    void SetUp() override
    {
        for (SAL_QUE **queue : {&drv.pstEmptyQue, &drv.CbFdThQue, &drv.BmThQue})
            ASSERT_EQ(SAL_queCreate(queue, DFR_BUFFER_NUM), 0);
        ASSERT_EQ(SAL_queCreate(&drv.Cb1vNThQue, DFR_BUFFER_NUM * DFR_DELIVERY_MAX), 0);
        // Only one buffer is in circulation, so takeFree finds nothing for as long as anybody
        // holds it.
        SAL_quePut(drv.pstEmptyQue, reinterpret_cast<u32>(&g_dfrBuffers[0]), SAL_NO_WAIT);
        buf = dsp::takeFree();
        ASSERT_TRUE(buf);
    }

    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    DfrBuffer *buf = nullptr;
};

TEST_F(FaceBuffer, IsFreeWithTheLastRelease)
{
    EXPECT_FALSE(dsp::takeFree());
    u32 heap = SAL_memTotalLen();
    buf->moment.bmNum = 1;
    // Taken after the heap was measured, so the total returns to that value only if the last
    // release frees the picture.
    buf->moment.results[0].facePicture = {100, static_cast<u8 *>(SAL_memAlloc(100, "test"))};
    ASSERT_EQ(dsp::passOn(drv.CbFdThQue, *buf), 0);
    ASSERT_EQ(dsp::passOn(drv.BmThQue, *buf), 0);

    // There are three holders: the taker and the two queues. Only the third release makes the
    // buffer free.
    dsp::release(*buf);
    dsp::release(*buf);
    EXPECT_FALSE(dsp::takeFree());
    dsp::release(*buf);
    EXPECT_EQ(SAL_memTotalLen(), heap) << "an unsent picture stays";
    ASSERT_EQ(dsp::takeFree(), buf);
    EXPECT_EQ(buf->moment.bmNum, 0u) << "the next moment inherits";
}

TEST_F(FaceBuffer, EveryResultOfEveryPersonArrives)
{
    // Halving the index gives persons 0, 0, 1, 1 and so on, so two results of one person must not
    // replace each other.
    for (u32 i = 0; i < DFR_DELIVERY_MAX; i++)
        ASSERT_EQ(dsp::deliver(*buf, i / 2), 0);
    // A refused delivery must not count as a holder, or the buffer would not be free at the end.
    EXPECT_EQ(dsp::deliver(*buf, 0), -1);
    dsp::release(*buf);
    for (u32 i = 0; i < DFR_DELIVERY_MAX; i++) {
        u32 word = 0;
        ASSERT_EQ(SAL_queGet(drv.Cb1vNThQue, &word, SAL_NO_WAIT), 0);
        EXPECT_FALSE(dsp::takeFree());
        auto *delivery = reinterpret_cast<DFR_DELIVERY *>(word);
        EXPECT_EQ(delivery->person, i / 2);
        dsp::release(*delivery->buf);
    }
    EXPECT_EQ(dsp::takeFree(), buf);
}

TEST_F(FaceBuffer, StagesWaitForOneAnother)
{
    bool &isPending = buf->isPending[DFR_WORK_LIVENESS][0];
    auto isDone = [&] { return !isPending; };
    isPending = true;
    EXPECT_FALSE(dsp::await(*buf, isDone, 1));
    // Changing the flag through report wakes the waiting thread, which has no time limit here.
    std::thread stage([&] { dsp::report(*buf, [&] { isPending = false; }); });
    EXPECT_TRUE(dsp::await(*buf, isDone));
    stage.join();
}

} // namespace
