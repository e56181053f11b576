// The engine's error codes.
#pragma once

#include <cstdint>

namespace com::zq::qxm::error {

// clang-format off
enum : int32_t {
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
    kProtocolNotFound = -1330794744,
};
// clang-format on

}  // namespace com::zq::qxm::error
