#include "platform/per_process.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {
namespace {

int& count() {
    return onePerProcess<[] { return new int(0); }>();
}

TEST(OnePerProcess, AForkedChildMakesItsOwn) {
    ++count();
    const pid_t child = fork();
    if (child == 0) _exit(count());
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(count(), 1);
}

}  // namespace
}  // namespace platform
