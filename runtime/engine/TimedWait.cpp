#include "runtime/engine/TimedWait.h"

#include <cerrno>
#include <ctime>

#include "runtime/kit/Time.h"

namespace com::zq::qxm {

namespace {

timespec deadlineIn(plinthkit::TimeDelta timeout) {
    const auto deadline =
        plinthkit::deadlineAfter(timeout) - plinthkit::TimePoint<plinthkit::Clock::Steady>();
    constexpr int64_t kSecond = 1'000'000'000;
    return {deadline.toNanoseconds() / kSecond, deadline.toNanoseconds() % kSecond};
}

int condTimedWait(pthread_cond_t* condition, pthread_mutex_t* mutex, plinthkit::TimeDelta timeout) {
    if (timeout <= plinthkit::TimeDelta::zero()) return pthread_cond_wait(condition, mutex);
    const timespec deadline = deadlineIn(timeout);
    return pthread_cond_clockwait(condition, mutex, CLOCK_MONOTONIC, &deadline);
}

}  // namespace

int semTimedWaitMs(sem_t* semaphore, int64_t timeoutMs) {
    const timespec deadline = deadlineIn(plinthkit::TimeDelta::fromMilliseconds(timeoutMs));
    int result = 0;
    do {
        result = timeoutMs < 1 ? sem_wait(semaphore) : sem_clockwait(semaphore, CLOCK_MONOTONIC, &deadline);
    } while (result != 0 && errno == EINTR);
    return result;
}

int condTimedWaitMs(pthread_cond_t* condition, pthread_mutex_t* mutex, int64_t timeoutMs) {
    return condTimedWait(condition, mutex, plinthkit::TimeDelta::fromMilliseconds(timeoutMs));
}

int condTimedWaitUs(pthread_cond_t* condition, pthread_mutex_t* mutex, int64_t timeoutUs) {
    return condTimedWait(condition, mutex, plinthkit::TimeDelta::fromMicroseconds(timeoutUs));
}

}  // namespace com::zq::qxm
