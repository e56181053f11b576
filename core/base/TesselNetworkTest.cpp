#include "core/base/TesselNetwork.h"

#include <gtest/gtest.h>

namespace tesselplayer::base {
namespace {

struct Listener {
    void onEvent() { ++events; }
    int events = 0;
};

TEST(CallbackList, ForgetsBindersThatAreGone) {
    using Binder = TesselCallbackBinder<Listener>;
    Listener first, second;
    auto firstBinder = std::make_shared<Binder>(&first);
    const auto secondBinder = std::make_shared<Binder>(&second);
    TesselCallbackList<Listener> list;
    const auto notify = [&] { list.notify([](Listener& listener) { listener.onEvent(); }); };

    EXPECT_TRUE(list.add(firstBinder));
    EXPECT_FALSE(list.add(firstBinder));
    EXPECT_FALSE(list.remove(secondBinder));
    EXPECT_TRUE(list.add(secondBinder));
    notify();
    firstBinder.reset();
    notify();
    EXPECT_TRUE(list.remove(secondBinder));
    notify();
    EXPECT_EQ(first.events, 1);
    EXPECT_EQ(second.events, 2);
}

}  // namespace
}  // namespace tesselplayer::base
