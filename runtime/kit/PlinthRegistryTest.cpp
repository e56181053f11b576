#include "runtime/kit/PlinthRegistry.h"

#include <gtest/gtest.h>

#include <vector>

namespace com::zq::plinthkit {
namespace {

std::vector<uint64_t> gSeen;

void see(StaticMemGuard guard) {
    gSeen.push_back(guard.words[1]);
    // A record may bring others along.
    if (guard.words[1] == 70) PlinthRegistry::addPlugin(7, {0, 71});
}
void seeNothing(StaticMemGuard) { ADD_FAILURE() << "a second callback for one target"; }

TEST(PlinthRegistry, DeliversEachRecordOnce) {
    using namespace PlinthRegistry;
    const auto takeSeen = [] { return std::exchange(gSeen, {}); };
    addPlugin(1, {0, 10});
    addPlugin(1, {0, 11});
    addRegistry(1, see);
    EXPECT_EQ(takeSeen(), (std::vector<uint64_t>{10, 11}));
    addRegistry(1, seeNothing);
    addPlugin(1, {0, 12});
    EXPECT_EQ(takeSeen(), std::vector<uint64_t>{12});

    addPlugin(7, {0, 70});
    addRegistry(7, see);
    EXPECT_EQ(takeSeen(), std::vector<uint64_t>{70});
    addRegistry(7, see);
    EXPECT_EQ(takeSeen(), std::vector<uint64_t>{71});
}

}  // namespace
}  // namespace com::zq::plinthkit
