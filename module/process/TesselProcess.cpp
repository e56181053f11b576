/*
 * Runs the six stages in a fixed order and, through the callbacks around them, publishes results
 * as properties and fills the once-config. Stages read what earlier ones stored in the shared
 * TesselConfig, so their order matters. Option writers run right after the stage whose decision
 * they depend on. The changed flag guards the whole run: it skips repeated work and makes a failed
 * run start over on the next call.
 */
#include "module/process/TesselProcess.h"

#include <cinttypes>

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "module/process/TesselConfigDump.h"
#include "module/process/TesselOptions.h"
#include "module/quality/TesselQualityLogger.h"

namespace tesselplayer::module {

namespace {

using base::TesselTime;

// The names go out as one string in the order of kResolutionQualityOrder, in the form {a,b}, or {}
// when the stream has none of them.
void publishResolutions(TesselConfig& config) {
    std::vector<std::string> names;
    for (const TesselResolution resolution : kResolutionQualityOrder)
        if (config.getStreamInfo().hasResolution(resolution, TesselLevel::NONE))
            names.emplace_back(resolutionToString(resolution));
    config.getPropertyConfig()->getters.setString("SarnexKeyGetResolutionInStreamData",
                                                  '{' + base::TesselUtils::join(names, ",") + '}');
}

// The writer takes the current line's settings when it is built, so each call builds a new one
// instead of keeping one across stages. The subjects share it and run in list order.
void writeOptions(TesselConfig& config, int32_t id,
                  std::initializer_list<void (*)(const TesselOptionWriter&)> subjects) {
    const TesselOptionWriter writer(config, id);
    for (const auto writeSubject : subjects) writeSubject(writer);
}

}  // namespace

TesselProcess::TesselProcess() : TesselBaseProcess(Type::kProcess, nullptr, base::nextInstanceId()) {}

TesselProcess::~TesselProcess() { TESSEL_LOGD(mId, "~TesselProcess()"); }

bool TesselProcess::doProcess(TesselConfig* config) {
    if (!config->isChanged()) {
        TESSEL_LOGI(mId, "config not changed, return");
        return true;
    }
    // Cleared before the stages run, so a change flagged while they work is kept for the next
    // call.
    config->setChanged(false);
    config->getOnceConfig()->clear();
    config->getURLInfo().reset();
    if (runStages(config)) return true;
    config->setChanged(true);
    return false;
}

bool TesselProcess::runStages(TesselConfig* config) {
    const auto run = [config](TesselBaseProcess& stage, const char* name) {
        if (stage.process(config)) return true;
        TESSEL_CHECK_FAILED_MSG("false", "%s process failed", name);
        return false;
    };
    const int64_t startMs = TesselTime::nowMs();
    if (!run(mConfigProcess, "config") || !run(mResolutionProcess, "resolution") ||
        !run(mMainBackupProcess, "main backup") || !run(mStreamFormatProcess, "stream format") ||
        !run(mProtocolProcess, "protocol"))
        return false;
    // Covers the stages up to the protocol, without DNS. Only a value still at 0 or below is
    // filled, so a measurement already there is kept. The lock ends with this statement, before
    // the DNS stage begins.
    if (const auto lockedReport = config->getLoggerService().getPropertyBundle();
        lockedReport->play.startUp.processStreamDataCost <= 0)
        lockedReport->play.startUp.processStreamDataCost = TesselTime::nowMs() - startMs;
    if (!run(mDNSProcess, "dns")) return false;

    TESSEL_LOGD(mId,
                "process cost: %" PRId64 " ms, config: %" PRId64 " ms, resolution: %" PRId64
                " ms, main backup: %" PRId64 " ms, format: %" PRId64 " ms, protocol: %" PRId64
                " ms, dns: %" PRId64 " ms",
                TesselTime::nowMs() - startMs, mConfigProcess.getCost(), mResolutionProcess.getCost(),
                mMainBackupProcess.getCost(), mStreamFormatProcess.getCost(), mProtocolProcess.getCost(),
                mDNSProcess.getCost());
    return true;
}

void TesselProcess::onBeforeProcess(TesselBaseProcess* stage, TesselConfig* config) {
    // The config stage comes first, so this happens once a run, before a stage has altered
    // anything.
    if (stage->getType() != Type::kConfig) return;
    dumpConfig(*config, mId);
    publishResolutions(*config);
}

void TesselProcess::onAfterProcess(TesselBaseProcess* stage, TesselConfig* config) {
    switch (stage->getType()) {
        case Type::kResolution:
            return config->getPropertyConfig()->getters.setString(
                "SarnexKeyGetCurPlayResolution", resolutionToString(config->getResolution()));
        case Type::kMainBackup:
            return writeOptions(*config, mId, {configLine});
        case Type::kStreamFormat:
            writeOptions(*config, mId, {configAudioProcessing, configABRParams, configNetTypeStrategy});
            return config->getLoggerService().resetStallMetrics();
        case Type::kProtocol:
            // A later write replaces an earlier one, so the order of this list counts: where
            // configDirectlyKeys sets an option that a subject before it has written, its value
            // wins.
            return writeOptions(
                *config, mId,
                {configLogging, configTransport, configRealTime, configBuffering, configFlvLowLatency,
                 configVideoDecoder, configVideoOutput, configAudioOutput, configSei, configStallDetection,
                 configAutoDegrade, configThreads, configDirectlyKeys});
        case Type::kDNS:
            return writeOptions(*config, mId, {configTransportProxy});
        // The config stage writes its options itself, and the outer process isn't one of its own
        // stages.
        case Type::kProcess:
        case Type::kConfig:
            return;
    }
}

}  // namespace tesselplayer::module
