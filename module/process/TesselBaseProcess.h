// One stage of the preparation that comes before an open.
#pragma once

#include <cstdint>

namespace tesselplayer::module {

class TesselConfig;

// On the player's thread. All that a stage decides ends in the configuration.
class TesselBaseProcess {
public:
    enum class Type : int32_t { kProcess, kConfig, kResolution, kMainBackup, kProtocol, kStreamFormat, kDNS };

    struct Callback {
        virtual ~Callback() = default;
        virtual void onBeforeProcess(TesselBaseProcess* stage, TesselConfig* config) = 0;
        virtual void onAfterProcess(TesselBaseProcess* stage, TesselConfig* config) = 0;  // if it succeeded
    };

    virtual ~TesselBaseProcess() = default;
    TesselBaseProcess(const TesselBaseProcess&) = delete;
    TesselBaseProcess& operator=(const TesselBaseProcess&) = delete;

    bool process(TesselConfig* config);

    int32_t getInstanceId() const { return mId; }
    Type getType() const { return mType; }
    int64_t getCost() const { return mCostMs; }  // of the last success with its two callbacks

protected:
    TesselBaseProcess(Type type, Callback* callback, int32_t id)
        : mId(id), mCallback(callback), mType(type) {}

    virtual bool doProcess(TesselConfig* config) = 0;

    const int32_t mId;

private:
    const char* name() const;

    Callback* const mCallback;  // may be null
    const Type mType;
    int64_t mCostMs = 0;
};

}  // namespace tesselplayer::module
