// The nodes of the board driver: records, lights, infrared cut, panel, power and reset lines.
#include <errno.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>

#include "board/device/control.h"
#include "board/device/nodes.h"

namespace board {
namespace {

// A table lists which request codes each node knows, and one DriverNode for each path looks its
// requests up there. A request's first word is kept under the node's path and code, then the
// entry's function, if it has one, fills the argument or changes the state. Reads of a light or
// cut setting thus give back what was last written with the matching write code. The state is
// shared by all nodes: a mutex guards the kept words, the other fields are atomic.
constexpr u32 frequencyWrite = 0x40044E01;
constexpr u32 cutWrite = 0x40044901;
constexpr u32 usbPower = 0x40084D05;
constexpr u32 bridgeWrite = 0x40044C00;

struct State {
    std::mutex lock;
    std::map<std::string, u32> written = {
        {nodeRequest("/dev/lcd_control", bridgeWrite), 1}, // awake
    };
    std::atomic<u32> powerCycles = 0;
    std::atomic<bool> isUsbPowered = true;
    std::atomic<u8> motionPin = 0;
};

State &state = *new State;

// Takes the code of the write, not of the read that is being answered. It locks the state through
// lastWritten, so the caller must not hold that lock.
void giveWord(void *argument, const char *node, u32 request)
{
    u32 value = lastWritten(node, request);
    memcpy(argument, &value, sizeof(value));
}

/** A block of memory that the driver fills, named by its address and length. */
struct FillRequest {
    void *buffer;
    u32 length;
};

// A code counts only together with its node: the same code on another path is refused.
struct Request {
    const char *node;
    u32 code;
    void (*answer)(void *argument); // without one the argument is only kept
};

constexpr Request requests[] = {
    {"/dev/DDM/pcp", 0xC200500D,
     [](void *argument) { memcpy(argument, &hardware(), sizeof(CPLD_HW_INFO)); }},
    {"/dev/DDM/pcp", 0x40085008,
     [](void *argument) {
         auto *fill = static_cast<FillRequest *>(argument);
         // The caller's length limits the copy, so a shorter buffer gets just the start of the
         // record.
         memcpy(fill->buffer, &factoryRecord(),
                std::min<size_t>(fill->length, sizeof(SOC_FACTORY_RECORD)));
     }},
    {"/dev/DDM/pwmLight", 0x40014700, nullptr}, // level
    {"/dev/DDM/pwmIR", 0x40014E00, nullptr},    // level
    {"/dev/DDM/pwmIR", frequencyWrite, nullptr},
    {"/dev/DDM/pwmIR", 0x80044E02,
     [](void *argument) { giveWord(argument, "/dev/DDM/pwmIR", frequencyWrite); }},
    {"/dev/DDM/vsync", 0x5602, nullptr},         // strobe on
    {"/dev/DDM/vsync", 0x5603, nullptr},         // strobe off
    {"/dev/DDM/vsync", 0x40045600, nullptr},     // strobe low time
    {"/dev/DDM/vsync", 0x40045601, nullptr},     // strobe delay
    {"/dev/DDM/backlight", 0x40014200, nullptr}, // level
    {"/dev/DDM/icr", cutWrite, nullptr},
    {"/dev/DDM/icr", 0x80044900,
     [](void *argument) { giveWord(argument, "/dev/DDM/icr", cutWrite); }},
    {"/dev/DDM/misc", 0x40084D0C, nullptr}, // panel power
    {"/dev/DDM/misc", 0x40084D0D, nullptr}, // panel standby
    {"/dev/DDM/misc", 0x40084D1A, nullptr}, // sensor power
    {"/dev/DDM/misc", 0x40084D1C,
     [](void *argument) { static_cast<u8 *>(argument)[1] = state.motionPin; }},
    {"/dev/DDM/misc", usbPower,
     [](void *argument) {
         bool isOn = static_cast<u8 *>(argument)[1] != 0;
         bool wasOn = state.isUsbPowered.exchange(isOn);
         // Counts changes from off to on. Power is on at the start, so a first "on" adds nothing,
         // while "off, on, on" adds 1.
         state.powerCycles += isOn && !wasOn;
     }},
    {"/dev/DDM/reset", 0x40085201, nullptr},
    {"/dev/DDM/reset", 0x80085200, nullptr},
    {"/dev/DDM/sound", 0x401C5308, nullptr},    // amplifier on
    {"/dev/DDM/sound", 0x401C5307, nullptr},    // amplifier off
    {"/dev/lcd_control", bridgeWrite, nullptr}, // display bridge: asleep 0, awake 1
};

class DriverNode : public DeviceNode {
public:
    explicit DriverNode(const char *path) : path_(path) {}

    int request(int, u32 code, void *argument) override
    {
        auto found = std::ranges::find_if(requests, [&](const Request &request) {
            return request.code == code && path_ == request.node;
        });
        // Errors go back as positive numbers; __wrap_ioctl turns them into -1 and errno.
        if (found == std::end(requests))
            return ENOTTY;
        // Comes before the answer and has released the lock by then, as giveWord takes it again.
        keep(code, argument);
        if (found->answer)
            found->answer(argument);
        return 0;
    }

    // The backlight's level is passed in place of the pointer, so its argument must never be read
    // as an address.
    bool takesValues() const override { return path_ == "/dev/DDM/backlight"; }

private:
    void keep(u32 code, void *argument)
    {
        // The size in the code limits what is read: 0x40014700 says one byte, so the other three
        // stay 0, and 0x5602 says none, which keeps 0.
        u32 word = takesValues() ? u32(argument) : 0;
        if (!takesValues() && argument)
            memcpy(&word, argument, std::min<size_t>(_IOC_SIZE(code), sizeof(word)));
        std::lock_guard guard(state.lock);
        state.written[nodeRequest(path_, code)] = word;
    }

    std::string path_;
};

bool addDriverNodes()
{
    // Several entries name the same node; the check makes one object for each path.
    for (const Request &request : requests)
        if (!isNode(request.node))
            addNode(request.node, *new DriverNode(request.node));
    // No table entry names this path, so a request that reaches the node gets ENOTTY. __wrap_ioctl
    // answers the redirection before that.
    addNode("/dev/console", *new DriverNode("/dev/console")); // takes only the redirection
    return true;
}

const bool isAdded = addDriverNodes();

} // namespace

// Gives 0 for a request that never came, just as for a written 0.
u32 lastWritten(const std::string &node, u32 request)
{
    std::lock_guard guard(state.lock);
    auto found = state.written.find(nodeRequest(node, request));
    return found == state.written.end() ? 0 : found->second;
}

void setMotionPin(u8 level)
{
    state.motionPin = level;
}

u32 usbPowerCycles()
{
    return state.powerCycles;
}

} // namespace board
