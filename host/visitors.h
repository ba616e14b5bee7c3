// Who stands before the terminal. The first stranger is enrolled, and recognised from then on.
#pragma once

#include "dsp/dsp.h"
#include "dsp/face.h"

/** Opens a face library and looks for faces; a board that can't recognise them does without. */
void awaitVisitors(DSP_INIT_PARA &para);

/** For the event STREAM_ELEMENT_FD_RESULT: where the faces are. */
void showFaces(const DFR_FD_RESULT &result);

/** For the event STREAM_ELEMENT_FR_RESULT: who a person is. */
void greet(const DFR_1VN_RESULT &person);

/** For the event STREAM_ELEMENT_BM_RESULT: the face that was learnt from a stranger's picture. */
void enrol(const BM_RESULT &face);
