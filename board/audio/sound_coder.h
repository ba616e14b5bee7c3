// Coding and decoding of sound. libavcodec does it, in the library that board/video/codec.h loads.
#pragma once

#include <span>

#include "dsp/types.h"

namespace board {

enum class SoundCodec { G722, G726, Aac, Mp3 };

struct SoundCoderSettings {
    SoundCodec codec;
    bool isEncoder;
    u32 channels = 1;   // of a decoder: the most that it gives
    u32 sampleRate = 0; // of an encoder, as the next one
    u32 bitRate = 0;    // 0: the codec's usual one
};

class SoundCoder {
public:
    virtual ~SoundCoder() = default;

    /**
     * Turns a frame of samples into coded bytes, or back; nothing when that fails. The result stays
     * until the next call. Samples have 16 bits, those of two channels alternate.
     */
    virtual std::span<const u8> code(std::span<const u8> in) = 0;
};

} // namespace board
