// A set of board types: the form in which start-up rows, refusals and capabilities name the boards
// that they hold for.
//
//     constexpr BoardSet noDisplay = {123, 124, 132};
//     constexpr BoardSet withDisplay = BoardSet::allBut({123, 124, 132});
//     if (noDisplay.contains(SystemPrm_getDevBoardType()))
#pragma once

#include <initializer_list>

#include "dsp/types.h"

namespace dsp {

class BoardSet {
public:
    constexpr BoardSet() = default;
    consteval BoardSet(std::initializer_list<u32> boardTypes)
    {
        for (u32 boardType : boardTypes)
            bits_ |= known(boardType);
    }

    static consteval BoardSet allBut(std::initializer_list<u32> boardTypes)
    {
        return BoardSet(~BoardSet(boardTypes).bits_);
    }

    constexpr bool contains(u32 boardType) const { return bits_ & bit(boardType); }

private:
    constexpr explicit BoardSet(u64 bits) : bits_(bits) {}

    static constexpr u32 firstBoard = 100, lastBoard = 132; // there is room up to 160

    /** These have a bit each, 0 and 40 too; all unknown numbers share one. */
    static constexpr u64 bit(u32 boardType)
    {
        if (boardType >= firstBoard && boardType <= lastBoard)
            return u64(1) << (boardType - firstBoard);
        return u64(1) << (boardType == 0 ? 61 : boardType == 40 ? 62 : 63);
    }

    static consteval u64 known(u32 boardType)
    {
        if (bit(boardType) == bit(~0u))
            throw "no such board type";
        return bit(boardType);
    }

    u64 bits_ = 0;
};

constexpr BoardSet EVERY_BOARD = BoardSet::allBut({});

} // namespace dsp
