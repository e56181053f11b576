// Turns the coding tree of one CTU after the other into samples, up to the point where deblocking begins.
//
// A CTU is reconstructed in a buffer of the decoder's own and then copied into the picture, with the luma
// mapping undone. The picture is never read: the loop filters may start on a CTU as soon as decode returns.
#pragma once

#include <cstdint>
#include <memory>

#include "codec/vvc/ctu/cabac.h"
#include "codec/vvc/ctu/edges.h"

struct vvrix_slice;

// The last row and column of every CTU of a picture, as its neighbours need them: unfiltered samples, modes
// and motion. All CTU decoders that work on the picture share one.
class vvrix_ctu_borders {
public:
    vvrix_ctu_borders();
    ~vvrix_ctu_borders();

    // Before each picture; allocates only when the size grows. False when memory is short.
    bool prepare(int pic_width, int pic_height, int ctb_log2_size);

private:
    friend class vvrix_ctu_decoder;
    struct Store;
    std::unique_ptr<Store> mStore;
};

struct vvrix_ctu_place {
    int column, row;  // in the picture

    // The neighbour is in the same slice and tile. With entropy coding sync, above_right is never set.
    bool left, above, above_right;

    // The edge to the neighbour is deblocked. The neighbour must have been decoded, whatever its slice.
    bool deblock_left, deblock_above;
};

// One for each worker; it holds some hundred kilobytes and nothing of a picture beyond the CTU row at hand.
class vvrix_ctu_decoder {
public:
    explicit vvrix_ctu_decoder(bool has_avx2);
    ~vvrix_ctu_decoder();

    // Before the first CTU that this decoder takes of a slice. Both must outlive the calls of decode.
    void start_slice(const vvrix_slice& slice, vvrix_ctu_borders& borders);

    // Takes the slice's QP as the predictor: at the first CTU of a tile and, with entropy coding sync, of a
    // CTU row. start_slice does so too. The motion histories are emptied at every CTU without a left one.
    void reset_qp();

    // Reads the coding tree, waits for the reference pictures, writes the CTU's samples and, in a picture
    // that has a motion field, its motion. A CTU follows its left neighbour on the same decoder. Edges is
    // null when the slice is not deblocked. False after a logged error; the CTU is not written then.
    bool decode(vvrix_cabac_decoder& cabac, const vvrix_ctu_place& place, vvrix_ctu_edges* edges);

private:
    struct State;
    std::unique_ptr<State> mState;
};
