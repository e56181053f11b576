// The decoded picture buffer: which pictures later ones may refer to, and which is due for output. Only the
// thread that parses the headers uses it. It runs ahead of decoding: a picture enters, and may be chosen for
// output, before its first CTU.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "codec/vvc/decode/picture.h"

// When a picture leaves although the reorder depth is not exceeded.
enum vvrix_output_method {
    VVRIX_OUTPUT_LATE = 0,
    VVRIX_OUTPUT_IN_SUCCESSION = 1,  // when it begins its sequence or its POC follows the last one
    VVRIX_OUTPUT_FIRST_EARLY = 2,    // when it begins its sequence
    VVRIX_OUTPUT_AT_ONCE = 3,
};

class vvrix_dpb {
public:
    struct entry {
        vvrix_picture_ref picture;  // null in a free slot
        int poc;
        bool is_reference;
        bool is_waiting;  // for output
        // The standard's buffer has output it by now; this one gives out only one picture per packet.
        bool is_due;
        uint32_t latency;  // PicLatencyCount
        bool is_stand_in = false;
    };

    // Ends all references. Pictures that wait leave before those of the new sequence.
    void start_sequence();
    // Drops the pictures of the sequence before that are not due.
    void discard_prior();
    int sequence_index() const { return mSequence; }

    // The reference picture whose POC has these bits under the mask, or null.
    const entry* find_reference(int64_t poc, int64_t mask) const;
    // That of a missing picture which is still referred to, or null.
    vvrix_picture_ref find_stand_in() const;
    // Ends the references to all others.
    void keep_references(std::span<const entry* const> kept);

    // False, with a message, when all slots are taken.
    bool add(const vvrix_picture_ref& picture, bool for_output, const vvrix_dpb_parameters& limits);
    bool add_stand_in(const vvrix_picture_ref& picture, int poc);

    // The next picture for output, or null. is_first says that the newest one precedes all of its sequence.
    vvrix_picture_ref bump(vvrix_output_method method, int max_num_reorder_pics, bool is_first);

    std::span<const entry> entries() const { return mEntries; }

private:
    static constexpr int kSlots = 32;

    bool insert(const entry& added);
    void mark_due(const vvrix_dpb_parameters& limits, int most_held);
    void release_unused();

    std::array<entry, kSlots> mEntries = {};
    int mSequence = 0;
    std::optional<vvrix_output_position> mLastOutput;
};
