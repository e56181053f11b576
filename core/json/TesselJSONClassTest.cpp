/*
 * Exercises records through nested classes: Stream holds a Line, and Line holds a plain object
 * under "extra", so reading, writing, clearing, copying and printing are checked across members, a
 * child record and a child without members. Texts go in through fromJSON and come back through
 * toJSON, which shows unknown keys and the marks of assigned values. The last test turns to
 * TesselBaseConfig, whose values form a chain walked by next().
 */
#include "core/json/TesselJSONClass.h"

#include <gmock/gmock.h>

#include "core/json/TesselBaseConfig.h"

namespace tesselplayer::base {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Line : TesselJSONRecord<Line> {
    using TesselJSONRecord::TesselJSONRecord;
    JSONValue<std::string> url{this, "url"};
    JSONVectorValue<std::string> hosts{this, "hosts", {"default"}};
    JSONVectorValue<int32_t> ports{this, "ports"};
    TesselJSONClass extra{this, "extra"};
};

// The child sits between A and B, so B is found again only if its offset spans the whole Line.
// Line's members go into Line's own layout, not into this one.
struct Stream : TesselJSONRecord<Stream> {
    using TesselJSONRecord::TesselJSONRecord;
    JSONValue<int32_t> a{this, "A", 1};
    Line line{this, "line"};
    JSONValue<int32_t> b{this, "B", 2};
    JSONValue<bool> on{this, "on", true};
    JSONValue<int64_t> big{this, "big", -1};
    JSONValue<float> speed{this, "speed", 0.1f};
    JSONValue<double> ratio{this, "ratio", 0.5};
    JSONVectorValue<double> weights{this, "weights"};
};

TEST(JSONRecord, KeepsWhatAnObjectLacks) {
    Stream stream;
    EXPECT_FALSE(stream.isValid());
    EXPECT_EQ(stream.fromJSON(TesselJSONObject(R"({"A":5,"X":true})")), 1);
    EXPECT_EQ(stream.a, 5);
    EXPECT_EQ(stream.b, 2);
    EXPECT_TRUE(stream.a.hasValue());
    EXPECT_FALSE(stream.b.hasValue());
    EXPECT_TRUE(stream.isValid());
    EXPECT_FALSE(stream.line.isValid());

    // Three keys count: A, B and url. A counts though "x" doesn't convert, while "line" itself and
    // what lies under "extra" don't.
    EXPECT_EQ(stream.fromJSON(TesselJSONObject(R"({"A":"x","B":"7","line":{"url":"x","extra":{"k":1}}})")),
              3);
    EXPECT_EQ(stream.a, 1) << "what doesn't convert takes the default, not the value before";
    EXPECT_EQ(stream.b, 7);
    EXPECT_EQ(stream.line.url.value(), "x");
    EXPECT_EQ(stream.line.extra.object().toString(), "{\"k\":1}");

    // A record takes booleans for numbers, which optInt and optLong of TesselJSONObject refuse.
    stream.fromJSON(TesselJSONObject(R"({"A":false,"big":true})"));
    EXPECT_EQ(stream.a, 0);
    EXPECT_EQ(stream.big, 1);

    // Nothing is found, so B keeps 7, but the empty object replaces the one read before, and
    // isValid goes by that.
    EXPECT_EQ(stream.fromJSON({}), 0);
    EXPECT_EQ(stream.b, 7);
    EXPECT_FALSE(stream.isValid());

    stream.clear();
    EXPECT_EQ(stream.b, 2);
    EXPECT_FALSE(stream.b.hasValue());
    EXPECT_EQ(stream.line.url.value(), "");
    EXPECT_FALSE(stream.line.extra.isValid());
}

TEST(JSONRecord, ReadsLists) {
    // Each text is read into both lists. An element that doesn't convert becomes "" or 0 and keeps
    // its place, a lone 7 makes a list of one text but no ports, and null empties hosts instead of
    // bringing back {"default"}. Both keys count in each row.
    const struct {
        const char* value;
        std::vector<std::string> hosts;
        std::vector<int32_t> ports;
    } cases[] = {
        {"[1,\"2\",null,{}]", {"1", "2", "null", ""}, {1, 2, 0, 0}},
        {"7", {"7"}, {}},
        {"null", {}, {}},
        {"[]", {}, {}},
    };
    Line line;
    EXPECT_THAT(line.hosts.value(), ElementsAre("default"));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        const std::string value = c.value;
        EXPECT_EQ(line.fromJSON(TesselJSONObject("{\"hosts\":" + value + ",\"ports\":" + value + "}")), 2);
        EXPECT_EQ(line.hosts.value(), c.hosts);
        EXPECT_EQ(line.ports.value(), c.ports);
    }
}

TEST(JSONRecord, WritesAllOrWhatWasAssigned) {
    Stream stream;
    stream.fromJSON(TesselJSONObject(R"({"A":5,"X":true})"));
    EXPECT_EQ(stream.toJSON(true).toString(), R"({"A":5,"X":true})");
    // Assigning url is enough to bring "line" into the output, since the child's object isn't
    // empty then. The untouched "extra" stays out until everything is written.
    stream.b = 3;
    stream.line.url = "u";
    EXPECT_EQ(stream.toJSON(true).toString(), R"({"A":5,"B":3,"X":true,"line":{"url":"u"}})");
    EXPECT_EQ(
        stream.toJSON(false).toString(),
        R"({"A":5,"B":3,"X":true,"big":-1,"line":{"extra":{},"hosts":["default"],"ports":[],"url":"u"},)"
        R"("on":true,"ratio":0.5,"speed":0.10000000149011612,"weights":[]})");
}

TEST(JSONRecord, CopiesAreIndependent) {
    Stream source;
    source.a = 9;
    source.line.fromJSON(TesselJSONObject(R"({"url":"from"})"));
    Stream copy = source;
    Stream target;
    target.line = source.line;
    source.clear();
    EXPECT_EQ(copy.a, 9);
    // A appears because its assigned mark was copied. The url was read, not assigned, and appears
    // because the child's object already holds it.
    EXPECT_EQ(copy.toJSON(true).toString(), R"({"A":9,"line":{"url":"from"}})");
    EXPECT_EQ(target.line.url.value(), "from");
    EXPECT_TRUE(target.line.url.hasValue());
    copy.clear();
    EXPECT_EQ(copy.a, 1);
}

TEST(JSONRecord, Prints) {
    Stream stream(nullptr, "Foo");
    stream.weights = {1.0, 0.123456789};
    stream.line.ports = {1, 2, 3};
    // Members print in reverse order of declaration, child records after them. A single float gets
    // six decimals, while list elements drop trailing zeros, so 1.0 prints as 1.
    EXPECT_EQ(stream.toString("P"),
              "P.Foo.weights: [1, 0.123457]\nP.Foo.ratio: 0.500000\nP.Foo.speed: 0.100000\nP.Foo.big: -1\n"
              "P.Foo.on: 1\nP.Foo.B: 2\nP.Foo.A: 1\n"
              "P.Foo.line.ports: [1, 2, 3]\nP.Foo.line.hosts: [default]\nP.Foo.line.url: \n\n\n");
    EXPECT_THAT(Line().toString(), ::testing::StartsWith(".ports: []\n"));
}

struct Settings : module::TesselBaseConfig {
    Settings() : TesselBaseConfig("Settings") {}
    Value<int32_t> count{this, "mCount", -1};
    Value<bool> on{this, "mOn", true};
    Value<float> speed{this, "mSpeed", 0.5f};
    Value<std::string> host{this, "mHost", ""};
    VectorValue<std::string> list{this, "mList", {"a", "b"}};
};

TEST(SettingsValues, KnowTheirDefaults) {
    const auto changed = [](const Settings& settings) {
        std::vector<std::string> texts;
        // The chain runs from the value declared last to the first, which sets the order of the
        // texts expected below.
        for (auto* value = settings.values(); value; value = value->next())
            if (!value->isDefault()) texts.push_back(value->describe());
        return texts;
    };
    Settings settings, copy;
    EXPECT_THAT(changed(settings), IsEmpty());
    settings.count.value = 10;
    settings.on.value = false;
    settings.speed.value = 0.25f;
    settings.host.value = "h";
    settings.list.value = {"c", "d"};
    copy = settings;
    settings.resetAll();
    EXPECT_THAT(changed(settings), IsEmpty());
    EXPECT_THAT(changed(copy), ElementsAre("Settings.mHost: h", "Settings.mSpeed: 0.250000",
                                           "Settings.mOn: 0", "Settings.mCount: 10"));
    // Up to here the list {"c","d"} is missing from the changed values, though its default is
    // {"a","b"}. With one element left, its length differs from the default's two, and it is
    // reported first.
    copy.list.value.pop_back();
    EXPECT_EQ(changed(copy)[0], "Settings.mList: [c]");
    EXPECT_EQ(settings.list.toString(), "[a,b]");
}

}  // namespace
}  // namespace tesselplayer::base
