/*
 * Checks buffers through their public calls: the life of a block and of the recycler link, what
 * copies and clones carry over, and how packs, parameters and sources answer numeric keys. Numeric
 * reads take a default, so a key without an answer shows up as that value. Writes and sized reads
 * answer 0 when they worked and -1 when refused. The tests share no objects.
 */
#include "runtime/engine/AVBuffer.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "runtime/engine/AVCtlPack.h"
#include "runtime/engine/AVSource.h"
#include "runtime/engine/FFFrameBuffer.h"
#include "runtime/engine/StreamParameter.h"

namespace com::zq::qxm {
namespace {

using player::AudioParameter;
using player::PlayerParameter;
using player::VideoParameter;

// Neither frees a buffer nor sets its link again, so the test still owns what came back.
struct Keeper : AVRecycle {
    void recycle(AVBuffer* buffer) override { returned.push_back(buffer); }
    std::vector<AVBuffer*> returned;
};

TEST(Buffer, ReleaseGoesToTheRecyclerOnce) {
    const auto keeper = makeStrong<Keeper>();
    auto* buffer = new AVBuffer(2);
    buffer->setLink(keeper.get());
    buffer->release();
    EXPECT_EQ(keeper->returned, std::vector<AVBuffer*>{buffer});
    buffer->release();  // deletes it
    EXPECT_EQ(keeper->returned.size(), 1u);
}

TEST(Buffer, KeepsItsBlockWhileItIsLargeEnough) {
    AVBuffer buffer;
    EXPECT_EQ(buffer.reserve(0), nullptr);
    const uint8_t* block = buffer.reserve(200);
    EXPECT_EQ(buffer.reserve(100), block);

    const uint8_t bytes[300] = {1, 2, 3};
    // The 9 sits in the last byte of the block that 300 + 16 bytes fill exactly, so the check for
    // zeros below fails if assign() leaves the tail as it was.
    buffer.reserve(316)[315] = 9;
    buffer.assign(bytes, 300, 16);
    EXPECT_EQ(buffer.size(), 300);
    const auto* data = static_cast<const uint8_t*>(buffer.data());
    EXPECT_EQ(memcmp(data, bytes, 300), 0);
    EXPECT_TRUE(std::all_of(data + 300, data + 316, [](uint8_t b) { return b == 0; }));
    // Length and tail add up to 100, so only the check for a negative length can refuse this.
    buffer.assign(bytes, -300, 400);  // ignored
    EXPECT_EQ(buffer.size(), 300);
    EXPECT_EQ(buffer.setOffset(500), 300);
    EXPECT_EQ(buffer.setOffset(-1), 300);
}

TEST(Buffer, CopiesBytesOfTheSameKindOnly) {
    AVBuffer source(5), same(5), other(6);
    source.assign(reinterpret_cast<const uint8_t*>("abc"), 3, 0);
    // Room for one byte, so that the copy has to get a larger block.
    same.reserve(1);
    same.copyFrom(&source);
    EXPECT_EQ(std::string_view(static_cast<char*>(same.data()), same.size()), "abc");
    other.assign(reinterpret_cast<const uint8_t*>("x"), 1, 0);
    other.copyFrom(&source);
    EXPECT_EQ(other.size(), 0);
}

// What a clone answers must be what it has.
TEST(Buffer, CloneOfAFrameBufferClaimsNoBytes) {
    ffmpeg::FFVideoBuffer frame(1);
    frame.setData(frame.data(), 0x1FFFFFF3);
    const std::unique_ptr<AVBuffer> copy(frame.clone());
    EXPECT_EQ(copy->kind(), 1);
    EXPECT_EQ(copy->size(), 0);
}

TEST(ControlPack, AnswersItsPairsNewestFirst) {
    // The first argument is the pack's code, which key 95 reads; the pairs follow. Key 10 is given
    // twice and the later 2 wins.
    AVCtlPack2 ints(7, 10, 1, 10, 2);
    EXPECT_EQ(ints.getIntValue(0x30000 + 10, -1), 2);
    EXPECT_EQ(ints.getIntValue(95, -1), 7);
    EXPECT_EQ(ints.getIntValue(11, -5), -5);
    EXPECT_EQ(ints.getInt64Value(10, -5), -5);
    EXPECT_EQ(ints.setIntValue(0x30000 + 10, 3), -1);
    EXPECT_EQ(ints.setIntValue(95, 8), 0);
    EXPECT_EQ(ints.getIntValue(95, -1), 8);

    AVBlankBuffer blank(11, 64, int64_t{1} << 40, 73, 40, 93, 5);
    EXPECT_EQ(blank.getInt64Value(64, -1), int64_t{1} << 40);
    EXPECT_EQ(blank.getIntValue(93, -1), 5);
    EXPECT_EQ(blank.getIntValue(95, -1), 11);

    AVFloat2Ctl64Pack1 floats(18, 257, 1.5f, 258, 2.5f, 259, int64_t{1} << 40);
    float speed[2] = {};
    EXPECT_EQ(floats.getFloatValue(258, speed, 4), 0);
    EXPECT_EQ(speed[0], 2.5f);
    EXPECT_EQ(floats.setFloatValue(258, speed, 8), -1);
    int64_t wide = 0;
    EXPECT_EQ(floats.getFloatValue(259, &wide, 4), -1);  // it would not fit
    EXPECT_EQ(floats.getFloatValue(259, &wide, 8), 0);
    EXPECT_EQ(wide, int64_t{1} << 40);

    // The second and third arguments come back in swapped order under keys 98 and 99.
    AVMsgPack message(5, 2, 3, 9, 1);
    const int32_t expected[] = {5, 3, 2, 9, 1};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(message.getIntValue(97 + i, -1), expected[i]);
}

TEST(Parameter, CopiesWhatTheSourceAnswers) {
    VideoParameter video;
    video.setIntValue(14, 1920);
    video.setIntValue(173, 16);
    video.setIntValue(172, 9);
    video.setIntValue(1153, 1);
    video.setStringValue(1045, makeStrong<RefStr>("hevc"));
    int sideData = 0;
    video.setPtrValue(779, &sideData);
    video.setPtrValue(48, reinterpret_cast<void*>(4000));
    video.assign(reinterpret_cast<const uint8_t*>("extra"), 5, 0);

    const std::unique_ptr<AVBuffer> copy(video.clone());
    int32_t ratio[2] = {};
    EXPECT_EQ(copy->getFloatValue(236, ratio, 8), 0);
    EXPECT_EQ(ratio[0], 16);
    EXPECT_EQ(ratio[1], 9);
    EXPECT_EQ(copy->getFloatValue(236, ratio, 4), -1);
    EXPECT_EQ(copy->getIntValue(14, -1), 1920);
    // The source was given 1, but the copy doesn't take that over.
    EXPECT_EQ(copy->getIntValue(1153, -1), 0);
    EXPECT_EQ(copy->getInt64Value(48, -1), 4000);
    EXPECT_EQ(copy->getPtrValue(779), &sideData);
    EXPECT_EQ(copy->size(), 5);
    Strong<RefStr> codec;
    EXPECT_EQ(copy->getStringValue(1045, &codec), 0);
    EXPECT_EQ(codec->text, "hevc");

    PlayerParameter player;
    player.setIntValue(20, 640);
    // The numbers of the other parameter class are laid over the present ones: 14, which the
    // source was not given, stays, while the pointer and the text are emptied.
    copy->copyFrom(&player);
    EXPECT_EQ(copy->getIntValue(20, -1), 640);
    EXPECT_EQ(copy->getIntValue(14, -1), 1920);
    EXPECT_EQ(copy->getPtrValue(779), nullptr);
    copy->getStringValue(1045, &codec);
    EXPECT_FALSE(codec);
}

TEST(Parameter, SomeKeysReadAndWriteDifferently) {
    AudioParameter audio;
    EXPECT_EQ(audio.getIntValue(2, -1), 1);
    EXPECT_EQ(audio.setIntValue(34, 5), -1);
    // The value goes in under 33 and is read under 35; key 34 refuses it.
    EXPECT_EQ(audio.setIntValue(33, 5), 0);
    EXPECT_EQ(audio.getIntValue(35, 0), 5);
    EXPECT_EQ(audio.setIntValue(246, 3), -1);
    // Key 246 refuses a direct write here, but copyFrom() takes it over from a buffer that has it.
    YUVBuffer picture;
    picture.setIntValue(246, 3);
    audio.copyFrom(&picture);
    EXPECT_EQ(audio.getIntValue(246, 0), 3);
}

struct Answering : AVSource {
    explicit Answering(AVValue* owner) : AVSource(0, 0, 0, owner) {}
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        // Each step to an owner adds 1 to the key's bits from 20 up, so the answer is the number
        // of steps that the query took.
        return answers ? static_cast<int32_t>(key >> 20) : AVSource::getIntValue(key, defaultValue);
    }
    bool answers = false;
};

TEST(Source, QueriesGoEightStepsAtMost) {
    std::vector<std::unique_ptr<Answering>> nodes;
    for (int i = 0; i < 10; ++i) {
        nodes.push_back(std::make_unique<Answering>(nodes.empty() ? nullptr : nodes.back().get()));
    }
    nodes[0]->answers = true;
    // Node 8 reaches node 0 in eight steps; node 9 would need nine and gets its default.
    EXPECT_EQ(nodes[8]->getIntValue(5, -1), 8);
    EXPECT_EQ(nodes[9]->getIntValue(5, -1), -1);
    // The flag keeps the query at node 1, though its owner would answer.
    EXPECT_EQ(nodes[1]->getIntValue(5 | kKeyLocalOnly, -1), -1);
}

}  // namespace
}  // namespace com::zq::qxm
