// Holds the process-wide settings of QxGlobalSettings.h. Any thread may read and write.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "runtime/engine/QxGlobalSettings.h"
#include "runtime/engine/StrConfig.h"
#include "runtime/kit/Singleton.h"

namespace com::zq::qxm {

class QxGlobalConfig : public QxGlobalKeys {
public:
    static QxGlobalConfig& instance() { return plinthkit::Singleton<QxGlobalConfig>::GetInstance(); }

    int32_t getIntValue(int32_t key, int32_t defaultValue) const;
    void setIntValue(int32_t key, int32_t value);
    // How often pools look for what has lain idle, and how long they keep it.
    int32_t expireIntervalMs() const;
    plinthkit::String getStringValue(int32_t key) { return mTexts->getStringValue(key); }
    StrConfig& texts() { return *mTexts; }

private:
    static constexpr int32_t kLastKey = kSampleFilterPooling;

    friend struct plinthkit::Singleton<QxGlobalConfig>;
    QxGlobalConfig();
    static bool isKnown(int32_t key);

    std::array<std::atomic<int32_t>, kLastKey + 1> mInts{};
    const plinthkit::RefPtr<StrConfig> mTexts = plinthkit::makeRef<StrConfig>();
};

}  // namespace com::zq::qxm
