// The engine's error codes.
#pragma once

#include <cstdint>

namespace com::zq::qxm::error {

// clang-format off
enum : int32_t {
    kRtcHardwareDecodeFailed = -499564,
    kRtcFatal = -499597,  // real-time streams are avoided from then on
    kWriteTimeout = -499792,
    kReadTimeout = -499793,
    kReceiveFailed = -499794,  // also a body that was cut short
    kSendFailed = -499795,  // also a failed connect or TLS handshake
    kNameNotResolved = -499799,
    kHttpTooManyRedirects = -499890,
    kHttpContentTypeInvalid = -499891,
    kHttpServerError = -499893,
    kHttpOtherClientError = -499894,
    kHttpNotFound = -499896,
    kHttpForbidden = -499897,
    kHttpUnauthorized = -499898,
    kHttpBadRequest = -499899,
    kDecoderFailed = -499963,  // neither in opening nor in decoding
    kVideoDecodeFailed = -499977,
    kAudioDecodeFailed = -499978,
    kAudioFilterFailed = -499979,
    kAudioDecoderOpenFailed = -499981,
    kBufferingTimeout = -499982,
    kDamagedStream = -499985,
    kUrlIsNotMp4 = -499986,
    kUrlTooShort = -499987,
    kUrlIsNull = -499988,
    kOpenDeviceFailed = -499989,
    kSettingOutletFailed = -499994,
    kSettingGraphFailed = -499995,
    kStartFailed = -499996,  // the pipeline could not be opened or started
    kSettingDecoderFailed = -499998,
    kLibraryHttpUnauthorized = -825242872,  // FFmpeg's own code for 401
    kInvalidData = -1094995529,  // no known format at open
    kDecoderNotFound = -1128613112,
    kDemuxerNotFound = -1296385272,
    kProtocolNotFound = -1330794744,
};
// clang-format on

}  // namespace com::zq::qxm::error
