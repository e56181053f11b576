#include "module/net/TesselNodeOptimize.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "core/base/TesselLogCapture.h"
#include "core/base/TesselNetwork.h"
#include "core/base/TesselUtils.h"
#include "core/json/TesselJSON.h"
#include "module/net/TestNetworkClient.h"

namespace tesselplayer::module {
namespace {

using base::TesselJSONObject;

constexpr const char* kNodes = R"({"Result": {"NodeInfos": {"localhost": [
    {"IP": "evil.test/x?"}, {"IP": ""}, {"IP": "::2", "ProtocolType": 1}, {"IP": "127.0.0.2"}]}}})";

class NodeOptimize : public testing::Test {
protected:
    NodeOptimize() {
        mService.setService("nodes.test", "7");
        mService.setInterval(INT32_MAX);
    }
    ~NodeOptimize() override { mService.stop(); }

    std::shared_ptr<TestNetworkClient::Journal> start(TestNetworkClient* client) {
        auto journal = client->journal;
        EXPECT_TRUE(mService.start(client));
        return journal;
    }

    void awaitLine(const std::string& line) {
        while (std::ranges::count(mLog.take(), line) == 0) std::this_thread::yield();
    }

    base::TesselLogCapture mLog{base::TesselLog::LogLevel::Warning};
    TesselNodeOptimize& mService = TesselNodeOptimize::getInstance();
};

TEST_F(NodeOptimize, AsksTwiceAndAnswersWithTheChoice) {
    mService.setOnlyHotDomains(true);
    const auto requests = start(new TestNetworkClient(kNodes))->await(2);  // the inner one ends first
    EXPECT_THAT(requests[1].url, testing::MatchesRegex(
                                     "https://nodes.test/api/halvard/v3/sdk/PackPlovik.aid=7&device_id=[0-9]+"
                                     "&version_code=99.99&device_platform=linux"));
    EXPECT_TRUE(TesselJSONObject(requests[1].body)
                    .optJSONObject("GetDomainInfosRequest")
                    .optBool("OnlyHotDomains", false));
    const TesselJSONObject selection(requests[0].body);
    EXPECT_EQ(selection.optJSONObject("SelectNodeRequest")
                  .optJSONObject("IPs")
                  .optJSONArray("localhost")
                  .optString(0, ""),
              "127.0.0.1");

    EXPECT_EQ(mService.getOptimizeIp("localhost", NetFamily::IPV4).toString(),
              "{ip='127.0.0.2', domainParseType=2, family=0, result=1}");
    EXPECT_EQ(mService.getOptimizeIp("localhost", NetFamily::IPV6).ip, "::2");
    EXPECT_EQ(mService.getOptimizeIp("other.test", NetFamily::IPV4).result,
              TesselNodeOptimize::NodeInfo::kNotFound);
    mService.stop();
    EXPECT_EQ(mService.getOptimizeIp("localhost", NetFamily::IPV4).toString(),
              "{ip='127.0.0.1', domainParseType=0, family=0, result=1}");
}

TEST_F(NodeOptimize, EndsAfterFiveFailures) {
    mService.setInterval(0);
    const auto journal = start(new TestNetworkClient(""));
    awaitLine("request error count is 5, stop request");
    EXPECT_EQ(journal->await(5).size(), 5u);
}

TEST_F(NodeOptimize, AsksAtOnceWhenTheNetworkIsBack) {
    auto& listener = dynamic_cast<TesselNetwork::Callback&>(mService);
    const auto journal = start(new TestNetworkClient("{}"));
    journal->await(1);
    listener.onNetLost(TesselNetwork::getInstance());
    listener.onNetworkAvailable(TesselNetwork::getInstance());
    EXPECT_THAT(journal->await(2)[1].body, testing::HasSubstr("GetDomainInfosRequest"));
}

TEST_F(NodeOptimize, AStopEndsTheLookupsOfALongAnswer) {
    TesselJSONObject lists;
    for (int i = 1000; i <= 9999; ++i) lists.put("no..name" + std::to_string(i), std::vector{1});
    const auto answer = TesselJSONObject().put("Result", TesselJSONObject().put("NodeInfos", lists));
    start(new TestNetworkClient(answer.toString()));
    awaitLine("host no..name1000 has no ip");
    mService.stop();
    start(new TestNetworkClient("{}"))->await(1);
    EXPECT_THAT(mLog.take(), testing::Not(testing::Contains("host no..name9999 has no ip")));
}

TEST_F(NodeOptimize, WritesNoLinesOfTheServiceIntoTheLog) {
    start(new TestNetworkClient(R"({"Result": {"NodeInfos": {
        "a\nfake": [], "localhost": [{"IP": "1\u001b[31m"}], "no..name": []}}})"));
    std::string log;
    while (log.find("host no..name has no ip") == log.npos)
        for (const std::string& line : mLog.take()) log += line;
    EXPECT_THAT(log, testing::HasSubstr("'1 [31m' is no ip"));
    EXPECT_FALSE(base::TesselUtils::hasControlBytes(log)) << log;
}

TEST_F(NodeOptimize, SendsNothingWithoutAService) {
    mService.setService("", "");
    const auto journal = start(new TestNetworkClient(kNodes));
    awaitLine("service host is empty, nothing is sent");
    EXPECT_TRUE(journal->await(0).empty());
}

TEST_F(NodeOptimize, NobodyWaitsForADeadServiceAndItsLateAnswerIsDropped) {
    struct SlowClient : TestNetworkClient {
        using TestNetworkClient::TestNetworkClient;
        void doPost(const char* url, const char* host, const char* body, Callback* callback,
                    void* data) override {
            asked.set_value();
            mayAnswer.wait();
            TestNetworkClient::doPost(url, host, body, callback, data);
        }
        std::promise<void> asked;
        std::future<void> mayAnswer;
    };
    std::promise<void> answer;
    auto* slow = new SlowClient(kNodes);
    slow->mayAnswer = answer.get_future();
    const auto asked = slow->asked.get_future();
    start(slow);
    asked.wait();

    mService.getOptimizeIp("localhost", NetFamily::IPV4);
    mService.stop();
    const auto next = start(new TestNetworkClient("{}"));
    answer.set_value();
    EXPECT_THAT(next->await(1)[0].body, testing::HasSubstr("GetDomainInfosRequest"));
    EXPECT_NE(mService.getOptimizeIp("localhost", NetFamily::IPV4).ip, "127.0.0.2");
}

}  // namespace
}  // namespace tesselplayer::module
