// What kind of network the process uses. This system has no source of network changes: it answers ethernet
// for good and never calls back.
#pragma once

#include <cstdint>
#include <string>

#include "core/base/TesselCallbackBinder.h"

namespace tesselplayer::module {

class TesselNetwork {
public:
    enum Type : int32_t { Cellular, Wifi, Bluetooth, Ethernet, Vpn, None };

    struct Callback {
        virtual ~Callback() = default;
        virtual void onNetworkAvailable(TesselNetwork*) = 0;
        virtual void onNetworkTypeChanged(TesselNetwork*) {}
        virtual void onCellularNetworkChanged(TesselNetwork*) {}
        virtual void onNetLost(TesselNetwork*) = 0;
        virtual void onNetUnavailable(TesselNetwork*) = 0;
        virtual void onMobileSubtypeChanged(TesselNetwork*) {}
    };
    using CallbackList = base::TesselCallbackList<Callback>;

    static TesselNetwork* getInstance();

    bool addCallback(CallbackList::Binder binder) { return mCallbacks.add(binder); }
    bool removeCallback(CallbackList::Binder binder) { return mCallbacks.remove(binder); }

    int32_t getNetworkType() const { return mType; }
    std::string getNetworkTypeName() const;
    int32_t getCellularNetwork() const { return mCellularNetwork; }  // from 1 on: one is there as well
    int32_t getMobileSubtype() const { return mMobileSubtype; }      // 2 to 5 for 2G to 5G

private:
    TesselNetwork() = default;

    CallbackList mCallbacks;
    const int32_t mType = Ethernet;
    const int32_t mCellularNetwork = -1;
    const int32_t mMobileSubtype = -1;
};

}  // namespace tesselplayer::module
