// What a player's nodes measure while they run, by key. Any thread may write and read. The store outlives its
// player, so that a host can read the final figures.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "runtime/kit/RefPtr.h"
#include "runtime/kit/String.h"

namespace com::zq::qxm {

class AVMetrics : public plinthkit::BaseRef {
public:
    // The texts that option::kPlayLogInfo joins.
    enum LogText { kErrorLog, kFirstNote, kSecondNote, kLogTextCount };

    AVMetrics();

    // Keys that the store doesn't have answer the default, -1 or the empty string, and ignore writes.
    int32_t getIntValue(uint32_t key, int32_t defaultValue) const;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) const;
    int getFloatValue(uint32_t key, void* out, size_t size) const;
    plinthkit::String getStringValue(uint32_t key) const;

    void setIntValue(uint32_t key, int32_t value);
    void setInt64Value(uint32_t key, int64_t value);
    void setFloatValue(uint32_t key, float value);
    // The host's address, the Calitune description, the audio detection: the first text counts. False when
    // there was one.
    bool setTextOnce(uint32_t key, std::string_view text);

    void addToAverage(uint32_t key, int64_t sample);  // key::kAverageCount or key::kAverageTime
    void setCounter(int32_t id, int64_t value);       // a member of key::kCountersJson
    void setCostAndData(std::string cost,
                        std::string data);  // JSON texts; the members of key::kCostAndDataJson

    void appendErrorLog(std::string_view text);  // ignored once the log is full
    void setLogText(LogText which, std::string_view text);

    void reset();  // forgets what belongs to one play

    std::atomic<int32_t> threadTotalCount{0};      // engine threads that the player has started
    std::atomic<int32_t> threadReuseCount{0};      // those of them that came from a pool
    std::atomic<int32_t> errorCode{0};             // of the last fatal text
    std::atomic<int32_t> voiceError{0};            // what the audio outlet answers when its voice has none
    std::atomic<int64_t> audioFirstRenderTime{0};  // wall clock, ms

private:
    struct Average {
        int64_t sum = 0;
        int32_t count = 0;
        int64_t value() const { return count > 0 ? sum / count : 0; }
    };

    // The constructor fixes their keys, so they need no lock.
    std::map<uint32_t, std::atomic<int32_t>> mInts;
    std::map<uint32_t, std::atomic<int64_t>> mInt64s;
    std::map<uint32_t, std::atomic<float>> mFloats;

    mutable std::mutex mMutex;  // guards the members below
    std::map<uint32_t, std::string> mTexts;
    std::array<std::string, kLogTextCount> mLogTexts;
    std::map<int32_t, int64_t> mCounters;
    std::string mCost, mData;
    Average mAverageCount, mAverageTime;
};

}  // namespace com::zq::qxm
