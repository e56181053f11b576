#include "engine/demux/FlvMetaData.h"

#include <json/json.h>

#include <bit>
#include <cmath>

namespace com::zq::qxm::player {

namespace {

// The value types of AMF 0.
enum AmfType : uint32_t {
    kNumber = 0,
    kBoolean = 1,
    kString = 2,
    kObject = 3,
    kNull = 5,
    kUndefined = 6,
    kMap = 8,
    kArray = 10,
    kDate = 11,
    kLongString = 12,
};

constexpr int kMaxDepth = 8;
constexpr Json::ArrayIndex kMaxMembers = 1024;

// Whole numbers are written as such, for readers that ask for an int.
Json::Value toJson(double number) {
    if (!std::isfinite(number)) return {};
    const bool isWhole = std::abs(number) < 1e15 && number == std::trunc(number);
    return isWhole ? Json::Value(static_cast<Json::Int64>(number)) : Json::Value(number);
}

bool readValue(ByteReader& reader, int depth, Json::Value* out);

bool readMembers(ByteReader& reader, int depth, Json::Value* out) {
    while (reader.ok()) {
        const std::string name(asText(reader.take(reader.u16())));
        if (name.empty()) return !reader.take(1).empty();  // the end marker
        Json::Value value;
        if (!readValue(reader, depth + 1, &value)) return false;
        if (depth == 0 && !value.isNull() && out->size() < kMaxMembers) (*out)[name] = std::move(value);
    }
    return false;
}

// What is nested is passed over and leaves `out` null.
bool readValue(ByteReader& reader, int depth, Json::Value* out) {
    if (depth > kMaxDepth) return false;
    switch (reader.u8()) {
        case kNumber:
            *out = toJson(std::bit_cast<double>(reader.number(8)));
            break;
        case kBoolean:
            *out = reader.u8() != 0;
            break;
        case kString:
            *out = std::string(asText(reader.take(reader.u16())));
            break;
        case kLongString:
            *out = std::string(asText(reader.take(reader.u32())));
            break;
        case kDate:
            reader.take(10);
            break;
        case kNull:
        case kUndefined:
            break;
        case kMap:
            reader.u32();
            [[fallthrough]];  // its count is only a hint
        case kObject:
            return readMembers(reader, depth, out);
        case kArray:
            for (uint32_t count = reader.u32(); count > 0; --count) {
                Json::Value element;
                if (!readValue(reader, depth + 1, &element)) return false;
            }
            break;
        default:
            return false;
    }
    return reader.ok();
}

double numberUpTo(const Json::Value& value, double limit) {
    return value.isDouble() && value.asDouble() > 0 && value.asDouble() <= limit ? value.asDouble() : 0;
}

}  // namespace

std::optional<FlvMetaData> FlvMetaData::parse(Bytes tag) {
    ByteReader reader(tag);
    Json::Value name, value;
    readValue(reader, 1, &name);
    if (name == "@setDataFrame") readValue(reader, 1, &name);
    if (name != "onMetaData") return {};
    readValue(reader, 0, &value);
    if (!value.isObject()) return {};

    const Json::Value& members = value;
    Json::StreamWriterBuilder writer;
    writer["indentation"] = "";
    return FlvMetaData{
        .json = Json::writeString(writer, members),
        .durationMs = std::llround(numberUpTo(members["duration"], INT32_MAX / 1000) * 1000),
        .width = static_cast<int32_t>(numberUpTo(members["width"], INT16_MAX)),
        .height = static_cast<int32_t>(numberUpTo(members["height"], INT16_MAX)),
        .frameRate = numberUpTo(members["framerate"], 1000),
    };
}

}  // namespace com::zq::qxm::player
