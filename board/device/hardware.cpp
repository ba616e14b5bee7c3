// The hardware and factory records of each board type.
#include "soc/hardware.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>

#include "board/device/control.h"
#include "board/device/scene_file.h"

namespace board {
namespace {

// The table of boards holds what differs between types, and makeHardware turns one row into a
// complete hardware record. Both records are made at their first use and live on as statics, which
// callers get by reference and may change. The factory record is the same for every board type.
// The way back from record to type goes through the PCB number alone.
struct Board {
    u32 type;
    u32 pcbNumber;
    bool hasTurnedSensors;
    u8 sensors = 2;
    u8 memoryChips = 1;
    u8 displayVariant = 0;
};

constexpr u32 defaultBoard = 108;

// PCB numbers repeat: 123 and 124 differ in their sensor count, as do 126 and 127, and 119 and 130
// in the display variant.
constexpr Board boards[] = {
    {40, 61446, false, 2, 2},   {100, 61506, true},  {103, 61452, false},
    {104, 61403, false},        {106, 61512, false}, {107, 61429, false},
    {108, 61537, true},         {118, 61524, false}, {119, 4867, true},
    {121, 61475, false},        {122, 61468, false}, {123, 61549, false, 0},
    {124, 61549, false},        {125, 61487, false}, {126, 61553, false},
    {127, 61553, false, 0},     {128, 61491, false}, {129, 61417, false},
    {130, 4867, true, 2, 1, 1}, {131, 61431, false}, {132, 327687, false, 0},
};

// Panels that are higher than wide, and those that are mounted on their side.
constexpr u32 highPanels[] = {40, 108, 119, 129, 130};
constexpr u32 turnedPanels[] = {40, 100, 106, 118, 125, 126, 128, 129};

template <size_t Size>
bool contains(const u32 (&boardTypes)[Size], u32 boardType)
{
    return std::ranges::count(boardTypes, boardType) != 0;
}

CPLD_HW_INFO makeHardware(u32 boardType)
{
    auto board = std::ranges::find(boards, boardType, &Board::type);
    if (board == std::end(boards)) {
        fprintf(stderr, "board: no board of type %u\n", boardType);
        abort();
    }
    CPLD_HW_INFO record = {};
    record.pcbNumber = board->pcbNumber;
    record.memorySize = 8; // 1,024 MB
    record.memoryChips = board->memoryChips;
    record.sensorCount = board->sensors;
    // All sensor slots are filled, even on boards whose sensor count is 0.
    for (CPLD_HW_INFO::Sensor &sensor : record.sensors) {
        sensor.rotation = board->hasTurnedSensors;
        sensor.lensType = 1;
    }
    CPLD_HW_INFO::Display &display = record.displays[0];
    display.size = contains(highPanels, boardType) ? 6 : 7; // 600 x 1024 or 1024 x 600
    display.rotation = contains(turnedPanels, boardType);
    display.variant = board->displayVariant;
    return record;
}

/**
 * An ideal pair that fits the simulated scene: equal cameras, the visible one 27 mm beside the
 * infrared one.
 */
SOC_FACTORY_RECORD makeFactoryRecord()
{
    constexpr double focus = 1450, middleX = 960, middleY = 540;
    constexpr double camera[] = {focus, 0, middleX, 0, focus, middleY, 0, 0, 1};
    constexpr double distortion[8] = {};
    constexpr double turn[] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    constexpr double shift[] = {-0.02731, 0, 0};
    constexpr double left[] = {focus, 0, middleX, 0, 0, focus, middleY, 0, 0, 0, 1, 0};
    // The fourth number is focus times shift: 1450 x -0.02731 is about -39.6. Whoever changes one
    // of them must change the others.
    constexpr double right[] = {focus, 0, middleX, -39.6, 0, focus, middleY, 0, 0, 0, 1, 0};

    SOC_FACTORY_RECORD record = {};
    record.magic = SOC_FACTORY_MAGIC;
    u32 *value = record.values;
    auto add = [&](const auto &values) {
        // Stored as unsigned millionths above -2000: 0 becomes 2,000,000,000 and -39.6 becomes
        // 1,960,400,000. The 0.5 rounds, as the cast alone cuts off. Values from -2000 to about
        // 2294.9 fit into 32 bits.
        for (double v : values)
            *value++ = u32((v + 2000) * 1'000'000 + 0.5);
    };
    // Readers find the values by position, so this order is part of the format: 70 values without
    // gaps.
    add(camera);
    add(distortion);
    add(camera);
    add(distortion);
    add(turn);
    add(shift);
    add(left);
    add(right);
    return record;
}

} // namespace

CPLD_HW_INFO &hardware()
{
    static CPLD_HW_INFO record = [] {
        sceneFile(); // a mistake in it shows before anything has started
        const char *chosen = getenv("BOARD_TYPE");
        // BOARD_TYPE is read once, at the first call. A text that is no number gives 0, which no
        // board has, and ends the process.
        return makeHardware(chosen ? atoi(chosen) : defaultBoard);
    }();
    return record;
}

SOC_FACTORY_RECORD &factoryRecord()
{
    static SOC_FACTORY_RECORD record = makeFactoryRecord();
    return record;
}

// Replaces the whole record, so changes made to single fields before are lost.
void chooseBoard(u32 boardType)
{
    hardware() = makeHardware(boardType);
}

// After chooseBoard(130) this gives 119, and 0 once a test has set a PCB number that no row has.
u32 boardType()
{
    auto board = std::ranges::find(boards, hardware().pcbNumber, &Board::pcbNumber);
    return board == std::end(boards) ? 0 : board->type;
}

} // namespace board
