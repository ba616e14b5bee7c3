// Speaking to the terminal, and what its host hears of it.
#pragma once

#include <initializer_list>

#include "board/audio/control.h"
#include "dsp/audio.h"
#include "tests/support/sound.h"
#include "tests/support/test_host.h"

namespace test {

inline void say(std::initializer_list<board::SpokenWord> words)
{
    board::appendSound(board::SoundInput::Microphone, speakWords(words));
}

/** One of SPEECH_RECOG_EVENT. */
inline u32 nextWordEvent()
{
    return TestHost::waitFor(STREAM_ELEMENT_SPEECH_RECOG).info.subCode;
}

} // namespace test
