// One UVC camera over V4L2: MJPEG frames in buffers of our own, which the driver fills in turn.
#include "capture/usb/vi_usb_camera.h"

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <utility>

#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/board_driver.h"

// Opens a V4L2 node, agrees on MJPEG and a frame rate, and copies each filled buffer into the
// caller's frame. The calls build on one another through one global record: the check of the node
// stores its name, opening stores the descriptor, the initialisation makes the buffers, and the
// start queues them and turns the stream on. Reading then takes a buffer from the driver, copies
// it and queues it again. The record has no lock, so these calls belong in one thread at a time.
// The power reset and the saving of a JPEG stand apart from this sequence.
LOG_SOURCE("DSP", "vi_usbCamera");

// The driver's records contain times: with 64-bit ones the requests would have other codes.
static_assert(VIDIOC_QBUF == 0xC044560F);

extern "C" {
// Null except while vi_usbCam_saveJpeg is writing.
FILE *f_dec; // the JPEG that is being saved
}

namespace {

// While one buffer is being copied, the driver needs another to fill.
constexpr u32 leastBuffers = 2;
constexpr u32 frameWaitMs = 2000;
constexpr char usbPowerNode[] = "/dev/DDM/misc";
constexpr u32 powerOffMs = 500;
constexpr u32 powerOnMs = 1500;

// The length is the size allocated, not the number of bytes in a frame.
struct UsbCamBuffer {
    u8 *start;
    u32 length;
};

// Size, rate and number of buffers are what the camera is asked for; the driver may settle on
// others. An fd of -1 means that no device is open.
struct UsbCamCtrl {
    char devName[32];
    u32 width = 1600;
    u32 height = 1200;
    u32 fps = 100;
    i32 fd = -1;
    u32 reqCount = 4;
    UsbCamBuffer *buffers; // outlive the node; made anew when the next one needs others
    // Counts only buffers that have their memory; freeBuffers and the check of the driver's index
    // rely on that.
    u32 n_buffers;
};
UsbCamCtrl g_stUsbCamCtrl;

bool skipsNextJpeg; // every second save request only asks for the next one

// A signal can interrupt the request, which is then repeated. Any other failure returns -1 with
// errno left for the caller's log.
i32 VI_usbCam_xioctl(i32 fd, u32 request, void *record)
{
    i32 result;
    do
        result = ioctl(fd, request, record);
    while (result == -1 && errno == EINTR);
    return result;
}

bool startsWith(const u8 *text, const char *start)
{
    return strncmp(reinterpret_cast<const char *>(text), start, strlen(start)) == 0;
}

// Both the driver and the beginning of the card's name must match, so whatever follows the listed
// beginning makes no difference.
bool isAccepted(const v4l2_capability &camera)
{
    return startsWith(camera.driver, "uvcvideo") &&
           (startsWith(camera.card, "C922 Pro Stream Webca") || startsWith(camera.card, "5M AF"));
}

// The type and memory kind have to agree with those in VIDIOC_REQBUFS, so queueing and dequeueing
// both begin with this record.
v4l2_buffer describeBuffer(u32 index)
{
    v4l2_buffer buffer = {};
    buffer.index = index;
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_USERPTR;
    return buffer;
}

// With user pointers the driver learns address and length from each queueing. The buffer belongs
// to the driver from then until it is dequeued.
i32 queueBuffer(u32 index)
{
    v4l2_buffer buffer = describeBuffer(index);
    buffer.m.userptr = reinterpret_cast<uintptr_t>(g_stUsbCamCtrl.buffers[index].start);
    buffer.length = g_stUsbCamCtrl.buffers[index].length;
    return VI_usbCam_xioctl(g_stUsbCamCtrl.fd, VIDIOC_QBUF, &buffer);
}

// The array goes last, since it holds the addresses of the buffers. It may be only partly filled:
// n_buffers says how far.
void freeBuffers()
{
    for (u32 i = 0; i < g_stUsbCamCtrl.n_buffers; i++)
        SAL_allocMemFree(g_stUsbCamCtrl.buffers[i].start);
    SAL_allocMemFree(g_stUsbCamCtrl.buffers);
    g_stUsbCamCtrl.buffers = nullptr;
    g_stUsbCamCtrl.n_buffers = 0;
}

i32 VI_usbCam_init_buffers(u32 count, u32 size)
{
    UsbCamCtrl &ctrl = g_stUsbCamCtrl;
    // One length stands for all, because the buffers are made in one size. A camera that comes
    // back with the same count and size gets the old buffers again.
    if (ctrl.buffers && ctrl.n_buffers == count && ctrl.buffers[0].length == size)
        return 0;
    freeBuffers();
    ctrl.buffers =
        static_cast<UsbCamBuffer *>(SAL_memAlloc(sizeof(UsbCamBuffer) * count, "UsbCam"));
    LOG_WARN("after malloc g_stUsbCamCtrl.buffers:%p", ctrl.buffers);
    // The condition also covers an array that couldn't be allocated: the loop doesn't run, and
    // n_buffers stays 0.
    for (u32 i = 0; ctrl.buffers && i < count; i++) {
        ctrl.buffers[i] = {static_cast<u8 *>(SAL_memAlloc(size, "UsbCam")), size};
        if (!ctrl.buffers[i].start)
            break;
        ctrl.n_buffers++;
        LOG_WARN("init_userp g_stUsbCamCtrl.buffers[%d].start:%p", i, ctrl.buffers[i].start);
    }
    // If the third of four buffers fails, n_buffers is 2, and exactly those two are freed along
    // with the array.
    if (ctrl.n_buffers < count) {
        fprintf(stderr, "Out of memory\n");
        freeBuffers();
        return -1;
    }
    return 0;
}

i32 VI_usbCam_init_userptr(u32 size)
{
    v4l2_requestbuffers request = {};
    request.count = g_stUsbCamCtrl.reqCount;
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_USERPTR;
    if (VI_usbCam_xioctl(g_stUsbCamCtrl.fd, VIDIOC_REQBUFS, &request) != 0) {
        const char *problem =
            errno == EINVAL ? "does not support user pointer i/o!" : "VIDIOC_REQBUFS err!";
        fprintf(stderr, "%s: %d, %s\n", problem, errno, strerror(errno));
        return -1;
    }
    // The driver may have changed the count, so the buffers are made by its answer and not by
    // reqCount.
    LOG_INFO("VIDIOC_REQBUFS req.count:%d", request.count);
    if (request.count < leastBuffers) {
        LOG_ERROR("Insufficient buffer memory! req.count:%d/n", request.count);
        return -1;
    }
    return VI_usbCam_init_buffers(request.count, size);
}

} // namespace

// The name is stored before the checks, so devName holds the last node tried, even one that was
// refused.
i32 VI_usbCam_isCharNode(const char *nodeName)
{
    dsp::copyText(g_stUsbCamCtrl.devName, nodeName);
    struct stat status;
    if (stat(nodeName, &status) != 0) {
        LOG_DEBUG("Node '%s' do not exist: %d, %s", nodeName, errno, strerror(errno));
        return -1;
    }
    if (!S_ISCHR(status.st_mode)) {
        LOG_ERROR("Node '%s' is no devicen", nodeName);
        return -1;
    }
    return 0;
}

i32 VI_usbCam_openDev()
{
    const char *name = g_stUsbCamCtrl.devName;
    // Without blocking, a dequeue returns at once when no frame is ready; the waiting, with its
    // limit, is done in VI_usbCam_check_files.
    i32 fd = open(name, O_RDWR | O_NONBLOCK);
    if (fd < 0) {
        LOG_ERROR("Cannot open '%s': %d, %s", name, errno, strerror(errno));
        return -1;
    }
    // The descriptor stays local until all checks have passed, and each refusal closes it. The
    // global record thus never holds a node that was turned down.
    dsp::Cleanup closeNode([&] { close(fd); });

    v4l2_capability camera;
    memset(&camera, 0xFF, sizeof(camera));
    if (VI_usbCam_xioctl(fd, VIDIOC_QUERYCAP, &camera) != 0) {
        LOG_ERROR("VIDIOC_QUERYCAP err, not support v4l2!:%d, %s", errno, strerror(errno));
        return -1;
    }
    LOG_INFO("the plugged USB Camera device is:%s", camera.card);
    if (!(camera.capabilities & V4L2_CAP_VIDEO_CAPTURE)) {
        LOG_ERROR("dev 1 is not capture device");
        return -1;
    }
    // Streaming is the kind of I/O that the queued buffers need.
    if (!(camera.capabilities & V4L2_CAP_STREAMING)) {
        LOG_ERROR("this dev doesn't support streaming i/o");
        return -1;
    }
    if (!isAccepted(camera)) {
        LOG_ERROR("%s is a dev that we not supported! fd:%d", camera.card, fd);
        return -1;
    }
    LOG_INFO("open Success fd:%d |%s|%s|%s|%s|", fd, name, name, camera.bus_info, camera.card);
    closeNode.dismiss();
    g_stUsbCamCtrl.fd = fd;
    return 0;
}

// Format first, then rate, then buffers: their size comes from the format that the driver has
// answered with.
i32 VI_usbCam_init_device()
{
    UsbCamCtrl &ctrl = g_stUsbCamCtrl;
    LOG_WARN("set usb camera resolution: width:%d height:%d!", ctrl.width, ctrl.height);
    v4l2_format format = {};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.width = ctrl.width;
    format.fmt.pix.height = ctrl.height;
    format.fmt.pix.pixelformat = V4L2_PIX_FMT_MJPEG;
    format.fmt.pix.field = V4L2_FIELD_INTERLACED;
    if (i32 result = VI_usbCam_xioctl(ctrl.fd, VIDIOC_S_FMT, &format)) {
        LOG_ERROR("fd:%d set VIDIOC_S_FMT fail!:%d %s", ctrl.fd, errno, strerror(errno));
        return result;
    }
    // Some drivers report too little, or nothing.
    u32 lineLength = std::max(format.fmt.pix.bytesperline, format.fmt.pix.width * 2);
    // If the driver reports 1600 x 1200 but zero for both sizes, a line counts as 3200 bytes and
    // the picture as 3,840,000. Larger values from the driver win.
    u32 pictureSize = std::max(format.fmt.pix.sizeimage, format.fmt.pix.height * lineLength);

    v4l2_streamparm rate = {};
    rate.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    // A time per frame, not a rate: 1/100 of a second asks for 100 frames per second.
    rate.parm.capture.timeperframe = {1, ctrl.fps};
    if (i32 result = VI_usbCam_xioctl(ctrl.fd, VIDIOC_S_PARM, &rate)) {
        LOG_ERROR("VIDIOC_S_PARM");
        return result;
    }
    // Asks for the rate that is really in force, as the driver may choose another. It only goes to
    // the log.
    rate = {};
    rate.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (i32 result = VI_usbCam_xioctl(ctrl.fd, VIDIOC_G_PARM, &rate)) {
        LOG_ERROR("VIDIOC_G_PARM");
        return result;
    }
    LOG_WARN("we set fps:%d ,but get real fps:%d", ctrl.fps,
             rate.parm.capture.timeperframe.denominator);

    if (VI_usbCam_init_userptr(pictureSize) != 0) {
        LOG_ERROR("VI_usbCam_init_userptr err!");
        return -1;
    }
    return 0;
}

// All buffers are queued before the stream is turned on, so the driver has somewhere to put the
// first frames. On a failure the caller has to close the device.
i32 VI_usbCam_start_capturing()
{
    UsbCamCtrl &ctrl = g_stUsbCamCtrl;
    LOG_INFO("g_stUsbCamCtrl.n_buffers:%d", ctrl.n_buffers);
    for (u32 i = 0; i < ctrl.n_buffers; i++) {
        if (i32 result = queueBuffer(i)) {
            LOG_ERROR("VIDIOC_QBUF err! fd:%d err: %d %s", ctrl.fd, errno, strerror(errno));
            return result;
        }
    }
    u32 type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    i32 result = VI_usbCam_xioctl(ctrl.fd, VIDIOC_STREAMON, &type);
    if (result != 0)
        LOG_ERROR("VIDIOC_STREAMON");
    return result;
}

i32 VI_usbCam_check_files()
{
    i32 result = SAL_mselect(g_stUsbCamCtrl.fd, frameWaitMs);
    // Zero counts as a failure just like a negative answer, so a camera that sends nothing for two
    // seconds costs the reader one error.
    if (result <= 0) {
        LOG_ERROR("select fail ret = %d!", result);
        return -1;
    }
    return 0;
}

i32 VI_usbCam_read_frame(SAL_FRAME_BUF **ppFrame)
{
    UsbCamCtrl &ctrl = g_stUsbCamCtrl;
    if (VI_usbCam_check_files() != 0) {
        LOG_ERROR("VI_usbCam_check_files errr!");
        return -1;
    }
    // The index 0 is only a placeholder; VIDIOC_DQBUF replaces it with that of the filled buffer.
    v4l2_buffer filled = describeBuffer(0);
    if (VI_usbCam_xioctl(ctrl.fd, VIDIOC_DQBUF, &filled) != 0) {
        LOG_ERROR("fd:%d VIDIOC_DQBUF!err:%s", ctrl.fd, strerror(errno));
        return -1;
    }
    // Checked before the index reaches the array.
    if (filled.index >= ctrl.n_buffers) {
        LOG_ERROR("fd:%d VIDIOC_DQBUF!err:index %d", ctrl.fd, filled.index);
        return -1;
    }

    SAL_FRAME_BUF &frame = **ppFrame;
    const UsbCamBuffer &buffer = ctrl.buffers[filled.index];
    // bufLen is still the room in the caller's frame here. With 4,147,200 bytes there and a buffer
    // of 3,840,000, the smaller one is the limit.
    bool fits = filled.bytesused <= std::min(frame.bufLen, buffer.length);
    if (fits) {
        memcpy(frame.virAddr[0], buffer.start, filled.bytesused);
        frame.bufLen = filled.bytesused;
    } else {
        LOG_ERROR("frame too large: %d", filled.bytesused);
    }
    // Queued only after the copy, because the driver may overwrite it from then on. A frame that
    // is too large goes back too; otherwise each would cost the driver a buffer until none was
    // left.
    if (queueBuffer(filled.index) != 0) {
        LOG_ERROR("fd:%d VIDIOC_QBUF err! :%d  %s", ctrl.fd, errno, strerror(errno));
        return -1;
    }
    return fits ? 0 : -1;
}

i32 VI_usbCam_stop_capturing()
{
    // With no device open there is nothing to stop, so this may be called after a search that
    // found nothing.
    if (g_stUsbCamCtrl.fd < 0)
        return 0;
    u32 type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    // VIDIOC_STREAMOFF also takes all buffers off the driver's queues, which is why each start
    // queues them anew.
    i32 result = VI_usbCam_xioctl(g_stUsbCamCtrl.fd, VIDIOC_STREAMOFF, &type);
    if (result != 0)
        LOG_ERROR("VIDIOC_STREAMOFF :%d %s", errno, strerror(errno));
    return result;
}

i32 VI_usbCam_closeDev()
{
    if (g_stUsbCamCtrl.fd >= 0 && close(g_stUsbCamCtrl.fd) != 0)
        LOG_ERROR("close fd err!");
    // Cleared even if the closing failed, so the same number isn't closed a second time, when it
    // might belong to another file.
    g_stUsbCamCtrl.fd = -1;
    return 0;
}

// Blocks the caller for about two seconds, 500 ms without power and 1500 ms after it is back, and
// doesn't notice a stop meanwhile.
i32 VI_usbCam_PowerReset()
{
    LOG_WARN("resetting USB power...!");
    i32 fd = open(usbPowerNode, O_RDWR);
    if (fd < 0) {
        LOG_ERROR("Open %s failed!", usbPowerNode);
        return -1;
    }
    dsp::Cleanup closeNode([&] { close(fd); });
    constexpr struct {
        DDM_MISC power;
        u32 waitMs;
    } steps[] = {{{0, 0, {}}, powerOffMs}, {{0, 1, {}}, powerOnMs}};
    // Runs in the order of the array; a step that is refused ends the reset without its wait.
    for (auto step : steps) {
        if (i32 result = ioctl(fd, DDM_IOC_MISC_USB_POWER, &step.power)) {
            LOG_ERROR("DDM_IOC_MISC_USB_POWER failed!");
            return result;
        }
        SAL_msleep(step.waitMs);
    }
    return 0;
}

i32 vi_usbCam_saveJpeg(const void *buf, u32 size, u32 width, u32 height)
{
    if (!buf || size == 0) {
        LOG_ERROR("params err!");
        return -1;
    }
    LOG_INFO("ready to save usb jpeg!");
    // Returns the old flag and flips it: the first request finds false and writes a file, the
    // second finds true and returns 0 without one, the third writes again.
    if (std::exchange(skipsNextJpeg, !skipsNextJpeg))
        return 0;

    char name[64], path[96];
    // The name depends on the size alone, usb_saved_1600_1200_1.jpeg for example, so a later
    // picture of the same size replaces the earlier one.
    snprintf(name, sizeof(name), "usb_saved_%d_%d_%d.jpeg", width, height, 1);
    snprintf(path, sizeof(path), "/mnt/sd/test/%s", name);
    f_dec = fopen(path, "w+");
    if (!f_dec) {
        LOG_ERROR("fail to open %s", path);
        return -1;
    }
    LOG_INFO("open %s SUCCESS!", path);
    // Written as one item of `size` bytes, so the answer is 1 for the whole picture and 0 for
    // anything less.
    size_t written = fwrite(buf, size, 1, f_dec);
    // Closing flushes what is still buffered, so a full card may show only here; that's why its
    // result counts too.
    i32 closed = fclose(f_dec);
    f_dec = nullptr;
    if (written != 1 || closed != 0) {
        LOG_ERROR("fwrite file fail ,ret:%zu", written);
        return -1;
    }
    LOG_WARN("save jpeg >>>>>>>>>> %s!", name);
    return 0;
}
