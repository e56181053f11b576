#include "engine/demux/NetworkReporter.h"

namespace com::zq::qxm::player {

void NetworkReporter::onOpenBegun(AVLibraryCallbacks* callbacks) {
    mCallbacks = callbacks;
    mBytes = 0;
    mIsOpen = false;
    if (!mCallbacks) return;
    report(SocketEvent::kOpenBegun);
    report(SocketEvent::kTransportBegun);
}

void NetworkReporter::onHttpStep(Step step, const std::string& text) {
    if (!mCallbacks || mIsOpen) return;
    switch (step) {
        case Step::kResolving:
            return report(SocketEvent::kResolveBegun);
        case Step::kResolved:
            return mCallbacks->infoTextCallback(text.c_str(), 0);
        case Step::kSocketMade:
            return report(SocketEvent::kSocketCreated);
        case Step::kConnected:
            return report(SocketEvent::kConnected);
        case Step::kRequestSent:
            return report(SocketEvent::kRequestSent);
        case Step::kFirstByte:
            return report(SocketEvent::kFirstByte);
        case Step::kHeadersRead:
            report(SocketEvent::kResponseRead);
            return mCallbacks->networkInfoCallBack(NetworkInfo::kResponseHeaders, 0, text.c_str());
        case Step::kRedirected:
            report(SocketEvent::kRedirected);
            return mCallbacks->networkInfoCallBack(NetworkInfo::kRedirectUrl, 0, text.c_str());
        case Step::kCertificateRefused:
            return mCallbacks->networkInfoCallBack(NetworkInfo::kCertVerifyResult, 1, text.c_str());
    }
}

void NetworkReporter::onHttpBytes(size_t count) {
    mBytes += static_cast<int64_t>(count);
    if (mCallbacks)
        mCallbacks->dataCallback(AVLibraryCallbacks::kDownloadedData, static_cast<int64_t>(count));
}

}  // namespace com::zq::qxm::player
