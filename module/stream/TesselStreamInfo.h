// The description of a stream as the host gives it: one JSON text with a common section and the addresses.
#pragma once

#include <string>

#include "core/json/TesselJSONClass.h"
#include "module/stream/StreamCommon.h"
#include "module/stream/StreamData.h"

namespace tesselplayer::module {

// Players read it through TesselStreamInfoWrapper. To write a description, assign what it shall hold and take
// toJSON(true).
class TesselStreamInfo : public base::TesselJSONRecord<TesselStreamInfo> {
public:
    using TesselJSONRecord::TesselJSONRecord;
    TesselStreamInfo();

    StreamCommon common{this, "common"};
    StreamData data{this, "data"};

    // Refuses a text that is empty, the same as before or no JSON object with members.
    bool setStreamData(std::string text);
    const std::string& getStreamDataText() const { return mText; }
    void forgetStreamData();  // keeps the sections, but the next text counts as new

    int64_t fromJSON(const base::TesselJSONObject& object) override;

private:
    std::string mText;  // as taken last
};

}  // namespace tesselplayer::module
