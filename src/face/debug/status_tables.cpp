/*
 * Prints the state of the face pipeline as tables: settings, average times, the last comparison,
 * buffers, threads and queues. The output goes to the shell, to the log as error lines, or to a
 * file that the caller hands in. The last result and the statistics are copied under the driver's
 * lock and printed after its release. Texts, steps and buffer fields are read without it, so one
 * table can mix values of different moments. The queue counts need queues that exist, and the list
 * of free buffers also needs a stopped pipeline.
 */
#include "face/debug/status_tables.h"

#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "face/dfr_match.h"
#include "face/dfr_settings.h"
#include "face/dfr_shell.h"
#include "face/library/face_pool.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/init_para.h"
#include "system/version.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 jpegQuality = 95;
constexpr DFR_SIZE pictureSize = {768, 432}; // of the small pictures that hosts ask for

// Gives a reference, so callers see the live record. Whoever needs several values that belong
// together has to take the lock and copy them.
DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

/** Without a lock: the status dump also follows a crash. The text's last byte is always 0. */
const char *textOf(const DfrBuffer &buf, DFR_TEXT text)
{
    return buf.texts[text];
}

// Read without a lock, as in textOf(): if a thread crashed while holding it, the dump would wait
// forever.
const char *stepOf(DFR_THREAD thread)
{
    return driver().step[thread];
}

// Returns a copy, so that similarity, id and liveness come from the same comparison and the lock
// isn't held during the slow output.
DFR_1VN_RESULT lastResult()
{
    std::lock_guard guard(driver().lock);
    return driver().lastResult;
}

// --- Parts of the status table -------------------------------------------------------------------

void printSettings(const DFR_IN_PROP &prop)
{
    LOG_TABLE("------------------------------ Detect Param ------------------------------\n");
    LOG_TABLE("| FdType | DataType | EyeDis | FdNum | LdType | Scene | Level | CtrlType | LdIdx | "
              "helmet | faceDist |\n");
    // The running state stands in the first column. LdIdx only matters while isOpenFaceLd is set,
    // so otherwise 0 is shown, whatever the setting holds.
    LOG_TABLE("|%8d|%10d|%8d|%7d|%8d|%7d|%7d|%10d|%7d|%8d|%10d|\n", driver().runStatus.load(),
              prop.isNight, i32(prop.quality.eyedis), prop.fdNum, prop.solidType, prop.eScene,
              prop.liveLevel, prop.isOpenFaceLd, prop.isOpenFaceLd ? prop.LdIdx : 0,
              prop.helmetCtrl, prop.depthMod);
    // The room left is worked out here and not asked for: a capacity of 1000 with 240 models in
    // the init parameters prints 760.
    const u32 modelMax = DfrHal_ModelCapacity();
    const u32 modelCount = SystemPrm_getDspInitPara()->modleCnt;
    LOG_TABLE("| cablicOwn | cabEnable | cablicUse | facescore| modelMax | modelCount | "
              "modelRemain |\n");
    LOG_TABLE("|%11d|%11d|%11d| %.6f |%10d|%12d|%13d|\n", prop.cablicOwn, prop.cabEnable,
              prop.cablicUse, prop.faceScore, modelMax, modelCount, modelMax - modelCount);
    LOG_TABLE("\n");
}

// Prints averages since the statistics were last empty. Some columns are not measured themselves
// but are the difference or the sum of two averages.
void printTimes()
{
    DFR_STATISTICS statistics;
    {
        // The block ends the lock before the printing starts. The pipeline's threads would
        // otherwise wait for the output.
        std::lock_guard guard(driver().lock);
        statistics = driver().statistics;
    }
    // Whole-number division, so a sum of 100 over 3 runs gives 33. A time that was never taken has
    // count 0 and prints 0 instead of dividing by it.
    const auto average = [&](DFR_TIME time) {
        const u32 count = statistics.count[time];
        return count ? statistics.sum[time] / count : 0;
    };
    // These three are kept because they are used twice: as columns of their own, and to be taken
    // off or added in the others.
    const u32 copy = average(DFR_TIME_COPY), main = average(DFR_TIME_MAIN),
              judged = average(DFR_TIME_LM);
    LOG_TABLE("------------------ Dfr Time statistics (sendCnt %u) -----------------------\n",
              statistics.sendCnt);
    LOG_TABLE("| CopyTime | TrkTime | LMTime | MainFin | BmTime | WholeTime |\n");
    // LMTime is the TRK average less the main one, so 20 and 12 print 8. BmTime is the BACK
    // average less the LM one in the same way, and WholeTime adds the copy to the FDWHOLE average.
    // The averages may rest on different counts, so the columns need not add up exactly.
    LOG_TABLE("|%10u|%9u|%8u|%9u|%8u|%7u|\n", copy, main, average(DFR_TIME_TRK) - main, judged,
              average(DFR_TIME_BACK) - judged, copy + average(DFR_TIME_FDWHOLE));
    LOG_TABLE("\n");
}

// Shared by the full status and the short liveness table. A column added here needs a value in
// both rows.
constexpr char livenessHeading[] =
    "| CompareMode | liveResult | liveTrust | BmFNum | BmfaceSocre | BmHelmet |\n";

void printLastResult(const DFR_IN_PROP &prop)
{
    const DFR_1VN_RESULT last = lastResult();
    // The size is kept in landscape form. For a portrait device both sides change places, so 768 x
    // 432 is shown as 432 x 768.
    const auto [width, height] =
        prop.isPortrait ? DFR_SIZE{pictureSize.height, pictureSize.width} : pictureSize;
    LOG_TABLE("------------------------ Current Fr statistic -----------------------------\n");
    LOG_TABLE("| topSimi | topId | jpgQuality | jpgW | jpgH |\n");
    LOG_TABLE("|%9f|%7u|%12u|%6u|%6u|\n", last.topSimilarity, last.topId, jpegQuality, width,
              height);
    LOG_TABLE("\n");
    LOG_TABLE("%s", livenessHeading);
    LOG_TABLE("|%13u|%11u|%11f|%12u|%6f|%6u|\n", last.compareMode, last.liveness,
              last.livenessScore, last.reserved1140, last.face_score, last.helmet);
    LOG_TABLE("\n");
}

void printBuffers()
{
    LOG_TABLE("----------------------------- DfrBuffer Info ------------------------------\n");
    LOG_TABLE(
        "| bufId | LIVE (WxH) | BIG (WxH) | Base(WxH) |   CurrentThread   | useCnt | refCnt | "
        "engcb  |viraddr |\n");
    // Goes through the buffers whether they are in use or not. The column useCnt shows frameId,
    // and refCnt is that of the base picture alone, not of the live or middle one.
    for (const DfrBuffer &buf : g_dfrBuffers) {
        const SAL_FRAME_BUF(&frames)[DFR_FRAME_NUM] = buf.stBufPrms;
        LOG_TABLE("|%7u|%4u x %4u|%4u x %4u|%4u x %4u|%19s|%8u|%8u|%8u|%p|\n", buf.bufIdx,
                  frames[VIS_LIVE].width, frames[VIS_LIVE].height, frames[VIS_MID].width,
                  frames[VIS_MID].height, frames[VIS_BASE].width, frames[VIS_BASE].height,
                  textOf(buf, DFR_TEXT_HOLDER), buf.frameId, frames[VIS_BASE].refCnt,
                  buf.engcb.load(), &buf);
    }
    LOG_TABLE("\n");
}

void printThreads()
{
    LOG_TABLE("----------------------------- DfrThreads Info -----------------------------\n");
    // The arguments follow the order of the labels, not that of the DFR_THREAD values. A new
    // thread needs its label and its step at the same position.
    LOG_TABLE("MainThr    : %s\nStatusThr  : %s\nCallbackThr: %s\nCallback1vnThr: %s\nBMThr: %s\n"
              "ParaThr:%s\nencParaThr:%s\n",
              stepOf(DFR_THREAD_MAIN), stepOf(DFR_THREAD_STATUS), stepOf(DFR_THREAD_CALLBACK),
              stepOf(DFR_THREAD_CALLBACK_1VN), stepOf(DFR_THREAD_BM), stepOf(DFR_THREAD_PARALLEL),
              stepOf(DFR_THREAD_ENC));
    LOG_TABLE("\n");
}

// --- Queues --------------------------------------------------------------------------------------

/** How full each queue is; false before the first start, which makes them. */
struct QueueCounts {
    u32 empty, main, enc, parallel, callback, bm, callback1vn;
};

// Fills the counts one queue after the other, so a buffer that moves on meanwhile can appear twice
// or not at all.
bool countQueues(QueueCounts &counts)
{
    const DFR_DRV &drv = driver();
    // One queue stands for all seven. The others are used unchecked below, so they have to exist
    // as soon as this one does.
    if (!drv.Cb1vNThQue)
        return false;
    // The values are assigned by position and must keep the order of the fields in QueueCounts.
    // Since all are u32, a swapped pair would still compile.
    counts = {SAL_queGetCount(drv.pstEmptyQue),         SAL_queGetCount(drv.MainThQue),
              SAL_queGetCount(drv.pstEncParallelThQue), SAL_queGetCount(drv.pstParallelThQue),
              SAL_queGetCount(drv.CbFdThQue),           SAL_queGetCount(drv.BmThQue),
              SAL_queGetCount(drv.Cb1vNThQue)};
    return true;
}

/** Takes each free buffer and puts it back; only while nobody else wants one. */
void showFree(void (*show)(void *buf))
{
    DFR_DRV &drv = driver();
    // In any other state the pipeline's threads take buffers from this queue themselves. Emptying
    // it even for a moment could leave one of them without a buffer.
    if (drv.runStatus != DFR_RUN_STOPPED)
        return;
    // The count is read once, before the first buffer is taken. Each round puts its buffer back,
    // so a test of the live count would never reach 0. With 3 free buffers there are 3 rounds.
    for (u32 count = SAL_queGetCount(drv.pstEmptyQue); count > 0; count--) {
        u32 word = 0;
        // Without waiting, so the dump can't hang here if the queue turns out to be empty earlier
        // than counted.
        if (SAL_queGet(drv.pstEmptyQue, &word, SAL_NO_WAIT) != 0)
            return;
        // The queue carries addresses as 32-bit words, which requires pointers of that size.
        show(reinterpret_cast<void *>(word));
        if (SAL_quePut(drv.pstEmptyQue, word, SAL_NO_WAIT) != 0)
            LOG_ERROR("put to emptyQue error");
    }
}

// One of two outputs for showFree(): this one writes to the shell's table, logFree() to the error
// log.
void printFree(void *buf)
{
    LOG_TABLE("em %p\n", buf);
}

void logFree(void *buf)
{
    LOG_ERROR("em %p", buf);
}

void printQueues()
{
    QueueCounts counts;
    // Before the first start the library's own status is left out too, since it comes only after
    // this test.
    if (!countQueues(counts))
        return;
    DfrHal_statusInfo();
    LOG_TABLE("em%d main%d enc%d para%d cb%d bm%d 1vNcb%d \n", counts.empty, counts.main,
              counts.enc, counts.parallel, counts.callback, counts.bm, counts.callback1vn);
    showFree(printFree);
}

} // namespace

void Dfr_drvStatusInfo()
{
    DFR_IN_PROP prop;
    // Copied once for the whole dump, so that the settings table and the picture size in the
    // result table rest on the same settings.
    Dfr_drvCurInPropCopy(&prop);
    LOG_TABLE("\n");
    LOG_TABLE("======================================== DFR STATUS INFO "
              "========================================\n");
    printSettings(prop);
    printTimes();
    printLastResult(prop);
    printBuffers();
    printThreads();
    printQueues();
    // Not only output: this writes the calibration to a file, unless an earlier call already has.
    // The table of counters then ends the dump.
    Dfr_CablicParamSave();
    Dfr_drvOldDebugFuncInfo();
}

void Dfr_drvLivenessInfo()
{
    // The short form of printLastResult(), with the same values but without similarity and picture
    // size.
    const DFR_1VN_RESULT last = lastResult();
    LOG_TABLE("%s", livenessHeading);
    LOG_TABLE("|%13u|%12u|%11f|%8u|%13f|%10u|\n", last.compareMode, last.liveness,
              last.livenessScore, last.reserved1140, last.face_score, last.helmet);
    LOG_TABLE("\n");
}

void Dfr_drvVersionInfo()
{
    DfrFrVersion version = {};
    Dfr_drvGetFrVersion(0, &version); // what can't be asked stays empty
    const DfrFrVersion &v = version;
    LOG_TABLE("\n");
    LOG_TABLE("======================================== DFR VERSION INFO "
              "========================================\n");
    LOG_TABLE("\n");
    LOG_TABLE("------------------------------ ENG Version ------------------------------\n");
    LOG_TABLE("| mVersion | subVersion | svn | buildData | chipType | isSupportModelN |\n");
    LOG_TABLE("|%10d|%11d |%5d|%11d|%10d|%15d|\n", v.mVersion, v.subVersion, v.svn, v.buildData,
              v.chipType, v.isSupportModelN);
    LOG_TABLE("\n");
    LOG_TABLE("------------------------------ ALG Version ------------------------------\n");
    LOG_TABLE(
        "| AlgName | mainVersion | minorVersion | reVersion | platName | sysInfo | accurary | "
        "encryption | buildTime | versionProperties |\n");
    // The precisions limit how much is read, not only how much is shown. A text that fills its
    // field without a final 0 therefore ends at 64 or 32 characters instead of running into the
    // next field.
    LOG_TABLE("|%.64s      |%10d   |%14d|%11d|%.64s   |%.32s|%.32s     |%.32s  |%.32s|%.32s|\n",
              v.AlgName, v.mainVersion, v.minorVersion, v.reVersion, v.platName, v.sysInfo,
              v.accurary, v.encryption, v.buildTime, v.versionProperties);
    LOG_TABLE("\n");
    LOG_TABLE("------------------------------ MATCH Version ------------------------------\n");
    LOG_TABLE("| matchVersion | matchBuildDate | matchSvn |\n");
    LOG_TABLE("|%12d  |%10d      |%8d  |\n", v.matchVersion, v.matchBuildDate, v.matchSvn);
    LOG_TABLE("\n");
    LOG_TABLE("------------------------------ FACELD Version ------------------------------\n");
    LOG_TABLE("| faceLdVersion | faceLdBuildData |\n");
    LOG_TABLE("|%.32s   |%.32s|\n", v.faceLdVersion, v.faceLdBuildData);
}

// Prints the counters in rows of up to eight under their names. Name and value are matched only by
// position, so both lines of a pair have to change together.
void Dfr_drvOldDebugFuncInfo()
{
    const DSP_STATUS &s = g_stDspStatus;
    LOG_TABLE("build %s %s\n", dsp::BUILD_DATE, dsp::BUILD_TIME);
    LOG_TABLE("==================================== DFR OldDebug STATUS INFO "
              "===================================\n");
    LOG_TABLE("mallocsz\tfdsndcnt\tjpgtrace\tqrncbki0\tqrncbki1\tqrncbki2\tqrncbko0\tqrncbko1\t\n");
    // The first value is asked from the heap at this moment; the others come from the status
    // record.
    LOG_TABLE("%8u\t%8u\t%8u\t%8u\t%8u\t%8u\t%8u\t%8u\t\n", SAL_memTotalLen(), s.fdsndcnt,
              s.jpgtrace, s.qrncbki0, s.qrncbki1, s.qrncbki2, s.qrncbko0, s.qrncbko1);
    LOG_TABLE("qrncbko2\tlibhisdk\tqrniidx0\tqrniidx1\tqrnoidx0\tqrnoidx1\tfderrcde\tlanderro\t\n");
    LOG_TABLE("%8u\t%8u\t%8u\t%8u\t%8u\t%8u\t%8x\t%8x\t\n", s.qrncbko2, s.libhisdk, s.qrniidx0,
              s.qrniidx1, s.qrnoidx0, s.qrnoidx1, s.fderrcde, s.landerro);
    LOG_TABLE("afferror\tfeaterr1\tfeaterr2\tftrkerro\tsQoxNv12\tdayornei\tindterro\tindatanm\t\n");
    LOG_TABLE("%8x\t%8x\t%8x\t%8x\t%8x\t%8x\t%8d\t%8x\t\n", s.afferror, s.featerr1, s.featerr2,
              s.ftrkerro, s.sQoxNv12, s.dayornei, s.indterro, s.indatanm);
    LOG_TABLE("matchcnt\tmachfail\tmachnull\tmainstat\tirfailcn\tvdcount0\tvdcount1\teyedists\t\n");
    // Many values here and below are hexadecimal without a prefix: 26 matches appear as 1a. The
    // assumed distance in predepth is kept in tenths, so 1.5 metres is stored as 15 and appears as
    // f.
    LOG_TABLE("%8x\t%8x\t%8x\t%8x\t%8d\t%8llu\t%8llu\t%8u\t\n", s.matchcnt, s.machfail, s.machnull,
              s.mainstat, s.irfailcn, s.vdcount[0], s.vdcount[1], s.eyedists);
    LOG_TABLE("AudOutEn\tpredepth\tqrnincnt\tqrnoutct\tqrnicnt1\tqrnocnt1\tlvthresh\t\n");
    LOG_TABLE("%8x\t%8x\t%8u\t%8u\t%8u\t%8u\t%6f\t\n", s.AudOutEn, s.predepth, s.qrnincnt,
              s.qrnoutct, s.qrnicnt1, s.qrnocnt1, s.lvthresh);
}

// --- The same for reports ------------------------------------------------------------------------

void Dfr_drvBuffStatus()
{
    LOG_ERROR(" ");
    LOG_ERROR("----------------------------- DfrBuffer Info ------------------------------");
    LOG_ERROR(
        "| bufId | LIVE (WxH) | BIG (WxH) | Base(WxH) |   CurrentThread   | useCnt | refCnt | "
        "engcb  | viraddr |");
    for (const DfrBuffer &buf : g_dfrBuffers) {
        const SAL_FRAME_BUF(&frames)[DFR_FRAME_NUM] = buf.stBufPrms;
        LOG_ERROR("|%7u|%4u x %4u|%4u x %4u|%4u x %4u|%19s|%6u||%6u|%6u|%p|", buf.bufIdx,
                  frames[VIS_LIVE].width, frames[VIS_LIVE].height, frames[VIS_MID].width,
                  frames[VIS_MID].height, frames[VIS_BASE].width, frames[VIS_BASE].height,
                  textOf(buf, DFR_TEXT_HOLDER), buf.frameId, frames[VIS_BASE].refCnt,
                  buf.engcb.load(), &buf);
    }
    LOG_ERROR(" ");
    LOG_ERROR("| bufId | thrCpyInfo | thrFfdInfo | thrBmoInfo | thrIqaInfo | thr1vNInfo |");
    // The second table shows a text for each stage a buffer passes through, while the first shows
    // only the holder's. Together they tell which stage touched a buffer and what it noted there.
    for (const DfrBuffer &buf : g_dfrBuffers)
        LOG_ERROR("|%1u|%19s|%19s|%19s|%19s|%19s|", buf.bufIdx, textOf(buf, DFR_TEXT_COPY),
                  textOf(buf, DFR_TEXT_DETECT), textOf(buf, DFR_TEXT_BM),
                  textOf(buf, DFR_TEXT_LIVENESS), textOf(buf, DFR_TEXT_1VN));
    LOG_ERROR(" ");
    LOG_ERROR("----------------------------- DfrThreads Info -----------------------------");
    LOG_ERROR("\nMainThr    : %s\nSubThr     : %s\nStatusThr  : %s\nCallbackThr: %s",
              stepOf(DFR_THREAD_MAIN), stepOf(DFR_THREAD_BM), stepOf(DFR_THREAD_STATUS),
              stepOf(DFR_THREAD_CALLBACK));
    LOG_ERROR(" ");
    QueueCounts counts;
    // The queues come last, so leaving here before the first start loses nothing of the tables
    // above.
    if (!countQueues(counts))
        return;
    LOG_ERROR("em%d main%d enc%d para%d cb%d bm%d 1vNcb%d ", counts.empty, counts.main, counts.enc,
              counts.parallel, counts.callback, counts.bm, counts.callback1vn);
    showFree(logFree);
}

// The caller passes a file open for writing and closes it afterwards. Compared with the log
// version, the live picture's size and engcb are left out, and the second table also has the
// snapshot text.
void Dfr_drvBuffStatusTofile(FILE *file)
{
    fprintf(file, "\n----------------------------- DfrBuffer Info ------------------------------\n"
                  "| bufId | Big (WxH) | Base(WxH) |   CurrentThread   | useCnt | refCnt | viraddr "
                  "|\n");
    for (const DfrBuffer &buf : g_dfrBuffers) {
        const SAL_FRAME_BUF &mid = buf.stBufPrms[VIS_MID], &base = buf.stBufPrms[VIS_BASE];
        fprintf(file, "|%7u|%4u x %4u|%4u x %4u|%19s|%6u||%6u|%p|\n", buf.bufIdx, mid.width,
                mid.height, base.width, base.height, textOf(buf, DFR_TEXT_HOLDER), buf.frameId,
                base.refCnt, &buf);
    }
    fprintf(file, "\n| bufId | thrCpyInfo | thrFfdInfo | thrBmoInfo | thrEncInfo | thrIqaInfo | "
                  "thr1vNInfo |\n");
    for (const DfrBuffer &buf : g_dfrBuffers)
        fprintf(file, "|%1u|%19s|%19s|%19s|%19s|%19s|%19s|\n", buf.bufIdx,
                textOf(buf, DFR_TEXT_COPY), textOf(buf, DFR_TEXT_DETECT), textOf(buf, DFR_TEXT_BM),
                textOf(buf, DFR_TEXT_SNAPSHOT), textOf(buf, DFR_TEXT_LIVENESS),
                textOf(buf, DFR_TEXT_1VN));
    fprintf(file,
            "\n----------------------------- DfrThreads Info -----------------------------\n"
            "\nMainThr    : %s\nSubThr     : %s\nStatusThr  : %s\nCallbackThr: %scb1VNThr:     %s\n"
            "\n",
            stepOf(DFR_THREAD_MAIN), stepOf(DFR_THREAD_BM), stepOf(DFR_THREAD_STATUS),
            stepOf(DFR_THREAD_CALLBACK), stepOf(DFR_THREAD_CALLBACK_1VN));
    QueueCounts counts;
    if (!countQueues(counts))
        return;
    fprintf(file, "em%d main%d cb%d 1vNcb%d bm%d\n", counts.empty, counts.main, counts.callback,
            counts.callback1vn, counts.bm);
    showFree(logFree);
}
