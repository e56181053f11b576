#include "platform/curl_setup.h"

#include <cstdlib>

namespace platform {

CurlEasy makeCurlEasy() {
    const LibraryCall call;
    if (!call) return nullptr;
    [[maybe_unused]] static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    CurlEasy easy(curl_easy_init());
    if (!easy) return nullptr;
    curl_easy_setopt(easy.get(), CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy.get(), CURLOPT_QUICK_EXIT, 1L);
    // libcurl leaves OpenSSL's variables to its caller.
    if (const char* file = secure_getenv("SSL_CERT_FILE")) curl_easy_setopt(easy.get(), CURLOPT_CAINFO, file);
    if (const char* folder = secure_getenv("SSL_CERT_DIR"))
        curl_easy_setopt(easy.get(), CURLOPT_CAPATH, folder);
    return easy;
}

}  // namespace platform
