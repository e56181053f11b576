// The parameter sets that a stream has sent, by their ids.
#pragma once

#include <array>
#include <memory>
#include <new>

#include "codec/common/pool.h"
#include "codec/vvc/syntax/aps.h"
#include "codec/vvc/syntax/parameter_sets.h"

// The sets of one kind; a slot is null until one with its id has arrived whole.
template <typename Set, size_t kCount>
struct vvrix_set_slots : std::array<POOL_REF<Set>, kCount> {
    // A zeroed record to parse into; null when memory is short.
    POOL_REF<Set> blank() {
        POOL_REF<Set> set = pool->take([](const Set&) { return true; },
                                       [] { return std::unique_ptr<Set>(new (std::nothrow) Set()); });
        if (set) *set = Set();
        return set;
    }

    // The one with the lowest id, or null.
    const Set* first() const {
        for (const POOL_REF<Set>& set : *this)
            if (set) return set.get();
        return nullptr;
    }

    std::shared_ptr<POOL<Set>> pool = std::make_shared<POOL<Set>>();
};

class vvrix_parameter_store {
public:
    // These return result bits. A set that fails leaves its slot as it was.
    int add_sps(vvrix_syntax_reader* reader);
    int add_pps(vvrix_syntax_reader* reader);
    int add_aps(vvrix_syntax_reader* reader);

    vvrix_set_slots<vvrix_sps, VVRIX_MAX_SPS> sps_list;
    vvrix_set_slots<vvrix_pps, VVRIX_MAX_PPS> pps_list;
    vvrix_set_slots<vvrix_alf_aps, VVRIX_MAX_ALF_APS> alf_list;
    vvrix_set_slots<vvrix_lmcs_model, VVRIX_MAX_LMCS_APS> lmcs_list;
};
