/*
 * Keeps the process's log and uploads its files at intervals. A successful init opens the log and,
 * given a positive interval, posts a delayed task that uploads and then posts its successor;
 * uninit breaks this chain, waits a limited time for a running upload and lets the log go. The
 * mutex in Reporting covers start, stop and the state of uploads, while mMutex guards only the
 * wrapper pointer. Where both are needed, the one in Reporting is taken first.
 */
#include "core/base/Quillon.h"

#include <chrono>
#include <utility>

#include "core/base/TesselHandler.h"
#include "core/base/TesselLogLine.h"
#include "platform/mutex.h"
#include "platform/shared_wait.h"

namespace tesselplayer::depend {

namespace {

constexpr std::chrono::seconds kLongestUpload(2);

struct Reporting {
    platform::Mutex mutex;  // held while the library starts or stops; guards the members below
    platform::Condition uploadEnded;
    bool isUploading = false;
    std::shared_ptr<base::TesselHandler> handler;  // on the main looper, while there are uploads
};

Reporting& reporting() {
    static auto& reporting = *new Reporting;  // an upload may run while the process exits
    return reporting;
}

void upload(quillon::QuillonWrapperBase& wrapper, const std::string& outbox) {
    TESSEL_LOGD(nullptr, "uploadRivlog, mWrapper: %p", static_cast<void*>(&wrapper));
    const auto result = wrapper.UploadRivlog(outbox);
    if (result.error.empty())
        TESSEL_LOGI(nullptr, "upload rivlog success, totalFileCount: %d, successCount: %d", result.fileCount,
                    result.fileCount);
    else
        TESSEL_LOGE(nullptr, "upload rivlog failed, errorMsg: %s", result.error.c_str());
}

// Posts one upload, which posts the next when it has ended, so uploads of a chain never overlap
// and the interval counts from end to start: with 60000 ms and an upload of 5 s, starts lie at
// least 65 s apart. The task holds the handler weakly, so a waiting task doesn't keep it alive
// once uninit has dropped it.
void scheduleUpload(const std::shared_ptr<base::TesselHandler>& handler,
                    const std::shared_ptr<quillon::QuillonWrapperBase>& wrapper, const std::string& outbox,
                    int64_t intervalMs) {
    handler->postDelayed(intervalMs, [weak = std::weak_ptr(handler), wrapper, outbox, intervalMs] {
        const platform::HostWaits untilItHasEnded;  // since uninit waits for it
        Reporting& reporting = depend::reporting();
        std::unique_lock lock(reporting.mutex);
        const auto handler = weak.lock();
        // Comparing the pointers also ends a task left from before an uninit and a new init: its
        // handler may still live, but it is no longer the current one.
        if (!handler || handler != reporting.handler) return;
        reporting.isUploading = true;
        // Uploading without the mutex lets uninit take it meanwhile and apply its own time limit.
        lock.unlock();
        upload(*wrapper, outbox);
        lock.lock();
        reporting.isUploading = false;
        reporting.uploadEnded.notify_all();
        scheduleUpload(handler, wrapper, outbox, intervalMs);
    });
}

}  // namespace

Quillon& Quillon::getInstance() {
    static Quillon& instance = *new Quillon;
    return instance;
}

bool Quillon::initRivlog(const std::string& directory, const std::string& processName) {
    // Declared before the lock and thus destroyed after it, which keeps the old wrapper's
    // destructor out of mMutex. When InitRivlog fails, the current wrapper stays in place.
    auto wrapper = std::make_shared<quillon::QuillonWrapperBase>();
    const auto logTrouble = [](const std::string& line) { TESSEL_LOGW(nullptr, "rivlog: %s", line.c_str()); };
    if (!wrapper->InitRivlog(directory, processName, logTrouble)) return false;
    std::lock_guard lock(mMutex);
    mWrapper.swap(wrapper);  // the old one writes its last lines unlocked
    return true;
}

// Hands out shared ownership, so a caller can finish its work on the wrapper even if uninit drops
// it in the meantime. Null before init and after uninit.
std::shared_ptr<quillon::QuillonWrapperBase> Quillon::getWrapper() {
    std::lock_guard lock(mMutex);
    return mWrapper;
}

void Quillon::writeRivlog(int32_t level, const std::string& tag, const std::string& message) {
    const auto wrapper = getWrapper();
    if (!wrapper) return;
    // A level outside the range is written as debug, not dropped.
    const bool isKnown = level >= RIVLOG_VERBOSE && level <= RIVLOG_ERROR;
    wrapper->WriteRivlog(isKnown ? static_cast<RIVLOG_LEVEL>(level) : RIVLOG_DEBUG, tag.c_str(),
                         message.c_str());
}

bool Quillon::init(const QuillonConfig& config) {
    if (config.rootPathName.empty() || config.processName.empty() || config.did.empty() ||
        config.uid.empty() || config.appVersion.empty() || config.aid <= 0)
        return false;
    std::lock_guard lock(reporting().mutex);
    // A repeated init succeeds without looking at the new paths or interval; they count only after
    // an uninit.
    if (getWrapper()) return true;

    const std::string logDirectory = config.rootPathName + config.rivlogSubDir;
    const std::string crashDirectory = config.rootPathName + "/" + config.crashSubDir;
    TESSEL_LOGD(this, "init rivlog, rivlogDir: %s, processName: %s, lockGuard: %d", logDirectory.c_str(),
                config.processName.c_str(), 1);
    TESSEL_LOGD(this, "init crash monitor, crashpath: %s/", crashDirectory.c_str());
    if (!initRivlog(logDirectory, config.processName)) {
        TESSEL_LOGW(this, "no log can be kept in %s", logDirectory.c_str());
        return false;
    }
    const auto wrapper = getWrapper();
    wrapper->UploadRivlogIfCrashed(crashDirectory);
    // Whoever gets a log learns from this line where it came from.
    TESSEL_LOGI(this, "aid: %ld, did: %s, version: %s %s, channel: %s, build: %s, session: %s", config.aid,
                config.did.c_str(), config.appVersion.c_str(), config.appMinorVersion.c_str(),
                config.channel.c_str(), config.buildId.c_str(), config.sessionId.c_str());

    if (config.rivlogUpdateIntervalMs > 0) {
        reporting().handler = std::make_shared<base::TesselHandler>(nullptr, "QuillonHandler");
        scheduleUpload(reporting().handler, wrapper, config.rootPathName + "/outbox",
                       config.rivlogUpdateIntervalMs);
    }
    return true;
}

void Quillon::launchReport() {
    if (const auto wrapper = getWrapper()) wrapper->LaunchReport();
}

void Quillon::uninit() {
    TESSEL_LOGI(this, "Quillon uninit %p", static_cast<void*>(this));
    std::unique_lock lock(reporting().mutex);
    // Clearing the handler before the wait keeps new uploads from starting: a task that gets the
    // mutex from now on sees another handler or none, and returns.
    if (const auto handler = std::exchange(reporting().handler, nullptr)) {
        handler->close();
        handler->removeCallbacksAndMessages(false);
    }
    // Waiting releases the mutex, which the task needs to report its end. If the time runs out,
    // the upload goes on with the wrapper its task shares.
    reporting().uploadEnded.wait_for(lock, platform::SharedWait::limit(kLongestUpload),
                                     [] { return !reporting().isUploading; });
    if (const auto wrapper = getWrapper()) wrapper->ExitReport();
    std::shared_ptr<quillon::QuillonWrapperBase> last;  // writes its last lines unlocked
    std::lock_guard wrapperLock(mMutex);
    mWrapper.swap(last);
}

}  // namespace tesselplayer::depend
