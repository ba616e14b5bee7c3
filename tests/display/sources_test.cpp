// What display channels show of their sources, and the boxes around faces, as somebody in front of
// the display sees them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <thread>
#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/display/control.h"
#include "board/memory/control.h"
#include "capture/capt_geometry.h"
#include "display/disp_dev.h"
#include "display/disp_eif_drv.h"
#include "display/disp_source.h"
#include "display/disp_tsk.h"
#include "display/output/disp_hal.h"
#include "display/sources/disp_dec_drv.h"
#include "display/sources/disp_thermo_drv.h"
#include "dsp/display.h"
#include "dsp/fusion.h"
#include "face/dfr_buffer.h"
#include "picture/bmp.h"
#include "platform/heap.h"
#include "platform/status.h"
#include "playback/vdec_tsk.h"
#include "tests/support/log.h"
#include "tests/support/picture_files.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"
#include "vproc/eif_drv.h"
#include "vproc/fusion/eif_mod.h"

namespace {

// Far enough apart for the 10 that findMarker() allows, and both well below the 250 from which
// expectBox() looks for a box.
constexpr u8 ground = 60, marker = 180;

// Edges are inclusive. The start values describe nothing: left and top exceed the coordinates of a
// panel and right is -1, so the first matching pixel sets all four.
struct Bounds {
    i32 left = 1 << 16;
    i32 top = 1 << 16;
    i32 right = -1;
    i32 bottom = -1;

    bool isThere() const { return right >= 0; }
    // Two empty bounds are near each other, which lets a test expect that something is absent. An
    // empty one is far from a real one because its left is 65536.
    bool isNear(const Bounds &other, i32 tolerance) const
    {
        auto near = [&](i32 a, i32 b) { return std::abs(a - b) <= tolerance; };
        return near(left, other.left) && near(top, other.top) && near(right, other.right) &&
               near(bottom, other.bottom);
    }
};

/** Where the panel shows these lumas. */
Bounds find(const board::PanelPicture &panel, u8 from, u8 to)
{
    Bounds found;
    for (i32 y = 0; y < i32(panel.height); y++)
        for (i32 x = 0; x < i32(panel.width); x++) {
            const u8 luma = panel.pixels[y * panel.width + x];
            if (luma < from || luma > to)
                continue;
            // Matches at 5, 9 and then at 3, 10 give 3, 9 to 5, 10. A single stray pixel of that
            // luma widens the bounds, so scenes must not contain the luma elsewhere.
            found = {std::min(found.left, x), std::min(found.top, y), std::max(found.right, x),
                     std::max(found.bottom, y)};
        }
    return found;
}

Bounds findMarker()
{
    return find(board::panel(0), marker - 10, marker + 10);
}

// Takes fractions of the source picture. With a height of 1000, y = 0.5 and h = 0.25 fill rows 500
// to 749. An empty rectangle leaves nothing but ground. A failed ASSERT ends this helper, not the
// test that called it.
void show(const NORM_RECT &rect)
{
    VIDEO_MATRIX_INFO source;
    ASSERT_TRUE(dsp::readSource(source));
    const u32 w = source.width, h = source.height;
    std::vector<u8> scene(w * h * 3 / 2, 128);
    std::fill_n(scene.begin(), w * h, ground);
    for (u32 y = rect.y * h; y < u32((rect.y + rect.h) * h); y++)
        std::fill_n(&scene[y * w + u32(rect.x * w)], u32(rect.w * w), marker);
    board::setScenePicture(scene, w, h);
}

/** Shows a bright patch to the cameras, and calls it a face. */
void showFaces(const NORM_RECT &face, u32 count = 1)
{
    // The patch and the face list get the same rectangle, so a box drawn from the list can be
    // checked against the patch seen on the panel.
    show(face);
    VIDEO_MATRIX_INFO source;
    ASSERT_TRUE(dsp::readSource(source));
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    // The list is written straight into the state of the face driver, in place of a detection, and
    // therefore under the lock of that list.
    std::lock_guard guard(drv.faceLock);
    drv.runStatus = DFR_RUN_ALL;
    // The rotation is that of the source, since the rectangle refers to the source picture as
    // show() paints it.
    drv.faceList = {count, source.rotation, 0, {face}, {}};
}

// Brings up a host with two channels on each display device and cameras that deliver a still
// scene. Tests then paint the scene with show() or showFaces(), open windows with start() and
// choose a source, usually with showCamera().
class Sources : public testing::Test {
protected:
    explicit Sources(u32 boardType = 108) : host(boardType)
    {
        // The count is set before the host starts; tests use window 1 beside or on top of window
        // 0.
        for (DISP_DEV_PRM &dev : host.para.dispDevPrm)
            dev.chnCnt = 2;
        EXPECT_EQ(host.start(), 0);
        // Neither the square nor the time may bring in pixels that find() would count to a marker
        // or a box.
        board::setSquareMoving(false);
        board::setTimeShown(false);
        EXPECT_EQ(host.startCameras(), 0);
    }

    // Layer 1 lies in front of the 2 that wholePanel() uses. Tests rely on this when they look for
    // a small window inside the full one.
    DISP_START_PRM::Entry window(u32 chan, u32 x, u32 y, u32 w, u32 h, u32 layer = 1) const
    {
        return {chan, x, y, w, h, {}, layer, {}};
    }
    DISP_START_PRM::Entry wholePanel(u32 chan = 0) const
    {
        return window(chan, 0, 0, host.para.dispDevPrm[0].width, host.para.dispDevPrm[0].height, 2);
    }

    // Sends all windows in one command, with their number taken from the arguments.
    template <typename... Entries>
    void start(const Entries &...entries)
    {
        ASSERT_EQ(
            host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{sizeof...(entries), {entries...}}), 0);
    }

    // Shows camera 0 in the window of this channel; withFaces asks for boxes around faces.
    void showCamera(u32 chan = 0, u32 withFaces = 0)
    {
        ASSERT_EQ(
            host.send(HOST_CMD_DISP_SET_VI_DISP, 0, DISP_SRC_PRM{1, {0}, {chan}, {withFaces}}), 0);
    }

    // Callers give the rectangle in the orientation of dsp::deliveredSize(). For type 108 the axes
    // change places: left 10, top 20, width 300, height 400 is sent as left 20, top 10, width 400,
    // height 300. The swap touches a copy only.
    void crop(SAL_CROP rect, u32 enable = 1)
    {
        if (host.para.boardType == 108) { // takes crops of the upright picture
            std::swap(rect.left, rect.top);
            std::swap(rect.width, rect.height);
        }
        ASSERT_EQ(
            host.send(HOST_CMD_DISP_SET_REGION, 0,
                      DISP_CROP_PRM{1, enable, 0, rect.left, rect.top, rect.width, rect.height}),
            0);
    }

    // Waits until the box lies within 10 pixels of the patch on all four sides. Face and box come
    // from one snapshot; with two, a window that is moving could give a mismatch. They are
    // declared outside the lambda so that a failure can report the last values. A picture that
    // already fits passes at once, so callers that change the view first wait for the change.
    static void expectBox(const char *name)
    {
        Bounds face, box;
        const bool isAround = waitUntil([&] {
            const board::PanelPicture panel = board::panel(0);
            face = find(panel, marker - 10, marker + 10);
            box = find(panel, 250, 255);
            return face.isThere() && box.isNear(face, 10);
        });
        EXPECT_TRUE(isAround) << name << ": face " << face.left << ", " << face.top << " to "
                              << face.right << ", " << face.bottom << ", box " << box.left << ", "
                              << box.top << " to " << box.right << ", " << box.bottom;
    }

    static DISP_CHN &channel(u32 chan) { return *Disp_drvGetDevChn(0, chan); }

    TestHost host;
};

// The parameter is the board type.
class Faces : public Sources, public testing::WithParamInterface<u32> {
protected:
    Faces() : Sources(GetParam()) {}
};

} // namespace

TEST_P(Faces, HaveBoxesAroundThem)
{
    showFaces({0.36, 0.4, 0.2, 0.15});
    start(wholePanel());
    showCamera(0, 1);
    expectBox("whole panel");

    VIDEO_MATRIX_INFO source;
    ASSERT_TRUE(dsp::readSource(source));
    const auto [w, h] = dsp::deliveredSize(source);
    // The upper left three quarters. They still contain the face, which then appears a third
    // larger and at another place.
    const SAL_CROP part = {0, 0, w * 3 / 4, h * 3 / 4};
    // Measured before the crop, as the reference for whether it is on or off.
    const Bounds whole = findMarker();
    auto isWhole = [&] { return findMarker().isNear(whole, 10); };
    crop(part);
    // Without this wait expectBox() could be content with a picture from before the crop, whose
    // box fits as well.
    EXPECT_TRUE(waitUntil([&] { return !isWhole(); }));
    expectBox("cropped");
    crop(part, 0);
    EXPECT_TRUE(waitUntil(isWhole)) << "the crop is off";
    expectBox("whole again");
    // The crop stays on for the rest, so the box has to be right for a crop and a small window
    // together.
    crop(part);

    start(window(0, 100, 40, 400, 440));
    expectBox("small window");

    // From here the view follows the face. The face then moves, and the box has to keep to it
    // while the view does.
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 1U), 0);
    showFaces({0.3, 0.25, 0.1, 0.08}); // the window comes in small steps, one for each picture
    expectBox("followed");
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 0U), 0);

    showCamera(0, 0);
    // The patch is still in the scene, so a remaining box could only come from the face list.
    EXPECT_TRUE(waitUntil([] { return !find(board::panel(0), 250, 255).isThere(); }));
}

INSTANTIATE_TEST_SUITE_P(Boards, Faces, testing::Values(108, 100, 40, 103));

namespace {

class FusedPictures : public Faces {};

} // namespace

// The host may also crop past the picture's edge.
TEST_P(FusedPictures, AreCroppedLikeLiveOnes)
{
    // With a shift, the marker in a fused picture could lie elsewhere than in a live one, and the
    // comparison below would mean nothing.
    board::setInfraredShift(0);
    show({0.36, 0.4, 0.2, 0.15});
    start(wholePanel());
    showCamera();
    ASSERT_TRUE(waitUntil([] { return findMarker().isThere(); }));
    const Bounds whole = findMarker();
    VIDEO_MATRIX_INFO source;
    ASSERT_TRUE(dsp::readSource(source));
    const auto [w, h] = dsp::deliveredSize(source);
    // Starts a quarter in from the left and an eighth from the top but keeps the full size, so it
    // reaches w / 4 and h / 8 beyond the picture.
    crop({w / 4, h / 8, w, h});
    ASSERT_TRUE(waitUntil([&] { return !findMarker().isNear(whole, 10); }));
    const Bounds cropped = findMarker();

    ASSERT_EQ(host.send(HOST_CMD_EIF_SET_PARAM, 0, EIF_SET_PARAM{1, 1}), 0);
    board::setFusionStatus(0, 2);
    // Fusing starts only with time, so each poll also moves the board's clock on.
    ASSERT_TRUE(waitUntil([] {
        board::advanceClock(100);
        return dsp::isFusing();
    }));
    // More than two further pictures have to appear, so that the one compared next was made while
    // fusing and is not a live one left on the panel.
    const u32 count = board::displayState(0).shownCount;
    EXPECT_TRUE(waitUntil([&] { return board::displayState(0).shownCount > count + 2; }));
    // The reference is the live picture under the same crop. Both paths have to agree within 4
    // pixels.
    EXPECT_TRUE(findMarker().isNear(cropped, 4));
    crop({}, 0);
    EXPECT_TRUE(waitUntil([&] { return findMarker().isNear(whole, 4); }));
    // Leaves fusion switched off again at the end.
    ASSERT_EQ(host.send(HOST_CMD_EIF_SET_PARAM, 0, EIF_SET_PARAM{0, 0}), 0);
}

INSTANTIATE_TEST_SUITE_P(Boards, FusedPictures, testing::Values(108, 100));

TEST_F(Sources, GiveEveryPictureBackWhenCallsFail)
{
    show({0.4, 0.4, 0.2, 0.2});
    start(wholePanel(), window(1, 0, 0, 128, 64));
    showCamera(0);
    showCamera(1);
    // If each failure kept its picture, seven of them would use up what can be lent and the
    // display would stand still.
    constexpr u32 more = 7; // than frame distribution lends
    for (const char *call : {"hd_videoout_push_in_buf", "hd_videoproc_pull_out_buf",
                             "hd_videoproc_release_out_buf", "hd_gfx_scale", "hd_gfx_copy",
                             "vendor_gfx_scale_dma_flush", "vendor_gfx_copy_no_flush"}) {
        board::failNext(call, more);
        const u32 count = board::displayState(0).shownCount;
        // More pictures have to appear than calls were set to fail, which shows that the channels
        // go on afterwards. Waking both threads at each poll cuts their pauses short.
        EXPECT_TRUE(waitUntil([&] {
            for (u32 chan : {0, 1}) // the pause grows with each failure
                channel(chan).thread.wake();
            return board::displayState(0).shownCount > count + more;
        })) << call;
        // Clears failures that were not used up, so they do not run into the next call's turn.
        board::failNext(call, 0);
    }
    // One for each of the two windows: the failures have neither lost a channel nor made another.
    EXPECT_EQ(g_stDspStatus.dupcnt, 2U);
    EXPECT_TRUE(findMarker().isThere());
}

// Whoever stood there before the display stopped is not seen when it starts again.
TEST_F(Sources, StartWithWhatIsThereNow)
{
    constexpr NORM_RECT visitor = {0.4, 0.4, 0.2, 0.2};
    // A second taker of the same camera, in 64 x 64, that keeps fetching pictures while the
    // display is stopped.
    const DUP_ASK_PRM ask = {SYSTEM_MOD_ID_DISP, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    const DUP_OUT_ATTR attr = {.width = 64, .height = 64};
    const DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &attr};
    DUP_CHAN_HANDLE *other = nullptr;
    ASSERT_EQ(DUP_askCreateChan(0, &other, &ask), 0);
    ASSERT_EQ(DUP_askChanSetParam(other, &set), 0);
    start(wholePanel());
    showCamera();
    // Once with the video output left as it is and once with it switched over before the stop.
    for (bool isAsleep : {false, true}) {
        // The marker has to be on the panel first, or its absence later would prove nothing.
        show(visitor);
        ASSERT_TRUE(waitUntil([] { return findMarker().isThere(); }));
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_VIDEO_OUT, 0, u32(isAsleep)), 0);
        ASSERT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {0}}), 0);
        for (u32 i = 0; i < 3; i++) { // what one channel has got is there for the others, too
            SAL_FRAME_BUF newest = {};
            ASSERT_EQ(DUP_askChanGetFrame(other, &newest), 0);
            ASSERT_EQ(DUP_askChanPutFrame(other, &newest), 0);
        }
        // From now on no new picture can come, so a marker seen after the start would be an old
        // one.
        board::setSignal(0, board::Signal::Lost);
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_VIDEO_OUT, 0, 0U), 0);
        start(wholePanel());
        // Without a signal no count of shown pictures would grow. More than ten further attempts
        // to pull one give an old picture the time to appear.
        const u32 before = board::callCount("hd_videoproc_pull_out_buf");
        EXPECT_TRUE(
            waitUntil([&] { return board::callCount("hd_videoproc_pull_out_buf") > before + 10; }));
        EXPECT_FALSE(findMarker().isThere()) << isAsleep;
        // The next round needs live pictures again to show its marker.
        board::setSignal(0, board::Signal::Present);
    }
}

// A camera has few channels: whoever shows something else for a while must not lose his.
TEST_F(Sources, KeepTheirCameraWhenOthersTakeTheRest)
{
    // The film command further down needs a decoder to exist.
    ASSERT_EQ(Vdec_drvCreate(0), 0);
    show({0.4, 0.4, 0.2, 0.2});
    start(wholePanel());
    showCamera();
    const DUP_ASK_PRM ask = {SYSTEM_MOD_ID_DISP, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    // Asks for channels until one is refused, so the display could not get a new one afterwards.
    auto takeTheRest = [&] {
        for (DUP_CHAN_HANDLE *handle = nullptr; DUP_askCreateChan(0, &handle, &ask) == 0;) {
        }
    };
    takeTheRest();
    const std::vector<u8> grey(64 * 64 * 3 / 2, 128);
    const DISP_NOSIGNAL_PRM placard = {1, 0, 0, 64, 64, grey.data(), u32(grey.size())};
    const DISP_SRC_PRM film = {1, {0}, {0}, {0}};
    // First a placard, then a film takes the place of the camera.
    for (bool isFilm : {false, true}) {
        ASSERT_EQ(isFilm ? host.send(HOST_CMD_DISP_SET_VDEC_DISP, 0, film)
                         : host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, placard),
                  0);
        ASSERT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {0}}), 0);
        // Had the display given its channel up for the other source or for the stop, this would
        // take it, and the camera could not come back below.
        takeTheRest();
        start(wholePanel());
        showCamera();
        EXPECT_TRUE(waitUntil([] { return findMarker().isThere(); })) << isFilm;
    }

    // Following a face has to manage with the channel that was kept, as there is none to spare.
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 1U), 0);
    showFaces({0.3, 0.25, 0.1, 0.08});
    showCamera(0, 1);
    expectBox("followed");
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 0U), 0);
}

TEST_F(Sources, CostNoMoreThanTheyHaveTo)
{
    constexpr u32 pictures = 20;
    // The sum over the graphics calls that scale or copy.
    auto graphicsCalls = [] {
        u32 count = 0;
        for (const char *call : {"hd_gfx_scale", "hd_gfx_copy", "vendor_gfx_scale_dma_flush",
                                 "vendor_gfx_copy_no_flush"})
            count += board::callCount(call);
        return count;
    };
    // Returns graphics calls per shown picture, averaged over at least 20. The number of pictures
    // really shown is the divisor, since more may arrive between polls: 21 calls for 20 pictures
    // give 1.05, within the 0.2 allowed.
    auto callsForEach = [&] {
        auto shown = [] { return board::displayState(0).shownCount; };
        const u32 first = shown();
        // The first pictures after a change may still allocate frames, so counting begins after
        // them.
        EXPECT_TRUE(waitUntil([&] { return shown() > first + 2; })); // has its frames
        const u32 begin = shown(), calls = graphicsCalls(), memory = SAL_memTotalLen();
        EXPECT_TRUE(waitUntil([&] { return shown() >= begin + pictures; }));
        // Once running, a picture must not cost memory.
        EXPECT_EQ(SAL_memTotalLen(), memory);
        return float(graphicsCalls() - calls) / (shown() - begin);
    };
    show({0.4, 0.4, 0.2, 0.2});
    start(wholePanel());
    showCamera();
    EXPECT_EQ(callsForEach(), 0) << "the camera's own pictures are shown";
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 1U), 0);
    // Following cuts a part out of the picture, which takes one graphics call.
    EXPECT_NEAR(callsForEach(), 1, 0.2) << "cut out";
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 0U), 0);
    start(window(0, 0, 0, 200, 200));
    // The same holds for a window smaller than the panel: one call both scales and places.
    EXPECT_NEAR(callsForEach(), 1, 0.2) << "placed";
}

TEST_F(Sources, ShareTheBoxesAndBearCommands)
{
    showFaces({0.4, 0.4, 0.2, 0.2});
    start(wholePanel(), window(1, 0, 0, 128, 64));
    // The channel whose faces get the boxes. It changes while the display runs, hence the waits
    // instead of single reads.
    const std::atomic<DISP_CHN *> &owner = Disp_drvGetDev(0)->faceChn;
    showCamera(0, 1);
    // Channel 0 must own the boxes before channel 1 asks for them, or it would be open who had to
    // give them up.
    EXPECT_TRUE(waitUntil([&] { return owner == &channel(0); }));
    showCamera(1, 1);
    ASSERT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {0}}), 0);
    EXPECT_TRUE(waitUntil([&] { return owner == &channel(1); })) << "the first has given them up";

    // Mixes settings at different rates: camera and mirror change in each round, the channel after
    // two and following after four. Window 1 grows from 128 to 284 pixels, so it is placed anew
    // each time.
    for (u32 i = 0; i < 40; i++) {
        start(wholePanel(), window(1, 0, 0, 128 + 4 * i, 64));
        EXPECT_EQ(
            host.send(HOST_CMD_DISP_SET_VI_DISP, 0, DISP_SRC_PRM{1, {i % 2}, {i / 2 % 2}, {1}}), 0);
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, i / 4 % 2), 0);
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, i % 4}), 0);
    }
    showCamera(0, 1);
    // After forty changes of source there are still two channels, one for each window.
    EXPECT_EQ(g_stDspStatus.dupcnt, 2U);
    EXPECT_TRUE(waitUntil([] { return findMarker().isThere(); }));
}

// The output lays them over all windows.
TEST_F(Sources, HideABoxThatWouldLieOnAnotherWindow)
{
    showFaces({0.4, 0.4, 0.2, 0.2});
    start(wholePanel());
    showCamera(0, 1);
    // The box has to be there first, or its absence below would prove nothing.
    expectBox("alone");
    const auto isBoxShown = [] { return board::displayState(0).masks[0].isShown; };
    const Bounds face = findMarker();
    // Window 1 reaches 20 pixels into the upper left corner of the face. A part of the box would
    // lie on it, so the box goes as a whole.
    start(wholePanel(), window(1, 0, 0, face.left + 20, face.top + 20));
    EXPECT_TRUE(waitUntil([&] { return !isBoxShown(); }));
    // Now the window ends 40 pixels left of the face and leaves room for the box.
    start(wholePanel(), window(1, 0, 0, face.left - 40, face.bottom));
    EXPECT_TRUE(waitUntil(isBoxShown)) << "beside it";
}

TEST_F(Sources, ShowABoxInTheCornerOfATurnedOutput)
{
    // Set directly in the channel before the window starts.
    channel(0).rotate = 2;
    // Half a turn brings this corner to the far end of the panel. There the pixel added by
    // rounding has no room: 102 pixels from 600 - 101 = 499 on would end one beyond the width of
    // 600.
    showFaces({0, 0, 182.5 / 1080, 190.5 / 1920}); // 101 x 101 on the panel, rounded up to 102
    start(wholePanel());
    showCamera(0, 1);
    EXPECT_TRUE(waitUntil([] { return board::displayState(0).masks[0].isShown; }));
}

// Hosts command from several threads. Whatever comes between them, the last ones hold.
TEST_F(Sources, ShowWhatTheLastOfManyCommandsAskFor)
{
    show({0.4, 0.4, 0.2, 0.2});
    ASSERT_EQ(Vdec_drvCreate(0), 0);
    const std::vector<u8> grey(64 * 64 * 3 / 2, 100);
    const DISP_NOSIGNAL_PRM placard = {1, 1, 0, 64, 64, grey.data(), u32(grey.size())};
    // Derives a command and its settings from one number, so a thread repeats the same sequence in
    // each run and only the interleaving differs.
    const auto command = [&](u32 i) {
        // The large window is 1024 down to 928 high, the small one starts between 0 and 160 from
        // the left.
        const DISP_START_PRM::Entry large = window(0, 0, 0, 600, 1024 - i % 7 * 16, 2),
                                    small = window(1, i % 5 * 40, 0, 120, 80);
        switch (i % 8) {
        case 0:
            return host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{2, {large, small}});
        case 1:
            return host.send(HOST_CMD_DISP_SET_VI_DISP, 0, DISP_SRC_PRM{1, {0}, {i % 2}, {1}});
        case 2:
            return host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{i % 2, i / 8 % 4});
        case 3:
            return host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {i / 8 % 2}});
        case 4:
            return host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, placard);
        case 5:
            return host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{1, {small}});
        case 6:
            return host.send(HOST_CMD_DISP_SET_VDEC_DISP, 0, DISP_SRC_PRM{1, {0}, {i % 2}, {0}});
        default:
            return host.send(HOST_CMD_DISP_SET_VI_DISP, 0, DISP_SRC_PRM{1, {1}, {0}, {0}});
        }
    };
    // Atomic, because three threads add to it.
    std::atomic<u32> failures = 0;
    std::vector<std::thread> threads;
    // The steps are odd, so i * step reaches all eight commands, in another order for each thread:
    // step 3 gives 0, 3, 6, 1, 4, 7, 2, 5.
    for (u32 step : {3, 5, 7})
        threads.emplace_back([&, step] {
            for (u32 i = 0; i < 60; i++)
                failures += command(i * step) != 0;
        });
    for (std::thread &thread : threads)
        thread.join();
    // Commands have to succeed even when another thread has just stopped the window they are for.
    EXPECT_EQ(failures, 0U);

    // The threads have ended, so these commands are the last ones and alone decide what is seen.
    start(wholePanel(), window(1, 40, 20, 160, 80));
    showCamera();
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, 1}), 0);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, placard), 0);
    EXPECT_TRUE(waitUntil([] { return findMarker().isThere(); }));
    // Window 1 is 160 x 80 at 40, 20, so its last column is 199 and its last row 99. The placard
    // has a luma of 100.
    EXPECT_TRUE(find(board::panel(0), 98, 102).isNear({40, 20, 199, 99}, 2));
    EXPECT_EQ(test::logged("hd_videoout_push_in_buf"), 0U) << "no push has met a standing path";
}

TEST_F(Sources, LetCommandsPassWhileACameraIsSilent)
{
    start(wholePanel(), window(1, 40, 20, 160, 80));
    showCamera(0);
    showCamera(1);
    board::setSignal(0, board::Signal::Lost);
    // More than four further attempts to pull make sure that the channels are already waiting for
    // pictures when the commands come.
    const u32 pulls = board::callCount("hd_videoproc_pull_out_buf");
    ASSERT_TRUE(
        waitUntil([&] { return board::callCount("hd_videoproc_pull_out_buf") > pulls + 4; }));
    const auto begin = std::chrono::steady_clock::now();
    for (u32 i = 0; i < 10; i++) {
        // Switches the crop on in odd rounds and off in even ones.
        crop({0, 0, 640, 640}, i % 2);
        start(wholePanel(), window(1, 40 * i, 20, 160, 80));
        ASSERT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{2, {0, 1}}), 0);
    }
    // Ten rounds of three commands in under 6 seconds, which is 200 ms for each on average.
    // Commands that had to wait for a silent camera would add up to more.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(6)) << "30 commands";
    board::setSignal(0, board::Signal::Present);
}

TEST_F(Sources, BrightenTheFace)
{
    constexpr u8 risen = marker + 40; // by the highest level
    // A scene of ground alone, without a face.
    show({});
    start(wholePanel());
    showCamera(0, 1);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_FBE, 0, DISP_FBE_PRM{1, 10, 0}), 0);
    const u32 count = board::displayState(0).shownCount;
    EXPECT_TRUE(waitUntil([&] { return board::displayState(0).shownCount > count + 3; }));
    EXPECT_EQ(test::logged("disp_fbe"), 0U) << "there is no face yet";
    // Off again, so that the face is measured below with its own luma of 180 and not the raised
    // one.
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_FBE, 0, DISP_FBE_PRM{0, 0, 0}), 0);

    showFaces({0.4, 0.4, 0.2, 0.2});
    ASSERT_TRUE(waitUntil([] { return findMarker().isThere(); }));
    const Bounds face = findMarker();
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_FBE, 0, DISP_FBE_PRM{1, 10, 0}), 0);
    // Lumas of 215 to 225 do not overlap with the 170 to 190 of the marker, so an unchanged face
    // cannot pass.
    EXPECT_TRUE(
        waitUntil([&] { return find(board::panel(0), risen - 5, risen + 5).isNear(face, 4); }));
    EXPECT_NE(g_stDspStatus.fbeVersion, 0U);

    // Another set of windows before the device is taken down, and the count of creations is read
    // after it.
    start(wholePanel(), window(1, 0, 0, 64, 64));
    const u32 created = board::callCount("ZOR_FBE_Create");
    // Takes the display down and starts it anew without another brightening command. The level
    // therefore has to outlive the device.
    ASSERT_EQ(Disp_tskDeInit(0), 0);
    start(wholePanel());
    EXPECT_TRUE(waitUntil([&] {
        return find(board::panel(0), risen - 5, risen + 5).isNear(face, 4);
    })) << "with the host's levels";
    EXPECT_EQ(board::callCount("ZOR_FBE_Create"), created + 1) << "for the device's new size";
}

TEST_F(Sources, ShowCopiesOfTheCamerasPictures)
{
    show({0.4, 0.4, 0.2, 0.2});
    start(wholePanel());
    DISP_CHN &chn = channel(0);
    {
        // Asks for copies instead of queued pictures. No host command is used here, so the test
        // does by hand what is needed: it marks the module as a camera source, creates the channel
        // and then attaches it.
        const DUP_ASK_PRM ask = {SYSTEM_MOD_ID_DISP, DUP_OPS_FLAG_COPY, DUP_CHN_EXTENDED_PATH};
        // The source is filled in under the channel's lock, and the braces end the lock before the
        // test waits for the picture.
        std::lock_guard turn(chn.chnMutexHdl);
        chn.stInModule.enable = 1;
        chn.stInModule.modId = SYSTEM_MOD_ID_DUP;
        chn.stInModule.createFlags = ask.createFlags;
        ASSERT_EQ(DUP_askCreateChan(0, &chn.camera.handle, &ask), 0);
        ASSERT_EQ(dsp::attachSource(chn), 0);
    }
    EXPECT_TRUE(waitUntil([] { return findMarker().isThere(); }));
}

TEST_F(Sources, ShowFusedPicturesOfOthersDuringTheJob)
{
    const TestFrame picture(64, 64, {marker, 128, 128});
    start(wholePanel());
    // Refused as long as no fusing is under way.
    EXPECT_EQ(Disp_drvSendEifData(&picture.buf), -1);
    gEifMod.isFusing = true;
    EXPECT_EQ(Disp_drvSendEifData(&picture.buf), 0);
    // The picture of 64 x 64 fills the panel of 600 x 1024. There is no wait, since it has to be
    // there when the call returns.
    EXPECT_TRUE(findMarker().isNear({0, 0, 599, 1023}, 2));
    EXPECT_EQ(Disp_drvSendEifData(nullptr), -1);
    // The flag is global and must not stay set for other tests.
    gEifMod.isFusing = false;
}

// --- Still pictures ------------------------------------------------------------------------------

namespace {

/** Packed NV12 whose left half is darker. */
std::vector<u8> makeStill(u32 width, u32 height, u8 left, u8 right)
{
    std::vector<u8> picture(width * height * 3 / 2, 128);
    for (u32 i = 0; i < width * height; i++)
        picture[i] = i % width < width / 2 ? left : right;
    return picture;
}

// Converts in place. For 64 x 32 the NV12 has 3072 bytes and the buffer grows to 54 + 6144 before
// the call.
std::vector<u8> makeBmp(u32 width, u32 height, u8 left, u8 right)
{
    std::vector<u8> file = makeStill(width, height, left, right);
    u32 length = 0;
    file.resize(54 + width * height * 3);
    EXPECT_EQ(SAL_nv12Tobmp(file.data(), width, height, file.size(), &length), 0);
    // Cut to the length that the conversion reports, because tests send file.size() as the size of
    // the picture.
    file.resize(length);
    return file;
}

} // namespace

TEST_F(Sources, StillPictureStaysBesideALiveOne)
{
    constexpr u32 bmp = 2;
    // The marker lies low and to the right, clear of window 1 at 40, 20.
    show({0.7, 0.7, 0.1, 0.1});
    start(wholePanel(), window(1, 40, 20, 160, 80));
    showCamera(0);
    showCamera(1);
    // Sends a still picture for window 1. A BMP goes with a width and height of 0, as it brings
    // its own.
    auto still = [&](u32 format, u32 w, u32 h, const std::vector<u8> &data) {
        return host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0,
                         DISP_NOSIGNAL_PRM{1, 1, format, w, h, data.data(), u32(data.size())});
    };
    auto isShown = [](u8 luma, const Bounds &place) {
        return waitUntil(
            [&] { return find(board::panel(0), luma - 3, luma + 3).isNear(place, 3); });
    };
    // True once more than five further pictures were shown. The live window 0 provides them, so a
    // still picture must not hold it up.
    auto goesOn = [] {
        const u32 count = board::displayState(0).shownCount;
        return waitUntil([&] { return board::displayState(0).shownCount > count + 5; });
    };

    ASSERT_EQ(still(bmp, 0, 0, makeBmp(64, 32, 100, 230)), 0);
    // Stretched over the 160 x 80 window, with the darker half still on the left: columns 40 to
    // 119 dark, 120 to 199 bright.
    EXPECT_TRUE(isShown(100, {40, 20, 119, 99}));
    EXPECT_TRUE(isShown(230, {120, 20, 199, 99}));
    ASSERT_EQ(still(0, 90, 50, makeStill(90, 50, 120, 210)), 0) << "another size";
    EXPECT_TRUE(isShown(210, {120, 20, 199, 99}));
    EXPECT_TRUE(goesOn());
    // Asked again after further live pictures, which must not have replaced the still one.
    EXPECT_TRUE(isShown(210, {120, 20, 199, 99}));

    EXPECT_EQ(still(bmp, 0, 0, {}), -1);
    EXPECT_EQ(still(bmp, 0, 0, makeStill(64, 32, 0, 0)), -1) << "no BMP";
    // Claims 4000 x 4000, which would be 24000000 bytes, but brings 384.
    EXPECT_EQ(still(0, 4000, 4000, makeStill(16, 16, 0, 0)), -1);
    // The first member is 1 to show and 0 to take away; 2 is refused.
    EXPECT_EQ(
        host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, DISP_NOSIGNAL_PRM{2, 1, 0, 0, 0, nullptr, 0}), -1);
    EXPECT_TRUE(isShown(210, {120, 20, 199, 99})) << "is still there";

    // Takes the still picture away, after which live pictures go on.
    ASSERT_EQ(
        host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, DISP_NOSIGNAL_PRM{0, 1, 0, 0, 0, nullptr, 0}), 0);
    EXPECT_TRUE(waitUntil([] { return !find(board::panel(0), 207, 213).isThere(); }));
    EXPECT_TRUE(goesOn());
    EXPECT_TRUE(findMarker().isThere());
}

// --- Decoders ------------------------------------------------------------------------------------

namespace {

/** A decoder that always has the same picture, and counts where it is. */
struct Decoder {
    // Lends the same picture each time. With hasPicture off it fails and counts nothing, so taken
    // stays the number of pictures lent and not yet given back.
    static i32 get(VDEC_CHAN_HANDLE *, SAL_FRAME_BUF *frame)
    {
        if (!hasPicture)
            return -1;
        frame->pVideoFrame = picture->buf.pVideoFrame;
        taken++;
        return 0;
    }
    static i32 put(VDEC_CHAN_HANDLE *, SAL_FRAME_BUF *)
    {
        taken--;
        return 0;
    }
    // Keeps the size that the display asks for, so that a test can compare it with the window.
    static i32 set(VDEC_CHAN_HANDLE *, const DUP_CMD_PRM *prm)
    {
        size = *static_cast<const DUP_OUT_RES *>(prm->pData);
        return 0;
    }

    // Static, because the callbacks are plain functions that are not told which Decoder they
    // belong to.
    static inline const TestFrame *picture;
    static inline bool hasPicture = true;
    static inline i32 taken;
    static inline DUP_OUT_RES size;

    // The last member, 1, goes with demux[1], which the first test below sets up.
    VDEC_DRV_OBJ obj = {1, VDEC_KIND_PLAT_H264, 1};
    // Points to obj in the same object, so a copy would still refer to the original. A Decoder has
    // to outlive its use by a channel.
    VDEC_CHAN_HANDLE handle = {DUP_OPS_FLAG_QUE, get, put, nullptr, set, &obj};
};

} // namespace

TEST_F(Sources, TakeThePicturesOfADecoder)
{
    start(wholePanel());
    const TestFrame picture(320, 480, {marker, 128, 128});
    Decoder decoder;
    Decoder::picture = &picture;
    DISP_CHN &chn = channel(0);
    // Held to the end, because the test itself makes the calls that process the channel.
    std::lock_guard guard(chn.chnMutexHdl);
    chn.stInModule.pVdecHandle = &decoder.handle;
    ASSERT_EQ(Disp_drvSetChnVdec(&chn), 0);
    EXPECT_EQ(Decoder::size.width, chn.stVoRegion.width);

    VDEC_DEMUX_OBJ &stream = g_stVdecObjCommon.demux[1];
    stream.uiDecMode = VDEC_DEC_MODE_FILE;
    EXPECT_EQ(Disp_drvModeProcessVdec(&chn), 0);
    // The call shows the picture before it returns, so no wait is needed.
    EXPECT_TRUE(findMarker().isThere());
    const u32 count = board::displayState(0).shownCount;
    // With this type the call succeeds but shows nothing new: the count stands still, and the
    // picture already on the panel is the one still held.
    stream.streamType = 1;
    EXPECT_EQ(Disp_drvModeProcessVdec(&chn), 0);
    EXPECT_EQ(board::displayState(0).shownCount, count) << "hidden";
    EXPECT_EQ(Decoder::taken, 1) << "the one that is seen";
    stream.streamType = 2;
    // When pushing or rotating fails, the error has to reach the caller.
    for (const char *call : {"hd_videoout_push_in_buf", "hd_gfx_rotate"}) {
        board::failNext(call);
        EXPECT_EQ(Disp_drvModeProcessVdec(&chn), -1) << call;
    }
    Decoder::hasPicture = false;
    EXPECT_NE(Disp_drvModeProcessVdec(&chn), 0);
    // A decoder without a picture leaves the last one on the panel, so that one may not be given
    // back yet. Disp_drvForgetVdec() returns it.
    EXPECT_EQ(Decoder::taken, 1) << "the last one stays";
    EXPECT_EQ(Disp_drvForgetVdec(&chn), 0);
    EXPECT_EQ(Decoder::taken, 0);
    chn.stInModule.pVdecHandle = nullptr;
}

TEST_F(Sources, DecoderCanPause)
{
    start(wholePanel());
    const TestFrame picture(320, 480, {marker, 128, 128});
    Decoder decoder;
    Decoder::picture = &picture;
    DISP_CHN &chn = channel(0);
    // Runs a driver function under the channel's lock and lets go of it between calls, so the
    // display can work while the test waits.
    auto call = [&](auto function, auto... args) {
        std::lock_guard turn(chn.chnMutexHdl);
        return function(&chn, args...);
    };
    EXPECT_EQ(call(Disp_drvStartCheckInModuleVdec), -1) << "there is none";
    {
        std::lock_guard turn(chn.chnMutexHdl);
        chn.stInModule.enable = 1;
        chn.stInModule.modId = SYSTEM_MOD_ID_VDEC;
        chn.stInModule.createFlags = DUP_OPS_FLAG_QUE;
        chn.stInModule.pVdecHandle = &decoder.handle;
    }
    // Twice, since a start has to work after a stop as well.
    for (u32 i = 0; i < 2; i++) {
        EXPECT_EQ(call(Disp_drvStartCheckInModuleVdec), 0);
        EXPECT_TRUE(waitUntil([] { return findMarker().isThere(); }));
        EXPECT_EQ(call(Disp_drvStopCheckInModuleVdec), 0);
        EXPECT_FALSE(board::displayState(0).isRunning);
        // After the stop no picture of the decoder may be held, whatever was fetched before.
        EXPECT_EQ(Decoder::taken, 0);
    }
    {
        std::lock_guard turn(chn.chnMutexHdl);
        // Drops the local decoder before the real one is asked for.
        chn.stInModule = {};
    }

    ASSERT_EQ(Vdec_drvCreate(0), 0);
    EXPECT_EQ(call(Disp_drvGetHandleVdec, 0), 0);
    EXPECT_EQ(call(Disp_drvGetHandleVdec, 0), -1) << "has one";
    // With 0 as its first number the call keeps the decoder, and with 1 it releases it; dec_cnt
    // follows from 1 to 0.
    EXPECT_EQ(call(Disp_drvProcLastVdec, 0, 0), DISP_LAST_SOURCE_KEPT);
    EXPECT_EQ(g_stDspStatus.dec_cnt, 1U);
    EXPECT_EQ(call(Disp_drvProcLastVdec, 1, 0), DISP_LAST_SOURCE_RELEASED);
    EXPECT_EQ(g_stDspStatus.dec_cnt, 0U);
}

// --- Thermal view --------------------------------------------------------------------------------

TEST_F(Sources, ThermalPictureIsMirroredAndPlacedWhereTheHostWants)
{
    const std::vector<u8> file = makeBmp(100, 34, 80, 200);
    const DISP_THERMO_PRM good = {.enable = 1,
                                  .showType = DISP_THERMO_SHOW_BOTH,
                                  .uiAddr = file.data(),
                                  .uiSize = u32(file.size()),
                                  .wlX = 0,
                                  .wlY = 0,
                                  .wlW = 304,
                                  .wlH = 1024,
                                  .thermoX = 400,
                                  .thermoY = 100,
                                  .thermoW = 200,
                                  .thermoH = 300,
                                  .mark = {0, 0, 0.1, 1}};
    start(wholePanel());
    const DISP_THERMO &thermo = channel(0).thermo;
    host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, good);
    // A reference to the channel's own buffer, so the checks after the next command see that
    // command's picture.
    const SAL_FRAME_BUF &frame = thermo.stThermoFrameBuf;
    // The width is cut from 100 to 96, the height stays.
    ASSERT_EQ(frame.width, 96U);
    ASSERT_EQ(frame.height, 34U);
    const u8 *line = frame.virAddr[0] + 20 * frame.stride[0];
    // Mirrored, the brighter right half comes first. The edge is still at column 50, so the four
    // missing columns were cut off and the picture was not scaled.
    EXPECT_NEAR(line[0], 200, 3);
    EXPECT_NEAR(line[49], 200, 3);
    EXPECT_NEAR(line[50], 80, 3);
    // The mark covers the left tenth, columns 0 to 9 of 100. Mirrored these are 90 to 99, so 90 is
    // the first marked one.
    EXPECT_EQ(line[90], 255) << "marked";
    // The host asks for 400 to 599, which touches the right edge of a 600 wide panel. Measured
    // from there that is 0, and the unit's steps make it 592 - 392 - 192 = 8.
    EXPECT_EQ(thermo.stThermoRect.left, 592U - 392 - 192) << "from the right, in the unit's steps";
    EXPECT_EQ(thermo.stThermoRect.top, 100U);
    EXPECT_EQ(thermo.stThermoRect.height, 300U);

    const std::vector<u8> odd = makeBmp(131, 37, 80, 200);
    DISP_THERMO_PRM next = good;
    next.uiAddr = odd.data();
    next.uiSize = odd.size();
    host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, next);
    EXPECT_EQ(frame.width, 128U);
    // Odd sizes: 131 becomes 128 wide, and row 35 of 37 still begins with the mirrored right half.
    EXPECT_NEAR(frame.virAddr[0][35 * frame.stride[0]], 200, 3);

    // Changes one copy of the good settings and expects a refusal that leaves the old rectangle in
    // place. Some changes also set thermoY to 0, so that a half applied command would show in the
    // top edge.
    auto isRefused = [&](auto change) {
        DISP_THERMO_PRM prm = good;
        change(prm);
        return host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm) == -1 &&
               thermo.stThermoRect.top == good.thermoY;
    };
    EXPECT_TRUE(isRefused([](auto &prm) { prm.uiAddr = nullptr; }));
    EXPECT_TRUE(isRefused([](auto &prm) { prm.uiSize = 204801; }));
    EXPECT_TRUE(isRefused([](auto &prm) { prm.uiSize = 20; })) << "no picture";
    EXPECT_TRUE(isRefused([](auto &prm) {
        prm.thermoY = 0;
        prm.thermoW = 0;
    }));
    EXPECT_TRUE(isRefused([](auto &prm) {
        prm.thermoY = 0;
        // In 32 bits 0xFFFFFFF0 + 200 wraps around to 184, which would seem to fit on the panel. A
        // check of the sum alone would let it pass.
        prm.thermoX = 0xFFFFFFF0;
    }));
    EXPECT_TRUE(isRefused([](auto &prm) {
        prm.thermoY = 0;
        // Two rows more than the panel's 1024.
        prm.wlH = 1026;
    }));
}

TEST_F(Sources, ThermalPictureStandsBesideTheLiveOne)
{
    // The whole scene has the marker's luma, so its bounds on the panel are those of the live
    // part.
    show({0, 0, 1, 1});
    start(wholePanel());
    showCamera();
    // One luma throughout, 220, which the live picture does not have. Being mirrored makes no
    // difference to it.
    const std::vector<u8> file = makeBmp(96, 64, 220, 220);
    DISP_THERMO_PRM prm = {.enable = 1,
                           .showType = DISP_THERMO_SHOW_BOTH,
                           .uiAddr = file.data(),
                           .uiSize = u32(file.size()),
                           .wlX = 0,
                           .wlY = 200,
                           .wlW = 304,
                           .wlH = 400,
                           .thermoX = 400,
                           .thermoY = 100,
                           .thermoW = 160,
                           .thermoH = 300,
                           .mark = {}};
    // Both parts have to be right in the same snapshot. The tolerance of 16 leaves room for the
    // steps in which they are placed.
    auto shows = [](const Bounds &live, const Bounds &thermal) {
        return waitUntil([&] {
            const board::PanelPicture panel = board::panel(0);
            return find(panel, marker - 10, marker + 10).isNear(live, 16) &&
                   find(panel, 210, 230).isNear(thermal, 16);
        });
    };
    // An empty Bounds stands for no thermal picture; find() returns the same when nothing matches.
    constexpr Bounds whole = {0, 0, 599, 1023}, none;
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm), 0);
    // 304 x 400 at 0, 200 ends at column 303 and row 599; 160 x 300 at 400, 100 ends at 559 and
    // 399.
    EXPECT_TRUE(shows({0, 200, 303, 599}, {400, 100, 559, 399}));
    SAL_CROP live = {};
    EXPECT_EQ(Disp_drvThermoGetWlRect(0, &live), 0);
    EXPECT_EQ(live.top, 200U);
    EXPECT_EQ(live.width, 304U);
    prm.thermoY = 600;
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm), 0);
    EXPECT_TRUE(shows({0, 200, 303, 599}, {400, 600, 559, 899}));

    // Starts like a PNG, but zeros fill the rest of its 64 bytes, so there is no picture to take
    // from it.
    DISP_THERMO_PRM broken = prm;
    std::vector<u8> png = {0x89, 'P', 'N', 'G', 13, 10, 26, 10,  0, 0, 0, 13,
                           'I',  'H', 'D', 'R', 0,  0,  0,  200, 0, 0, 0, 100};
    png.resize(64);
    broken.uiAddr = png.data();
    broken.uiSize = png.size();
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, broken), -1);
    const u32 count = board::displayState(0).shownCount;
    // Lets further pictures pass, as damage from the refused command might show only with the next
    // one.
    EXPECT_TRUE(waitUntil([&] { return board::displayState(0).shownCount > count + 2; }));
    EXPECT_TRUE(shows({0, 200, 303, 599}, {400, 600, 559, 899})) << "the last one stays";

    // When the change of view fails midway, the live picture takes the whole panel. The same
    // command then succeeds, so the failure leaves nothing behind that blocks it.
    board::failNext("hd_videoproc_stop");
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm), -10);
    EXPECT_TRUE(shows(whole, none)) << "live alone";
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm), 0);
    EXPECT_TRUE(shows({0, 200, 303, 599}, {400, 600, 559, 899}));
    prm.enable = 0;
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm), 0);
    // Without the thermal view there is no rectangle for the live part to report.
    EXPECT_EQ(Disp_drvThermoGetWlRect(0, &live), -1);
    EXPECT_TRUE(shows(whole, none));
}

TEST_F(Sources, ThermalPictureComesFromAnyJpeg)
{
    constexpr u8 luma = 200;
    const auto view = [&](const test::Bytes &file) {
        return host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0,
                         DISP_THERMO_PRM{.enable = 1,
                                         .showType = DISP_THERMO_SHOW_THERMAL,
                                         .uiAddr = file.data(),
                                         .uiSize = u32(file.size()),
                                         .wlX = 0,
                                         .wlY = 0,
                                         .wlW = 0,
                                         .wlH = 0,
                                         .thermoX = 0,
                                         .thermoY = 0,
                                         .thermoW = 400,
                                         .thermoH = 400,
                                         .mark = {}});
    };
    const SAL_FRAME_BUF &frame = channel(0).thermo.stThermoFrameBuf;
    // Baseline and progressive files. The sampling byte has the horizontal factor of luma in its
    // upper half and the vertical one in its lower: with chroma at 0x11 these are 4:2:0, 4:2:2 and
    // 4:4:4. The heights are no multiples of 16, so the blocks at the lower edge are partly
    // filled.
    for (bool isProgressive : {false, true})
        for (u8 sampling : {0x22, 0x21, 0x11})
            for (auto [width, height] : {std::pair(80, 60), {160, 120}, {200, 150}}) {
                const test::JpegLayout layout = {
                    u32(width), u32(height), {sampling, 0x11, 0x11}, isProgressive};
                const test::Bytes file = test::makeJpeg(layout, [](u32, u32) {
                    return std::vector<u8>{luma, 128, 128};
                });
                EXPECT_EQ(view(file), 0) << width << ", " << +sampling << ", " << isProgressive;
                // The height is kept as it is, while the width may be cut, as 100 was to 96 in the
                // test of the placement.
                EXPECT_EQ(frame.height, u32(height));
                EXPECT_NEAR(frame.virAddr[0][0], luma, 2);
            }

    test::Bytes huge = test::makeJpeg({64, 64, {0x11}}, [](u32, u32) { return test::Bytes{9}; });
    const u8 frameHeader[] = {0xFF, 0xC0};
    // After the two bytes of the marker come two of length and one of precision, then height and
    // width with two each. Filling these four with 0xFF claims 65535 x 65535 pixels.
    auto size = std::ranges::search(huge, frameHeader).begin() + 5;
    std::fill_n(size, 4, 0xFF);
    const u32 memory = SAL_memTotalLen();
    EXPECT_EQ(view(huge), -1);
    // The size has to be refused before memory is reserved for it, which would be over 4 billion
    // pixels.
    EXPECT_EQ(SAL_memTotalLen(), memory) << "asks for no room";
}

TEST_F(Sources, BoxesLieAroundFacesBesideAThermalPicture)
{
    showFaces({0.4, 0.4, 0.2, 0.2});
    // A luma of 20 counts neither as the face nor as its box.
    const std::vector<u8> file = makeBmp(96, 64, 20, 20);
    const DISP_THERMO_PRM prm = {.enable = 1,
                                 .showType = DISP_THERMO_SHOW_BOTH,
                                 .uiAddr = file.data(),
                                 .uiSize = u32(file.size()),
                                 .wlX = 200,
                                 .wlY = 200,
                                 .wlW = 400,
                                 .wlH = 800,
                                 .thermoX = 0,
                                 .thermoY = 0,
                                 .thermoW = 160,
                                 .thermoH = 160,
                                 .mark = {}};
    // Sent before a window is open, so the start below has to take the view over.
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_THERMO_PARAM, 0, prm), 0);
    start(wholePanel());
    showCamera(0, 1);
    expectBox("whole panel");
    // The live part now lies inside a smaller window, and the box has to follow both placements.
    start(window(0, 100, 300, 400, 700));
    expectBox("small window");
}
