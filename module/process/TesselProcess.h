// Prepares an open: turns what the host, the stream data and the remote settings say into one address and
// one set of engine options.
//
// process() does nothing while the configuration is unchanged. Otherwise it empties the URL record and the
// once-config and runs the six stages; between them the option writers fill the once-config. When it fails,
// the configuration counts as changed again.
#pragma once

#include "module/process/TesselProcessStages.h"

namespace tesselplayer::module {

class TesselProcess final : public TesselBaseProcess, private TesselBaseProcess::Callback {
public:
    TesselProcess();
    ~TesselProcess() override;

private:
    bool doProcess(TesselConfig* config) override;
    bool runStages(TesselConfig* config);
    void onBeforeProcess(TesselBaseProcess* stage, TesselConfig* config) override;
    void onAfterProcess(TesselBaseProcess* stage, TesselConfig* config) override;

    TesselConfigProcess mConfigProcess{this, mId};
    TesselResolutionProcess mResolutionProcess{this, mId};
    TesselMainBackupProcess mMainBackupProcess{this, mId};
    TesselStreamFormatProcess mStreamFormatProcess{this, mId};
    TesselProtocolProcess mProtocolProcess{this, mId};
    TesselDNSProcess mDNSProcess{this, mId};
};

}  // namespace tesselplayer::module
