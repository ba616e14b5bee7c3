// What the light spotter hears, kept in files for its developers. Called by the spotter, under its
// lock.
#pragma once

#include <span>

#include "dsp/types.h"

namespace dsp {

class KeywordDump {
public:
    static constexpr u32 PIECE_BYTES = 8192;

    /** Type 0 keeps everything in one file, others give each wake period a file of its own. */
    void set(bool isOn, u32 type, u32 savedBytes);
    void add(std::span<const u8, PIECE_BYTES> piece, bool isWoken);

    u32 savedBytes() const { return savedBytes_; }

private:
    void addToPeriod(std::span<const u8, PIECE_BYTES> piece, bool isWoken);
    void save(std::span<const u8> sound, const char *path);

    bool isOn_;
    bool isAnnounced_;
    bool isInPeriod_;
    u32 type_;
    u32 savedBytes_;
    u32 period_;
    u8 before_[8 * PIECE_BYTES]; // what came before the wake word was understood
};

} // namespace dsp

extern "C" {
/**
 * Keeps sound of any place in the code, for a developer who puts a call there: each of ten channels
 * has a file, and one thread that writes it.
 */
void write_es(u32 channel, const void *data, u32 len); // kept for its name
}
