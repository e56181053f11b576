/*
 * Checks how reads and value requests cross the links between nodes, and how long a link keeps
 * nodes alive. makeFirst gives an unlinked node with pads, makeNode puts another one below it, and
 * the expected numbers show which node replied. Tests close nodes before they end, because linked
 * nodes hold each other and survivors would spoil the fixed counts compared with alive.
 */
#include <gtest/gtest.h>

#include <map>

#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {
namespace {

constexpr uint32_t kOwnKey = 9001;

// Has a main pad of each given kind in both directions, and answers the ints in its map.
class TestNode : public AVNode {
public:
    explicit TestNode(std::vector<int32_t> kinds = {kVideo})
        : AVNode(node::kVideoDecoder, kCodec, "test", {.panel = plinthkit::makeRef<AVInteractionPanel>()}),
          mKinds(std::move(kinds)) {
        ++alive;
    }
    ~TestNode() override { --alive; }

    int32_t createPads() override {
        for (const int32_t kind : mKinds) {
            createInputPad(kind);
            createOutputPad(kind);
        }
        return 0;
    }
    // Looks for the key itself, not its value, so a stored 0 or -1 counts as an answer; other keys
    // go to the base class.
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        return ints.contains(keyId(key)) ? ints[keyId(key)] : AVNode::getIntValue(key, defaultValue);
    }
    // Returns the stream named in the key, so a test sees which kind was asked for. The buffer
    // pointer is not touched, which lets the tests pass null.
    int32_t read(AVBuffer**, uint32_t key) override { return static_cast<int32_t>(keyStream(key)); }
    int process() override { return 0; }

    Pad input(int32_t kind = kVideo) { return findInputPad(kind, AVStreamPad::kMainIndex, false); }
    Pad output(int32_t kind = kVideo) { return findOutputPad(kind, AVStreamPad::kMainIndex, false); }

    static inline int alive = 0;
    std::map<uint32_t, int32_t> ints;

private:
    const std::vector<int32_t> mKinds;
};

Strong<TestNode> makeFirst(std::vector<int32_t> kinds = {AVSource::kVideo}) {
    auto node = makeStrong<TestNode>(std::move(kinds));
    node->createPads();
    return node;
}

TEST(Pads, ARequestTravelsOnUntilANodeAnswersAndAtMostEightPadsFar) {
    std::vector<Strong<TestNode>> chain{makeFirst()};
    while (chain.size() < 10) chain.push_back(makeNode<TestNode>(chain.back()));

    chain[0]->ints[kOwnKey] = 5;
    // Node 8 reaches node 0 through the input pads of nodes 8 down to 1, eight in all. Node 9
    // would need nine and gets its default 7.
    EXPECT_EQ(chain[8]->getIntValue(kOwnKey, 7), 5);
    EXPECT_EQ(chain[9]->getIntValue(kOwnKey, 7), 7);
    EXPECT_EQ(chain[1]->getIntValue(kOwnKey | kKeyLocalOnly, 7), 7);

    // Downstream too; and an answer that equals the caller's default is an answer.
    chain[3]->ints[kOwnKey] = -1;
    // If the -1 of node 3 were taken for no answer, the request would go on to this node and
    // return 0.
    chain[4]->ints[kOwnKey] = 0;
    EXPECT_EQ(chain[1]->output()->getIntValue(kOwnKey, -1), -1);
    for (const auto& node : chain) node->close();
}

TEST(Pads, EachLinkTakesTheFreePadOfItsKind) {
    const auto source = makeFirst({AVSource::kVideo, AVSource::kAudio});
    const auto audio = makeNode<TestNode>(source, std::vector<int32_t>{AVSource::kAudio});
    const auto video = makeNode<TestNode>(source);
    EXPECT_EQ(audio->input(AVSource::kAudio)->read(nullptr, 0), AVSource::kAudio);
    EXPECT_EQ(video->input()->read(nullptr, 0), AVSource::kVideo);
    EXPECT_FALSE(makeNode<TestNode>(source));
    source->close();
    EXPECT_EQ(video->input()->read(nullptr, 0), -1);
    EXPECT_EQ(video->input()->queryLinked(kOwnKey, 7), -1);
}

TEST(Pads, ALinkKeepsBothNodesUntilOneOfThemCloses) {
    auto source = makeFirst();
    // The returned node is dropped at once, so only the link keeps it alive until source closes.
    makeNode<TestNode>(source);
    EXPECT_EQ(TestNode::alive, 2);
    source->close();
    EXPECT_EQ(TestNode::alive, 1);
}

TEST(Pads, NeighboursOfARemovedNodeAreJoinedAndAReplacedPadIsUnlinked) {
    const auto first = makeFirst();
    const auto middle = makeNode<TestNode>(first), last = makeNode<TestNode>(middle);
    first->ints[kOwnKey] = 1;
    middle->ints[kOwnKey] = 2;
    // Each call sets one direction, so joining the two pads takes both.
    first->output()->relink(last->input(), false);
    last->input()->relink(first->output(), false);
    EXPECT_EQ(last->getIntValue(kOwnKey, 0), 1);

    EXPECT_EQ(last->removeInputPad(last->input()), -1);  // a permanent one
    // Has the kind and index of the permanent pad and so takes its place, but is dynamic and can
    // be removed.
    last->addInputPad(plinthkit::makeRef<AVStreamInputPad>(last.get(), AVSource::kVideo, -1, true));
    EXPECT_FALSE(first->output()->isLinked());
    EXPECT_EQ(last->removeInputPad(last->input()), 0);
    middle->close();
}

TEST(Pads, AReadFromANodeThatLeavesMeanwhileGoesToTheNextOne) {
    struct Leaving final : TestNode {
        int32_t read(AVBuffer**, uint32_t) override {
            // Moves the reader's pad to the node above while its read is still running here. The
            // -1 below is then not final: the read is repeated at first, which gives kVideo.
            output()->getLinkedPad()->relink(input()->getLinkedPad(), true);
            output()->deactivate();
            return -1;
        }
    };
    const auto first = makeFirst();
    const auto leaving = makeNode<Leaving>(first);
    const auto last = makeNode<TestNode>(leaving);
    EXPECT_EQ(last->input()->read(nullptr, 0), AVSource::kVideo);
    for (const auto& node : {first, last}) node->close();
    leaving->close();
}

TEST(Pads, AMiddlePadJoinsANodeToItsOwner) {
    const auto owner = makeFirst(), inner = makeFirst();
    owner->ints[kOwnKey] = 1;
    inner->ints[kOwnKey] = 2;
    const auto middle = plinthkit::makeRef<AVStreamMiddlePad>(owner.get(), AVSource::kVideo, -1);
    owner->addMiddlePad(middle);
    ASSERT_EQ(AVStreamPad::linkPads(owner->output(), middle), 0);
    // Nothing is linked inside yet, so the default comes back and not the owner's own 1.
    EXPECT_EQ(owner->output()->getIntValue(kOwnKey, 7), 7);
    ASSERT_EQ(middle->linkInternal(inner->input()), 0);
    EXPECT_EQ(owner->output()->getIntValue(kOwnKey, 7), 2);
    EXPECT_EQ(inner->input()->getIntValue(kOwnKey, 7), 1);
    EXPECT_EQ(inner->input()->read(nullptr, 0), AVSource::kVideo);
    owner->close();
    // Closing the owner also undoes the inner link of its middle pad, though inner itself stays
    // open.
    EXPECT_FALSE(inner->input()->isLinked());
}

}  // namespace
}  // namespace com::zq::qxm::player
