/*
 * Turns a JSON text into player options by means of tables, whose rows give a member's name, the
 * option it sets and the values it accepts. parseSDKParams picks the table by type and walks its
 * rows, not the text, so unknown members are ignored and options are set in table order. Objects
 * are written back to text and go to the panel; numbers go to the panel's configuration or to the
 * player, depending on the option. A missing or unacceptable value leaves its option untouched and
 * doesn't stop the rest.
 */
#include "engine/player/core/SdkParams.h"

#include <cmath>
#include <span>

#include "engine/player/JsonText.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "qx_player";

// Both bounds are inclusive and apply to numbers only. With isObject set, the value must be a JSON
// object, and least and most aren't looked at.
struct Accepted {
    int32_t least = 0, most = 0;
    bool isObject = false;
};
constexpr Accepted kFlag{0, 1};
constexpr Accepted kObject{.isObject = true};
// The upper bound still matters: values above INT32_MAX are skipped before they are narrowed to
// int32_t.
constexpr Accepted atLeast(int32_t least) { return {least, INT32_MAX}; }

// The member's name is the name of its option: most are only kept, for transports that this engine lacks.
struct Member {
    const char* name;
    // A name may recur in another table with another option: UseLSQUIC sets 42200 among the QUIC
    // members but 738 among the HTTP ones. So the table chosen by type decides what a name sets.
    uint32_t option;
    Accepted accepted;
};

// clang-format off
constexpr Member kQuicMembers[] = {
    {"EnableCertVerify", option::kEnableCertVerify, kFlag},
    {"EnableMTUDiscovery", 25213, kFlag},
    {"InitMTU", 25212, {1, 1450}},
    {"InitRtt", 25214, atLeast(1)},
    {"MaxCryptoRetransmissions", 25215, atLeast(1)},
    {"MaxCryptoRetransmissionTimeMs", 25216, atLeast(1)},
    {"MaxRetransmissions", 25217, atLeast(1)},
    {"MaxRetransmissionTimeMs", 25218, atLeast(1)},
    {"MaxAckDelay", 25219, atLeast(1)},
    {"PadHello", 25221, kFlag},
    {"FixWillingAndAbleToWrite", 25223, kFlag},
    {"FixProcessTimer", 25224, kFlag},
    {"FixStreamFinAndRst", 25228, kFlag},
    {"QuicVersion", option::kQuicVersion, atLeast(39)},
    {"QuicReadBlockTimeout", 25225, atLeast(1)},
    {"QuicReadBlockMode", 25226, kFlag},
    {"ForceDecodeSwitch", option::kSetForceDecodeSwitch, kFlag},
    {"ForceDecodeMsGaps", option::kSetForceDecodeMsGaps, atLeast(1)},
    {"ForceRenderMsGaps", option::kSetForceRenderMsGaps, atLeast(1)},
    {"QuicTimerVersion", 25229, atLeast(1)},
    {"QuicSessionReceiveWindow", 25230, atLeast(16384)},
    {"QuicStreamReceiveWindow", 25231, atLeast(16384)},
    {"MinReceivedBeforeAckDecimation", 25220, atLeast(1)},
    {"QuicFifoRecvBufferLen", key::kQuicReceiveBuffer, atLeast(32768)},
    {"QuicFifoSendBufferLen", 675, atLeast(131072)},
    {"QuicMsgInfoUpload", 676, kFlag},
    {"KestrFrameLost", 677, {0, 2}},
    {"QuicAutoTuneRecvWindow", 678, kFlag},
    {"QuicRivlog", 679, kFlag},
    {"QuicRivlogEvent", 680, kFlag},
    {"QuicRivlogTime", 681, atLeast(0)},
    {"QuicRivlogLevel", 682, {-1, 2}},
    {"QuicThreadCreateRetryTimes", 688, atLeast(0)},
    {"QuicThreadCreateRetryint", 689, atLeast(0)},
    {"QuicConnectOptimize", 690, kFlag},
    {"QuicEarlyClose", 693, kFlag},
    {"QuicFifoAutoIncrease", 694, kFlag},
    {"QuicExtendCHLO", 698, kFlag},
    {"QuicGetServerCCInfo", 703, kFlag},
    {"QuicInitTimeOfCctk", 705, atLeast(0)},
    {"QuicSendPeriodOfCctk", 706, atLeast(0)},
    {"QuicJointCCOpti", 704, atLeast(0)},
    {"QuicConfigJson", 696, kObject},
    {"QuicPlayerBufferEnable", 699, kFlag},
    {"QuicCheckInterval", 700, atLeast(50000)},
    {"QuicKeepOriginHost", 701, kFlag},
    {"UseDtsAsBufferLen", 404, kFlag},
    {"QuicEnableBufferUsage", 702, kFlag},
    {"QuicEnableTallyx", 707, kFlag},
    {"QuicNetInfoPeriod", 708, atLeast(1)},
    {"QuicRivlogReportStyle", 709, kFlag},
    {"UseLSQUIC", 42200, kFlag},
    {"CorraxParamJson", 740, kObject},
};

// MIRVReadRetryCount may be 0, while the probe sizes, durations and the timeout start at 1, so a 0
// for those is skipped.
constexpr Member kMirvMembers[] = {
    {"MIRVVideoProbesize", 25040, atLeast(1)},
    {"MIRVVideoMaxDuration", 25041, atLeast(1)},
    {"MIRVAudioProbesize", 25042, atLeast(1)},
    {"MIRVAudioMaxDuration", 25043, atLeast(1)},
    {"MIRVOpenVideoFirst", 25044, kFlag},
    {"MIRVMaxAVDiff", 25045, atLeast(1)},
    {"MIRVAutoExit", 25050, kFlag},
    {"MIRVAutoReopen", 25046, kFlag},
    {"MIRVVideoDiffThreshold", 25051, atLeast(1)},
    {"MIRVReadRetryCount", 25052, atLeast(0)},
    {"MIRVReadErrorExit", 25053, kFlag},
    {"MIRVReadErrorReopen", 636, kFlag},
    {"MIRVDnsParseEnable", 25055, kFlag},
    {"MIRVDnsParseTimeout", 25056, atLeast(1)},
};

// QuicRivlogLevel stands here and among the QUIC members with the same option and range, so either
// type of text can set it. CorraxParamJson differs: 739 here, 740 there.
constexpr Member kHttpMembers[] = {
    {"HttpVersion", 710, atLeast(1)},
    {"HttpDisableCrypto", 737, kFlag},
    {"HttpUseQuic", 711, kFlag},
    {"HttpQuicVersion", 712, atLeast(39)},
    {"HttpUseQuicCrypto", 713, kFlag},
    {"HttpEnableCertVerify", 714, kFlag},
    {"HttpEnableHttpRace", 715, kFlag},
    {"HttpSocketIdleTimeout", 717, atLeast(0)},
    {"HttpPingInterval", 718, atLeast(0)},
    {"HttpMaxRetryAttempts", 719, atLeast(0)},
    {"HttpPingForHeaderFrame", 720, kFlag},
    {"HttpPingTimeout", 721, atLeast(0)},
    {"HttpPriority", 722, {0, 4}},
    {"HttpPreStart", 723, kFlag},
    {"HttpExecCreateRetryTimes", 724, atLeast(0)},
    {"HttpExecCreateRetryInt", 725, atLeast(0)},
    {"HttpReadBlockTime", 726, atLeast(0)},
    {"HttpSessionReceiveWindow", 727, atLeast(16384)},
    {"HttpStreamReceiveWindow", 728, atLeast(16384)},
    {"HttpFifoRecvBufferLen", 729, atLeast(131072)},
    {"HttpInitMTU", 730, {1, 1450}},
    {"HttpMainJobDelay", 760, atLeast(-1)},
    {"HttpCacheMaxAge", 761, atLeast(0)},
    {"QuicRivlogLevel", 682, {-1, 2}},
    {"HttpRestartZeroRtt", 762, kFlag},
    {"HttpConfigJson", 697, kObject},
    {"HttpEnableBufferUsage", 736, kFlag},
    {"UseLSQUIC", 738, kFlag},
    {"CorraxParamJson", 739, kObject},
};

// Lower bounds vary by row: CmafPktThre skips 10 and takes 11, while CmafMpdUpdateInterval takes
// even -1.
constexpr Member kCmafMembers[] = {
    {"CmafOptimizeRetry", 25171, kFlag},
    {"EnableAsync", 557, kFlag},
    {"CmafSkipInitSection", 25172, kFlag},
    {"CmafUpdateMpdAsync", 25173, kFlag},
    {"CmafSkipFindAudioStreamInfo", 25402, kFlag},
    {"CmafSegmentSyncThreshold", 25174, atLeast(0)},
    {"CmafSegNumDiffThreshold", 647, atLeast(0)},
    {"CmafStartSegmentOffset", 25175, atLeast(0)},
    {"CmafEnableFastOpen", 25169, kFlag},
    {"CmafAsyncStreamMpd", 602, kFlag},
    {"CmafMpdUpdateInterval", 603, atLeast(-1)},
    {"CmafPktThre", 604, atLeast(11)},
    {"CmafPktWaitThre", 605, atLeast(1)},
    {"CmafOpenRetryLimit", 606, atLeast(0)},
    {"CmafReadRetryLimit", 607, atLeast(0)},
    {"CmafPktReadTimeout", 608, atLeast(1)},
    {"CmafSeqNoThre", 609, atLeast(0)},
    {"Cmaf404RetryLimit", 610, atLeast(0)},
    {"CmafEnableRequestLog", 611, kFlag},
    {"CmafSkipOrWaitSI", 612, atLeast(0)},
    {"CmafPreloadNum", 613, atLeast(0)},
    {"CmafEnableServerPush", 614, kFlag},
    {"CmafOptReadPacket", 623, kFlag},
    {"CmafProbeStreamInfo", 624, kFlag},
    {"CmafFirstSegOpt", 42201, kFlag},
};
// clang-format on

std::span<const Member> membersOf(uint32_t type) {
    // The spans point at constexpr arrays with static storage, so they stay valid after the
    // return. Any other type yields an empty span, for which parseSDKParams sets nothing.
    switch (type) {
        case key::kQuicParams:
            return kQuicMembers;
        case key::kMirvParams:
            return kMirvMembers;
        case key::kHttpParams:
            return kHttpMembers;
        case key::kCmafParams:
            return kCmafMembers;
        default:
            return {};
    }
}

void applyObject(AVInteractionPanel& panel, const Member& member, const Json::Value& value) {
    // A member that the text lacks arrives here as null and ends at this test.
    if (!value.isObject()) return;
    const std::string text = writeJson(value);
    AV_LOGI(&panel, "key:%s, %zu bytes", member.name, text.size());
    // Those that have no text of their own in the panel are string options.
    if (panel.setFloatValue(member.option, text.data(), text.size()) != 0) {
        panel.setStrConfigValue(member.option, plinthkit::String::fromStd(text));
    }
}

void applyNumber(AVValue& player, AVInteractionPanel& panel, const Member& member, const Json::Value& value) {
    // A number in quotes is a string and is skipped, as is the null of a missing member.
    if (!value.isNumeric()) return;
    // The fraction is cut before the range test, and the test is made in double. For InitMTU
    // 1450.9 passes as 1450 and 1451 doesn't; 3000000000 is refused before the cast to int32_t,
    // which couldn't hold it.
    const double whole = std::trunc(value.asDouble());
    if (whole < member.accepted.least || whole > member.accepted.most) return;
    const auto number = static_cast<int32_t>(whole);
    // A number goes to one place only: the panel's configuration when isPlayerConfigKey claims the
    // option, else the player. The log marks the first case with "new ".
    const bool inConfig = isPlayerConfigKey(member.option);
    if (inConfig) {
        panel.config().setIntValue(member.option, number);
    } else {
        player.setIntValue(member.option, number);
    }
    AV_LOGI(&player, "QxPlayer::parseSDKParams %s%s:%d", inConfig ? "new " : "", member.name, number);
}

}  // namespace

int parseSDKParams(AVValue& player, AVInteractionPanel& panel, uint32_t type, std::string_view text) {
    AV_LOGI(&player, "QxPlayer::parseSDKParams %zu bytes", text.size());
    const Json::Value root = parseJson(text);
    if (root.isNull()) AV_LOGI(&player, "parse SDK params to json error.");
    // In JsonCpp null, plain numbers, strings and empty objects or arrays all have size 0, so this
    // one test also ends the call after a failed parse.
    if (root.size() == 0) return -1;

    const std::span<const Member> members = membersOf(type);
    // A filled array passes the size test, but JsonCpp allows a lookup by name only on an object
    // or null, so this check must precede the loop.
    if (!members.empty() && !root.isObject()) return -1;
    for (const Member& member : members) {
        // As root is const, looking up an absent name gives a null value and adds no member.
        const Json::Value& value = root[member.name];
        if (member.accepted.isObject) {
            applyObject(panel, member, value);
        } else {
            applyNumber(player, panel, member, value);
        }
    }
    // Means that the text was usable, not that an option was set: EnableMTUDiscovery with the
    // value 2 has no effect and still ends here.
    return 0;
}

}  // namespace com::zq::qxm::player
