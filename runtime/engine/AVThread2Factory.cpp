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

// Where the node's field lies in packed values, counted from the lowest; -1: it has none.
int32_t requestField(AVSource* node) {
    const int32_t kind = node->getMediaKind();
    switch (node->nodeClass()) {
        case AVSource::kPlayer: return node->sourceId() == node::kPlayer ? 7 : 5;
        case AVSource::kFormater: return 6;
        case AVSource::kCodec: return kind == AVSource::kVideo ? 4 : kind == AVSource::kAudio ? 3 : -1;
        case AVSource::kAudioGraph: return 2;
        case AVSource::kOutlet: return kind == AVSource::kVideo ? 1 : kind == AVSource::kAudio ? 0 : -1;
        default: return -1;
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
    const int32_t packed =
        getGlobalIntValue(node ? stackSizeKey(sourceId) : QxGlobalConfig::kOtherNodeStack, 0);
    const int32_t specified = (packed >> (isVodPlayer ? 0 : 12) & 0xFFF) * 1024;
    int32_t stackSize = specified;
    if (stackSize == 0 && getGlobalIntValue(QxGlobalConfig::kUseFallbackStackSize, 0) > 0) {
        stackSize = std::max(getGlobalIntValue(QxGlobalConfig::kFallbackStackSize, 0), 0);
    }
    AV_LOG(2, node, "isVodPlayer:%d, sourceId:%d, specified_stack_size:%d, stack_size:%d", isVodPlayer,
           sourceId, specified, stackSize);
    return stackSize;
}

AVThread2FactoryImpl::AVThread2FactoryImpl(AVValue& player)
    : mEnableThreadPool(getGlobalIntValue(QxGlobalConfig::kThreadFlags, 0) & QxGlobalConfig::kPoolThreads),
      mEnableThreadResourcePool(getGlobalIntValue(QxGlobalConfig::kThreadPoolKind, 0) == 2) {
    plinthkit::RefDyn<AVOsWrapper> wrapper;
    player.getRefValue(key::kOsWrapper, &wrapper);
    mOsWrapper = wrapper.ref();
    AV_LOG(2, this, "mEnableThreadPool: %d, mEnableThreadResourcePool: %d", mEnableThreadPool,
           mEnableThreadResourcePool);
}

void AVThread2FactoryImpl::createThread(Strong<Thread2>& out, Strong<AVBaseProcessor> processor,
                                        AVSource* node, const char* name) {
    AVTraceScope trace(AVTraceScope::kExit, 0x028F0000, 0, this, kLogFile,
                       "com::zq::qxm::AVThread2FactoryImpl::createThread", __LINE__, nullptr);
    Thread2Config config;
    config.stackSize = threadStackSize(node);
    config.name = buildThreadName(name);
    bool critical = false;
    if (node) {
        const int32_t enable = node->getIntValue(key::kThreadPriorityEnabled, 0);
        if (enable >= 1) {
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

std::string AVThread2FactoryImpl::buildThreadName(const char* name) const {
    std::string fullName = name;
    if (!mOsWrapper) return fullName;
    const int32_t type = mOsWrapper->playerType;
    fullName += '-';
    fullName += type >= 0 && type <= 2 ? "LVR"[type] : 'N';
    fullName += std::to_string(mOsWrapper->playerNumber);
    const uint16_t tag = mOsWrapper->tag;
    if (tag >> 8 && tag & 0xFF) {
        fullName += static_cast<char>(tag >> 8);
        fullName += static_cast<char>(tag & 0xFF);
    }
    return fullName;
}

void AVThread2FactoryImpl::onThreadStart(const Thread2Config& /*config*/) {
    if (!mOsWrapper) return;
    mOsWrapper->attachThread();
    av_tls_set_log_callback(mOsWrapper);
}

void AVThread2FactoryImpl::onThreadEnd(const Thread2Config& /*config*/) { av_tls_set_log_callback(nullptr); }

int32_t AVThread2FactoryImpl::decodePriority(AVSource* node, uint32_t packed, int32_t lite) {
    const int32_t field = node ? requestField(node) : -1;
    const bool isBasePlayer =
        node && node->nodeClass() == AVSource::kPlayer && node->sourceId() != node::kPlayer;
    if (field < 0 || (isBasePlayer && lite > 0)) return -1;
    const int32_t value = packed >> (4 * field) & 0xF;
    return value >= 1 && value <= 5 ? value - 1 : -1;
}

int32_t AVThread2FactoryImpl::decodeBindType(AVSource* node, uint32_t packed) {
    const int32_t field = node ? requestField(node) : -1;
    return field < 0 ? 0 : packed >> (2 * field) & 3;
}

int32_t ThreadHandle::create(AVSource* node, const Strong<AVBaseProcessor>& processor, const char* name) {
    if (!node) return -1;
    plinthkit::RefDyn<AVThread2Factory> factory;
    node->getRefValue(key::kThreadFactory, &factory);
    if (!factory) return -1;
    waitFinished();
    factory->createThread(mThread, processor, node, name);
    int32_t result = mThread->start();
    plinthkit::RefDyn<AVMetrics> metrics;
    node->getRefValue(key::kMetrics, &metrics);
    if (metrics && result != -1) {
        ++metrics->threadTotalCount;
        if (result == PoolThread::kReused) ++metrics->threadReuseCount;
    }
    return result == PoolThread::kReused ? 0 : result;
}

void ThreadHandle::waitFinished() {
    if (mThread) mThread->waitFinished();
}

int32_t ThreadHandle::setPriority(AVSource* node, uint32_t packed) {
    const int32_t level = AVThread2FactoryImpl::decodePriority(node, packed, 0);
    return mThread && level >= 0 ? mThread->setPriority(level) : -1;
}

int32_t ThreadHandle::setBindType(AVSource* node, uint32_t packed) {
    const int32_t type = AVThread2FactoryImpl::decodeBindType(node, packed);
    return mThread && type != 0 ? mThread->setBindType(type) : -1;
}

}  // namespace com::zq::qxm
