// Describes a plug-in that lies in the host's memory.
#pragma once

#include <cstdint>
#include <cstring>

#include "platform/export.h"

namespace nimbrel::qxplayer {

enum class PluginType : int32_t {};

class ORVANE_EXPORT StaticMemPlugin {
public:
    StaticMemPlugin(PluginType type, const void* block) : mType(type), mBlock(block) {}

    PluginType getType() const { return mType; }
    // From the block's header; -1 without a block.
    int32_t getVersion() const { return wordAt(kVersionOffset); }
    int32_t getSize() const { return wordAt(kSizeOffset); }

private:
    static constexpr int kVersionOffset = 4, kSizeOffset = 6;

    int32_t wordAt(int offset) const {
        if (!mBlock) return -1;
        uint16_t word;
        memcpy(&word, static_cast<const char*>(mBlock) + offset, sizeof(word));
        return word;
    }

    PluginType mType;
    const void* mBlock;
};

}  // namespace nimbrel::qxplayer
