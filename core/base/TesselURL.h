// Splits a URL text into its parts, changes some of them and builds the text again.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

namespace tesselplayer::base {

using TesselURLQuery = std::unordered_map<std::string, std::string>;

// Escapes are not decoded, letter case stays, and there are no default ports. Nothing fails: what is missing
// or unusable in the text is an empty part.
class TesselURL {
public:
    explicit TesselURL(const std::string& url);

    std::string scheme;
    std::string host;  // an IPv6 literal without its brackets
    std::string port;  // digits from 0 to 65535, or empty
    std::string path;  // with its first "/"
    std::string query;
    std::string fragment;
    std::string user;
    std::string password;

    bool isValid() const { return mValid; }  // the text had a host

    // These make the next toString build a new text.
    void setScheme(const std::string& text) { set(scheme, text); }
    void setHost(const std::string& text) { set(host, text); }
    void setPort(const std::string& text) { set(port, text); }
    // Keys that are there keep their places, new ones follow in alphabetical order. A last piece without "="
    // stays.
    void setQuery(const TesselURLQuery& parameters);

    // Without a change the whole URL is the text as it was given.
    const std::string& toString(bool withScheme, bool withPort, bool withQuery);
    std::string origin() const;  // scheme, user, host and port

    // A piece without "=" joins the key after it; the last of equal keys counts.
    TesselURLQuery parseQuery() const;

    static std::string escape(std::string_view text);
    // Only what can't stand in a request line, blanks and control bytes: a signed query has to arrive as it
    // is.
    static std::string escapeForRequest(std::string_view text);
    static std::string withoutCredentials(std::string url);  // for logs and reports: no "user:password@"

private:
    void parseAuthority(std::string_view authority);
    void appendAuthority(std::string& text, bool withPort) const;
    void set(std::string& part, const std::string& text);

    std::string mText;
    bool mModified = false;
    bool mValid = false;
};

struct TesselURLManager {
    static void appendQuery(TesselURL& url, const TesselURLQuery& parameters);
};

}  // namespace tesselplayer::base
