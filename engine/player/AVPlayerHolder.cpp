/*
 * Answers reads and writes under the holder's own keys from three places: the facts it keeps about
 * the current media, the panel with its config and metrics, and the player, whose key is looked up
 * in a table. The player and its nodes fill the facts through the setters, and readers on any
 * thread work on a copy taken under mMutex. An event passes through sendEvent(), which first
 * brings the playback state up to date and then calls the listener without the lock. The extension
 * is the one thing shared by all holders of the process.
 */
#include "engine/player/AVPlayerHolder.h"

#include <algorithm>

#include "engine/player/AVInteractionPanel.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_player_holder";

// The holder's key, and the player's for which it stands. Both sides are only passed through.
// clang-format off
constexpr std::pair<int32_t, uint32_t> kPlayerKeys[] = {
    {10, 10000}, {11, 390}, {12, 25003}, {13, 25331}, {14, 25002}, {16, 370}, {17, 558}, {18, 25290},
    {19, 25391}, {20, 25003}, {21, 25004}, {22, 25139}, {23, 25155}, {24, 25157}, {25, 25018}, {26, 437},
    {27, 25407}, {28, 25188}, {29, 25137}, {30, 290}, {31, 25267}, {32, 391}, {33, 930}, {34, 931},
    {35, 25274}, {36, 25145}, {37, 887}, {49, 404}, {50, 405}, {52, 406}, {53, 407}, {54, 409}, {55, 25022},
    {56, 895}, {57, 22009}, {58, 25023}, {59, 122}, {60, 228}, {61, 286}, {62, 25257}, {63, 321}, {64, 490},
    {65, 25187}, {66, 25142}, {67, 25237}, {68, 25402}, {69, 439}, {70, 807}, {71, 784}, {72, 25035},
    {73, 25252}, {74, 25253}, {75, 25254}, {76, 25265}, {77, 25275}, {78, 25032}, {79, 25086}, {80, 25136},
    {81, 790}, {82, 924}, {83, 25246}, {84, 25250}, {85, 25256}, {86, 936}, {87, 937}, {88, 25327}, {89, 946},
    {90, 25406}, {91, 25278}, {92, 320}, {94, 788}, {95, 25143}, {97, 1017}, {98, 59}, {99, 25088},
    {100, 25087}, {101, 25089}, {103, 1019}, {104, 411}, {105, 408}, {107, 25195}, {108, 372}, {109, 1079},
    {110, 25238}, {111, 25268}, {112, 25325}, {113, 238}, {114, 1107}, {115, 1115}, {116, 1116}, {117, 1118},
    {118, 1119}, {119, 25308}, {120, 1125}, {121, 25294}, {122, 25297}, {123, 25284}, {124, 25311},
    {125, 22027}, {126, 25347}, {127, 1097}, {128, 352}, {129, 1036}, {130, 1037}, {131, 1038}, {132, 22025},
    {133, 25258}, {134, 1174}, {135, 25241}, {136, 1175}, {137, 25186}, {138, 417}, {139, 418}, {140, 419},
    {141, 25140}, {142, 25131}, {143, 25039}, {144, 1131}, {145, 1132}, {146, 25341}, {147, 25342},
    {148, 25343}, {149, 25422}, {150, 25423}, {151, 43206}, {152, 1133}, {153, 1134}, {154, 1135},
    {155, 25328}, {156, 415}, {157, 25196}, {158, 1176}, {159, 1177}, {160, 1178}, {161, 1202}, {162, 25014},
    {163, 25245}, {164, 25301}, {165, 25302}, {166, 25303}, {167, 25307}, {168, 25338}, {169, 25332},
    {170, 1139}, {171, 1140}, {172, 1141}, {173, 1142}, {174, 1143}, {175, 1144}, {176, 1145}, {177, 1146},
    {178, 1147}, {179, 880}, {180, 30044}, {181, 30045}, {182, 1182}, {183, 1183}, {184, 1184}, {185, 25022},
    {186, 1117}, {187, 25416}, {188, 25417}, {190, 25415}, {1001, 414}, {1002, 1128}, {1003, 1129},
    {1004, 42186}, {1005, 42187}, {4003, 568}, {4004, 567},
};
// clang-format on

std::atomic<AVPlayerHolder::Extension*> gExtension{nullptr};

// One that nobody answers when the holder's key stands for none.
uint32_t playerKey(int32_t holderKey) {
    // Holder key 26 becomes 437, while 15 has no row and becomes UINT32_MAX. Two holder keys may
    // share a player key: 12 and 20 both stand for 25003, so a write under one shows under the
    // other.
    const auto* found = std::ranges::find(kPlayerKeys, holderKey, &std::pair<int32_t, uint32_t>::first);
    return found == std::end(kPlayerKeys) ? UINT32_MAX : found->second;
}

// As listeners count the codecs.
int64_t listenerCodec(int64_t codecId) {
    switch (codecId) {
        case CodecId::kH264:
            return 1;
        case CodecId::kHevc:
            return 2;
        case CodecId::kVvc:
            return 3;
        default:
            return 0;
    }
}

}  // namespace

AVPlayerHolder::AVPlayerHolder(AVValue& player, AVInteractionPanel& panel) : mPlayer(player), mPanel(panel) {}

AVPlayerHolder::~AVPlayerHolder() { AV_TRACE(nullptr); }

// Hands out a copy, so callers go on without the lock. The copied reference keeps the master clock
// alive even if setMasterClock() or setMediaId() replaces it meanwhile.
AVPlayerHolder::MediaFacts AVPlayerHolder::facts() const {
    std::lock_guard lock(mMutex);
    return mFacts;
}

int32_t AVPlayerHolder::getIntValue(int32_t key, int32_t defaultValue) {
    // Config keys are sorted out before the switch and the table, so one that this test claims
    // does not reach either. setIntValue() makes the same test, which keeps reads and writes on
    // one store.
    if (isPlayerConfigKey(key)) return mPanel.config().getIntValue(key, defaultValue);
    const MediaFacts now = facts();
    switch (key) {
        case kClockTime:
            // Without a master clock the answer is 0, not the caller's default.
            return now.masterClock ? now.masterClock->getTime() : 0;
        case kPlaybackState:
            return now.state;
        case kVideoBitrate:
        case kAudioBitrate:
            // The keys must stay consecutive, since their distance is the stream's index:
            // kAudioBitrate 6 minus kVideoBitrate 5 gives stream 1.
            return now.streams[key - kVideoBitrate].bitrate;
        case kIsFileProtocol:
            return now.isFile;
        case kPlayerMetric:
            // This key, 114, also has a row in the table. Here the case wins, while the 64-bit and
            // raw getters go through the row to player key 1107.
            return mPanel.metrics().getIntValue(key::kHolderMetric, defaultValue);
        case kIsRadioAudio:
            // Asks with a default of 0, so the caller's default plays no part.
            return mPlayer.getIntValue(key::kRadioMode, 0);
        default:
            return mPlayer.getIntValue(playerKey(key), defaultValue);
    }
}

float AVPlayerHolder::getFloatValue(int32_t key, float defaultValue) {
    // These two come from the facts. Key 1001, the user speed, has a table row as well, so
    // getValue() and setValue() reach the player's key 414 instead of the reported speed.
    if (key == kFrameRate) return facts().frameRate;
    if (key == kUserSpeed) return facts().speed;
    // The argument doubles as the output buffer: if the player writes nothing to it, the caller's
    // default comes back. The result code is not looked at.
    getValue(key, &defaultValue, sizeof(defaultValue));
    return defaultValue;
}

int64_t AVPlayerHolder::getInt64Value(int32_t key, int64_t defaultValue) {
    switch (key) {
        case kMaxVideoCacheSeconds:
        case kMaxAudioCacheSeconds:
            // Video is key 7 and audio key 8, which give index 0 and 1. Until a node reports a
            // value the answer is 0 and the default is ignored, as with the stats below.
            return facts().streams[key - kMaxVideoCacheSeconds].maxCacheSeconds;
        case kCachedVideoMs:
            return mPlayer.getInt64Value(key::kCachedVideoMs, defaultValue);
        case kCachedAudioMs:
            return mPlayer.getInt64Value(key::kCachedAudioMs, defaultValue);
        case kFirstVideoStat:
        case kFirstAudioStat:
            return facts().streams[key - kFirstVideoStat].firstStat;
        case kSecondVideoStat:
        case kSecondAudioStat:
            // Here too the pair must stay adjacent: 2006 minus 2005 picks stream 1.
            return facts().streams[key - kSecondVideoStat].secondStat;
        default:
            return mPlayer.getInt64Value(playerKey(key), defaultValue);
    }
}

std::string AVPlayerHolder::getStringValue(int32_t key) {
    // Leaves before the lock is taken, so mMutex is not held during the call into the panel.
    if (key != kMediaId && key != kFormatName) return mPanel.text(playerKey(key));
    std::lock_guard lock(mMutex);
    return key == kMediaId ? mMediaId : mFormatName;
}

// Passes raw bytes and their size through the player's float call. The holder's facts are not
// answered here: kFrameRate, for one, has no row and goes out as UINT32_MAX.
int AVPlayerHolder::getValue(int32_t key, void* out, size_t size) {
    return mPlayer.getFloatValue(playerKey(key), out, size);
}

int AVPlayerHolder::setValue(int32_t key, void* data, size_t size) {
    if (key == kHostObject) return mPanel.setPtrValue(key::kHostObject, data);
    if (key != kExtension) return mPlayer.setFloatValue(playerKey(key), data, size);
    Extension* none = nullptr;
    // The exchange succeeds just while the pointer is still null, so of two threads that set an
    // extension one gets 0 and the other -1. Null data gives -1 too, so the extension cannot be
    // taken back. The holder does not own it; it must live as long as callExtension() may be used.
    return data && gExtension.compare_exchange_strong(none, static_cast<Extension*>(data)) ? 0 : -1;
}

void* AVPlayerHolder::getPtrValue(int32_t key) {
    if (key == kExtension) return gExtension;
    // The host object is asked of the player under the panel's key for it. The cast gives both
    // branches the type of playerKey().
    return mPlayer.getPtrValue(key == kHostObject ? uint32_t{key::kHostObject} : playerKey(key));
}

int AVPlayerHolder::setIntValue(int32_t key, int32_t value) {
    if (isPlayerConfigKey(key)) return mPanel.config().setIntValue(key, value);
    // A fact cannot be changed this way: kPlaybackState is 4, which has no row, so the player is
    // asked for UINT32_MAX.
    return mPlayer.setIntValue(playerKey(key), value);
}

int AVPlayerHolder::setInt64Value(int32_t key, int64_t value) {
    return mPlayer.setInt64Value(playerKey(key), value);
}

void AVPlayerHolder::setMediaId(std::string_view id, bool onlyWhenChanged) {
    std::lock_guard lock(mMutex);
    if (onlyWhenChanged && id == mMediaId) return;
    // Puts speed back to 1, the state to kIdle and the stream values to 0, and lets go of the
    // master clock, so a new media needs them reported again. The format name is not among the
    // facts and stays. With onlyWhenChanged and the same id nothing is touched.
    mFacts = {};
    mMediaId = id;
    AV_LOGI(this, "media id : %s, player: %p", mMediaId.c_str(), &mPlayer);
}

// Runs the edit under the lock, so it must be short and must not call back into the holder's
// locking methods. An index outside 0 to 2 drops the edit without an error.
template <class Edit>
void AVPlayerHolder::editStream(int32_t stream, Edit edit) {
    std::lock_guard lock(mMutex);
    if (stream >= 0 && stream < std::ssize(mFacts.streams)) edit(mFacts.streams[stream]);
}

void AVPlayerHolder::setMaxCacheDurationSecs(int32_t stream, int32_t seconds) {
    AV_LOGI(this, "max cache: %d, %d", stream, seconds);
    editStream(stream, [=](StreamFacts& facts) { facts.maxCacheSeconds = seconds; });
}

void AVPlayerHolder::setBitrate(int32_t stream, int32_t bitrate) {
    AV_LOGI(this, "bitrate: %d, %d", stream, bitrate);
    editStream(stream, [=](StreamFacts& facts) { facts.bitrate = bitrate; });
}

void AVPlayerHolder::setStreamStats(int32_t stream, int64_t first, int64_t second) {
    editStream(stream, [=](StreamFacts& facts) {
        facts.firstStat = first;
        facts.secondStat = second;
    });
}

void AVPlayerHolder::setVideoFrameRate(float rate) {
    AV_LOGI(this, "frame rate : %f", rate);
    std::lock_guard lock(mMutex);
    mFacts.frameRate = rate;
}

void AVPlayerHolder::setSpeed(float speed) {
    AV_LOGI(this, "speed change: %f", speed);
    std::lock_guard lock(mMutex);
    mFacts.speed = speed;
}

void AVPlayerHolder::setFormat(const char* name) {
    // Null keeps the name that was set before.
    if (!name) return;
    AV_LOGI(this, "format name : %s", name);
    std::lock_guard lock(mMutex);
    mFormatName = name;
}

void AVPlayerHolder::updatePlaybackState(PlaybackState state) {
    AV_LOGI(this, "state change: %d", state);
    std::lock_guard lock(mMutex);
    mFacts.state = state;
}

void AVPlayerHolder::setProtocolType(bool isFile) {
    AV_LOGI(this, "isFileProtocol : %d", isFile);
    std::lock_guard lock(mMutex);
    mFacts.isFile = isFile;
}

void AVPlayerHolder::setMasterClock(plinthkit::RefPtr<AVClock> clock) {
    // A null clock is allowed; kClockTime then reads 0.
    std::lock_guard lock(mMutex);
    mFacts.masterClock = std::move(clock);
}

// The state changes before the listener is told, so one that reads kPlaybackState inside onEvent()
// finds the new value. Since no lock is held by then, the listener may call the holder back.
void AVPlayerHolder::sendEvent(Event event, int64_t value1, int64_t value2, void* pointer1, void* pointer2) {
    AV_LOGI(this, "event is: %d, %ld, %ld", event, value1, value2);
    switch (event) {
        case kPrepare:
            updatePlaybackState(kPreparing);
            break;
        case kPlay:
        case kBufferingEnd:
        case kStreamSwitched:
            updatePlaybackState(kPlaying);
            break;
        case kPause:
            updatePlaybackState(kPaused);
            break;
        case kSeek:
            updatePlaybackState(kSeeking);
            break;
        case kSwitchStream:
            updatePlaybackState(kSwitching);
            break;
        case kBufferingStart:
            updatePlaybackState(kBuffering);
            break;
        case kVideoCodec:
            // Replaces the caller's value2. The listener gets the CodecId in value1 and the short
            // number beside it, 2 for HEVC and 0 for a codec that is not listed.
            value2 = listenerCodec(value1);
            break;
        // Other events, kStop and kClose among them, leave the state to updatePlaybackState().
        default:
            break;
    }
    // The pointer is loaded once, so setListener(nullptr) on another thread cannot turn it null
    // between test and call. A call may still be under way then, so the listener must outlive it.
    if (Listener* listener = mListener) listener->onEvent(this, event, value1, value2, pointer1, pointer2);
}

void* AVPlayerHolder::callExtension(int32_t a, int32_t b, void* pointer) {
    // Loaded once for the same reason. Without an extension the answer is null.
    Extension* extension = gExtension;
    return extension ? extension->query(a, b, pointer) : nullptr;
}

}  // namespace com::zq::qxm::player
