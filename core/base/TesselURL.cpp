/*
 * Parses a URL from left to right by cutting pieces off the front of one view: scheme, authority,
 * path, query, fragment. The given text is kept beside the parts and returned as it is until a
 * setter changes a part; after that toString joins the parts anew. Query changes go through
 * parseQuery, a merged map and setQuery, which writes the old keys in their old order. Writing a
 * public part directly doesn't mark the URL as changed, so changes have to use the setters.
 */
#include "core/base/TesselURL.h"

#include <algorithm>
#include <map>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {
namespace {

constexpr size_t npos = std::string_view::npos;

// Cuts the text up to the first of the stop characters off its front.
std::string_view takeUntil(std::string_view& text, std::string_view stops) {
    // With no stop character find_first_of gives npos, and the rest of the text is taken. A stop
    // character that is found stays in the text, so the caller can tell by it which part comes
    // next.
    const std::string_view taken = text.substr(0, text.find_first_of(stops));
    text.remove_prefix(taken.size());
    return taken;
}

// Text that is empty, has other characters or overflows becomes -1 and is refused, which also
// means front() is reached only with a character there. The check for "-" is for "-0", which would
// pass as 0.
bool isPort(std::string_view text) {
    const int32_t port = TesselUtils::toInt(text, -1);
    return port >= 0 && port <= UINT16_MAX && text.front() != '-';
}

template <class Visit>
void forEachParameter(const std::string& query, Visit visit) {
    // The key runs up to the next "=", whatever lies between, and the value up to the "&" after
    // it. "flag&x=1&tail" gives the key "flag&x" with the value "1"; then begin is 9, no "="
    // follows, and "tail" isn't visited.
    for (size_t begin = 0; begin < query.size();) {
        const size_t equals = query.find('=', begin);
        if (equals == npos) break;
        const size_t end = std::min(query.find('&', equals), query.size());
        visit(query.substr(begin, equals - begin), query.substr(equals + 1, end - equals - 1));
        begin = end + 1;
    }
}

}  // namespace

TesselURL::TesselURL(const std::string& url) : mText(url) {
    std::string_view rest = url;
    if (const size_t end = rest.find("://"); end != npos) {
        scheme = rest.substr(0, end);
        rest.remove_prefix(end + 3);
    } else if (const size_t colon = rest.find_first_of(":/"); colon != npos && rest[colon] == ':') {
        scheme = rest.substr(0, colon);
        rest.remove_prefix(colon + 1);
    }
    parseAuthority(takeUntil(rest, "/?#"));
    path = takeUntil(rest, "?#");
    if (rest.starts_with('?')) query = takeUntil(rest, "#").substr(1);
    if (rest.starts_with('#')) fragment = rest.substr(1);
    mValid = !host.empty();
}

void TesselURL::parseAuthority(std::string_view authority) {
    // The last "@" ends the user info, but the first ":" in it ends the user: "u:p:q@h" gives the
    // password "p:q", and "a@b@h" the user "a@b".
    if (const size_t at = authority.rfind('@'); at != npos) {
        const std::string_view userInfo = authority.substr(0, at);
        const size_t colon = userInfo.find(':');
        user = userInfo.substr(0, colon);
        if (colon != npos) password = userInfo.substr(colon + 1);
        authority.remove_prefix(at + 1);
    }
    std::string_view hostText = authority, portText;
    if (authority.starts_with('[')) {
        const size_t end = authority.find(']');
        // Without the closing bracket the host is empty, which makes the URL invalid. Text after
        // the bracket that isn't ":" and a port is dropped.
        hostText = end == npos ? std::string_view() : authority.substr(1, end - 1);
        if (end != npos && authority.substr(end + 1).starts_with(':')) portText = authority.substr(end + 2);
        if (!isPort(portText)) portText = {};
    } else if (const size_t colon = authority.rfind(':');
               colon != npos && isPort(authority.substr(colon + 1))) {
        hostText = authority.substr(0, colon);
        portText = authority.substr(colon + 1);
    }
    if (TesselUtils::hasControlBytes(hostText)) return;  // it would break the request header that it ends in
    host = hostText;
    port = portText;
}

// Setting an equal value isn't a change, so the text as it was given survives it.
void TesselURL::set(std::string& part, const std::string& text) {
    if (part == text) return;
    part = text;
    mModified = true;
}

// The reference is to mText, so a later call that builds another text changes what the caller
// sees. Copy it to keep it.
const std::string& TesselURL::toString(bool withScheme, bool withPort, bool withQuery) {
    const bool isWhole = withScheme && withPort && withQuery;
    if (isWhole && !mModified) return mText;
    mText = withScheme ? scheme + "://" : std::string();
    appendAuthority(mText, withPort);
    mText += path;
    if (withQuery && !query.empty()) mText.append("?").append(query);
    if (withQuery && !fragment.empty()) mText.append("#").append(fragment);
    mModified = !isWhole;  // the text isn't the whole URL now
    return mText;
}

std::string TesselURL::origin() const {
    std::string text = scheme + "://";
    appendAuthority(text, true);
    return text;
}

std::string TesselURL::withoutCredentials(std::string url) {
    const size_t schemeEnd = url.find("://");
    if (schemeEnd == npos) return url;
    const size_t start = schemeEnd + 3;
    const size_t at = std::string_view(url).substr(0, url.find_first_of("/?#", start)).rfind('@');
    if (at != npos && at >= start) url.erase(start, at + 1 - start);
    return url;
}

void TesselURL::appendAuthority(std::string& text, bool withPort) const {
    if (!user.empty()) {
        text += user;
        if (!password.empty()) text.append(":").append(password);
        text += "@";
    }
    // A host given to setHost may bring its own brackets, which must not be doubled.
    const bool isBracketed = host.starts_with('[') && host.ends_with(']');
    if (!isBracketed && TesselUtils::isIPv6(host))
        text.append("[").append(host).append("]");
    else
        text += host;
    if (withPort && !port.empty()) text.append(":").append(port);
}

TesselURLQuery TesselURL::parseQuery() const {
    TesselURLQuery parameters;
    forEachParameter(
        query, [&](std::string key, std::string value) { parameters[std::move(key)] = std::move(value); });
    return parameters;
}

// Keys missing from the parameters are dropped, so a caller who wants to keep the old ones has to
// pass them too.
void TesselURL::setQuery(const TesselURLQuery& parameters) {
    std::string text;
    const auto append = [&](const std::string& key, const std::string& value) {
        text.append(text.empty() ? "" : "&").append(key).append("=").append(value);
    };
    std::map left(parameters.begin(), parameters.end());
    // extract takes the key out of the map, so a key that the old query repeats is written once,
    // at its first place.
    forEachParameter(query, [&](const std::string& key, const std::string&) {
        if (const auto parameter = left.extract(key)) append(key, parameter.mapped());
    });
    for (const auto& [key, value] : left) append(key, value);
    // What follows the last parameter has no "=", but the server may need it.
    const size_t equals = query.rfind('=');
    // For "a=1&t&u" the "&" after the last "=" is at 3, so rest is 4 and "t&u" is kept. For "a=1"
    // there is none, rest becomes the size and nothing is added. A query without "=" is kept
    // whole.
    const size_t rest = equals == npos ? 0 : std::min(query.find('&', equals), query.size() - 1) + 1;
    if (rest < query.size()) text.append(text.empty() ? "" : "&").append(query, rest);
    set(query, text);
}

std::string TesselURL::escape(std::string_view text) {
    return TesselUtils::urlEncode(text, "0123456789ABCDEF");
}

// "%" is passed through, so escapes that are already there aren't escaped a second time.
std::string TesselURL::escapeForRequest(std::string_view text) {
    std::string escaped;
    for (const char& c : text) {
        const std::string_view byte(&c, 1);
        escaped += c == ' ' || TesselUtils::hasControlBytes(byte) ? escape(byte) : std::string(byte);
    }
    return escaped;
}

void TesselURLManager::appendQuery(TesselURL& url, const TesselURLQuery& parameters) {
    TesselURLQuery merged = url.parseQuery();
    for (const auto& [key, value] : parameters) {
        const auto [entry, isNew] = merged.try_emplace(key, value);
        if (isNew || entry->second == value) continue;
        TESSEL_LOGI(&url, "Replacing existing query parameter: %s, from %s to %s", key.c_str(),
                    entry->second.c_str(), value.c_str());
        // Comes after the log line, which still needs the old value.
        entry->second = value;
    }
    url.setQuery(merged);
}

}  // namespace tesselplayer::base
