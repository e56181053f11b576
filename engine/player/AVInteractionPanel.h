// One player's options and shared objects. The player asks it first for every value, and so does, in effect,
// every node. Any thread may read and write; only the low 16 bits of a key count.
//
// PanelSchema.cpp lists the keys with their types, defaults and access.
#pragma once

#include <semaphore.h>

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/player/PlayerTraits.h"
#include "runtime/engine/AVConfig.h"
#include "runtime/engine/AVMetrics.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVOsWrapper.h"
#include "runtime/engine/AVValue.h"
#include "runtime/engine/StrConfig.h"

namespace com::zq::qxm::player {

class AVPlayerHolder;

// What key::kSampleRateTable and key::kSupportedSampleFormats point to.
inline constexpr int32_t kSupportedSampleRates[] = {4000,  8000,   11025,  16000,  22050,   32000,  37800,
                                                    44056, 44100,  47250,  48000,  50000,   50400,  88200,
                                                    96000, 176400, 192000, 352800, 2822400, 5644800};
struct SampleFormatInfo {
    int32_t format;  // AVSampleFormat
    int32_t bytesPerSample;
    int32_t isPacked;
    int32_t reserved;
};
inline constexpr SampleFormatInfo kSampleFormats[] = {{0, 1, 1, 0}, {1, 2, 1, 0}, {5, 1, 0, 0},
                                                      {6, 2, 0, 0}, {3, 4, 1, 0}, {8, 4, 0, 0}};
constexpr int32_t kIntegerSampleFormats = 4;  // the first ones: what a voice plays without an audio graph

inline constexpr int32_t kDefaultMaxCacheSeconds = 30;  // while option::kMaxCacheSeconds is unset

// The ints that a player keeps in its AVConfig instead of its panel.
constexpr bool isPlayerConfigKey(uint32_t key) { return key >= 40094 && key <= 49997; }

// The pipeline as it is to be built. It belongs to the loop's thread.
struct PipelineLayers {
    std::string text = "AVFormater;VDecoder,ADecoder;AVBasePlayer;AGraph;VOutlet,AOutlet";
    std::vector<std::vector<int32_t>> layers;  // node ids
    std::vector<int32_t> layerTypes;           // AVSource::NodeClass, or -1
};

class AVInteractionPanel final : public plinthkit::BaseRef, public AVValue {
public:
    // What is left out is made anew, except for the wrapper.
    explicit AVInteractionPanel(plinthkit::RefPtr<AVConfig> config = {},
                                plinthkit::RefPtr<AVMetrics> metrics = {},
                                plinthkit::RefPtr<StrConfig> strings = {},
                                plinthkit::RefPtr<AVOsWrapper> osWrapper = {});
    ~AVInteractionPanel() override;

    // These keep to each key's access. setFloatValue also takes the bytes of texts, but never a pointer.
    int setFloatValue(uint32_t key, const void* data, size_t size) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int setInt64Value(uint32_t key, int64_t value) override;
    int setPtrValue(uint32_t key, void* value) override;
    int setStringValue(uint32_t key, const Strong<RefStr>& value) override;
    int setRefValue(uint32_t key, RefDyn& value) override;
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    // A text comes as a copy, which lasts until the calling thread asks for the next one.
    void* getPtrValue(uint32_t key) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;
    int getRefValue(uint32_t key, RefDyn* out) override;
    plinthkit::String getStrConfigValue(uint32_t key) override;
    void setStrConfigValue(uint32_t key, const plinthkit::String& value);

    // The fields themselves, whatever their access. Keys without a field read 0 and ignore writes.
    int32_t intField(uint32_t key) const;
    float floatField(uint32_t key) const;
    void setIntField(uint32_t key, int32_t value);
    void setInt64Field(uint32_t key, int64_t value);
    void setFloatField(uint32_t key, float value);

    std::string text(uint32_t key) const;
    void setText(uint32_t key, std::string_view text);
    template <class Edit>
    void editText(uint32_t key, Edit edit) {  // edit(std::string&) runs under the lock
        std::lock_guard lock(mMutex);
        edit(mTexts[keyId(key)]);
    }

    // The clocks, the module factory and the loader. The key tells the class.
    void attach(uint32_t key, plinthkit::RefPtr<plinthkit::BaseRef> object);
    template <class T>
    plinthkit::RefPtr<T> ref(uint32_t key) {
        plinthkit::RefDyn<T> object;
        getRefValue(key, &object);
        return object.ref();
    }

    AVConfig& config() const { return *mConfig; }
    AVMetrics& metrics() const { return *mMetrics; }
    StrConfig& strings() const { return *mStrings; }
    PlayerTraits& traits() const { return *mTraits; }
    const plinthkit::RefPtr<AVOsWrapper>& osWrapper() const { return mOsWrapper; }
    PipelineLayers& pipeline() { return mPipeline; }

    // Null until the host sets a media id; from then on it lives as long as the panel.
    AVPlayerHolder* holder() const { return mHolder; }
    void setHolder(std::unique_ptr<AVPlayerHolder> holder);  // only the first one is kept

    // Forgets what the network has reported and puts the options of one play back to their defaults.
    void releasePlayValues();

private:
    const plinthkit::RefPtr<AVConfig> mConfig;
    const plinthkit::RefPtr<AVMetrics> mMetrics;
    const plinthkit::RefPtr<StrConfig> mStrings;
    const plinthkit::RefPtr<AVOsWrapper> mOsWrapper;
    const plinthkit::RefPtr<PlayerTraits> mTraits = plinthkit::makeRef<PlayerTraits>();

    // By the slots of the schema.
    std::vector<std::atomic<int32_t>> mInts;
    std::vector<std::atomic<int64_t>> mInt64s;
    std::vector<std::atomic<float>> mFloats;
    std::vector<std::atomic<void*>> mPointers;

    std::atomic<AVPlayerHolder*> mHolder{nullptr};
    PipelineLayers mPipeline;
    sem_t mStartPlaySemaphore;

    mutable std::mutex mMutex;  // guards the members below
    std::map<uint32_t, std::string> mTexts;
    std::map<uint32_t, plinthkit::RefPtr<plinthkit::BaseRef>> mObjects;
};

}  // namespace com::zq::qxm::player
