// What stands behind QxAVQuery. Any thread may call.
#pragma once

#include "engine/front/LockedRef.h"
#include "engine/player/core/QxPlayer.h"

namespace nimbrel::qxplayer {

using EnginePlayer = com::zq::qxm::Strong<com::zq::qxm::player::QxPlayer>;

class QueryImpl final : public com::zq::plinthkit::BaseRef {
public:
    // The player must not be null, since its panel is dereferenced here. The counted reference
    // keeps the metrics alive on their own.
    explicit QueryImpl(const EnginePlayer& player) : mMetrics(&player->panel().metrics()), mPlayer(player) {}

    // Later calls of player() answer null, while a caller that already holds an EnginePlayer keeps
    // its reference until it lets go.
    void detach() { mPlayer.take(); }  // the metrics stay
    EnginePlayer player() const { return mPlayer.get(); }
    const com::zq::qxm::AVMetrics& metrics() const { return *mMetrics; }

private:
    const com::zq::plinthkit::RefPtr<com::zq::qxm::AVMetrics> mMetrics;
    LockedRef<EnginePlayer> mPlayer;
};

}  // namespace nimbrel::qxplayer
