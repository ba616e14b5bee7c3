// The debug commands of a module as a table: a row for each word that may follow "dspinfo module:".
// With it a module's …_shell.cpp needs nothing but its own work:
//
//     void setDebug(u32 chan, u32 enable) ...
//
//     constexpr dsp::ShellRow commands[] = {
//         {"info", 1, dsp::withWords<Md_drvStatusInfo>, nullptr,
//          "dspinfo md:info                                 :    print MD info \n"},
//         {"debug", 3, dsp::withWords<setDebug>, PLEASE_INPUT("debug:devchan  enable"),
//          "dspinfo md:debug (chnid) (enable)               :    enable MD Debug print \n"},
//     };
//     constexpr dsp::ShellTable shell = {
//         .source = logSource, .rows = commands, .unknown = "Input ERROR !"};
//
//     i32 Md_drvProcProcess(char *text) { return dsp::runShellCommand(shell, text); }
//     void Md_drvHelpInfo() { dsp::printShellHelp(shell); }
//     const char *Md_tskGetFuncitonList() { return " md yuv debug"; }
//
// The shell (entry/shell_modules.cpp) calls these three, and for some modules a
// …_drvStatusInfoToFile in the status dump.
//
// A function takes the words behind the keyword as numbers and texts, through withWords. One that
// has optional words or hexadecimal numbers takes the ShellWords themselves. What a row cannot say
// about missing words (several lines, another level) the function logs: its row then asks for fewer
// words. Commands run one at a time on the shell's own thread, while all other threads go on.
#pragma once

#include <array>
#include <cstdlib>
#include <span>
#include <type_traits>
#include <utility>

#include "dsp/types.h"
#include "platform/log.h"
#include "platform/text.h"

/** The usual log line when words are missing; the form is shown in quotation marks. */
#define PLEASE_INPUT(form) "Cmd error! Please input \"" form "\" "

namespace dsp {

/** The words of a command; word 0 is its keyword. A word that is not there reads as "" or 0. */
class ShellWords {
public:
    /** Splits the text, which must not be NULL, in place. */
    explicit ShellWords(char *text) : count_(splitWords(text, " ", words_)) {}

    u32 count() const { return count_; }

    const char *text(u32 index, const char *missing = "") const
    {
        return index < count_ ? words_[index] : missing;
    }

    u32 number(u32 index, int base = 10) const { return strtoul(text(index), nullptr, base); }

private:
    std::array<char *, 9> words_; // more than any command has; further words are ignored
    u32 count_;
};

struct ShellRow {
    const char *keyword;                 // whole, in any letter case
    u32 words;                           // at least so many, with the keyword
    i32 (*run)(const ShellWords &words); // NULL: the row is only one more help line
    const char *usage = nullptr;   // log line when words are missing; %p in it show words 1 to 4
    const char *help = nullptr;    // with its line feed
    const char *failure = nullptr; // log line when run does not answer 0; %d show words 1 to 3
};

struct ShellTable {
    LogSource source;
    std::span<const ShellRow> rows; // in the order of the help lines
    const char *unknown = nullptr;  // log line for other keywords; NULL: they are ignored
    u32 unknownLevel = LOG_LEVEL_ERROR;
    const char *noText = "Input Cmd error!";  // log line for NULL
    const char *noWords = "Input Cmd error!"; // log line for blanks; NULL: as another keyword
};

/** Runs one command. Answers what its function answers; -1 when it is refused, 0 when ignored. */
i32 runShellCommand(const ShellTable &shell, char *text);

void printShellHelp(const ShellTable &shell);

template <typename Value>
Value wordAs(const ShellWords &words, u32 index)
{
    if constexpr (std::is_pointer_v<Value>)
        return words.text(index);
    else
        return words.number(index);
}

template <typename Answer, typename... Values>
i32 passWords(Answer (*handler)(Values...), const ShellWords &words)
{
    auto call = [&]<size_t... Places>(std::index_sequence<Places...>)
    {
        return handler(wordAs<Values>(words, Places + 1)...);
    };
    if constexpr (std::is_void_v<Answer>) {
        call(std::index_sequence_for<Values...>());
        return 0;
    } else {
        return call(std::index_sequence_for<Values...>());
    }
}

/** Calls a function with the words behind the keyword; one without a result answers 0. */
template <auto handler>
i32 withWords(const ShellWords &words)
{
    return passWords(handler, words);
}

} // namespace dsp
