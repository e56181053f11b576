// The players of the process with their mute state and volume, to tell whether any can be heard.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>

namespace com::zq::qxm::player {

class PlayerRegistry {
public:
    // A player takes itself out before it goes.
    struct Player {
        virtual ~Player() = default;
        virtual int playbackState() = 0;  // 0 while it plays; must not wait for a lock
    };

    static PlayerRegistry& instance();  // the process-wide one

    int32_t registerPlayer(Player* player, int muted);  // its id, or -1 when refused
    void unregisterPlayer(int32_t id);
    void setMuted(int32_t id, int muted);
    void setVolume(int32_t id, float left, float right);
    bool allSilent();  // there are players, and none can be heard

private:
    struct Entry {
        Player* player;
        int muted;
        float left = 100, right = 100;

        bool isAudible() const {
            return muted == 0 && (left > 0 || right > 0) && player->playbackState() == 0;
        }
    };

    std::mutex mMutex;  // guards the members below
    std::map<int32_t, Entry> mEntries;
    int32_t mNextId = 0;
};

}  // namespace com::zq::qxm::player
