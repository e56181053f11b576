// The node that loads external subtitles and hands each to the host when the player's clock reaches it.
#pragma once

#include <deque>

#include "engine/demux/SubStream.h"
#include "engine/player/AVNode.h"
#include "engine/player/subtitle/SubtitleTrack.h"

namespace com::zq::qxm::player {

// What the panel holds under key::kSubtitleCallback. Called on the subtitle source's thread.
class AVSubtitleCallback {
public:
    struct Subtitle {
        int32_t ptsMs = 0;
        const char* text = "";  // empty: nothing is to be shown
        int64_t durationMs = 0;
    };

    virtual ~AVSubtitleCallback() = default;
    virtual void onRender(int32_t kind, const Subtitle& subtitle) = 0;
    // Codes below 0 are errors. The id is that of the track that is shown now.
    virtual void onSwitchCompleted(int32_t code, int32_t subId) = 0;
    virtual void onLoadFinished(int32_t code, int64_t firstPtsMs) = 0;
    virtual void onLoadEnd(int32_t code) = 0;
};

// Make it with makeNode below the base player, and give it key::kSubtitlePath, the JSON list of the tracks,
// before open. A track is read whole when it is first shown.
class SubFormater final : public AVNode {
public:
    explicit SubFormater(const NodeContext& context);

    int32_t open() override;  // -1 when the list has no valid track
    int32_t start() override;
    int32_t write(AVBuffer* buffer) override;

    int setFloatValue(uint32_t key, const void* data, size_t size) override;  // the list, or one more track
    int setIntValue(uint32_t key, int32_t value) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;

    int32_t createPads() override;
    int32_t linkTargetResponder(const Strong<AVStreamResponder>& basePlayer) override;
    int process() override;

private:
    void interrupt() override;
    bool pushBackSubtitleObject(const Json::Value& object);
    void switchSubtitle(int32_t subId);
    void processAdditionInfo();
    SubtitleTrack* requestedTrack();

    bool loadFirstTrack();
    void checkSubNeedLoad();
    int32_t load(SubtitleTrack& track);
    int64_t rendering();  // how long it holds, in ms
    void render(const SubtitleTrack::Cue* cue);
    void protectCpu();
    AVSubtitleCallback* callback() const;

    const Strong<SubStream> mSubStream;

    // The node's thread, and open() before it.
    std::deque<SubtitleTrack> mTracks;
    SubtitleTrack* mShownTrack = nullptr;
    const SubtitleTrack::Cue* mShownCue = nullptr;
    bool mEmptySent = false;

    std::atomic<bool> mShowing{false}, mPaused{false};
    std::atomic<bool> mRenderAgain{true};  // also while paused, and also the same subtitle
    std::atomic<int32_t> mRequestedSubId{-1};
    std::atomic<int64_t> mLoadedBytes{0}, mLoadedTimeMs{0};

    std::mutex mMutex;  // guards the members below
    std::string mTrackList;
    std::vector<std::string> mAdditions;
    std::string mFormat;  // of the track that was opened last
};

}  // namespace com::zq::qxm::player
