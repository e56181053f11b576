// How a player catches up with a live flv stream. A value of -1 isn't given.
#pragma once

#include "core/json/TesselJSONClass.h"

namespace tesselplayer::module::TesselStrategy {

// Each member ties a JSON key to a type and to the value it has when the key is missing. The key
// strings are the format that configurations are written in: renaming a member is harmless to
// them, changing its string is not.
struct FlvLowLatencyConfig : base::TesselJSONRecord<FlvLowLatencyConfig> {
    using TesselJSONRecord::TesselJSONRecord;

    // -1 can be held exactly as a float, so comparing with -1.0f is a sound test for a speed that
    // isn't given.
    JSONValue<float> playSpeed{this, "play_speed", -1.0f};
    JSONValue<int32_t> liveStartFsTime{this, "live_start_fs_time", -1};
    JSONValue<int32_t> pcdnLiveStartFsTime{this, "pcdn_live_start_fs_time", -1};
    JSONValue<int32_t> hurryInterval{this, "hurry_interval", -1};
    JSONValue<int32_t> hurryOnceMax{this, "hurry_once_max", -1};
    JSONValue<int32_t> hurryCacheType{this, "hurry_cache_type", -1};
    JSONValue<int32_t> hurryType{this, "hurry_type", -1};
    JSONValue<float> catchSpeed{this, "catch_speed", -1.0f};
    JSONValue<int32_t> hurrySkipStart{this, "hurry_skip_start", -1};
    JSONValue<int32_t> slowPlayMillisecond{this, "slow_play_millisecond", -1};
    JSONValue<float> slowPlaySpeed{this, "slow_play_speed", -1.0f};
    JSONValue<int32_t> hurryStopType{this, "hurry_stop_type", -1};
    JSONValue<int32_t> minBufferStopDrop{this, "min_buffer_stop_drop", -1};
    JSONValue<int32_t> maxDropFrameCost{this, "max_drop_frame_cost", -1};
    JSONValue<int32_t> fixPtsShiftAndDropFrame{this, "fix_pts_shift_and_drop_frame", -1};
    // Unlike the keys above, this one is written in capitals and without underscores, and must
    // stay so to be found.
    JSONValue<int32_t> hurryDelayIncThreshold{this, "HurryDelayIncThreshold", -1};
};

}  // namespace tesselplayer::module::TesselStrategy
