#include "platform/beaconry.h"

#include <map>

#include "platform/broken_pipe.h"
#include "platform/curl_setup.h"
#include "platform/process_service.h"
#include "platform/record_queue.h"

namespace beaconry {

namespace {

using platform::RecordQueue;
using namespace std::chrono_literals;

constexpr long kConnectTimeoutMs = 3000;
constexpr long kRequestTimeoutMs = 8000;
constexpr int kAttempts = 3;
constexpr auto kPauseAfterFailure = 250ms;
constexpr long kFirstStatusOfNoSuccess = 300;

size_t ignoreAnswer(char*, size_t size, size_t count, void*) { return size * count; }

int checkCancelled(void* isCancelled, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return *static_cast<const std::atomic<bool>*>(isCancelled);
}

class Uploader {
public:
    Uploader(const std::string& address, RecordQueue::Log log)
        : mUrl(address.starts_with("http://") || address.starts_with("https://") ? address
                                                                                 : "https://" + address),
          mQueue(
              "Beaconry",
              [this](const auto& records, const auto& isCancelled) { return deliver(records, isCancelled); },
              std::move(log)) {}

    void push(std::string record) { mQueue.push(std::move(record)); }

private:
    std::string deliver(const RecordQueue::Records& records, const std::atomic<bool>& isCancelled) {
        std::string body;
        for (const char kind : {char(Kind::kCommonHeader), char(Kind::kStart), char(Kind::kHeaderRecord)})
            body += mOwed[kind];
        for (const std::string& record : records) body += record;

        std::string failure = post(body, isCancelled);
        for (int attempt = 1; attempt < kAttempts && !failure.empty() && !isCancelled; ++attempt) {
            std::this_thread::sleep_for(attempt * kPauseAfterFailure);
            failure = post(body, isCancelled);
        }
        if (failure.empty()) {
            mOwed.clear();
        } else {
            for (const std::string& record : records)
                if (record.front() != char(Kind::kEvent)) mOwed[record.front()] = record;
        }
        return failure;
    }

    std::string post(const std::string& body, const std::atomic<bool>& isCancelled) {
        CURL* curl = mCurl.get();
        if (!curl) return "no HTTP client";
        curl_easy_setopt(curl, CURLOPT_URL, mUrl.c_str());
        curl_easy_setopt(curl, CURLOPT_HTTPHEADER, mHeaders.get());
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body.data());
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
        curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, ignoreAnswer);
        curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, kConnectTimeoutMs);
        curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, kRequestTimeoutMs);
        curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
        curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, checkCancelled);
        curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &isCancelled);

        const platform::BrokenPipeGuard guard;
        if (const CURLcode result = curl_easy_perform(curl); result != CURLE_OK)
            return curl_easy_strerror(result);
        long status = 0;
        curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
        return status < kFirstStatusOfNoSuccess ? "" : "the receiver answers " + std::to_string(status);
    }

    struct Free {
        void operator()(CURL* curl) const {
            const platform::BrokenPipeGuard guard;  // closing a TLS connection writes
            curl_easy_cleanup(curl);
        }
    };

    const std::string mUrl;
    const platform::CurlList mHeaders{curl_slist_append(nullptr, "Content-Type: application/octet-stream")};
    const std::unique_ptr<CURL, Free> mCurl{platform::makeCurlEasy().release()};
    // By kind, the records of lost batches that say who is sending. Later events mean nothing without them.
    std::map<char, std::string> mOwed;
    RecordQueue mQueue;
};

using Library = platform::ProcessService<Uploader>;

}  // namespace

void BeaconryInit(const std::string& reportUrl, void (*log)(const std::string& line)) {
    // The uploader starts the TLS library before the service arranges its own end, so at exit that library is
    // still there when the last records leave.
    Library::start(std::make_shared<Uploader>(reportUrl, log));
}

void TickvaneSend(Kind kind, std::string_view bytes) {
    const auto uploader = Library::get();
    if (!uploader) return;
    std::string record(1, static_cast<char>(kind));
    appendVarint(record, bytes.size());
    uploader->push(std::move(record.append(bytes)));
}

void BeaconryDestroy() { Library::stop(); }

void appendVarint(std::string& bytes, uint64_t value) {
    constexpr uint64_t kMoreFollows = 0x80;
    for (; value >= kMoreFollows; value >>= 7) bytes += static_cast<char>(value | kMoreFollows);
    bytes += static_cast<char>(value);
}

}  // namespace beaconry
