// Small helpers for texts, numbers, paths and address literals. All of them may be called from any thread.
#pragma once

#include <charconv>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tesselplayer::base {

class TesselRandomEngine;

// Blanks are space, tab, line feed, vertical tab, form feed and carriage return. Numbers are read and written
// with a decimal point whatever the host's locale is.
class TesselUtils {
public:
    // What getters that return a reference answer when they have nothing.
    static const std::string& emptyString();
    static const std::vector<std::string>& emptyStringList();

    static uint32_t hashString(std::string_view text);  // h = h * 31 + byte

    static std::string_view trimView(std::string_view& view);  // also trims the argument itself
    static int32_t firstNonSpace(std::string_view text);       // 0 when there is none
    static int32_t lastNonSpace(std::string_view text);
    static std::string removeSpaces(const std::string& text);  // everywhere, not only at the ends

    // The tests allow blanks around the number and a "+"; the conversions don't, apart from blanks before a
    // double.
    static bool isInteger(std::string_view text);
    static bool isNumber(const std::string& text);
    static int32_t toInt(std::string_view text, int32_t defaultValue);
    static int64_t toInt64(std::string_view text, int64_t defaultValue);
    static double toDouble(const std::string& text, double defaultValue);

    // strtod and strtof in the C locale.
    static double readDouble(const char* text, char** end);
    static float readFloat(const char* text, char** end);
    // What printf writes in the C locale for "%.*f" (fixed) and "%.*g" (general).
    static std::string printDouble(double value, std::chars_format format, int precision);

    // Keeps empty pieces. A delimiter of "\n" or "\r\n" reads lines instead: no piece follows a final line
    // feed.
    static std::vector<std::string> split(const std::string& text, const std::string& delimiter);
    static std::string join(const std::vector<std::string>& pieces, std::string_view delimiter);

    static bool equalsIgnoreCase(std::string_view a, std::string_view b);
    static bool startsWith(std::string_view text, std::string_view prefix, bool ignoreCase);
    static bool endsWith(std::string_view text, std::string_view suffix, bool ignoreCase);
    static int32_t indexOf(std::string_view text, std::string_view needle);  // -1 when absent

    // Letters, digits and "-._~" stay, other bytes become "%2f".
    static std::string urlEncode(std::string_view text, const char* hexDigits = "0123456789abcdef");
    static bool isValidUtf8(std::string_view view);
    static bool hasControlBytes(std::string_view text);             // line ends among them
    static std::string groupDigits(int64_t value, char separator);  // 1234567 gives 1'234'567

    static TesselRandomEngine& randomEngine();  // shared by the process, see TesselRandomEngine.h

    static std::string baseDirectory();  // the user's data directory, possibly empty
    static std::string dataPath();  // the library's own folder in it, created when missing; empty on failure
    static std::string parentPath(const std::string& path);
    static bool isDirectory(const std::string& path);
    static bool isRegularFile(const std::string& path);           // false for a symbolic link
    static std::string makeDirectories(const std::string& path);  // with all parents; returns the path

    // Address literals, with blanks around them; an IPv6 literal may stand in brackets.
    static bool isIPv4(const std::string& text);
    static bool isIPv6(const std::string& text);
    static bool isIP(const std::string& text);
};

// A text that one thread sets and others read. A copy starts with the same text.
class TesselGuardedString {
public:
    explicit TesselGuardedString(std::string value = {}) : mValue(std::move(value)) {}
    TesselGuardedString(const TesselGuardedString& other) : mValue(other.get()) {}
    TesselGuardedString& operator=(const TesselGuardedString& other) {
        set(other.get());
        return *this;
    }

    void set(std::string value) {
        std::lock_guard lock(mMutex);
        mValue.swap(value);
    }
    std::string get() const {
        std::lock_guard lock(mMutex);
        return mValue;
    }

private:
    mutable std::mutex mMutex;
    std::string mValue;
};

}  // namespace tesselplayer::base
