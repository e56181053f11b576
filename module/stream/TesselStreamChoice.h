// What is chosen before every open (resolution, line, format and protocol) and the names of these choices and
// of some of the engine's numbers. The values are those that the host and the reports use.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace tesselplayer::module {

enum class TesselResolution : int32_t { NONE, ORIGIN, XUHD, UHD, FHD, HD, SD, MD, LD, AO };
enum class TesselLevel : int32_t { NONE, MAIN, BACKUP };
enum class TesselFormat : int32_t { NONE, FLV, BREVAN, HLS, RTMP, CMAF, MIRV, DRAVIK, LIVE, VANTEL };
enum class TesselProtocol : int32_t { NONE, TCP, QUIC, KESTR, KCP, TLS, H2, H2Q, H2QU, UDPSDP, QUICSDP };

// From the best picture to sound only; ld counts more than md.
inline constexpr std::array kResolutionQualityOrder = {
    TesselResolution::ORIGIN, TesselResolution::XUHD, TesselResolution::UHD,
    TesselResolution::FHD,    TesselResolution::HD,   TesselResolution::SD,
    TesselResolution::LD,     TesselResolution::MD,   TesselResolution::AO,
};

// An unknown value reads "none", as a level "main" and as a protocol "tcp".
const char* resolutionToString(TesselResolution resolution);
const char* levelToString(TesselLevel level);
const char* formatToString(TesselFormat format);
const char* protocolToString(TesselProtocol protocol);

// An unknown text gives NONE. So does "brevan": nobody may ask for that format by name.
TesselResolution resolutionFromString(std::string_view text);
TesselFormat formatFromString(std::string_view text);
TesselProtocol protocolFromString(std::string_view text);

std::string protocolToScheme(TesselProtocol protocol);  // "http" unless the protocol has a scheme of its own
bool isH2Protocol(TesselProtocol protocol);

std::string audioEffectTypeToString(int32_t type);
std::string videoCodecTypeToString(int32_t type);
std::string codecImplToString(int32_t id);
std::string aacProfileToString(int32_t profile);

}  // namespace tesselplayer::module
