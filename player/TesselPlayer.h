// The bridge to the engine: the one class of the live layer that holds an engine player. It hands over the
// options, keeps what is set before the engine exists, and brings the notifications to the player's thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <variant>

#include "module/config/TesselOptionKey.h"
#include "player/TesselTraitCallbacks.h"
#include "runtime/kit/RefPtr.h"

namespace nimbrel::qxplayer {
class QxWindowClient;
}

namespace tesselplayer::base {
class TesselHandler;
}

namespace tesselplayer::module {

class TesselPlayerOnceConfig;

// Belongs to the player's thread; the const operations are for any thread. Refusals are logged here.
class TesselPlayer {
public:
    struct Callback {
        virtual ~Callback() = default;
        virtual void onNotify(int32_t what, int64_t code, const std::string& info) = 0;
        virtual void onReleased() = 0;  // the engine is gone, some time after stop()
    };

    using Headers = std::unordered_map<std::string, std::string>;
    using Data = com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef>;
    using Value = std::variant<int32_t, float, int64_t, std::string, Data>;  // in the order of ValueType

    explicit TesselPlayer(int32_t instanceId);
    ~TesselPlayer();  // releases an engine that still runs, without waiting
    TesselPlayer(const TesselPlayer&) = delete;
    TesselPlayer& operator=(const TesselPlayer&) = delete;

    static std::string getEngineVersion();
    static bool registerFerrio(int64_t protocolHandle);  // this engine takes no outside protocols

    void setDataSource(const std::string& url, const Headers& headers);
    int32_t setWindow(const nimbrel::qxplayer::QxWindowClient& window);  // -1 when it is only kept for later
    int32_t addExtraWindow();                                            // not on this system
    void copySettingsFrom(const TesselPlayer& other);  // window, mute, volume, speed and radio mode

    // prepare makes the engine player, start sets it going. The callback is held weakly and called through
    // the handler. The numbers are 0 or -1.
    bool prepare(const std::shared_ptr<base::TesselHandler>& handler,
                 const TesselPlayerOnceConfig& onceConfig);
    int32_t start(const std::shared_ptr<Callback>& callback);
    void stop();
    void pause();
    void resume();
    const void* getEnginePlayer() const;  // for the log

    void setMute(bool mute);
    void setVolume(float volume);
    void setSpeed(float speed);
    void setRadioMode(bool enable);
    bool isMuted() const { return mMuted; }
    float getVolume() const { return mVolume; }  // from 0 to 1
    float getSpeed() const { return mSpeed; }
    bool isRadioMode() const { return mRadioMode; }

    // Only for the keys that the engine takes while it plays. Before prepare the value waits for start.
    bool setOption(const TesselOptionKey& key, const Value& value);
    void forgetPendingOption(const TesselOptionKey& key) { mPendingOptions.erase(key); }
    Value getOption(const TesselOptionKey& key, Value defaultValue) const;  // of the default's type

    bool openTrait(TesselTraitType type, TraitCallback* callback);
    void closeTrait(TesselTraitType type);  // waits for a call in flight
    void closeAllTraits();                  // before a stop

private:
    enum class Status { kIdle, kPreparing, kPlaying, kStopped, kPaused };
    struct Engine;  // keeps the engine's headers out of this one

    void bindWindow();
    bool sendOption(const TesselOptionKey& key, const Value& value) const;
    void logRefusal(const char* reason) const;

    const int32_t mInstanceId;
    const std::unique_ptr<Engine> mEngine;
    Status mStatus = Status::kIdle;
    std::string mUrl;
    Headers mHeaders;
    std::map<TesselOptionKey, Value> mPendingOptions;

    std::atomic<bool> mMuted = false;
    std::atomic<float> mVolume = 1.0f;
    std::atomic<float> mSpeed = 1.0f;
    std::atomic<bool> mRadioMode = false;
};

}  // namespace tesselplayer::module
