// For tests: a player's configuration with its thread and once-config.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "core/base/TesselCppLooper.h"
#include "core/base/TesselHandler.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "player/TesselPlayerConfig.h"

namespace tesselplayer::module {

struct TestConfig {
    // One address with its settings. `line` holds more members of the line, `common` those of that section.
    void setStream(const std::string& url, const std::string& sdkParams = "{}",
                   const std::string& common = "{}", const std::string& line = "{}") {
        using base::TesselJSONObject;
        const auto main = TesselJSONObject(line).put("flv", url).put("sdk_params", sdkParams);
        const auto data = TesselJSONObject().put("origin", TesselJSONObject().put("main", main));
        config.setStreamData(
            TesselJSONObject().put("common", TesselJSONObject(common)).put("data", data).toString());
    }

    // Integers, fractions and texts by name, as a JSON object.
    void setProperties(const std::string& json) {
        const base::TesselJSONObject values(json);
        TesselPropertyConfig& properties = *config.getPropertyConfig();
        for (const std::string& name : values.keys()) {
            if (values.isInteger(name))
                properties.setInt(name, values.getInt(name));
            else if (values.isFloat(name))
                properties.setFloat(name, values.getFloat(name));
            else
                properties.setString(name, values.getString(name));
        }
    }

    void onPlayerThread(std::function<void()> task) { handler->send(std::move(task)); }

    const std::shared_ptr<base::TesselCppLooper> looper =
        std::make_shared<base::TesselCppLooper>("Test.Player");
    const std::shared_ptr<base::TesselHandler> handler =
        std::make_shared<base::TesselHandler>(looper, nullptr, "Test");
    TesselPlayerOnceConfig options;
    TesselPlayerConfig config{looper, &options};
};

}  // namespace tesselplayer::module
