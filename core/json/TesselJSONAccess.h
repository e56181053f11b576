// The way from the JSON classes to the library's values inside; for the sources of this folder only.
#pragma once

#include <atomic>
#include <nlohmann/json.hpp>

#include "core/json/TesselJSON.h"

namespace tesselplayer::base {

using Json = nlohmann::json;

struct TesselJSONValue::Document {
    explicit Document(Json value) : root(std::move(value)) {}

    std::atomic<uint32_t> references{1};
    Json root;
};

struct TesselJSONAccess {
    // False leaves a part of the value in out, and the text's length and the place of its error in fault.
    static bool parse(std::string_view text, Json& out, std::string& fault);

    static const Json& read(const TesselJSONValue& value) { return *static_cast<const Json*>(value.mNode); }

    // The value for changing: its own, so that nobody else sees the change.
    static Json& write(TesselJSONValue& value);

    // Moves the value out when nobody shares it, and copies it otherwise; null stays behind.
    static Json take(TesselJSONValue&& value);

    // A part of what the holder refers to, as a value that shares its document.
    template <class Value>
    static Value share(const TesselJSONValue& holder, const Json& part) {
        if (holder.mDocument) holder.mDocument->references.fetch_add(1, std::memory_order_relaxed);
        return adopt<Value>(holder.mDocument, part);
    }
    template <class Value>
    static Value share(const TesselJSONValue& value) {
        return share<Value>(value, read(value));
    }
    template <class Value>
    static Value make(Json json) {
        auto* document = new TesselJSONValue::Document(std::move(json));
        return adopt<Value>(document, document->root);
    }

    // Ill-formed texts are printed with replacement characters; the library would throw by default.
    static std::string print(const Json& value, int32_t indent) {
        return value.dump(indent, ' ', false, Json::error_handler_t::replace);
    }

private:
    template <class Value>
    static Value adopt(TesselJSONValue::Document* document, const Json& part) {
        Value value;
        value.mDocument = document;  // a new value refers to a constant, so there is nothing to release
        value.mNode = &part;
        return value;
    }
};

}  // namespace tesselplayer::base
