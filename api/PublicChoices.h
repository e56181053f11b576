// Between the choices and errors that the host knows and those of the layers below.
#pragma once

#include <cstdint>

#include "api/include/OrvaneTypes.h"
#include "module/stream/TesselStreamChoice.h"

namespace tesselplayer::orvane {

// What the other side doesn't have becomes origin, flv or tcp.
module::TesselResolution toInternal(OrvaneResolution resolution);
module::TesselFormat toInternal(OrvaneFormat format);
module::TesselProtocol toInternal(OrvaneProtocol protocol);
OrvaneResolution toPublic(module::TesselResolution resolution);
OrvaneFormat toPublic(module::TesselFormat format);
OrvaneProtocol toPublic(module::TesselProtocol protocol);

OrvaneErrorCode classifyPlayerError(int64_t engineCode);

}  // namespace tesselplayer::orvane
