#include "module/net/TesselNodeRedirect.h"

#include <algorithm>
#include <chrono>
#include <cinttypes>
#include <future>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselURL.h"
#include "core/base/TesselUtils.h"
#include "core/json/TesselJSON.h"
#include "module/quality/TesselReportText.h"
#include "module/stream/TesselSecrets.h"
#include "platform/library_call.h"
#include "platform/thread.h"

namespace tesselplayer::module {

namespace {

using base::TesselURL;

constexpr size_t kMaxEntries = 50;
constexpr std::chrono::seconds kLongestWait(1);
constexpr int32_t kDefaultTtlSeconds = 300;

std::string makeCacheKey(const std::string& url, const std::string& host) {
    const TesselURL parsed(url);
    std::string path = parsed.path;
    const size_t extension = path.find_last_of("./");
    if (extension != path.npos && path[extension] == '.') path.resize(extension);
    return (host.empty() ? parsed.host : host) + path;
}

}  // namespace

std::string TesselNodeRedirect::RedirectInfo::toString() const {
    return "{url = " + TesselURL::withoutCredentials(url) + ", ip = " + ip +
           ", port = " + std::to_string(port) + ", ttlMs = " + std::to_string(ttlMs) +
           ", newArgs = " + newArgs + ", useRedirectedIp = " + std::to_string(useRedirectedIp) + "}";
}

TesselNodeRedirect& TesselNodeRedirect::getInstance() {
    static auto& instance = *new TesselNodeRedirect;
    return instance;
}

bool TesselNodeRedirect::doPreRedirect(orvane::OrvaneNetworkClient* networkClient, const std::string& url,
                                       const std::string& host) {
    TESSEL_LOGD(this, "doPreRedirect client = %p, url = %s, host = %s", static_cast<void*>(networkClient),
                TesselURL::withoutCredentials(url).c_str(), host.c_str());
    if (!networkClient) {
        TESSEL_LOGE(this, "networkClient is null");
        return false;
    }
    TesselURL request(url);
    if (!request.isValid()) {
        TESSEL_LOGW(this, "invalid URL: %s", TesselURL::withoutCredentials(url).c_str());
        return false;
    }
    base::TesselURLManager::appendQuery(request, {{"cdn_type", "dispatch"}});
    const std::string authority = host + (request.port.empty() ? "" : ':' + request.port);
    platform::callHost([&] {
        networkClient->doRequest(request.toString(true, true, true).c_str(),
                                 host.empty() ? nullptr : authority.c_str(), this,
                                 rememberAskedHost(host.empty() ? request.host : host));
    });
    return true;
}

void TesselNodeRedirect::askAhead(std::shared_ptr<orvane::OrvaneNetworkClient> client, const std::string& url,
                                  const std::string& host) {
    const std::string key = makeCacheKey(url, host);
    const auto end = [this, key] {
        std::lock_guard lock(mMutex);
        mUnderWay.erase(key);
    };
    {
        std::lock_guard lock(mMutex);
        if (!mUnderWay.insert(key).second) return;  // whoever asked has waited
    }
    const auto answered = std::make_shared<std::promise<void>>();
    const bool isAsked =
        platform::startDetachedThread([this, client = std::move(client), url, host, end, answered]() mutable {
            platform::setCurrentThreadName("pre-redirect");
            doPreRedirect(client.get(), url, host);
            client.reset();  // it is the host's, who must not find it in use later than need be
            end();
            answered->set_value();
        });
    isAsked ? static_cast<void>(answered->get_future().wait_for(kLongestWait)) : end();
}

void* TesselNodeRedirect::rememberAskedHost(const std::string& host) {
    std::lock_guard lock(mMutex);
    return const_cast<std::string*>(&*mAskedHosts.insert(host).first);
}

void TesselNodeRedirect::onNetworkClientSuccess(int32_t, const char*, const char* body, void* askedHost) {
    if (!body || !askedHost) {
        TESSEL_LOGE(this, "response is null");
        return;
    }
    const base::TesselJSONObject answers(body);
    if (answers.empty()) {
        TESSEL_LOGE(this, "Failed to parse response: %s",
                    base::TesselJSONObject::describeFault(body).c_str());
        return;
    }
    TESSEL_LOGD(this, "response: %s", textForLog(answers.toString()).c_str());
    const auto& host = *static_cast<const std::string*>(askedHost);
    for (const std::string& url : answers.keys()) {
        TESSEL_LOGD(this, "url: %s", textForLog(url).c_str());
        if (!base::TesselUtils::equalsIgnoreCase(TesselURL(url).host, host)) {
            // It would lead the plays of that host, with their cookies, to a server of this one's choice.
            TESSEL_LOGW(this, "%s doesn't speak for this host", host.c_str());
            continue;
        }
        const base::TesselJSONObject answer = answers.optJSONObject(url);
        RedirectInfo info{.url = url,
                          .ip = unlessLong(answer.optString("ip", "")),
                          .port = answer.optInt("port", kDefaultPort),
                          .ttlMs = int64_t{answer.optInt("ttl", kDefaultTtlSeconds)} * 1000,
                          .newArgs = answer.optString("new_args", "")};
        // The request and every event would repeat them.
        if (info.newArgs.size() > kLongestReportText) info = {.url = url};
        const bool redirect = answer.has("redirect") ? answer.optBool("redirect", false)
                                                     : !info.ip.empty() && !info.newArgs.empty();
        if (redirect && (info.port < 1 || info.port > UINT16_MAX)) info.port = kDefaultPort;
        if (redirect && info.ttlMs < 1) info.ttlMs = kDefaultTtlSeconds * 1000;
        store({makeCacheKey(url, host), std::move(info), base::TesselTime::nowMs(), redirect});
    }
}

void TesselNodeRedirect::onNetworkClientError(int32_t status, const char* message, void*) {
    TESSEL_LOGE(this, "errorCode: %d, errorMsg: %s", status, textForLog(message ? message : "").c_str());
}

void TesselNodeRedirect::store(CacheEntry entry) {
    std::lock_guard lock(mMutex);
    mCache.remove_if([&](const CacheEntry& old) { return old.key == entry.key; });
    mCache.push_back(std::move(entry));
    if (mCache.size() > kMaxEntries) mCache.pop_front();
}

TesselNodeRedirect::RedirectInfo TesselNodeRedirect::getRedirectInfo(const std::string& url,
                                                                     const std::string& host,
                                                                     bool checkScheme, bool checkExtension,
                                                                     int64_t nowMs) const {
    const auto with = [](Outcome outcome, RedirectInfo info = {}) {
        info.useRedirectedIp = outcome;
        return info;
    };
    if (checkScheme && url.find("http:") == url.npos) return with(kNotHttp);
    if (checkExtension && url.find(".flv") == url.npos) return with(kNotFlv);

    const std::string key = makeCacheKey(url, host);
    std::lock_guard lock(mMutex);
    const auto entry = std::ranges::find(mCache, key, &CacheEntry::key);
    if (entry == mCache.end()) return with(kNoAnswer);
    if (!entry->redirect) return with(kNoRedirect, entry->info);
    if (entry->info.ip.empty()) return with(kNoIp, entry->info);
    const int64_t ageMs = nowMs - entry->storedAtMs;
    if (ageMs < entry->info.ttlMs) return with(kUsable, entry->info);
    TESSEL_LOGI(this, "TTL expired, url = %s, ttlMs = %" PRId64 ", cur ttlMs = %" PRId64,
                TesselURL::withoutCredentials(url).c_str(), entry->info.ttlMs, ageMs);
    return with(kExpired, entry->info);
}

bool TesselNodeRedirect::removeRedirectInfo(const std::string& url, const std::string& host) {
    const std::string key = makeCacheKey(url, host);
    std::lock_guard lock(mMutex);
    return mCache.remove_if([&](const CacheEntry& entry) { return entry.key == key; }) > 0;
}

}  // namespace tesselplayer::module
