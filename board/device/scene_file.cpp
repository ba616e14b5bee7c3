// The reader of the scene file.
#include "board/device/scene_file.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

namespace board {
namespace {

// Turns a text file with one entry per line into a SceneFile. readFile passes each line to
// readLine, which finds the kind by the first word and lets its reader fill the scene from the
// rest. A reader that answers false makes readFile print the line and abort, so a half-read scene
// never reaches a caller. sceneFile does this once and keeps the result.
constexpr u32 longestSide = 1920; // of what the cameras see
constexpr u32 lastWord = 16;

/** Reads whole numbers up to the end of the line; none when there is anything else. */
std::vector<u32> readNumbers(std::istringstream &values)
{
    std::vector<u32> numbers;
    std::string text;
    while (values >> text) {
        // Nine digits reach 999999999 at most, which fits into u32, so stoul cannot throw or lose
        // bits. A sign counts as something else: -1 is refused.
        if (text.size() > 9 || text.find_first_not_of("0123456789") != std::string::npos)
            return {};
        numbers.push_back(std::stoul(text));
    }
    return numbers;
}

/** The rest of a line, which must have something to say. */
bool readText(std::istringstream &values, std::string &text)
{
    // With nothing but blanks left, skipping them reaches the end and getline fails. Blanks behind
    // the text stay part of it.
    return bool(std::getline(values >> std::ws, text));
}

struct LineKind {
    const char *word;
    bool (*read)(std::istringstream &values, SceneFile &scene);
};

// Face lines add up, while a later line of another kind replaces the earlier one.
constexpr LineKind kinds[] = {
    {"face",
     [](std::istringstream &values, SceneFile &scene) {
         auto numbers = readNumbers(values);
         if (numbers.size() != 4)
             return false;
         u32 x = numbers[0], y = numbers[1], size = numbers[2], identity = numbers[3];
         // Stored before it is checked, which does no harm, as false ends the process. The check
         // uses the wide number: 65537 would be stored as 1 but is refused.
         scene.faces.push_back({.x = x, .y = y, .size = size, .identity = u16(identity)});
         return std::max({x, y, size}) < longestSide && size > 0 && identity > 0 &&
                identity <= UINT16_MAX;
     }},
    {"code",
     [](std::istringstream &values, SceneFile &scene) { return readText(values, scene.code); }},
    {"words",
     [](std::istringstream &values, SceneFile &scene) {
         scene.words = readNumbers(values);
         // The test for emptiness must come first, since an empty list has no largest element.
         return !scene.words.empty() && std::ranges::max(scene.words) <= lastWord;
     }},
    {"panel", [](std::istringstream &values,
                 SceneFile &scene) { return readText(values, scene.panelFolder); }},
};

bool readLine(const std::string &line, SceneFile &scene)
{
    std::istringstream values(line);
    std::string word;
    if (!(values >> word) || word[0] == '#')
        return true;
    for (const LineKind &kind : kinds)
        if (word == kind.word)
            return kind.read(values, scene);
    return false;
}

SceneFile readFile(const char *path)
{
    SceneFile scene;
    std::ifstream file(path);
    if (!file) {
        fprintf(stderr, "board: the scene file %s does not open\n", path);
        abort();
    }
    std::string line;
    for (u32 number = 1; std::getline(file, line); number++) {
        if (!readLine(line, scene)) {
            fprintf(stderr, "board: %s, line %u is wrong: %s\n", path, number, line.c_str());
            abort();
        }
    }
    return scene;
}

} // namespace

const SceneFile &sceneFile()
{
    // Threads outlive main: never destroyed.
    static const char *path = getenv("BOARD_SCENE");
    static const SceneFile &scene = *new SceneFile(path ? readFile(path) : SceneFile{});
    return scene;
}

} // namespace board
