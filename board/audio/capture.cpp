// The audio capture unit. Nothing runs by itself: blocks become due with the board's clock, and are
// made when they are handed out.
#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <mutex>
#include <numbers>
#include <vector>

#include "board/audio/control.h"
#include "board/audio/sound.h"
#include "board/device/calls.h"
#include "board/device/control.h"
#include "board/device/scene_file.h"
#include "board/memory/blocks.h"
#include "board/speech/spoken_code.h"
#include "soc/audio.h"

namespace board {
namespace {

constexpr i32 refused = -1;
// At 16,000 Hz a block lasts 32 ms.
constexpr u32 blockSamples = 512;
// Five blocks reach back 2,560 samples, or 160 ms. The output unit's `echoAge` spans the same
// time, so the two belong together.
constexpr u64 waitingBlocks = 5;
// A place stays lent until hd_audiocap_release_out_buf gives it back. While all eight are lent, no
// block is handed out.
constexpr u32 lentBlocks = 8;

using BlockSamples = std::array<i16, blockSamples>;

/** A place in the capture buffer. */
struct BlockPlace {
    // The microphone has the even entries, the line input the odd ones.
    i16 pairs[2 * blockSamples];
    i16 reference[blockSamples];
};
// 2,048 bytes of pairs and 1,024 of reference. Places lie end to end in the buffer: takeBlock
// multiplies by this size to find one, and the release divides by it.
static_assert(sizeof(BlockPlace) == 3072);

// These mix the echo reference into the line input. All others give it apart.
constexpr u32 mixingBoards[] = {108, 118, 121, 122, 125, 126, 127, 128, 129, 131, 132};

struct Input {
    bool hasSound = false; // from a test, perhaps all used up
    std::deque<i16> samples;

    // Takes the oldest samples and fills up with silence. Of 700 queued samples the first call
    // takes 512, the second 188 with 324 zeros behind them, and later calls get zeros alone.
    BlockSamples take()
    {
        BlockSamples taken = {};
        size_t count = std::min(taken.size(), samples.size());
        std::copy_n(samples.begin(), count, taken.begin());
        samples.erase(samples.begin(), samples.begin() + count);
        return taken;
    }
};

// Paths only switch the unit on and off; blocks are worked out from the clock when somebody asks.
// `nextDue` is the end of the oldest block not handed out, in samples of the sound clock, and
// moves on by whole blocks while the unit runs. `lock` guards all the other fields, and the member
// functions expect their caller to hold it.
struct CaptureUnit {
    std::mutex lock;
    // By the output number of the path. The unit runs while either is set.
    std::array<bool, 2> runningPaths = {};
    u64 nextDue = 0; // when the next block is complete
    u32 missed = 0;
    // 0 until then, which `run` takes as a sign that no path was opened.
    u32 buffer = 0; // block, made with the first open path
    std::array<bool, lentBlocks> isLent = {};
    Input microphone;
    Input line;

    bool isRunning() const { return runningPaths[0] || runningPaths[1]; }

    /** How many blocks wait; older ones are lost. */
    u64 countWaiting()
    {
        u64 now = soundClock();
        // An earlier `now` must not reach the subtraction below, which is unsigned and would wrap.
        if (!isRunning() || now < nextDue)
            return 0;
        // A block is complete at `nextDue` itself, hence the 1. With `nextDue` at 512 and the
        // clock at 4,096, eight blocks are due: three count as missed, `nextDue` moves to 2,048,
        // and five wait.
        u64 due = (now - nextDue) / blockSamples + 1;
        if (due > waitingBlocks) {
            missed += due - waitingBlocks;
            nextDue += (due - waitingBlocks) * blockSamples;
        }
        return std::min(due, waitingBlocks);
    }
};

// Threads outlive main: the unit is never destroyed.
CaptureUnit &unit = *new CaptureUnit;

/** 50 ms of 1,000 Hz at each full second. */
BlockSamples makeTick(u64 start)
{
    // 800 samples of sound, each wave 16 samples long.
    constexpr u32 length = soundRate / 20, period = soundRate / 1000;
    constexpr double amplitude = 4000;
    BlockSamples samples = {};
    // The phase comes from the clock and not from the block, so a tick runs on over block borders.
    // In the block that starts at 15,872 it sets in at sample 128.
    for (u32 i = 0; i < samples.size(); i++)
        if ((start + i) % soundRate < length)
            samples[i] =
                i16(amplitude * std::sin(2 * std::numbers::pi * ((start + i) % period) / period));
    return samples;
}

/** The words of the scene file as they sound. */
std::vector<std::vector<i16>> speakWords()
{
    constexpr i32 clearLevel = -20;
    std::vector<std::vector<i16>> spoken;
    for (u32 id : sceneFile().words)
        spoken.push_back(speakWord({id, clearLevel}));
    return spoken;
}

/** What the microphone hears of itself: the tick, and half a second later the next word. */
BlockSamples makeScene(u64 start)
{
    // The words are spoken once, when the first scene is made, and kept for all later blocks.
    static const auto &words = *new std::vector(speakWords());
    BlockSamples samples = makeTick(start);
    for (u32 i = 0; i < samples.size() && !words.empty(); i++) {
        const u64 time = start + i;
        // The words take turns by the second: of three words, second 4 has the one at index 1.
        const auto &word = words[time / soundRate % words.size()];
        const u32 place = time % soundRate;
        // The first comparison keeps the unsigned subtraction from wrapping. The word replaces the
        // tick's samples, which are silent by then, and whatever is longer than half a second is
        // cut at the next full second.
        if (place >= soundRate / 2 && place - soundRate / 2 < word.size())
            samples[i] = word[place - soundRate / 2];
    }
    return samples;
}

// Fills one place and describes it. `due` is the moment after the block's last sample. The caller
// holds the unit's lock, since the inputs are used up here.
SOC_AUDIOCAP_BLOCK recordBlock(u32 phyAddr, u64 due)
{
    BlockSamples microphone =
        unit.microphone.hasSound ? unit.microphone.take() : makeScene(due - blockSamples);
    BlockSamples line = unit.line.take();
    BlockSamples reference;
    // This takes the output unit's lock while the capture unit's is held. Code that needs both
    // must keep that order, or two threads can block each other.
    takeReference(reference, due);

    bool isApart = !std::ranges::count(mixingBoards, boardType());
    auto &place = *reinterpret_cast<BlockPlace *>(memoryAt(phyAddr, sizeof(BlockPlace)));
    for (u32 i = 0; i < blockSamples; i++) {
        // Two samples can add up to more than an i16 holds, as 30,000 and 10,000 do, so the sum
        // goes through limitSample.
        place.pairs[2 * i] = limitSample(microphone[i] + reference[i]);
        place.pairs[2 * i + 1] = isApart ? line[i] : limitSample(line[i] + reference[i]);
        place.reference[i] = reference[i];
    }
    // At 16 samples for each millisecond, a block due at 512 gets the time 32,000 µs.
    u64 timeUs = due * 1000 / (soundRate / 1000);
    u32 referencePlace = phyAddr + offsetof(BlockPlace, reference);
    // Boards that mix get a reference of size 0, though its samples are written all the same.
    return {{phyAddr, sizeof(place.pairs), timeUs},
            {referencePlace, isApart ? sizeof(place.reference) : 0, timeUs}};
}

/** Hands out the next block when one waits and fewer than all places are lent. */
bool takeBlock(SOC_AUDIOCAP_BLOCK &block)
{
    std::lock_guard guard(unit.lock);
    auto place = std::ranges::find(unit.isLent, false);
    // countWaiting comes first, so blocks that are too old are dropped and counted even while no
    // place is free. It may also move `nextDue`, which is read below.
    if (unit.countWaiting() == 0 || place == unit.isLent.end())
        return false;
    *place = true;
    u32 index = place - unit.isLent.begin();
    block = recordBlock(blockPhyAddr(unit.buffer) + index * sizeof(BlockPlace), unit.nextDue);
    unit.nextDue += blockSamples;
    return true;
}

i32 run(const char *function, u32 path, bool isRunning)
{
    if (auto ordered = noteCall(function, path))
        return *ordered;
    auto place = findOutput(Unit::AudioCapture, path);
    if (!place)
        return refused;
    std::lock_guard guard(unit.lock);
    if (unit.buffer == 0) // no path is open
        return refused;
    // Only the first path to start sets the clock; a second one joins without shifting the blocks.
    if (!unit.isRunning())
        unit.nextDue = soundClock() + blockSamples;
    unit.runningPaths[place->output] = isRunning;
    return 0;
}

/** The size of a parameter's record; 0 for one that cannot be set. */
constexpr u32 recordSize(u32 parameter)
{
    switch (parameter) {
    case HD_AUDIOCAP_PARAM_DEV_CONFIG:
        return sizeof(SOC_AUDIO_DEVICE);
    case HD_AUDIOCAP_PARAM_DRV_CONFIG:
        return sizeof(SOC_AUDIO_DRIVER);
    case HD_AUDIOCAP_PARAM_IN:
        return sizeof(SOC_AUDIO_FORMAT);
    case HD_AUDIOCAP_PARAM_OUT:
        return sizeof(u32);
    }
    return 0;
}

} // namespace

void appendSound(SoundInput input, std::span<const i16> samples)
{
    std::lock_guard guard(unit.lock);
    Input &heard = input == SoundInput::Microphone ? unit.microphone : unit.line;
    // Even an empty span ends the scene for the microphone, and nothing brings it back.
    heard.hasSound = true;
    heard.samples.insert(heard.samples.end(), samples.begin(), samples.end());
}

u32 missedBlocks()
{
    std::lock_guard guard(unit.lock);
    // Called for its effect on `missed`: blocks lost since the last request would not be counted
    // otherwise.
    unit.countWaiting();
    return unit.missed;
}

} // namespace board

using namespace board;

i32 hd_audiocap_open(u32 in, u32 out, u32 *path)
{
    i32 result = openSoundPath(__func__, Unit::AudioCapture, in, out, path);
    std::lock_guard guard(unit.lock);
    // One buffer of 24,576 bytes serves every path. Later opens find it made.
    if (result == 0 && unit.buffer == 0)
        unit.buffer = makeBlock(lentBlocks * sizeof(BlockPlace));
    return result;
}

i32 hd_audiocap_set(u32 path, u32 parameter, const void *record)
{
    return setSoundPath(__func__, Unit::AudioCapture, path, parameter, record,
                        recordSize(parameter));
}

i32 hd_audiocap_get(u32 path, u32 parameter, void *record)
{
    if (auto ordered = noteSetting(__func__, path, parameter, nullptr, 0))
        return *ordered;
    if (parameter != SOC_AUDIOCAP_BUFFER_PARAM || !findPath(Unit::AudioCapture, path))
        return refused;
    std::lock_guard guard(unit.lock);
    *static_cast<SOC_AUDIOCAP_BUFFER *>(record) = {blockPhyAddr(unit.buffer),
                                                   blockSize(unit.buffer)};
    return 0;
}

i32 vendor_audiocap_set(u32 path, u32 item, const u32 *value)
{
    // Item 8 brings two words, any other a single one.
    u32 words = item == SOC_AUDIOCAP_ITEM_8 ? 2 : 1;
    return setSoundPath(__func__, Unit::AudioCapture, path, item, value, words * sizeof(*value));
}

i32 hd_audiocap_start(u32 path)
{
    return run(__func__, path, true);
}

i32 hd_audiocap_stop(u32 path)
{
    return run(__func__, path, false);
}

i32 vendor_audiocap_get(u32 path, u32 item, SOC_AUDIOCAP_BLOCK *block, i32 waitMs)
{
    if (auto ordered = countCall(__func__))
        return *ordered;
    auto place = findOutput(Unit::AudioCapture, path);
    // Only the path of output 0 hands out blocks.
    if (!place || place->output != 0 || item != SOC_AUDIOCAP_ITEM_BLOCK)
        return refused;
    // takeBlock locks for itself, so the lock is not held between attempts.
    return waitFor(waitMs, [&] { return takeBlock(*block); }) ? 0 : refused;
}

i32 hd_audiocap_release_out_buf(u32, const SOC_AUDIOCAP_BLOCK *block)
{
    if (auto ordered = countCall(__func__))
        return *ordered;
    std::lock_guard guard(unit.lock);
    // An address below the buffer wraps to a huge offset and fails the index check. Any address
    // within a place leads to that place: offset 6,144 is index 2.
    u32 offset = block->sound.phyAddr - blockPhyAddr(unit.buffer);
    u32 index = offset / sizeof(BlockPlace);
    // A place that is not lent is refused, so a second release of the same block fails.
    if (index >= lentBlocks || !unit.isLent[index])
        return refused;
    unit.isLent[index] = false;
    return 0;
}
