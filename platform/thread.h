// Thread identity as the operating system sees it.
#pragma once

#include <cstdint>
#include <string>

namespace platform {

uint32_t currentThreadId();                          // asked from the system once per thread
void setCurrentThreadName(const std::string& name);  // an empty name changes nothing; long ones are cut

}  // namespace platform
