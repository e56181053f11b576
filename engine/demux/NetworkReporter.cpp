/*
 * Turns what the HTTP requests of one input do into the player's callbacks. onOpenBegun() resets
 * the count and the address, and until onOpenEnded() the steps of the requests go out as socket
 * events, some with a text or a time. After that further steps are dropped, while bytes and socket
 * errors are still passed on. Without callbacks the bytes are counted all the same.
 */
#include "engine/demux/NetworkReporter.h"

#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

void NetworkReporter::onOpenBegun(AVLibraryCallbacks* callbacks) {
    mCallbacks = callbacks;
    mBytes = 0;
    mIsOpen = false;
    mServerIp.clear();
    if (!mCallbacks) return;
    report(SocketEvent::kOpenBegun);
    report(SocketEvent::kTransportBegun);
}

void NetworkReporter::onOpenEnded() {
    mIsOpen = true;
    if (!mCallbacks || mServerIp.empty()) return;
    // The first address that a player is told stays, so it is told that of the last redirect. It takes this
    // moment for that of the resolution.
    mCallbacks->infoTextCallback(mServerIp.c_str(), 0);
    mCallbacks->networkInfoCallBack(NetworkInfo::kResolvedTime, mResolvedTime, "0");
}

void NetworkReporter::onHttpStep(Step step, const std::string& text) {
    // report() uses mCallbacks unchecked, so this test has to stay before the switch.
    if (!mCallbacks || mIsOpen) return;
    switch (step) {
        case Step::kResolving:
            return report(SocketEvent::kResolveBegun);
        case Step::kResolved:
            mServerIp = text;
            mResolvedTime = av_gettime_wallclock_ms();
            return report(SocketEvent::kResolved);
        case Step::kSocketMade:
            return report(SocketEvent::kSocketCreated);
        case Step::kConnected:
            // The address in use replaces the one from the resolution, while mResolvedTime stays
            // that of kResolved.
            mServerIp = text;
            return report(SocketEvent::kConnected);
        case Step::kRequestSent:
            return report(SocketEvent::kRequestSent);
        case Step::kFirstByte:
            return report(SocketEvent::kFirstByte);
        case Step::kHeadersRead:
            report(SocketEvent::kResponseRead);
            return mCallbacks->networkInfoCallBack(NetworkInfo::kResponseHeaders, 0, text.c_str());
        case Step::kRedirected:
            // If no address follows, onOpenEnded() tells none rather than that of the server which
            // redirected.
            mServerIp.clear();  // the next one may have none
            report(SocketEvent::kRedirected);
            return mCallbacks->networkInfoCallBack(NetworkInfo::kRedirectUrl, 0, text.c_str());
        case Step::kCertificateRefused:
            return mCallbacks->networkInfoCallBack(NetworkInfo::kCertVerifyResult, 1, text.c_str());
    }
}

void NetworkReporter::onSocketError(SocketUse use, int error) {
    // The value of SocketUse is the index, so the entries must keep the order of its enumerators.
    constexpr SocketEvent kEvents[] = {SocketEvent::kConnectError, SocketEvent::kSendError,
                                       SocketEvent::kReceiveError};
    if (mCallbacks) mCallbacks->socketLogCallback(kEvents[static_cast<int>(use)], error);
}

void NetworkReporter::onHttpBytes(size_t count) {
    mBytes += static_cast<int64_t>(count);
    if (mCallbacks)
        mCallbacks->dataCallback(AVLibraryCallbacks::kDownloadedData, static_cast<int64_t>(count));
}

}  // namespace com::zq::qxm::player
