// The order of the loop filters behind a CTU that has just been decoded.
#include <algorithm>
#include <cassert>

#include "codec/hevc/ctu.h"
#include "codec/hevc/dsp/deblock.h"

// Vertical edges come first. Those of CTU x still change samples in CTU x - 1, so horizontal edges
// run one CTU behind and catch up at the end of the row.
void filter_ctu(HEVRIX_CONTEXT* context) {
    assert(context->num_waiting_units == 0);
    const int size = context->CtbSizeY, address = context->ctb_addr_rs;
    const int x = context->ctb_x, x0 = x * size, y0 = context->ctb_y * size;
    const bool is_last = x == context->PicWidthInCtbsY - 1;
    if (picture_deblocks(context)) {
        hevrix_deblock_row_vertical(context, x0, y0);
        hevrix_deblock_ctu_vertical(context, x0, y0, address);
        hevrix_deblock_row_horizontal(context, x0, y0);
        if (x > 0) hevrix_deblock_ctu_horizontal(context, x0 - size, y0, address - 1);
        if (is_last) hevrix_deblock_ctu_horizontal(context, x0, y0, address);
    }
    // SAO runs two CTUs behind, as it needs deblocked samples to the right too. In a row of 5, x =
    // 1 filters none, x = 2 column 0, and x = 4 columns 2 to 4.
    if (picture_has_sao(context))
        for (int column = std::max(x - 2, 0); column <= (is_last ? x : x - 2); ++column)
            context->dsp_sao.sao_ctu(context, column * size, y0);
}
