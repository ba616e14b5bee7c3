// Tones, to be sent through whatever changes sound, and to be found again behind it.
#pragma once

#include <initializer_list>
#include <span>
#include <vector>

#include "board/speech/spoken_code.h"
#include "dsp/audio.h"

namespace test {

/** `count` samples; with more channels, each next one sounds `hertz` higher. */
std::vector<i16> tone(u32 hertz, u32 rate, u32 count, double amplitude = 8000, u32 channels = 1);

/** The amplitude of a tone within samples. */
double strength(std::span<const i16> samples, u32 hertz, u32 rate);

/**
 * How far a tone strays from its first tenth of a second, as a part of its amplitude: near 0 for
 * one without gaps, since behind each gap it goes on in another phase.
 */
double unsteadiness(std::span<const i16> samples, u32 hertz, u32 rate);

/** Words at 16,000 Hz, with 400 ms of silence behind each. */
std::vector<i16> speakWords(std::initializer_list<board::SpokenWord> words);

/**
 * An utterance at 16,000 Hz, and half a second of silence, which ends it wherever it begins. A tone
 * stands for the speaker: two are told apart when they are more than 250 Hz apart.
 */
std::vector<i16> speakUtterance(u32 hertz, u32 ms);

/** Samples as the host has them played; of type 1 and the lowest rank. */
AUDIO_PLAY_PRM rawClip(const std::vector<i16> &samples, u32 rate = 16000);

/** So many frames of an MP3 file with such a tone, in stereo. */
std::vector<u8> mp3Tone(u32 hertz, u32 rate, u32 frames, u32 bitRate = 128000);

} // namespace test
