// What a player remembers, grouped by how long it lives.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "api/TesselStallWindowCounter.h"
#include "api/include/OrvaneTypes.h"
#include "core/base/TesselUtils.h"
#include "core/json/TesselJSON.h"
#include "module/stream/TesselStreamChoice.h"

namespace tesselplayer::orvane {

// Why the stream is opened. The numbers go into the reports; a line switch may also give its OrvaneErrorCode.
enum OrvaneSessionReason : int32_t {
    kReasonHostPlay = -200000,
    kReasonRetryReset = -200001,
    kReasonResolutionSwitch = -200002,
    kReasonNextUrl = -200004,
    kReasonNetworkSwitch = -200005,
    kReasonTavroFallback = -200006,
    kReasonMainToBackup = -200008,
    kReasonBackupToMain = -200009,
    kReasonHdrDegrade = -200010,
    kReasonPullControl = OrvaneErrorCodeLineWithdrawn,
    kReasonDegrade = -200012,
    kReasonAudioServiceReset = -200017,
    kReasonAudioDeviceGone = -200018,
    kReasonStallDelayRecovery = -200019,
};

// Copied one by one, so that a whole group of them can be set back.
template <class T>
struct Fact : std::atomic<T> {
    using std::atomic<T>::atomic;
    using std::atomic<T>::operator=;
    Fact(const Fact& other) : std::atomic<T>(other.load()) {}
    Fact& operator=(const Fact& other) {
        this->store(other.load());
        return *this;
    }
};

// What the host's getters read, on any thread.
struct PlayerFacts {
    enum PrepareState : int32_t { kNotPrepared, kPrepareCalled, kPrepared };

    Fact<OrvaneStatus> status = OrvaneStatusIdle;
    Fact<PrepareState> prepareState = kNotPrepared;
    Fact<bool> mute = false;
    Fact<float> volume = 1.0f;
    Fact<bool> componentsGo = false;  // the player is being deleted, and its observer goes after them

    // Ends with the play.
    struct Play {
        Fact<bool> mute = false;  // by the global mute, when the stream was opened
        Fact<bool> renderStarted = false;
        Fact<bool> vvrixDegraded = false;  // a VVC stream has failed to decode
    } play;

    // Tells of the last play until the next one is prepared.
    struct Answers {
        Fact<int32_t> videoWidth = 0;
        Fact<int32_t> videoHeight = 0;
        Fact<int32_t> videoHwErrReason = 0;
        Fact<int64_t> videoHwErrTimeMs = 0;

        // As the last preparation chose.
        Fact<module::TesselResolution> resolution = module::TesselResolution::NONE;
        Fact<module::TesselFormat> format = module::TesselFormat::NONE;
        Fact<bool> supportsTimeShift = false;

        // JSON texts.
        base::TesselGuardedString prepareErrorInfo;
        base::TesselGuardedString streamBaseInfo;
        base::TesselGuardedString streamLogInfo;
        base::TesselGuardedString firstFrameTimingInfo;
    } answers;
};

// The rest belongs to the player's thread. This part lives as long as the player.
struct PlayerState {
    struct Svc {
        bool enabled = false;
        int32_t discardMaxTemporalIdOffset = 0;
        int32_t discardInterval = -1;

        bool operator==(const Svc&) const = default;
    };

    // What the host wishes.
    module::TesselResolution resolution = module::TesselResolution::NONE;  // to begin each play with
    base::TesselJSONObject extraHttpHeaders;
    Svc svc;
    std::optional<int32_t> voiceType;
    bool videoRenderOff = false;
    bool usingCellularNetwork = false;

    bool destroyed = false;
};

// From the choice of a stream to the host's stop, across retries and switches.
struct PlayState {
    struct ResolutionSwitch {
        OrvaneResolution resolution;
        OrvaneResolutionSwitchMethod method;
    };

    std::string vvSessionId;
    bool userPlayed = false;  // nothing is opened without it
    bool wasRefused = false;  // there was nothing to play
    bool showedFirstFrame = false;

    bool paused = false;
    std::optional<int32_t> reopenOnResume;  // with the session's reason
    std::optional<ResolutionSwitch> switchOnResume;

    // Until the next first frame.
    bool isRetrying = false;
    bool hostKnowsOfStall = false;
    bool pendingResolutionSwitchReport = false;
    bool pendingPullRestartFirstFrame = false;

    std::optional<float> savedCatchupSpeed;  // while a poor network holds the speed at 1
    int64_t lastVideoRenderTimeMs = 0;       // of the engine that was stopped last
    int64_t lastAudioRenderTimeMs = 0;
};

// One stream of a play: the host may set another, which the next opening takes. Whatever comes from the
// stream's description, its server or its errors belongs here, or the next one would play by it.
struct StreamState {
    // Each line and each resolution counts its segments in its own way.
    struct PlaylistPlace {
        module::TesselLevel level = module::TesselLevel::NONE;
        module::TesselResolution resolution = module::TesselResolution::NONE;
        int32_t nextSegment = 0, playlistEnd = 0;
    };

    bool enableMainBackupSwitch = true;
    int32_t mainBackupSwitchCount = 0;  // since it was last described
    bool vantelMainBackupSwitched = false;
    std::optional<int64_t> lastLineSwitchInStallMs;  // on the steady clock
    bool backupToOrigin = false;     // after certain errors, retries take the origin resolution
    std::string tavroFallbackFlvIp;  // where the real-time transport sends an FLV play

    module::TesselFormat formatBeforeAudioOnly = module::TesselFormat::NONE;
    bool skipsLoudnessBalance = false;  // while the sound is that of a call between publishers
    int64_t lastRenderDts = -1;
    int32_t timeShiftSec = 0;
    PlaylistPlace timeShiftPlace;  // up to which it was played
    PlaylistPlace awaitedPlace;    // since then, of a list that has brought nothing yet
};

// One opening of the stream, with one engine.
struct SessionState {
    bool failed = false;  // the engine has reported its end, and what it says after that doesn't count
    bool retryOnOtherLine = false;
    bool hasBegun = false;       // shown a picture, or played enough sound without any
    bool isFirstOfPlay = false;  // to show one
    bool firstPictureReported = false;
    bool firstAudioFrameReported = false;
    uint32_t soundBeganAt = 0;  // the position, while no picture has come
    bool liveVideoRenderStartReported = false;

    struct Stalls {
        bool isStalling = false;
        int32_t count = 0;
        int64_t startTimeMs = 0;
        int64_t lastDurationMs = 0;
        int64_t totalTimeMs = 0;
    } stalls;
    TesselStallWindowCounter lineSwitchInStall;

    struct Silence {
        int32_t checks = 0;  // 0 while there is sound
        int64_t sumDb = 0;
    } silence;

    // What was done about the loudness that the stream's SEI announces.
    struct Loudness {
        bool balance2Applied = false;
        bool thirdPublishBalanceApplied = false;
        bool strategy3Started = false;
        std::array<float, 4> strategy3Values{};     // as the engine has them
        std::vector<base::TesselJSONObject> early;  // what came before the engine was prepared
    } loudness;
};

}  // namespace tesselplayer::orvane
