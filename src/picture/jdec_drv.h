// Turns a picture file that lies in memory (JPEG, BMP, PNG) into an NV12 frame in the caller's
// buffer. Used by face recognition, display, encoder, playback and the USB camera.
//
// The picture: virAddr[0] and bufLen are the file; for a JPEG also width, height and decMode.
// The result: virAddr[0], phyAddr[0] and bufLen are the caller's buffer, align is the wanted
// alignment of its lines. Each decode replaces bufLen by the length of the result: a caller that
// uses a descriptor again sets it again.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"

struct JDEC_CHAN;

/** What Jdec_drvParse has found. */
enum JDEC_PIC_TYPE : u32 {
    JDEC_PIC_RAW, // not recognised: taken as a raw picture of 32 x 32
    JDEC_PIC_JPEG,
    JDEC_PIC_BMP,
    JDEC_PIC_PNG,
};

/** SAL_FRAME_BUF::decMode of a JPEG. */
enum JDEC_MODE : u32 {
    JDEC_MODE_SOFT,
    JDEC_MODE_HARD,      // pictures fall back to software, USB camera frames do not
    JDEC_MODE_HARD_SOFT, // USB camera frames: software where there is no hardware channel
};

/** SAL_FRAME_BUF::outType: what Jdec_drvJpgProcExt makes of the decoded picture. */
enum JDEC_OUT_TYPE : u32 {
    JDEC_OUT_NV12 = 0,
    JDEC_OUT_BMP24 = 1,
    JDEC_OUT_BMP32 = 8,
    JDEC_OUT_BMP32_HALF = 9, // every second pixel of every second row
};

/** The answer of every decode whose output buffer is too small for the software decoder. */
constexpr i32 JDEC_BUFFER_TOO_SMALL = static_cast<i32>(0xDEC00001);

/** The USB camera's pictures. */
constexpr u32 USB_CAMERA_WIDTH = 1600;
constexpr u32 USB_CAMERA_HEIGHT = 1200;

extern "C" {
/** Kind and size of a picture. Always 0: an unreadable picture is a raw one of 32 x 32. */
i32 Jdec_drvParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight, u32 *pType);
i32 Jdec_drvJpgParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight);
i32 Jdec_drvBmpParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight);
i32 Jdec_drvPngParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight);

/** Decodes a picture of any kind; data of no known kind is copied unchanged. */
i32 Jdec_drvDecOnePic(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
i32 Jdec_drvJpgProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
i32 Jdec_drvBmpProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
i32 Jdec_drvPngProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
/** Decodes a JPEG and converts it by outType; bmpBufSize is the buffer's room for a BMP. */
i32 Jdec_drvJpgProcExt(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);

/** Frames of the USB camera: the hardware hands them to the frame distribution by itself. */
i32 Jdec_drvUsbCamProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
i32 Jdec_drvUsbCamProcExt(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);
i32 Jdec_drvUsbCamAskCreatechn(u32 idx, JDEC_CHAN **pHandle);

i32 Jdec_drvInit();                    // creates the hardware channels; 0 also when they exist
i32 Jdec_drvDeInit();                  // kept for its name
i32 Jdec_drvSetPrm(u32 chan, u32 prm); // kept for its name
i32 Jdec_drvInformation(const u32 *pJdecInfo); // the largest picture that the faces use, in pixels
i32 Jdec_drvPrintVersion(u32 toConsole);
}
