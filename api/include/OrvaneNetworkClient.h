// The HTTP client that the library sends its own requests with. A host that has one can supply it.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace tesselplayer::orvane {

// Texts are valid during the call only.
class ORVANE_EXPORT OrvaneNetworkClient {
public:
    class ORVANE_EXPORT Callback {
    public:
        virtual ~Callback() = default;
        virtual void onNetworkClientSuccess(int32_t status, const char* headers, const char* body,
                                            void* userData) = 0;
        virtual void onNetworkClientError(int32_t status, const char* message, void* userData) = 0;
    };

    // A new client of the library's own, for the caller to delete. It answers inside the call, checks TLS
    // peers against the system's certificates and follows no redirect; only status 200 is a success. It gives
    // up after 5 s of silence, 10 s in all or 1 MiB of body. Any number of threads may share it.
    static OrvaneNetworkClient* defaultNetworkClient();

    virtual ~OrvaneNetworkClient() = default;

    // Each request leads to exactly one call of its callback, if there is one, with the userData given here.
    // A host goes into the header "Host"; it may be null.
    virtual void doRequest(const char* url, const char* host, Callback* callback, void* userData) = 0;
    virtual void doPost(const char* url, const char* host, const char* body, Callback* callback,
                        void* userData) = 0;
};

}  // namespace tesselplayer::orvane
