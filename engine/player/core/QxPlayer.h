// The engine's player: one pipeline, one message loop and one store of options, for one play.
#pragma once

#include <bitset>
#include <functional>

#include "engine/player/PipelineLoader.h"
#include "engine/player/core/AVPlayerWraper.h"
#include "engine/player/core/ExternInfo.h"
#include "engine/player/core/NetworkStatistics.h"
#include "engine/player/core/PlayerSwitches.h"
#include "engine/player/core/SeekQueue.h"
#include "engine/player/core/WindowBinding.h"
#include "runtime/engine/PlayerRegistry.h"

namespace com::zq::qxm::player {

// Commands end in _l. They run on the caller's thread, which holds a reference, and hand an Operation to the
// loop; there it runs under the same name without the suffix. Values may be set and read on any thread.
//
// The loop holds the player until release_l, after which it closes the pipeline and lets go. When the player
// and its threads are gone, so is the last reference to the AVOsWrapper, by which the host learns of the end.
//
//   QxPlayer.cpp          making and ending, messages in, notifications out
//   QxPlayerStart.cpp     prepare, start and pause, in one step or staged by the PipelineLoader
//   QxPlayerControl.cpp   seeks, sound, speed, windows, subtitles
//   QxPlayerValues.cpp    who answers and who takes which key
class QxPlayer final : public AVPlayerWraper, public AVDispatcher, private PlayerRegistry::Player {
public:
    static Strong<QxPlayer> create(plinthkit::RefPtr<AVOsWrapper> osWrapper,
                                   plinthkit::RefPtr<AVConfig> config, plinthkit::RefPtr<StrConfig> strings);
    ~QxPlayer() override;

    int32_t setDataSource(const char* url);
    int32_t prepareWithLoader(const PipelineLoader::StartFlags& flags);
    int32_t prepare_l();
    int32_t start_l(bool preStart);  // preStart shows the first picture only
    void pause_l(bool async);
    int32_t seek_l(int32_t timeMs, int32_t flag);  // the seek's id, or -1
    void close_l(bool async);
    void release_l(bool async);

    void setLooping_l(bool loop);
    void setVolume_l(float left, float right);
    void setIsMute_l(bool mute);
    void setRadioMode_l(bool radioOnly);
    void setVideoWindow2(const AVWindow::Ref& window, bool append, int32_t timeoutMs);
    void setTrait(int32_t type, plinthkit::RefPtr<TraitObject> trait);
    int64_t getCurrentPosition_l();
    void postExecTask(std::function<void()> task);

    // The panel is asked first, then the node that owns the key.
    int setFloatValue(uint32_t key, const void* data, size_t size) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int setInt64Value(uint32_t key, int64_t value) override;
    int setPtrValue(uint32_t key, void* value) override { return mPanel->setPtrValue(key, value); }
    int setStringValue(uint32_t key, const Strong<RefStr>& value) override {
        return mPanel->setStringValue(key, value);
    }
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;  // a text lasts until the calling thread asks for the next
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;
    int getRefValue(uint32_t key, RefDyn* out) override;
    plinthkit::String getStrConfigValue(uint32_t key) override { return mPanel->getStrConfigValue(key); }

    // The host's entry points. The first two also reach the configuration, which prepare commits; any other
    // key that nobody answers reads -1.
    int32_t getIntValueLocked(uint32_t key, int32_t defaultValue);
    int setIntValueLocked(uint32_t key, int32_t value);
    int setInt64Value_l(uint32_t key, int64_t value);
    void setString_l(uint32_t key, const plinthkit::String& text);
    std::string copyPtrTextLocked(uint32_t key);

    NetworkStatistics& network() { return mNetwork; }
    bool isActive() const { return getState() != kClosed && !isClosing(); }
    bool isStaged() const { return mPanel->intField(key::kStagedStartUp); }

    int32_t write(AVBuffer* pack) override;
    void settingPlayerFail(int32_t code, int32_t category) override;  // any thread
    void handleExternInfo(AVBuffer* buffer, const plinthkit::String& text) override;

private:
    explicit QxPlayer(plinthkit::RefPtr<AVInteractionPanel> panel);
    void openLooperThread();
    bool isClosing() const { return mIsWillClosed || mIsReleased; }
    int playbackState() override { return checkPlayState(); }

    void dispatchMessage(AVMessage* message) override;
    bool accepts(const AVMessage& message) const;
    int32_t handleOperations(AVMessage& message) override;
    void handleMessage(AVMessage& message) override;
    void handleOutletAcknowledgement(int32_t stream);
    void handlePausePoint(int32_t stream);
    void notify(int32_t what, int32_t code = 0, const char* info = nullptr) override;
    void quietenForClose();
    int32_t stop() override;
    int32_t close() override;
    void reset() override;
    bool isPlayEnd() override;

    void setupPipelineLoader();
    void beforePrepare();
    int32_t handOver(Operation operation, bool posted, int32_t parameter = 0);
    int32_t prepare() override;
    int32_t prepared() override;
    int32_t start() override;
    int32_t start2();
    int32_t startPrepared();
    int32_t restart();
    void pause() override;
    void resume() override;
    void playStep();
    void resumeStep();
    void pauseStep();

    void seekWhenPrepared(const Seek& request);
    Seek aim(Seek request) const;
    void seek(const Seek& request);
    void handleSeekCompleted(int32_t flag) override;
    std::string seekTimingText() const;
    void applyVolume();
    void setRadioMode(int32_t value);
    int setPlaySpeed(uint32_t key, float speed);
    bool takeUserSpeed(float speed);
    void dynamicAudioGraphEditing(bool remove);
    bool isRendering();
    void applyThreadPriority(int32_t packed);
    void bindWindow(const AVWindow::Ref& window, bool append);
    int32_t settingVideoWindow() override;
    int setSubtitlePath(std::string_view path);
    int setAddtionSubtitleInfo(std::string_view text);
    void switchSubtitle(int32_t id);
    int32_t settingSubtitle() override;
    int setMediaId(std::string_view id);

    int setPlayerInt(uint32_t key, int32_t value);
    int setThreadInt(uint32_t key, int32_t value);
    void keepAndWrite(uint32_t key, int32_t value, int32_t packCode, std::initializer_list<int32_t> ids);
    int setPlayerBytes(uint32_t key, std::string_view bytes);
    int setPrivateCodecName(std::string_view text);
    int setPlayerFloat(uint32_t key, float value);
    int32_t playerInt(uint32_t key, int32_t defaultValue);
    int64_t playerInt64(uint32_t key, int64_t defaultValue);
    void commandOutlets(int32_t value);
    void setPlayerType(int32_t type);

    // What arrives through the pads is asked of the player itself.
    int32_t streamWrite(const Pad&, AVBuffer* pack) override { return write(pack); }
    int respondSetFloatValue(const Pad&, uint32_t key, const void* data, size_t size) override {
        return setFloatValue(key, data, size);
    }
    int respondSetIntValue(const Pad&, uint32_t key, int32_t value) override {
        return setIntValue(key, value);
    }
    int respondSetInt64Value(const Pad&, uint32_t key, int64_t value) override {
        return setInt64Value(key, value);
    }
    int respondSetStringValue(const Pad&, uint32_t key, const Strong<RefStr>& value) override {
        return setStringValue(key, value);
    }
    int respondGetFloatValue(const Pad&, uint32_t key, void* out, size_t size) override {
        return getFloatValue(key, out, size);
    }
    int32_t respondGetIntValue(const Pad&, uint32_t key, int32_t defaultValue) override {
        return getIntValue(key, defaultValue);
    }
    int64_t respondGetInt64Value(const Pad&, uint32_t key, int64_t defaultValue) override {
        return getInt64Value(key, defaultValue);
    }
    void* respondGetPtrValue(const Pad&, uint32_t key) override { return getPtrValue(key); }
    int respondGetStringValue(const Pad&, uint32_t key, Strong<RefStr>* out) override {
        return getStringValue(key, out);
    }
    int respondGetRefValue(const Pad&, uint32_t key, RefDyn* out) override { return getRefValue(key, out); }
    plinthkit::String respondGetStrConfigValue(const Pad&, uint32_t key) override {
        return getStrConfigValue(key);
    }

    plinthkit::RefPtr<PipelineLoader> mLoader;
    plinthkit::RefPtr<AVThread2Factory> mThreadFactory;
    WindowBinding mWindows;
    NetworkStatistics mNetwork;
    ExternInfo mExternInfo;
    int32_t mRegistryId = -1;

    std::atomic<bool> mIsWillClosed{false};  // until the next prepare
    std::atomic<bool> mIsReleased{false};
    std::atomic<bool> mCloseRequested{false};
    std::atomic<bool> mHasFailed{false};  // in this run
    std::atomic<int32_t> mDataSourceKind{0};
    std::atomic<float> mUserSpeed{0};
    std::atomic<bool> mForbidsGraphEditing{false};
    std::atomic<int32_t> mLastSeekId{0};
    std::atomic<int64_t> mSeekRequestTime{0}, mSeekStartTime{0};  // wall clock
    std::array<std::atomic<int32_t>, 3> mSwitchInfoIds{-1, -1, -1};

    // The loop's own.
    int32_t mMessageLifeId = 0;  // of the message that it is handling
    int32_t mLastWindowMessageId = -1;
    bool mPlayCalled = false;  // before it was prepared
    SeekQueue mSeeks;
    std::optional<Seek> mSeekAtStart;

    mutable std::mutex mMutex;  // guards the members below
    std::bitset<128> mNoticeMask;
    std::bitset<2> mOutletsAcknowledged;
    int32_t mOutletCommand = 0;
};

}  // namespace com::zq::qxm::player
