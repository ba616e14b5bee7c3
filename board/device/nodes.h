// Device nodes that the board answers itself. Any other path below /dev is an ordinary file of the
// board root.
//
//     class UsbCamera : public board::DeviceNode { ... };
//     const bool isAdded = board::addNode("/dev/video0", *new UsbCamera);
#pragma once

#include <string>

#include "dsp/types.h"

namespace board {

/** A node answers with 0, or with an error number that becomes the caller's errno. */
class DeviceNode {
public:
    virtual ~DeviceNode() = default;

    /** Gives a new descriptor of its own to each opener: an event descriptor if not overridden. */
    virtual int open(int &fd);
    virtual int request(int fd, u32 code, void *argument) = 0;
    /** Called before the descriptor is closed. */
    virtual void close(int) {}

    /** Whether requests carry their value itself, not its address. */
    virtual bool takesValues() const { return false; }
};

/** Puts a node at a path; it is never destroyed. Answers true, to be called at the start. */
bool addNode(const std::string &path, DeviceNode &node);
void removeNode(const std::string &path);
bool isNode(const std::string &path);

/** How often the power of the USB port went on again: revives a hung camera. */
u32 usbPowerCycles();

} // namespace board
