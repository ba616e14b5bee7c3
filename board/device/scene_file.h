// What stands before the board from the start of a run: the file that BOARD_SCENE names. Each
// family asks for its own things; what a test sets later takes their place.
#pragma once

#include <string>
#include <vector>

#include "board/capture/face_tile.h"
#include "dsp/types.h"

namespace board {

struct SceneFile {
    std::vector<FaceTile> faces;
    std::string code;        // text of a 2D code before the cameras
    std::vector<u32> words;  // ids of spoken codes that the microphone hears in turn
    std::string panelFolder; // where to write what the displays show
};

/** Read with the first call; empty without a file. A wrong line ends the process. */
const SceneFile &sceneFile();

} // namespace board
