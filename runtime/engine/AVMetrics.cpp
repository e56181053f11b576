/*
 * Collects playback metrics under numeric keys and hands them out as numbers, text or small JSON
 * objects. Plain numbers live in maps of atomics whose keys the constructor lays down; later reads
 * and writes only look slots up, so they need no lock. Averages, counters, texts and log parts
 * change shape or belong together, and mMutex guards them. Setters drop numbers for keys without a
 * slot, while getters answer with the caller's default or an error. reset() clears only a chosen
 * part of all this.
 */
#include "runtime/engine/AVMetrics.h"

#include <cstring>

#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVValue.h"

namespace com::zq::qxm {

namespace {

constexpr size_t kMaxLogBytes = 1024;
constexpr uint32_t kStreams = 3;

// The slots, as ranges of keys. Hosts may ask for all of them, whether or not a node writes them; those
// that no node writes have no meaning here, and so no name.
constexpr KeyRange kIntSlots[] = {{11},   {304},        {306, 307},     {571, 572}, {576, 582},
                                  {1107}, {1166, 1169}, {10000, 10020}, {11999},    {25422}};
constexpr KeyRange kInt64Slots[] = {{413}, {574}, {1165}, {1170, 1171}, {13998, 14004}};
constexpr KeyRange kFloatSlots[] = {{305}, {308}, {12000, 12002}};

// These start at -1, which sets them apart from a reported 0.
constexpr uint32_t kUnsetInts[] = {option::kPerPlayState, option::kHttp2Reused, option::kSocketErrType,
                                   option::kFirstUnsetMetric, option::kLastIntMetric};

// Only the time of name resolution is kept by stream.
uint32_t slotOf(uint32_t key) {
    // For other keys the stream part is dropped, so every stream reads and writes the same slot.
    return keyId(key) == option::kHostResolvedTime ? streamKey(keyId(key), keyStream(key)) : keyId(key);
}

template <class Slots, class Ranges>
void makeSlots(Slots& slots, const Ranges& ranges) {
    for (const KeyRange& range : ranges) {
        // Both ends belong to the range: {306, 307} makes two slots.
        for (uint32_t key = range.first; key <= range.last; ++key) slots[key] = 0;
    }
}

template <class Value>
Value load(const std::map<uint32_t, std::atomic<Value>>& slots, uint32_t key, Value defaultValue) {
    const auto slot = slots.find(slotOf(key));
    return slot == slots.end() ? defaultValue : slot->second.load();
}

template <class Value>
void store(std::map<uint32_t, std::atomic<Value>>& slots, uint32_t key, Value value) {
    // Looks the slot up instead of using operator[], which would insert unknown keys and change
    // the map while other threads read it.
    if (const auto slot = slots.find(slotOf(key)); slot != slots.end()) slot->second = value;
}

// Puts the value in as it is, without quotes or escapes, so it must already be valid JSON. Adding
// "7" and "12" to "3":5 gives "3":5,"7":12. An empty value adds nothing.
void addMember(std::string& members, const std::string& name, const std::string& json) {
    if (json.empty()) return;
    members += (members.empty() ? "\"" : ",\"") + name + "\":" + json;
}

}  // namespace

AVMetrics::AVMetrics() {
    makeSlots(mInts, kIntSlots);
    makeSlots(mInt64s, kInt64Slots);
    makeSlots(mFloats, kFloatSlots);
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
        mInt64s[streamKey(option::kHostResolvedTime, stream)] = 0;
    }
    // Has to follow makeSlots(), which sets the slots of its ranges to 0.
    for (const uint32_t key : kUnsetInts) mInts[key] = -1;
}

int32_t AVMetrics::getIntValue(uint32_t key, int32_t defaultValue) const {
    switch (keyId(key)) {
        case option::kThreadReuseCount: return threadReuseCount;
        case option::kThreadTotalCount: return threadTotalCount;
        case option::kAverageSamples:
        case key::kAverageCount: {
            // Sum and count change together in addToAverage(), so the average is read under the
            // same lock.
            std::lock_guard lock(mMutex);
            return keyId(key) == key::kAverageCount ? mAverageCount.value() : mAverageCount.count;
        }
        default: return load(mInts, key, defaultValue);
    }
}

int64_t AVMetrics::getInt64Value(uint32_t key, int64_t defaultValue) const {
    if (keyId(key) != key::kAverageTime) return load(mInt64s, key, defaultValue);
    std::lock_guard lock(mMutex);
    return mAverageTime.value();
}

int AVMetrics::getFloatValue(uint32_t key, void* out, size_t size) const {
    // The caller's buffer must be exactly the size of a float. On -1 it is left untouched.
    if (!out || size != sizeof(float) || !mFloats.contains(keyId(key))) return -1;
    const float value = load(mFloats, key, 0.0f);
    memcpy(out, &value, size);
    return 0;
}

plinthkit::String AVMetrics::getStringValue(uint32_t key) const {
    std::lock_guard lock(mMutex);
    std::string text;
    switch (keyId(key)) {
        case key::kCostAndDataJson:
            addMember(text, "cost", mCost);
            addMember(text, "data", mData);
            // Without cost and data the answer is empty, whereas the counters below give {} when
            // there are none.
            if (!text.empty()) text = "{" + text + "}";
            break;
        case key::kCountersJson:
            for (const auto& [id, value] : mCounters)
                addMember(text, std::to_string(id), std::to_string(value));
            text = "{" + text + "}";
            break;
        case option::kPlayLogInfo:
            for (const std::string& part : mLogTexts) text += part.empty() ? "" : part + "\n";
            // Cuts the joined text, newlines included, to 1024 bytes.
            text = text.substr(0, kMaxLogBytes);
            break;
        default:
            if (const auto found = mTexts.find(keyId(key)); found != mTexts.end()) text = found->second;
    }
    return plinthkit::String::fromStd(text);
}

void AVMetrics::setIntValue(uint32_t key, int32_t value) { store(mInts, key, value); }
void AVMetrics::setInt64Value(uint32_t key, int64_t value) { store(mInt64s, key, value); }
void AVMetrics::setFloatValue(uint32_t key, float value) { store(mFloats, key, value); }

bool AVMetrics::setTextOnce(uint32_t key, std::string_view text) {
    std::lock_guard lock(mMutex);
    // emplace() keeps an existing text, so the first one wins, and the result tells whether this
    // call stored it.
    return mTexts.emplace(keyId(key), text).second;
}

void AVMetrics::addToAverage(uint32_t key, int64_t sample) {
    std::lock_guard lock(mMutex);
    // Any key but kAverageCount adds to the average time.
    Average& average = key == key::kAverageCount ? mAverageCount : mAverageTime;
    average.sum += sample;
    ++average.count;
}

void AVMetrics::setCounter(int32_t id, int64_t value) {
    std::lock_guard lock(mMutex);
    mCounters[id] = value;
}

void AVMetrics::setCostAndData(std::string cost, std::string data) {
    std::lock_guard lock(mMutex);
    mCost = std::move(cost);
    mData = std::move(data);
}

void AVMetrics::appendErrorLog(std::string_view text) {
    std::lock_guard lock(mMutex);
    // The limit is checked before appending, so the log can pass it by one text: 1000 bytes plus
    // 500 makes 1500, and after that nothing is added.
    if (mLogTexts[kErrorLog].size() < kMaxLogBytes) mLogTexts[kErrorLog] += text;
}

void AVMetrics::setLogText(LogText which, std::string_view text) {
    std::lock_guard lock(mMutex);
    mLogTexts[which] = text;
}

// Counters, averages and log texts keep their values. The steps aren't one atomic change, so a
// concurrent reader may see some values reset and others not.
void AVMetrics::reset() {
    setIntValue(option::kPerPlayState, -1);
    setIntValue(option::kHttp2Reused, -1);
    setIntValue(key::kHolderMetric, 0);
    for (const uint32_t key :
         std::initializer_list<uint32_t>{key::kPerPlayTime, option::kAllHostsResolvedTime,
                                         option::kPerPlayTime1, option::kPerPlayTime2}) {
        setInt64Value(key, 0);
    }
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
        setInt64Value(streamKey(option::kHostResolvedTime, stream), 0);
    }
    setCostAndData({}, {});
    // Taken only now, because setCostAndData() locks mMutex itself.
    std::lock_guard lock(mMutex);
    // Without this, setTextOnce() would refuse a new address for good.
    mTexts.erase(option::kHostIpAddr);
}

}  // namespace com::zq::qxm
