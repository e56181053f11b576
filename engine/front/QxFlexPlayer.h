// The engine's facade: one player for one play.
//
//     QxOnceConfig config;
//     auto player = QxFlexPlayer::create(config);
//     player->setListener(listener);
//     player->setDataSource(String::fromChars("https://example.com/live.flv"));
//     QxWindowFactory::fromWin32Window(window, width, height).bindPlayer(player);
//     player->prepare();
//     player->play();
//     ...
//     player->release();  // the listener's onReleased follows
//
// Any thread may call. Commands return at once; what comes of them reaches the listener. After release() they
// do nothing.
#pragma once

#include "engine/front/QxAVQuery.h"
#include "engine/front/QxConfig.h"
#include "engine/front/QxNotifier.h"
#include "engine/front/QxTraitObject.h"
#include "engine/front/QxWindowClient.h"
#include "runtime/kit/MsgLoop.h"
#include "runtime/kit/WeakPtr.h"

namespace nimbrel::qxplayer {

class OsForward;

enum class QxFlexSeekMode : int32_t { kDefault = 0 };

class ORVANE_EXPORT QxFlexPlayer final : public com::zq::plinthkit::BaseRef {
public:
    template <class T>
    using RefPtr = com::zq::plinthkit::RefPtr<T>;

    // The player takes over notifier and user data, which may be null. The listener is called through the
    // notifier or on the loop; without either, on the engine's threads, which wait for it.
    static RefPtr<QxFlexPlayer> create(QxOnceConfig& config, QxUserData* userData = nullptr);
    static RefPtr<QxFlexPlayer> create(QxOnceConfig& config, QxNotifier* notifier, QxUserData* userData);
    static RefPtr<QxFlexPlayer> create(QxOnceConfig& config, RefPtr<com::zq::plinthkit::MsgLoop> loop,
                                       QxUserData* userData);
    static const char* version();

    ~QxFlexPlayer() override;  // releases the player, but without onReleased

    void setListener(RefPtr<NotifyListener> listener);
    void setTraitObject(int32_t type, QxTraitObject& trait);
    // Before prepare: a file, or an address of HTTP or RTMP, in at least 6 bytes. What it holds may be FLV,
    // MP4, MPEG-TS, HLS, AAC or MP3.
    void setDataSource(const com::zq::plinthkit::String& url);

    void prepare();  // opens the stream
    void play();     // prepares if nobody has; goes on after a pause
    void pause();
    // The id that notice::kSeekComplete will carry, or -1 when nothing is open. It goes on at the key frame
    // before the position. A seek into the last 2 s (4 s in a long film) ends the film, unless
    // option::kSeekToEndAllowed is 1. Right after prepare() or play(), and after the end, the play that
    // follows begins there.
    int32_t seek(int64_t positionMs, QxFlexSeekMode mode = QxFlexSeekMode::kDefault);
    void release();

    void setMute(bool mute);
    void setVolume(float volume);  // 0 to 1
    // 0.1 to 3. Sound that has been stretched is played out first: from half speed to normal that takes some
    // 0.7 s, from a tenth 3.5 s.
    void setSpeed(float speed);
    void setLoop(bool loop);  // each round starts the pipeline anew: picture and sound stand for some 0.2 s
    void setRadioMode(bool soundOnly);

    int32_t getPlayerId() const;
    int64_t getDuration() const;         // ms; 0 for a live stream
    int64_t getCurrentPosition() const;  // ms; in a live stream's own time
    bool isPlaying() const;
    QxUserData* userData() const;
    QxAVQuery getQuery() const;
    StatelessCtrl getStatelessCtrl() const;

private:
    friend class QxWindowClient;
    QxFlexPlayer(QxOnceConfig& config, OsForward* forward, QxUserData* userData);
    PlayerImpl& impl() const;

    RefPtr<BaseRef> mImpl;
    com::zq::plinthkit::WeakHolder<QxFlexPlayer> mWeakHolder{this};
};

}  // namespace nimbrel::qxplayer
