// One device of the video-processing unit: where its pictures come from, and how each of its
// outputs shows them. A picture is made when somebody asks for it; behind each pull of a camera's
// picture a thread makes the next one, which waits for the next pull, however old it gets.
#pragma once

#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "board/memory/paths.h"
#include "board/memory/picture.h"
#include "board/memory/settings.h"
#include "board/processing/processed.h"
#include "soc/processing.h"

namespace board {

class ProcessingDevice {
public:
    i32 open(u32 input, const PathPlace &place);
    i32 run(u32 output, bool isRunning);

    /** Records of an output, or of the WHOLE_DEVICE. */
    static constexpr u32 WHOLE_DEVICE = SOC_PROCESSING_OUTPUTS;
    void set(u32 holder, u32 parameter, const void *record, u32 size);
    void get(u32 holder, u32 parameter, void *record, u32 size);
    void setAlignment(u32 output, u32 pixels);

    i32 pull(u32 output, SOC_VIDEO_FRAME &frame, i32 milliseconds);
    void release(u32 output, const SOC_VIDEO_FRAME &frame);
    bool push(const SOC_VIDEO_FRAME &frame);

    /** Draws a pushed picture into the caller's frames: the n-th gets what output n shows. */
    bool draw(const SOC_VIDEO_FRAME &frame, const SOC_VIDEO_FRAME *targets);

    /** The next picture of an output for the unit bound behind it. */
    bool give(u32 output, PicturePosition &position, const PictureWish &wish,
              SOC_VIDEO_FRAME &frame);

    /** Makes the picture that the next pull gives, unless it is ready. */
    bool makeAhead(u32 output);
    /** The same for all outputs from which camera pictures are pulled. */
    void workAhead();

private:
    struct InputPicture {
        u64 number = 0; // runs in its source
        std::shared_ptr<const SOC_VIDEO_FRAME> frame;
    };
    using Filter = std::function<bool(u64 number)>;

    struct Output {
        bool isOpen = false;
        bool isRunning = false;
        u64 startedAfter = 0; // pictures pushed before are not for it
        u32 alignment = 16;
        u32 lentFrames = 0;
        std::optional<SOC_VIDEO_FRAME> drawn; // in the caller's memory, for the next pull

        std::mutex pulling; // of the rest
        PicturePosition position;
        std::optional<SOC_VIDEO_FRAME> madeAhead;
        std::atomic<bool> worksAhead = false;
    };

    template <typename Record>
    Record setting(u32 holder, u32 parameter) const
    {
        return settings_[holder].get<Record>(parameter);
    }
    SOC_PROCESSING_OUTPUT attributes(u32 output) const;
    PictureMap mapUnscaled(u32 output, u32 width, u32 height) const;
    PictureMap mapTo(u32 output, const SOC_VIDEO_FRAME &input) const;
    bool drawOutput(u32 output, const SOC_VIDEO_FRAME &frame, const SOC_VIDEO_FRAME &target);
    bool makeForPull(u32 output, SOC_VIDEO_FRAME &frame);
    bool showsCamera() const;

    InputPicture nextInput(const std::optional<PathPlace> &source, u64 after, const Filter &isDue);
    InputPicture nextPushed(u64 after, const Filter &isDue);
    InputPicture newestInput(const PathPlace &source, const Filter &isDue);

    std::mutex lock_;
    u32 input_ = 0;
    bool isControlOpen_ = false;
    std::array<Output, SOC_PROCESSING_OUTPUTS> outputs_;
    std::array<Settings, SOC_PROCESSING_OUTPUTS + 1> settings_;
    u64 pushed_ = 0;
    std::deque<InputPicture> waiting_;

    std::mutex newestLock_; // held while a picture is fetched: all outputs share it
    InputPicture newest_;
    u32 newestSource_ = 0;
    u64 newestSince_ = 0;
    PicturePosition newestPosition_; // when another device is the source
};

/** Devices count from 0 to 9. */
ProcessingDevice &processingDevice(u32 device);

} // namespace board
