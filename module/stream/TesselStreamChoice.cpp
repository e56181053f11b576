#include "module/stream/TesselStreamChoice.h"

#include <algorithm>
#include <type_traits>

namespace tesselplayer::module {
namespace {

template <class T>
struct Name {
    T value;
    const char* text;
};

constexpr Name<TesselResolution> kResolutions[] = {
    {TesselResolution::ORIGIN, "origin"}, {TesselResolution::XUHD, "xuhd"}, {TesselResolution::UHD, "uhd"},
    {TesselResolution::FHD, "fhd"},       {TesselResolution::HD, "hd"},     {TesselResolution::SD, "sd"},
    {TesselResolution::MD, "md"},         {TesselResolution::LD, "ld"},     {TesselResolution::AO, "ao"},
};

constexpr Name<TesselFormat> kFormats[] = {
    {TesselFormat::FLV, "flv"},   {TesselFormat::BREVAN, "brevan"}, {TesselFormat::HLS, "hls"},
    {TesselFormat::RTMP, "rtmp"}, {TesselFormat::CMAF, "cmaf"},     {TesselFormat::MIRV, "mirv"},
    {TesselFormat::LIVE, "live"}, {TesselFormat::DRAVIK, "dravik"}, {TesselFormat::VANTEL, "vantel"},
};

constexpr Name<TesselProtocol> kProtocols[] = {
    {TesselProtocol::TCP, "tcp"},         {TesselProtocol::QUIC, "quic"}, {TesselProtocol::KESTR, "kestr"},
    {TesselProtocol::KCP, "kcp"},         {TesselProtocol::TLS, "tls"},   {TesselProtocol::H2, "h2"},
    {TesselProtocol::H2Q, "h2q"},         {TesselProtocol::H2QU, "h2qu"}, {TesselProtocol::UDPSDP, "udpsdp"},
    {TesselProtocol::QUICSDP, "quicsdp"},
};

constexpr Name<TesselProtocol> kSchemes[] = {
    {TesselProtocol::QUIC, "quorl"},  {TesselProtocol::KESTR, "quorl"},   {TesselProtocol::KCP, "httpk"},
    {TesselProtocol::TLS, "https"},   {TesselProtocol::H2, "strivo"},     {TesselProtocol::H2Q, "strivo"},
    {TesselProtocol::H2QU, "strivo"}, {TesselProtocol::UDPSDP, "webrtc"},
};

constexpr Name<int32_t> kAudioEffectTypes[] = {
    {1, "QUALITY"}, {2, "SPATIAL"}, {5, "VOICE_ENHANCE"}, {6, "OLD_FASHIONED"}, {7, "HEAVY_BASS"},
    {8, "THEATER"}, {9, "ACG"},     {10, "SLEEPY"},       {11, "MAX"},
};

constexpr Name<int32_t> kVideoCodecTypes[] = {
    {0, "h264"}, {1, "h265"}, {2, "aac"}, {33, "h266"}, {49, "h266"},
};

constexpr Name<int32_t> kCodecImpls[] = {
    {1, "iOSHardwareCodec"},      {2, "hardware_codec"},       {3, "ff_H264_codec"},
    {4, "ff_Hevrix_codec"},       {5, "Pq_Hevrix_codec"},      {6, "Rj_Hevrix_codec"},
    {7, "Rj_Vvrix_codec"},        {8, "cpp_Hevrix_codec"},     {9, "cpp_Vvrix_codec"},
    {4096, "aac_codec"},          {4097, "aac_latm_codec"},    {4099, "libfdk_aac_codec"},
    {4101, "win_hardware_codec"}, {4102, "oh_hardware_codec"},
};

constexpr Name<int32_t> kAacProfiles[] = {
    {0, "MAIN"}, {1, "LC"}, {2, "SSR"}, {3, "LTP"}, {4, "HE"}, {22, "LD"}, {28, "HE V2"}, {38, "ELD"},
};

template <class T, size_t N>
const char* textOf(const Name<T> (&names)[N], T value, const char* unknown) {
    const auto* name = std::ranges::find(names, value, &Name<T>::value);
    return name == std::end(names) ? unknown : name->text;
}

template <class T, size_t N>
T valueOf(const Name<T> (&names)[N], std::string_view text) {
    const auto* name = std::ranges::find(names, text, &Name<T>::text);
    return name == std::end(names) ? T::NONE : name->value;
}

}  // namespace

const char* resolutionToString(TesselResolution resolution) {
    return textOf(kResolutions, resolution, "none");
}
const char* levelToString(TesselLevel level) { return level == TesselLevel::BACKUP ? "backup" : "main"; }
const char* formatToString(TesselFormat format) { return textOf(kFormats, format, "none"); }
const char* protocolToString(TesselProtocol protocol) { return textOf(kProtocols, protocol, "tcp"); }

TesselResolution resolutionFromString(std::string_view text) { return valueOf(kResolutions, text); }
TesselFormat formatFromString(std::string_view text) {
    const TesselFormat format = valueOf(kFormats, text);
    return format == TesselFormat::BREVAN ? TesselFormat::NONE : format;
}
TesselProtocol protocolFromString(std::string_view text) { return valueOf(kProtocols, text); }

std::string protocolToScheme(TesselProtocol protocol) { return textOf(kSchemes, protocol, "http"); }
bool isH2Protocol(TesselProtocol protocol) {
    return protocol == TesselProtocol::H2 || protocol == TesselProtocol::H2Q ||
           protocol == TesselProtocol::H2QU;
}

std::string audioEffectTypeToString(int32_t type) { return textOf(kAudioEffectTypes, type, "INVALID"); }
std::string videoCodecTypeToString(int32_t type) { return textOf(kVideoCodecTypes, type, "none"); }
std::string codecImplToString(int32_t id) { return textOf(kCodecImpls, id, "none_codec"); }
std::string aacProfileToString(int32_t profile) { return textOf(kAacProfiles, profile, "UNKNOWN"); }

}  // namespace tesselplayer::module
