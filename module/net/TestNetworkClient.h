// For tests: a host's HTTP client that keeps its requests and answers all of them alike.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "api/include/OrvaneNetworkClient.h"

namespace tesselplayer::module {

class TestNetworkClient : public orvane::OrvaneNetworkClient {
public:
    struct Request {
        std::string url;
        std::string host;
        std::string body;
    };

    // Outlives a client that the library deletes.
    struct Journal {
        std::vector<Request> await(size_t count) {
            std::unique_lock lock(mutex);
            changed.wait(lock, [&] { return requests.size() >= count; });
            return requests;
        }

        std::mutex mutex;
        std::condition_variable changed;
        std::vector<Request> requests;
    };

    // With an empty answer every request fails.
    explicit TestNetworkClient(std::string answer) : mAnswer(std::move(answer)) {}

    void doRequest(const char* url, const char* host, Callback* callback, void* userData) override {
        doPost(url, host, "", callback, userData);
    }

    void doPost(const char* url, const char* host, const char* body, Callback* callback,
                void* userData) override {
        if (mAnswer.empty())
            callback->onNetworkClientError(-1, "network error", userData);
        else
            callback->onNetworkClientSuccess(200, "", mAnswer.c_str(), userData);
        std::lock_guard lock(journal->mutex);  // afterwards, so that whoever waits finds the answer's effect
        journal->requests.push_back({url, host ? host : "", body});
        journal->changed.notify_all();
    }

    const std::shared_ptr<Journal> journal = std::make_shared<Journal>();

private:
    const std::string mAnswer;
};

}  // namespace tesselplayer::module
