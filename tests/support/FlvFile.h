// An FLV file as a list of tags, for tests that serve, cut or change one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace test {

std::string readFile(const std::string& path);  // empty when there is none

struct FlvTag {
    enum Type : uint8_t { kAudio = 8, kVideo = 9, kScript = 18 };

    uint8_t type = kScript;
    int64_t timeMs = 0;  // its low 32 bits are written
    std::string body;

    bool isConfiguration() const;  // or the metadata
    bool isKeyFrame() const;
    bool isEndOfSequence() const;
    std::string bytes() const;
};

struct FlvFile {
    static FlvFile parse(std::string_view bytes);

    std::string header() const;  // announces the tracks that have tags
    std::string bytes() const;

    std::vector<FlvTag> tags;
};

}  // namespace test
