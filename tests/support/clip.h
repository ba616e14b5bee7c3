// A short clip of an ordinary encoder and muxer, for tests of playback: numbered pictures of three
// slices each, and sound.
#pragma once

#include <vector>

#include "dsp/codec.h"
#include "dsp/types.h"

namespace test {

constexpr u32 clipPictures = 30;
constexpr u32 clipPictureRate = 15;
constexpr u32 clipGroup = 10; // every tenth picture is a key frame
constexpr u32 clipWidth = 320;
constexpr u32 clipHeight = 192;

/** The luma with which all of a picture is filled, give or take the encoder's losses. */
constexpr u32 clipLuma(u32 picture)
{
    return 30 + 6 * picture;
}

struct Clip {
    /** Pictures as start-code streams, key frames with their parameter sets in front. */
    std::vector<std::vector<u8>> pictures;
    std::vector<std::vector<u8>> sounds; // AAC of 8 kHz, one channel, no headers
    std::vector<u8> film;                // MP4, its index first; H.265 by turns of a second
    std::vector<u8> fragmentedFilm;
    std::vector<u8> mixedFilm; // the first pictures in its index, the others in fragments
};

/** H.264 or H.265. The pictures come as they are shown, or in the order of films. */
Clip makeClip(VIDEO_ENC_TYPE codec, bool isSorted = true);

} // namespace test
