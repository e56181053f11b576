// Makes the events of the logger: flat JSON objects, named by their "event_key". Their keys are a format that
// receivers rely on, misspellings included. Nothing here changes the bundles.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/json/TesselJSON.h"
#include "module/quality/TesselLoggerPropertyBundle.h"
#include "report/TesselEffectSource.h"
#include "report/TesselLogBundle.h"

namespace tesselplayer::module {

class TesselConfig;
class TesselFrameDelayMetrics;
class TesselStreamInfo;

// Who a session is. It outlives the session's figures, until the next one starts.
struct TesselLoggerSessionBundle {
    std::string sessionId = kNoText;
    std::string lastSessionId = kNoText;
    int32_t sessionCount = -1;  // of the sessions of this play before it
    int32_t reason = 0;
    int64_t startTime = 0;
    bool hasFirstFrame = false;
    bool isOpen = false;
};

// From one moment to another; 0 unless both have come.
inline int64_t timeBetween(int64_t start, int64_t end) { return start > 0 && end > 0 ? end - start : 0; }

namespace events {

using Json = base::TesselJSONObject;

// All that an event is made from. The logger's lock is held while it lives.
struct Sources {
    const TesselLoggerPropertyBundle::Player& player;
    const TesselLoggerPropertyBundle::Play& play;
    const TesselLoggerPropertyBundle::Session& session;
    const TesselLoggerPropertyBundle::Interval& interval;
    const TesselLogBundle& log;
    const TesselLoggerSessionBundle& identity;
    TesselConfig& config;
    const TesselEffectSource& effects;
    std::shared_ptr<const StreamDataResolutionLevelSDKParam> params;
    std::shared_ptr<const TesselStreamInfo> stream;
    int64_t now;
};

// The way to the first frame
Json makeStartPlay(const Sources& s);
Json makeSessionStart(const Sources& s);
Json makePrepareResult(const Sources& s, int32_t code, const Json& info);
Json makeLivePreload(const Sources& s, int32_t type, const Json& info);
Json makeFirstFrame(const Sources& s, int64_t lastRetryEnd, int64_t stallTime);
Json makePullRestartSuccess(const Sources& s, int64_t stallTime);
Json makeSessionFirstFrame(const Sources& s);
Json makeSessionWithoutFirstFrame(const Sources& s);
Json makeFirstFrameFailed(const Sources& s, int32_t reason);
Json makeFirstFrameLive(const Sources& s);

// While playing
Json makePlaying(const Sources& s, const TesselFrameDelayMetrics& delays);  // the state, without the interval
Json makeStall(const Sources& s, int64_t stallEnd, int32_t recoverReason);
Json makeRenderStall(const Sources& s, int64_t stallTime, bool isVideo);
Json makeDemuxStall(const Sources& s, int64_t stallTime, bool isVideo);
Json makeDecodeStall(const Sources& s, int64_t stallTime, bool isVideo);
Json makeRtcDecodeStall(const Sources& s, int64_t stallTime, bool isVideo);
Json makePushStall(const Sources& s, const char* eventKey, const Json& figures,
                   const base::TesselJSONArray& pushRetryStall);
Json makePtsBack(const Sources& s, int64_t ptsBackDiff, bool isVideo);
Json makeTimestampRollback(const Sources& s, int64_t previousTs, int64_t latestTs);
Json makeFrameCountAbnormal(const Sources& s, int64_t sentFrames, int64_t receivedFrames);
Json makeIndexAbnormal(const Sources& s, int64_t currentIndex, int64_t lastIndex);
Json makeSkipDataInfo(const Sources& s, const Json& report);
Json makeLink(const Sources& s, bool isStart);
Json makeRecvedSpsPps(const Sources& s, const std::string& info);
Json makeVqScoreReport(const Sources& s, const Json& score);

// Switches and errors
Json makeAbrSwitch(const Sources& s, int64_t predictBitrate, const std::string& targetResolution,
                   bool isAuto);
Json makeBrevanSwitch(const Sources& s, const Json& info);
Json makeAbrSession(const Sources& s, bool isLast);
Json makeSwitchUrl(const Sources& s, const std::string& lastUrl, const std::string& nextUrl,
                   const std::string& reason, int32_t code);
Json makePullRestartRecmd(const Sources& s);
Json makePullRestart(const Sources& s);
Json makePlayError(const Sources& s, int32_t code, const std::string& info);
Json makeRetry(const Sources& s, int32_t code);
Json makeIllegalCall(const Sources& s, const std::string& apiName);
Json makeCallNotInMainThread(const Sources& s, const std::string& apiName);

// The end, at s.now
Json makeSessionStop(const Sources& s);
Json makeMergedSessionStop(const Sources& s);  // has no "event_key": it goes into play_stop
void putTavroSessionStop(Json& event, const Sources& s);
// The way to the play's first frame is told from startLog: later sessions overwrite it in the sources' log.
Json makePlayStop(const Sources& s, const TesselLogBundle& startLog, const std::string& apiName);

Json makePlayerInfo(const Sources& s, const TesselLogBundle& current);  // no event; for those who ask

}  // namespace events
}  // namespace tesselplayer::module
