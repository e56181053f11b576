/*
 * Translates failures from two sources, the media library's return codes and the platform's HTTP
 * stream, into one set of engine error numbers. Both public functions are stateless lookups, and
 * they agree where they overlap: a 404 gives kHttpNotFound whichever source reports it.
 */
#include "engine/demux/FFErrorMap.h"

#include "runtime/engine/AVNumbers.h"

extern "C" {
#include <libavutil/error.h>
}

namespace com::zq::qxm::player {

namespace {

// The four statuses with a code of their own must be picked out first, since the range checks
// below would lump them together with the rest.
int32_t mapHttpStatus(long status) {
    constexpr long kBadRequest = 400, kUnauthorized = 401, kForbidden = 403, kNotFound = 404,
                   kServerError = 500;
    switch (status) {
        case kBadRequest:
            return error::kHttpBadRequest;
        case kUnauthorized:
            return error::kHttpUnauthorized;
        case kForbidden:
            return error::kHttpForbidden;
        case kNotFound:
            return error::kHttpNotFound;
    }
    if (status < kBadRequest) return error::kHttpTooManyRedirects;  // a redirect that leads nowhere
    // Here the status is at least 400, so 416 gives kHttpOtherClientError, while 503 and anything
    // higher give kHttpServerError.
    return status < kServerError ? error::kHttpOtherClientError : error::kHttpServerError;
}

}  // namespace

int32_t mapFFErrorCode(int libraryError) {
    switch (libraryError) {
        case AVERROR_HTTP_BAD_REQUEST:
            return error::kHttpBadRequest;
        case AVERROR_HTTP_UNAUTHORIZED:
            return error::kHttpUnauthorized;
        case AVERROR_HTTP_FORBIDDEN:
            return error::kHttpForbidden;
        case AVERROR_HTTP_NOT_FOUND:
            return error::kHttpNotFound;
        case AVERROR_HTTP_OTHER_4XX:
            return error::kHttpOtherClientError;
        case AVERROR_HTTP_SERVER_ERROR:
            return error::kHttpServerError;
        case AVERROR(ECONNREFUSED):
        case AVERROR(EHOSTUNREACH):
        case AVERROR(ENETUNREACH):
        case AVERROR(EPIPE):
            return error::kSendFailed;
        case AVERROR(ECONNRESET):
        case AVERROR(EIO):
            return error::kReceiveFailed;
        case AVERROR(ETIMEDOUT):
            return error::kReadTimeout;
        default:
            // Codes without a case pass through unchanged, so callers can also get raw library
            // values such as AVERROR_EXIT.
            return libraryError;  // such as error::kInvalidData and error::kProtocolNotFound
    }
}

// The status counts only for kStatus; with the other failures it is ignored.
int32_t mapHttpFailure(platform::HttpFailure failure, long status) {
    using enum platform::HttpFailure;
    switch (failure) {
        case kNone:
            return 0;
        case kInterrupted:
            return AVERROR_EXIT;
        case kBadAddress:
            return error::kProtocolNotFound;
        case kNameNotResolved:
            return error::kNameNotResolved;
        case kConnect:
            return error::kSendFailed;
        case kReceive:
            return error::kReceiveFailed;
        case kTimeout:
            return error::kReadTimeout;
        case kTooManyRedirects:
            return error::kHttpTooManyRedirects;
        case kStatus:
            return mapHttpStatus(status);
    }
    // Reached only by a value that matches no case above; without it the function would end
    // without a result.
    return error::kReceiveFailed;
}

}  // namespace com::zq::qxm::player
