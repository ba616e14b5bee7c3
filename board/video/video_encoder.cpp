// The encoder unit. Nothing runs by itself: a pull fetches the next picture and codes it.
#include "soc/video_encoder.h"

#include <algorithm>
#include <array>
#include <cstring>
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
#include "board/memory/settings.h"
#include "board/processing/processed.h"
#include "board/video/codec.h"
#include "board/video/stamps.h"

namespace board {
namespace {

constexpr i32 refused = -1;
constexpr i32 timedOut = -15;
constexpr u32 encoderCount = 8;
constexpr size_t waitingPictures = 4;
constexpr u8 startCode[] = {0, 0, 0, 1};

/** The size of a parameter's record; 0 for one that does not exist. */
constexpr u32 recordSize(u32 parameter)
{
    switch (parameter) {
    case SOC_ENCODER_CONFIG_PARAM:
        return sizeof(SOC_ENCODER_CONFIG);
    case SOC_ENCODER_BUFFER_PARAM:
        return sizeof(SOC_ENCODER_BUFFER);
    case SOC_ENCODER_INPUT_PARAM:
        return sizeof(SOC_ENCODER_INPUT);
    case HD_VIDEOENC_PARAM_OUT_ENC_PARAM:
        return sizeof(SOC_ENCODER_CODEC);
    case HD_VIDEOENC_PARAM_OUT_VUI:
        return sizeof(SOC_ENCODER_VUI);
    case HD_VIDEOENC_PARAM_OUT_RATE_CONTROL:
        return sizeof(SOC_ENCODER_RATE);
    case SOC_ENCODER_KEY_PARAM:
        return sizeof(u32);
    }
    return 0;
}

// --- Coded frames ------------------------------------------------------------------------------

using Bytes = std::span<const u8>;

/** The units of a film's frame, without their start codes. */
std::vector<Bytes> splitUnits(Bytes frame)
{
    constexpr u8 mark[] = {0, 0, 1};
    std::vector<Bytes> units;
    // Anything before the first mark is skipped, and a frame without a mark has no units.
    auto begin = std::ranges::search(frame, mark).end();
    while (begin != frame.end()) {
        auto next = std::ranges::search(begin, frame.end(), std::begin(mark), std::end(mark));
        auto end = next.begin();
        // The mark also matches the last three bytes of a longer start code, whose first zero is
        // then left on the unit before: 00 00 01 65 88 00 00 00 01 41 gives 65 88 and 41. A unit
        // does not end in a zero itself, so nothing of it is lost.
        while (end[-1] == 0) // of a start code of four bytes
            end--;
        units.emplace_back(begin, end);
        begin = next.end();
    }
    return units;
}

/** Writes a coded frame as the unit gives it out; false when the buffer has no room for it. */
class FrameWriter {
public:
    FrameWriter(SOC_ENCODED &frame, u32 phyAddr, u32 size)
        : frame_(frame), phyAddr_(phyAddr), left_(size)
    {
    }

    bool add(Bytes head, Bytes data)
    {
        u32 size = head.size() + data.size();
        // Checked before anything is written. Both the bytes left and the number of entries in the
        // record set a limit.
        if (size > left_ || frame_.unitCount == SOC_ENCODED_UNITS)
            return false;
        frame_.units[frame_.unitCount++] = {phyAddr_, size};
        u8 *to = memoryAt(phyAddr_, size);
        // The data follows right behind the head, and the next unit right behind that, so the
        // frame lies in the buffer in one piece.
        memcpy(std::ranges::copy(head, to).out, data.data(), data.size());
        phyAddr_ += size;
        left_ -= size;
        return true;
    }

private:
    SOC_ENCODED &frame_;
    u32 phyAddr_;
    u32 left_;
};

bool writeFrame(FrameWriter &writer, u32 codec, Bytes coded)
{
    // An encoder that failed gives no bytes, and that must not pass for a frame.
    if (coded.empty())
        return false;
    // A JPEG has no units and goes out whole as one.
    if (codec == SOC_CODEC_JPEG)
        return writer.add({}, coded);

    constexpr u8 h264Information = 6;
    constexpr u8 h265KeyWithoutLeading = 0x28, h265Key = 0x26;
    for (Bytes unit : splitUnits(coded)) {
        u8 header = unit[0];
        // The type of an H.264 unit is in the low five bits of its first byte. Type 6 carries side
        // information that decoding does not need.
        if (codec == SOC_CODEC_H264 && (header & 0x1F) == h264Information)
            continue;
        // The type is in bits 1 to 6, so 0x28 is type 20 and 0x26 type 19. Both are key pictures,
        // and the latter also allows leading pictures, so the changed name stays true.
        if (codec == SOC_CODEC_H265 && header == h265KeyWithoutLeading)
            header = h265Key;
        // The header byte is written from here as it may have been changed; the unit follows from
        // its second byte on.
        const u8 head[] = {0, 0, 0, 1, header};
        if (!writer.add(head, unit.subspan(1)))
            return false;
    }
    return true;
}

// --- Paths -------------------------------------------------------------------------------------

class EncoderPath {
public:
    i32 open(u32 input);
    i32 close();
    i32 set(u32 parameter, const void *record);
    i32 get(u32 parameter, void *record);
    i32 start();
    i32 stop();
    i32 push(const SOC_VIDEO_FRAME &frame);
    i32 pull(SOC_ENCODED &coded, i32 waitMs);
    i32 release();

private:
    /** What the next picture is coded with. */
    struct Order {
        EncoderSettings settings;
        u32 codec;
        u32 direction;
        u32 gop;
        bool isKey;
        u32 buffer;
    };

    bool nextPicture(SOC_VIDEO_FRAME &frame);
    // Called with lock_ held. It copies all that coding needs, so that code can run without that
    // lock.
    Order takeOrder();
    u32 number() const;
    Bytes code(const Picture &picture, const Order &order);
    void makeBuffer();

    std::mutex lock_;
    u32 input_ = 0;
    bool isOpen_ = false;
    bool isRunning_ = false;
    // Goes up with each stop, so that a pull notices one that came while it was coding.
    u32 runs_ = 0;
    bool isKeyWanted_ = false;
    bool isLent_ = false; // a coded frame is out
    Settings settings_;
    u32 buffer_ = 0; // block
    std::deque<SOC_VIDEO_FRAME> waiting_;

    std::mutex pulling_; // of the rest
    // How far this path has read its bound source.
    PicturePosition position_;
    std::unique_ptr<Encoder> encoder_;
    EncoderSettings encoderSettings_ = {};
    // Counts the key picture itself.
    u32 sinceKey_ = 0;
    // Kept between pictures to save making it anew for each.
    std::vector<u8> turned_;
};

// Threads outlive main: the unit is never destroyed.
auto &paths = *new std::array<EncoderPath, encoderCount>;

u32 EncoderPath::number() const
{
    // The place in the array is the number, so this holds only for elements of paths.
    return this - paths.data();
}

i32 EncoderPath::open(u32 input)
{
    std::lock_guard guard(lock_);
    input_ = input;
    isOpen_ = true;
    return 0;
}

i32 EncoderPath::close()
{
    // First of all, so that a pull under way finds the path stopped and gives out no frame.
    stop();
    {
        std::lock_guard guard(lock_);
        isOpen_ = false;
        dropBlock(buffer_);
        buffer_ = 0;
    }
    // Waits for a pull under way before its encoder goes. lock_ had to be released first, as that
    // pull still needs it to finish.
    std::lock_guard guard(pulling_);
    encoder_.reset();
    return 0;
}

i32 EncoderPath::set(u32 parameter, const void *record)
{
    u32 size = recordSize(parameter);
    std::lock_guard guard(lock_);
    // The buffer's record can be read but not set: makeBuffer writes it.
    if (!isOpen_ || size == 0 || parameter == SOC_ENCODER_BUFFER_PARAM)
        return refused;
    settings_.set(parameter, record, size);
    // A new configuration brings a new buffer. Other parameters start afresh with a key picture,
    // except for the VUI, which changes nothing in the coding here.
    if (parameter == SOC_ENCODER_CONFIG_PARAM)
        makeBuffer();
    else if (parameter != HD_VIDEOENC_PARAM_OUT_VUI)
        isKeyWanted_ = true;
    return 0;
}

void EncoderPath::makeBuffer()
{
    constexpr u32 bitsAndMs = 8000;
    auto config = settings_.get<SOC_ENCODER_CONFIG>(SOC_ENCODER_CONFIG_PARAM);
    // A pull that is writing into the old block holds a reference of its own, so the block lasts
    // until that pull is done.
    dropBlock(buffer_);
    // Bits per second times milliseconds, divided by 8000, gives bytes: 4000000 for 1000 ms makes
    // 500000. The product is taken in 64 bits, as it would overflow 32.
    buffer_ = makeBlock(u64(config.maxBitRate) * config.bufferMs / bitsAndMs);
    // The caller learns the address and size by reading this parameter, and finds the coded units
    // there.
    SOC_ENCODER_BUFFER buffer = {blockPhyAddr(buffer_), blockSize(buffer_)};
    settings_.set(SOC_ENCODER_BUFFER_PARAM, &buffer, sizeof(buffer));
}

i32 EncoderPath::get(u32 parameter, void *record)
{
    u32 size = recordSize(parameter);
    std::lock_guard guard(lock_);
    if (!isOpen_ || size == 0)
        return refused;
    settings_.get(parameter, record, size);
    return 0;
}

i32 EncoderPath::start()
{
    std::lock_guard guard(lock_);
    if (!isOpen_)
        return refused;
    // A receiver can only begin at a key picture. A second start of a running path does not ask
    // for one.
    if (!isRunning_)
        isKeyWanted_ = true;
    isRunning_ = true;
    return 0;
}

i32 EncoderPath::stop()
{
    std::lock_guard guard(lock_);
    isRunning_ = false;
    // A frame that is still out counts as returned, so its late release is refused.
    isLent_ = false;
    runs_++;
    for (const SOC_VIDEO_FRAME &frame : waiting_)
        dropBlock(frame.block);
    waiting_.clear();
    return 0;
}

i32 EncoderPath::push(const SOC_VIDEO_FRAME &frame)
{
    // Done before the lock is taken, as it needs nothing of the path.
    auto source = openPicture(frame);
    std::lock_guard guard(lock_);
    if (!isRunning_ || !source)
        return refused;
    // When the queue is full the new picture is dropped, yet the push succeeds. The caller is not
    // held up and need not try again.
    if (waiting_.size() == waitingPictures)
        return 0;
    auto input = settings_.get<SOC_ENCODER_INPUT>(SOC_ENCODER_INPUT_PARAM);
    SOC_VIDEO_FRAME copy = {};
    // The path keeps a scaled copy in a block of its own, so the caller's frame is free again
    // after the push.
    auto picture = makeFrame(copy, {input.width, input.height, frame.frameCount, frame.timeUs});
    if (!picture)
        return refused;
    PictureMap map(source->width, source->height);
    map.scale(input.width, input.height);
    map.draw(*source, *picture);
    waiting_.push_back(copy);
    return 0;
}

/** Pushed pictures go before those of the bound source. */
bool EncoderPath::nextPicture(SOC_VIDEO_FRAME &frame)
{
    u32 input;
    PictureWish wish;
    {
        // The lock ends with this block, so that fetching from the source below does not hold up a
        // push or stop.
        std::lock_guard guard(lock_);
        if (!isRunning_)
            return false;
        if (!waiting_.empty()) {
            // The queue's reference to the block goes along with the frame, and pull drops it.
            frame = waiting_.front();
            waiting_.pop_front();
            return true;
        }
        auto in = settings_.get<SOC_ENCODER_INPUT>(SOC_ENCODER_INPUT_PARAM);
        wish = {in.width, in.height, in.ratio};
        input = input_;
    }
    // position_ is used without lock_, as the caller holds pulling_.
    return nextProcessed(input, position_, wish, frame);
}

EncoderPath::Order EncoderPath::takeOrder()
{
    auto in = settings_.get<SOC_ENCODER_INPUT>(SOC_ENCODER_INPUT_PARAM);
    auto codec = settings_.get<SOC_ENCODER_CODEC>(HD_VIDEOENC_PARAM_OUT_ENC_PARAM);
    auto rate = settings_.get<SOC_ENCODER_RATE>(HD_VIDEOENC_PARAM_OUT_RATE_CONTROL);
    // The values follow the order of the fields in Order, and both must change together.
    Order order = {{}, codec.codec, in.direction, codec.gop, isKeyWanted_, buffer_};
    // A quarter turn swaps the sides: 1920 x 1080 is coded as 1080 x 1920.
    bool liesDown = in.direction == SOC_TURN_90 || in.direction == SOC_TURN_270;
    order.settings.width = liesDown ? in.height : in.width;
    order.settings.height = liesDown ? in.width : in.height;
    if (codec.codec == SOC_CODEC_JPEG) {
        // The rate fields stay at their defaults, so a new bit rate does not make code replace a
        // JPEG encoder.
        order.settings.codec = Codec::Jpeg;
        order.settings.quality = codec.quality;
    } else {
        order.settings.codec = codec.codec == SOC_CODEC_H264 ? Codec::H264 : Codec::H265;
        // A divisor of 0 counts as 1, which avoids a division by zero.
        order.settings.frameRate = rate.frameRate / std::max(rate.frameRateDivisor, 1U);
        order.settings.bitRate = rate.bitRate;
        order.settings.smallestQp = rate.keyQp.smallest;
        order.settings.largestQp = rate.keyQp.largest;
    }
    // The wish is used up here. One that arrives while this picture is coded is kept for the next,
    // and pull renews it when the coding fails.
    isKeyWanted_ = false;
    return order;
}

/** Codes a picture as it is wanted: scaled, turned, with the stamps. */
Bytes EncoderPath::code(const Picture &picture, const Order &order)
{
    const EncoderSettings &settings = order.settings;
    // Any change of size, codec or rate makes a new encoder, which knows no earlier picture and so
    // has to begin with a key picture.
    bool isNew = !encoder_ || !(settings == encoderSettings_);
    if (isNew) {
        encoder_ = codecs().makeEncoder(settings);
        encoderSettings_ = settings;
    }
    // With a gop of 30 a key picture sets the count to 1, 29 others bring it to 30, and the next
    // is a key picture again. A gop of 0 or 1 makes each picture one.
    bool isKey = isNew || order.isKey || sinceKey_ >= order.gop;
    sinceKey_ = isKey ? 1 : sinceKey_ + 1;

    // A picture that already fits is coded where it lies, without a copy.
    if (order.direction == 0 && picture.width == settings.width &&
        picture.height == settings.height && !hasStamps(number()))
        return encoder_->encode(picture, isKey);
    turned_.resize(size_t(settings.width) * settings.height * 3 / 2);
    Picture result = pictureOver(turned_.data(), settings.width, settings.height);
    PictureMap map(picture.width, picture.height);
    // Turned before it is scaled, as the settings already give the sides after the turn.
    map.turn(order.direction);
    map.scale(settings.width, settings.height);
    map.draw(picture, result);
    // Drawn last, so that the places of the stamps count in the coded picture and the stamps are
    // neither turned nor scaled.
    drawStamps(number(), result);
    return encoder_->encode(result, isKey);
}

i32 EncoderPath::pull(SOC_ENCODED &coded, i32 waitMs)
{
    // One pull at a time. push, set and stop need only lock_ and can go on while this one waits or
    // codes.
    std::lock_guard pullGuard(pulling_);
    {
        std::lock_guard guard(lock_);
        // Each frame is written from the start of the buffer, so a second would overwrite the one
        // that the caller still reads.
        if (isLent_)
            return refused;
    }
    SOC_VIDEO_FRAME frame = {};
    if (!waitFor(waitMs, [&] { return nextPicture(frame); }))
        return timedOut;

    Order order;
    u32 run;
    {
        std::lock_guard guard(lock_);
        // Read after the wait, so that settings made meanwhile already apply to this picture.
        order = takeOrder();
        run = runs_;
        // Keeps the buffer alive while it is written, even when a set or close replaces or drops
        // it.
        holdBlock(order.buffer);
    }
    auto picture = openPicture(frame);
    SOC_ENCODED result = {order.codec, 0, {}};
    FrameWriter writer(result, blockPhyAddr(order.buffer), blockSize(order.buffer));
    // When the picture cannot be opened, nothing is coded and the encoder stays as it is.
    bool isCoded = picture && writeFrame(writer, order.codec, code(*picture, order));
    // Both references are dropped before the result is judged, so no way out below can leave one
    // behind.
    dropBlock(frame.block);
    dropBlock(order.buffer);

    std::lock_guard guard(lock_);
    // isRunning_ alone would miss a stop that was followed by a start, and a frame from before
    // would slip into the new run. The changed runs_ gives that away.
    if (!isCoded || !isRunning_ || runs_ != run) {
        isKeyWanted_ = true; // the next picture cannot build on this one
        return refused;
    }
    isLent_ = true;
    // The caller's record is written only on success.
    coded = result;
    return 0;
}

i32 EncoderPath::release()
{
    std::lock_guard guard(lock_);
    // A second release, or one without a frame out, is refused.
    return std::exchange(isLent_, false) ? 0 : refused;
}

/** Runs an operation of an encoder path; any other path is refused. */
template <typename... Parameters, typename... Arguments>
i32 with(u32 path, i32 (EncoderPath::*operation)(Parameters...), Arguments &&...arguments)
{
    auto place = findOutput(Unit::Encoder, path);
    return place ? (paths[place->device].*operation)(arguments...) : refused;
}

/** The same for one that stamps have, too. */
template <typename... Parameters, typename... Arguments>
i32 withEither(u32 path, i32 (EncoderPath::*operation)(Parameters...),
               i32 (Stamp::*stampOperation)(Parameters...), Arguments &&...arguments)
{
    // Encoder outputs and stamps share one range of path ids, and the kind of path decides which
    // of the two operations runs. Both must take the same parameters.
    auto place = findPath(Unit::Encoder, path);
    if (place && place->kind == PathKind::Overlay)
        return (stampOf(place->device, place->output).*stampOperation)(arguments...);
    return with(path, operation, arguments...);
}

u32 anyRecordSize(u32 parameter)
{
    return recordSize(parameter) + stampRecordSize(parameter); // no parameter has both
}

} // namespace
} // namespace board

using namespace board;

i32 hd_videoenc_open(u32 in, u32 out, u32 *path)
{
    if (auto ordered = noteCall("hd_videoenc_open", std::to_array({in, out})))
        return *ordered;
    auto place = requestedPath(Unit::Encoder, in, out);
    if (!place)
        return refused;
    *path = place->path;
    // Only the ids tell whether this opens an encoder's own path or a stamp, and a stamp ignores
    // the input.
    return withEither(*path, &EncoderPath::open, &Stamp::open, in);
}

i32 hd_videoenc_close(u32 path)
{
    if (auto ordered = noteCall("hd_videoenc_close", path))
        return *ordered;
    return withEither(path, &EncoderPath::close, &Stamp::close);
}

i32 hd_videoenc_set(u32 path, u32 parameter, const void *record)
{
    // The size lets the whole record be noted with the call; it is 0 for a parameter that neither
    // kind knows.
    if (auto ordered =
            noteSetting("hd_videoenc_set", path, parameter, record, anyRecordSize(parameter)))
        return *ordered;
    return withEither(path, &EncoderPath::set, &Stamp::set, parameter, record);
}

i32 hd_videoenc_get(u32 path, u32 parameter, void *record)
{
    // The record is yet to be filled, so only path and parameter are noted.
    if (auto ordered = noteSetting("hd_videoenc_get", path, parameter, nullptr, 0))
        return *ordered;
    return withEither(path, &EncoderPath::get, &Stamp::get, parameter, record);
}

i32 hd_videoenc_start(u32 path)
{
    if (auto ordered = noteCall("hd_videoenc_start", path))
        return *ordered;
    return withEither(path, &EncoderPath::start, &Stamp::start);
}

i32 hd_videoenc_stop(u32 path)
{
    if (auto ordered = noteCall("hd_videoenc_stop", path))
        return *ordered;
    return withEither(path, &EncoderPath::stop, &Stamp::stop);
}

i32 hd_videoenc_push_in_buf(u32 path, const SOC_VIDEO_FRAME *frame, void *, i32)
{
    if (auto ordered = countCall("hd_videoenc_push_in_buf"))
        return *ordered;
    // Only an encoder's own path takes pictures; that of a stamp is refused here, as it is in the
    // two calls below.
    i32 result = with(path, &EncoderPath::push, *frame);
    // A pull may be waiting for this picture.
    if (result == 0)
        wakeWaits();
    return result;
}

i32 hd_videoenc_pull_out_buf(u32 path, SOC_ENCODED *stream, i32 waitMs)
{
    if (auto ordered = countCall("hd_videoenc_pull_out_buf"))
        return *ordered;
    // Fetching and coding both run on the caller's thread, so the call can take longer than
    // waitMs, which limits only the wait for a picture.
    return with(path, &EncoderPath::pull, *stream, waitMs);
}

i32 hd_videoenc_release_out_buf(u32 path, SOC_ENCODED *)
{
    if (auto ordered = countCall("hd_videoenc_release_out_buf"))
        return *ordered;
    // The record is not needed, as a path has at most one frame out.
    return with(path, &EncoderPath::release);
}
