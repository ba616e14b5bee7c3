// The host's ends of the talk-back rings, and the coding of what goes through them.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <span>
#include <thread>
#include <vector>

#include "audio/codec/audio_codec.h"
#include "dsp/dsp.h"
#include "platform/clock.h"
#include "tests/support/wait.h"

/** Takes the next bytes that the library has heard. */
inline std::vector<u8> hearTalk(TALKBACK_POOL &pool, u32 count)
{
    std::vector<u8> bytes;
    // Whole frames are taken, so the result can be longer than count. After a timeout it is
    // shorter, and the test is marked as failed.
    while (bytes.size() < count) {
        // The library's thread moves DspWIdx, hence the atomic read. HostRIdx is moved on this
        // side, after the frame has been copied.
        if (!waitUntil([&] { return std::atomic_ref(pool.DspWIdx) != pool.HostRIdx; })) {
            ADD_FAILURE() << "silence after " << bytes.size() << " bytes";
            break;
        }
        const u8 *frame = pool.out[pool.HostRIdx];
        bytes.insert(bytes.end(), frame, frame + TALKBACK_FRAME_SIZE);
        pool.HostRIdx = (pool.HostRIdx + 1) % TALKBACK_FRAME_CNT;
    }
    return bytes;
}

/** Sends bytes as fast as the library plays them. */
class Talker {
public:
    // The thread keeps a reference to the pool, which therefore has to outlive the Talker.
    Talker(TALKBACK_POOL &pool, std::vector<u8> bytes)
        : bytes_(std::move(bytes)), thread_([this, &pool](std::stop_token stop) {
              constexpr u32 ahead = 10; // frames
              for (std::span<const u8> rest = bytes_;
                   rest.size() >= TALKBACK_FRAME_SIZE && !stop.stop_requested();) {
                  const u32 at = pool.HostWIdx, next = (at + 1) % TALKBACK_FRAME_CNT;
                  const u32 reader = std::atomic_ref(pool.DspRIdx);
                  // Frames sent but not yet read, counted around the end of the ring. With 64
                  // frames, at 3 and reader 60 give (3 + 64 - 60) % 64 = 7, so another may go;
                  // from 10 on the thread sleeps and looks again.
                  if ((at + TALKBACK_FRAME_CNT - reader) % TALKBACK_FRAME_CNT >= ahead) {
                      SAL_msleep(5);
                      continue;
                  }
                  std::copy_n(rest.data(), TALKBACK_FRAME_SIZE, pool.in[at]);
                  // Stored after the copy, since the new index tells the library that the frame is
                  // complete. A rest shorter than a frame is not sent.
                  std::atomic_ref(pool.HostWIdx) = next;
                  rest = rest.subspan(TALKBACK_FRAME_SIZE);
              }
          })
    {
    }

private:
    // Declared before the thread, so it is filled before the thread reads it and destroyed only
    // after the thread has been joined.
    const std::vector<u8> bytes_;
    std::jthread thread_;
};

// Decodes all bytes with a single call, so the decoded sound has to fit into AUDIO_DEC_OUT_SIZE.
// The samples are copied out before the output buffer goes.
inline std::vector<i16> decodeTalk(AUDIO_ENC_TYPE codec, std::span<const u8> bytes)
{
    std::vector<u8> output(AUDIO_DEC_OUT_SIZE);
    AUDIO_CODEC_HNDL decoder = {};
    decoder.outAddr = output.data();
    decoder.outSize = output.size();
    decoder.enType = codec;
    decoder.inAddr = bytes.data();
    decoder.inLen = bytes.size();
    Audio_DrvDecReister(&decoder, AUDIO_DEC_OTHER);
    EXPECT_EQ(Audio_drvProcess(0, &decoder), 0);
    auto *samples = reinterpret_cast<const i16 *>(output.data());
    return {samples, samples + decoder.outLen / sizeof(i16)};
}

/** Codes samples of 8,000 Hz. */
inline std::vector<u8> codeTalk(AUDIO_ENC_TYPE codec, std::span<const i16> samples)
{
    constexpr u32 frameSamples = 320;
    std::vector<u8> bytes, output(AUDIO_ENC_OUT_SIZE), work(AUDIO_ENC_WORK_SIZE);
    AUDIO_CODEC_HNDL coder = {};
    coder.outAddr = output.data();
    coder.outSize = output.size();
    coder.workBuf = work.data();
    coder.workSize = work.size();
    coder.enType = codec;
    coder.inLen = frameSamples * sizeof(i16);
    Audio_DrvEncReister(&coder);
    // The coder is set up once and serves all frames, so whatever it keeps in the work buffer
    // carries over. A last piece under 320 samples is dropped: of 700 samples, 640 are coded.
    for (; samples.size() >= frameSamples; samples = samples.subspan(frameSamples)) {
        coder.inAddr = reinterpret_cast<const u8 *>(samples.data());
        // A frame for which the coder reports an error adds nothing, and coding goes on with the
        // next.
        if (Audio_drvProcess(0, &coder) == 0)
            bytes.insert(bytes.end(), coder.outAddr, coder.outAddr + coder.outLen);
    }
    return bytes;
}
