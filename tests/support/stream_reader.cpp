// Loads the reader after the program has started: the address sanitizer needs the room that the
// many libraries behind libavformat would take.
#include "tests/support/stream_reader.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

namespace test {
namespace {

StreamReader &load()
{
    void *library = dlopen(TEST_READER, RTLD_NOW);
    if (!library) {
        fprintf(stderr, "no stream reader: %s\n", dlerror());
        abort();
    }
    return *reinterpret_cast<StreamReader *(*)()>(dlsym(library, "makeStreamReader"))();
}

} // namespace

StreamReader &streamReader()
{
    static StreamReader &reader = load();
    return reader;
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
