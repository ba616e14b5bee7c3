// The simulated USB camera behind a V4L2 node: a loop of JPEGs of the scene.
#include <errno.h>
#include <linux/videodev2.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "board/capture/control.h"
#include "board/capture/scene.h"
#include "board/device/nodes.h"
#include "board/video/codec.h"

// The records contain times: with 64-bit ones the requests would have other codes.
static_assert(VIDIOC_QBUF == 0xC044560F);

namespace board {
namespace {

constexpr u32 width = 1600, height = 1200;
constexpr u32 loopLength = 8;
constexpr u32 quality = 80;
constexpr v4l2_fract timePerFrame = {1, 25};
// One 25th of a second; it must agree with timePerFrame, which the driver reports.
constexpr long periodNs = 40'000'000;

std::string nodeOf(i32 number)
{
    return "/dev/video" + std::to_string(number);
}

/** The pictures of the loop, each coded when it is first needed. */
class PictureLoop {
public:
    const std::vector<u8> &at(u32 frame)
    {
        std::vector<u8> &jpeg = pictures_[frame % loopLength];
        // Once coded, a picture is kept, so changes to the scene show just in those of the 8 that
        // were not needed before.
        if (jpeg.empty()) {
            // NV12 needs one and a half bytes for each pixel: 2,880,000 here.
            std::vector<u8> pixels(width * height * 3 / 2);
            Picture picture = pictureOver(pixels.data(), width, height);
            // The time is 0, so the bits along the top edge are all zeros in every picture of the
            // loop.
            paintScene(picture, frame % loopLength, 0, {});
            auto encoder = codecs().makeEncoder({Codec::Jpeg, width, height, quality});
            auto coded = encoder->encode(picture);
            jpeg.assign(coded.begin(), coded.end());
        }
        return jpeg;
    }

private:
    std::vector<u8> pictures_[loopLength];
};

class UsbCamera : public DeviceNode {
public:
    /** The descriptor is a timer: it can be read when a frame is due. */
    int open(int &fd) override
    {
        // Not started yet: nothing becomes readable until VIDIOC_STREAMON sets the timer.
        fd = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
        if (fd < 0)
            return errno;
        std::lock_guard guard(lock_);
        // Remembers which plugging the stream belongs to; request compares it with the current
        // one.
        streams_[fd] = {plugging_, {}};
        return 0;
    }

    void close(int fd) override
    {
        std::lock_guard guard(lock_);
        streams_.erase(fd);
    }

    int request(int fd, u32 code, void *argument) override;

    void plug(i32 number)
    {
        std::lock_guard guard(lock_);
        if (number_ >= 0)
            removeNode(nodeOf(number_));
        number_ = number;
        // Counted when the camera is pulled out as well as when it is put in, so streams opened
        // before end either way, even if it returns under the same number.
        plugging_++;
        if (number_ >= 0)
            addNode(nodeOf(number_), *this);
    }

    void hang()
    {
        std::lock_guard guard(lock_);
        // Keeps the count of power cycles at this moment. As long as the count stays the same,
        // VIDIOC_STREAMON does not start the timer.
        hungSince_ = usbPowerCycles();
        for (auto &[fd, stream] : streams_)
            setTimer(fd, false);
    }

    void set(const UsbCameraSettings &settings)
    {
        std::lock_guard guard(lock_);
        settings_ = settings;
    }

    // Holds for one frame; a second call before that frame replaces the first.
    void answerNext(u32 index, u32 bytesUsed)
    {
        std::lock_guard guard(lock_);
        nextAnswer_ = {index, bytesUsed};
    }

private:
    struct Buffer {
        u32 index;
        u8 *start;
        u32 length;
    };
    struct Stream {
        u32 plugging; // a stream ends when the camera is pulled out
        std::deque<Buffer> buffers;
    };
    struct Answer {
        u32 index;
        u32 bytesUsed;
    };

    static void setTimer(int fd, bool isRunning)
    {
        itimerspec times = {};
        // A first expiry of zero stops the timer. Otherwise the first frame is due after one full
        // period.
        times.it_interval.tv_nsec = times.it_value.tv_nsec = isRunning ? periodNs : 0;
        timerfd_settime(fd, 0, &times, nullptr);
    }

    void describe(v4l2_capability &camera) const;
    int grantBuffers(v4l2_requestbuffers &request) const;
    int fillBuffer(int fd, Stream &stream, v4l2_buffer &filled);

    std::mutex lock_;
    i32 number_ = -1;
    u32 plugging_ = 0;
    std::optional<u32> hungSince_; // power cycles of the USB port
    UsbCameraSettings settings_;
    std::optional<Answer> nextAnswer_;
    std::map<int, Stream> streams_;
    u32 frames_ = 0;
    PictureLoop pictures_;
};

int UsbCamera::request(int fd, u32 code, void *argument)
{
    std::lock_guard guard(lock_);
    // An unknown descriptor gets a new entry with plugging 0, which differs from the current
    // count, as the first plug has already made that 1; so it is answered with ENODEV.
    Stream &stream = streams_[fd];
    if (stream.plugging != plugging_)
        return ENODEV;
    switch (code) {
    case VIDIOC_QUERYCAP:
        describe(*static_cast<v4l2_capability *>(argument));
        return 0;
    case VIDIOC_S_FMT: {
        v4l2_pix_format &format = static_cast<v4l2_format *>(argument)->fmt.pix;
        // The caller's other fields come back unchanged, whatever size or format was asked for;
        // the pictures stay JPEGs of 1600 x 1200.
        format.bytesperline = format.sizeimage = 0;
        return 0;
    }
    case VIDIOC_S_PARM:
    case VIDIOC_G_PARM:
        static_cast<v4l2_streamparm *>(argument)->parm.capture.timeperframe = timePerFrame;
        return 0;
    case VIDIOC_REQBUFS:
        return grantBuffers(*static_cast<v4l2_requestbuffers *>(argument));
    case VIDIOC_QBUF: {
        const auto &buffer = *static_cast<v4l2_buffer *>(argument);
        // Keeps the caller's address without copying anything. The memory must stay valid until
        // the buffer is handed back by VIDIOC_DQBUF or dropped by VIDIOC_STREAMOFF.
        stream.buffers.push_back(
            {buffer.index, reinterpret_cast<u8 *>(buffer.m.userptr), buffer.length});
        return 0;
    }
    case VIDIOC_DQBUF:
        return fillBuffer(fd, stream, *static_cast<v4l2_buffer *>(argument));
    case VIDIOC_STREAMON:
        // Without a hang hungSince_ is empty and differs from any count, so the timer runs. After
        // a hang it runs once the USB power has been cycled.
        setTimer(fd, hungSince_ != usbPowerCycles());
        return 0;
    case VIDIOC_STREAMOFF:
        setTimer(fd, false);
        // Buffers still waiting are forgotten without being filled; the caller has to queue them
        // again.
        stream.buffers.clear();
        return 0;
    }
    return ENOTTY;
}

void UsbCamera::describe(v4l2_capability &camera) const
{
    camera = {};
    strcpy(reinterpret_cast<char *>(camera.driver), "uvcvideo");
    // The record was cleared above and its last byte is left out here, so a long name is cut and
    // still ends with a zero.
    strncpy(reinterpret_cast<char *>(camera.card), settings_.card.c_str(), sizeof(camera.card) - 1);
    strcpy(reinterpret_cast<char *>(camera.bus_info), "usb-1");
    camera.capabilities = settings_.capabilities;
}

int UsbCamera::grantBuffers(v4l2_requestbuffers &request) const
{
    // Just memory of the caller is supported, and a test can refuse that, too.
    if (request.memory != V4L2_MEMORY_USERPTR || !settings_.takesUserMemory)
        return EINVAL;
    // The caller must look at the count that comes back: 40 buffers asked for become 32 with the
    // settings at the start.
    request.count = std::min(request.count, settings_.mostBuffers);
    return 0;
}

int UsbCamera::fillBuffer(int fd, Stream &stream, v4l2_buffer &filled)
{
    u64 due;
    // The queue is checked first, so without a buffer the timer is not read and the descriptor
    // stays readable. Reading takes all expiries since the last read at once: frames missed
    // meanwhile are not made up for. If none is due, the read fails at once.
    if (stream.buffers.empty() || read(fd, &due, sizeof(due)) != sizeof(due))
        return EAGAIN;
    Buffer buffer = stream.buffers.front();
    stream.buffers.pop_front();
    // The count goes on across streams, so a new stream continues the loop where the last one
    // stopped.
    const std::vector<u8> &jpeg = pictures_.at(frames_++);
    filled.index = buffer.index;
    // A buffer that is too small gets the beginning of the JPEG.
    filled.bytesused = std::min<u32>(jpeg.size(), buffer.length);
    memcpy(buffer.start, jpeg.data(), filled.bytesused);
    // The picture is already in its true buffer; just the reported index and size are replaced,
    // and this once.
    if (nextAnswer_) {
        filled.index = nextAnswer_->index;
        filled.bytesused = nextAnswer_->bytesUsed;
        nextAnswer_.reset();
    }
    return 0;
}

// Threads outlive main: never destroyed.
UsbCamera &camera = []() -> UsbCamera & {
    auto *camera = new UsbCamera;
    // Runs before main, so a camera is there at /dev/video0 from the start and addNode must
    // already work by then.
    camera->plug(0);
    return *camera;
}();

} // namespace

void plugUsbCamera(i32 number)
{
    camera.plug(number);
}

void hangUsbCamera()
{
    camera.hang();
}

void setUsbCamera(const UsbCameraSettings &settings)
{
    camera.set(settings);
}

void answerNextUsbFrame(u32 index, u32 bytesUsed)
{
    camera.answerNext(index, bytesUsed);
}

} // namespace board
