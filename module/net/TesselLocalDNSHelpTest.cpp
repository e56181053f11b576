/*
 * Tests the cache with resolvers and clocks of the tests' own, so that expiry needs no real
 * waiting; one test uses the process's instance instead. In the fixture a lookup blocks until
 * answer() hands it a list, which lets a test look at the state in between. A lookup that
 * shouldn't happen would find no answer and hang, so several steps prove that none was made.
 */
#include "module/net/TesselLocalDNSHelp.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <atomic>
#include <future>
#include <semaphore>
#include <thread>

namespace tesselplayer::module {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum NetFamily;
constexpr int64_t kForever = TesselLocalDNSHelp::kWaitForever;

// Each resolution waits for an answer from the test.
class LocalDNS : public testing::Test {
protected:
    // The list is written before the release that lets a lookup read it. The next call has to wait
    // until this answer has been taken.
    void answer(std::vector<std::string> ips) {
        mIps = std::move(ips);
        mAnswered.release();
    }

    std::vector<base::TesselInetAddress> resolve(const std::string& host) {
        mAnswered.acquire();
        std::vector<base::TesselInetAddress> addresses;
        for (const std::string& ip : mIps) addresses.push_back({host, ip});
        return addresses;
    }

    std::vector<std::string> mIps;
    std::counting_semaphore<> mAnswered{0};
    std::atomic<int64_t> mNowMs = 0;
    // Declared last and so destroyed first: its destructor waits for lookups that still use the
    // members above. The interval of nearly 25 days keeps automatic renewals out of these tests.
    TesselLocalDNSHelp mDns{{[this](const std::string& host) { return resolve(host); },
                             [this] { return mNowMs.load(); }, INT32_MAX}};
};

TEST_F(LocalDNS, WaitsOnlyForAResolutionThatIsUnderWay) {
    EXPECT_THAT(mDns.gets("a", IPV4, kForever), IsEmpty());

    mDns.preResolve("a", false);
    // Must not start a second lookup, for which there is no answer.
    mDns.preResolve("a", false);
    EXPECT_THAT(mDns.gets("a", IPV4, 0), IsEmpty());
    EXPECT_THAT(mDns.gets("a", IPV4, 5), IsEmpty());
    EXPECT_TRUE(mDns.isResolving("a"));
    answer({"::1", "192.0.2.1", "192.0.2.2"});
    // The largest timeout must not overflow on its way to the condition.
    EXPECT_THAT(mDns.gets("a", IPV4, INT64_MAX), ElementsAre("192.0.2.1", "192.0.2.2"));
    EXPECT_EQ(mDns.get("a", IPV6, 0), "::1");

    mDns.preResolve("b", false);
    auto waiter = std::async([&] { return mDns.gets("b", IPV4, kForever); });
    // Drops the cached entry but not the count, so the waiter stays until the lookup ends.
    mDns.remove("b");
    answer({});
    EXPECT_THAT(waiter.get(), IsEmpty());
    EXPECT_FALSE(mDns.isResolving("b"));
}

TEST_F(LocalDNS, KeepsRenewingAnOldAnswerAfterAFailure) {
    // Given in advance, because getIp() resolves on this very thread.
    answer({"192.0.2.1"});
    EXPECT_EQ(mDns.getIp("a", true), "192.0.2.1");
    // Exactly the age limit, so the entry is still good; one millisecond later it has expired.
    mNowMs = 600000;
    EXPECT_EQ(mDns.getIp("a", true), "192.0.2.1");

    mNowMs = 600001;
    answer({});
    EXPECT_EQ(mDns.get("a", IPV4, kForever), "192.0.2.1");
    // The first call starts another renewal. The second doesn't wait for it, even with kForever,
    // because the last one failed.
    for (const int64_t waitMs : {int64_t{0}, kForever}) EXPECT_EQ(mDns.get("a", IPV4, waitMs), "192.0.2.1");
    answer({"192.0.2.9"});
    while (mDns.isResolving("a")) std::this_thread::yield();
    EXPECT_EQ(mDns.get("a", IPV4, 0), "192.0.2.9");
}

TEST(LocalDNSLookups, DoNotWaitForOneThatNobodyAnswers) {
    std::promise<void> end;
    const auto resolve = [&](const std::string& host) {
        if (host == "silent") end.get_future().wait();
        return std::vector<base::TesselInetAddress>{{host, "192.0.2.1"}};
    };
    TesselLocalDNSHelp dns({resolve, [] { return 0; }, INT32_MAX});
    dns.preResolve("silent", false);
    dns.preResolve("known", false);
    EXPECT_EQ(dns.get("known", IPV4, 60000), "192.0.2.1");
    EXPECT_TRUE(dns.isResolving("silent"));
    // The destructor of dns waits for this lookup, so it has to be let go first.
    end.set_value();
}

// Each lookup has the system read its configuration anew, which fails here on a thread that has asked before.
TEST(LocalDNSLookups, SurviveALackOfDescriptors) {
    TesselLocalDNSHelp& dns = TesselLocalDNSHelp::getInstance();
    EXPECT_EQ(dns.getIp("first.invalid", false), "");
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // With a soft limit of 0 no new descriptor can be opened. The limit holds for the whole
    // process and is put back below.
    const rlimit none = {0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_EQ(dns.getIp("second.invalid", false), "");
    setrlimit(RLIMIT_NOFILE, &before);
}

TEST(LocalDNSRenewal, GoesOnUntilNobodyHasAskedForHalfAnHour) {
    std::atomic<int64_t> nowMs = 0;
    std::atomic<int> unusedCount = 0;
    std::atomic<int> usedCount = 0;
    const auto resolve = [&](const std::string& host) {
        ++(host == "used" ? usedCount : unusedCount);
        return std::vector<base::TesselInetAddress>{{host, "192.0.2.1"}};
    };
    const auto awaitRenewals = [](const std::atomic<int>& count) {
        for (const int target = count + 3; count < target;) std::this_thread::yield();
    };
    // Renewals come after 1 ms of real time, while the clock that decides about idleness stands
    // where the test puts it.
    TesselLocalDNSHelp dns({resolve, [&] { return nowMs.load(); }, 1});
    dns.getIp("unused", true);
    dns.preResolve("used", true);
    awaitRenewals(usedCount);

    nowMs = 1800000;
    awaitRenewals(unusedCount);
    // Marks this host as used at 1800000, so that only the other one is past half an hour at
    // 1800001.
    EXPECT_EQ(dns.get("used", IPV4, kForever), "192.0.2.1");

    nowMs = 1800001;
    awaitRenewals(usedCount);  // a renewal of the other that was under way is over
    const int lastCount = unusedCount;
    // Three more renewals of the used host give the unused one time to show up, if it were still
    // renewed.
    awaitRenewals(usedCount);
    EXPECT_EQ(unusedCount, lastCount);
}

}  // namespace
}  // namespace tesselplayer::module
