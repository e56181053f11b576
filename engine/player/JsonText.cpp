/*
 * Turns text into JSON values and back, with null as the one answer for input that can't be
 * parsed.
 */
#include "engine/player/JsonText.h"

#include <json/reader.h>
#include <json/writer.h>

#include <memory>

namespace com::zq::qxm {

Json::Value parseJson(std::string_view text) {
    constexpr int kMaxDepth = 100;  // the parser recurses, on the small stack of an engine thread
    Json::CharReaderBuilder builder;
    // Deeper nesting makes the reader throw, and the catch below turns that into null.
    builder["stackLimit"] = kMaxDepth;
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    Json::Value root;
    try {
        if (reader->parse(text.data(), text.data() + text.size(), &root, nullptr)) return root;
    } catch (const Json::Exception&) {
    }
    // A fresh null, not root, which a failed parse may have partly filled.
    return {};
}

std::string writeJson(const Json::Value& value) {
    Json::StreamWriterBuilder builder;
    builder["indentation"] = "";
    return Json::writeString(builder, value);
}

}  // namespace com::zq::qxm
