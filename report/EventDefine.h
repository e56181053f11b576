// The conversation of a process with the event server: who is sending, then the events.
#pragma once

#include <ctime>
#include <mutex>
#include <string>

#include "report/EventRecords.h"

namespace rtcora {

// Any thread. The transport library has been started.
class EventDefine {
public:
    explicit EventDefine(Header header) : mHeader(std::move(header)) {}

    void start();  // the common header and the start message
    void stop();
    void sendEvent(const std::string& json);  // after the header record, if that has changed

    void setUserId(const std::string& userId);
    void setNetworkAccess(const std::string& access);

private:
    std::mutex mMutex;  // guards the members below, and keeps the records in order
    Header mHeader;
    Header mSentHeader;
    Common mCommon{.type = 0, .clientIp = {}, .eventTime = 0, .networkAccess = {}};
};

void onNtpTime(int64_t localMs, int64_t serverMs);  // any thread; localMs by the steady clock
int64_t serverTimeMs();                             // 0 while no answer has told it

std::string makeRandomId(std::time_t seconds);  // five digits, the same within a second
std::string makeMd5Id(const std::string& randomId, const std::string& deviceId);

}  // namespace rtcora
