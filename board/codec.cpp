// Loads the codecs with their first use.
#include "board/codec.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace board {
namespace {

using MakeCodecs = Codecs *(*)();

/** The library of the codecs lies beside this one. */
std::string libraryPath()
{
    Dl_info self = {};
    dladdr(reinterpret_cast<void *>(codecs), &self);
    std::string path = self.dli_fname;
    return path.substr(0, path.rfind('/') + 1) + "libboard_codec.so";
}

Codecs &load()
{
    void *library = dlopen(libraryPath().c_str(), RTLD_NOW);
    auto make = library ? reinterpret_cast<MakeCodecs>(dlsym(library, "makeCodecs")) : nullptr;
    if (!make) {
        fprintf(stderr, "board: no codecs: %s\n", dlerror());
        abort();
    }
    return *make();
}

} // namespace

Codecs &codecs()
{
    static Codecs &loaded = load();
    return loaded;
}

} // namespace board
