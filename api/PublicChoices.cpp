#include "api/PublicChoices.h"

#include <algorithm>
#include <initializer_list>

#include "module/quality/TesselErrorRecord.h"
#include "runtime/engine/numbers/Error.h"

namespace tesselplayer::orvane {

using namespace module;
namespace error = com::zq::qxm::error;

namespace {

// In the order of the public values.
constexpr TesselResolution kResolutions[] = {
    TesselResolution::ORIGIN, TesselResolution::XUHD, TesselResolution::UHD,
    TesselResolution::FHD,    TesselResolution::HD,   TesselResolution::SD,
    TesselResolution::LD,     TesselResolution::MD,   TesselResolution::AO,
};
constexpr TesselFormat kFormats[] = {TesselFormat::FLV, TesselFormat::HLS, TesselFormat::VANTEL};
constexpr TesselProtocol kProtocols[] = {TesselProtocol::TCP, TesselProtocol::QUIC, TesselProtocol::TLS,
                                         TesselProtocol::H2};

template <class Internal, size_t N>
Internal valueAt(const Internal (&table)[N], int32_t index) {
    return table[static_cast<size_t>(index) < N ? index : 0];
}

template <class Public, class Internal, size_t N>
Public indexOf(const Internal (&table)[N], Internal value) {
    const Internal* found = std::ranges::find(table, value);
    return static_cast<Public>(found == std::end(table) ? 0 : found - table);
}

// Codes that have their class, though nothing in this library reports them. They are named after it.
enum ReservedCode : int32_t {
    kReservedGeneral = -30001,
    kReservedSetUpA = -100001,
    kReservedSetUpB = -100002,
    kReservedDnsA = -100010,
    kReservedDnsB = -499798,
    kReservedNetworkA = -499892,
    kReservedNetworkB = -499895,
    kReservedDemuxA = -499971,
    kReservedDemuxB = -499975,
    kReservedDemuxC = -499983,
    kReservedStream = -499984,
    kReservedRenderA = -499990,
    kReservedRenderB = -499992,
    kReservedDecode = -499997,
};

const struct {
    OrvaneErrorCode errorClass;
    std::initializer_list<int32_t> codes;
} kErrorClasses[] = {
    {OrvaneErrorCodeSetUp, {error::kUrlIsNull, error::kUrlTooShort, kReservedSetUpA, kReservedSetUpB}},
    {OrvaneErrorCodeStream, {TesselErrorRecord::kStreamDryUp, kReservedStream}},
    {OrvaneErrorCodeDNS, {error::kNameNotResolved, kReservedDnsA, kReservedDnsB}},
    {OrvaneErrorCodeNetwork,
     {error::kHttpUnauthorized, error::kHttpForbidden, error::kHttpNotFound, error::kHttpOtherClientError,
      error::kHttpServerError, error::kHttpContentTypeInvalid, TesselErrorRecord::kLocalDnsEmpty,
      kReservedNetworkA, kReservedNetworkB}},
    {OrvaneErrorCodeDemux,
     {error::kProtocolNotFound, error::kDemuxerNotFound, error::kInvalidData, kReservedDemuxA,
      kReservedDemuxB, kReservedDemuxC}},
    {OrvaneErrorCodeDecode,
     {error::kDecoderNotFound, error::kSettingDecoderFailed, error::kStartFailed,
      error::kAudioDecoderOpenFailed, error::kAudioDecodeFailed, error::kVideoDecodeFailed, kReservedDecode}},
    {OrvaneErrorCodeRender, {kReservedRenderA, kReservedRenderB}},
    {OrvaneErrorCodeGeneral, {kReservedGeneral}},
};

}  // namespace

TesselResolution toInternal(OrvaneResolution resolution) { return valueAt(kResolutions, resolution); }
TesselFormat toInternal(OrvaneFormat format) { return valueAt(kFormats, format); }
TesselProtocol toInternal(OrvaneProtocol protocol) { return valueAt(kProtocols, protocol); }
OrvaneResolution toPublic(TesselResolution resolution) {
    return indexOf<OrvaneResolution>(kResolutions, resolution);
}
OrvaneFormat toPublic(TesselFormat format) { return indexOf<OrvaneFormat>(kFormats, format); }
OrvaneProtocol toPublic(TesselProtocol protocol) { return indexOf<OrvaneProtocol>(kProtocols, protocol); }

OrvaneErrorCode classifyPlayerError(int64_t engineCode) {
    for (const auto& [errorClass, codes] : kErrorClasses) {
        if (std::ranges::find(codes, engineCode) != codes.end()) return errorClass;
    }
    return OrvaneErrorCodeOther;
}

}  // namespace tesselplayer::orvane
