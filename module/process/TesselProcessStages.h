// The six stages of the preparation, in the order in which they run. Each builds on the choices before it.
#pragma once

#include <cstdint>

#include "module/process/TesselBaseProcess.h"

namespace tesselplayer::module {

// SEI, hardware decoding and the network time-out, as the host wants them.
class TesselConfigProcess final : public TesselBaseProcess {
public:
    TesselConfigProcess(Callback* callback, int32_t id) : TesselBaseProcess(Type::kConfig, callback, id) {}

private:
    bool doProcess(TesselConfig* config) override;
};

// The resolution that was asked for, else the best that the stream has.
class TesselResolutionProcess final : public TesselBaseProcess {
public:
    TesselResolutionProcess(Callback* callback, int32_t id)
        : TesselBaseProcess(Type::kResolution, callback, id) {}

private:
    bool doProcess(TesselConfig* config) override;
};

// The line in use, else the one that the resolution has.
class TesselMainBackupProcess final : public TesselBaseProcess {
public:
    TesselMainBackupProcess(Callback* callback, int32_t id)
        : TesselBaseProcess(Type::kMainBackup, callback, id) {}

private:
    bool doProcess(TesselConfig* config) override;
};

// The time-shift format when that is wanted and there, else FLV.
class TesselStreamFormatProcess final : public TesselBaseProcess {
public:
    TesselStreamFormatProcess(Callback* callback, int32_t id)
        : TesselBaseProcess(Type::kStreamFormat, callback, id) {}

private:
    bool doProcess(TesselConfig* config) override;
};

// The protocol, and the address with its scheme, port and query. Fails when the stream data has no address.
class TesselProtocolProcess final : public TesselBaseProcess {
public:
    TesselProtocolProcess(Callback* callback, int32_t id)
        : TesselBaseProcess(Type::kProtocol, callback, id) {}

private:
    bool doProcess(TesselConfig* config) override;
};

// The IP address that the host or the stream data fixed. Without one it sets the look-ups going whose answers
// TesselDNS chooses from later. Fails when the address names no host.
class TesselDNSProcess final : public TesselBaseProcess {
public:
    TesselDNSProcess(Callback* callback, int32_t id) : TesselBaseProcess(Type::kDNS, callback, id) {}

private:
    bool doProcess(TesselConfig* config) override;
};

}  // namespace tesselplayer::module
