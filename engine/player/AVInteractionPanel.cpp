/*
 * Stores the values that the nodes of a player share, reached by key. A schema gives each number
 * or pointer key a slot in a vector of atomics together with its access flags, so these are read
 * and written without a lock, while texts and attached objects live in maps under mMutex. The
 * public setters and getters ask the schema for write or read access, and the field functions pass
 * no flag and so get at values that are closed to outsiders. releasePlayValues puts back what
 * belongs to a single playback and leaves the rest.
 */
#include "engine/player/AVInteractionPanel.h"

#include <algorithm>
#include <cstring>

#include "engine/player/AVPlayerHolder.h"
#include "engine/player/PanelSchema.h"
#include "engine/player/TextValues.h"

namespace com::zq::qxm::player {

namespace {

constexpr int32_t kMaxEmbellishVolumeMs = 1000;
// setInt64Value cuts these to their low 32 bits: 4294967301 is stored as 5.
constexpr uint32_t kKeptIn32Bits[] = {key::kAudioCachedCount, key::kVideoCachedCount,
                                      key::kAllTracksTransportTime};

const PanelSchema& schema() { return PanelSchema::instance(); }

template <class T>
plinthkit::RefPtr<T> orNew(plinthkit::RefPtr<T> object) {
    return object ? std::move(object) : plinthkit::makeRef<T>();
}

template <class T>
std::vector<std::atomic<T>> makeValues(const FieldTable<T>& table) {
    // Atomics can't be moved, so the vector gets its full size at once and is then filled by slot.
    // The slots must therefore run from 0 to the number of fields less one.
    std::vector<std::atomic<T>> values(table.fields().size());
    for (const auto& [key, field] : table.fields()) values[field.slot] = field.initial;
    return values;
}

template <class T>
T load(const FieldTable<T>& table, const std::vector<std::atomic<T>>& values, uint32_t key, int flags,
       T defaultValue) {
    // A key that is unknown, or known without the wanted flags, gives the default, and in store a
    // -1 with nothing changed.
    const auto* field = table.find(key, flags);
    return field ? values[field->slot].load() : defaultValue;
}

template <class T>
int store(const FieldTable<T>& table, std::vector<std::atomic<T>>& values, uint32_t key, int flags, T value) {
    const auto* field = table.find(key, flags);
    if (!field) return -1;
    values[field->slot] = value;
    return 0;
}

template <class T>
void releaseValues(const FieldTable<T>& table, std::vector<std::atomic<T>>& values) {
    for (const auto& [key, field] : table.fields()) {
        // afterRelease is separate from initial, so a field may start its next playback with
        // another value than its first.
        if (field.flags & kPerPlay) values[field.slot] = field.afterRelease;
    }
}

bool isClock(uint32_t key) {
    // Relies on the clock keys being numbered without a gap: a key put between the two ends counts
    // as a clock.
    return (keyId(key) >= key::kPlayerClock && keyId(key) <= key::kVideoClock) ||
           keyId(key) == key::kWatchClock;
}
bool isSourceText(uint32_t key) { return keyId(key) == key::kUrl || keyId(key) == key::kCacheDir; }

}  // namespace

// Config, metrics and strings are replaced by new ones when null, so the getters needn't check
// them. The wrapper stays as it was given.
AVInteractionPanel::AVInteractionPanel(plinthkit::RefPtr<AVConfig> config,
                                       plinthkit::RefPtr<AVMetrics> metrics,
                                       plinthkit::RefPtr<StrConfig> strings,
                                       plinthkit::RefPtr<AVOsWrapper> osWrapper)
    : mConfig(orNew(std::move(config))),
      mMetrics(orNew(std::move(metrics))),
      mStrings(orNew(std::move(strings))),
      mOsWrapper(std::move(osWrapper)),
      mInts(makeValues(schema().ints)),
      mInt64s(makeValues(schema().int64s)),
      mFloats(makeValues(schema().floats)),
      mPointers(makeValues(schema().pointers)) {
    // Begins at 0, so a wait blocks until somebody posts.
    sem_init(&mStartPlaySemaphore, 0, 0);
}

AVInteractionPanel::~AVInteractionPanel() {
    // The panel has owned the holder since setHolder; the pointer is null if none was set.
    delete mHolder;
    sem_destroy(&mStartPlaySemaphore);
}

int AVInteractionPanel::setIntValue(uint32_t key, int32_t value) {
    // Another name for the same setting: the value ends up in the option's field, and the checks
    // below see the new key.
    if (keyId(key) == key::kSocketBufferSize) key = option::kSetSocketRecvBufferSize;
    // 1500 becomes 1000. There is no lower limit here.
    if (keyId(key) == option::kEmbellishVolumeTime) value = std::min(value, kMaxEmbellishVolumeMs);
    // Boolean fields hold only 0 or 1, so a 5 is stored as 1.
    if (schema().ints.find(key, kBool)) value = value != 0;
    return store(schema().ints, mInts, key, kWrite, value);
}

int32_t AVInteractionPanel::getIntValue(uint32_t key, int32_t defaultValue) {
    return keyId(key) == key::kWriteOnlyZero ? 0 : load(schema().ints, mInts, key, kRead, defaultValue);
}

int AVInteractionPanel::setInt64Value(uint32_t key, int64_t value) {
    if (std::ranges::count(kKeptIn32Bits, keyId(key)) > 0) value = static_cast<int32_t>(value);
    return store(schema().int64s, mInt64s, key, kWrite, value);
}

int64_t AVInteractionPanel::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kSubtitleEnabled:
        case key::kSubtitleId:
            // These are kept as 32-bit fields and are read here without asking for kRead.
            return intField(key);
        case key::kPlayerHolder:
            return reinterpret_cast<intptr_t>(holder());
        default:
            return load(schema().int64s, mInt64s, key, kRead, defaultValue);
    }
}

int AVInteractionPanel::setFloatValue(uint32_t key, const void* data, size_t size) {
    if (!data) return -1;
    // Text keys come through this call too. The size gives the length, so the data needs no
    // closing zero, and an empty text is stored but answered with -1.
    if (schema().texts.find(key, kWrite)) {
        setText(key, {static_cast<const char*>(data), size});
        return size > 0 ? 0 : -1;
    }
    float value;
    if (size != sizeof(value)) return -1;
    // Copied bytewise, since the caller's data need not be aligned for a float.
    memcpy(&value, data, size);
    return store(schema().floats, mFloats, key, kWrite, value);
}

int AVInteractionPanel::getFloatValue(uint32_t key, void* out, size_t size) {
    if (!out || size != sizeof(float) || !schema().floats.find(key, kRead)) return -1;
    constexpr int32_t kSpeedFromTransport = 3;
    // With the option at 3 and a transport speed of 1.5 the caller gets 1.5. At 1 or below it gets
    // the tag's own speed.
    if (keyId(key) == key::kFlvTagSpeed && intField(option::kEnableFlvTagBasedSpeed) == kSpeedFromTransport &&
        floatField(key::kTransportSpeed) > 1) {
        key = key::kTransportSpeed;
    }
    // Access was checked for the key the caller gave. floatField checks none, so the exchanged key
    // needs no read flag.
    const float value = floatField(key);
    memcpy(out, &value, size);
    return 0;
}

int AVInteractionPanel::setPtrValue(uint32_t key, void* value) {
    if (!isSourceText(key)) return store(schema().pointers, mPointers, key, kWrite, value);
    // Must end in a zero. Null leaves the old text in place and still counts as success.
    if (value) setText(key, static_cast<const char*>(value));
    return 0;
}

void* AVInteractionPanel::getPtrValue(uint32_t key) {
    // text returns a copy made under the lock, so a setText at the same time can't change what is
    // lent.
    if (isSourceText(key) || schema().texts.find(key, kRead)) return lendText(text(key));
    switch (keyId(key)) {
        case key::kSampleRateTable:
            return const_cast<int32_t*>(kSupportedSampleRates);
        case key::kSupportedSampleFormats:
            return const_cast<SampleFormatInfo*>(kSampleFormats);
        case key::kLogCallback:
            // The address of the panel's own RefPtr, not of the wrapper, so it is valid only as
            // long as the panel.
            return const_cast<plinthkit::RefPtr<AVOsWrapper>*>(&mOsWrapper);
        case key::kPlayerHolder:
            return holder();
        case key::kStartPlaySemaphore:
            return &mStartPlaySemaphore;
        default:
            return load<void*>(schema().pointers, mPointers, key, kRead, nullptr);
    }
}

int AVInteractionPanel::setStringValue(uint32_t key, const Strong<RefStr>& value) {
    if (keyId(key) != key::kCertVerifyDetail) return -1;
    setText(key, value ? value->text : "");
    return 0;
}

int AVInteractionPanel::getStringValue(uint32_t key, Strong<RefStr>* out) {
    // Emptied first, so the caller never keeps an old string. An empty detail gives 0 with a null
    // holder.
    out->reset();
    if (keyId(key) != key::kCertVerifyDetail) return -1;
    if (std::string detail = text(key); !detail.empty()) *out = makeStrong<RefStr>(std::move(detail));
    return 0;
}

int AVInteractionPanel::setRefValue(uint32_t key, RefDyn& value) {
    // Only clocks can be set from outside this way; the factory and the loader come in through
    // attach.
    if (!isClock(key)) return -1;
    plinthkit::RefDyn<const plinthkit::BaseRef> clock;
    clock.moveFrom(value);
    attach(key, plinthkit::RefPtr(const_cast<plinthkit::BaseRef*>(clock.get())));
    return 0;
}

int AVInteractionPanel::getRefValue(uint32_t key, RefDyn* out) {
    switch (keyId(key)) {
        case key::kOsWrapper:
            out->assign(mOsWrapper.get());
            return 0;
        case key::kConfig:
            out->assign(mConfig.get());
            return 0;
        case key::kMetrics:
            out->assign(mMetrics.get());
            return 0;
        case key::kTraits:
            out->assign(mTraits.get());
            return 0;
        default:
            break;
    }
    if (!isClock(key) && keyId(key) != key::kModuleFactory && keyId(key) != key::kPipelineLoader) return -1;
    // Emptied before the lock is taken, so that an object whose last reference this was isn't
    // destroyed under it.
    out->reset();
    std::lock_guard lock(mMutex);
    // The new reference is taken under the lock, before an attach can let go of the object. A key
    // with nothing attached gives null and still 0.
    out->assign(mObjects[keyId(key)].get());
    return 0;
}

plinthkit::String AVInteractionPanel::getStrConfigValue(uint32_t key) {
    return mStrings->getStringValue(keyId(key));
}

void AVInteractionPanel::setStrConfigValue(uint32_t key, const plinthkit::String& value) {
    mStrings->setStringValue(keyId(key), value);
}

int32_t AVInteractionPanel::intField(uint32_t key) const { return load(schema().ints, mInts, key, 0, 0); }

float AVInteractionPanel::floatField(uint32_t key) const {
    return load(schema().floats, mFloats, key, 0, 0.0f);
}

void AVInteractionPanel::setIntField(uint32_t key, int32_t value) {
    store(schema().ints, mInts, key, 0, value);
}

void AVInteractionPanel::setInt64Field(uint32_t key, int64_t value) {
    store(schema().int64s, mInt64s, key, 0, value);
}

void AVInteractionPanel::setFloatField(uint32_t key, float value) {
    store(schema().floats, mFloats, key, 0, value);
}

std::string AVInteractionPanel::text(uint32_t key) const {
    std::lock_guard lock(mMutex);
    const auto found = mTexts.find(keyId(key));
    return found == mTexts.end() ? std::string() : found->second;
}

void AVInteractionPanel::setText(uint32_t key, std::string_view text) {
    editText(key, [text](std::string& stored) { stored = text; });
}

void AVInteractionPanel::attach(uint32_t key, plinthkit::RefPtr<plinthkit::BaseRef> object) {
    std::lock_guard lock(mMutex);
    mObjects[keyId(key)].swap(object);  // the old one goes with the argument, unlocked
}

void AVInteractionPanel::setHolder(std::unique_ptr<AVPlayerHolder> holder) {
    AVPlayerHolder* none = nullptr;
    // Only the first holder is kept. If one is there already, the exchange fails and the new one
    // is destroyed with the argument; release is called only once the panel has taken it over.
    if (mHolder.compare_exchange_strong(none, holder.get())) std::ignore = holder.release();
}

void AVInteractionPanel::releasePlayValues() {
    releaseValues(schema().ints, mInts);
    releaseValues(schema().int64s, mInt64s);
    releaseValues(schema().floats, mFloats);
    // The atomics above need no lock, but the texts do. Those that aren't per play, as well as the
    // attached objects, outlast this call.
    std::lock_guard lock(mMutex);
    std::erase_if(mTexts, [](const auto& entry) {
        return entry.first == key::kCertVerifyDetail || schema().texts.find(entry.first, kPerPlay);
    });
}

}  // namespace com::zq::qxm::player
