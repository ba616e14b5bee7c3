// The coders that work for the instances.
#include "board/audio/coder_instance.h"

#include <list>
#include <memory>
#include <mutex>

#include "board/video/codec.h"

namespace board {
namespace {

constexpr size_t mostCoders = 32;

struct OpenCoder {
    u32 number;
    std::shared_ptr<SoundCoder> coder; // its user keeps one that is closed meanwhile
};

struct OpenCoders {
    std::mutex lock;
    std::list<OpenCoder> list; // the one that was used last comes first
    u32 lastNumber = 0;

    std::shared_ptr<SoundCoder> use(u32 &number, const SoundCoderSettings &settings)
    {
        std::lock_guard guard(lock);
        if (number == 0)
            number = ++lastNumber;
        auto found = std::ranges::find(list, number, &OpenCoder::number);
        if (found != list.end())
            list.splice(list.begin(), list, found);
        else
            list.push_front({number, codecs().makeSoundCoder(settings)});
        if (list.size() > mostCoders)
            list.pop_back();
        return list.front().coder;
    }
};

// Threads outlive main: the coders are never destroyed.
OpenCoders &openCoders = *new OpenCoders;

} // namespace

u32 codeSound(u32 &number, const SoundCoderSettings &settings, std::span<const u8> frame,
              std::span<u8> out)
{
    std::shared_ptr<SoundCoder> coder = openCoders.use(number, settings);
    std::span<const u8> coded = coder->code(frame);
    if (coded.size() > out.size())
        return 0;
    std::ranges::copy(coded, out.begin());
    return coded.size();
}

} // namespace board
