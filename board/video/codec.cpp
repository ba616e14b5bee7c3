// Loads the codecs with their first use.
#include "board/video/codec.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "picture/colour_pixel.h"

namespace board {
namespace {

using MakeCodecs = Codecs *(*)();

/** The library of the codecs lies beside this one. */
std::string libraryPath()
{
    // Asks the loader which file holds the code of codecs, so the path does not depend on the
    // working directory.
    Dl_info self = {};
    dladdr(reinterpret_cast<void *>(codecs), &self);
    std::string path = self.dli_fname;
    // Without a slash rfind gives npos, and npos + 1 is 0: the bare file name remains.
    return path.substr(0, path.rfind('/') + 1) + "libboard_codec.so";
}

Codecs &load()
{
    // Never closed, since the code of the returned object lives in this library.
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
    // Initialised once, even when several threads come first at the same time.
    static Codecs &loaded = load();
    return loaded;
}

void copyToNv12(const Picture &decoded, const Picture &nv12)
{
    const auto &[luma, u, v] = decoded.planes;
    // Line by line, because the strides of the two pictures can differ.
    for (u32 y = 0; y < luma.height; y++)
        memcpy(nv12.planes[0].line(y), luma.line(y), luma.width);

    const Plane &chroma = nv12.planes[1];
    // A grey picture brings no chroma to copy. The width of the chroma plane counts pairs, hence
    // twice as many bytes.
    if (decoded.format == SOC_FORMAT_GREY)
        for (u32 y = 0; y < chroma.height; y++)
            memset(chroma.line(y), dsp::neutralChroma, chroma.width * 2);
    else
        dsp::copyPairs(dsp::planarChroma<const u8>(u.data, v.data, u.stride),
                       dsp::nv12Chroma(chroma.data, chroma.stride), chroma.width, chroma.height);
}

} // namespace board
