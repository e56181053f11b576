// A web server on loopback that behaves like a live origin, and misbehaves on request.
//
//     /live/NAME    loops the FLV file in real time, chunked; a new client begins at the last key frame
//     /file/NAME    the file as it is, with ranges
//
// Files are those of a folder and those that were added. Anything may stand before these two words, so that
// "/main/live/a.flv" and "/backup/live/a.flv" are one stream on two lines. A stream's time begins with its
// first client.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "tests/support/Connection.h"
#include "tests/support/FlvFile.h"

namespace test {

struct OriginOptions {
    std::string folder = {};  // empty: the project's media samples
    std::string address = "127.0.0.1";
    int port = 0;  // 0: a free one
    bool tls = false;
    TlsNames tlsNames = {};
    int64_t joinAfterMs = 0;       // how long a stream has run when its first client comes
    int64_t firstTimestampMs = 0;  // added to the file's time stamps
    double clockRate = 1;          // of the source against real time
};

// All operations may come from any thread.
class LiveOrigin {
public:
    using Clock = std::chrono::steady_clock;

    struct Request {
        std::string target;                          // path and query
        std::map<std::string, std::string> headers;  // names in lower case
        std::string serverName;                      // of TLS
        Clock::time_point time;
    };

    // What a path gets in place of its content.
    struct Answer {
        int status = 0;
        std::string location = {};
        std::string raw = {};       // without a status: sent as it is, headers and all
        bool staysOpen = false;     // afterwards, in silence
        std::string repeated = {};  // instead of the silence: every half second
        // In place of all that: the Nth request for an address gets the Nth of these files, then the last.
        std::vector<std::string> files = {};
        std::chrono::milliseconds delay{};  // before any of it
    };

    // What a stream's server does otherwise than a good one. Times count from the client's first tag.
    struct Habits {
        int headerFlags = -1;      // announced whatever the stream has: 1 pictures, 4 sound; -1: the truth
        int64_t soundAfterMs = 0;  // the track begins that late, with its configuration
        int64_t picturesAfterMs = 0;
        int64_t picturesLateMs = 0;   // they leave the server that much later than their sound
        bool beginsAnywhere = false;  // not at a key frame; the configuration comes with the next one
        int64_t endsAfterMs = 0;      // 0: never
        bool spoilsPictures = false;  // all but the first
    };

    explicit LiveOrigin(OriginOptions options = {});
    ~LiveOrigin();

    int port() const { return mPort; }
    std::string url(const std::string& path) const;
    const std::string& certificateFile() const { return mTls->certificateFile(); }  // for SSL_CERT_FILE

    void addFile(const std::string& name, std::string content);
    void preload(const std::string& name);  // so that the first live client needn't wait for the disk

    // For new requests whose path begins so; the longest beginning counts.
    void setAnswer(const std::string& pathBegin, Answer answer);
    void setHabits(const std::string& pathBegin, Habits habits);  // likewise, of live streams
    void clearAnswers();                                          // and the habits
    void setRefusing(bool refuses);                               // new connections

    // For the live clients that are there now.
    void dropClients();     // cuts the connection: the client sees an error
    void endClients();      // ends the stream as a sender that has finished
    void silenceClients();  // the connection stays open, and nothing comes any more
    void sendGarbage();     // between two tags

    // For all live clients, present and later. At a pace below 1 the origin falls behind its source, at 0 it
    // stalls; back at 1 it sends at once what it has kept back.
    void setPace(double pace);
    void shiftTimestamps(int64_t byMs);
    void restartTimestamps();            // from 0, as a publisher does that starts again
    void setMissingTrack(uint8_t type);  // an FlvTag::Type, or 0; the track returns with its configuration
    // May change a tag before it is sent to a live client, or answer false to leave it out. Runs on the
    // clients' threads, one at a time.
    using Edit = std::function<bool(FlvTag&)>;
    void setEdit(Edit edit);

    std::vector<Request> requests() const;
    bool awaitRequests(size_t count, std::chrono::seconds limit = std::chrono::seconds(60)) const;
    bool awaitNoClients(std::chrono::seconds limit = std::chrono::seconds(60)) const;
    int64_t bodyBytesSent() const { return mBodyBytesSent; }

private:
    struct Stream;
    struct Client {
        explicit Client(int socket) : connection(socket) {}

        Connection connection;
        std::thread thread;
        bool isLive = false, isDone = false;
        bool ends = false, isSilent = false, owesGarbage = false;
    };

    int bindSocket() const;
    void acceptClients();
    void serve(Client& client);
    std::optional<Request> readRequest(Client& client);
    void respond(Client& client, const Request& request);
    void sendAnswer(Client& client, const Answer& answer);
    void sendFile(Client& client, const Request& request, std::string_view content);
    void sendLive(Client& client, const Stream& stream, const Habits& habits);
    bool sendChunk(Client& client, const std::string& bytes);
    bool awaitTime(Client& client, const Stream& stream, int64_t timeMs);

    // With the lock held.
    std::string content_l(const std::string& name) const;
    Stream* stream_l(const std::string& name);
    double servedMs_l(const Stream& stream) const;
    void forLiveClients(void (*change)(Client&));

    const OriginOptions mOptions;
    std::optional<TlsIdentity> mTls;
    int mPort;
    int mReservation, mListener;  // the first keeps the port while the second refuses
    std::atomic<int64_t> mBodyBytesSent = 0, mShiftMs;
    std::atomic<uint8_t> mMissingTrack = 0;

    mutable std::mutex mMutex;  // guards the members below, and the flags of the clients
    mutable std::condition_variable mChanged;
    bool mIsStopping = false, mIsRefusing = false;
    double mPace = 1;
    Clock::time_point mPaceSince;
    double mKeptBackMs = 0;  // at that time
    Edit mEdit = [](FlvTag&) { return true; };
    std::map<std::string, std::string> mFiles;
    std::map<std::string, std::unique_ptr<Stream>> mStreams;
    std::map<std::string, Answer> mAnswers;
    std::map<std::string, Habits> mHabits;
    std::vector<Request> mRequests;
    std::list<Client> mClients;

    std::thread mAcceptor;
};

}  // namespace test
