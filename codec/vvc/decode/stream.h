// All that carries over from packet to packet: parameter sets, picture order and the picture buffer. The
// caller's thread reads every header of a packet here, before any CTU of it is decoded.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "codec/vvc/api/records.h"
#include "codec/vvc/decode/dpb.h"
#include "codec/vvc/decode/frame_context.h"
#include "codec/vvc/syntax/nal.h"
#include "codec/vvc/syntax/parameter_store.h"

// Skips a share of the pictures that nothing refers to.
class vvrix_picture_dropper {
public:
    void start_packet(const vvrixdec_packet& packet);
    bool drops();  // asked once for each such picture
    void count_kept() { mKept += !mDropsAll; }

private:
    bool mDropsAll = false;
    float mRate = 0;
    int64_t mDropped = 0, mKept = 0;
};

class vvrix_stream {
public:
    // Fills a cleared frame context and returns result bits. If the context gets a picture, then even after a
    // failure it has at least its first slice, and the caller must finish the picture. Output gets the
    // picture that is due once this packet is decoded, if any.
    int read_packet(const vvrixdec_packet& packet, const vvrixdec_param& param, vvrix_frame_context* frame,
                    vvrix_picture_ref* output);
    // The next picture for output without waiting for more packets, or null.
    vvrix_picture_ref drain();
    // Forgets all pictures, so that the next must be one at which decoding can begin. Parameter sets stay.
    void reset() { mCourse = {}; }
    void free_spare_pictures() { mPool->free_spares(); }

    const vvrix_parameter_store& parameter_sets() const { return mSets; }
    const vvrix_dpb& dpb() const { return mCourse.dpb; }

private:
    // What may change only where a sequence begins.
    struct format {
        vvrix_geometry geometry;
        vvrix_window scaling_win;
        int min_cb_log2_size;
        bool alf_enabled, ibc_enabled;
        bool operator==(const format&) const = default;
    };

    // Since the last reset.
    struct course {
        vvrix_dpb dpb;
        vvrix_picture_dropper dropper;
        bool has_begun = false, sequence_start_pending = true;
        int irap_poc = 0;                  // of the sequence's first picture
        int64_t recovery_poc = INT64_MIN;  // after a start at a GDR picture, nothing before it is output
        int previous_poc = 0;              // prevTid0Pic
        int layer = INT32_MAX;             // the lowest that had a slice; those above are passed over
    };

    // The packet at hand.
    struct picture_unit {
        const vvrixdec_packet* packet;
        const vvrixdec_param* param;
        vvrix_frame_context* frame;
        vvrix_picture_ref* output;
        size_t rbsp_size = 0;
        bool has_header = false, is_skipped = false, starts_sequence = false;
        std::optional<int> slice_nal_type = {};
        int poc = 0;
        int next_tile = 0;
    };

    int read_nal_units();
    int read_nal_unit(std::span<const uint8_t> unit);
    int read_picture_header(vvrix_syntax_reader* reader);
    int read_slice(const vvrix_nal_header& nal, vvrix_syntax_reader* reader);
    int check_format(int nal_unit_type);
    int place_picture(const vvrix_nal_header& nal);
    int start_picture(int nal_unit_type, vvrix_slice* slice);
    void convert_entry_points(int header_size);

    vvrix_parameter_store mSets;
    std::shared_ptr<vvrix_frame_pool> mPool = std::make_shared<vvrix_frame_pool>();
    std::optional<format> mFormat;
    course mCourse;
    picture_unit mUnit = {};
    std::vector<std::span<const uint8_t>> mNalUnits;
    // Of the NAL unit at hand.
    std::vector<int> mEscapePositions;
    std::vector<int64_t> mEntrySizes;
};
