// What a fresh board root holds: the device's directories, its sounds, and the reports of its
// drivers, which tests may change.
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <numbers>
#include <vector>

#include "board/device/root.h"
#include "dsp/types.h"

namespace board {
namespace {

// Lays out a root in three passes: the directories, the text reports, then tones that are computed
// on the spot. The tables hold paths as the device knows them, each with its leading slash, so the
// root's path is simply put in front. Directories must come first, because writeNew opens a file
// without making its folder. Since writeNew leaves existing files alone, a root that BOARD_ROOT
// names keeps changed reports from one run to the next.
constexpr const char *directories[] = {
    "/dev",
    "/home/app",
    "/home/config/7v_isp_config",
    "/home/config/AudioSave",
    "/home/config/compare",
    "/home/config/debug_log",
    "/home/config/dspdata",
    "/home/config/ocr",
    "/home/zor/audio",
    "/home/zor/dsp/AI/audio/tips",
    "/home/zor/dsp/isp",
    "/home/zor/t1",
    "/mnt/audio",
    "/mnt/pic",
    "/mnt/sd/pic",
    "/mnt/sd/test",
    "/proc/hdal/comm",
    "/proc/hdal/vcap",
    "/proc/hdal/vdec",
    "/proc/hdal/venc",
    "/proc/hdal/vout",
    "/proc/hdal/vprc",
    "/proc/nvt_drv_sys",
    "/proc/sensor",
    "/usr/bin",
    "/var",
};

struct TextFile {
    const char *path;
    const char *text;
};

// The folder of each file must come out of the directories above, if only as the parent of a
// longer entry: /proc/top relies on /proc/hdal/comm, the voices on the tips folder. In the memory
// reports Free is size less used: 1073741824 - 83886080 = 989855744.
constexpr TextFile texts[] = {
    {"/proc/sensor/info", "imx307"},
    {"/proc/hdal/comm/info",
     "DDR1 : base 0x0 size 1073741824 , used 83886080 , Free = 989855744, bytes\n"
     "DDR2 : base 0x0 size 1073741824 , used 83886080 , Free = 989855744, bytes\n"},
    {"/proc/nvt_drv_sys/dram1_info", "utilization: 23%\nefficiency: 71%\n"},
    {"/proc/nvt_drv_sys/dram2_info", "utilization: 23%\nefficiency: 71%\n"},
    {"/proc/hdal/vout/info", "ID PROC WIDTH HEIGHT FMT FPS\n0 1 1024 600 NV12 60\n"},
    {"/proc/hdal/vcap/info", "IN FRAME\nID PATH WIDTH HEIGHT FPS\n0 0 1920 1080 25\n"
                             "OUT WORK STATUS\nID PATH NEW PROC PUSH DROP\n0 0 25 25 25 0\n"},
    {"/proc/hdal/vdec/info", "VIDEODEC\n"},
    {"/proc/hdal/venc/info", "VIDEOENC\n"},
    {"/proc/hdal/vprc/info", "VIDEOPROC\n"},
    {"/proc/top", "CPU:  12% usr   3% sys  85% idle\n"
                  "812 1 root S 201m 20% 9% /home/app/zor_demo\n"},
    // Named in a shell command that the board only records.
    {"/home/zor/dsp/isp/isp_start.sh", "#!/bin/sh\n"},
    // Voices of the speech synthesis: only named, never read.
    {"/home/zor/dsp/AI/audio/qelmari.irf", " "},
    {"/home/zor/dsp/AI/audio/sorvinta.irf", " "},
    {"/home/zor/dsp/AI/audio/kelv.irf", " "},
    {"/home/zor/dsp/AI/audio/emberlina.irf", " "},
    {"/home/zor/dsp/AI/audio/common_cn.irf", " "},
    {"/home/zor/dsp/AI/audio/common_en.irf", " "},
};

// The length counts samples of one channel, not bytes: 6 * 16000 samples at a rate of 16000 last
// six seconds.
struct ToneFile {
    const char *path;
    u32 hertz;
    u32 rate;
    u32 samples;
};

// The size of a whole tip file with its head: 3072 - 44 leaves 3028 bytes, which are 1514 samples.
constexpr u32 tipBytes = 3072;
constexpr u32 waveHeadBytes = 44;
constexpr u32 tipSamples = (tipBytes - waveHeadBytes) / sizeof(i16);

constexpr ToneFile tones[] = {
    {"/home/zor/dsp/AI/audio/tips/Tips_MD.wav", 600, 8000, tipSamples},
    {"/home/zor/dsp/AI/audio/tips/Tips_FR.wav", 800, 8000, tipSamples},
    {"/home/zor/dsp/AI/audio/tips/Tips_1VN.wav", 1000, 8000, tipSamples},
    {"/home/zor/audio/prompt_alarm_ringtone.wav", 700, 8000, 8000},
    {"/mnt/audio/ref16.wav", 1000, 16000, 6 * 16000},
    {"/home/zor/t1/sin_1K.wav", 1000, 8000, 8000},
};

// Goes into the file byte for byte, so the order and width of the fields are the format itself.
// The four fields without a value here differ between tones and must be set before writing.
struct WaveHead {
    char riff[4] = {'R', 'I', 'F', 'F'};
    u32 riffBytes;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    u32 formatBytes = 16;
    u16 format = 1; // plain samples
    u16 channels = 1;
    u32 rate;
    u32 byteRate;
    u16 blockBytes = sizeof(i16);
    u16 sampleBits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    u32 dataBytes;
};
static_assert(sizeof(WaveHead) == waveHeadBytes);

/** All tones are multiples of 100 Hz, so that every hundredth of a second is the same. */
std::vector<i16> makeTone(const ToneFile &tone)
{
    constexpr double amplitude = 8000;
    std::vector<i16> samples(tone.samples);
    // 80 samples at a rate of 8000, which hold six whole waves of 600 Hz. A tone of 650 Hz would
    // end on half a wave and jump at each seam.
    u32 period = tone.rate / 100;
    // Must run upwards: after the first period each sample is a copy of one that is already there.
    for (u32 i = 0; i < tone.samples; i++)
        samples[i] =
            i < period
                ? i16(amplitude * std::sin(2 * std::numbers::pi * tone.hertz * i / tone.rate))
                : samples[i - period];
    return samples;
}

// The head may be null if its size is 0, as for the text files.
void writeNew(const std::string &path, const void *head, size_t headBytes, const void *data,
              size_t bytes)
{
    if (std::filesystem::exists(path))
        return;
    std::ofstream file(path, std::ios::binary);
    file.write(static_cast<const char *>(head), headBytes);
    file.write(static_cast<const char *>(data), bytes);
}

} // namespace

void fillRoot(const std::string &root)
{
    for (const char *directory : directories)
        std::filesystem::create_directories(root + directory);
    for (const TextFile &file : texts)
        writeNew(root + file.path, nullptr, 0, file.text, strlen(file.text));
    for (const ToneFile &tone : tones) {
        std::vector<i16> samples = makeTone(tone);
        u32 bytes = samples.size() * sizeof(i16);
        WaveHead head;
        head.rate = tone.rate;
        head.byteRate = tone.rate * sizeof(i16);
        head.dataBytes = bytes;
        // RIFF counts what follows its first eight bytes: 3028 + 44 - 8 = 3064 for a tip, in a
        // file of 3072.
        head.riffBytes = bytes + waveHeadBytes - 8;
        writeNew(root + tone.path, &head, sizeof(head), samples.data(), bytes);
    }
}

} // namespace board
