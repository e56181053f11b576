#include "module/config/TesselCorvelConfig.h"

#include <gtest/gtest.h>

#include "module/config/TestSettingBundle.h"

namespace tesselplayer::module {
namespace {

TEST(CorvelConfig, ReportsWhatDiffersFromTheDefaults) {
    const struct {
        const char* name;
        std::map<std::string, std::string> settings;
        const char* text;
    } cases[] = {
        {"nothing", {}, ""},
        {"the newest first",
         {{"plovik_max_cache_seconds", "10"}, {"live_enable_use_cpp_looper_pools", "0"}},
         "live_enable_use_cpp_looper_pools:0 plovik_max_cache_seconds:10"},
        {"a float and a switch",
         {{"plovik_audio_volume_balance_pregain", "0.5"}, {"plovik_cancel_sdk_dns_fail_retry", "1"}},
         "plovik_audio_volume_balance_pregain:0.500000 plovik_cancel_sdk_dns_fail_retry:1"},
        {"a list",
         {{"plovik_sr_resolution_block_list", R"(["hd","uhd"])"}},
         "plovik_sr_resolution_block_list:[hd,uhd]"},
        {"not a list",
         {{"plovik_pcdn_isolation_whitelist", R"({"hd":1})"}},
         "plovik_pcdn_isolation_whitelist:[]"},
        {"no JSON changes nothing", {{"plovik_pcdn_isolation_whitelist", "hd"}}, ""},
        {"an empty list changes nothing", {{"plovik_pcdn_isolation_whitelist", "[]"}}, ""},
        {"an empty text changes nothing", {{"plovik_ntp_server_name", ""}}, ""},
        {"for the whole library only", {{"ferrio_load_so_interval", "1"}}, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TesselCorvelConfig config;
        TestSettingBundle bundle(c.settings);
        EXPECT_EQ(config.update(&bundle, false), c.text);
        EXPECT_EQ(config.mLoadInterval.value, 5000);
    }
}

TEST(CorvelConfig, KeepsWhatALaterBundleLacks) {
    TesselCorvelConfig config;
    TestSettingBundle first{{"plovik_max_cache_seconds", "10"}, {"ferrio_load_so_interval", "1"}};
    TestSettingBundle second{};
    config.update(&first, true);
    EXPECT_EQ(config.update(&second, true), "plovik_max_cache_seconds:10 ferrio_load_so_interval:1");
    EXPECT_EQ(config.update(nullptr, true), "");
    EXPECT_EQ(config.mMaxCacheSeconds.value, 10);

    TesselCorvelConfig copy;
    copy = config;
    config.resetAll();
    EXPECT_EQ(config.mMaxCacheSeconds.value, 0);
    EXPECT_EQ(copy.mMaxCacheSeconds.value, 10);
}

}  // namespace
}  // namespace tesselplayer::module
