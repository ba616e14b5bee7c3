// The library's shell commands: all are recorded, few run, and those only on the board root.
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <cctype>
#include <sstream>
#include <string>

#include "board/device/calls.h"
#include "board/device/control.h"
#include "board/device/root.h"

namespace board {
namespace {

constexpr const char *shellCall = "shell";
constexpr std::string_view processReport = "top -n 1";

/** Removal takes plain paths of the device, and nothing by which a shell could leave them. */
bool removesOnlyDeviceFiles(const std::string &command)
{
    for (char c : command)
        if (!isalnum(c) && !strchr("/._-* \n", c))
            return false;
    std::istringstream words(command);
    std::string word;
    words >> word; // "rm"
    while (words >> word)
        if (word[0] != '-' && (!isDevicePath(word) || word.find("..") != std::string::npos))
            return false;
    return true;
}

/** What a shell runs for a command of the library; empty when nothing does. */
std::string commandToRun(const std::string &command)
{
    std::string first;
    std::istringstream(command) >> first;
    if (command.starts_with(processReport))
        return "cat " + rootPath() + "/proc/top" +
               placePathsOf(command.substr(processReport.size()));
    if (first == "cat" || (first == "rm" && removesOnlyDeviceFiles(command)))
        return placePathsOf(command);
    return {};
}

std::optional<i32> noteCommand(const std::string &command)
{
    return noteCall(shellCall,
                    std::span(reinterpret_cast<const u8 *>(command.data()), command.size()));
}

} // namespace

std::vector<std::string> shellCommands()
{
    std::vector<std::string> commands;
    for (const Call &call : calls(shellCall))
        commands.emplace_back(call.argument.begin(), call.argument.end());
    return commands;
}

} // namespace board

using namespace board;

extern "C" {
int __wrap_system(const char *command);
FILE *__wrap_popen(const char *command, const char *type);
}

int __wrap_system(const char *command)
{
    if (auto refused = noteCommand(command))
        return *refused;
    std::string text = commandToRun(command);
    return text.empty() ? 0 : system(text.c_str());
}

FILE *__wrap_popen(const char *command, const char *type)
{
    if (noteCommand(command))
        return nullptr;
    std::string text = commandToRun(command);
    return popen(text.empty() ? ":" : text.c_str(), type);
}
