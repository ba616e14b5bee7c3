// Folders and files of collected speech.
#include "speech/keywords/keyword_capture.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_kws");

namespace {

template <size_t Size>
std::string textOf(const char (&field)[Size])
{
    return {field, strnlen(field, Size)};
}

/** Everybody may write there, whatever the file mask of the process says. */
i32 makeFolder(const std::string &path)
{
    constexpr mode_t everybody = 0777;
    if (mkdir(path.c_str(), everybody) != 0) {
        if (errno == EEXIST) {
            LOG_WARN("%s exit !!", path.c_str());
            return 0;
        }
        LOG_ERROR("mkdir failed,err:%d !!!!", errno);
        return -1;
    }
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0 || fchmod(folder, everybody) != 0)
        LOG_WARN("mode of %s is left, err:%d", path.c_str(), errno);
    if (folder >= 0)
        ::close(folder);
    return 0;
}

} // namespace

bool dsp::KeywordCapture::isNamed(const SPEECH_KWS_PRM &prm)
{
    for (const std::string &name : {textOf(prm.serial), textOf(prm.name)})
        if (name.find('/') != std::string::npos || name.find("..") != std::string::npos)
            return false;
    return true;
}

i32 dsp::KeywordCapture::open(const SPEECH_KWS_PRM &prm)
{
    close();
    DATE_TIME now;
    SAL_getDateTime(&now);
    const std::string name = textOf(prm.name);
    const std::string speaker = textOf(prm.serial) + "_" + std::to_string(now.year) +
                                std::to_string(now.month) + std::to_string(now.day);
    const std::string folder = "/home/config/kws_audio_" + speaker;
    const std::string nameFolder = folder + "/" + name + "_" + speaker;
    if (makeFolder(folder) != 0 || makeFolder(nameFolder) != 0) {
        LOG_ERROR("mkdir failed !!!!");
        return -1;
    }
    const std::string path =
        nameFolder + "/WORD_" + std::to_string(prm.wordId) + "_seri_" + speaker + ".pcm";
    file_ = fopen(path.c_str(), "a+");
    if (!file_) {
        LOG_ERROR("name:%s, %s create failed !!!!", name.c_str(), path.c_str());
        return -1;
    }
    LOG_INFO("name:%s, path: %s ", name.c_str(), path.c_str());
    return 0;
}

void dsp::KeywordCapture::close()
{
    if (file_)
        fclose(file_);
    file_ = nullptr;
}

void dsp::KeywordCapture::write(std::span<const u8> speech)
{
    if (!file_)
        return;
    if (fwrite(speech.data(), 1, speech.size(), file_) != speech.size() || fflush(file_) != 0)
        LOG_ERROR("speech is lost, err:%d", errno);
}
