// What tests do with the synthesiser.
#pragma once

#include <string>
#include <vector>

namespace board {

/** How much faster than it is played speech is made, by the board's clock; 10 at first. */
void setSynthesisSpeed(double factor);

/** The texts that were written to any session, oldest first. */
std::vector<std::string> writtenTexts();

/** The settings that came with the last one. */
std::string lastSynthesisJson();

/** The tone that stands for a byte of text, in Hz; it sounds for 50 ms. */
constexpr unsigned speechTone(unsigned char byte)
{
    return 200 + 10 * (byte % 30);
}

} // namespace board
