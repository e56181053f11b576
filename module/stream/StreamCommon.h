// What the stream data says about the stream as a whole, whatever resolution or line is played.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/json/TesselJSONClass.h"
#include "module/stream/TesselStreamChoice.h"

namespace tesselplayer::module {

class StreamCommon : public base::TesselJSONRecord<StreamCommon> {
public:
    using TesselJSONRecord::TesselJSONRecord;

    TESSEL_VALUE(std::string, app_id);
    TESSEL_VALUE(std::string, header);
    TESSEL_VALUE(std::string, secret_key);
    TESSEL_VALUE(std::string, rule_ids);
    TESSEL_VALUE(std::string, session_id);
    TESSEL_VALUE(std::string, stream);
    TESSEL_VALUE(std::string, mode);
    TESSEL_VALUE(std::string, stream_name);
    TESSEL_VALUE(int32_t, main_push_id, 0);
    TESSEL_VALUE(int32_t, backup_push_id, 0);
    TESSEL_VALUE(int64_t, ts, 0);
    TESSEL_VALUE(std::string, common_sdk_params, "{}");  // the text of the settings for every line
    TESSEL_VALUE(int64_t, version, -1);
    TESSEL_VALUE(std::string, major_anchor_level);

    // Fields for reports.
    struct CommonTrace : TesselJSONRecord<CommonTrace> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, StrategyTrace);
        TESSEL_VALUE(std::vector<int32_t>, mirelle_device_policy_ids);
        TESSEL_VALUE(std::string, BusinessType, "none");
        TESSEL_VALUE(std::string, SceneTags);
        TESSEL_VALUE(std::string, BigeventAnchorLevel);
    };
    CommonTrace common_trace{this, "common_trace"};

    // Ports by protocol name. The objects may name more protocols than these two.
    struct Port : TesselJSONRecord<Port> {
        struct Level : TesselJSONRecord<Level> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, tcp, -1);
            TESSEL_VALUE(int32_t, udpsdp, -1);
        };

        using TesselJSONRecord::TesselJSONRecord;
        Level main{this, "main"};
        Level backup{this, "backup"};
    };
    Port http_ports{this, "http_ports"};  // for every format but rtmp
    Port rtmp_ports{this, "rtmp_ports"};

    // Automatic choice of the resolution.
    struct Auto : TesselJSONRecord<Auto> {
        struct Demotion : TesselJSONRecord<Demotion> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, stall_count, 4);
        };

        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, enable, 0);
        JSONValue<std::string> default_{this, "default"};
        TESSEL_VALUE(int32_t, enable_origin_resolution, 0);
        TESSEL_VALUE(std::vector<std::string>, list);
        TESSEL_VALUE(std::string, strategy);
        Demotion demotion{this, "demotion"};

        bool isEnabled() const { return isValid() && enable == 1; }
        TesselResolution getDefaultResolution() const { return resolutionFromString(default_.value()); }
    };
    Auto auto_{this, "auto"};

    struct Line : TesselJSONRecord<Line> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, main);
        TESSEL_VALUE(std::string, backup);
    };
    Line lines{this, "lines"};

    struct P2pParams : TesselJSONRecord<P2pParams> {
        using TesselJSONRecord::TesselJSONRecord;
        TesselJSONClass pcdnIsolationConfig{this, "PcdnIsolationConfig"};
    };
    P2pParams p2p_params{this, "p2p_params"};

    base::TesselJSONClass query{this, "query"};  // more query parameters for the addresses

    // The addresses that the host resolved already.
    struct PreNodeSelectionInfo : TesselJSONRecord<PreNodeSelectionInfo> {
        using TesselJSONRecord::TesselJSONRecord;
        int64_t fromJSON(const base::TesselJSONObject& object) override;
        void clear() override;
        std::unordered_map<std::string, std::vector<std::string>> hosts;
    };
    struct PreNodeSelection : TesselJSONRecord<PreNodeSelection> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int64_t, resolve_time, 0);  // seconds since 1970
        PreNodeSelectionInfo node_infos{this, "node_infos"};
    };
    PreNodeSelection pre_node_selection{this, "pre_node_selection"};
};

}  // namespace tesselplayer::module
