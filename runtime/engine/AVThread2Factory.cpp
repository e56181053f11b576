/*
 * Turns a node's settings into a running thread. ThreadHandle::create asks the node for its
 * factory, and the factory reads the stack size, priority and bind types out of packed words. It
 * then stores a thread of its own or one that draws on a pool, which the handle starts. The
 * priority and bind words hold one bit field for each kind of node, and the same decoders serve
 * createThread and later changes through setPriority and setBindType. The factory also passes
 * itself to the thread as its environment, so that the player's wrapper can be attached there.
 */
#include "runtime/engine/AVThread2Factory.h"

#include <algorithm>
#include <utility>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVMetrics.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVThread2Pool.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/engine/ThreadPool.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "av_thread2_factory";

// The key is picked by source id, not by node class; ids that aren't listed share kOtherNodeStack.
int32_t stackSizeKey(int32_t sourceId) {
    switch (sourceId) {
        case node::kVideoDecoder: return QxGlobalConfig::kVideoDecoderStack;
        case node::kReserved: return QxGlobalConfig::kUnusedNodeStack;
        case node::kVideoOutlet: return QxGlobalConfig::kVideoOutletStack;
        case node::kAudioGraph: return QxGlobalConfig::kAudioGraphStack;
        case node::kAudioDecoder: return QxGlobalConfig::kAudioDecoderStack;
        case node::kAudioOutlet: return QxGlobalConfig::kAudioOutletStack;
        case node::kFormater: return QxGlobalConfig::kFormaterStack;
        case node::kBasePlayer: return QxGlobalConfig::kBasePlayerStack;
        case node::kPlayer: return QxGlobalConfig::kPlayerWrapperStack;
        default: return QxGlobalConfig::kOtherNodeStack;
    }
}

// The fields of the values that pack a request for each kind of node, from the lowest bits up.
enum RequestField : int32_t {
    kNoField = -1,
    // The value is the index that bitField multiplies by the field's width, so a new entry in the
    // middle would shift the requests of the kinds after it. Eight fields of 4 bits fill the 32
    // bits of a priority word; a ninth wouldn't fit.
    kAudioOutletField,
    kVideoOutletField,
    kAudioGraphField,
    kAudioDecoderField,
    kVideoDecoderField,
    kBasePlayerField,
    kFormaterField,
    kPlayerField,
};
constexpr int kPriorityBits = 4, kBindTypeBits = 2;
constexpr int32_t kPriorityLevels = 5;
constexpr int kStackSizeBits = 12;  // of KiB; the size for files lies below that for live streams

// Index 0 is the lowest field. For packed 0x300, index 2 and 4 bits this shifts by 8 and masks
// with 0xF, which gives 3. The index must not be negative, so callers sort out kNoField first.
int32_t bitField(uint32_t packed, int32_t index, int bits) {
    return static_cast<int32_t>(packed >> (index * bits) & ((1u << bits) - 1));
}

RequestField requestField(const AVSource* node) {
    if (!node) return kNoField;
    const auto byKind = [kind = node->getMediaKind()](RequestField video, RequestField audio) {
        if (kind == AVSource::kVideo) return video;
        return kind == AVSource::kAudio ? audio : kNoField;
    };
    switch (node->nodeClass()) {
        // Two kinds of player node share this class, so the source id decides the field.
        case AVSource::kPlayer: return node->sourceId() == node::kPlayer ? kPlayerField : kBasePlayerField;
        case AVSource::kFormater: return kFormaterField;
        case AVSource::kCodec: return byKind(kVideoDecoderField, kAudioDecoderField);
        case AVSource::kAudioGraph: return kAudioGraphField;
        case AVSource::kOutlet: return byKind(kVideoOutletField, kAudioOutletField);
        // A demuxer ends here: it has no field for requests, though isCritical lets it use a pool.
        default: return kNoField;
    }
}

// Nodes whose restarts are worth a pooled thread.
bool isCritical(const AVSource* node) {
    switch (node->nodeClass()) {
        case AVSource::kFormater:
        case AVSource::kCodec:
        case AVSource::kPlayer:
        case AVSource::kAudioGraph:
        case AVSource::kOutlet:
        case AVSource::kDemuxer: return true;
        default: return false;
    }
}

}  // namespace

int32_t AVThread2Factory::threadStackSize(AVSource* node) {
    const int32_t sourceId = node ? node->sourceId() : 0;
    const bool isVodPlayer = node && node->getIntValue(option::kVodPlayer, 1) == 1;
    // The low 12 bits hold the size for kVodPlayer 1, the next 12 the size otherwise: 0x200400
    // gives 0x400, 1024 KiB, in the first case and 0x200, 512 KiB, in the second. Without a node
    // the second field of kOtherNodeStack counts.
    const int32_t packed =
        getGlobalIntValue(node ? stackSizeKey(sourceId) : QxGlobalConfig::kOtherNodeStack, 0);
    const int32_t specified = bitField(packed, isVodPlayer ? 0 : 1, kStackSizeBits) * 1024;
    int32_t stackSize = specified;
    // The fallback is in bytes, unlike the packed sizes, and a negative one becomes 0.
    if (stackSize == 0 && getGlobalIntValue(QxGlobalConfig::kUseFallbackStackSize, 0) > 0) {
        stackSize = std::max(getGlobalIntValue(QxGlobalConfig::kFallbackStackSize, 0), 0);
    }
    AV_LOGI(node, "isVodPlayer:%d, sourceId:%d, specified_stack_size:%d, stack_size:%d", isVodPlayer,
            sourceId, specified, stackSize);
    return stackSize;
}

AVThread2FactoryImpl::AVThread2FactoryImpl(AVValue& player)
    : mEnableThreadPool(getGlobalIntValue(QxGlobalConfig::kThreadFlags, 0) & QxGlobalConfig::kPoolThreads),
      mEnableThreadResourcePool(getGlobalIntValue(QxGlobalConfig::kThreadPoolKind, 0) ==
                                QxGlobalConfig::kObservableThreadPool) {
    // The result isn't checked: if the holder stays empty, thread names get no suffix and
    // onThreadStart does nothing.
    plinthkit::RefDyn<AVOsWrapper> wrapper;
    player.getRefValue(key::kOsWrapper, &wrapper);
    mOsWrapper = wrapper.ref();
    AV_LOGI(this, "mEnableThreadPool: %d, mEnableThreadResourcePool: %d", mEnableThreadPool,
            mEnableThreadResourcePool);
}

void AVThread2FactoryImpl::createThread(Strong<Thread2>& out, Strong<AVBaseProcessor> processor,
                                        AVSource* node, const char* name) {
    AVTraceScope trace(AVTraceScope::kExit, AVTraceScope::kLifetime, 0, this, kLogFile,
                       "com::zq::qxm::AVThread2FactoryImpl::createThread", __LINE__, nullptr);
    Thread2Config config;
    config.stackSize = threadStackSize(node);
    config.name = buildThreadName(name);
    bool critical = false;
    if (node) {
        // From 1 up this wins: the priority options below aren't read then, even if the values
        // here hold no request for the node.
        const int32_t enable = node->getIntValue(key::kThreadPriorityEnabled, 0);
        if (enable >= 1) {
            // The default of -1 sets all 32 bits, so the field reads 15, and decodePriority
            // rejects the resulting level 14. A missing value thus asks for nothing, as the
            // default 0 does on the option path.
            const int32_t value = node->getIntValue(key::kThreadPriorities, -1);
            const int32_t lite = node->getIntValue(key::kThreadPriorityLite, -1);
            trace.append("vvrixThreadPriority enable:%d,value:%x,lite:%d", enable, value, lite);
            config.priority = decodePriority(node, value, lite);
        } else if (node->getIntValue(option::kEnableThreadPriority, 0) >= 1) {
            const int32_t value = node->getIntValue(option::kThreadPriorityValue, 0);
            trace.append("vvrixThreadPriority value:%x", value);
            config.priority = decodePriority(node, value, 0);
        }
        config.bindType = decodeBindType(node, node->getIntValue(option::kThreadBindTypes, 0));
        config.resetBindType = decodeBindType(node, node->getIntValue(option::kThreadResetBindTypes, 0));
        critical = isCritical(node);
    }
    trace.append("stack size:%d, thread priority:%d, bind type:%d, reset bind type:%d, name:%s, critical:%d",
                 config.stackSize, config.priority, config.bindType, config.resetBindType, name, critical);

    const plinthkit::RefPtr<Thread2Env> environment(this);
    if (!critical || !mEnableThreadPool) {
        out = makeStrong<PThread2>(std::move(processor), config, environment);
        return;
    }
    plinthkit::RefPtr<ThreadPoolInterface> pool;
    if (mEnableThreadResourcePool) {
        pool = ThreadPool::instance();
    } else {
        pool = AVThread2Pool::instance();
    }
    out = makeStrong<PoolThread>(std::move(processor), config, environment, std::move(pool));
}

// The name must not be null, since both paths make a std::string from it.
std::string AVThread2FactoryImpl::buildThreadName(const char* name) const {
    if (!mOsWrapper) return name;
    // The tag packs two characters, the first in the high byte: 0x4142 gives 'A' and 'B'.
    const uint16_t tag = mOsWrapper->tag;
    return name + playerNameSuffix(mOsWrapper->playerType, mOsWrapper->playerNumber,
                                   static_cast<char>(tag >> 8), static_cast<char>(tag));
}

void AVThread2FactoryImpl::onThreadStart(const Thread2Config& /*config*/) {
    if (!mOsWrapper) return;
    mOsWrapper->attachThread();
    av_tls_set_log_callback(mOsWrapper);
}

void AVThread2FactoryImpl::onThreadEnd(const Thread2Config& /*config*/) { av_tls_set_log_callback(nullptr); }

// The field holds the level plus one: 3 gives level 2 and 5 gives level 4, while 0 and 6 to 15
// give -1. A lite value above 0 drops the request of the base player only.
int32_t AVThread2FactoryImpl::decodePriority(AVSource* node, uint32_t packed, int32_t lite) {
    const RequestField field = requestField(node);
    if (field == kNoField || (field == kBasePlayerField && lite > 0)) return -1;
    const int32_t level = bitField(packed, field, kPriorityBits) - 1;  // an empty field asks for nothing
    return level < kPriorityLevels ? level : -1;
}

int32_t AVThread2FactoryImpl::decodeBindType(AVSource* node, uint32_t packed) {
    const RequestField field = requestField(node);
    return field == kNoField ? 0 : bitField(packed, field, kBindTypeBits);
}

int32_t ThreadHandle::create(AVSource* node, const Strong<AVBaseProcessor>& processor, const char* name) {
    if (!node) return -1;
    plinthkit::RefDyn<AVThread2Factory> factory;
    node->getRefValue(key::kThreadFactory, &factory);
    if (!factory) return -1;
    // The old thread has to end before createThread replaces it in mThread. The returns above
    // leave the present thread as it is, without a wait.
    waitFinished();
    factory->createThread(mThread, processor, node, name);
    int32_t result = mThread->start();
    plinthkit::RefDyn<AVMetrics> metrics;
    node->getRefValue(key::kMetrics, &metrics);
    // One fresh and one reused start add 2 to the total and 1 to the reuse count.
    if (metrics && result != -1) {
        ++metrics->threadTotalCount;
        if (result == PoolThread::kReused) ++metrics->threadReuseCount;
    }
    return result == PoolThread::kReused ? 0 : result;
}

// The thread object stays in mThread after the wait, until the next create replaces it.
void ThreadHandle::waitFinished() {
    if (mThread) mThread->waitFinished();
}

// Passes 0 for lite, so the base player's field counts here even where createThread drops it.
int32_t ThreadHandle::setPriority(AVSource* node, uint32_t packed) {
    const int32_t level = AVThread2FactoryImpl::decodePriority(node, packed, 0);
    return mThread && level >= 0 ? mThread->setPriority(level) : -1;
}

int32_t ThreadHandle::setBindType(AVSource* node, uint32_t packed) {
    const int32_t type = AVThread2FactoryImpl::decodeBindType(node, packed);
    return mThread && type != 0 ? mThread->setBindType(type) : -1;
}

}  // namespace com::zq::qxm
