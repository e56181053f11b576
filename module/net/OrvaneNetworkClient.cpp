// The library's own HTTP client. It keeps no state and answers inside the call.
#include "api/include/OrvaneNetworkClient.h"

#include "core/base/TesselLogLine.h"
#include "module/net/TesselHttpExchange.h"
#include "module/stream/TesselSecrets.h"
#include "platform/library_call.h"

namespace tesselplayer::orvane {

namespace {

using base::TesselURL;
using module::TesselHttpExchange;

class OrvaneNetworkClientImpl final : public OrvaneNetworkClient {
public:
    void doRequest(const char* url, const char* host, Callback* callback, void* userData) override {
        TesselHttpExchange exchange;
        exchange.host = textOf(host);
        exchange.headers = {{"Content-Type", "application/json"}, {"Accept-Encoding", "gzip,br,deflate"}};
        perform(exchange, textOf(url), callback, userData);
    }

    void doPost(const char* url, const char* host, const char* body, Callback* callback,
                void* userData) override {
        TesselHttpExchange exchange;
        exchange.method = "POST";
        exchange.host = textOf(host);
        exchange.headers = {{"Content-Type", "application/json; charset=utf-8"}};
        exchange.body = textOf(body);
        perform(exchange, textOf(url), callback, userData);
    }

private:
    static constexpr int32_t kNoResponse = -1;

    static std::string textOf(const char* text) { return text ? text : ""; }

    void perform(const TesselHttpExchange& exchange, const std::string& url, Callback* callback,
                 void* userData) const {
        const auto fail = [&](int32_t status, const std::string& message) {
            if (callback) callback->onNetworkClientError(status, message.c_str(), userData);
        };
        const TesselURL parsed(url);
        if (!TesselHttpExchange::supports(parsed)) {
            TESSEL_LOGE(this, "invalid request url: %s",
                        TesselURL::withoutCredentials(parsed.origin()).c_str());
            return fail(kNoResponse, "invalid request url");
        }

        const bool isPost = exchange.method == "POST";
        const char* verb = isPost ? "post" : "get";
        const auto response = exchange.run(parsed);
        // A host whose process ends has lost its static objects, and perhaps the callback.
        const platform::LibraryCall call;
        if (!call) return;
        if (!response || response->status != TesselHttpExchange::kOk) {
            TESSEL_LOGE(this, "%s '%s' fail", verb, TesselURL::withoutCredentials(url).c_str());
            return response ? fail(response->status, response->reason) : fail(kNoResponse, "network error");
        }

        if (response->body.empty()) TESSEL_LOGW(this, "No response received.");
        TESSEL_LOGD(this, "%s '%s' success", verb, TesselURL::withoutCredentials(url).c_str());
        if (isPost) TESSEL_LOGD(this, "response body: %s", module::jsonForLog(response->body).c_str());
        if (!callback) return;
        std::string headers;
        for (const auto& [name, value] : response->headers)
            headers += name + ": " + value + (isPost ? "\n" : "\r\n");
        callback->onNetworkClientSuccess(response->status, headers.c_str(), response->body.c_str(), userData);
    }
};

}  // namespace

OrvaneNetworkClient* OrvaneNetworkClient::defaultNetworkClient() {
    platform::prepareExit();
    return new OrvaneNetworkClientImpl;
}

}  // namespace tesselplayer::orvane
