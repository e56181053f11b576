// Deblocking of one CTU in place (H.265 clause 8.7.2). The vertical pass of a CTU comes before the horizontal
// pass of the CTU to its left, so that horizontal edges see samples whose vertical edges are done. x0 and y0
// are the CTU's first luma sample.
#pragma once

struct HEVRIX_CONTEXT;

// Filter the vertical edges, and the horizontal ones, unless the CTU's slice has deblocking switched off.
void hevrix_deblock_ctu_vertical(HEVRIX_CONTEXT* context, int x0, int y0, int ctu_addr);
void hevrix_deblock_ctu_horizontal(HEVRIX_CONTEXT* context, int x0, int y0, int ctu_addr);

// For filtering CTUs right after decoding them: the row below still predicts from the bottom line of a CTU,
// so its filtered version waits in a line buffer. Called before and after the vertical pass.
void hevrix_deblock_row_vertical(HEVRIX_CONTEXT* context, int x0, int y0);
void hevrix_deblock_row_horizontal(HEVRIX_CONTEXT* context, int x0, int y0);
