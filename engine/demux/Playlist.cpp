/*
 * Reads HLS playlists and decides what may be opened from them and where playing goes on.
 * Playlist::read() checks the signature, loads the text up to a limit and hands it to Reader,
 * which goes through it line by line: tags set state, and the next address takes it along into a
 * segment or a variant. Addresses stay as written until open() resolves them against the list's
 * url. The functions that compare segment numbers serve to go on in a list that was loaded anew.
 */
#include "engine/demux/Playlist.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <optional>
#include <utility>

#include "engine/demux/ByteReader.h"
#include "platform/http_stream.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

constexpr std::string_view kSignature = "#EXTM3U";

// No real playlist has as many.
constexpr size_t kMaxBytes = 4 << 20;
constexpr size_t kMaxVariants = 256;  // with their sounds
constexpr size_t kMaxParts = 100'000;

constexpr double kMaxSeconds = 1e6;
constexpr int64_t kMaxNumber = int64_t{1} << 60;  // sums of a few don't overflow

// Takes what stands before the separator off the text.
std::string_view take(std::string_view* text, char separator) {
    // Without the separator find() gives npos, so the whole text is taken and nothing is left; the
    // minimum below keeps remove_prefix() inside the text.
    const std::string_view taken = text->substr(0, text->find(separator));
    text->remove_prefix(std::min(taken.size() + 1, text->size()));
    return taken;
}

std::string_view trimmed(std::string_view text) {
    constexpr char kSpaces[] = " \t\r";
    text.remove_prefix(std::min(text.find_first_not_of(kSpaces), text.size()));
    // In a blank text nothing is found, and npos + 1 is 0, which gives an empty view.
    return text.substr(0, text.find_last_not_of(kSpaces) + 1);
}

// The number at the beginning, if it is one that makes sense.
template <class Number>
Number numberIn(std::string_view text, Number highest) {
    // from_chars() leaves this 0 when there is no number or it doesn't fit. It stops at the first
    // character that doesn't belong, so "9.5,title" gives 9.5. A NaN fails both comparisons and
    // becomes 0 as well.
    Number number = 0;
    text = trimmed(text);
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number >= 0 && number <= highest ? number : 0;
}

// From a list such as A=1,B="x,y".
std::string_view attribute(std::string_view list, std::string_view wanted) {
    while (!list.empty()) {
        const std::string_view name = trimmed(take(&list, '='));
        const bool isQuoted = list.starts_with('"');
        if (isQuoted) list.remove_prefix(1);
        const std::string_view value = take(&list, isQuoted ? '"' : ',');
        // The value ended at its closing quote, so the comma after it has to go before the next
        // name is read.
        if (isQuoted) take(&list, ',');
        if (name == wanted) return value;
    }
    return {};
}

// Keeps views into the text it reads, so the text must outlive it; what goes into the list is
// copied.
class Reader {
public:
    explicit Reader(Playlist& out) : mList(out) {}

    // False when the list can't be played.
    bool read(std::string_view text) {
        while (!text.empty())
            if (!readLine(trimmed(take(&text, '\n')))) return false;
        // A list with both segments and variants is refused, while one with neither passes.
        return mList.segments.empty() || mList.variants.empty();
    }

private:
    bool readLine(std::string_view line) {
        if (line.empty()) return true;
        if (line.front() != '#') return takeAddress(line);
        const std::string_view tag = take(&line, ':');
        if (tag == "#EXTINF") {
            mDurationMs = numberIn(line, kMaxSeconds) * 1000;
        } else if (tag == "#EXT-X-DISCONTINUITY") {
            mIsDiscontinuous = true;
        } else if (tag == "#EXT-X-BYTERANGE") {
            mRange = line;
        } else if (tag == "#EXT-X-KEY") {
            return takeKey(line);
        } else if (tag == "#EXT-X-MAP") {
            return takeHeader(line);
        } else if (tag == "#EXT-X-TARGETDURATION") {
            mList.targetMs = numberIn(line, kMaxSeconds) * 1000;
        } else if (tag == "#EXT-X-MEDIA-SEQUENCE") {
            mList.firstNumber = numberIn(line, kMaxNumber);
        } else if (tag == "#EXT-X-ENDLIST") {
            mList.isFinished = true;
        } else if (tag == "#EXT-X-STREAM-INF") {
            // Waits in mVariant for its address; a variant without one doesn't get into the list.
            mVariant = {.soundGroup = std::string(attribute(line, "AUDIO")),
                        .bitrate = numberIn(attribute(line, "BANDWIDTH"), kMaxNumber)};
        } else if (tag == "#EXT-X-MEDIA" && attribute(line, "TYPE") == "AUDIO") {
            mList.sounds.push_back({std::string(attribute(line, "URI")),
                                    std::string(attribute(line, "GROUP-ID")),
                                    attribute(line, "DEFAULT") == "YES"});
        }
        return mList.variants.size() + mList.sounds.size() <= kMaxVariants;
    }

    bool takeAddress(std::string_view address) {
        // A variant goes before a segment. An address with neither tag before it is skipped, but
        // still counts as a part.
        if (mVariant) {
            mVariant->address = address;
            mList.variants.push_back(*std::exchange(mVariant, std::nullopt));
        } else if (mDurationMs) {
            // part() reads mRangeEnd, so that is moved on afterwards. The range is used up here,
            // so a next address without one means its whole file.
            Playlist::Part media = part(address, std::exchange(mRange, {}));
            // After 1000@500 this is 1500, where a following range of 800 without a beginning
            // starts. An unknown size of -1 counts as 0.
            mRangeEnd = std::min(media.begin + std::max<int64_t>(media.size, 0), kMaxNumber);
            mList.segments.push_back({std::move(media), mHeader, *std::exchange(mDurationMs, std::nullopt),
                                      std::exchange(mIsDiscontinuous, false)});
        }
        return mList.variants.size() + mList.sounds.size() <= kMaxVariants && ++mParts <= kMaxParts;
    }

    bool takeKey(std::string_view line) {
        mKey.reset();
        const std::string_view method = attribute(line, "METHOD");
        if (method == "NONE") return true;
        // A new object for each key: the parts made before share the old one and keep it.
        mKey = std::make_shared<std::string>(attribute(line, "URI"));
        mIv = attribute(line, "IV");
        return method == "AES-128" && !mKey->empty();
    }

    bool takeHeader(std::string_view line) {
        // Made with the key that holds at this line, and shared by the segments that follow until
        // another header comes.
        mHeader =
            std::make_shared<Playlist::Part>(part(attribute(line, "URI"), attribute(line, "BYTERANGE")));
        return ++mParts <= kMaxParts;
    }

    Playlist::Part part(std::string_view address, std::string_view range) {
        Playlist::Part part = {.address = std::string(address), .key = mKey};
        if (!range.empty()) {
            part.size = numberIn(take(&range, '@'), kMaxNumber);
            // Without a beginning it goes on where the segment before it ends.
            part.begin = range.empty() ? mRangeEnd : numberIn(range, kMaxNumber);
        }
        if (mKey) part.iv = iv();
        return part;
    }

    // Hexadecimal digits, or else the segment's number.
    std::array<uint8_t, 16> iv() const {
        std::array<uint8_t, 16> iv = {};
        // The segment isn't in the list yet, so the end number is its own. It is written from the
        // last byte backwards: 258 gives 1 and 2 in the last two bytes and 0 before them.
        uint64_t number = mList.endNumber();
        for (size_t i = iv.size(); mIv.empty() && i > 0; number >>= 8) iv[--i] = static_cast<uint8_t>(number);
        constexpr size_t kPrefix = 2;  // 0x
        // The first two characters are skipped unchecked. Where there are too few digits, the
        // remaining bytes stay 0.
        for (size_t i = 0; i < iv.size() && kPrefix + 2 * i + 2 <= mIv.size(); ++i) {
            const char* digits = mIv.data() + kPrefix + 2 * i;
            std::from_chars(digits, digits + 2, iv[i], 16);
        }
        return iv;
    }

    Playlist& mList;
    size_t mParts = 0;
    // For the next address alone.
    std::optional<double> mDurationMs;
    std::optional<Playlist::Variant> mVariant;
    std::string_view mRange;
    bool mIsDiscontinuous = false;
    // Until there is another.
    std::shared_ptr<const std::string> mKey;
    std::string_view mIv;
    std::shared_ptr<const Playlist::Part> mHeader;
    int64_t mRangeEnd = 0;
};

}  // namespace

int32_t Playlist::open(const std::string& address, const InputContext& context,
                       std::unique_ptr<ByteSource>* out) const {
    // Each address from a list passes through resolve(), so one that it refuses isn't opened.
    const std::string resolved = resolve(address);
    return resolved.empty() ? int32_t{error::kProtocolNotFound} : ByteSource::open(resolved, context, out);
}

int32_t Playlist::openList(const std::string& address, const InputContext& context, Playlist* out) const {
    std::unique_ptr<ByteSource> source;
    const int32_t result = open(address, context, &source);
    return result != 0 ? result : read(*source, out);
}

int32_t Playlist::read(ByteSource& source, Playlist* out) {
    // Looked at before anything is loaded, so that a long file of another kind isn't read into
    // memory.
    if (!isIn(source)) return error::kInvalidData;
    std::string text;
    uint8_t buffer[16 * 1024];
    for (int64_t count; (count = source.read(buffer)) != 0;) {
        if (count < 0) return static_cast<int32_t>(count);
        text.append(asText(Bytes(buffer, count)));
        if (text.size() > kMaxBytes) return error::kInvalidData;
    }
    *out = {.url = source.url()};
    // Fills the list as it goes, so after an error it may hold a part of it.
    return Reader(*out).read(text) ? 0 : error::kInvalidData;
}

bool Playlist::reaches(int32_t number) const {
    // Another server's list may be a little older, unless it has just begun.
    constexpr int64_t kMostMissing = 2;
    // The difference is cut to 32 bits, as the number was, so the two compare even past that
    // range. With ten segments that end at 110, 112 is reached and 113 isn't; with a single
    // segment 110 is the highest.
    return static_cast<int32_t>(number - endNumber()) <= std::min(kMostMissing, std::ssize(segments) - 1);
}

bool Playlist::goesOnFrom(int32_t number) const {
    constexpr int32_t kMostInAStall = 30;
    const auto more = static_cast<int32_t>(endNumber() - number);
    return more > 0 && more <= kMostInAStall;
}

Playlist Playlist::askAgain(const InputContext& context) const {
    constexpr std::chrono::milliseconds kPause{1000};
    context.interrupter.sleepFor(kPause);
    std::unique_ptr<ByteSource> source;
    Playlist next;
    // Goes to the url after redirects, not to the address first asked for.
    const bool isThere = ByteSource::open(url, context, &source) == 0 && read(*source, &next) == 0;
    return isThere && !next.segments.empty() ? next : *this;
}

int64_t Playlist::countPlayed(const InputContext& context) const {
    // If a finished list was left at 104 of 110, six segments remain, so of ten here four count as
    // played. Otherwise the segment's own number decides: 104 in a list from 100 on gives four as
    // well, and a number before the first gives 0.
    const int64_t next = context.nextSegment, end = context.playlistEnd, size = std::ssize(segments);
    const bool takesOver = !isFinished && end == next && goesOnFrom(context.nextSegment);
    if (end != 0 && !takesOver)  // as much is left, but a live list is begun as usual
        return isFinished ? std::clamp<int64_t>(size - static_cast<int32_t>(end - next), 0, size) : 0;
    if (next == 0 || !reaches(context.nextSegment)) return 0;
    return std::max<int64_t>(static_cast<int32_t>(next - firstNumber), 0);
}

bool Playlist::isIn(ByteSource& source) {
    uint8_t start[kSignature.size()] = {};
    // The buffer is zeroed, so a source shorter than the signature doesn't match it.
    return source.peek(start) > 0 && asText(start) == kSignature;
}

std::string Playlist::resolve(const std::string& address) const {
    if (schemeOf(url) == Scheme::kHttp) {
        const std::string resolved = platform::resolveUrl(url, address);
        return schemeOf(resolved) == Scheme::kHttp ? resolved : "";  // not a file of ours
    }
    // A list on disk names files beside it. With a path that is absolute, the operator drops the
    // folder.
    if (address.find("://") == address.npos) return std::filesystem::path(url).parent_path() / address;
    return schemeOf(address) == Scheme::kRtmp ? "" : address;
}

}  // namespace com::zq::qxm::player
