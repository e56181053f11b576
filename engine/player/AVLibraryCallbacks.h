// How input code tells its player about the network: timings, addresses, downloaded bytes.
//
// A node takes it as pointer key::kLibraryCallbacks; it lives as long as the player. Any thread may call, no
// call waits, and reports for a player that is closed or closing are dropped.
#pragma once

#include <cstdint>

namespace com::zq::qxm {
class AVBuffer;
}

namespace com::zq::qxm::player {

// A report concerns one track (0 to 2), or one of these.
constexpr int32_t kAllTracks = 100, kNoTrack = 0x9FFF;

enum class SocketEvent : int32_t {
    // The moment of the call is stored; the index is the track.
    kResolved = 0,
    kConnected = 1,
    kFirstByte = 2,
    kRequestSent = 4,
    kResponseRead = 5,
    kResolveBegun = 6,
    kOpenBegun = 7,
    kTransportBegun = 8,
    kSocketCreated = 9,
    kRedirected = 10,
    kManifestOpenBegun = 1001,
    kManifestOpened = 1002,
    kManifestRead = 1003,
    kTcpFastOpened = 250,
    // The index is the value.
    kConnectError = 251,
    kSendError = 252,
    kReceiveError = 253,
    kManifestRetries = 1004,
    kQuicConfigCached = 2001,
    kQuicConfigNotCached = 2002,
    kQuicHelloCount = 2003,
    kQuicOpenResult = 2004,
    kQuicReceiveBuffer = 2009,
    kHttp2StartCost = 4007,
    kHttp2Reused = 4008,
};

// The types of networkInfoCallBack. Where a report concerns a track, its info is the track's number as a
// text.
namespace NetworkInfo {
enum : int32_t {
    kServerInfo = 0,
    kCertVerifyResult = 11,  // value: 1 when it failed; info: why
    kRedirectUrl = 12,
    kResponseHeaders = 31,

    // Segmented input.
    kAudioLiveOpenTime = 1005,
    kVideoLiveOpenTime = 1006,
    kAudioLiveConnectTime = 1007,
    kVideoLiveConnectTime = 1008,
    kAudioCachedCount = 1009,
    kVideoCachedCount = 1010,
    kSegmentOpenTime = 1011,
    kSegmentConnectTime = 1012,
    kSegmentReadTime = 1013,
    kSegmentFlag = 1014,
    kVideoHistory = 1015,
    kAudioHistory = 1016,

    kQuicConfigCached = 2001,
    kQuicHelloCount = 2003,
    kQuicOpenResult = 2004,
    kTransportReport = 2005,
    kTransportEvent = 2007,
    kTransportError = 2008,
    kBufferLevelQuery = 3001,  // info points to four int64: cached audio and video, decoded audio and video

    // The steps of a connection, for an input that takes their times itself.
    kResolveBegunTime = 4001,
    kResolvedTime = 4002,
    kConnectedTime = 4003,
    kFirstByteTime = 4004,
    kRequestSentTime = 4005,
    kResponseReadTime = 4006,
    kConnectionReused = 4008,
    kHttpVersion = 4014,
    kTransportTime = 4015,
    kTransportSpeed = 4522,  // in thousandths

    // A start from a cache.
    kCacheOpenStartTime = 5002,
    kCacheOpenEndTime = 5003,
    kCacheReadEndTime = 5004,
    kLiveOpenStartTime = 5005,
    kLiveOpenEndTime = 5006,
    kLiveFirstPacketTime = 5007,
};
}

class AVLibraryCallbacks {
public:
    static constexpr int32_t kDownloadedData = 3;  // the kind of data that dataCallback counts

    virtual void networkInfoCallBack(int32_t type, int64_t value, const char* info) = 0;
    virtual void infoTextCallback(const char* address, int32_t index) = 0;  // the name is resolved
    virtual void socketLogCallback(SocketEvent event, int32_t index) = 0;
    virtual void dataCallback(int32_t kind, int64_t bytes) = 0;
    // Takes over a pack::kLibrarySei with its bytes and notifies them.
    virtual void seiNotifyCallback(AVBuffer* pack, int32_t seiType) = 0;

protected:
    ~AVLibraryCallbacks() = default;
};

}  // namespace com::zq::qxm::player
