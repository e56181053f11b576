/*
 * Keeps the addresses of each host and hands them out, blocking only as far as the caller allows.
 * Lookups run without the lock, on a detached thread, the caller's or the looper's, and are
 * counted by host in mUnderWay. They end in resolveNow(), which stores the result, takes the count
 * back and wakes the waiters in gets(). Automatic renewals are delayed messages that the looper
 * handles one at a time. Methods ending in _l expect the mutex to be held.
 */
#include "module/net/TesselLocalDNSHelp.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <cinttypes>

#include "core/base/TesselCppLooper.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "platform/host_connection.h"
#include "platform/per_process.h"
#include "platform/thread.h"

namespace tesselplayer::module {

namespace {

constexpr int64_t kExpireMs = 600000;
// A little less than the lifetime, 599500 ms against 600000, so that an automatic renewal begins
// before the entry expires.
constexpr int64_t kUpdateEveryMs = kExpireMs - 500;
constexpr int64_t kUpdateWhileUsedMs = 1800000;
constexpr int64_t kLookAtWishEveryMs = 20;

std::vector<base::TesselInetAddress> resolveWithSystem(const std::string& host) {
    platform::askNameServersEverySecond();
    int32_t error = 0;
    auto addresses = base::TesselInetAddress::resolve(host, static_cast<int32_t>(NetFamily::OTHER), &error);
    // resolveNow() takes an empty list for a failure, so nothing that came along with an error is
    // kept.
    if (error != 0) addresses.clear();
    return addresses;
}

}  // namespace

TesselLocalDNSHelp& TesselLocalDNSHelp::getInstance() {
    const platform::HostWaits untilItIsThere;
    return platform::onePerProcess<[] {
        return new TesselLocalDNSHelp({resolveWithSystem, base::TesselTime::nowMs, kUpdateEveryMs});
    }>();
}

TesselLocalDNSHelp::TesselLocalDNSHelp(System system)
    : mSystem(std::move(system)),
      mLooper(std::make_shared<base::TesselCppLooper>("Vq.DNS")),
      mHandler(std::make_shared<base::TesselHandler>(mLooper, static_cast<Callback*>(this), "DNSHelp")) {}

TesselLocalDNSHelp::~TesselLocalDNSHelp() {
    std::unique_lock lock(mMutex);
    // Detached threads use this object until their count is gone. A lookup that was posted for
    // want of a thread is counted too, so the handler has to keep working until this wait is over.
    mResolved.wait(lock, [this] { return mUnderWay.empty(); });
    lock.unlock();
    mHandler->close();
    mHandler->removeCallbacksAndMessages(true);
}

std::vector<std::string> TesselLocalDNSHelp::gets(const std::string& host, NetFamily family,
                                                  int64_t timeoutMs, const std::function<bool()>& isWanted) {
    std::unique_lock lock(mMutex);
    if (const auto entry = mCache.find(host); entry != mCache.end()) {
        const int64_t ageMs = mSystem.nowMs() - entry->second.updatedMs;
        if (ageMs <= kExpireMs) return read_l(host, family);
        TESSEL_LOGD(this, "ip expired, host: %s, expiredMs: %" PRId64, host.c_str(), ageMs);
        resolveLater_l(host, false);
        // The flag still tells of the previous renewal, since the new one needs the mutex to
        // report. After a success the caller goes on to wait for the new addresses.
        if (entry->second.renewalHasFailed) return read_l(host, family);
    } else if (!mUnderWay.contains(host)) {
        // Nothing would end a wait here, so even kWaitForever gets an empty answer at once.
        TESSEL_LOGD(this, "current host not match, host: %s", host.c_str());
        return {};
    }

    if (timeoutMs == 0) return {};
    const auto hasEnded = [&] { return !mUnderWay.contains(host); };
    // Waits in slices to look at isWanted in between: 50 ms become 20, 20 and 10. The mutex is
    // free meanwhile and the entry may go, so read_l() looks the host up again.
    int64_t leftMs = timeoutMs == kWaitForever ? INT64_MAX : timeoutMs;
    for (; !hasEnded() && leftMs > 0 && isWanted(); leftMs -= kLookAtWishEveryMs)
        mResolved.wait_for(lock, std::chrono::milliseconds(std::min(leftMs, kLookAtWishEveryMs)), hasEnded);
    if (hasEnded()) return read_l(host, family);
    TESSEL_LOGD(this, "wait dns timeout, host: %s", host.c_str());
    return {};
}

std::string TesselLocalDNSHelp::get(const std::string& host, NetFamily family, int64_t timeoutMs) {
    const auto ips = gets(host, family, timeoutMs);
    return ips.empty() ? "" : ips.front();
}

std::string TesselLocalDNSHelp::getIp(const std::string& host, bool autoUpdate) {
    // A hit returns before autoUpdate is looked at. The timeout of 0 means that a lookup under way
    // isn't joined; this thread makes its own.
    if (std::string ip = get(host, NetFamily::IPV4, 0); !ip.empty()) return ip;
    std::unique_lock lock(mMutex);
    // A count and not a flag, because a background lookup of the same host may be running: the
    // host stays marked until both have ended.
    ++mUnderWay[host];
    lock.unlock();
    resolveNow(host, autoUpdate);
    lock.lock();
    const auto ips = read_l(host, NetFamily::IPV4);
    return ips.empty() ? "" : ips.front();
}

void TesselLocalDNSHelp::preResolve(const std::string& host, bool autoUpdate) {
    std::lock_guard lock(mMutex);
    if (!mCache.contains(host)) resolveLater_l(host, autoUpdate);
}

bool TesselLocalDNSHelp::contains(const std::string& host) const {
    std::lock_guard lock(mMutex);
    return mCache.contains(host);
}

bool TesselLocalDNSHelp::isResolving(const std::string& host) const {
    std::lock_guard lock(mMutex);
    return mUnderWay.contains(host);
}

void TesselLocalDNSHelp::remove(const std::string& host) {
    std::lock_guard lock(mMutex);
    mCache.erase(host);
}

std::vector<std::string> TesselLocalDNSHelp::read_l(const std::string& host, NetFamily family) {
    assert(mMutex.isHeld());
    const auto entry = mCache.find(host);
    if (entry == mCache.end()) return {};
    // Reading counts as use and keeps the automatic renewals going, even when no address of the
    // family is found.
    entry->second.lastUsedMs = mSystem.nowMs();
    std::vector<std::string> ips;
    for (const auto& address : entry->second.addresses)
        if (family == (address.isIPv4() ? NetFamily::IPV4 : NetFamily::IPV6)) ips.push_back(address.ip);
    return ips;
}

void TesselLocalDNSHelp::resolveLater_l(const std::string& host, bool autoUpdate) {
    assert(mMutex.isHeld());
    // A host that is already counted gets no second background lookup.
    if (!mUnderWay.try_emplace(host, 1).second) return;
    const auto resolve = [this, host, autoUpdate] { resolveNow(host, autoUpdate); };
    // Each on a thread of its own: one that nobody answers takes many seconds.
    const bool hasThread = platform::startDetachedThread([resolve] {
        platform::setCurrentThreadName("name lookup");
        resolve();
    });
    // The count is already taken, so the lookup must run somewhere, or waiters and the destructor
    // would wait for ever.
    if (!hasThread) mHandler->post(resolve);
}

// Ends a resolution that the caller has counted in mUnderWay.
void TesselLocalDNSHelp::resolveNow(const std::string& host, bool autoUpdate) {
    auto addresses = mSystem.resolve(host);
    std::lock_guard lock(mMutex);
    // A failure leaves the old addresses and their time alone: the entry stays expired, and the
    // next request for it tries again. An unknown host gets no entry.
    if (const auto old = mCache.find(host); old != mCache.end())
        old->second.renewalHasFailed = addresses.empty();
    if (!addresses.empty()) {
        const auto [entry, isNew] = mCache.try_emplace(host);
        entry->second.addresses = std::move(addresses);
        entry->second.updatedMs = mSystem.nowMs();
        // A renewal doesn't count as use, or automatic renewals would keep themselves going for
        // ever.
        if (isNew) entry->second.lastUsedMs = entry->second.updatedMs;
    }
    if (autoUpdate) scheduleUpdate(host);
    if (--mUnderWay[host] == 0) mUnderWay.erase(host);
    // Under the lock, so that a destructor waiting for the last count can't destroy the condition
    // while it is still in use here.
    mResolved.notify_all();
}

void TesselLocalDNSHelp::scheduleUpdate(const std::string& host) {
    const auto what = static_cast<int32_t>(base::TesselUtils::hashString(host) & INT32_MAX);
    // Replaces the renewal that is pending for this host, so that repeated lookups don't pile up
    // messages.
    mHandler->removeMessages(what);
    mHandler->postMessageDelayed(mHandler->obtainMessage(what, 0, 0, std::make_shared<std::string>(host)),
                                 mSystem.updateEveryMs);
}

void TesselLocalDNSHelp::handleMessage(const base::TesselMessage& message) {
    const auto& host = *static_cast<const std::string*>(message.obj().get());
    std::unique_lock lock(mMutex);
    const auto entry = mCache.find(host);
    // Returning without a new message ends the chain of renewals, for a removed host as well. An
    // idle time of exactly 1800000 ms still renews.
    if (entry == mCache.end() || mSystem.nowMs() - entry->second.lastUsedMs > kUpdateWhileUsedMs) return;
    TESSEL_LOGD(this, "auto update, host: %s", host.c_str());
    ++mUnderWay[host];
    lock.unlock();
    resolveNow(host, true);  // one after another: nobody waits for these, and there may be thousands
}

}  // namespace tesselplayer::module
