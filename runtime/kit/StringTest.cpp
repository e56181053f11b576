#include "runtime/kit/String.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

namespace com::zq::plinthkit {
namespace {

String ofLength(size_t n) { return String::fromStd(std::string(n, 'x')); }

// The form shows in the capacity only: 23 inside the object, a private block below 64, a shared one from
// there.
TEST(String, ChoosesItsCapacity) {
    const auto appended = [](size_t start, size_t extra) {
        String text = ofLength(start);
        text.append(ofLength(extra));
        return text.capacity();
    };
    const auto growOneByOne = [&](size_t to) {
        String text;
        while (text.size() < to) text.push_back('x');
        return text.capacity();
    };
    const auto cut = [](size_t from, size_t to) {
        String text = ofLength(from);
        text.resize(to, 0);
        return text;
    };
    const String large = ofLength(100);
    const auto cutShared = [&](size_t to) {
        String copy = large;
        copy.resize(to, 0);
        return copy.capacity();
    };
    const struct {
        const char* name;
        uint64_t capacity, expected;
    } cases[] = {
        {"full small", ofLength(23).capacity(), 23},
        {"just medium", ofLength(24).capacity(), 24},
        {"just large", ofLength(64).capacity(), 64},
        {"small grows by one", appended(23, 1), 46},
        {"small grows to 47", appended(0, 47), 47},
        {"small grows to large", appended(20, 44), 64},
        {"full medium grows", growOneByOne(47), 70},
        {"full large grows", appended(70, 1), 106},
        {"shrinking keeps the block", cut(40, 5).capacity(), 40},
        {"copy of a shortened medium", String(cut(40, 5)).capacity(), 40},  // elided
        {"shared large cut to small", cutShared(10), 23},
        {"shared large cut to medium", cutShared(40), 40},
        {"shared large cut to large", cutShared(70), 70},
    };
    for (const auto& c : cases) EXPECT_EQ(c.capacity, c.expected) << c.name;

    const String shortened = cut(40, 5);
    EXPECT_EQ(String(shortened).capacity(), 5);
    String shared = cut(100, 80);
    EXPECT_EQ(shared.capacity(), 100);
    const String copy = shared;
    EXPECT_EQ(shared.capacity(), 80);
    EXPECT_EQ(large.toStdString(), std::string(100, 'x'));
}

// Random edits on strings that copy each other, next to standard strings that do the same.
TEST(String, BehavesLikeAValue) {
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto below = [&](size_t n) { return random() % n; };

    std::vector<String> strings(4);
    std::vector<std::string> expected(4);
    for (int step = 0; step < 20000; ++step) {
        const size_t i = below(4), other = below(4);
        String& text = strings[i];
        std::string& model = expected[i];
        switch (below(7)) {
            case 0:
                text = strings[other];
                model = expected[other];
                break;
            case 1:
                text.push_back(static_cast<char>(step));
                model.push_back(static_cast<char>(step));
                break;
            case 2: {  // a part of itself
                const size_t from = below(model.size() + 1), n = below(model.size() - from + 1);
                text.append(text.data() + from, n);
                model.append(std::string(model, from, n));
                break;
            }
            case 3:
                text.append(strings[other]);
                model.append(std::string(expected[other]));
                break;
            case 4:
            case 5: {
                const size_t n = below(130);
                text.resize(n, 'r');
                model.resize(n, 'r');
                break;
            }
            case 6:
                if (i != other) {
                    text = std::move(strings[other]);
                    model = std::exchange(expected[other], {});
                }
                break;
        }
        ASSERT_EQ(text.toStdString(), model) << "step " << step;
        ASSERT_EQ(text.c_str()[text.size()], 0);
    }
    for (size_t i = 0; i < 4; ++i) EXPECT_EQ(strings[i].toStdString(), expected[i]);
}

TEST(String, CopiesAreFreeOfEachOtherAcrossThreads) {
    const String original = ofLength(100);
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t) {
        threads.emplace_back([copy = original, t]() mutable {
            for (int i = 0; i < 1000; ++i) {
                String mine = copy;
                mine.push_back(static_cast<char>('a' + t));
                copy = mine;
                copy.resize(100, 0);
            }
        });
    }
    threads.clear();
    EXPECT_EQ(original.toStdString(), std::string(100, 'x'));
    EXPECT_EQ(original.capacity(), 100);
}

TEST(String, FindsTheFirstMatch) {
    const String text = String::fromChars("abc");
    const struct {
        const char* needle;
        uint64_t pos, expected;
    } cases[] = {{"", 3, 3},
                 {"", 4, String::npos},
                 {"bc", 0, 1},
                 {"c", 3, String::npos},
                 {"c", 0, 2},
                 {"abcd", 0, String::npos},
                 {"b", ~0ull, String::npos}};
    for (const auto& c : cases) EXPECT_EQ(text.find(c.needle, c.pos), c.expected) << c.needle << " " << c.pos;
    EXPECT_EQ(String::fromChars("aabaabaaab").find("aaab", 0), 6);
    EXPECT_TRUE(String::fromChars(nullptr).empty());
}

}  // namespace
}  // namespace com::zq::plinthkit
