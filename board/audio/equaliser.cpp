// The equaliser: keeps its setting, and lets the sound pass.
#include <cstring>

#include "board/audio/instance.h"

namespace {

using namespace board;

// The record that the caller passes to ZOR_EQ_Create, copied byte for byte. Order and sizes of the
// fields must stay as they are: 36 values of 4 bytes.
struct Setting {
    i32 centres[8];
    i32 widths[8];
    i32 gains[8];
    i32 filters[6]; // values of the keys from HIGHPASS_FREQUENCY on
    i32 enables[6]; // values of the keys from LIB_ENABLE on
};
static_assert(sizeof(Setting) == 144);

// setKey and getKey reach the setting through valueToSet and valueToGet. The two number their keys
// from different bases but lead to the same values, so what is set under one can be read under the
// other.
struct Equaliser : AudioInstance<ZOR_AUDIO_PARAMETERS> {
    static constexpr i32 keyCommand = ZOR_AUDIO_ONE_KEY;

    Setting setting;

    i32 *valueToSet(i32 key) { return find(key - ZOR_EQ_SET_LIB_ENABLE); }
    i32 *valueToGet(i32 key) { return find(key - ZOR_EQ_GET_LIB_ENABLE); }

private:
    // The index is unsigned: a key below the base becomes a huge number and ends as nullptr, which
    // the callers answer with a failure.
    i32 *find(u32 index)
    {
        // The distance between the two groups of keys. Neither array may have fewer entries than
        // this. Index `kind` + 1 is filters[1], and 2 * `kind` is already outside.
        constexpr u32 kind = ZOR_EQ_GET_HIGHPASS_FREQUENCY - ZOR_EQ_GET_LIB_ENABLE;
        return index < kind       ? &setting.enables[index]
               : index < 2 * kind ? &setting.filters[index - kind]
                                  : nullptr;
    }
};

} // namespace

i32 ZOR_EQ_GetMemSize(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory)
{
    return tellMemory<Equaliser>(__func__, parameters, memory);
}

i32 ZOR_EQ_Create(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                  const void *setting, void **handle)
{
    // Checked before createInstance, so a call without a setting is not noted.
    if (!setting)
        return audioFailure;
    i32 result = createInstance<Equaliser>(__func__, parameters, memory, handle);
    // The copy has to come second, since createInstance starts the instance with zeros.
    if (result == ZOR_AUDIO_OK)
        memcpy(&findInstance<Equaliser>(*handle)->setting, setting, sizeof(Setting));
    return result;
}

i32 ZOR_EQ_SetConfig(void *handle, i32 command, const void *values, i32 length)
{
    return setKey<Equaliser>(__func__, handle, command, values, length);
}

i32 ZOR_EQ_GetConfig(void *handle, i32 command, void *values, i32 length)
{
    // All other commands ask for one key; this one reads the bands together.
    if (command != ZOR_EQ_PEAKING_BANDS)
        return getKey<Equaliser>(__func__, handle, command, values, length);
    if (auto ordered = noteItem(__func__, command, {}))
        return *ordered;
    auto *instance = findInstance<Equaliser>(handle);
    if (!instance || !values || length != sizeof(ZOR_EQ_PEAKING))
        return audioFailure;
    auto &peaking = *static_cast<ZOR_EQ_PEAKING *>(values);
    const Setting &setting = instance->setting;
    // Clears whatever the loop does not fill.
    peaking = {};
    for (u32 i = 0; i < std::size(peaking.bands); i++)
        peaking.bands[i] = {setting.centres[i], setting.widths[i], setting.gains[i]};
    return ZOR_AUDIO_OK;
}

i32 ZOR_EQ_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    return process<Equaliser, ZOR_EQ_IN, ZOR_EQ_OUT>(
        __func__, handle, in, inBytes, out, outBytes,
        [](Equaliser &, const ZOR_EQ_IN &in, ZOR_EQ_OUT &out) {
            // memmove, because a caller may have the sound processed in place. No value of the
            // setting is used here.
            memmove(out.samples, in.samples, in.count * sizeof(i16));
        });
}
