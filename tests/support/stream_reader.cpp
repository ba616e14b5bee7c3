// Loads the reader after the program has started: the address sanitizer needs the room that the
// many libraries behind libavformat would take.
#include "tests/support/stream_reader.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "tests/support/clip.h"

namespace test {
namespace {

void *findFunction(const char *name)
{
    void *library = dlopen(TEST_READER, RTLD_NOW);
    if (!library) {
        fprintf(stderr, "no stream reader: %s\n", dlerror());
        abort();
    }
    return dlsym(library, name);
}

} // namespace

StreamReader &streamReader()
{
    static StreamReader &reader =
        *reinterpret_cast<StreamReader *(*)()>(findFunction("makeStreamReader"))();
    return reader;
}

Clip makeClip(VIDEO_ENC_TYPE codec, bool isSorted)
{
    const std::unique_ptr<Clip> clip(reinterpret_cast<Clip *(*)(VIDEO_ENC_TYPE, bool)>(
        findFunction("makeTestClip"))(codec, isSorted));
    return std::move(*clip);
}

std::vector<u8> joinPackets(const std::vector<StreamPacket> &packets, bool isVideo)
{
    std::vector<u8> joined;
    for (const StreamPacket &packet : packets)
        if (packet.isVideo == isVideo)
            joined.insert(joined.end(), packet.data.begin(), packet.data.end());
    return joined;
}

} // namespace test
