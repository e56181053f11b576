// How events are written down: tables with a line for each key, and the groups of keys that several events
// share.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "module/stream/StreamDataResolutionLevelSDKParam.h"
#include "module/stream/TesselStreamInfo.h"
#include "report/events/TesselLoggerEvents.h"

namespace tesselplayer::module::events {

struct Field {
    std::string_view key;
    void (*put)(Json& event, std::string_view key, const Sources& s);
};
using Fields = std::span<const Field>;

// Value and condition are expressions over the sources, s. Flags go out as int{flag} unless they are meant to
// be true and false.
#define FIELD_IF(condition, key, ...)                                                    \
    Field {                                                                              \
        key, [](Json& event, std::string_view name, [[maybe_unused]] const Sources& s) { \
            if (condition) event.put(name, __VA_ARGS__);                                 \
        }                                                                                \
    }
#define FIELD(key, ...) FIELD_IF(true, key, __VA_ARGS__)
// The two keys of a TesselStalls: STALLS("video_render_", "", s.play.stalls.render.video).
#define STALLS(prefix, suffix, stalls) \
    FIELD(prefix "stall_count" suffix, (stalls).count), FIELD(prefix "stall_time" suffix, (stalls).time)

// A later key replaces an earlier one of the same name.
void put(Json& event, const Sources& s, std::initializer_list<Fields> groups);

// Each kind has its "event_key" and counts its "event_key_index" for the whole process.
enum class Kind {
    kStartPlay,
    kSessionStart,
    kPrepareResult,
    kLivePreload,
    kFirstFrame,
    kSessionFirstFrame,
    kFirstFrameFailed,
    kFirstFrameLive,
    kPlaying,
    kStall,
    kRenderStall,
    kDemuxStall,
    kDecodeStall,
    kRtcDecodeStall,
    kPushStall,
    kPtsBack,
    kTimestampRollback,
    kStreamAbnormal,
    kSkipDataInfo,
    kLink,
    kRecvedSpsPps,
    kVqScoreReport,
    kAbrSwitch,
    kAbrSession,
    kSwitchUrl,
    kPullRestartRecmd,
    kPullRestart,
    kPullRestartSuccess,
    kPlayError,
    kRetry,
    kIllegalCall,
    kCallNotInMainThread,
    kSessionStop,
    kMergedSessionStop,
    kPlayStop,
    kCount,
};

Json makeCommon(const Sources& s);  // what every event carries
void stamp(Json& event, Kind kind);
Json makeEvent(Kind kind, const Sources& s,
               std::initializer_list<Fields> groups = {});  // both, then the groups

void supplySessionCommonEvent(Json& event, const Sources& s);  // the last word of the session events
void putFerrioMetrics(Json& event, const Sources& s);

extern const Fields kTuning;  // common, but left to play_stop in reduced reports
extern const Fields kSuggestions;
extern const Fields kStreamVersion;
extern const Fields kSocketError;
extern const Fields kNodeChoice;
extern const Fields kCdnAnswers;
extern const Fields kPacketMilestones;
extern const Fields kDeviceMilestones;  // with the packets' the way to the first frame inside the engine
extern const Fields kOpenDetails;
extern const Fields kRtcMilestones;
extern const Fields kTrackMilestones;  // when hasTrackConnections
extern const Fields kPreload;
extern const Fields kCacheToLive;
extern const Fields kBuffersAtFirstFrame;
extern const Fields kBuffersNow;
extern const Fields kFrameDropping;

bool isReduced(const Sources& s);
bool hasTrackConnections(const Sources& s);
int64_t tcpConnectEnd(const Sources& s);  // KCP has no step of connecting
int64_t sessionDnsEnd(const Sources& s);  // not before the session's start
int32_t hardwareDecode(const Sources& s);
std::string toText(const std::vector<std::string>& texts);  // as a JSON array

}  // namespace tesselplayer::module::events
