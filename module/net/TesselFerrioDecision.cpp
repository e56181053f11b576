#include "module/net/TesselFerrioDecision.h"

#include <algorithm>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselNetwork.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/net/FerrioWrapper.h"
#include "module/quality/TesselQualityLogger.h"

namespace tesselplayer::module {

namespace {

using base::TesselUtils;

constexpr int32_t kScheduledPcdnIoType = 8;

// What the reports call "svc_play".
enum SvcState : int32_t {
    kSvcGaveWay = -2,
    kSvcNotInStream = -1,
    kSvcOff = 0,
    kSvcOn = 1,
    kSvcOnWithoutP2P = 2,
    kP2PGaveWay = 3,
};

// The numbers of the setting "FerrioNetLevelFilter".
enum NetLevel : int32_t { kOtherNet = -1, kWifi, k4G, k2G, k3G, k5G };

NetLevel currentNetLevel() {
    const TesselNetwork* network = TesselNetwork::getInstance();
    if (network->getNetworkType() == TesselNetwork::Wifi) return kWifi;
    if (network->getNetworkType() != TesselNetwork::Cellular) return kOtherNet;
    constexpr std::pair<int32_t, NetLevel> kByGeneration[] = {{2, k2G}, {3, k3G}, {4, k4G}};
    for (const auto& [generation, level] : kByGeneration)
        if (generation == network->getMobileSubtype()) return level;
    return k5G;
}

}  // namespace

TesselFerrioDecision::TesselFerrioDecision(TesselConfig& config, FerrioWrapper& proxy,
                                           const Situation& situation)
    : mConfig(config),
      mProxy(proxy),
      mSituation(situation),
      mParams(std::make_shared<StreamDataResolutionLevelSDKParam>(*config.getCurrentSDKParam())),
      mFerrio(mParams->ferrioConfig) {}

TesselFerrioDecision::Outcome TesselFerrioDecision::decide() {
    const Outcome outcome = adjustAndCheck();
    mConfig.getStreamInfo().setSDKParam(mConfig.getResolution(), mConfig.getLevel(), mParams);
    return outcome;
}

TesselFerrioDecision::Outcome TesselFerrioDecision::adjustAndCheck() {
    const auto lockedReport = mConfig.getLoggerService().getPropertyBundle();
    auto& report = lockedReport->play.ferrio;
    TESSEL_LOGD(mSituation.logId, "before ferrioConfig: %s", mFerrio.object().toString(4).c_str());
    report.abGroupIds.clear();
    if (!mFerrio.empty()) applyStreamSettings();
    if (mFerrio.EnableP2P == 0) autoStartP2P();

    if (mFerrio.EnableFerrio == 1 && !mSituation.isProxyOpen) {
        report.errorMsg = "get live proto handle failed";
        TESSEL_LOGW(mSituation.logId, "%s", report.errorMsg.c_str());
        report.play = 0;
        mFerrio.EnableFerrio = 0;
        mFerrio.EnableP2P = 0;
        return Outcome::kProxyNotOpen;
    }
    settleSVCAgainstP2P();
    TESSEL_LOGD(mSituation.logId, "after ferrioConfig: %s", mFerrio.toJSON(true).toString(4).c_str());
    if (mFerrio.EnableFerrio != 1) {
        report.errorMsg = "ferrio not enable";
        TESSEL_LOGD(mSituation.logId, "%s", report.errorMsg.c_str());
        return Outcome::kOff;
    }

    mTaskHandle = mProxy.getInteger(FerrioWrapper::kTaskHandle);
    if (mFerrio.EnablePcdnRts != 0)
        report.pcdnRtsSdkAvailable =
            static_cast<int32_t>(mProxy.getInteger(FerrioWrapper::kRtcPlayAvailable));
    const std::string obstacle = findObstacle();
    report.errorMsg = obstacle.empty() ? "" : describe(obstacle);
    report.version = kNoText;
    report.pcdnIsolationName.clear();
    report.p2p = report.p2pUpload = report.p2pDnUsed = report.p2pUpUsed = report.tavroOllen =
        report.pcdnRtsPlay = 0;
    if (obstacle.empty()) return mFerrio.EnableP2P == 1 ? Outcome::kOnWithP2P : Outcome::kOn;
    TESSEL_LOGI(mSituation.logId, "%s", report.errorMsg.c_str());
    return Outcome::kOff;
}

void TesselFerrioDecision::applyStreamSettings() {
    const auto lockedReport = mConfig.getLoggerService().getPropertyBundle();
    auto& report = lockedReport->play.ferrio;
    report.enablePlay = mFerrio.EnableFerrio;
    report.demuxer = mFerrio.EnableLiveDemuxer;
    report.enablePcdnRts = mFerrio.EnablePcdnRts;
    if (mFerrio.FerrioABGroupID.hasValue()) report.abGroupIds.push_back(mFerrio.FerrioABGroupID);

    if (mFerrio.EnablePcdnSchedule == 1 && (mParams->PCDNDownloadEnabled || mParams->PCDNUploadEnabled)) {
        forcePcdnSchedule();
        report.enablePlay = 1;
        report.abGroupIds.push_back(mFerrio.FerrioABGroupID);
    }
    if (mFerrio.EnableTavroOllen == 1 && mParams->vantelConfig.EnableRtsPlayV3 == 1) {
        mFerrio.EnableFerrio = 1;
        mFerrio.EnableLiveDemuxer = 1;
        mFerrio.EnableP2P = 0;
        mFerrio.EnableP2pUp = 0;
        mFerrio.EnablePcdnSchedule = 0;
    }
}

void TesselFerrioDecision::forcePcdnSchedule() {
    const auto remote = mConfig.getCorvelConfig();
    const bool mayPrepare =
        remote->mEnablePreCreatedPlayer.value != 1 || remote->mForbidHttpIOPrepareWhenPreparing.value != 1;
    TESSEL_LOGD(mSituation.logId, "%s",
                mayPrepare ? "enable httpio prepare from sdk params"
                           : "disable httpio prepare from sdk params during preparing");
    mFerrio.EnableFerrio = 1;
    mFerrio.EnableP2P = 1;
    mFerrio.PcdnIOType = kScheduledPcdnIoType;
    mFerrio.EnableHttpPrepare = mayPrepare;
    mFerrio.FerrioABGroupID =
        mParams->PCDNDownloadEnabled ? FerrioWrapper::kDownloadGroup : FerrioWrapper::kUploadGroup;
    if (!mParams->PCDNDownloadEnabled) mFerrio.EnableP2pUp = 1;
    TESSEL_LOGD(mSituation.logId, "schedule pcdn force happen, group id: %d",
                mFerrio.FerrioABGroupID.value());
}

void TesselFerrioDecision::autoStartP2P() {
    const auto remote = mConfig.getCorvelConfig();
    const char* reason = nullptr;
    if (mParams->empty() && remote->mEnableP2pAutoStartIfEmptySdkParams.value == 1)
        reason = "empty_sdk_params";
    else if (!mFerrio.EnablePcdnSchedule.hasValue() && remote->mEnableP2pAutoStartIfNoPcdnSchedule.value == 1)
        reason = "no_pcdn_schedule";
    if (!reason) return;

    mFerrio.EnableFerrio = 1;
    mFerrio.EnableP2P = 1;
    mFerrio.EnableP2pUp = 1;
    mFerrio.EnableHttpPrepare = 1;
    mFerrio.PcdnIOType = kScheduledPcdnIoType;
    mFerrio.FerrioABGroupID = FerrioWrapper::kDownloadGroup;
    mConfig.getLoggerService().getPropertyBundle()->play.ferrio.abGroupIds.push_back(mFerrio.FerrioABGroupID);
    TESSEL_LOGI(mSituation.logId, "p2p auto start happen, reason: %s", reason);
}

void TesselFerrioDecision::settleSVCAgainstP2P() {
    const auto report = [this](SvcState state) {
        mConfig.getLoggerService().getPropertyBundle()->play.svcPlay = state;
    };
    if (!mSituation.isSVCEnabled) return report(kSvcOff);
    if (mParams->SVCEnabled == 0) return report(kSvcNotInStream);
    if (!mParams->SVCOverP2P.hasValue()) return report(kSvcOn);
    if (mParams->SVCOverP2P != 0 && mParams->SVCOverP2P != 1) return;
    if (mFerrio.EnableP2P != 1) return report(kSvcOnWithoutP2P);

    if (mParams->SVCOverP2P == 1) {
        mFerrio.EnableP2P = 0;
        TESSEL_LOGD(mSituation.logId, "SVC&P2p, p2p disabled by svc");
        return report(kP2PGaveWay);
    }
    mParams->SVCEnabled = 0;
    TESSEL_LOGD(mSituation.logId, "SVC&P2p, svc disabled by p2p");
    report(kSvcGaveWay);
}

bool TesselFerrioDecision::isSupportFerrioTavroP2p() const {
    TesselQualityLogger& logger = mConfig.getLoggerService();
    const int32_t isRtcPlayAvailable = logger.getPropertyBundle()->play.ferrio.pcdnRtsSdkAvailable;
    const bool isSdkAvailable = logger.isRtcPlay();
    const int32_t dtls = mParams->vantelConfig.EnableDtls;
    TESSEL_LOGI(
        mSituation.logId,
        "isSupportFerrioTavroP2p[ferrio p2p %d, task handler %p, rtc play available: %d, sdk available: "
        "%d, dtls %d, new orvane %d]",
        mFerrio.EnableP2P.value(), base::logId(mTaskHandle), isRtcPlayAvailable, isSdkAvailable, dtls,
        mFerrio.EnableTavroP2pInNewOrvane.value());
    return mFerrio.EnableP2P == 1 && isSdkAvailable && mFerrio.EnablePcdnRts == 1 &&
           mFerrio.EnableTavroP2pInNewOrvane == 1 && mTaskHandle != 0 && isRtcPlayAvailable == 1 &&
           (dtls == 0 || mFerrio.EnableDtlsInTavroP2p == 1);
}

std::string TesselFerrioDecision::findObstacle() {
    using enum TesselProtocol;
    const TesselFormat format = mConfig.getFormat();
    const TesselProtocol protocol = mConfig.getProtocol();
    const bool isVantel = format == TesselFormat::VANTEL;
    if (isVantel && mFerrio.EnableTavroOllen != 0 && mParams->vantelConfig.EnableRtsPlayV3 == 1)
        TESSEL_LOGD(mSituation.logId, "support ferrio using ollen vantel");
    const bool hasTavroP2p = isSupportFerrioTavroP2p();
    const bool usesP2P = mFerrio.EnableP2P == 1;

    // Where several things speak against the proxy, the reports name the first.
    if (std::string obstacle = usesP2P ? findNetworkObstacle() : ""; !obstacle.empty()) return obstacle;
    if (protocol == QUIC || protocol == KESTR) return "ferrio not support quic or kestr";
    if (protocol != TCP && !(protocol == H2Q && mFerrio.EnableQuic == 1) &&
        !(protocol == TLS && mFerrio.EnableTLS == 1) && !(protocol == UDPSDP && hasTavroP2p))
        return "ferrio not support transport";
    if (usesP2P && mConfig.getResolution() == TesselResolution::AO && mParams->EnableOnlyAudioInAoRes == 1)
        return "ferrio not support audio resolution";
    if (mConfig.getPropertyConfig()->getInt("SarnexKeySetEnableRealAutoResolution", 0) == 1 &&
        mConfig.getStreamInfo().getStreamInfo()->common.auto_.isEnabled() && mFerrio.EnableABR == 0)
        return "ferrio not support abr";
    if (format != TesselFormat::FLV && format != TesselFormat::BREVAN && !(isVantel && hasTavroP2p))
        return "stream format not flv(brevan) or vantel support pcdn";
    return {};
}

std::string TesselFerrioDecision::findNetworkObstacle() const {
    if (const auto levels = TesselUtils::split(mFerrio.FerrioNetLevelFilter, ","); !levels.empty()) {
        TESSEL_LOGD(mSituation.logId, "ferrio proxy net level filter: [%s]",
                    TesselUtils::join(levels, ", ").c_str());
        const std::string level = std::to_string(currentNetLevel());
        if (std::ranges::count(levels, level) > 0) return "ferrio proxy not support net type:" + level;
    }
    if (mFerrio.EnableFerrioCheckNodeOptimizer == 1 && !mConfig.getLoggerService().isHitNodeOptimize())
        return "ferrio enable check node optimizer but not hit";
    return {};
}

std::string TesselFerrioDecision::describe(const std::string& obstacle) const {
    using std::to_string;
    TesselQualityLogger& logger = mConfig.getLoggerService();
    return "ferrio proxy not support: " + obstacle + ", format: " + formatToString(mConfig.getFormat()) +
           ", protocol: " + protocolToString(mConfig.getProtocol()) +
           ", ferrio support quic: EnableQuic: " + to_string(mFerrio.EnableQuic) +
           " ,abr: EnableABR: " + to_string(mFerrio.EnableABR) +
           " ,tls: EnableTLS: " + to_string(mFerrio.EnableTLS) +
           ", session id invalid: " + to_string(!mSituation.hasSession) +
           ", ferrio version: " + logger.getPropertyBundle()->play.ferrio.version +
           ", current resolution: " + resolutionToString(mConfig.getResolution()) +
           ", hit node optimizer: " + to_string(logger.isHitNodeOptimize());
}

}  // namespace tesselplayer::module
