#include "module/net/TesselFerrio.h"

#include <gtest/gtest.h>

#include "api/include/OrvaneGlobalObserver.h"
#include "module/net/FerrioCallbackImpl.h"

namespace tesselplayer::module {
namespace {

TEST(Ferrio, PutsTheStreamsAddressIntoItsOwn) {
    EXPECT_EQ(TesselFerrio::getLocalPlayUrl("http://h-1.tv/a_b~c.flv?k=\xC3\xA9&x=1 2"),
              "live://127.0.0.1?u0=http%3A%2F%2Fh-1.tv%2Fa_b~c.flv%3Fk%3D%C3%A9%26x%3D1%202");
}

TEST(Ferrio, ReportsEventsToTheHostWhileItListens) {
    struct Observer : orvane::OrvaneGlobalObserver {
        void onGlobalEvent(const char* event, void* context) override {
            events += event;
            *static_cast<int*>(context) += 1;
            callback->setGlobalObserver(nullptr);  // a host may stop listening from here
        }
        std::string events;
        FerrioCallbackImpl* callback = nullptr;
    };
    FerrioCallbackImpl callback;
    const auto observer = std::make_shared<Observer>();
    observer->callback = &callback;
    int calls = 0;
    callback.onEvent(&calls, "a");
    callback.setGlobalObserver(observer);
    callback.onEvent(&calls, "b");
    callback.onEvent(&calls, "c");
    callback.setGlobalObserver(std::make_shared<Observer>());  // gone at once
    callback.onEvent(&calls, "d");
    EXPECT_EQ(observer->events, "b");
    EXPECT_EQ(calls, 1);
}

}  // namespace
}  // namespace tesselplayer::module
