/*
 * Stateless helpers for text, numbers, directories and address literals. Character tests and
 * number parsing here don't depend on the process's locale: they use ASCII ranges, from_chars and
 * to_chars, or strtod with a fixed "C" locale. Failures come back as a default value, false or an
 * empty string, so callers have to check for those. The data directory is found by going through
 * the environment first and then the current directory, and it is created on demand.
 */
#include "core/base/TesselUtils.h"

#include <arpa/inet.h>
#include <locale.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <system_error>
#include <utility>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::base {
namespace {

constexpr std::string_view kDataDirectoryName = "com.zq.orvane2";

// The range from tab to carriage return also covers line feed, vertical tab and form feed.
constexpr bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
constexpr char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

// Takes its view by value, so the caller's view stays as it is; trimView shortens the view it is
// given.
std::string_view trimmed(std::string_view view) { return TesselUtils::trimView(view); }

template <class Integer>
Integer toInteger(std::string_view text, Integer defaultValue) {
    Integer value{};
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, value);
    // The whole text has to be used up. "12x", " 5", "+5", an empty text and a number too large
    // for the type all give the default.
    return error == std::errc() && stop == end ? value : defaultValue;
}

locale_t cLocale() {
    // Made once and kept for the life of the process. It fixes "." as the decimal point, even if
    // the process runs with a locale that uses a comma.
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

// The number of bytes of the sequence that starts the text, or 0 when it is ill-formed.
size_t utf8SequenceLength(std::string_view text) {
    const auto lead = static_cast<uint8_t>(text[0]);
    if (lead < 0x80) return 1;
    // Bytes from 0x80 to 0xBF can't start a sequence, 0xC0 and 0xC1 would start overlong ones, and
    // those above 0xF4 lie beyond Unicode.
    if (lead < 0xC2 || lead > 0xF4) return 0;
    const size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    if (text.size() < length) return 0;
    // The second byte also keeps out overlong forms, surrogates and what lies beyond U+10FFFF.
    const auto second = static_cast<uint8_t>(text[1]);
    // The usual range is 0x80 to 0xBF, and four lead bytes narrow it. ED A0 80 would be the
    // surrogate U+D800, so after ED the second byte ends at 9F; F4 90 would start U+110000, so
    // after F4 it ends at 8F.
    const uint8_t lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    const uint8_t highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    if (second < lowest || second > highest) return 0;
    for (size_t i = 2; i < length; ++i)
        if ((text[i] & 0xC0) != 0x80) return 0;
    return length;
}

// Address literals are trimmed of fewer characters than other texts.
std::string trimmedAddress(const std::string& text) {
    constexpr const char* kBlanks = " \t\n\r";
    const size_t first = text.find_first_not_of(kBlanks);
    return first == std::string::npos ? std::string()
                                      : text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

bool isAddress(int family, const std::string& text) {
    unsigned char address[sizeof(in6_addr)];
    // The result is 1 for an address, 0 for other text and -1 for a family that isn't supported;
    // errno is set only for the last. The buffer has the size of an IPv6 address, which holds an
    // IPv4 one too.
    const int result = inet_pton(family, text.c_str(), address);
    if (result < 0) TESSEL_LOGE(nullptr, "inet_pton failed: %s", std::strerror(errno));
    return result == 1;
}

}  // namespace

const std::string& TesselUtils::emptyString() {
    // Never deleted, so the reference stays usable even while static objects are destroyed at
    // exit.
    static const auto* empty = new std::string;
    return *empty;
}

const std::vector<std::string>& TesselUtils::emptyStringList() {
    static const auto* empty = new std::vector<std::string>;
    return *empty;
}

// Wraps around at 32 bits. The cast makes bytes from 0x80 up count the same whether char is signed
// or not. "ab" gives 97 * 31 + 98 = 3105.
uint32_t TesselUtils::hashString(std::string_view text) {
    uint32_t hash = 0;
    for (char c : text) hash = hash * 31 + static_cast<uint8_t>(c);
    return hash;
}

std::string_view TesselUtils::trimView(std::string_view& view) {
    while (!view.empty() && isBlank(view.front())) view.remove_prefix(1);
    while (!view.empty() && isBlank(view.back())) view.remove_suffix(1);
    return view;
}

// 0 means that there is nothing but blanks. The cast keeps bytes from 0x80 up positive.
int32_t TesselUtils::firstNonSpace(std::string_view text) {
    const auto it = std::find_if_not(text.begin(), text.end(), isBlank);
    return it == text.end() ? 0 : static_cast<uint8_t>(*it);
}

int32_t TesselUtils::lastNonSpace(std::string_view text) {
    const auto it = std::find_if_not(text.rbegin(), text.rend(), isBlank);
    return it == text.rend() ? 0 : static_cast<uint8_t>(*it);
}

std::string TesselUtils::removeSpaces(const std::string& text) {
    std::string result = text;
    std::erase_if(result, isBlank);
    return result;
}

// Checks the form, not the range, and is more lenient than toInt: " +5 " is an integer here, but
// toInt returns its default for it.
bool TesselUtils::isInteger(std::string_view text) {
    trimView(text);
    if (!text.empty() && (text[0] == '+' || text[0] == '-')) text.remove_prefix(1);
    return !text.empty() && std::all_of(text.begin(), text.end(), isDigit);
}

// Accepts what strtod reads, so "0x10" counts as a number too. Infinity, NaN and values out of a
// double's range don't.
bool TesselUtils::isNumber(const std::string& text) {
    const std::string_view number = trimmed(text);
    if (number.empty()) return false;
    // strtod sets errno on a range error but doesn't clear it on success, so it has to be 0 before
    // the call. The caller's value is put back afterwards.
    const int savedErrno = std::exchange(errno, 0);
    char* end = nullptr;
    const double value = readDouble(number.data(), &end);
    const bool inRange = errno != ERANGE;
    errno = savedErrno;
    return end == number.data() + number.size() && std::isfinite(value) && inRange;
}

int32_t TesselUtils::toInt(std::string_view text, int32_t defaultValue) {
    return toInteger(text, defaultValue);
}

int64_t TesselUtils::toInt64(std::string_view text, int64_t defaultValue) {
    return toInteger(text, defaultValue);
}

double TesselUtils::toDouble(const std::string& text, double defaultValue) {
    // A blank after the number is refused, one before it isn't.
    if (text.empty() || isBlank(text.back()) || !isNumber(text)) return defaultValue;
    return readDouble(text.c_str(), nullptr);
}

double TesselUtils::readDouble(const char* text, char** end) { return strtod_l(text, end, cLocale()); }

float TesselUtils::readFloat(const char* text, char** end) { return strtof_l(text, end, cLocale()); }

std::string TesselUtils::printDouble(double value, std::chars_format format, int precision) {
    // In fixed format a sign, 309 digits and the point take 311 characters, which leaves room for
    // 89 decimal places. A larger precision may not fit.
    char buffer[400];  // the largest double has 309 digits before the point
    const auto result = std::to_chars(buffer, buffer + sizeof buffer, value, format, precision);
    return std::string(buffer, result.ptr);
}

std::vector<std::string> TesselUtils::split(const std::string& text, const std::string& delimiter) {
    std::vector<std::string> pieces;
    if (text.empty() || delimiter.empty()) return pieces;
    // Both line delimiters cut at "\n" alone, so a "\r" before it stays with its piece.
    const bool lines = delimiter == "\n" || delimiter == "\r\n";
    const std::string_view separator = lines ? std::string_view("\n") : std::string_view(delimiter);
    size_t begin = 0;
    for (size_t end; (end = text.find(separator, begin)) != std::string::npos; begin = end + separator.size())
        pieces.push_back(text.substr(begin, end - begin));
    // Text after the last separator is a piece even when it is empty, except for lines: "a,b,"
    // gives "a", "b" and "", while "a\nb\n" gives two lines.
    if (!lines || begin < text.size()) pieces.push_back(text.substr(begin));
    return pieces;
}

std::string TesselUtils::join(const std::vector<std::string>& pieces, std::string_view delimiter) {
    std::string text;
    for (size_t i = 0; i < pieces.size(); ++i) {
        if (i > 0) text += delimiter;
        text += pieces[i];
    }
    return text;
}

// Folds ASCII letters only; other bytes have to match exactly. Texts of different length are
// unequal.
bool TesselUtils::equalsIgnoreCase(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return lower(x) == lower(y); });
}

bool TesselUtils::startsWith(std::string_view text, std::string_view prefix, bool ignoreCase) {
    // substr stops at the end of a shorter text, so the lengths then differ and the result is
    // false.
    return ignoreCase ? equalsIgnoreCase(text.substr(0, prefix.size()), prefix) : text.starts_with(prefix);
}

bool TesselUtils::endsWith(std::string_view text, std::string_view suffix, bool ignoreCase) {
    if (!ignoreCase) return text.ends_with(suffix);
    // The size is compared first because the subtraction would wrap around for a text shorter than
    // the suffix.
    return text.size() >= suffix.size() && equalsIgnoreCase(text.substr(text.size() - suffix.size()), suffix);
}

int32_t TesselUtils::indexOf(std::string_view text, std::string_view needle) {
    const size_t position = text.find(needle);
    return position == std::string_view::npos ? -1 : static_cast<int32_t>(position);
}

// hexDigits needs 16 characters and decides the case of the escapes. Encoding goes byte by byte:
// "/" is 0x2F and becomes "%2F", and a two-byte UTF-8 character becomes two escapes.
std::string TesselUtils::urlEncode(std::string_view text, const char* hexDigits) {
    std::string result;
    result.reserve(text.size());
    for (char c : text) {
        const char folded = lower(c);
        if (isDigit(c) || (folded >= 'a' && folded <= 'z') || c == '-' || c == '.' || c == '_' || c == '~') {
            result += c;
        } else {
            const auto byte = static_cast<uint8_t>(c);
            result += {'%', hexDigits[byte >> 4], hexDigits[byte & 15]};
        }
    }
    return result;
}

bool TesselUtils::hasControlBytes(std::string_view text) {
    // Without the cast, bytes from 0x80 up would be negative where char is signed and count as
    // control bytes.
    return std::ranges::any_of(text, [](char c) { return static_cast<uint8_t>(c) < ' ' || c == '\x7f'; });
}

bool TesselUtils::isValidUtf8(std::string_view view) {
    while (!view.empty()) {
        const size_t length = utf8SequenceLength(view);
        if (length == 0) return false;
        view.remove_prefix(length);
    }
    return true;
}

std::string TesselUtils::groupDigits(int64_t value, char separator) {
    std::string text = std::to_string(value);
    const ptrdiff_t firstDigit = value < 0 ? 1 : 0;
    // Goes from right to left, so an insertion doesn't shift the places still to come. For -123456
    // the separator goes in at 4; the next place, 1, is the first digit, and the loop ends without
    // putting one behind the minus sign.
    for (ptrdiff_t i = static_cast<ptrdiff_t>(text.size()) - 3; i > firstDigit; i -= 3)
        text.insert(text.begin() + i, separator);
    return text;
}

std::string TesselUtils::baseDirectory() {
    // The convention is to ignore a relative path here.
    if (const char* dataHome = std::getenv("XDG_DATA_HOME"); dataHome && *dataHome == '/') return dataHome;
    if (const char* home = std::getenv("HOME"); home && *home) return std::string(home) + "/.local/share";
    std::error_code error;
    const std::string current = std::filesystem::current_path(error).string();
    return error ? std::string() : current + "/.local/share";
}

// Returns an empty string when there is no base directory or the directory can't be made.
std::string TesselUtils::dataPath() {
    std::string path = baseDirectory();
    if (path.empty()) {
        TESSEL_LOGE(nullptr, "get data path failed");
        return path;
    }
    path.append("/").append(kDataDirectoryName);
    // Another thread or process may make the directory at the same time, so only its being there counts.
    if (!isDirectory(makeDirectories(path))) {
        TESSEL_LOGE(nullptr, "create data path failed");
        return emptyString();
    }
    return path;
}

std::string TesselUtils::parentPath(const std::string& path) {
    return std::filesystem::path(path).parent_path().string();
}

bool TesselUtils::isDirectory(const std::string& path) {
    std::error_code error;
    return std::filesystem::is_directory(path, error);
}

// symlink_status doesn't follow links, so a link to a file isn't a regular file here, whereas
// isDirectory accepts a link to a directory.
bool TesselUtils::isRegularFile(const std::string& path) {
    std::error_code error;
    return std::filesystem::is_regular_file(std::filesystem::symlink_status(path, error));
}

// Returns the path whether or not it could be made, so the caller has to check it, as dataPath
// does.
std::string TesselUtils::makeDirectories(const std::string& path) {
    std::error_code error;
    std::filesystem::create_directories(path, error);
    return path;
}

bool TesselUtils::isIPv4(const std::string& text) {
    if (text.empty()) {
        TESSEL_LOGD(nullptr, "IPv4 address is empty");
        return false;
    }
    return isAddress(AF_INET, trimmedAddress(text));
}

bool TesselUtils::isIPv6(const std::string& text) {
    if (text.empty()) {
        TESSEL_LOGE(nullptr, "IPv6 address is empty");
        return false;
    }
    std::string address = trimmedAddress(text);
    // "[::1]" is checked as "::1". The size test also covers a text of nothing but blanks, which
    // is empty here and has no front or back.
    if (address.size() > 1 && address.front() == '[' && address.back() == ']')
        address = address.substr(1, address.size() - 2);
    return isAddress(AF_INET6, address);
}

// Text that isn't IPv4 is tried as IPv6, so an empty text is logged by both checks.
bool TesselUtils::isIP(const std::string& text) { return isIPv4(text) || isIPv6(text); }

}  // namespace tesselplayer::base
