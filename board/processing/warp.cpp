// The calls of the scaling engine, and the warp itself.
#include "board/processing/warp.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

#include "board/device/calls.h"
#include "soc/scaling_engine.h"

namespace board {
namespace {

constexpr u32 ispChannels = 4;
constexpr u32 last = SOC_WARP_SIDE - 1;

/** A place in a plane, in 65,536ths of a pixel. */
struct Place {
    i32 x;
    i32 y;
};

using Row = std::array<Place, SOC_WARP_SIDE>;

struct Table {
    bool isOn = false;
    u32 entries[SOC_WARP_SIDE][SOC_WARP_SIDE] = {};
};

std::mutex tableLock;
Table tables[ispChannels];

/** So much of the way from one place to another; `part` in 65,536ths. */
Place between(const Place &from, const Place &to, i32 part)
{
    return {from.x + i32(i64(to.x - from.x) * part >> 16),
            from.y + i32(i64(to.y - from.y) * part >> 16)};
}

/** The entries of a row of the table as places of a plane, which may have half the size. */
Row placesOf(const u32 (&entries)[SOC_WARP_SIDE], const Plane &plane, u32 scale)
{
    Row row;
    for (u32 i = 0; i < row.size(); i++)
        row[i] = {
            i32(std::min<u32>((entries[i] & 0xFFFF) * (0x4000 / scale), (plane.width - 1) << 16)),
            i32(std::min<u32>((entries[i] >> 16) * (0x4000 / scale), (plane.height - 1) << 16))};
    return row;
}

/** Along each of the 64 pieces of a line the source moves in equal steps. */
template <u32 Bytes>
void drawLine(const Row &nodes, const Plane &source, u8 *line, u32 width)
{
    constexpr i32 half = 0x8000; // the nearest pixel
    const u32 span = std::max(width - 1, 1U);
    const i32 stepPart = (last << 16) / span;
    for (u32 piece = 0, x = 0; piece < last; piece++) {
        const Place &from = nodes[piece], &to = nodes[piece + 1];
        const Place step = between({0, 0}, {to.x - from.x, to.y - from.y}, stepPart);
        const i32 offset = x * last - piece * span; // 64ths of a pixel behind the piece's start
        Place place = {from.x + half + step.x / i32(last) * offset,
                       from.y + half + step.y / i32(last) * offset};
        const u32 end = piece + 1 == last ? width : ((piece + 1) * span + last - 1) / last;
        for (; x < end; x++) {
            memcpy(line + x * Bytes, source.line(place.y >> 16) + (place.x >> 16) * Bytes, Bytes);
            place.x += step.x;
            place.y += step.y;
        }
    }
}

void drawPlane(const Table &table, const Plane &source, const Plane &destination, u32 scale)
{
    const u32 span = std::max(destination.height - 1, 1U);
    u32 current = last; // no row
    Row above, below;
    for (u32 y = 0; y < destination.height; y++) {
        const u32 row = std::min(y * last / span, last - 1);
        if (row != current) {
            above = placesOf(table.entries[row], source, scale);
            below = placesOf(table.entries[row + 1], source, scale);
            current = row;
        }
        const i32 part = (u64(y * last - row * span) << 16) / span;
        Row nodes;
        for (u32 i = 0; i < nodes.size(); i++)
            nodes[i] = between(above[i], below[i], part);
        (source.pixelBytes == 2 ? drawLine<2> : drawLine<1>)(nodes, source, destination.line(y),
                                                             destination.width);
    }
}

i32 load(const VPE_2DLUT_PRM &record)
{
    if (record.ispChannel >= ispChannels || record.sizeCode != SOC_WARP_65)
        return -1;
    std::lock_guard guard(tableLock);
    for (u32 row = 0; row < SOC_WARP_SIDE; row++)
        std::ranges::copy(record.rows[row].entries, tables[record.ispChannel].entries[row]);
    return 0;
}

i32 switchTable(const SOC_WARP_SWITCH &record)
{
    if (record.ispChannel >= ispChannels)
        return -1;
    std::lock_guard guard(tableLock);
    tables[record.ispChannel].isOn = record.enable;
    return 0;
}

} // namespace

bool warp(const SOC_PROCESSING_CONFIG &device, const Picture &source, const Picture &destination)
{
    if (device.pipe != SOC_WARP_PIPE || device.ispIndex >= ispChannels)
        return false;
    std::unique_lock guard(tableLock);
    const Table table = tables[device.ispIndex];
    guard.unlock();
    if (!table.isOn)
        return false;
    for (u32 i = 0; i < source.planes.size(); i++)
        if (source.planes[i].data && destination.planes[i].data)
            drawPlane(table, source.planes[i], destination.planes[i], i == 0 ? 1 : 2);
    return true;
}

} // namespace board

i32 vendor_vpe_get_cmd(u32 item, u32 *value)
{
    constexpr u32 version = 0x00010000;
    if (auto ordered = board::noteCall("vendor_vpe_get_cmd", item))
        return *ordered;
    if (item != VPET_ITEM_VERSION)
        return -1;
    *value = version;
    return 0;
}

i32 vendor_vpe_init()
{
    return board::noteCall("vendor_vpe_init").value_or(0);
}

i32 vendor_vpe_set_cmd(u32 item, const void *record)
{
    if (item == VPET_ITEM_2DLUT_PARAM) { // too large for the record of calls
        if (auto ordered = board::countItem("vendor_vpe_set_cmd", item))
            return *ordered;
        return board::load(*static_cast<const VPE_2DLUT_PRM *>(record));
    }
    if (item != VPET_ITEM_2DLUT_SWITCH)
        return -1;
    auto &block = *static_cast<const SOC_WARP_SWITCH *>(record);
    if (auto ordered = board::noteItem("vendor_vpe_set_cmd", item,
                                       {static_cast<const u8 *>(record), sizeof(block)}))
        return *ordered;
    return board::switchTable(block);
}
