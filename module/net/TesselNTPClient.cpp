/*
 * Estimates the offset of the local clock with small UDP packets. start() creates a handler whose
 * messages drive the cycle: measure() sends a request and queues both a check and the next
 * measurement, and checkReply() closes the socket and moves to another server if no usable reply
 * came. Replies enter through onDataReceived(), which stores the offset and clears mSendTimeMs;
 * that is how checkReply() knows of the answer. The mutex guards what the callbacks and the
 * handler share.
 */
#include "module/net/TesselNTPClient.h"

#include <array>
#include <cinttypes>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "module/net/TesselLocalDNSHelp.h"
#include "platform/per_process.h"

namespace tesselplayer::module {

namespace {

using base::TesselSocket;

constexpr int32_t kMeasureMessage = 101;
constexpr int32_t kCheckMessage = 102;

constexpr size_t kPacketSize = 48;
constexpr char kClientRequest = 0x1B;  // no leap warning, version 3, mode 3
constexpr size_t kStratumAt = 1;
// Each stamp has eight bytes, so the second one ends exactly at kPacketSize.
constexpr size_t kReceiveTimeAt = 32;
constexpr size_t kTransmitTimeAt = 40;
constexpr int64_t kSecondsFrom1900To1970 = 2208988800;

// Milliseconds since 1970; none for the zero stamp of a server that doesn't know the time.
std::optional<int64_t> readTimeMs(const char* stamp) {
    uint64_t fixedPoint = 0;
    for (size_t i = 0; i < sizeof fixedPoint; ++i)
        fixedPoint = fixedPoint << 8 | static_cast<uint8_t>(stamp[i]);
    if (fixedPoint == 0) return {};
    // In 32 bits, so that it stays right when the server's seconds wrap in 2036.
    const auto seconds = static_cast<uint32_t>((fixedPoint >> 32) - kSecondsFrom1900To1970);
    // The low half counts fractions of 1/2^32 s: 0x80000000 gives 500 ms. The product stays below
    // 2^42 and can't overflow.
    return int64_t{seconds} * 1000 + static_cast<int64_t>((fixedPoint & UINT32_MAX) * 1000 >> 32);
}

}  // namespace

TesselNTPClient& TesselNTPClient::getInstance() {
    return platform::onePerProcess<[] { return new TesselNTPClient({}); }>();
}

TesselNTPClient::~TesselNTPClient() {
    // Without a handler the client was never started and has no socket.
    if (!mHandler) return;
    // The handler is closed before the socket, since a later measure() would open a new one.
    mHandler->close();
    mHandler->removeCallbacksAndMessages(true);
    closeSocket();
}

void TesselNTPClient::setNtpServers(std::vector<std::string> servers) {
    if (servers.empty()) {
        TESSEL_LOGE(this, "servers is empty");
        return;
    }
    std::lock_guard lock(mMutex);
    // The list is fixed from the start on, which keeps mServerIndex in range and the list from
    // being empty.
    if (mStarted) {
        TESSEL_LOGW(this, "already started");
        return;
    }
    mServers = std::move(servers);
    TESSEL_LOGD(this, "update ntp servers. size=%zu", mServers.size());
}

bool TesselNTPClient::start() {
    std::lock_guard lock(mMutex);
    if (mStarted) {
        TESSEL_LOGD(this, "already started");
        return true;
    }
    if (mServers.empty()) {
        TESSEL_LOGE(this, "servers is empty");
        return false;
    }
    mStarted = true;
    mHandler =
        std::make_shared<base::TesselHandler>(static_cast<base::TesselHandler::Callback*>(this), "Vq.NTP");
    // Posted only after mHandler is set, because measure() uses it to queue the next steps.
    mHandler->postEmptyMessage(kMeasureMessage);
    TESSEL_LOGD(
        this, "start, send timeoutMS: %" PRId64 ", recv timeoutMS: %" PRId64 ", update intervalMS: %" PRId64,
        mSettings.replyTimeoutMs, mSettings.replyTimeoutMs, mSettings.updateIntervalMs);
    return true;
}

void TesselNTPClient::handleMessage(const base::TesselMessage& message) {
    if (message.what() == kMeasureMessage)
        measure();
    else
        checkReply();
}

void TesselNTPClient::measure() {
    if (!sendData()) {
        TESSEL_LOGE(this, "send data failed. ret: 0");
        // Without wrapping round: after a failed send to the last server nothing is queued any
        // more.
        moveToNextServer("server error", false, mSettings.pauseAfterFailureMs);
        return;
    }
    mHandler->postEmptyMessageDelayed(kCheckMessage, mSettings.replyTimeoutMs);
    // If the check finds no reply, moveToNextServer() removes this message and sets a shorter or
    // longer pause of its own.
    mHandler->postEmptyMessageDelayed(kMeasureMessage, mSettings.updateIntervalMs);
}

void TesselNTPClient::checkReply() {
    std::unique_lock lock(mMutex);
    const bool isAnswered = !mSendTimeMs;
    // Released before closeSocket(), as mSocket is never touched under the mutex that
    // onDataReceived() takes.
    lock.unlock();
    closeSocket();  // a late reply must not pass for that of the next request, and a server may send for ever
    if (isAnswered) {
        TESSEL_LOGD(this, "everything allright");
        return;
    }
    moveToNextServer("waiting reply timeout", true, mSettings.pauseAfterSilenceMs);
}

void TesselNTPClient::moveToNextServer(const char* reason, bool wrapAround, int64_t pauseMs) {
    std::lock_guard lock(mMutex);
    // With three servers, index 2 goes to 0 when wrapping is allowed; otherwise it stays at 2 and
    // the cycle ends.
    const bool goesOn = wrapAround || mServerIndex + 1 < mServers.size();
    if (goesOn) mServerIndex = (mServerIndex + 1) % mServers.size();
    mServerIp.clear();
    mSendTimeMs.reset();
    TESSEL_LOGW(this, "%s, current server: %s. will restart after %" PRId64 "ms", reason,
                mServers[mServerIndex].c_str(), goesOn ? pauseMs : 0);
    // Drops the measurement that is still queued, so that two cycles don't run side by side.
    mHandler->removeCallbacksAndMessages(false);
    if (goesOn) mHandler->postEmptyMessageDelayed(kMeasureMessage, pauseMs);
}

void TesselNTPClient::closeSocket() {
    if (mSocket) mSocket->setCallback(nullptr);  // the poller may hold the socket a little longer
    mSocket.reset();
}

bool TesselNTPClient::sendData() {
    // onError() only raises the flag; the socket is replaced here, on the handler's thread, before
    // the next request.
    if (mSocketError.exchange(false)) closeSocket();
    if (!mSocket) {
        mSocket = std::make_shared<TesselSocket>();
        mSocket->create(TesselSocket::Type::Udp, false, this);
        mSocket->setReceiveTimeout(mSettings.replyTimeoutMs);
        mSocket->setSendTimeout(mSettings.replyTimeoutMs);
    }

    std::unique_lock lock(mMutex);
    // Copied, so that the name lookup below, which may block for long, runs without the mutex.
    const std::string server = base::TesselUtils::removeSpaces(mServers[mServerIndex]);
    std::string ip = mServerIp;
    lock.unlock();
    if (ip.empty())
        ip =
            base::TesselUtils::isIP(server) ? server : TesselLocalDNSHelp::getInstance().getIp(server, false);
    if (ip.empty()) {
        TESSEL_LOGE(this, "Invalid NTP server: %s", server.c_str());
        return false;
    }

    lock.lock();
    mServerIp = ip;
    mHasRefused = false;
    mSendTimeMs = base::TesselTime::currentTimeMs();  // before the send: the reply may be quicker than we are
    lock.unlock();
    // The other 47 bytes are zero.
    const std::array<char, kPacketSize> request{kClientRequest};
    const int sent = mSocket->sendTo(ip, mSettings.port, request.data(), request.size());
    TESSEL_LOGD(this, "send to server: %s, ret: %d", server.c_str(), sent);
    return sent > 0;
}

void TesselNTPClient::onDataReceived(TesselSocket*, const char* data, size_t length, const std::string& ip,
                                     int32_t) {
    // Taken before the lock, so that waiting for the mutex doesn't count as network delay.
    const int64_t t4 = base::TesselTime::currentTimeMs();
    std::lock_guard lock(mMutex);
    // Only the first usable reply to a request counts. A refused packet leaves the send time in
    // place, so a good one may still follow.
    if (!mSendTimeMs) return;
    const auto isFirstRefusal = [this] { return !std::exchange(mHasRefused, true); };
    // Checked before any byte is read, since the stamps reach up to byte 47.
    if (length < kPacketSize) {
        if (isFirstRefusal()) TESSEL_LOGE(this, "NTP packet is too short");
        return;
    }
    if (ip != mServerIp) {
        if (isFirstRefusal()) TESSEL_LOGW(this, "NTP server miss match");
        return;
    }
    const auto t2 = readTimeMs(data + kReceiveTimeAt);
    const auto t3 = readTimeMs(data + kTransmitTimeAt);
    if (data[kStratumAt] == 0 || !t2 || !t3) {  // stratum 0 is the server's refusal
        if (isFirstRefusal()) TESSEL_LOGW(this, "NTP packet has no time");
        return;
    }

    const int64_t t1 = *std::exchange(mSendTimeMs, std::nullopt);
    // The delay cancels out if it is the same both ways: t1 = 1000, t2 = 6010, t3 = 6011 and t4 =
    // 1021 give (5010 + 4990) / 2 = 5000, with a delay of 21 - 1 = 20.
    const int64_t offsetMs = ((*t2 - t1) + (*t3 - t4)) / 2;
    mOffsetMs = offsetMs;
    TESSEL_LOGD(this,
                "t1ms: %" PRId64 ", t2ms: %" PRId64 ", t3ms: %" PRId64 ", t4ms: %" PRId64 ", delay: %" PRId64
                ", offset: %" PRId64,
                t1, *t2, *t3, t4, (t4 - t1) - (*t3 - *t2), offsetMs);
    TESSEL_LOGD(this, "NTP offset: %" PRId64 " ms received from server(%s:%s)", offsetMs,
                mServers[mServerIndex].c_str(), ip.c_str());
}

void TesselNTPClient::onStatusChanged(TesselSocket* socket, int32_t status) {
    TESSEL_LOGD(this, "socket: %p, status: %s", static_cast<void*>(socket), TesselSocket::statusName(status));
}

void TesselNTPClient::onError(TesselSocket* socket, int32_t errorCode, const std::string& errorMessage) {
    TESSEL_LOGW(this, "socket: %p, errorCode: %d, errorMsg: %s", static_cast<void*>(socket), errorCode,
                errorMessage.c_str());
    mSocketError = true;
}

}  // namespace tesselplayer::module
