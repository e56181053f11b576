// The lists that grow while a stream plays and leave in one event.
#pragma once

#include <cstddef>
#include <list>
#include <utility>
#include <vector>

namespace tesselplayer::module {

// Keeps its newest entries only, so that a play of days takes no more memory than one of hours.
template <class T, size_t kMaxEntries = 4096>
class TesselSeries {
public:
    void add(T entry) {
        if (mEntries.size() == kMaxEntries) mEntries.pop_front();
        mEntries.push_back(std::move(entry));
    }

    bool empty() const { return mEntries.empty(); }
    size_t size() const { return mEntries.size(); }
    auto begin() const { return mEntries.begin(); }
    auto end() const { return mEntries.end(); }
    std::vector<T> toVector() const { return {begin(), end()}; }

private:
    std::list<T> mEntries;  // most series stay empty, and an empty list allocates nothing
};

}  // namespace tesselplayer::module
