// The functions that fill the once-config, by subject. TesselProcess calls them between its stages. None can
// fail: a setting that is missing or malformed only means fewer options.
#pragma once

#include "module/process/TesselOptionWriter.h"

namespace tesselplayer::module {

// After the line is chosen.
void configLine(const TesselOptionWriter& writer);  // its reports, its key, the host's background state

// After the format is chosen.
void configAudioProcessing(const TesselOptionWriter& writer);  // loudness, effects, gain, watermark
void configABRParams(const TesselOptionWriter& writer);
void configNetTypeStrategy(const TesselOptionWriter& writer);

// After the address is known.
void configLogging(const TesselOptionWriter& writer);  // the live layer's own log and reports
void configTransport(const TesselOptionWriter& writer);
void configRealTime(const TesselOptionWriter& writer);
void configBuffering(const TesselOptionWriter& writer);
void configFlvLowLatency(const TesselOptionWriter& writer);  // catching up and playing slowly
void configVideoDecoder(const TesselOptionWriter& writer);
void configVideoOutput(const TesselOptionWriter& writer);  // render, sync with the sound, dropped frames
void configAudioOutput(const TesselOptionWriter& writer);
void configSei(const TesselOptionWriter& writer);
void configStallDetection(const TesselOptionWriter& writer);
void configAutoDegrade(const TesselOptionWriter& writer);
void configThreads(const TesselOptionWriter& writer);
void configDirectlyKeys(const TesselOptionWriter& writer);  // what the stream data sets by engine id

// After the server is chosen.
void configTransportProxy(const TesselOptionWriter& writer);

bool isRealTimePlay(const TesselOptionWriter& writer);

// The stream's rules for taking its other line after errors and in stalls; empty where none are in force.
base::TesselJSONObject lineSwitchRules(const TesselConfig& config);
// How long into a stall the player reconnects, and how often again. The reports tell it too.
int64_t stallRetryIntervalMs(const TesselConfig& config, const base::TesselJSONObject& lineRules);

}  // namespace tesselplayer::module
