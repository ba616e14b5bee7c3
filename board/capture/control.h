// What tests do with the simulated cameras: their signal, what they see, the USB camera's plug.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "board/capture/face_tile.h"
#include "dsp/types.h"

namespace board {

// --- Cameras ------------------------------------------------------------------------------------

enum class Signal {
    Present,
    LostUntilRestart, // comes back when the capture path is started again
    Lost,
};
void setSignal(u32 camera, Signal signal);

/** The gain at which the sensor works, 5 at the start: below 32 the picture counts as day. */
void setSensorGain(u32 camera, u32 gain);

/** What the tuning library says about fusion: 0 not wanted, 2 wanted. */
void setFusionStatus(u32 camera, u32 status);

struct SceneCode {
    std::string text;
    u32 x; // of its middle
    u32 y;
    u32 side; // with its quiet zone
    u32 degrees = 0;
};

// What all cameras see. Places count in pixels of the upright picture.
void setSquareMoving(bool isMoving);
void setTimeShown(bool isShown);            // along the top edge, where motion detection sees it
void setFaces(std::vector<FaceTile> faces); // one that is not live is a photo: face_tile.h
void setCode(std::optional<SceneCode> code);
void setInfraredShift(u32 pixels); // how far the infrared camera sees it to the right
/** A picture in place of bars and square, without gaps between lines; an empty one ends it. */
void setScenePicture(std::vector<u8> nv12, u32 width, u32 height);

/** The time in milliseconds in a frame's top edge; from an upright picture of any size. */
u32 shownTime(const u8 *luma, u32 width, u32 height, u32 stride);

// --- USB camera ---------------------------------------------------------------------------------

/** Plugs the camera in at /dev/video<number>, where it was or elsewhere; -1 pulls it out. */
void plugUsbCamera(i32 number);

/** No frame comes any more until the USB power has been off and on. */
void hangUsbCamera();

struct UsbCameraSettings {
    std::string card = "5M AF";
    u32 capabilities = 0x04000001;
    u32 mostBuffers = 32;
    bool takesUserMemory = true;
};
void setUsbCamera(const UsbCameraSettings &settings);

/** What the driver says about the next frame, in place of the truth. */
void answerNextUsbFrame(u32 index, u32 bytesUsed);

} // namespace board
