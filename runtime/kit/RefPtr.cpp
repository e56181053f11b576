#include "runtime/kit/RefPtr.h"

namespace com::zq::plinthkit {

BaseRef::~BaseRef() = default;

}  // namespace com::zq::plinthkit
