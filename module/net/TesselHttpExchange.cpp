/*
 * Performs one exchange and blocks until it is over: run() turns the struct's fields into stream
 * settings, opens a platform stream and builds a Response from what came back, or gives nothing.
 * The text of the headers arrives through an observer while the stream opens, and readHead() takes
 * it apart afterwards. One interrupter carries the total timeout and is handed to the stream, so
 * the same limit spans the opening and the reading of the body.
 */
#include "module/net/TesselHttpExchange.h"

#include "core/base/TesselUtils.h"
#include "platform/broken_pipe.h"
#include "platform/http_stream.h"
#include "platform/library_call.h"

namespace tesselplayer::module {

namespace {

using base::TesselURL;
using base::TesselUtils;

constexpr size_t kMaxReasonBytes = 1024;

// User and password are meant as they stand, whatever looks escaped in them.
std::string addressOf(TesselURL url) {
    url.user = TesselURL::escape(url.user);
    url.password = TesselURL::escape(url.password);
    // An empty path becomes "/", and the "?" appears only with a query: no path and the query a=1
    // give "/?a=1" after the origin.
    return url.origin() + TesselURL::escapeForRequest((url.path.empty() ? "/" : url.path) +
                                                      (url.query.empty() ? "" : "?") + url.query);
}

struct HeadKeeper final : platform::HttpObserver {
    void onHttpStep(Step step, const std::string& text) override {
        if (step == Step::kHeadersRead) head = text;
    }
    void onHttpBytes(size_t) override {}

    std::string head;  // of the last answer, after those of interim ones
};

TesselHttpExchange::Response readHead(const std::string& text) {
    TesselHttpExchange::Response response;
    for (std::string_view line : TesselUtils::split(text, "\n")) {
        TesselUtils::trimView(line);
        if (line.starts_with("HTTP/")) {
            // The reason follows the second space: "Not Found" in "HTTP/1.1 404 Not Found".
            // Without a second one, as in "HTTP/2 200", it is empty.
            const size_t reason = line.find(' ', line.find(' ') + 1);
            response.reason = reason == line.npos ? "" : line.substr(reason + 1);
            // A further status line begins another answer, so the headers gathered before it are
            // dropped.
            response.headers.clear();
        } else if (const size_t colon = line.find(':'); colon != line.npos) {
            std::string_view value = line.substr(colon + 1);
            response.headers.emplace_back(line.substr(0, colon), TesselUtils::trimView(value));
        }
    }
    return response;
}

}  // namespace

bool TesselHttpExchange::supports(const TesselURL& url) {
    return url.isValid() && (TesselUtils::equalsIgnoreCase(url.scheme, "https") ||
                             TesselUtils::equalsIgnoreCase(url.scheme, "http"));
}

std::optional<TesselHttpExchange::Response> TesselHttpExchange::run(const TesselURL& url) const {
    const platform::BrokenPipeGuard guard;  // the TLS library writes without MSG_NOSIGNAL
    platform::Interrupter interrupter;
    interrupter.setAfter(totalTimeout);
    // For the whole exchange: a stream that the process's end surprises waits to be interrupted.
    const platform::LibraryCall call([&] { interrupter.set(); });
    if (!call) return {};

    platform::HttpSettings settings;
    settings.origin = addressOf(url);
    if (method == "POST") settings.post = body;
    settings.headers = {"Connection: close", "Expect:"};
    const auto addHeader = [&](const std::string& name, const std::string& value) {
        // A header whose value has control bytes is left out without a word, as a line break would
        // end it and begin another.
        if (!TesselUtils::hasControlBytes(value)) settings.headers.push_back(name + ": " + value);
    };
    if (!host.empty()) addHeader("Host", host);
    for (const auto& [name, value] : headers) addHeader(name, value);
    settings.followsRedirects = false;
    settings.asksForCompressed = true;
    settings.resolveTimeout = settings.timeout = stepTimeout;

    // Declared before the stream, so that it outlives the stream that reports to it.
    HeadKeeper keeper;
    platform::HttpStream stream(settings, interrupter, keeper);
    stream.open(settings.origin);
    Response response = readHead(keeper.head);
    response.status = static_cast<int32_t>(stream.status());
    if (response.status == 0 || response.reason.size() > kMaxReasonBytes) return {};
    if (response.status != kOk) return response;

    uint8_t bytes[16 << 10];
    while (const int64_t count = stream.read(bytes)) {
        // The sign is checked first because the sum is unsigned. A body of exactly maxBodyBytes
        // passes; one byte more discards the whole response, as a failed read does.
        if (count < 0 || response.body.size() + count > maxBodyBytes) return {};
        response.body.append(bytes, bytes + count);
    }
    return response;
}

}  // namespace tesselplayer::module
