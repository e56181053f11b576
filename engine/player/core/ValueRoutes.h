// Which node of a pipeline owns which of the player's keys.
#pragma once

#include <cstdint>

namespace com::zq::qxm::player::route {

// A route is the id of a node, or this.
constexpr int32_t kNowhere = 0;

int32_t ofIntQuery(uint32_t key);
int32_t ofInt64Query(uint32_t key);
int32_t ofPointerQuery(uint32_t key);
int32_t ofStringQuery(uint32_t key);

// A setting may be kept in the panel, for a node that comes later, and be passed on as well.
struct Setting {
    bool isKept = false;
    int32_t route = kNowhere;
};
Setting ofIntSetting(uint32_t key);

}  // namespace com::zq::qxm::player::route
