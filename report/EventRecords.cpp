#include "report/EventRecords.h"

#include "platform/beaconry.h"

namespace rtcora {

namespace {

using beaconry::appendVarint;

class Writer {
public:
    Writer& put(uint64_t tag, const std::optional<int64_t>& number) {
        if (!number) return *this;
        putKey(tag, kVarint);
        appendVarint(mBytes, static_cast<uint64_t>(*number));
        return *this;
    }

    Writer& put(uint64_t tag, const std::optional<std::string>& text) {
        if (!text) return *this;
        putKey(tag, kLengthDelimited);
        appendVarint(mBytes, text->size());
        mBytes += *text;
        return *this;
    }

    std::string take() { return std::move(mBytes); }

private:
    enum WireType : uint64_t { kVarint = 0, kLengthDelimited = 2 };

    void putKey(uint64_t tag, WireType type) { appendVarint(mBytes, tag << 3 | type); }

    std::string mBytes;
};

}  // namespace

std::string Header::encode() const {
    return Writer()
        .put(3, appId)
        .put(4, deviceId)
        .put(5, md5Id)
        .put(6, randomId)
        .put(7, kcpMtu)
        .put(9, instanceId)
        .put(14, client)
        .put(16, userId)
        .put(17, appVersion)
        .put(19, osName)
        .put(20, osVersion)
        .put(21, deviceModel)
        .put(22, deviceBrand)
        .take();
}

std::string Common::encode() const {
    return Writer().put(2, type).put(10, clientIp).put(15, eventTime).put(18, networkAccess).take();
}

std::string EventRecord::encode() const {
    return Writer().put(1, common.encode()).put(13, parameters).take();
}

}  // namespace rtcora
