// Stamps: small pictures that an encoder draws into all that it codes. Each is a path of its own
// from the encoder's input, and stays when the encoder's own path is closed.
#pragma once

#include <mutex>
#include <vector>

#include "board/memory/picture.h"
#include "board/memory/settings.h"
#include "soc/video_encoder.h"

namespace board {

/** The size of a stamp parameter's record; 0 for any other. */
constexpr u32 stampRecordSize(u32 parameter)
{
    switch (parameter) {
    case SOC_STAMP_BUFFER_PARAM:
        return sizeof(SOC_STAMP_BUFFER);
    case SOC_STAMP_PICTURE_PARAM:
        return sizeof(SOC_STAMP_PICTURE);
    case SOC_STAMP_PLACE_PARAM:
        return sizeof(SOC_STAMP_PLACE);
    }
    return 0;
}

class Stamp {
public:
    i32 open(u32 input);
    i32 close();
    i32 set(u32 parameter, const void *record);
    i32 get(u32 parameter, void *record);
    i32 start();
    i32 stop();

    bool isStarted();
    void draw(const Picture &nv12);

private:
    std::mutex lock_;
    bool isOpen_ = false;
    bool isStarted_ = false;
    Settings settings_;
    std::vector<u16> pixels_; // ARGB4444
};

/** The stamp of an encoder with this output id. */
Stamp &stampOf(u32 encoder, u32 id);

/** Whether an encoder draws any stamp at present. */
bool hasStamps(u32 encoder);
void drawStamps(u32 encoder, const Picture &nv12);

} // namespace board
