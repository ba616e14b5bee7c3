// The commands of the face module, each with its handler, and the module's start-up and end.
#include "face/dfr_tsk.h"

#include "encode/jpeg_drv.h"
#include "face/dfr_buffer.h"
#include "face/dfr_settings.h"
#include "face/dfr_shell.h"
#include "face/dfr_shut_down.h"
#include "face/dfr_start.h"
#include "face/library/face_compare.h"
#include "face/library/face_pool.h"
#include "face/pictures/conversion.h"
#include "face/pictures/modelling.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/command_table.h"

// Answers the host's face commands from one table and takes the module up and down. Dfr_tskCmdProc
// hands a code to dsp::runCommand, which works with the rows of `commands`; the handlers here
// check their parameter block and write answers back into it. Start-up has to find the cameras
// before it asks for the encoder, because sendsPictures() goes by the camera count in the current
// settings.
LOG_SOURCE("DSP", "dfr_tsk");

namespace {

/** Whether the board recognises people, and not only finds faces. */
bool sendsPictures()
{
    // Works on a copy of the settings. A count of 0 cameras gives false even on a board that
    // recognises people, so no encoder is made then.
    DFR_IN_PROP now;
    Dfr_drvCurInPropCopy(&now);
    return now.camNum > 0 && !dsp::onlyDetectsFaces();
}

void createEncoder()
{
    // A failure is logged and not passed on, so start-up and detection go on without pictures.
    if (sendsPictures() && Jpeg_drvExtraCreate(JPEG_DEV_FACE) != 0)
        LOG_ERROR(" create jpeg Failed !!! persons come without pictures");
}

i32 detectFaces(const DfrFdStartParam *param)
{
    // Asked for again with each detection command: at start-up camNum may still have been 0, and
    // then createEncoder() did nothing.
    createEncoder();
    return Dfr_drvFaceDetect(param);
}

i32 Dfr_tskCmdCompare(DfrCompareParam *prm)
{
    if (!prm) {
        LOG_ERROR("prm is null !!!");
        return -1;
    }
    // One length holds for both models. The similarity goes straight into the host's block, and
    // the library's status is returned unchanged.
    i32 status = DfrHal_Compare(prm->first, prm->second, prm->length, &prm->similarity);
    if (status != 0)
        LOG_ERROR("Face model compare Failed errcode 0x%x!!!", status);
    return status;
}

i32 Dfr_drvCheckModel(DfrCheckModelParam *pstCheckModel)
{
    if (!pstCheckModel) {
        LOG_ERROR("pstCheckModel is null !!!");
        return -1;
    }
    // The verdict is written to the block's result, apart from the returned status.
    return DfrHal_CheckModel(pstCheckModel->model, pstCheckModel->length, &pstCheckModel->result);
}

// Reserved codes succeed without their parameter being looked at, so NULL is fine for them.
i32 accept(u32, void *)
{
    return 0;
}

using dsp::call;

// The text of a row is optional. Dfr_tskCmdCompare, for one, has none here and logs its failure
// itself, with the status.
constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_DFR_RESERVED_01, accept},
    {HOST_CMD_DFR_FACE_DETECT, call<detectFaces>, " Face Detected Failed !!!"},
    {HOST_CMD_DFR_BUILD_MODEL, call<Dfr_ImageBuildModel>, "Face Build Model Failed !!!"},
    {HOST_CMD_DFR_SET_FACE_LD_PARAM, call<Dfr_drvSetFaceLdPrm>, "Face Live Detected !!!"},
    {HOST_CMD_DFR_GET_VERSION, call<Dfr_drvGetFrVersion>, "Chn %x Host Cmd %x Failed !!!"},
    {HOST_CMD_DFR_COMPARE, call<Dfr_tskCmdCompare>},
    {HOST_CMD_DFR_BASE_CNT, call<DfrHal_BaseCnt>, "Face model pool Failed !!!"},
    {HOST_CMD_DFR_JPEG_SCALE, call<Dfr_ImageJpegScale>, "Chn %x Host Cmd %x Failed !!!"},
    {HOST_CMD_DFR_BMP24_TO_JPEG, call<Dfr_ImageGetBMP24ToJpeg>,
     "Dfr_ImageGetBMP24ToJpeg error !!!"},
    {HOST_CMD_DFR_SET_FD_ROI, call<Dfr_drvSetFdRoiRect>, "Dfr_drvSetFdRoiRect error !!!"},
    {HOST_CMD_DFR_SET_HELMET_CTRL, call<Dfr_drvSetHelmetCtrl>, "Dfr_drvSetHelmetCtrl err !!!"},
    {HOST_CMD_DFR_SET_1VN_SIM_THRESHOLD, call<Dfr_drvSet1vNSimThreshold>},
    {HOST_CMD_DFR_CHECK_MODEL, call<Dfr_drvCheckModel>, "Chn %x Host Cmd %x Failed !!!"},
    {HOST_CMD_DFR_SET_CB_PIC_CTRL, call<Dfr_drvSetCbPicCtrl>, "Dfr_drvSetCbPicCtrl err !!!"},
    {HOST_CMD_DFR_SET_IMAGE_DET, call<Dfr_drvSetImageDet>, "Chn %x Host Cmd %x Failed !!!"},
    {HOST_CMD_DFR_DEL_FACE_POOL, call<DfrHal_FaceDelModel>},
    {HOST_CMD_DFR_ADD_FACE_POOL, call<DfrHal_FaceAddModel>},
    {HOST_CMD_DFR_QUE_FACE_POOL, call<DfrHal_FaceQueModel>},
    {HOST_CMD_DFR_COMPARE_1VN, call<DfrHal_Compare1VN>},
    {HOST_CMD_DFR_SET_FACE_SCORE, call<Dfr_drvSetFaceScore>},
    {HOST_CMD_DFR_GET_FACE_SCORE, call<Dfr_drvGetFaceScore>},
    {HOST_CMD_DFR_RESERVED_22, accept},
    {HOST_CMD_DFR_RESERVED_23, accept},
    {HOST_CMD_DFR_RESERVED_24, accept},
};

constexpr dsp::CommandSwitch faces = {
    .source = logSource,
    .rows = commands,
    .unknown = nullptr, // hosts probe for codes of other devices
};

} // namespace

i32 Dfr_tskInit()
{
    // Without cameras start-up ends here with -1, and the encoder is not asked for.
    if (Dfr_drvRegistCtrlC() != 0)
        return -1;
    createEncoder(); // before streams and snapshots take all of its paths
    return 0;
}

i32 Dfr_tskDeInit()
{
    // The result of Dfr_drvImageBmDeInit goes to Dfr_drvMessage; the caller gets 0 whatever it
    // was.
    Dfr_drvMessage(Dfr_drvImageBmDeInit());
    return 0;
}

i32 Dfr_tskCmdProc(u32 chan, u32 cmd, void *prm)
{
    // The order of the arguments changes here: the code goes before the channel.
    return dsp::runCommand(faces, cmd, chan, prm);
}

const char *Dfr_tskGetFuncitonList()
{
    return " dfr info img face save saveqox insert liveness isNight log version qrn encqs cablic";
}

const char *Dfr_tskGetBmFuncitonList()
{
    return " bm info save log try forced jpgcmp rottry rotsync que";
}
