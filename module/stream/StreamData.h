// The addresses of a stream: nine resolutions, each with a main and a backup line, each with an address by
// format and settings of its own.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "core/base/TesselSnapshot.h"
#include "core/json/TesselJSONClass.h"
#include "module/stream/StreamDataResolutionLevelSDKParam.h"
#include "module/stream/TesselStreamChoice.h"

namespace tesselplayer::module {

class StreamDataResolutionLevel : public base::TesselJSONRecord<StreamDataResolutionLevel> {
public:
    using TesselJSONRecord::TesselJSONRecord;

    TESSEL_VALUE(std::string, flv);
    TESSEL_VALUE(std::string, hls);
    TESSEL_VALUE(std::string, vantel);
    TESSEL_VALUE(std::string, dravik);

    // No part of what a line reads and writes; whoever has such an object reads it into here.
    struct TemplateRealTimeInfo : TesselJSONRecord<TemplateRealTimeInfo> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, name);
        TESSEL_VALUE(int32_t, bitrateKbps, 0);
        TESSEL_VALUE(int64_t, updatedTime, 0);
    };
    TemplateRealTimeInfo templateRealTimeInfo;

    // Empty for a format without an address.
    const std::string& getAddress(TesselFormat format) const;

    // The settings under "sdk_params" over those for every line, never null. The first caller has them read
    // from the document, so lines that nobody plays cost next to nothing. Any thread.
    std::shared_ptr<const StreamDataResolutionLevelSDKParam> getSDKParam() const;
    void setSDKParam(std::shared_ptr<const StreamDataResolutionLevelSDKParam> settings) {
        mAssignedSDKParam = std::move(settings);
    }
    void setCommonSDKParams(const base::TesselJSONObject& settings);

    int64_t fromJSON(const base::TesselJSONObject& object) override;  // an empty object changes nothing
    base::TesselJSONObject& toJSON(bool onlyAssigned) override;
    void clear() override;

private:
    void forgetSDKParam();

    base::TesselJSONObject mCommonSDKParams;
    std::shared_ptr<const StreamDataResolutionLevelSDKParam> mAssignedSDKParam;
    mutable base::TesselSnapshot<StreamDataResolutionLevelSDKParam> mReadSDKParam;  // null until asked for
};

class StreamDataResolution : public base::TesselJSONRecord<StreamDataResolution> {
public:
    using TesselJSONRecord::TesselJSONRecord;

    StreamDataResolutionLevel main{this, "main"};
    StreamDataResolutionLevel backup{this, "backup"};

    TesselResolution getResolution() const { return resolutionFromString(name()); }

    // Any other level gives the main line.
    const StreamDataResolutionLevel& at(TesselLevel level) const;
    StreamDataResolutionLevel& at(TesselLevel level);
};

class StreamData : public base::TesselJSONRecord<StreamData> {
public:
    using TesselJSONRecord::TesselJSONRecord;

    // In the order in which a template is looked for.
    std::array<StreamDataResolution, 9> resolutions = {
        StreamDataResolution(this, "origin"), StreamDataResolution(this, "xuhd"),
        StreamDataResolution(this, "uhd"),    StreamDataResolution(this, "fhd"),
        StreamDataResolution(this, "hd"),     StreamDataResolution(this, "md"),
        StreamDataResolution(this, "sd"),     StreamDataResolution(this, "ld"),
        StreamDataResolution(this, "ao"),
    };

    // NONE and unknown names give origin.
    const StreamDataResolution& at(TesselResolution resolution) const;
    StreamDataResolution& at(TesselResolution resolution);
    StreamDataResolution& at(std::string_view name) { return at(resolutionFromString(name)); }
};

}  // namespace tesselplayer::module
