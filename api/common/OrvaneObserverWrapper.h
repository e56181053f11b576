// The way to the host's observer, for every part of a player.
#pragma once

#include <memory>
#include <mutex>

#include "api/include/OrvaneObserver.h"
#include "platform/library_call.h"
#include "platform/mutex.h"

namespace tesselplayer::orvane {

// Passes each notice on, on the caller's thread and without a lock of its own, or drops it if there is no
// observer or the process ends. The player owns the observer; one that is replaced during a notice lives
// until that has returned.
class OrvaneObserverWrapper final : public OrvaneObserver {
public:
    void setObserver(const std::shared_ptr<OrvaneObserver>& observer) {
        std::lock_guard lock(mMutex);
        mObserver = observer;
    }

    void onError(Orvane* player, const OrvaneError& error) override {
        forward(&OrvaneObserver::onError, player, error);
    }
    void onFirstVideoFrameRender(Orvane* player, bool isFirstFrame) override {
        forward(&OrvaneObserver::onFirstVideoFrameRender, player, isFirstFrame);
    }
    void onFirstAudioFrameRender(Orvane* player, bool isFirstFrame) override {
        forward(&OrvaneObserver::onFirstAudioFrameRender, player, isFirstFrame);
    }
    void onStallStart(Orvane* player) override { forward(&OrvaneObserver::onStallStart, player); }
    void onStallEnd(Orvane* player) override { forward(&OrvaneObserver::onStallEnd, player); }
    void onVideoRenderStall(Orvane* player, int64_t stallTimeMs) override {
        forward(&OrvaneObserver::onVideoRenderStall, player, stallTimeMs);
    }
    void onAudioRenderStall(Orvane* player, int64_t stallTimeMs) override {
        forward(&OrvaneObserver::onAudioRenderStall, player, stallTimeMs);
    }
    void onResolutionSwitch(Orvane* player, const OrvaneResolution& resolution, const OrvaneError& error,
                            const int32_t& reason) override {
        forward(&OrvaneObserver::onResolutionSwitch, player, resolution, error, reason);
    }
    void onVideoSizeChanged(Orvane* player, int32_t width, int32_t height) override {
        forward(&OrvaneObserver::onVideoSizeChanged, player, width, height);
    }
    void onReceiveSeiMessage(Orvane* player, const char* message) override {
        forward(&OrvaneObserver::onReceiveSeiMessage, player, message);
    }
    void onReceiveBinarySeiMessage(Orvane* player, const uint8_t* data, int32_t size) override {
        forward(&OrvaneObserver::onReceiveBinarySeiMessage, player, data, size);
    }
    void onMainBackupSwitch(Orvane* player, const OrvaneStreamType& line, const OrvaneError& error) override {
        forward(&OrvaneObserver::onMainBackupSwitch, player, line, error);
    }
    void onPlayerStatusUpdate(Orvane* player, const OrvaneStatus& status) override {
        forward(&OrvaneObserver::onPlayerStatusUpdate, player, status);
    }
    void onStatistics(Orvane* player, const OrvaneStatistics& statistics) override {
        forward(&OrvaneObserver::onStatistics, player, statistics);
    }
    void onRenderVideoFrame(Orvane* player, const OrvaneVideoFrame& frame) override {
        forward(&OrvaneObserver::onRenderVideoFrame, player, frame);
    }
    void onRenderAudioFrame(Orvane* player, const OrvaneAudioFrame& frame) override {
        forward(&OrvaneObserver::onRenderAudioFrame, player, frame);
    }
    void onAudioDeviceOpen(Orvane* player, int32_t sampleRate, int32_t channels, int32_t sampleFormat,
                           int64_t deviceValue) override {
        forward(&OrvaneObserver::onAudioDeviceOpen, player, sampleRate, channels, sampleFormat, deviceValue);
    }
    void onAudioDeviceClose(Orvane* player) override { forward(&OrvaneObserver::onAudioDeviceClose, player); }
    void onMonitorLog(Orvane* player, const char* content, const char* type) override {
        forward(&OrvaneObserver::onMonitorLog, player, content, type);
    }
    void onResolutionDegrade(Orvane* player, const OrvaneResolution& resolution) override {
        forward(&OrvaneObserver::onResolutionDegrade, player, resolution);
    }
    void onRetryExhausted(Orvane* player, int32_t code, const char* reason) override {
        forward(&OrvaneObserver::onRetryExhausted, player, code, reason);
    }
    void onAudioVolume(Orvane* player, const OrvaneAudioVolume& volume) override {
        forward(&OrvaneObserver::onAudioVolume, player, volume);
    }
    void onAudioLoudnessInfo(Orvane* player, const OrvaneAudioLoudnessInfo& info) override {
        forward(&OrvaneObserver::onAudioLoudnessInfo, player, info);
    }
    void onAudioInterrupted(Orvane* player, const int32_t& type, const int32_t& action) override {
        forward(&OrvaneObserver::onAudioInterrupted, player, type, action);
    }
    void onAudioRenderMetaInfo(Orvane* player, const OrvaneAudioFrameRenderMetaInfo& info) override {
        forward(&OrvaneObserver::onAudioRenderMetaInfo, player, info);
    }
    void onVideoRenderMetaInfo(Orvane* player, const OrvaneVideoFrameRenderMetaInfo& info) override {
        forward(&OrvaneObserver::onVideoRenderMetaInfo, player, info);
    }
    OrvaneABRPermissionResult onRequestABRSwitchPermission(Orvane* player, OrvaneResolution current,
                                                           OrvaneResolution suggested,
                                                           const char* switchInfo) override {
        return forward(&OrvaneObserver::onRequestABRSwitchPermission, player, current, suggested, switchInfo);
    }
    void* onMuteIssueDetected(Orvane* player) override {
        return forward(&OrvaneObserver::onMuteIssueDetected, player);
    }

private:
    // With the last one the observer goes, and a picture comes under the lock of its window.
    struct Reference {
        ~Reference() {
            if (target && platform::mustHostWait()) platform::runUnlocked([last = target] {});
        }
        const std::shared_ptr<OrvaneObserver> target;
    };

    template <class Result, class... Parameters, class... Arguments>
    Result forward(Result (OrvaneObserver::*notice)(Parameters...), const Arguments&... arguments) {
        return platform::callHost([&] {
            std::unique_lock lock(mMutex);
            const Reference observer{mObserver.lock()};
            lock.unlock();
            return observer.target ? (*observer.target.*notice)(arguments...) : Result();
        });
    }

    std::mutex mMutex;  // guards mObserver
    std::weak_ptr<OrvaneObserver> mObserver;
};

}  // namespace tesselplayer::orvane
