// Reads JSON texts. Nothing else here uses the library: the compiler would stop inlining its lexer, which
// costs a quarter more time.
#include "core/json/TesselJSONAccess.h"

namespace tesselplayer::base {
namespace {

constexpr size_t kMaxDepth = 500;  // deeper values would overflow the stack when they are copied or printed

// Builds the value from the parser's events, as the library's own builder does, but only down to kMaxDepth.
class TreeBuilder {
public:
    explicit TreeBuilder(Json& root) : mNext(&root) {}

    bool null() { return add(nullptr); }
    bool boolean(bool value) { return add(value); }
    bool number_integer(int64_t value) { return add(value); }
    bool number_unsigned(uint64_t value) { return add(value); }
    bool number_float(double value, const std::string&) { return add(value); }
    bool string(std::string& value) { return add(value); }
    bool binary(Json::binary_t&) { return false; }

    bool start_object(size_t) { return open(Json::value_t::object); }
    bool key(std::string& name) {
        auto& members = mOpen.back()->get_ref<Json::object_t&>();
        mNext = &members.try_emplace(members.end(), name)->second;  // the hint pays where keys come sorted
        return true;
    }
    bool end_object() { return close(); }
    bool start_array(size_t) { return open(Json::value_t::array); }
    bool end_array() { return close(); }

    bool parse_error(size_t position, const std::string&, const Json::exception&) {
        mErrorAt = position;
        return false;
    }
    size_t errorAt() const { return mErrorAt; }

private:
    // Where the next value goes: the root, the member just named, or a new element.
    Json& place() {
        if (!mOpen.empty() && mOpen.back()->is_array())
            return mOpen.back()->get_ref<Json::array_t&>().emplace_back();
        return *mNext;
    }
    template <class Value>
    bool add(Value&& value) {
        place() = std::forward<Value>(value);
        return true;
    }
    bool open(Json::value_t type) {
        if (mOpen.size() == kMaxDepth) return false;
        Json& value = place();
        value = Json(type);
        mOpen.push_back(&value);
        return true;
    }
    bool close() {
        mOpen.pop_back();
        return true;
    }

    std::vector<Json*> mOpen;
    Json* mNext;
    size_t mErrorAt = 0;
};

}  // namespace

bool TesselJSONAccess::parse(std::string_view text, Json& out, std::string& fault) {
    TreeBuilder builder(out);
    if (Json::sax_parse(text, &builder)) return true;
    // The library's own message quotes the text.
    fault = std::to_string(text.size()) + " bytes, ";
    fault += builder.errorAt() ? "error at byte " + std::to_string(builder.errorAt()) : "nested too deep";
    return false;
}

}  // namespace tesselplayer::base
