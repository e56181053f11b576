// Waits with a time-out on plain POSIX objects, for those that nodes and hosts hand to each other by pointer.
#pragma once

#include <pthread.h>
#include <semaphore.h>

#include <cstdint>

namespace com::zq::qxm {

// A time-out below 1 waits without limit. Time is monotonic: a change of the system's time doesn't matter.

int semTimedWaitMs(sem_t* semaphore, int64_t timeoutMs);  // 0, or -1 with errno ETIMEDOUT

// 0, or ETIMEDOUT; may also end without a signal.
int condTimedWaitMs(pthread_cond_t* condition, pthread_mutex_t* mutex, int64_t timeoutMs);
int condTimedWaitUs(pthread_cond_t* condition, pthread_mutex_t* mutex, int64_t timeoutUs);

}  // namespace com::zq::qxm
