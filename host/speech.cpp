#include "speech.h"

#include <cstdio>

#include "dsp/audio.h"

namespace {

std::string path; // set before the first event

} // namespace

void speak(const std::string &text, const std::string &folder)
{
    if (!folder.empty())
        path = folder + "/speech.wav";
    AUDIO_TTS_PRM prm = {};
    prm.mode = AUDIO_TTS_TO_HOST;
    prm.text = text.data(); // the library copies it
    prm.textLen = text.size();
    prm.sampleRate = 16000;
    prm.voice = "kelv";
    prm.encoding = "UTF8";
    prm.speed = prm.volume = prm.pitch = 50;
    if (SendCmdToDsp(HOST_CMD_SET_TTS_PARAM, 0, 0, &prm) != 0)
        fprintf(stderr, "the text is not spoken\n");
}

void keepSpeech(const void *data, u32 size)
{
    if (FILE *file = path.empty() ? nullptr : fopen(path.c_str(), "wb")) {
        fwrite(data, 1, size, file);
        fclose(file);
    }
    fprintf(stderr, "speech of %u bytes%s%s\n", size, path.empty() ? "" : ", in ", path.c_str());
}
