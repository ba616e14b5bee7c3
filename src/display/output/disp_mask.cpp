// Draws the boxes with the masks of the display output, without a touch of the picture.
#include "display/output/disp_mask.h"

#include "display/output/disp_hal.h"
#include "platform/align.h"
#include "platform/log.h"
#include "system/init_para.h"

// Turns a box into settings for one of the output's mask paths and starts that path, or stops it
// to hide the box. Drawing cuts each edge into stroke, gap and stroke, rounds the values for the
// hardware, and hands over to the stop function when an edge is too short. No state is kept here:
// the mask paths come from the device's record, so Disp_halCreateDev must have opened them first.
LOG_SOURCE("DSP_DISP", "disp_hal");

namespace {

// Without a display both public functions return 0 before they check their arguments, so callers
// need no case of their own for such a system.
bool hasDisplay()
{
    const u32 uiVoCnt = SystemPrm_getDspInitPara()->dispDevCnt;
    if (uiVoCnt == 0)
        LOG_WARN("uiVoCnt %d ", uiVoCnt);
    return uiVoCnt != 0;
}

/** One edge of a box: two strokes with a gap between them, as the output takes them. */
struct Edge {
    // Rounded down to 4. A length of 203 with 42 wanted gives strokes of 40 and a gap of 116, from
    // 119; together 196, so the box never grows past its edge.
    u32 stroke;
    // Two strokes must fit into the length before the subtraction, or it would wrap around: a
    // length of 60 with 40 wanted gives 0, 0.
    u32 gap;

    /** 0, 0 when the edge is too short. */
    Edge(u32 length, u32 wanted)
        : stroke(length / 2 < wanted ? 0 : dsp::alignDown(wanted, 4)),
          gap(length / 2 < wanted ? 0 : dsp::alignDown(length - 2 * wanted, 4))
    {
    }

    // Strokes that meet leave no gap and do not count: a length of 80 with 40 wanted is not drawn.
    bool isDrawn(u32 thick) const { return stroke > thick && gap > 0; }
};

} // namespace

i32 Disp_halDrawFaceCorner(u32 voDev, u32 index, const DISP_FACE_CORNER_PRM *prm)
{
    if (!hasDisplay())
        return 0;
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("vo dev num too large ! %d", voDev);
        return -1;
    }
    if (index >= SOC_MASK_COUNT) {
        LOG_ERROR("face num too many ! %d", index);
        return -1;
    }
    if (!prm) {
        LOG_ERROR("pstFaceInfo is NULL !");
        return -1;
    }

    // Rounded down to an even number, so 5 becomes 4 and 1 becomes 0.
    const u32 thick = dsp::alignDown(prm->thick, 2);
    const Edge horizontal(prm->w, prm->h_line_len);
    const Edge vertical(prm->h, prm->v_line_len);
    if (!horizontal.isDrawn(thick) || !vertical.isDrawn(thick))
        return Disp_halStopFaceCorner(voDev, index); // the face of before is gone
    // The corner moves left and up by at most 3 pixels: x 103 becomes 100.
    const SOC_MASK mask = {prm->color,
                           dsp::alignDown(prm->x, 4),
                           dsp::alignDown(prm->y, 4),
                           horizontal.stroke,
                           horizontal.gap,
                           vertical.stroke,
                           vertical.gap,
                           thick,
                           thick};
    // Logs the box as asked for, then as rounded. The subtractions cannot wrap here, since both
    // edges passed isDrawn.
    if (Disp_halGetLogFlag()) {
        LOG_WARN("color:%x, x:%d,y:%d,h_line_len:%d,h_hole_len:%d,v_line_len:%d,v_hole_len:%d",
                 prm->color, prm->x, prm->y, prm->h_line_len, prm->w - 2 * prm->h_line_len,
                 prm->v_line_len, prm->h - 2 * prm->v_line_len);
        LOG_WARN("color 0x%x pos %u %u,h %u %u v %u %u,thick %u %u", mask.color, mask.x, mask.y,
                 mask.horizontalStroke, mask.horizontalGap, mask.verticalStroke, mask.verticalGap,
                 mask.horizontalThickness, mask.verticalThickness);
    }

    const u32 path = g_stDispHalDev[voDev].voMaskPath[index];
    // The mask is set before its path starts, so that a box hidden until now does not reappear at
    // its old place.
    if (i32 result = vendor_videoout_set(path, SOC_MASK_ITEM, &mask)) {
        LOG_ERROR("--- vendor_videoout_set mask failed, %x !!!!", result);
        return -1;
    }
    if (i32 result = hd_videoout_start(path)) {
        LOG_ERROR("hd_videoout_start vo mask faile %x !!!!", result);
        return -1;
    }
    return 0;
}

i32 Disp_halStopFaceCorner(u32 voDev, i32 index)
{
    // Signed, so that -1 is compared as a negative number and not as a huge one.
    constexpr i32 all = -1, count = SOC_MASK_COUNT;
    if (!hasDisplay())
        return 0;
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("vo dev num too large ! %d", voDev);
        return -1;
    }
    if (index < all || index >= count) {
        LOG_ERROR("faceidx 0x%x !", index);
        return -1;
    }
    // The range excludes its end: -1 covers 0 up to count, while 2 covers mask 2 alone.
    const i32 first = index == all ? 0 : index;
    const i32 end = index == all ? count : index + 1;
    for (i32 i = first; i < end; i++) {
        // The first failure ends the loop, and the masks after it stay as they were.
        if (i32 result = hd_videoout_stop(g_stDispHalDev[voDev].voMaskPath[i])) {
            LOG_ERROR("hd_videoout_stop vo mask %d failed %x !!!!", i, result);
            return -1;
        }
    }
    return 0;
}
