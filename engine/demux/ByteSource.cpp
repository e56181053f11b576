/*
 * Opens an address as a byte stream and gives every kind of stream the same reading, peeking and
 * seeking. ByteSource::open() picks the source from the scheme, or from the file's type for a
 * pipe, and hands it over once it has opened. After that, callers go through read(), peek() and
 * seek(), which keep the peeked bytes, the position and the failure mark, and turn to the source's
 * readSome() and seekTo() only when those do not suffice. Library and pipe sources hold a
 * reference to the InputContext, so it must outlive them.
 */
#include "engine/demux/ByteSource.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <filesystem>
#include <system_error>

#include "engine/demux/FFErrorMap.h"
#include "platform/host_connection.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVValue.h"

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
}

namespace com::zq::qxm::player {

namespace {

class HttpSource final : public ByteSource {
public:
    explicit HttpSource(const InputContext& context)
        : mStream(context.http, context.interrupter, context.observer) {}

    int32_t open(const std::string& url) { return mStream.open(url) ? 0 : failure(); }
    int64_t size() const override { return mStream.size(); }
    std::string url() const override { return mStream.url(); }
    bool takesRanges() const override { return isSeekable() && mStream.takesRanges(); }

private:
    // Reading on is cheaper than a new request for this many bytes.
    static constexpr int64_t kShortSeekBytes = 256 * 1024;

    int32_t failure() const { return mapHttpFailure(mStream.failure(), mStream.status()); }

    int64_t readSome(std::span<uint8_t> out) override {
        if (mIsAtEnd) return 0;
        const int64_t count = mStream.read(out);
        if (count < 0) return failure();
        mStreamPosition += count;
        return count;
    }

    int32_t seekTo(int64_t position) override {
        mIsAtEnd = isSeekable() && position >= size();  // servers refuse such a range
        // The stream is left where it was, and mStreamPosition still tells where that is, so a
        // later seek back can start from it.
        if (mIsAtEnd) return 0;
        uint8_t skipped[4096];
        // From 1000 to 101000 the 100000 bytes between are read and thrown away; a step of 300000,
        // or any step back, skips this loop and makes a new request.
        while (position > mStreamPosition && position - mStreamPosition <= kShortSeekBytes) {
            const size_t count = std::min<size_t>(position - mStreamPosition, sizeof(skipped));
            if (readSome(std::span(skipped).first(count)) <= 0) break;
        }
        // The position alone is not enough: after a failed read it may match while the connection
        // is dead, and then the stream has to be opened again.
        if (position == mStreamPosition && failure() == 0) return 0;
        mStreamPosition = position;
        return mStream.open(url(), position) ? 0 : failure();
    }

    platform::HttpStream mStream;
    // Counts what has been taken from the stream. After a peek this is ahead of position(), so the
    // two must not be mixed.
    int64_t mStreamPosition = 0;
    bool mIsAtEnd = false;
};

// Files and RTMP, through the media library's protocols.
class LibrarySource final : public ByteSource {
public:
    LibrarySource(std::string url, const InputContext& context) : mUrl(std::move(url)), mContext(context) {}
    // avio_closep() accepts a null context, which is what remains when open() has failed.
    ~LibrarySource() override { avio_closep(&mInput); }

    int32_t open() {
        if (!mIsFile && !canFindServer()) return error::kNameNotResolved;
        AVDictionary* options = nullptr;
        av_dict_set(&options, "protocol_whitelist", mIsFile ? "file" : "rtmp,rtmps,tcp,tls", 0);
        // Not "timeout", which would make RTMP listen for a sender.
        av_dict_set_int(&options, "rw_timeout", std::chrono::microseconds(mContext.http.timeout).count(), 0);
        av_dict_set_int(&options, "tls_verify", mContext.http.verifyPeer, 0);
        const AVIOInterruptCB interrupt = mContext.libraryInterrupt();
        const int result = avio_open2(&mInput, address().c_str(), AVIO_FLAG_READ, &interrupt, &options);
        // avio_open2() leaves the entries it did not use in the dictionary, so it is freed on
        // success and failure alike.
        av_dict_free(&options);
        if (result < 0) return mapFFErrorCode(result);
        // Only a seekable local file gets a size. RTMP keeps -1, so isSeekable() is false for it,
        // and a negative error from avio_size() becomes -1 too.
        if (mIsFile && mInput->seekable) mSize = std::max<int64_t>(avio_size(mInput), -1);
        return 0;
    }
    int64_t size() const override { return mSize; }
    std::string url() const override { return mUrl; }

private:
    // Asked first, since nothing can interrupt the library while it waits for a name server.
    bool canFindServer() const {
        constexpr const char* kPort = "1935";
        return !platform::findHost(platform::hostOf(mUrl), kPort, mContext.http.resolveTimeout,
                                   mContext.interrupter)
                    .empty();
    }

    // A colon in a file's name must not be read as the end of a scheme.
    std::string address() const { return mIsFile && !mUrl.starts_with("file:") ? "file:" + mUrl : mUrl; }

    int64_t readSome(std::span<uint8_t> out) override {
        // The partial read returns what has arrived instead of waiting until the whole span is
        // full, which matters for a live stream.
        const int count = avio_read_partial(mInput, out.data(), static_cast<int>(out.size()));
        // For RTMP an input/output error counts as the end of the stream; for a file it stays an
        // error.
        const bool serverClosed = !mIsFile && count == AVERROR(EIO);
        if (count == AVERROR_EOF || serverClosed) return 0;
        if (count > 0 && !mIsFile) mContext.observer.onHttpBytes(count);
        return count < 0 ? mapFFErrorCode(count) : count;
    }

    int32_t seekTo(int64_t position) override {
        const int64_t result = avio_seek(mInput, position, SEEK_SET);
        return result < 0 ? mapFFErrorCode(static_cast<int>(result)) : 0;
    }

    const std::string mUrl;
    const InputContext& mContext;
    // Initialised from mUrl, so it must stay declared after it.
    const bool mIsFile = schemeOf(mUrl) == Scheme::kFile;
    AVIOContext* mInput = nullptr;
    int64_t mSize = -1;
};

std::string pathOf(const std::string& url) {
    constexpr std::string_view kScheme = "file:";
    return url.starts_with(kScheme) ? url.substr(kScheme.size()) : url;
}

// A named pipe. The media library would wait for its writer whatever happens.
class PipeSource final : public ByteSource {
public:
    PipeSource(std::string url, const InputContext& context) : mUrl(std::move(url)), mContext(context) {}
    ~PipeSource() override {
        if (mPipe >= 0) close(mPipe);
    }

    int32_t open() {
        // With O_NONBLOCK the open returns at once even if no writer has come; the waiting is left
        // to readSome(), where it can be interrupted.
        mPipe = ::open(pathOf(mUrl).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
        return mPipe < 0 ? mapFFErrorCode(AVERROR(errno)) : 0;
    }
    int64_t size() const override { return -1; }
    std::string url() const override { return mUrl; }

private:
    int64_t readSome(std::span<uint8_t> out) override {
        constexpr int kLookEveryMs = 100;  // when the interrupter has no descriptor
        while (!mContext.interrupter.isSet()) {
            // Before the writer has come, a read would find the end.
            pollfd waits[] = {{mPipe, POLLIN, 0}, {mContext.interrupter.descriptor(), POLLIN, 0}};
            // A time-out, a failed poll or a wake-up by the interrupter alone leads back to the
            // loop's condition, which decides whether to go on waiting.
            if (poll(waits, std::size(waits), kLookEveryMs) <= 0 || waits[0].revents == 0) continue;
            const ssize_t count = ::read(mPipe, out.data(), out.size());
            // Zero means that the writers have closed the pipe, and is passed on as the end.
            if (count >= 0) return count;
            if (errno != EAGAIN && errno != EINTR) return mapFFErrorCode(AVERROR(errno));
        }
        return AVERROR_EXIT;
    }
    int32_t seekTo(int64_t /*position*/) override { return error::kInvalidData; }

    const std::string mUrl;
    const InputContext& mContext;
    int mPipe = -1;
};

}  // namespace

platform::HttpSettings httpSettingsOf(AVValue& options) {
    platform::HttpSettings settings;
    const auto takeTimeout = [&](uint32_t key, std::chrono::milliseconds* timeout) {
        const std::chrono::microseconds value(options.getIntValue(key, 0));
        // Rounded up, so that 1500 microseconds become 2 ms and 1 microsecond does not become 0.
        // An option that is absent, zero or negative leaves the default in place.
        if (value.count() > 0) *timeout = std::chrono::ceil<std::chrono::milliseconds>(value);
    };
    takeTimeout(option::kNetworkTimeoutMicroseconds, &settings.timeout);
    takeTimeout(option::kQxmpDnsParseTimeout, &settings.resolveTimeout);
    settings.keepHost = options.getIntValue(option::kHttpKeepOriginHost, 0) > 0;
    settings.verifyPeer = options.getIntValue(option::kEnableCertVerify, 1) != 0;
    settings.receiveBufferBytes = options.getIntValue(option::kSetSocketRecvBufferSize, 0);
    return settings;
}

AVIOInterruptCB InputContext::libraryInterrupt() const {
    // The library hands the opaque pointer back on each call, so this context must stay at its
    // address while the input is open.
    return {[](void* self) -> int { return static_cast<const InputContext*>(self)->interrupter.isSet(); },
            const_cast<InputContext*>(this)};
}

Scheme schemeOf(const std::string& url) {
    const size_t end = url.find("://");
    // A path that starts with a slash is a file even if "://" occurs later in it.
    if (end == url.npos || url.starts_with('/')) return Scheme::kFile;
    std::string scheme = url.substr(0, end);
    // The cast to unsigned char is needed because std::tolower() is undefined for negative values,
    // which a plain char may hold.
    for (char& c : scheme) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    if (scheme == "http" || scheme == "https") return Scheme::kHttp;
    if (scheme == "rtmp" || scheme == "rtmps") return Scheme::kRtmp;
    return scheme == "file" ? Scheme::kFile : Scheme::kUnknown;
}

int32_t ByteSource::open(const std::string& url, const InputContext& context,
                         std::unique_ptr<ByteSource>* out) {
    if (context.openInstead) return context.openInstead(url, out);
    const auto keep = [out](auto source, auto... arguments) {
        const int32_t result = source->open(arguments...);
        // On failure the caller's pointer stays untouched, and the source is destroyed when this
        // returns.
        if (result == 0) *out = std::move(source);
        return result;
    };
    const Scheme scheme = schemeOf(url);
    if (context.takesOnlyHttp && scheme != Scheme::kHttp) return error::kProtocolNotFound;
    switch (scheme) {
        case Scheme::kHttp:
            return keep(std::make_unique<HttpSource>(context), url);
        case Scheme::kFile:
            // With the error code nothing is thrown; a path that cannot be examined counts as no
            // pipe, and LibrarySource reports the failure when it opens.
            if (std::error_code ignored; std::filesystem::is_fifo(pathOf(url), ignored))
                return keep(std::make_unique<PipeSource>(url, context));
            [[fallthrough]];
        case Scheme::kRtmp:
            return keep(std::make_unique<LibrarySource>(url, context));
        default:
            return error::kProtocolNotFound;
    }
}

int64_t ByteSource::read(std::span<uint8_t> out) {
    // Peeked bytes go out first and are not joined with new ones: with 8 peeked and 100 wanted,
    // this call returns 8 and the next one asks the source.
    int64_t count = static_cast<int64_t>(std::min(out.size(), mPeeked.size()));
    if (count > 0) {
        std::copy_n(mPeeked.begin(), count, out.begin());
        mPeeked.erase(mPeeked.begin(), mPeeked.begin() + count);
    } else {
        count = readSome(out);
    }
    if (count > 0) mPosition += count;
    mHasFailed |= count < 0;
    return count;
}

int64_t ByteSource::readFully(std::span<uint8_t> out) {
    size_t filled = 0;
    while (filled < out.size()) {
        const int64_t count = read(out.subspan(filled));
        // An error hides the bytes that were read before it, although position() has already moved
        // past them.
        if (count < 0) return count;
        if (count == 0) break;
        filled += count;
    }
    return static_cast<int64_t>(filled);
}

int64_t ByteSource::peek(std::span<uint8_t> out) {
    const int64_t count = readFully(out);
    if (count > 0) {
        // Put back in front, since readFully() may have taken only part of what was peeked before.
        // After peeks of 8 and then 100 bytes, the buffer holds 100, not 108.
        mPeeked.insert(mPeeked.begin(), out.begin(), out.begin() + count);
        mPosition -= count;
    }
    return count;
}

int32_t ByteSource::seek(int64_t position) {
    if (position == mPosition && !mHasFailed) return 0;
    // The source itself is already past the peeked bytes, so they would be wrong at any other
    // position.
    mPeeked.clear();
    mPosition = position;
    const int32_t result = seekTo(position);
    // A failed seek leaves the mark set, so that even a seek to the same position tries the source
    // again.
    mHasFailed = result != 0;
    return result;
}

}  // namespace com::zq::qxm::player
