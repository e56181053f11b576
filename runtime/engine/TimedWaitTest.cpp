#include "runtime/engine/TimedWait.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <thread>

namespace com::zq::qxm {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

TEST(TimedWait, SemaphoresKeepTheirTimeThroughSignals) {
    signal(SIGUSR1, [](int) {});
    sem_t semaphore;
    sem_init(&semaphore, 0, 0);
    const pthread_t waiter = pthread_self();
    std::thread interrupter([&] {
        for (int i = 0; i < 5; ++i) {
            std::this_thread::sleep_for(milliseconds(5));
            pthread_kill(waiter, SIGUSR1);
        }
    });
    const auto start = steady_clock::now();
    EXPECT_EQ(semTimedWaitMs(&semaphore, 50), -1);
    EXPECT_EQ(errno, ETIMEDOUT);
    EXPECT_GE(steady_clock::now() - start, milliseconds(50));
    interrupter.join();

    std::thread poster([&] { sem_post(&semaphore); });
    EXPECT_EQ(semTimedWaitMs(&semaphore, 0), 0);
    poster.join();
    sem_destroy(&semaphore);
}

TEST(TimedWait, ConditionsTimeOut) {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    pthread_cond_t condition = PTHREAD_COND_INITIALIZER;
    pthread_mutex_lock(&mutex);
    const auto start = steady_clock::now();
    while (condTimedWaitMs(&condition, &mutex, 20) != ETIMEDOUT) {
    }
    EXPECT_GE(steady_clock::now() - start, milliseconds(20));
    while (condTimedWaitUs(&condition, &mutex, 500) != ETIMEDOUT) {
    }
    bool signalled = false;
    std::thread signaller([&] {
        pthread_mutex_lock(&mutex);
        signalled = true;
        pthread_cond_signal(&condition);
        pthread_mutex_unlock(&mutex);
    });
    while (!signalled) EXPECT_EQ(condTimedWaitMs(&condition, &mutex, -1), 0);
    pthread_mutex_unlock(&mutex);
    signaller.join();
}

}  // namespace
}  // namespace com::zq::qxm
