// The table of boards in the public headers' folder, compared with what the library decides.
#include "host/boards.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <string>

#include "analytics/md_tsk.h"
#include "analytics/qr_drv.h"
#include "audio/audio_tsk.h"
#include "display/disp_tsk.h"
#include "encode/osd_tsk.h"
#include "entry/start_up.h"
#include "face/dfr_tsk.h"
#include "playback/vdec_tsk.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/init_para.h"
#include "tests/support/test_host.h"

namespace {

/** Each row behind the number that it begins with, without the spaces that only align it. */
std::map<u32, std::string> readRows()
{
    std::map<u32, std::string> rows;
    std::ifstream file(BOARDS_TABLE);
    for (std::string line; std::getline(file, line);) {
        auto isAligning = [](char a, char b) { return a == ' ' && b == ' '; };
        line.erase(std::unique(line.begin(), line.end(), isAligning), line.end());
        if (line.size() > 2 && line[0] == '|' && isdigit(line[2]))
            rows[std::stoul(line.substr(2))] = line;
    }
    return rows;
}

bool starts(i32 (*module)())
{
    for (auto rows : {dsp::MEDIA_MODULES, dsp::ANALYSIS_MODULES})
        for (const dsp::StartUpRow &row : rows)
            if (row.start == module && row.boards.contains(SystemPrm_getDevBoardType()))
                return true;
    return false;
}

bool areSensorsTurned()
{
    return Cpld_getViRotate(0) % 2 != 0; // by quarter turns
}

bool isPanelTurned()
{
    return BoardTypeParse_DispRotation() % 2 != 0;
}

std::string cameras(const DSP_INIT_PARA &para)
{
    if (dsp::hasUsbCamera())
        return "2, USB";
    return std::to_string(para.uiViChn) + (areSensorsTurned() ? ", on their side" : "");
}

std::string users()
{
    return dsp::bindsCapture() ? "8" : dsp::usesLatestFrames() ? "6" : "7";
}

std::string panel(const DSP_INIT_PARA &para)
{
    if (!starts(Disp_tskModuleInit) || para.dispDevCnt == 0)
        return "-";
    return std::string(dsp::hasDisplayChannels() ? "windows" : "framebuffers") +
           (isPanelTurned() ? ", on its side" : "");
}

std::string words()
{
    if (!starts(Audio_tskInit) || !dsp::hasAudioInput())
        return "-";
    return dsp::spotsKeywordsByEngine() ? "engine" : "spotter";
}

std::string faces()
{
    if (!starts(Dfr_tskInit) || !dsp::hasFaceEngine())
        return "-";
    return dsp::onlyDetectsFaces() ? "found" : "recognised";
}

std::string streams()
{
    if (!starts(Vdec_tskModuleInit))
        return "-";
    return std::string(dsp::playsFilms() ? "MP4, " : "") +
           (dsp::playsProgramStreams() ? "PS, " : "") + "RTP" +
           (dsp::decodesVideo() ? "" : ": sound");
}

std::string sound()
{
    if (!dsp::hasBroadcast())
        return "-";
    return std::string("broadcasts") + (dsp::mixesSound() ? ", mixer" : "") +
           (dsp::knowsVoices() ? ", voiceprints" : "");
}

std::string describe(const DSP_INIT_PARA &para)
{
    const bool hasCameras = dsp::CAMERA_BOARDS.contains(para.boardType);
    auto ofCameras = [&](const std::string &cell) { return hasCameras ? cell : "-"; };
    auto yes = [&](bool isThere) { return ofCameras(isThere ? "yes" : "-"); };
    std::string row = "| " + std::to_string(para.boardType) + " |";
    for (const std::string &cell :
         {ofCameras(cameras(para)), ofCameras(users()), ofCameras(faces()), yes(starts(Qr_tskInit)),
          yes(starts(Md_tskInit)), yes(starts(InitOsd)), yes(dsp::fusesPictures()), panel(para),
          streams(), words(), sound()})
        row += " " + cell + " |";
    return row;
}

} // namespace

TEST(BoardsTable, TellsWhatTheLibraryDecides)
{
    const auto rows = readRows();
    EXPECT_EQ(rows.size(), 21U);
    for (const auto &[board, row] : rows) {
        const DSP_INIT_PARA &para = TestHost(board).para;
        EXPECT_EQ(para.boardType, board);
        EXPECT_EQ(row, describe(para));
        // What the example host knows of it.
        EXPECT_EQ(hasHighPictures(para), areSensorsTurned()) << board;
        EXPECT_EQ(hasTurnedPanel(para), isPanelTurned()) << board;
        EXPECT_EQ(showsStreams(para), dsp::decodesVideo()) << board;
    }
}
