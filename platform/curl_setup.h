// What every user of libcurl in this library has in common.
#pragma once

#include <curl/curl.h>

#include <memory>

#include "platform/library_call.h"

namespace platform {

template <auto destroy>
struct CurlDeleter {
    void operator()(auto* object) const {
        if (const LibraryCall call; call) destroy(object);
    }
};
using CurlEasy = std::unique_ptr<CURL, CurlDeleter<curl_easy_cleanup>>;
using CurlList = std::unique_ptr<curl_slist, CurlDeleter<curl_slist_free_all>>;

// A handle that leaves the host its signals, doesn't wait for a name resolution that hangs, and trusts the
// system's certificates, or those that SSL_CERT_FILE and SSL_CERT_DIR name. Null when it can't be made.
CurlEasy makeCurlEasy();

}  // namespace platform
