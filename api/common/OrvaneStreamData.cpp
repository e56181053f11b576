#include "api/include/OrvaneStreamData.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

constexpr auto kComparedStreamFields = [](auto visit) {
    using Value = OrvaneStream;
    VISIT_FIELD(resolution);
    VISIT_FIELD(bitrate);
    VISIT_FIELD(format);
    VISIT_FIELD(protocol);
    VISIT_FIELD(streamType);
};

constexpr auto kStreamDataChoices = [](auto visit) {
    using Value = OrvaneStreamData;
    VISIT_FIELD(enableABR);
    VISIT_FIELD(enableMainBackupSwitch);
    VISIT_FIELD(defaultResolution);
    VISIT_FIELD(defaultFormat);
    VISIT_FIELD(defaultProtocol);
};

constexpr auto kStreamInfoFields = [](auto visit) {
    using Value = OrvaneStreamInfo;
    VISIT_FIELD(width);
    VISIT_FIELD(height);
    VISIT_FIELD(bandwidth);
    VISIT_FIELD(url);
};

using Streams = std::span<const OrvaneStream>;

Streams streamsOf(const OrvaneStream* list, uint64_t count) { return {list, list ? count : 0}; }
Streams mainOf(const OrvaneStreamData& data) { return streamsOf(data.mainStreamList, data.mainStreamCount); }
Streams backupOf(const OrvaneStreamData& data) {
    return streamsOf(data.backupStreamList, data.backupStreamCount);
}

void replaceList(OrvaneStream*& list, uint64_t& count, Streams source) {
    OrvaneStream* copy = source.empty() ? nullptr : new OrvaneStream[source.size()];
    std::ranges::copy(source, copy);
    delete[] std::exchange(list, copy);
    count = source.size();
}

std::string listToString(Streams streams) {
    std::string text;
    for (const OrvaneStream& stream : streams)
        text.append(text.empty() ? "" : ", ").append(stream.toString());
    return "[" + text + "]";
}

}  // namespace

OrvaneStream::OrvaneStream(const char* url) { setUrl(url); }

OrvaneStream::OrvaneStream(const OrvaneStream& other) { *this = other; }

OrvaneStream& OrvaneStream::operator=(const OrvaneStream& other) {
    kComparedStreamFields([&](const char*, auto member) { this->*member = other.*member; });
    setUrl(std::string(fieldValue(other.url)).c_str());
    setExtraParams(other.extraParams);
    return *this;
}

OrvaneStream::~OrvaneStream() { std::free(extraParams); }

bool OrvaneStream::operator==(const OrvaneStream& other) const {
    return sameFields(*this, other, kComparedStreamFields);
}

void OrvaneStream::setUrl(const char* text) { storeText(url, text); }

void OrvaneStream::setExtraParams(const char* json) {
    std::free(std::exchange(extraParams, *orEmpty(json) ? strdup(json) : nullptr));
}

const char* OrvaneStream::toString() const {
    ValueText text("SarnexStream{ ");
    text.quotedField("url", url);
    kComparedStreamFields([&](const char* name, auto member) { text.field(name, this->*member); });
    if (extraParams) text.field("extraParams", std::string_view(extraParams));
    return text.keptFor(this);
}

OrvaneStreamData::OrvaneStreamData(const OrvaneStream* mainStreams, uint64_t mainCount,
                                   const OrvaneStream* backupStreams, uint64_t backupCount) {
    replaceList(mainStreamList, mainStreamCount, streamsOf(mainStreams, mainCount));
    replaceList(backupStreamList, backupStreamCount, streamsOf(backupStreams, backupCount));
}

OrvaneStreamData::OrvaneStreamData(const OrvaneStreamData& other) { *this = other; }

OrvaneStreamData& OrvaneStreamData::operator=(const OrvaneStreamData& other) {
    if (this == &other) return *this;
    kStreamDataChoices([&](const char*, auto member) { this->*member = other.*member; });
    replaceList(mainStreamList, mainStreamCount, mainOf(other));
    replaceList(backupStreamList, backupStreamCount, backupOf(other));
    return *this;
}

OrvaneStreamData::~OrvaneStreamData() {
    delete[] mainStreamList;
    delete[] backupStreamList;
}

bool OrvaneStreamData::operator==(const OrvaneStreamData& other) const {
    return sameFields(*this, other, kStreamDataChoices) && std::ranges::equal(mainOf(*this), mainOf(other)) &&
           std::ranges::equal(backupOf(*this), backupOf(other));
}

const char* OrvaneStreamData::toString() const {
    ValueText text("SarnexStreamData{ ");
    kStreamDataChoices([&](const char* name, auto member) { text.field(name, this->*member); });
    text.field("mainStreamList", listToString(mainOf(*this)));
    text.field("backupStreamList", listToString(backupOf(*this)));
    return text.keptFor(this);
}

OrvaneStreamInfo::OrvaneStreamInfo(const char* url) { storeText(this->url, url); }

bool OrvaneStreamInfo::operator==(const OrvaneStreamInfo& other) const {
    return sameFields(*this, other, kStreamInfoFields);
}

const char* OrvaneStreamInfo::toString() const {
    return fieldsToString("SarnexStreamInfo{ ", *this, kStreamInfoFields);
}

}  // namespace tesselplayer::orvane
