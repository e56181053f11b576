// One instance per process, made on first use and never destroyed: detached threads may use it until the
// process has ended.
#pragma once

#include "platform/export.h"

namespace com::zq::plinthkit {

template <class T>
struct ORVANE_EXPORT Singleton {
    static T& GetInstance() {
        static T* const instance = ::new T;
        return *instance;
    }
};

}  // namespace com::zq::plinthkit
