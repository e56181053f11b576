// Reads the texts in which the engine describes what it did.
#pragma once

#include <cstdint>
#include <string>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

// "index:3,pts_diff:40,drop_dur:0,key:1,index:4,..." gives an object for each record, up to the first that is
// incomplete. What is no number reads as 0, here and below.
base::TesselJSONArray formatABRStreamInfoToJSONArray(const std::string& abrStreamInfo);

// "video_key:1,video_cur_dts:90000;audio_cur_dts:..." gives an object for each stream with an item that is
// known.
base::TesselJSONArray splitMirvStreamInfo(const std::string& info);

// "[2|a,10,20;b,5,5]" gives the sum of the records' two durations, divided by the number in front.
int64_t averageUnsyncDuration(const std::string& avUnsyncInfo);

// A measurement of the sound, condensed into the groups that the playing report carries as texts.
base::TesselJSONObject summarizeAudioMetric(const base::TesselJSONObject& metric);

}  // namespace tesselplayer::module
