// What the closed audio libraries have in common: an instance lies whole in a block of its
// caller's, behind the mark of its library. Any failure has the same number.
//
//     struct Mixer : KeyedInstance<ZOR_AUDIO_PARAMETERS> {};
//     AUDIO_LIBRARY(ZOR_AMER, Mixer, ZOR_AUDIO_PARAMETERS, ZOR_AUDIO_MEMORY)
#pragma once

#include <algorithm>
#include <iterator>
#include <new>
#include <type_traits>

#include "board/device/calls.h"
#include "soc/audio_signal.h"

namespace board {

constexpr i32 audioFailure = static_cast<i32>(0x80000001);

/** Each library has one, at an address of its own. */
template <typename Instance>
inline const char libraryMark = 0;

template <typename Record>
struct AudioInstance {
    using Parameters = Record;
    static constexpr i32 success = 1;

    const char *mark;
    Parameters parameters;
};

template <typename Instance, typename Memory>
i32 tellMemory(const char *function, const void *parameters, Memory *memory)
{
    if (auto ordered = noteCall(function))
        return *ordered;
    if (!parameters || !memory)
        return audioFailure;
    memory->size = sizeof(Instance);
    memory->alignment = 16;
    return Instance::success;
}

template <typename Instance, typename Memory>
i32 createInstance(const char *function, const void *parameters, const Memory *memory,
                   void **handle)
{
    static_assert(std::is_trivially_destructible_v<Instance>);
    if (!parameters || !memory || !memory->base || !handle)
        return audioFailure;
    auto &given = *static_cast<const typename Instance::Parameters *>(parameters);
    if (auto ordered = noteCall(function, given))
        return *ordered;
    auto *instance = new (memory->base) Instance{};
    instance->mark = &libraryMark<Instance>;
    instance->parameters = given;
    *handle = instance;
    return Instance::success;
}

/** Defines GetMemSize and Create, which all libraries have. */
#define AUDIO_LIBRARY(library, Instance, Parameters, Memory)                                       \
    i32 library##_GetMemSize(const Parameters *parameters, Memory *memory)                         \
    {                                                                                              \
        return board::tellMemory<Instance>(__func__, parameters, memory);                          \
    }                                                                                              \
    i32 library##_Create(const Parameters *parameters, Memory *memory, void **handle)              \
    {                                                                                              \
        return board::createInstance<Instance>(__func__, parameters, memory, handle);              \
    }

/** The instance behind a handle; nullptr for another library's. */
template <typename Instance>
Instance *findInstance(void *handle)
{
    auto *instance = static_cast<Instance *>(handle);
    return instance && instance->mark == &libraryMark<Instance> ? instance : nullptr;
}

/** Runs `work(instance, in, out)` when the handle and the sizes of both records are right. */
template <typename Instance, typename In, typename Out, typename Work>
i32 process(const char *function, void *handle, const void *in, i32 inBytes, void *out,
            i32 outBytes, Work work)
{
    if (auto ordered = countCall(function))
        return *ordered;
    auto *instance = findInstance<Instance>(handle);
    if (!instance || !in || !out || inBytes != sizeof(In) || outBytes != sizeof(Out))
        return audioFailure;
    work(*instance, *static_cast<const In *>(in), *static_cast<Out *>(out));
    return Instance::success;
}

// --- Configuration by keys ----------------------------------------------------------------------

/** An instance that is configured by keys, and keeps the value of each. */
template <typename Record>
struct KeyedInstance : AudioInstance<Record> {
    static constexpr i32 keyCommand = ZOR_AUDIO_ONE_KEY;

    u32 keyCount;
    ZOR_AUDIO_CONFIG keys[16];

    /** Where a key's value lies, at first 0; nullptr when there are too many keys. */
    i32 *valueToSet(i32 key)
    {
        auto *end = keys + keyCount;
        auto *found = std::find_if(keys, end, [=](auto &entry) { return entry.key == key; });
        if (found == std::end(keys))
            return nullptr;
        if (found == end)
            keys[keyCount++] = {key, 0};
        return &found->value;
    }

    i32 *valueToGet(i32 key) { return valueToSet(key); }
};

/** Notes a SetConfig as {command, values}. */
inline std::optional<i32> noteConfig(const char *function, i32 command, const void *values,
                                     size_t bytes)
{
    return noteItem(function, command, {static_cast<const u8 *>(values), values ? bytes : 0});
}

/** The instance whose key is asked for; nullptr when anything else is. */
template <typename Instance>
Instance *findKeyed(void *handle, i32 command, const void *values, i32 length)
{
    bool isOneKey = values && command == Instance::keyCommand && length == sizeof(ZOR_AUDIO_CONFIG);
    return isOneKey ? findInstance<Instance>(handle) : nullptr;
}

template <typename Instance>
i32 setKey(const char *function, void *handle, i32 command, const void *values, i32 length)
{
    if (auto ordered = noteConfig(function, command, values, sizeof(ZOR_AUDIO_CONFIG)))
        return *ordered;
    auto *given = static_cast<const ZOR_AUDIO_CONFIG *>(values);
    auto *instance = findKeyed<Instance>(handle, command, values, length);
    i32 *value = instance ? instance->valueToSet(given->key) : nullptr;
    if (!value)
        return audioFailure;
    *value = given->value;
    return Instance::success;
}

template <typename Instance>
i32 getKey(const char *function, void *handle, i32 command, void *values, i32 length)
{
    if (auto ordered = noteItem(function, command, {}))
        return *ordered;
    auto *asked = static_cast<ZOR_AUDIO_CONFIG *>(values);
    auto *instance = findKeyed<Instance>(handle, command, values, length);
    i32 *value = instance ? instance->valueToGet(asked->key) : nullptr;
    if (!value)
        return audioFailure;
    asked->value = *value;
    return Instance::success;
}

} // namespace board
