/*
 * Serves files and endless live FLV streams over HTTP to tests, with faults on demand. An acceptor
 * thread gives each client its own thread, which reads one request, records it, picks an answer
 * and sends it. A live stream has one clock for all its clients, started by the first, and a tag
 * is sent when that clock reaches its time. mMutex guards the clients, streams and answers;
 * methods ending in _l need it held, while sending is done without it, so that a slow client
 * doesn't hold up the others. Changes wake the sleeping threads through mChanged.
 */
#include "tests/support/LiveOrigin.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <sstream>
#include <system_error>
#include <utility>

namespace test {

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

// The longest sleep in awaitTime(), since a peer that closes doesn't notify mChanged.
constexpr Milliseconds kLookForCloseEvery{20};
constexpr std::chrono::milliseconds kRepeatEvery{500};
constexpr int64_t kShortestSoundMs = 10;  // packets that lie closer would overlap
// Spoiling a picture leaves these bytes alone, so the tag still shows its kind.
constexpr ptrdiff_t kPictureHeaderBytes = 5;

// The part of the path after the word, if it has the word.
std::optional<std::string> nameAfter(const std::string& path, std::string_view word) {
    const size_t at = path.find(word);
    // Two dots in a path name nothing, or a request could climb out of the media folder.
    if (at == path.npos || path.find("..") != path.npos) return {};
    return path.substr(at + word.size());
}

// The value of the longest of the beginnings that the path has.
template <class Value>
std::optional<Value> valueFor(const std::string& path, const std::map<std::string, Value>& values) {
    // The map is sorted, so of several beginnings of one path the longest comes last and stays:
    // "/live/" and then "/live/a".
    std::optional<Value> found;
    for (const auto& [begin, value] : values)
        if (path.starts_with(begin)) found = value;
    return found;
}

std::string statusLines(int status) {
    return "HTTP/1.1 " + std::to_string(status) + " Answer\r\nConnection: close\r\n";
}

}  // namespace

// A file's tags, repeated for ever.
struct LiveOrigin::Stream {
    // The order of the steps matters. The period comes first, then the sound beyond it is wrapped,
    // then the rest beyond it is erased. Entries are indexes into the list and can be taken only
    // when it no longer changes.
    explicit Stream(FlvFile flv) : file(std::move(flv)) {
        const bool hasVideo = std::ranges::any_of(file.tags, &FlvTag::isKeyFrame);
        int64_t lastMs = 0;
        for (const FlvTag& tag : file.tags) {
            if (tag.type != (hasVideo ? FlvTag::kVideo : FlvTag::kAudio) || tag.timeMs <= lastMs) continue;
            // The last time plus the last gap, so the next turn follows at the usual distance:
            // tags at 0, 40 and 80 ms give 2 * 80 - 40 = 120. Without a later tag the period stays
            // 1, which keeps the divisions by it possible.
            periodMs = 2 * tag.timeMs - lastMs;
            lastMs = tag.timeMs;
        }
        wrapSoundAround();
        // An end of sequence would stop the player at each turn, and a tag beyond the period would
        // lie later than the start of the next turn.
        std::erase_if(file.tags,
                      [&](const FlvTag& tag) { return tag.isEndOfSequence() || tag.timeMs >= periodMs; });
        // Places where a decoder can begin: key frames, or sound packets when there are no
        // pictures.
        for (size_t i = 0; i < file.tags.size(); ++i)
            if (hasVideo ? file.tags[i].isKeyFrame() : !file.tags[i].isConfiguration()) entries.push_back(i);
    }

    // An encoder's sound begins and ends a little after its pictures. What lies beyond the period fills the
    // gap before the first sound, or a few packets would be missing at every turn.
    void wrapSoundAround() {
        const auto isSound = [](const FlvTag& tag) {
            return tag.type == FlvTag::kAudio && !tag.isConfiguration();
        };
        const auto first = std::ranges::find_if(file.tags, isSound);
        if (first == file.tags.end()) return;
        std::vector<FlvTag> wrapped;
        for (const FlvTag& tag : file.tags) {
            // With a period of 1000 and the first sound at 50 ms, a packet at 1030 moves to 30.
            // One at 1045 would move to 45, too close to 50, and is left out.
            if (isSound(tag) && tag.timeMs >= periodMs &&
                tag.timeMs - periodMs + kShortestSoundMs < first->timeMs)
                wrapped.push_back({tag.type, tag.timeMs - periodMs, tag.body});
        }
        file.tags.insert(first, wrapped.begin(), wrapped.end());
    }

    // Indexes run on through the turns: with 10 tags and a period of 400 ms, index 23 is tag 3
    // with 800 ms added.
    FlvTag tagAt(size_t index) const {
        FlvTag tag = file.tags[index % file.tags.size()];
        tag.timeMs += static_cast<int64_t>(index / file.tags.size()) * periodMs;
        return tag;
    }

    // With 10 tags, a period of 400 ms and key frames in tags 2 (0 ms) and 6 (200 ms), 1050 ms
    // lies in turn 2 at 250 ms and gives 26. Before the second entry the answer is the turn's
    // first tag, here 20 for 1010 ms, so that the tags ahead of the first key frame are sent too.
    size_t lastEntryUpTo(int64_t timeMs) const {
        size_t index = 0;
        for (const size_t entry : entries)
            if (entry != entries.front() && file.tags[entry].timeMs <= timeMs % periodMs) index = entry;
        return timeMs / periodMs * file.tags.size() + index;
    }

    // The tags in the order in which they are sent, where pictures are late.
    class LateOrder {
    public:
        LateOrder(const Stream& stream, size_t firstIndex, int64_t picturesLateMs)
            : mStream(stream),
              mIndex(firstIndex),
              mLateMs(picturesLateMs),
              mSoundFromMs(stream.tagAt(firstIndex).timeMs + picturesLateMs) {}

        struct Turn {
            int64_t timeMs;  // of the source
            size_t index;
        };
        // Runs through the source and keeps tags in mWaiting, sorted by the time at which they are
        // due. Pictures are due mLateMs after their own time, sound at its own. Sound from before
        // the first picture's due time is dropped, as nothing would be shown with it.
        Turn next() {
            for (;; ++mIndex) {
                const FlvTag tag = mStream.tagAt(mIndex);
                if (mLateMs == 0) return {tag.timeMs, mIndex++};
                // The source has come to the due time, so no earlier tag can follow. mIndex stays,
                // and the next call looks at the same source tag again. For pictures 100 ms late,
                // the one of 0 ms goes out when the source reaches a tag of 100 ms or more.
                if (!mWaiting.empty() && mWaiting.begin()->first <= tag.timeMs) {
                    const auto [timeMs, index] = *mWaiting.begin();
                    mWaiting.erase(mWaiting.begin());
                    return {timeMs, index};
                }
                if (tag.type == FlvTag::kVideo)
                    mWaiting.emplace(tag.timeMs + mLateMs, mIndex);
                else if (tag.timeMs >= mSoundFromMs || tag.isConfiguration())
                    mWaiting.emplace(tag.timeMs, mIndex);
            }
        }

    private:
        const Stream& mStream;
        size_t mIndex;
        const int64_t mLateMs, mSoundFromMs;
        std::multimap<int64_t, size_t> mWaiting;
    };

    size_t firstFrom(int64_t timeMs) const {
        // Starts at the beginning of the turn that contains the time. The search ends because
        // times grow with each turn.
        size_t index = timeMs / periodMs * file.tags.size();
        while (tagAt(index).timeMs < timeMs) ++index;
        return index;
    }

    // What a client that begins there needs to know of a kind of tags.
    std::string configurationFor(uint8_t type, size_t index, int64_t shiftMs) const {
        std::string bytes;
        // The last match up to the index wins, as it is the configuration in force there. Without
        // a match the result is empty.
        for (size_t i = 0; i <= index % file.tags.size(); ++i) {
            FlvTag tag = file.tags[i];
            if (tag.type != type || !tag.isConfiguration()) continue;
            // Stamped like the tag at which the client begins, so that its time doesn't jump.
            tag.timeMs = tagAt(index).timeMs + shiftMs;
            bytes = tag.bytes();
        }
        return bytes;
    }

    std::string openingFor(size_t index, int64_t shiftMs, const Habits& habits) const {
        std::string bytes = file.header();
        constexpr size_t kFlags = 4;
        // May announce other tracks than the stream has; a negative value keeps the true flags.
        if (habits.headerFlags >= 0) bytes[kFlags] = static_cast<char>(habits.headerFlags);
        bytes += configurationFor(FlvTag::kScript, index, shiftMs);
        // A track that starts later gets its configuration from sendLive(), directly before its
        // first tag.
        if (habits.picturesAfterMs == 0 && !habits.beginsAnywhere)
            bytes += configurationFor(FlvTag::kVideo, index, shiftMs);
        if (habits.soundAfterMs == 0) bytes += configurationFor(FlvTag::kAudio, index, shiftMs);
        return bytes;
    }

    FlvFile file;
    std::vector<size_t> entries;
    int64_t periodMs = 1;
    // Empty until the first request; servedMs_l() must not be called before.
    std::optional<Clock::time_point> start;
};

LiveOrigin::LiveOrigin(OriginOptions options)
    : mOptions(std::move(options)), mPort(mOptions.port), mShiftMs(mOptions.firstTimestampMs) {
    if (mOptions.tls) mTls.emplace(mOptions.tlsNames);
    // For port 0 the system chooses the number here, and getsockname() reads it back for the
    // listener. This socket never listens, but holds the port until the destructor closes it.
    mReservation = bindSocket();
    sockaddr_in address = {};
    socklen_t size = sizeof(address);
    getsockname(mReservation, reinterpret_cast<sockaddr*>(&address), &size);
    mPort = ntohs(address.sin_port);
    mListener = bindSocket();
    listen(mListener, SOMAXCONN);
    // Started last, because the thread uses the members set above.
    mAcceptor = std::thread(&LiveOrigin::acceptClients, this);
}

LiveOrigin::~LiveOrigin() {
    {
        // Under the mutex, a new client is either in the list and cut here, or acceptClients()
        // sees the flag and cuts it.
        std::lock_guard lock(mMutex);
        mIsStopping = true;
        shutdown(mListener, SHUT_RDWR);
        for (Client& client : mClients) client.connection.cut();
        mChanged.notify_all();
    }
    // Joined before the clients, since only this thread adds to or removes from the list, which is
    // then read without the mutex.
    mAcceptor.join();
    for (Client& client : mClients) client.thread.join();
    close(mListener);
    close(mReservation);
}

int LiveOrigin::bindSocket() const {
    const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    // Accepted sockets inherit this from the listener, so small tags leave without waiting for
    // more data.
    setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    const sockaddr_in address = {AF_INET, htons(mPort), {inet_addr(mOptions.address.c_str())}, {}};
    if (bind(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0)
        throw std::system_error(errno, std::generic_category(), "bind");
    return descriptor;
}

std::string LiveOrigin::url(const std::string& path) const {
    return (mTls ? "https://" : "http://") + mOptions.address + ':' + std::to_string(mPort) + path;
}

// A stream already made from that name keeps its old tags.
void LiveOrigin::addFile(const std::string& name, std::string content) {
    std::lock_guard lock(mMutex);
    mFiles[name] = std::move(content);
}

// Spares the first client the parsing, but doesn't start the stream's clock.
void LiveOrigin::preload(const std::string& name) {
    std::lock_guard lock(mMutex);
    stream_l(name);
}

void LiveOrigin::setAnswer(const std::string& pathBegin, Answer answer) {
    std::lock_guard lock(mMutex);
    mAnswers[pathBegin] = std::move(answer);
}

void LiveOrigin::setHabits(const std::string& pathBegin, Habits habits) {
    std::lock_guard lock(mMutex);
    // Clients being served keep the copy that respond() took.
    mHabits[pathBegin] = habits;
}

void LiveOrigin::clearAnswers() {
    std::lock_guard lock(mMutex);
    mAnswers.clear();
    mHabits.clear();
}

void LiveOrigin::setRefusing(bool refuses) {
    std::lock_guard lock(mMutex);
    if (std::exchange(mIsRefusing, refuses) == refuses) return;  // a second shutdown would outlast the listen
    // The shutdown makes accept4() fail, and the acceptor then sleeps until the flag is off again.
    refuses ? shutdown(mListener, SHUT_RDWR) : listen(mListener, SOMAXCONN);
    mChanged.notify_all();
}

void LiveOrigin::forLiveClients(void (*change)(Client&)) {
    std::lock_guard lock(mMutex);
    for (Client& client : mClients)
        if (client.isLive) change(client);
    mChanged.notify_all();
}

void LiveOrigin::dropClients() {
    forLiveClients([](Client& client) { client.connection.cut(); });
}

// Leads to the last, empty chunk and so to a complete answer, where dropClients() breaks it off.
void LiveOrigin::endClients() {
    forLiveClients([](Client& client) { client.ends = true; });
}

void LiveOrigin::silenceClients() {
    forLiveClients([](Client& client) { client.isSilent = true; });
}

void LiveOrigin::sendGarbage() {
    forLiveClients([](Client& client) { client.owesGarbage = true; });
}

void LiveOrigin::setPace(double pace) {
    std::lock_guard lock(mMutex);
    const Clock::time_point now = Clock::now();
    // What the old pace has held back so far is added up before the pace changes: 2000 ms at 0.5
    // keep back 1000. A pace of 1 or more forgets the debt, and the tags that were held back go
    // out at once.
    mKeptBackMs = pace >= 1 ? 0 : mKeptBackMs + (1 - mPace) * Milliseconds(now - mPaceSince).count();
    mPace = std::min(pace, 1.0);
    mPaceSince = now;
    mChanged.notify_all();
}

void LiveOrigin::shiftTimestamps(int64_t byMs) { mShiftMs += byMs; }

void LiveOrigin::restartTimestamps() {
    std::lock_guard lock(mMutex);
    // At the last key frame: a client that joins now begins there.
    int64_t beginMs = std::numeric_limits<int64_t>::max();
    for (const auto& [name, stream] : mStreams) {
        if (!stream || !stream->start) continue;
        const auto servedMs = static_cast<int64_t>(std::max(servedMs_l(*stream), 0.0));
        // One shift serves all streams, so the earliest beginning counts: with 5200 and 8000 ms it
        // is -5200, and these tags get 0 and 2800.
        beginMs = std::min(beginMs, stream->tagAt(stream->lastEntryUpTo(servedMs)).timeMs);
    }
    mShiftMs = -beginMs;
}

void LiveOrigin::setMissingTrack(uint8_t type) { mMissingTrack = type; }

void LiveOrigin::setEdit(Edit edit) {
    std::lock_guard lock(mMutex);
    mEdit = std::move(edit);
}

std::vector<LiveOrigin::Request> LiveOrigin::requests() const {
    std::lock_guard lock(mMutex);
    return mRequests;
}

bool LiveOrigin::awaitRequests(size_t count, std::chrono::seconds limit) const {
    std::unique_lock lock(mMutex);
    return mChanged.wait_for(lock, limit, [&] { return mRequests.size() >= count; });
}

bool LiveOrigin::awaitNoClients(std::chrono::seconds limit) const {
    std::unique_lock lock(mMutex);
    // Finished clients stay in the list until the next accept, so an empty list can't be the
    // condition.
    return mChanged.wait_for(lock, limit, [&] { return std::ranges::all_of(mClients, &Client::isDone); });
}

void LiveOrigin::acceptClients() {
    // SSL_write() to a closed connection would otherwise raise SIGPIPE and end the process.
    sigset_t signals;
    sigfillset(&signals);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);  // the clients' threads inherit it

    for (;;) {
        const int descriptor = accept4(mListener, nullptr, nullptr, SOCK_CLOEXEC);
        std::unique_lock lock(mMutex);
        mClients.remove_if([](Client& client) {
            // The flag is set under the mutex as the thread's last step, so this join doesn't wait
            // for anything that needs the mutex.
            if (client.isDone) client.thread.join();
            return client.isDone;
        });
        if (descriptor >= 0) {
            // The thread keeps a reference to this element. It is stored before the mutex is
            // released, so a client that ends at once still has a thread to join.
            Client& client = mClients.emplace_back(descriptor);
            if (mIsStopping) client.connection.cut();
            client.thread = std::thread(&LiveOrigin::serve, this, std::ref(client));
        }
        // Goes straight on unless connections are refused, when accept4() would fail again and
        // again.
        mChanged.wait(lock, [this] { return mIsStopping || !mIsRefusing; });
        if (mIsStopping) return;
    }
}

void LiveOrigin::serve(Client& client) {
    // After a failed handshake or an incomplete request nothing is recorded, and the client just
    // ends.
    if (!mTls || client.connection.acceptTls(*mTls)) {
        if (const std::optional<Request> request = readRequest(client)) respond(client, *request);
    }
    client.connection.finish();
    std::lock_guard lock(mMutex);
    client.isDone = true;
    mChanged.notify_all();
}

std::optional<LiveOrigin::Request> LiveOrigin::readRequest(Client& client) {
    std::string text;
    while (text.find("\r\n\r\n") == text.npos)
        if (!client.connection.receive(&text)) return {};

    Request request = {{}, {}, client.connection.serverName(), Clock::now()};
    std::istringstream lines(text);
    std::string line;
    lines >> line >> request.target;
    // Drops the rest of the request line, so the loop begins with the first header.
    std::getline(lines, line);
    while (std::getline(lines, line) && line.find(": ") != line.npos) {
        std::string name = line.substr(0, line.find(": "));
        std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
        // The line still ends in a carriage return. "Range: bytes=5-" has 16 characters with it,
        // and 16 - 5 - 3 = 8 leaves "bytes=5-".
        request.headers[name] = line.substr(name.size() + 2, line.size() - name.size() - 3);
    }
    return request;
}

void LiveOrigin::respond(Client& client, const Request& request) {
    // The query plays no part in the choice, but stays in the recorded target.
    const std::string path = request.target.substr(0, request.target.find('?'));
    std::optional<Answer> answer;
    Habits habits;
    Stream* stream = nullptr;
    std::string file;
    {
        std::lock_guard lock(mMutex);
        answer = valueFor(path, mAnswers);
        habits = valueFor(path, mHabits).value_or(Habits());
        if (const auto name = nameAfter(path, "/live/"); name && !answer) stream = stream_l(*name);
        if (const auto name = nameAfter(path, "/file/")) file = content_l(*name);
        if (answer && !answer->files.empty()) {
            const auto isSame = [&](const Request& other) { return other.target == request.target; };
            // Counted before this request is recorded: with two files the first request for a
            // target gets file 0, the second file 1, and later ones file 1 again.
            const size_t before = std::ranges::count_if(mRequests, isSame);
            file = content_l(answer->files[std::min(before, answer->files.size() - 1)]);
            answer.reset();
            stream = nullptr;
        }
        // Later clients join the running stream where it is by then.
        if (stream && !stream->start) stream->start = Clock::now();
        client.isLive = stream != nullptr;
        mRequests.push_back(request);
        mChanged.notify_all();
    }
    if (answer) return sendAnswer(client, *answer);
    if (stream) return sendLive(client, *stream, habits);
    // An empty file can't be told from a missing one and gives 404.
    if (!file.empty()) return sendFile(client, request, file);
    sendAnswer(client, {.status = 404});
}

std::string LiveOrigin::content_l(const std::string& name) const {
    if (mFiles.contains(name)) return mFiles.at(name);
    return readFile((mOptions.folder.empty() ? TEST_MEDIA_DIR : mOptions.folder) + '/' + name);
}

LiveOrigin::Stream* LiveOrigin::stream_l(const std::string& name) {
    std::unique_ptr<Stream>& stream = mStreams[name];
    if (!stream) {
        auto made = std::make_unique<Stream>(FlvFile::parse(content_l(name)));
        // A file without an entry leaves the place empty, so the next request reads it again.
        if (!made->entries.empty()) stream = std::move(made);
    }
    return stream.get();
}

double LiveOrigin::servedMs_l(const Stream& stream) const {
    const Clock::time_point now = Clock::now();
    // After 10000 ms at clock rate 1, with joinAfterMs 3000 and the last 2000 ms at pace 0.5, the
    // stream stands at 3000 + 10000 - 1000 = 12000.
    const double keptBackMs = mKeptBackMs + (1 - mPace) * Milliseconds(now - mPaceSince).count();
    return mOptions.joinAfterMs + Milliseconds(now - *stream.start).count() * mOptions.clockRate - keptBackMs;
}

void LiveOrigin::sendAnswer(Client& client, const Answer& answer) {
    {
        std::unique_lock lock(mMutex);
        // True only when the server stops, so the destructor needn't wait for the delay to end.
        if (mChanged.wait_for(lock, answer.delay, [this] { return mIsStopping; })) return;
    }
    const std::string location = answer.location.empty() ? "" : "Location: " + answer.location + "\r\n";
    // Status 0 sends the raw bytes as they are, which need not be HTTP.
    client.connection.send(answer.status ? statusLines(answer.status) + location + "Content-Length: 0\r\n\r\n"
                                         : answer.raw);
    while (!answer.repeated.empty() && client.connection.send(answer.repeated)) {
        std::unique_lock lock(mMutex);
        if (mChanged.wait_for(lock, kRepeatEvery, [this] { return mIsStopping; })) return;
    }
    // Reading until the client closes keeps the connection open; clearing keeps the text from
    // growing.
    for (std::string ignored; answer.staysOpen && client.connection.receive(&ignored);) ignored.clear();
}

void LiveOrigin::sendFile(Client& client, const Request& request, std::string_view content) {
    std::string head = statusLines(200);
    if (request.headers.contains("range")) {
        // The conversion ends at the dash. For "bytes=100-" and 250 bytes the answer says
        // 100-249/250 and has a length of 150.
        const size_t first =
            std::stoull(request.headers.at("range").substr(std::string_view("bytes=").size()));
        if (first >= content.size()) return sendAnswer(client, {.status = 416});
        head = statusLines(206) + "Content-Range: bytes " + std::to_string(first) + '-' +
               std::to_string(content.size() - 1) + '/' + std::to_string(content.size()) + "\r\n";
        content.remove_prefix(first);
    }
    head += "Accept-Ranges: bytes\r\nContent-Length: " + std::to_string(content.size()) + "\r\n\r\n";
    // Counted before sending, so a client that has the whole body finds it in the total.
    mBodyBytesSent += static_cast<int64_t>(content.size());
    if (client.connection.send(head)) client.connection.send(content);
}

void LiveOrigin::sendLive(Client& client, const Stream& stream, const Habits& habits) {
    std::unique_lock lock(mMutex);
    const auto servedMs = static_cast<int64_t>(std::max(servedMs_l(stream), 0.0));
    // Late pictures need an earlier beginning, or none would be due yet: at 5000 ms with pictures
    // 2000 ms late, the entry is sought up to 3000.
    size_t index = habits.beginsAnywhere
                       ? stream.firstFrom(servedMs)
                       : stream.lastEntryUpTo(std::max<int64_t>(servedMs - habits.picturesLateMs, 0));
    lock.unlock();

    const std::string head =
        statusLines(200) + "Content-Type: video/x-flv\r\nTransfer-Encoding: chunked\r\n\r\n";
    if (!client.connection.send(head) || !sendChunk(client, stream.openingFor(index, mShiftMs, habits)))
        return;
    const int64_t firstMs = stream.tagAt(index).timeMs;
    bool hasPicture = false;
    // Of sound and of pictures.
    bool hasBegun[] = {false, false};
    // Index 0 is sound and 1 is pictures, as isVideo selects. An awaited track is held back until
    // it may begin, and needs its configuration then.
    bool isAwaited[] = {habits.soundAfterMs > 0, habits.picturesAfterMs > 0};
    Stream::LateOrder order(stream, index, habits.picturesLateMs);
    for (auto turn = order.next(); awaitTime(client, stream, turn.timeMs); turn = order.next()) {
        index = turn.index;
        FlvTag tag = stream.tagAt(index);
        lock.lock();
        const std::string garbage(std::exchange(client.owesGarbage, false) ? 333 : 0, '\x5A');
        lock.unlock();
        const bool isVideo = tag.type == FlvTag::kVideo;
        const int64_t lateMs = isVideo ? habits.picturesAfterMs : habits.soundAfterMs;
        if (tag.type == mMissingTrack) {
            // When the track comes back, it begins anew with its configuration, and pictures wait
            // for a key frame.
            hasBegun[isVideo] = false;
            isAwaited[isVideo] = true;
            continue;
        }
        std::string configuration;
        if (tag.type != FlvTag::kScript && !hasBegun[isVideo]) {
            // Only an awaited track is held back until this holds. A client that begins anywhere
            // gets pictures before the first key frame too, and the configuration together with
            // that key frame.
            hasBegun[isVideo] = tag.timeMs - firstMs >= lateMs && (!isVideo || tag.isKeyFrame());
            if (!hasBegun[isVideo] && isAwaited[isVideo]) continue;
            if (hasBegun[isVideo] && (isAwaited[isVideo] || (isVideo && habits.beginsAnywhere)))
                configuration = stream.configurationFor(tag.type, index, mShiftMs);
        }
        if (habits.endsAfterMs > 0 && tag.timeMs - firstMs >= habits.endsAfterMs) break;
        // The exchange comes last in the condition, so only a real picture sets the flag. The
        // first one stays whole, and the later ones are overwritten.
        if (habits.spoilsPictures && isVideo && !tag.isConfiguration() && std::exchange(hasPicture, true))
            std::fill(tag.body.begin() + kPictureHeaderBytes, tag.body.end(), '\xFF');
        // Added after the comparisons, which use the source's time. It is read for each tag, so a
        // shift also reaches running clients.
        tag.timeMs += mShiftMs;
        lock.lock();
        // False leaves the tag out. Under the mutex, setEdit() can't replace the function during
        // the call.
        const bool isSent = mEdit(tag);
        lock.unlock();
        if (isSent && !sendChunk(client, garbage + configuration + tag.bytes())) return;
    }
    // An empty chunk ends the body, so the client sees a complete answer.
    sendChunk(client, "");
}

bool LiveOrigin::sendChunk(Client& client, const std::string& bytes) {
    std::ostringstream chunk;
    // The size is in hexadecimal: 333 bytes begin with "14d".
    chunk << std::hex << bytes.size() << "\r\n" << bytes << "\r\n";
    mBodyBytesSent += static_cast<int64_t>(bytes.size());
    return client.connection.send(chunk.str());
}

// False when the client's stream is over.
bool LiveOrigin::awaitTime(Client& client, const Stream& stream, int64_t timeMs) {
    std::unique_lock lock(mMutex);
    while (!client.ends && !client.connection.isClosedByPeer()) {
        // For a silent client the time left never reaches zero, so it gets nothing, but its
        // closing is still noticed.
        const Milliseconds early(client.isSilent ? kLookForCloseEvery.count() : timeMs - servedMs_l(stream));
        if (early.count() <= 0) return true;
        // Sleeps 3 ms for a tag due in 3, 20 ms for one due in 500, and at least half a
        // millisecond, so that rounding doesn't make the loop spin. The mutex is free meanwhile.
        mChanged.wait_for(lock, std::clamp(early, Milliseconds(0.5), kLookForCloseEvery));
    }
    return false;
}

}  // namespace test
