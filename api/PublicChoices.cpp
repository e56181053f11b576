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
    return static_cast<Public>((std::ranges::find(table, value) - table) % N);
}

// The codes without a name are kept for hosts that sort errors by them; this engine never reports them.
const struct {
    OrvaneErrorCode errorClass;
    std::initializer_list<int32_t> codes;
} kErrorClasses[] = {
    {OrvaneErrorCodeSetUp, {error::kUrlIsNull, error::kUrlTooShort, -100002, -100001}},
    {OrvaneErrorCodeStream, {TesselErrorRecord::kStreamDryUp, -499984}},
    {OrvaneErrorCodeDNS, {error::kNameNotResolved, -499798, -100010}},
    {OrvaneErrorCodeNetwork,
     {error::kHttpUnauthorized, error::kHttpForbidden, error::kHttpNotFound, error::kHttpOtherClientError,
      error::kHttpServerError, error::kHttpContentTypeInvalid, TesselErrorRecord::kLocalDnsEmpty, -499895,
      -499892}},
    {OrvaneErrorCodeDemux,
     {error::kProtocolNotFound, error::kDemuxerNotFound, error::kInvalidData, -499983, -499975, -499971}},
    {OrvaneErrorCodeDecode,
     {error::kDecoderNotFound, error::kSettingDecoderFailed, error::kStartFailed,
      error::kAudioDecoderOpenFailed, error::kAudioDecodeFailed, error::kVideoDecodeFailed, -499997}},
    {OrvaneErrorCodeRender, {-499992, -499990}},
    {OrvaneErrorCodeGeneral, {-30001}},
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
