// The debug-shell commands behind "dspinfo enc:", and the encoder's part of the status dump.
#include "encode/venc_shell.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "capture/capt_geometry.h"
#include "encode/venc_tsk.h"
#include "encode/venc_usb.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "system/shared_ring.h"
#include "system/shell_table.h"
#include "system/status_output.h"
#include "system/stream_pools.h"
#include "vproc/frameout_drv.h"

// Lets a developer look at and steer the running encoder from the debug shell. Venc_drvProcProcess
// hands the typed text to the command table, whose rows lead to the functions here or straight to
// the encoder's own commands. Most dumps only set a switch in the channel, and the stream's thread
// does the work with its next frame; raw pictures are saved by the shell's caller itself, and the
// network ring by a thread of its own. The status tables are printed by one function for both the
// shell and the dump file.
LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

// --- Status tables -----------------------------------------------------------------------------

template <size_t Size>
const char *nameOf(const char *const (&names)[Size], u32 value)
{
    // The array's size is taken from its type, so a name added to a table is covered at once. With
    // the five mode names, 4 gives "FUSION" and 5 "unknow".
    return value < Size ? names[value] : "unknow";
}

// The position is the value: DataRecvMode 3 prints "ROUTE". Entries must keep their order, and new
// ones go to the end.
constexpr const char *modeNames[] = {"BIND", "COPY", "INSERT", "ROUTE", "FUSION"};
constexpr const char *videoNames[] = {"S264", "H264",  "MPEG4", "MJPEG", "s265",
                                      "H265", "QUICK", "MF",    "MFD4",  "RAW"};

/** Calls for each claimed channel; without locks, since the status dump also follows a crash. */
template <typename Print>
void forEachChannel(Print print)
{
    // A channel is claimed when the bit of its slot is set, so slot 2 is tested with mask 4. The
    // channels are read while their threads may be changing them; a row can mix values of two
    // frames.
    for (const VENC_CHN &chn : gstVencDrvCtrl.chn)
        if (gstVencDrvCtrl.slotMask & 1 << chn.slot)
            print(chn);
}

// Reads only and takes no locks, so that it still gets through when a thread has died holding one.
// Keep it free of calls that wait.
void printStatus(const dsp::StatusOutput &out)
{
    out.print("\n");
    out.printHeading("========== dsp venc info ");
    out.printHeading("------------ module param ");
    out.print("| VencMaxChnNum | ChanBeUsedNum | PackType | subPackType |\n");
    out.print("|%15d|%15d|%10d|%13d|\n", VENC_CHN_MAX, std::countr_one(gstVencDrvCtrl.slotMask),
              gstVencDrvCtrl.PackType, gstVencDrvCtrl.subPackType);

    out.printHeading("------------ chn attr ");
    out.print("| chn | DevChan | SubChan | IsTaskRun | DataRecvMode | width | height | fps | "
              "videoType |  bps  | profile |\n");
    forEachChannel([&](const VENC_CHN &chn) {
        const VENC_CHN_PRM &prm = chn.prm;
        // The bit rate is shown in whole units of 2^20: 0x400000 prints as 4M, and anything below
        // 0x100000 as 0M.
        out.print("|%3d  |%9d|%9d|%11d|%14s|%7d|%8d|%5d|%11s|%6dM|%9d|\n", chn.slot, chn.DevChan,
                  chn.SubChan, chn.IsTaskRun(), nameOf(modeNames, chn.DataRecvMode), prm.width,
                  prm.height, prm.fps, nameOf(videoNames, prm.videoType), prm.bps >> 20,
                  prm.profile);
    });

    // Of all modes only the host's picture comes in a frame of the channel's own.
    out.printHeading("------------ before enc stream info (VENC_MODE_COPY) ");
    out.print("| chn | frameNum | dataFormat | bufLen |  pts  | poolId | refCnt |\n");
    forEachChannel([&](const VENC_CHN &chn) {
        const SAL_FRAME_BUF &frame = chn.userPic;
        out.print("|%3d  |%10u|%12d|%8u|%7lld|%8u|%8u|\n", chn.slot, frame.frameNum,
                  frame.dataFormat, frame.bufLen, frame.pts / 1000, frame.poolId, frame.refCnt);
    });

    out.printHeading("------------ after enc stream info ");
    out.print("| chn | valid | NalNum | fps |  pts  | width | height |\n");
    forEachChannel([&](const VENC_CHN &chn) {
        const VENC_FRAME_INFO &frame = chn.frame;
        out.print("|%3d  |%7u|%8u|%5u|%7lld|%7u|%8u|\n", chn.slot, frame.valid, frame.uiNaluNum,
                  frame.fps, frame.timeStamp / 1000, frame.width, frame.height);
    });

    out.printHeading("------------ fps stat info ");
    out.print("| chn | CurFps | outFrameCnt |\n");
    forEachChannel([&](const VENC_CHN &chn) {
        out.print("|%3d  |%8u|%13u|\n", chn.slot, chn.fpsStat.CurFps, chn.fpsStat.outFrameCnt);
    });
    out.print("\n");
}

void Venc_drvStatusInfo()
{
    printStatus({nullptr, 120});
}

// --- Files -------------------------------------------------------------------------------------

/** Sets a switch that the stream's thread obeys with its next frame. */
void setSwitch(u32 dev, u32 sub, std::atomic<u32> VENC_CHN::*flag, u32 enable, const char *name)
{
    VENC_CHN *chn = dsp::findVencChannel(dev, sub);
    if (!chn)
        return;
    LOG_WARN("SaveStream %sEnable:%d Devchan:%d subChan:%d", name, enable, dev, sub);
    chn->*flag = enable;
}

void Venc_drvSaveStream(u32 dev, u32 sub, u32 enable)
{
    setSwitch(dev, sub, &VENC_CHN::saveStream, enable, "");
}

void Venc_drvPrintChnInfo(u32 dev, u32 sub, u32 enable)
{
    setSwitch(dev, sub, &VENC_CHN::printPackInfo, enable, "RTP ");
}

void Venc_drvSaveRtp(u32 dev, u32 sub, u32 enable)
{
    setSwitch(dev, sub, &VENC_CHN::saveRtp, enable, "RTP ");
}

void Venc_drvSavePs(u32 dev, u32 sub, u32 enable)
{
    setSwitch(dev, sub, &VENC_CHN::savePs, enable, "PS ");
}

// Switching off doesn't complete the file here: the channel's thread notices it after a frame,
// through Venc_drvBackOut.
void Venc_drvSaveMp4(u32 dev, u32 sub, u32 enable)
{
    setSwitch(dev, sub, &VENC_CHN::saveMp4, enable, "Mp4 ");
}

/** Appends the camera's newest picture to a file that is named after its size. */
i32 saveNewest(u32 dev, const char *folder, char (&path)[128])
{
    LATEST_FRAME_REF ref = {};
    // From here on the picture is borrowed, and each way out has to pass FrameOut_drvPutFrame.
    if (FrameOut_drvGetFrame(dev, &ref) != 0) {
        LOG_ERROR("GetFrame err,chan %d !!!", dev);
        return -1;
    }
    const SAL_FRAME_BUF &frame = *ref.frame;
    // The first number is the stride, which can exceed the visible width: a stride of 1344 with
    // 720 rows ends the name in 1344x720.nv12. A viewer has to be set to that number.
    snprintf(path, sizeof(path), "%sVenc_yuv_chn%d_%dx%d.nv12", folder, dev, frame.stride[0],
             frame.height);
    LOG_INFO("saving %s...... ", path);
    // The result is kept until the picture is given back, so that a failed write returns the frame
    // too. A failed return is only logged and doesn't change the answer.
    i32 saved = HAL_saveOneFrame(&frame, path);
    if (FrameOut_drvPutFrame(dev, &ref) != 0)
        LOG_ERROR("FrameOut_drvPutFrame FAILED !");
    return saved;
}

// Takes the words themselves because the folder, word 4, may be left out. "yuv 0 1 5" saves five
// pictures of camera 0, one behind the other in the same file as long as their size stays. The
// first failure ends it, and what was written until then remains.
i32 Venc_drvSaveYUV(const dsp::ShellWords &words)
{
    char path[128] = "";
    for (u32 i = 0; i < words.number(3); i++)
        if (saveNewest(words.number(1), words.text(4, dsp::dataFolder), path) != 0)
            return -1;
    LOG_WARN("Save file OK! %s", path);
    return 0;
}

// --- The network ring as a file ----------------------------------------------------------------

dsp::Worker shareThread;

/** Writes what comes into the ring of camera 0's main stream, until the thread is stopped. */
void Venc_drvProcessEncStreamFromNetPool(FILE *file)
{
    constexpr u32 pauseMs = 5;
    printf("Type %d start get rtp stream!\n", MAIN_STREAM_CHN);
    NET_POOL_INFO &pool = SystemPrm_getDspInitPara()->netPool[MAIN_STREAM_CHN][0];
    // Begins at the writer's present position, so the file holds only what arrives from now on,
    // not what the ring already contained.
    u32 read = dsp::observe(pool.wIdx);
    for (bool goesOn = true; goesOn;) { // the last bytes come with the end
        // Asked before the index is read: when the answer is to stop, the loop body still runs
        // once more and fetches what came during the last pause.
        goesOn = shareThread.turn(pauseMs);
        // Read once per pass, so that both writes and the new position agree on one end; bytes
        // arriving meanwhile wait for the next pass.
        u32 end = dsp::observe(pool.wIdx);
        // An end before the reader means that the writer has started over. With a ring of 1000
        // bytes, read at 900 and end at 100, this writes 900 to 999 and the line below 0 to 99.
        // Only the positions are compared, so the writer must not come round a whole ring within
        // one pause.
        if (end < read) {
            fwrite(pool.vAddr + read, 1, pool.TotalLen - read, file);
            read = 0;
        }
        fwrite(pool.vAddr + read, 1, end - read, file);
        read = end;
    }
}

// The thread owns the file from its start on and closes it once the last bytes are written.
void *shareDataThread(void *arg)
{
    ENTER_THREAD("VencShareData");
    auto file = static_cast<FILE *>(arg);
    Venc_drvProcessEncStreamFromNetPool(file);
    fclose(file);
    return nullptr;
}

/** Begins the file, or ends it. */
i32 shareData()
{
    // One command serves for both: the first call begins the file and the next one ends it.
    if (shareThread.isStarted()) {
        shareThread.stop();
        return 0;
    }
    // The thread reads the ring's place from the host's parameters, so they must be there before
    // it starts.
    if (!dsp::requireInitPara())
        return -1;
    char path[64];
    snprintf(path, sizeof(path), "%sVencShareData.rtp", dsp::dataFolder);
    FILE *file = fopen(path, "wb");
    if (!file) {
        LOG_ERROR("%s is not available !", path);
        return -1;
    }
    // The file changes hands only if the thread starts; otherwise it has to be closed here.
    if (shareThread.start(shareDataThread, file) != 0) {
        fclose(file);
        return -1;
    }
    return 0;
}

// --- Streams -----------------------------------------------------------------------------------

u32 resolutionOf(u32 res, bool isUpright)
{
    // Sizes without a match for the camera's position fall through to the last line: res 1 on a
    // camera that isn't upright gives 1280x720, and so does res 3 on any camera.
    if (res == 0)
        return isUpright ? ENCODER_RES_1080X1920 : ENCODER_RES_1920X1080;
    if (res == 1 && isUpright)
        return ENCODER_RES_720X1280;
    if (res == 2 && !isUpright)
        return ENCODER_RES_800X600;
    return ENCODER_RES_1280X720;
}

// Stops the stream, sets it anew and starts it. Apart from the resolution the values are fixed, so
// bit rate, frame rate and stream type that the host had chosen are replaced as well.
i32 Venc_drvSwRes(u32 dev, u32 sub, u32 res)
{
    VIDEO_MATRIX_INFO source;
    // Read before the stop, so that a missing source leaves the stream running as it was.
    if (!dsp::readSource(source))
        return -1;
    ENCODER_PARAM param = {};
    param.streamType = ENCODER_STREAM_AUDIO_VIDEO;
    param.resolution = resolutionOf(res, dsp::isTurnedUpright(source));
    param.bpsType = 1;
    param.bps = 0x400000;
    param.fps = 25;
    if (VENC_CmdStop(dev, sub) != 0) {
        LOG_ERROR("Enc Stop  Encode Dev %d , Chn %d !!!", dev, sub);
        return -1;
    }
    // A failure from here on leaves the stream stopped; the start command can be tried afterwards.
    if (VENC_CmdSetPrm(dev, sub, &param) != 0) {
        LOG_ERROR("Enc Set  Encode Chn %d Param Failed !!!", 0);
        return -1;
    }
    if (VENC_CmdStart(dev, sub) != 0) {
        LOG_ERROR("Enc Start  Encode Chn %d Failed !!!", 0);
        return -1;
    }
    return 0;
}

constexpr const char *usbUsage = PLEASE_INPUT("usb start or usb stop");

/** The shell's own rings, which stay with the first start. */
i32 switchUsb(const char *action)
{
    // Static, so that "stop" passes the same record that "start" did. It is allocated once and
    // kept, and a repeated start reuses it without clearing it.
    static USB_ENC_POOL_PARA *pools;
    if (strcmp(action, "start") == 0) {
        if (!pools) {
            pools = static_cast<USB_ENC_POOL_PARA *>(SAL_memAlloc(sizeof(*pools), "usbBuf"));
            // After a failed allocation the pointer stays null, so the next start tries again.
            if (!pools) {
                LOG_ERROR("SAL_memAlloc error.");
                return -1;
            }
            *pools = {};
        }
        // Set anew at each start, as a stop has cleared them in the kept record.
        pools->netEnable = pools->recEnable = 1;
        pools->resolution = ENCODER_RES_1600X1200;
        i32 result = Venc_CmdStartUsb(VENC_USB_DEV, MAIN_STREAM_CHN, pools);
        if (result != 0)
            LOG_ERROR("Usb Enc Start FAIL!");
        return result;
    }
    if (strcmp(action, "stop") == 0) {
        // No start has got as far as the record yet, so there is nothing to stop.
        if (!pools) {
            LOG_ERROR("gpstDspInfoUsbInitPara is NULL");
            return -1;
        }
        // Cleared before the call, because the stop command gets this same record and should find
        // both outputs off.
        pools->netEnable = pools->recEnable = 0;
        i32 result = Venc_CmdStopUsb(VENC_USB_DEV, MAIN_STREAM_CHN, pools);
        if (result != 0)
            LOG_ERROR("Usb Enc Stop FAIL!");
        return result;
    }
    LOG_ERROR("%s", usbUsage);
    return -1;
}

void Venc_drvSetAiPrm(u32 enable)
{
    VENC_PRIV_PRM priv = {};
    priv.type = VENC_PRIV_PACKETS;
    priv.value = enable;
    // Goes over the whole table, claimed or not, and doesn't look at the results: a channel that
    // refuses the value doesn't keep the others from getting it.
    for (VENC_CHN &chn : gstVencDrvCtrl.chn)
        Venc_drvSetPrivPrm(&chn, &priv);
}

i32 Venc_drvSetFpsTime(u32 seconds)
{
    constexpr u32 longest = 3600;
    // Refused values leave the former time in place. Both bounds are allowed: 1 and 3600 pass, 0
    // and 3601 don't.
    if (seconds < 1 || seconds > longest) {
        LOG_ERROR("Timeout value = %d err! Please input vlaue 1~3600", seconds);
        return -1;
    }
    gstVencDrvCtrl.FpsTime = seconds;
    LOG_WARN("gstVencDrvCtrl.FpsTime = %d ", seconds);
    return 0;
}

// The number counts the command's own word, so "res" with its three arguments has 4. withWords
// turns the words into the handler's arguments; a handler that reads them itself, such as that of
// "yuv", stands without it. Placeholders in a failure text stand for the arguments in their order,
// as in "res" with dev, chn and res, so change them along with the handler's signature.
constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Venc_drvStatusInfo>, nullptr,
     "dspinfo enc:info                                :    print encoder info \n"},
    {"yuv", 4, Venc_drvSaveYUV, PLEASE_INPUT("yuv:devchan subchan frameNum"),
     "dspinfo enc:yuv (chnid) (subchan) (framenum)    :    dump yuv data eg:dspinfo enc:yuv 0 1 5 "
     "\n",
     "Enc Save YUV FAIL!"},
    {"stream", 4, dsp::withWords<Venc_drvSaveStream>, PLEASE_INPUT("stream:devchan subchan enable"),
     "dspinfo enc:stream (chnid) (subchan) (enable)   :    dump enc stream eg:dspinfo enc:stream 0 "
     "1 1\n"},
    {"chninfo", 4, dsp::withWords<Venc_drvPrintChnInfo>,
     PLEASE_INPUT("chninfo:devchan subchan enable"),
     "dspinfo enc:chninfo (chnid) (subchan) (enable)  :   print pack chn info eg:dspinfo enc:info "
     "0 1 1\n"},
    {"rtp", 4, dsp::withWords<Venc_drvSaveRtp>, PLEASE_INPUT("rtp:devchan subchan enable"),
     "dspinfo enc:rtp (chnid) (subchan) (enable)      :    dump enc rtp eg:dspinfo enc:rtp 0 1 "
     "1\n"},
    {"ps", 4, dsp::withWords<Venc_drvSavePs>, PLEASE_INPUT("ps:devchan subchan enable"),
     "dspinfo enc:ps (chnid) (subchan) (enable)       :    dump enc ps eg:dspinfo enc:ps 0 1 1\n"},
    {"mp4", 4, dsp::withWords<Venc_drvSaveMp4>, PLEASE_INPUT("mp4:devchan subchan enable"),
     "dspinfo enc:mp4 (chnid) (subchan) (enable)      :    dump enc mp4 eg:dspinfo enc:ps 0 1 1\n"},
    {"subsrc", 2, dsp::withWords<Venc_tskSwitchVisrc>, PLEASE_INPUT("stream: subchan "),
     "dspinfo enc:subsrc (subchan)                    :    switch sub vi src eg:dspinfo enc:subsrc "
     "1 \n",
     "Enc Switch Sub Src %d FAIL!"},
    {"res", 4, dsp::withWords<Venc_drvSwRes>, PLEASE_INPUT("stream:devchan subchan res"),
     "dspinfo enc:res (chnid) (subchan) (res)         :    switch res eg:dspinfo enc:res 0 0 1 \n",
     "Enc Switch Res  dev:%d,chn:%d,res:%d FAIL!"},
    {"shareData", 1, dsp::withWords<shareData>, nullptr,
     "dspinfo enc:shareData                           :    shareData save eg:dspinfo enc:shareData "
     "\n"},
    {"start", 3, dsp::withWords<VENC_CmdStart>, PLEASE_INPUT("start:devchan subchan "),
     "dspinfo enc:start (chnid) (subchan)             :    start enc   :dspinfo enc:start 0 0 \n",
     "Enc Start FAIL!"},
    {"stop", 3, dsp::withWords<VENC_CmdStop>, PLEASE_INPUT("stop:devchan subchan "),
     "dspinfo enc:stop (chnid) (subchan)              :    stop enc   :dspinfo enc:stop 0 0 \n",
     "Enc Stop FAIL!"},
    {"usb", 2, dsp::withWords<switchUsb>, usbUsage,
     "dspinfo enc:usb start                           :    start usb enc eg:dspinfo enc:usb start\n"
     "dspinfo enc:usb stop                            :    stop usb enc eg:dspinfo enc:usb stop\n"},
    {"fusion", 2, nullptr, nullptr,
     "dspinfo enc:fusion  (enable)                    :    dump enc fusion:dspinfo enc:fusion 1 "
     "\n"},
    {"setPrivPrm", 2, dsp::withWords<Venc_drvSetAiPrm>,
     PLEASE_INPUT("dspinfo enc:setPrivPrm (enable) "),
     "dspinfo enc:setPrivPrm  (enable)                :    setPrivPrm: dspinfo enc:setPrivPrm 1\n"},
    {"setVencFpsTime", 2, dsp::withWords<Venc_drvSetFpsTime>,
     PLEASE_INPUT("dspinfo enc:setVencFpsTime (n seconds max:3600 min:1) "),
     "dspinfo enc:setVencFpsTime (n seconds)          :    set Venc FPSTime eg: dspinfo "
     "enc:setVencFpsTime 20 (max:3600 min:1)\n"},
};

// Running and help both use this one table, so a new row is enough for a new command.
constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "Input ERROR !"};

} // namespace

i32 Venc_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Venc_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

// Prints the same tables as "info" into a file that the caller has opened and still has to close.
void Venc_drvStatusInfoToFile(FILE *file)
{
    printStatus({file, 60});
}
