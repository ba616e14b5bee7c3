// The decoder unit. On a bound path (USB camera, films) pictures wait for the processing device
// behind; on any other the push decodes into the caller's block and the pull hands it back.
#include "soc/video_decoder.h"

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "board/device/calls.h"
#include "board/memory/blocks.h"
#include "board/memory/clock.h"
#include "board/memory/paths.h"
#include "board/memory/picture.h"
#include "board/processing/binding.h"
#include "board/video/codec.h"
#include "board/video/control.h"
#include "board/video/decoded.h"
#include "board/video/jpeg_header.h"
#include "platform/align.h"

namespace board {
namespace {

constexpr i32 refused = -1;
// Tells a pull that found no picture in time from one that was refused.
constexpr i32 timedOut = -15;
constexpr u32 decoderCount = 5;
// For each path; queue drops the oldest beyond this.
constexpr size_t waitingPictures = 4;
constexpr u32 largestParameterSets = 512;

// Atomic because decodeAsYuv422 sets it without the lock of any path.
std::atomic<bool> givesYuv422 = false;

std::optional<JpegHeader> readBaselineHeader(std::span<const u8> jpeg)
{
    auto header = readJpegHeader(jpeg);
    // A progressive picture is treated like an unreadable one.
    return header && !header->isProgressive ? header : std::nullopt;
}

/** Decodes a whole JPEG, or nothing. */
template <typename Take>
bool decodeJpeg(std::span<const u8> jpeg, const Take &take)
{
    auto header = readBaselineHeader(jpeg);
    auto decoder = codecs().makeDecoder(Codec::Jpeg);
    // Without a readable baseline header nothing is pushed.
    const DecodedPicture *decoded = header && decoder->push(jpeg, 0) ? decoder->pull() : nullptr;
    // The order matters: take runs only for a complete picture of the announced size, so a bad
    // JPEG never reaches the target. When take itself fails, the result is false, too.
    return decoded && decoded->decodedPercent == 100 &&
           isAnnounced(decoded->picture, header->width, header->height, header->components) &&
           take(decoded->picture);
}

/** A picture for the device behind. A JPEG is decoded when the device first needs it. */
class WaitingPicture {
public:
    WaitingPicture(u64 number, u64 timeUs) : number_(number), timeUs_(timeUs) {}
    // Gives back the picture's own reference to its block. A copy would give it back twice, so
    // there are none.
    ~WaitingPicture() { dropBlock(frame_.block); }
    WaitingPicture(const WaitingPicture &) = delete;
    WaitingPicture &operator=(const WaitingPicture &) = delete;

    // Makes a block of the decoded picture's size and fills it as NV12; false when there is no
    // block to be had. It runs at most once for each picture, either before the picture is queued
    // or inside lend.
    bool paint(const Picture &decoded)
    {
        auto picture = makeFrame(frame_, {decoded.width, decoded.height, number_, timeUs_});
        if (picture)
            copyToNv12(decoded, *picture);
        return picture.has_value();
    }
    // To be called before the picture is queued, because lend reads the bytes without the lock of
    // the path.
    void keepJpeg(std::span<const u8> jpeg) { jpeg_.assign(jpeg.begin(), jpeg.end()); }

    u64 number() const { return number_; }

    /** The picture with a reference for the caller; nothing when it could not be decoded. */
    std::optional<SOC_VIDEO_FRAME> lend()
    {
        // Several threads may ask for the same picture: one decodes it and the others wait for it.
        // A failed decode counts as done, too, and is not tried again. Pictures that were painted
        // before they were queued have no JPEG and skip this.
        std::call_once(jpegDecoded_, [&] {
            if (!jpeg_.empty())
                decodeJpeg(jpeg_, [&](const Picture &decoded) { return paint(decoded); });
        });
        // This reference is the caller's to drop. The picture keeps its own until it is destroyed,
        // so the block outlasts whichever goes first.
        return holdBlock(frame_.block) ? std::optional(frame_) : std::nullopt;
    }

private:
    u64 number_;
    u64 timeUs_;
    SOC_VIDEO_FRAME frame_ = {};
    std::vector<u8> jpeg_;
    std::once_flag jpegDecoded_;
};

/** A picture in the caller's own block, until it is pulled. */
struct FinishedPicture {
    // The entry owns one reference to the block. It passes to the caller with the pull, or is
    // dropped by stop.
    FrameInfo info;
    u32 block;
};

// One path of the unit. Pushed data ends up in waiting_ when the path is bound and in finished_
// when it is not: nextDecoded looks through the first, pull empties the second. All state is under
// lock_, which push also holds while it decodes, so a stop waits for a push under way.
class DecoderPath {
public:
    void open(bool opens)
    {
        if (!opens)
            stop();
        std::lock_guard guard(lock_);
        isOpen_ = opens;
    }

    i32 set(u32 parameter, const void *record);
    i32 start();
    i32 stop();
    i32 push(std::span<const u8> data, u64 timeUs, u32 block, bool isBound);
    bool pull(SOC_VIDEO_FRAME &frame);
    std::shared_ptr<WaitingPicture> findWaiting(u64 after);

private:
    // Called by push with lock_ held, like the two below.
    i32 pushToDevice(std::span<const u8> data, u64 timeUs);
    i32 pushToBlock(std::span<const u8> jpeg, u64 timeUs, u32 block);
    void queue(std::shared_ptr<WaitingPicture> picture);

    std::mutex lock_;
    bool isOpen_ = false;
    u32 codec_ = SOC_CODEC_JPEG;
    std::vector<u8> parameterSets_; // for the next start
    std::vector<u8> inFront_;       // of the next frame
    // Empty on a JPEG path, where each picture gets a decoder of its own. The push functions tell
    // the two kinds of path apart by this.
    std::unique_ptr<Decoder> decoder_;
    bool isRunning_ = false;
    // Not reset by stop, so that numbers keep rising and a reader that remembers its last one also
    // finds the pictures after a restart.
    u64 pictures_ = 0;
    // Shared, because a reader may still be decoding a picture that queue or stop has removed.
    std::deque<std::shared_ptr<WaitingPicture>> waiting_;
    std::deque<FinishedPicture> finished_;
};

// Threads outlive main: the unit is never destroyed.
auto &paths = *new std::array<DecoderPath, decoderCount>;

DecoderPath *findDecoder(u32 path)
{
    // Null for an id that is no output of a decoder, which the calls below refuse.
    auto place = findOutput(Unit::Decoder, path);
    return place ? &paths[place->device] : nullptr;
}

i32 DecoderPath::set(u32 parameter, const void *record)
{
    std::lock_guard guard(lock_);
    if (!isOpen_)
        return refused;
    switch (parameter) {
    case HD_VIDEODEC_PARAM_PATH_CONFIG:
        return 0;
    case HD_VIDEODEC_PARAM_IN:
        // Takes effect with the next start from rest, since only that makes a decoder.
        codec_ = *static_cast<const u32 *>(record);
        return codec_ <= SOC_CODEC_H265 ? 0 : refused;
    case HD_VIDEODEC_PARAM_IN_DESC: {
        const auto &sets = *static_cast<const SOC_PARAMETER_SETS *>(record);
        if (sets.size > largestParameterSets)
            return refused;
        // Replaces earlier sets as a whole and copies them, so the caller's record may go.
        parameterSets_.assign(sets.data, sets.data + sets.size);
        return 0;
    }
    }
    return refused;
}

i32 DecoderPath::start()
{
    std::lock_guard guard(lock_);
    if (!isOpen_)
        return refused;
    // A start of a running path keeps its decoder, and with it the pictures that later frames
    // build on.
    if (!isRunning_ && codec_ != SOC_CODEC_JPEG) {
        decoder_ = codecs().makeDecoder(codec_ == SOC_CODEC_H264 ? Codec::H264 : Codec::H265);
        // The sets serve one start only: after a stop they have to be given again if the stream
        // needs them.
        inFront_ = std::exchange(parameterSets_, {});
    }
    isRunning_ = true;
    return 0;
}

i32 DecoderPath::stop()
{
    std::lock_guard guard(lock_);
    isRunning_ = false;
    // Also needed when the next codec is JPEG: start makes no decoder then, and one left over
    // would be given the JPEGs.
    decoder_.reset();
    waiting_.clear();
    // Pictures that nobody pulled still hold a reference to the caller's blocks. Waiting pictures
    // drop theirs when they are destroyed.
    for (const FinishedPicture &picture : finished_)
        dropBlock(picture.block);
    finished_.clear();
    return 0;
}

i32 DecoderPath::push(std::span<const u8> data, u64 timeUs, u32 block, bool isBound)
{
    std::lock_guard guard(lock_);
    if (!isRunning_)
        return refused;
    return isBound ? pushToDevice(data, timeUs) : pushToBlock(data, timeUs, block);
}

i32 DecoderPath::pushToDevice(std::span<const u8> data, u64 timeUs)
{
    if (!decoder_) {
        // Only the header is checked here. The decoding is left to lend, so pictures that are
        // dropped unseen cost no time, but a 0 does not yet mean that the picture can be decoded.
        if (!readBaselineHeader(data))
            return refused;
        auto picture = std::make_shared<WaitingPicture>(++pictures_, timeUs);
        picture->keepJpeg(data);
        queue(picture);
        return 0;
    }

    // The parameter sets go in front of the first frame after a start, in one piece with it. The
    // vector must live until the push below, as data then points into it.
    std::vector<u8> withSets = std::exchange(inFront_, {});
    if (!withSets.empty()) {
        withSets.insert(withSets.end(), data.begin(), data.end());
        data = withSets;
    }
    if (!decoder_->push(data, timeUs))
        return refused;
    // One push may yield no picture or several. Each takes its time from the decoder and not from
    // this push, since it may stem from an earlier frame.
    while (const DecodedPicture *decoded = decoder_->pull()) {
        auto picture = std::make_shared<WaitingPicture>(++pictures_, decoded->timeUs);
        if (!picture->paint(decoded->picture))
            return refused;
        queue(picture);
    }
    return 0;
}

void DecoderPath::queue(std::shared_ptr<WaitingPicture> picture)
{
    waiting_.push_back(std::move(picture));
    // With four waiting, a fifth pushes out the oldest. A slow device behind therefore loses old
    // pictures and never holds up the push.
    if (waiting_.size() > waitingPictures)
        waiting_.pop_front();
}

/** Only baseline pictures that the block has room for, sides rounded up to whole MCUs. */
i32 DecoderPath::pushToBlock(std::span<const u8> jpeg, u64 timeUs, u32 block)
{
    // A path with a decoder for film gives no header here and is refused: only JPEGs go into the
    // caller's block.
    auto header = decoder_ ? std::nullopt : readBaselineHeader(jpeg);
    // The sides of 1920 x 1080 become 1920 x 1088, which needs 3133440 bytes. The first factor is
    // widened so that the product cannot overflow.
    if (!header || u64(dsp::alignUp(header->width, 16)) * dsp::alignUp(header->height, 16) * 3 / 2 >
                       blockSize(block))
        return refused;

    // Odd sides lose their last column or line, 641 becoming 640, because chroma comes in pairs
    // for two pixels each way.
    FinishedPicture finished = {{header->width & ~1, header->height & ~1, ++pictures_, timeUs},
                                block};
    if (givesYuv422)
        finished.info.format = SOC_FORMAT_YUV422;
    bool isDone = decodeJpeg(jpeg, [&](const Picture &decoded) {
        SOC_VIDEO_FRAME frame = {};
        auto picture = describeFrame(frame, finished.info, block);
        if (!picture)
            return false;
        copyToNv12(decoded, *picture);
        if (finished.info.format == SOC_FORMAT_YUV422) { // the view shows every second line
            const Plane &chroma = picture->planes[1];
            // Each chroma line is repeated in the line below it, which gives chroma the full
            // height that YUV422 asks for.
            for (u32 y = 0; y < chroma.height; y++)
                std::copy_n(chroma.line(y), frame.width, chroma.line(y) + frame.lineOffset[1]);
        }
        return true;
    });
    // The reference is taken last, so a refused push leaves the count of the caller's block as it
    // was.
    if (!isDone || !holdBlock(block))
        return refused;
    finished_.push_back(finished);
    return 0;
}

bool DecoderPath::pull(SOC_VIDEO_FRAME &frame)
{
    std::lock_guard guard(lock_);
    if (finished_.empty())
        return false;
    FinishedPicture finished = finished_.front();
    finished_.pop_front();
    // The entry's reference passes to the caller, who gives it back with
    // hd_videodec_release_out_buf.
    return describeFrame(frame, finished.info, finished.block).has_value();
}

std::shared_ptr<WaitingPicture> DecoderPath::findWaiting(u64 after)
{
    std::lock_guard guard(lock_);
    // The queue is in the order of the numbers, so the first match is the oldest picture not yet
    // seen. It stays in the queue, and each reader keeps its own place through after.
    for (const auto &picture : waiting_)
        if (picture->number() > after)
            return picture;
    return nullptr;
}

} // namespace

std::optional<SOC_VIDEO_FRAME> nextDecoded(u32 decoder, u64 after)
{
    // The path is locked only during the search. lend may decode a whole JPEG, and pushes can go
    // on meanwhile.
    while (auto picture = paths[decoder].findWaiting(after)) {
        if (auto frame = picture->lend())
            return frame;
        // Passes over a picture that could not be decoded, so that one bad JPEG does not block
        // those behind it.
        after = picture->number();
    }
    return {};
}

void decodeAsYuv422(bool isWanted)
{
    givesYuv422 = isWanted;
}

} // namespace board

using namespace board;

i32 hd_videodec_open(u32 in, u32 out, u32 *path)
{
    const u32 ids[] = {in, out};
    if (auto ordered = noteCall("hd_videodec_open", ids))
        return *ordered;
    auto place = requestedPath(Unit::Decoder, in, out);
    if (!place)
        return refused;
    *path = place->path;
    paths[place->device].open(true);
    return 0;
}

i32 hd_videodec_close(u32 path)
{
    if (auto ordered = noteCall("hd_videodec_close", path))
        return *ordered;
    DecoderPath *decoder = findDecoder(path);
    if (!decoder)
        return refused;
    // Stops the path, too, and so gives back all blocks that it still holds.
    decoder->open(false);
    return 0;
}

i32 hd_videodec_set(u32 path, u32 parameter, const void *record)
{
    // The first four bytes of the record are read before anything is checked, so it must be at
    // least that long for any parameter.
    const u32 request[] = {path, parameter, *static_cast<const u32 *>(record)};
    if (auto ordered = noteCall("hd_videodec_set", request))
        return *ordered;
    DecoderPath *decoder = findDecoder(path);
    return decoder ? decoder->set(parameter, record) : refused;
}

i32 hd_videodec_start(u32 path)
{
    if (auto ordered = noteCall("hd_videodec_start", path))
        return *ordered;
    DecoderPath *decoder = findDecoder(path);
    return decoder ? decoder->start() : refused;
}

i32 hd_videodec_stop(u32 path)
{
    if (auto ordered = noteCall("hd_videodec_stop", path))
        return *ordered;
    DecoderPath *decoder = findDecoder(path);
    return decoder ? decoder->stop() : refused;
}

i32 hd_videodec_push_in_buf(u32 path, const SOC_BITSTREAM *in, SOC_VIDEO_FRAME *out, i32)
{
    if (auto ordered = noteCall("hd_videodec_push_in_buf", *in))
        return *ordered;
    DecoderPath *decoder = findDecoder(path);
    // The bitstream comes with a physical address; a range without memory behind it is refused.
    const u8 *data = memoryAt(in->phyAddr, in->size);
    if (!decoder || !data)
        return refused;
    // out only names the block to decode into, and a bound path ignores it. The frame is filled in
    // by the later pull.
    i32 result = decoder->push({data, in->size}, in->timeUs, out->block, isBound(path));
    // A new picture may be what a pull or the device behind is waiting for.
    if (result == 0)
        wakeWaits();
    return result;
}

i32 hd_videodec_release_out_buf(u32, SOC_VIDEO_FRAME *frame)
{
    if (auto ordered = countCall("hd_videodec_release_out_buf"))
        return *ordered;
    // Drops the reference that the pull handed over. The path plays no part, so this also works
    // after a stop or close.
    dropBlock(frame->block);
    return 0;
}

i32 hd_videodec_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 waitMs)
{
    if (auto ordered = countCall("hd_videodec_pull_out_buf"))
        return *ordered;
    DecoderPath *decoder = findDecoder(path);
    if (!decoder)
        return refused;
    // Asks again until a picture is there or the time is up. A path that is stopped has none and
    // ends as timed out.
    return waitFor(waitMs, [&] { return decoder->pull(*frame); }) ? 0 : timedOut;
}

i32 hd_videodec_bind(u32 output, u32 input)
{
    const u32 ids[] = {output, input};
    if (auto ordered = noteCall("hd_videodec_bind", ids))
        return *ordered;
    // From then on isBound sends pushes to the waiting pictures instead of the caller's block.
    return bindOutput(Unit::Decoder, output, input);
}
