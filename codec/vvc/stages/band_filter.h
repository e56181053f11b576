// SAO and ALF (H.266 8.8.4 and 8.8.5) on a band of deblocked lines, CTU by CTU.
//
// Both need their neighbours unfiltered. So SAO writes a CTU's samples into a block, or copies them there,
// and only when the next CTU has taken what it needs of the picture does ALF, or a copy, write them back.
// Planes that neither filter works on are not touched.
#pragma once

#include "codec/vvc/decode/frame_context.h"
#include "codec/vvc/dsp/alf.h"
#include "codec/vvc/dsp/sao.h"

// The last 4 luma lines of the CTU row above and the lines of a row up to its own last 4. The first band
// lacks the former. Where the last row is whole, one more band has nothing else.
struct vvrix_band {
    vvrix_band(const vvrix_geometry& geometry, int row);

    int row;
    int top, middle, bottom;  // luma lines: the first, the row's first, and the one behind the last
    bool ends_at_boundary;
};

class vvrix_band_filter {
public:
    explicit vvrix_band_filter(const vvrix_cpu_info& cpu);

    bool start_picture(const vvrix_frame_context* frame);  // false when memory is short
    // For each band in turn. The line below it must be deblocked too.
    void filter(const vvrix_band& band);

private:
    // What a band has of one CTU.
    struct part {
        const vvrix_ctu* ctu;
        int top, height;  // in luma lines, from the band's top
        bool is_upper;
        int missing;  // the neighbours of the part whose samples the filters may not use
        bool has_alf[3], has_cc[3];
    };

    // What a band has of one CTU column.
    struct column {
        int x, width;  // in luma samples
        part parts[2];
        int part_count;
        int staged_lines[3];  // of each plane, from the top: how many are in its block
        bool needs_margins[3];
        vvrix_filter_block* blocks;
    };

    column describe(int index) const;
    part describe_part(int index, bool is_upper) const;
    uint8_t* picture_at(const column& at, int c, int line) const;
    uint8_t* saved_line(int band_row, int c) const;
    void stage(const column& at, int c);
    void copy_margin(const column& to, const column& from, int c) const;
    const uint8_t* padded_source(const column& at, const part& p, int c);
    void write_back(const column& at);
    void write_back(const column& at, const part& p, int c);

    vvrix_dsp_sao mSao;
    vvrix_dsp_alf mAlf;
    const vvrix_frame_context* mFrame = nullptr;
    const vvrix_band* mBand = nullptr;
    bool mHasSao = false, mHasAlf = false;

    QX_ARRAY<vvrix_filter_block> mBlocks;  // the planes of two columns, and one for copies
    QX_ARRAY<uint8_t> mLines;  // each plane's last line before SAO, of this band and the one before
    int mLineStride = 0;
};
