// The audio output unit. Nothing runs by itself: each sample is given its moment when it is pushed.
#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <mutex>

#include "board/audio/control.h"
#include "board/audio/sound.h"
#include "board/device/calls.h"
#include "board/memory/blocks.h"
#include "soc/audio.h"

namespace board {
namespace {

constexpr i32 refused = -1;
// In samples of the sound clock: 320 ms.
constexpr u64 queueLength = 5 * 1024;
constexpr u32 keptSeconds = 30;
// 2,560 samples, as long as the five blocks that capture lets wait.
constexpr u64 echoAge = soundRate * 160 / 1000; // older than that it reaches no captured block

// Playing is only arithmetic: a push moves `end` on by the length of its sound, and the distance
// from the clock to `end` is what still waits to be heard.
struct Device {
    bool isRunning = false;
    u32 inputRate = soundRate;
    u64 end = 0; // when the last sample has been played

    // 0 until the first push; after that the rate of all samples in `kept`.
    u32 keptRate = 0;
    std::deque<i16> kept;

    bool hasRoom(u64 length) const
    {
        u64 now = soundClock();
        // A device that has run dry takes a push of any length, and the unsigned subtraction is
        // reached only when `end` lies ahead. With 4,608 samples waiting, 512 more just fit.
        return end <= now || end - now + length <= queueLength;
    }
};

struct Played {
    u64 time;
    i16 sample;
};

// Pushes add to `echo` and to the devices' `kept`; takeReference moves the echo into captured
// blocks. `lock` guards both, as either side may be called from its own thread.
struct OutputUnit {
    std::mutex lock;
    std::array<Device, 2> devices;
    // In order of time, on which all loops that trim it from either end rely.
    std::deque<Played> echo; // of the speaker: what no captured block has held yet
};

// Threads outlive main: the unit is never destroyed.
OutputUnit &unit = *new OutputUnit;

Device *findDevice(u32 path)
{
    auto place = findOutput(Unit::AudioOutput, path);
    return place ? &unit.devices[place->device] : nullptr;
}

/** The size of a parameter's record; 0 for one that does not exist. */
constexpr u32 recordSize(u32 parameter)
{
    switch (parameter) {
    case HD_AUDIOOUT_PARAM_DEV_CONFIG:
        return sizeof(SOC_AUDIO_DEVICE);
    case HD_AUDIOOUT_PARAM_DRV_CONFIG:
        return sizeof(SOC_AUDIO_DRIVER);
    case HD_AUDIOOUT_PARAM_OUT:
        return sizeof(SOC_AUDIO_FORMAT);
    case HD_AUDIOOUT_PARAM_IN:
    case HD_AUDIOOUT_PARAM_VOLUME:
        return sizeof(u32);
    }
    return 0;
}

// Stores the samples at the rate they were pushed with, before `play` fits them to the clock. The
// caller holds the lock.
void keep(Device &device, std::span<const i16> samples)
{
    // Samples of two rates cannot stand in one recording.
    if (device.keptRate != device.inputRate)
        device.kept.clear();
    device.keptRate = device.inputRate;
    device.kept.insert(device.kept.end(), samples.begin(), samples.end());
    size_t most = size_t(keptSeconds) * device.keptRate;
    // The oldest go first; at 16,000 Hz 480,000 samples remain.
    if (device.kept.size() > most)
        device.kept.erase(device.kept.begin(), device.kept.end() - most);
}

/** Gives each sample its moment; other rates than the device's take the nearest sample. */
void play(Device &device, std::span<const i16> samples, u64 length)
{
    u64 now = soundClock();
    // Sound follows the last push without a gap, or begins now if that has been played.
    u64 start = std::max(device.end, now);
    device.end = start + length;
    // Only device 0 is heard by the microphone; the other needs just its `end`.
    if (&device != &unit.devices[0])
        return;
    // Without this the echo would grow for as long as nobody captures. The limit is 5,120 samples
    // before now.
    while (!unit.echo.empty() && unit.echo.front().time + 2 * echoAge < now) // blocks wait as long
        unit.echo.pop_front();
    // 160 samples at 8,000 Hz have a length of 320, so each is used twice: moment 3 takes sample
    // 1. From 48,000 Hz every third is taken.
    for (u64 i = 0; i < length; i++)
        unit.echo.push_back({start + i, samples[i * samples.size() / length]});
}

i32 push(Device &device, const SOC_AUDIO_FRAME &frame, i32 waitMs)
{
    const u8 *bytes = memoryAt(frame.phyAddr, frame.length);
    if (!bytes || frame.signature != SOC_AUDIO_SIGNATURE || frame.bitWidth != 16 ||
        frame.channels != 1)
        return refused;
    // The sound is copied before the wait, so all attempts use the same samples. An odd last byte
    // is left out.
    std::vector<i16> samples(frame.length / sizeof(i16));
    memcpy(samples.data(), bytes, samples.size() * sizeof(i16));

    i32 result = refused;
    // True ends the wait and does not mean success: `result` tells that, and remains refused when
    // the time runs out. The lock is taken anew for each attempt, so others can stop the device
    // meanwhile.
    waitFor(waitMs, [&] {
        std::lock_guard guard(unit.lock);
        if (!device.isRunning)
            return true;
        // From the pushed rate to that of the clock: 480 samples at 48,000 Hz last 160.
        u64 length = samples.size() * soundRate / device.inputRate;
        if (!device.hasRoom(length))
            return false;
        keep(device, samples);
        play(device, samples, length);
        result = 0;
        return true;
    });
    return result;
}

/** Starts or stops a device; what a stopped one has not played yet is gone. */
i32 run(const char *function, u32 path, bool isRunning)
{
    if (auto ordered = noteCall(function, path))
        return *ordered;
    Device *device = findDevice(path);
    if (!device)
        return refused;
    std::lock_guard guard(unit.lock);
    device->isRunning = isRunning;
    if (isRunning)
        return 0;
    u64 now = soundClock();
    // Gives up the queue, so a later start does not wait for sound that is gone. An `end` in the
    // past stays.
    device->end = std::min(device->end, now);
    // Echo from before this moment has been heard and stays for the capture unit.
    if (device == &unit.devices[0])
        while (!unit.echo.empty() && unit.echo.back().time >= now)
            unit.echo.pop_back();
    return 0;
}

} // namespace

// Moves the speaker's sound from before `until` into a block's reference. Every sample leaves the
// queue and so reaches one block at most; later ones wait for the next.
void takeReference(std::span<i16> reference, u64 until)
{
    std::lock_guard guard(unit.lock);
    auto &echo = unit.echo;
    // Written as a sum, since `until` - `echoAge` could fall below 0 early on and wrap.
    while (!echo.empty() && echo.front().time + echoAge < until)
        echo.pop_front();
    size_t count = 0;
    while (count < std::min(reference.size(), echo.size()) && echo[count].time < until)
        count++;
    std::ranges::fill(reference, 0);
    // The samples go to the end of the block, with silence before them: if 100 are there for 512
    // places, the first 412 are zero.
    for (i16 &sample : reference.last(count)) {
        sample = echo.front().sample;
        echo.pop_front();
    }
}

PlayedSound playedSound(u32 device)
{
    std::lock_guard guard(unit.lock);
    const Device &played = unit.devices[device];
    return {played.keptRate, {played.kept.begin(), played.kept.end()}};
}

// Only the recording is emptied; queue and echo go on.
void clearPlayedSound(u32 device)
{
    std::lock_guard guard(unit.lock);
    unit.devices[device].kept.clear();
}

} // namespace board

using namespace board;

i32 hd_audioout_open(u32 in, u32 out, u32 *path)
{
    return openSoundPath(__func__, Unit::AudioOutput, in, out, path);
}

i32 hd_audioout_set(u32 path, u32 parameter, const void *record)
{
    i32 result =
        setSoundPath(__func__, Unit::AudioOutput, path, parameter, record, recordSize(parameter));
    Device *device = findDevice(path);
    // The rate changes only when setSoundPath has accepted the record.
    if (result == 0 && device && parameter == HD_AUDIOOUT_PARAM_IN) {
        u32 rate = *static_cast<const u32 *>(record);
        std::lock_guard guard(unit.lock);
        // `push` divides by the rate, so it must not become 0.
        device->inputRate = rate ? rate : soundRate;
    }
    return result;
}

i32 vendor_audioout_set(u32 path, u32 item, const u32 *value)
{
    return setSoundPath(__func__, Unit::AudioOutput, path, item, value, sizeof(*value));
}

i32 hd_audioout_start(u32 path)
{
    return run(__func__, path, true);
}

i32 hd_audioout_stop(u32 path)
{
    return run(__func__, path, false);
}

i32 hd_audioout_push_in_buf(u32 path, const SOC_AUDIO_FRAME *frame, void *, i32 waitMs)
{
    if (auto ordered = countCall(__func__))
        return *ordered;
    Device *device = findDevice(path);
    return device ? push(*device, *frame, waitMs) : refused;
}
