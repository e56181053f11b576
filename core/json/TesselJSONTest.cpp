/*
 * Pins down how JSON objects and arrays parse texts, store and merge values, share parts and
 * convert between types. Several tests run a table: each row is parsed, read back as text or
 * through getters, and often matched with the number of log lines it should cause. take() hands
 * over the lines caught so far and starts afresh, so a check sees just what came since the one
 * before.
 */
#include "core/json/TesselJSON.h"

#include <gmock/gmock.h>

#include <clocale>
#include <thread>

#include "core/base/TesselLogCapture.h"
#include "core/json/TesselLoggerUtils.h"

namespace tesselplayer::base {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

std::string nested(int levels) { return std::string(levels, '[') + std::string(levels, ']'); }

TEST(JSONObject, ReadsOnlyTextsThatHoldAnObject) {
    // Of a repeated key the last value stays, since the parser assigns over the member it finds. A
    // well-formed text without an object gives an empty one and no warning, as does an empty text.
    // The outer brace counts as a level: with 499 arrays inside, the depth is 500 and still fits,
    // while one more is refused.
    const struct {
        std::string text;
        std::string result;
        bool warns;
    } cases[] = {
        {"  {\"a\":1}\n", "{\"a\":1}", false},
        {"{\"a\":1,\"a\":2}", "{\"a\":2}", false},
        {"{}", "{}", false},
        {"[1,2,3]", "{}", false},
        {"", "{}", false},
        {"{\"a\" 1}", "{}", true},
        {"{\"a\":1} {\"b\":2}", "{}", true},
        {"{\"a\":[1,2}", "{}", true},
        {"{\"a\":1e999}", "{}", true},
        {"{\"a\":\"\xff\"}", "{}", true},
        {"{\"a\":/**/1}", "{}", true},
        {"{\"a\":" + nested(499) + "}", "{\"a\":" + nested(499) + "}", false},
        {"{\"a\":" + nested(500) + "}", "{}", true},
        {"{\"a\":" + nested(200000) + "}", "{}", true},
    };
    TesselLogCapture log;
    for (const auto& c : cases) {
        // The deepest text has 400000 brackets, too many to print with a failure.
        SCOPED_TRACE(c.text.substr(0, 40));
        EXPECT_EQ(TesselJSONObject(c.text).toString(), c.result);
        EXPECT_THAT(log.take(), SizeIs(c.warns ? 1 : 0));
    }
    // The text may hold a secret.
    TesselJSONObject("{\"a\" 1}");
    TesselJSONArray("[1,]");
    // Positions count from 1: in {"a" 1} byte 6 is the 1 that stands where a colon belongs, in
    // [1,] byte 4 is the closing bracket.
    EXPECT_THAT(log.take(), ElementsAre("Failed to parse JSON string: 7 bytes, error at byte 6",
                                        "Failed to parse JSON string: 4 bytes, error at byte 4"));
    EXPECT_EQ(TesselJSONObject::describeFault("[1]"), "3 bytes, a JSON array");
}

TEST(JSONArray, KeepsWhatTheTextHolds) {
    // A value that is no array still counts: an object with one member or a string gives size 1
    // but prints as []. A warning comes with each row of size 0, even for the valid text [].
    const struct {
        const char* text;
        size_t size;
        const char* result;
        bool warns;
    } cases[] = {
        {"[1,2]", 2, "[1,2]", false},  {"[]", 0, "[]", true},      {"{}", 0, "[]", true},
        {"null", 0, "[]", true},       {"abc", 0, "[]", true},     {"[1,", 0, "[]", true},
        {"{\"a\":1}", 1, "[]", false}, {"\"ab\"", 1, "[]", false},
    };
    TesselLogCapture log;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        TesselJSONArray array{std::string_view(c.text)};
        EXPECT_EQ(array.size(), c.size);
        EXPECT_EQ(array.toString(), c.result);
        EXPECT_THAT(log.take(), SizeIs(c.warns ? 1 : 0));
        EXPECT_EQ(array.optInt(5, -1), -1);
        // C++ runs add before it works out the argument of optInt, so size() already counts the 7
        // and the index names it.
        EXPECT_EQ(array.add(7).optInt(array.size() - 1, -1), 7) << "also after a value that is no array";
    }
}

TEST(JSONObject, PutOverwritesAndRefusesIllFormedText) {
    TesselJSONObject object;
    // With false as the last argument a key that is present keeps its value.
    object.put("k", 1).put("k", 2, false);
    EXPECT_EQ(object.getInt("k"), 1);
    object.put("k", 2);
    EXPECT_EQ(object.getInt("k"), 2);

    TesselJSONObject moved("{\"a\":1}");
    object.put("k", std::move(moved), false);
    EXPECT_EQ(moved.toString(), "{\"a\":1}") << "not stored, so not moved from";
    object.put("k", std::move(moved));
    EXPECT_EQ(moved.size(), 0u);
    EXPECT_FALSE(moved.has("a"));
    EXPECT_EQ(moved.put("b", true).toString(), "{\"b\":true}");

    // "self" takes the object's state before the call, so it holds k alone. "copy" takes just the
    // member k, and "none" adds nothing, since the source lacks that key.
    object.put("self", object).put("copy", object, "k", true).put("none", object, "missing", true);
    EXPECT_EQ(object.toString(), R"({"copy":{"a":1},"k":{"a":1},"self":{"k":{"a":1}}})");

    TesselLogCapture log;
    TesselJSONObject texts;
    // The byte 0xFF can't occur in UTF-8. As a value or a key it makes put leave the object
    // unchanged; inside a list the text stays and the byte becomes U+FFFD, encoded as EF BF BD.
    texts.put("v", "\xff").put("\xff", 1);
    EXPECT_THAT(log.take(), ElementsAre("invalid utf8 value of 1 bytes",
                                        "CHECK failed: (false): invalid utf8 key of 1 bytes"));
    EXPECT_TRUE(texts.empty());
    texts.put("list", std::vector<std::string>{"a\xff", "b"});
    EXPECT_EQ(texts.toString(), "{\"list\":[\"a\xEF\xBF\xBD\",\"b\"]}");
}

// The third argument can be a key or the overwrite flag. C++ prefers turning a literal into a bool
// over building a string class from it, so without an overload that fits, "b" would pass for true
// and the whole of other would land under "x".
TEST(JSONObject, CopiesTheMemberThatALiteralNames) {
    const TesselJSONObject other(R"({"a": 1, "b": 2})");
    EXPECT_EQ(TesselJSONObject().put("x", other, "b").put("y", other, "none", true).toString(), R"({"x":2})");
}

// Several values sit at the ends of their ranges: UINT64_MAX must not turn negative, and a
// std::byte must come out as a number.
TEST(JSONObject, StoresEveryKindOfNumber) {
    TesselJSONObject object;
    object.put("b", true).put("d", 0.5).put("f", 0.5f).put("i", int32_t{-1}).put("l", INT64_MIN);
    object.put("e", std::byte{3})
        .put("u", UINT64_MAX)
        .put("v", std::vector<int64_t>{INT64_MAX})
        .put("w", std::vector<double>{1.5});
    EXPECT_EQ(object.toString(),
              R"({"b":true,"d":0.5,"e":3,"f":0.5,"i":-1,"l":-9223372036854775808,"u":18446744073709551615,)"
              R"("v":[9223372036854775807],"w":[1.5]})");
}

TEST(JSONObject, Merges) {
    // With true the patch wins: null removes y and c, and the list b is replaced whole, not
    // joined. With false the target wins, and just z and d are added. Nested objects merge member
    // by member either way.
    const TesselJSONObject target(R"({"a":{"x":1,"y":2},"b":[1,2],"c":1})");
    const TesselJSONObject patch(R"({"a":{"y":null,"z":3},"b":[3],"c":null,"d":"new"})");
    TesselJSONObject patched = target, filled = target, nulls;
    patched.merge(patch, true);
    EXPECT_EQ(patched.toString(), R"({"a":{"x":1,"z":3},"b":[3],"d":"new"})");
    filled.merge(patch, false);
    EXPECT_EQ(filled.toString(), R"({"a":{"x":1,"y":2,"z":3},"b":[1,2],"c":1,"d":"new"})");
    // With false a null is stored where the target lacks the key. Merging the object into itself
    // with true then removes that key, although the object being changed is also the patch being
    // read.
    nulls.merge(TesselJSONObject(R"({"n":null})"), false);
    EXPECT_TRUE(nulls.isNull("n"));
    nulls.merge(nulls, true);
    EXPECT_EQ(nulls.toString(), "{}");
    TesselLoggerUtils::mergeIfNotEmpty(patched, TesselJSONObject::EMPTY());
    EXPECT_EQ(patched.size(), 3u);
}

// Copies and parts share one document inside; nobody may notice.
TEST(JSONObject, BehavesAsAValue) {
    TesselJSONObject document(R"({"a":{"b":{"c":1}},"l":[{"x":1}]})");
    TesselJSONObject part = document.getJSONObject("a");
    TesselJSONArray list = document.getJSONArray("l");
    const TesselJSONObject copy = document;
    part.put("b", 2);
    list.set(0, part);
    document.remove("l");
    EXPECT_EQ(copy.toString(), R"({"a":{"b":{"c":1}},"l":[{"x":1}]})");
    EXPECT_EQ(document.toString(), R"({"a":{"b":{"c":1}}})");
    EXPECT_EQ(part.toString(), R"({"b":2})");
    EXPECT_EQ(list.toString(), R"([{"b":2}])");
    // The new value lies inside the member that it replaces, so it has to outlive the old "a".
    document.put("a", document.getJSONObject("a").getJSONObject("b"));
    EXPECT_EQ(document.toString(), R"({"a":{"c":1}})");
}

TEST(JSONObject, CopiesChangeOnSeveralThreads) {
    // The four copies start on one shared document, and a change in one thread must not reach the
    // others. Thread 3 adds 3 two hundred times and ends at 600, while shared keeps its 0.
    const TesselJSONObject shared(R"({"a":{"n":0}})");
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([copy = shared, i]() mutable {
            for (int n = 0; n < 200; ++n) {
                TesselJSONObject part = copy.getJSONObject("a");
                part.put("n", part.getInt("n") + i);
                copy.put("a", std::move(part));
            }
            EXPECT_EQ(copy.getJSONObject("a").getInt("n"), 200 * i);
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(shared.toString(), R"({"a":{"n":0}})");
}

TEST(JSONArray, ChangesElementsWithinItsLength) {
    TesselLogCapture log;
    TesselJSONArray array;
    const TesselJSONObject x("{\"x\":1}");
    // set replaces an element and doesn't append, so an empty array refuses even index 0.
    EXPECT_FALSE(array.set(0, x));
    EXPECT_THAT(
        log.take(),
        ElementsAre("CHECK failed: (false): Array size is exceeded: maximum size is '0', index is '0'"));
    // A vector of objects adds one element for each object, whereas an array, like the vector of
    // strings further down, goes in as a single nested element.
    array.add(std::vector<TesselJSONObject>{x, x}).add(TesselJSONArray("[1,2]"));
    EXPECT_TRUE(array.set(1, TesselJSONArray("[3]")));
    EXPECT_EQ(array.toString(), R"([{"x":1},[3],[1,2]])");
    array.remove(1);
    // Two elements are left, so index 2 is out of range and nothing goes. This call and
    // isBoolean(5) account for the two log lines below.
    array.remove(2);
    EXPECT_EQ(array.toString(), R"([{"x":1},[1,2]])");
    array.add(std::vector<std::string>{"a", "b"});
    EXPECT_EQ(array.getJSONArray(2).toString(), R"(["a","b"])");
    EXPECT_FALSE(array.isBoolean(5));
    EXPECT_THAT(log.take(), SizeIs(2));

    EXPECT_THAT(TesselJSONArray(R"(["x",5,true,null,{},{"k":1}])").toStringList(),
                ElementsAre("x", "5", "true", "null", "", "{\"k\":1}"));
    EXPECT_EQ(TesselJSONArray(std::vector<std::string>{"a", "b"}).toString(), R"(["a","b"])");
}

// Every value is read as every type; "-" stands for "not convertible".
TEST(JSONGetters, ConvertLeniently) {
    // Many rows sit on an edge: 1e-9 still counts as true and 1e-10 doesn't, 2147483648.0 just
    // misses int32_t, and 9223372036854775808.0 misses int64_t while its negative fits. The text
    // "0x10" is read as hexadecimal, and "+42" converts to a double but not to an integer.
    const struct {
        const char* value;
        const char *asBool, *asInt, *asLong, *asDouble, *asString;
    } cases[] = {
        {"null", "-", "-", "-", "-", "null"},
        {"true", "1", "-", "-", "-", "true"},
        {"2", "1", "2", "2", "2", "2"},
        {"0", "0", "0", "0", "0", "0"},
        {"1099511627776", "1", "-", "1099511627776", "1099511627776", "1099511627776"},
        {"18446744073709551615", "1", "-", "-", "1.8446744073709552e+19", "18446744073709551615"},
        {"1e-9", "1", "0", "0", "1.0000000000000001e-09", "1.0000000000000001e-09"},
        {"1e-10", "0", "0", "0", "1e-10", "1e-10"},
        {"3.99", "1", "3", "3", "3.9900000000000002", "3.9900000000000002"},
        {"-3.99", "1", "-3", "-3", "-3.9900000000000002", "-3.9900000000000002"},
        {"2147483648.0", "1", "-", "2147483648", "2147483648", "2147483648"},
        {"9223372036854775808.0", "1", "-", "-", "9.2233720368547758e+18", "9.2233720368547758e+18"},
        {"-9223372036854775808.0", "1", "-", "-9223372036854775808", "-9.2233720368547758e+18",
         "-9.2233720368547758e+18"},
        {"0.1", "1", "0", "0", "0.10000000000000001", "0.10000000000000001"},
        {"3.0", "1", "3", "3", "3", "3"},
        {"\"TRUE\"", "1", "-", "-", "-", "TRUE"},
        {"\" true\"", "-", "-", "-", "-", " true"},
        {"\"yes\"", "-", "-", "-", "-", "yes"},
        {"\"0\"", "0", "0", "0", "0", "0"},
        {"\"42.9\"", "-", "42", "42", "42.899999999999999", "42.9"},
        {"\"1e3\"", "-", "1000", "1000", "1000", "1e3"},
        {"\"0x10\"", "-", "16", "16", "16", "0x10"},
        {"\"+42\"", "-", "-", "-", "42", "+42"},
        {"\" 42\"", "-", "-", "-", "42", " 42"},
        {"\" 2.5\"", "-", "2", "2", "2.5", " 2.5"},
        {"\"2.5 \"", "-", "-", "-", "-", "2.5 "},
        {"\"2,5\"", "-", "-", "-", "-", "2,5"},
        {"\"2147483648\"", "-", "-", "2147483648", "2147483648", "2147483648"},
        {"\"9223372036854775808\"", "-", "-", "-", "9.2233720368547758e+18", "9223372036854775808"},
        {"\"1e400\"", "-", "-", "-", "inf", "1e400"},
        {"\"  \"", "-", "-", "-", "-", "  "},
        {"\"\"", "-", "-", "-", "-", ""},
        {"{}", "-", "-", "-", "-", "-"},
        {"[1]", "-", "-", "-", "-", "[1]"},
    };
    // German writes a decimal comma, yet "2.5" must still convert and "2,5" must not. Where that
    // locale isn't installed, its round is skipped.
    for (const char* locale : {"C", "de_DE.UTF-8"}) {
        if (!std::setlocale(LC_ALL, locale)) continue;
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(locale) + " " + c.value);
            const TesselJSONObject object("{\"k\": " + std::string(c.value) + "}");
            const auto text = [&](auto get) {
                // Two defaults tell a default from a value that happens to equal it.
                const auto value = get(0);
                // If both calls agree, the value came from the object; if they differ, each gave
                // back its own default.
                return value == get(1) ? TesselJSONObject().put("k", value).getString("k") : std::string("-");
            };
            const auto asBool = text([&](int d) { return object.optBool("k", d != 0); });
            EXPECT_EQ(asBool == "-" ? asBool : asBool == "true" ? "1" : "0", c.asBool);
            EXPECT_EQ(text([&](int d) { return object.optInt("k", d); }), c.asInt);
            EXPECT_EQ(text([&](int d) { return object.optLong("k", d); }), c.asLong);
            EXPECT_EQ(text([&](int d) { return object.optDouble("k", d); }), c.asDouble);
            EXPECT_EQ(object.optString("k", "-"), c.asString);
        }
    }
    // The locale belongs to the whole process, so later tests would inherit it.
    std::setlocale(LC_ALL, "C");
}

TEST(JSONGetters, StructuredValues) {
    const TesselJSONObject object(
        R"({"obj":{"a":1},"text":"{\"a\":1}","emptyText":"{}","bad":"{\"a\" 1}","list":[1,2],"five":5,"null":null,"none":{}})");
    TesselLogCapture log;
    EXPECT_EQ(object.getJSONObject("text").toString(), "{\"a\":1}");
    EXPECT_EQ(object.optJSONObject("list").toString(), "{}");
    EXPECT_EQ(object.getJSONArray("five").toString(), "[5]");
    EXPECT_EQ(object.getJSONArray("obj").toString(), R"([{"a":1}])");
    EXPECT_THAT(log.take(), IsEmpty());
    // A null isn't wrapped into a list of one as the 5 above is; it counts as a mismatch.
    EXPECT_EQ(object.getJSONArray("null").toString(), "[]");
    EXPECT_EQ(object.getInt("text"), 0);
    EXPECT_EQ(object.getInt("missing"), 0);
    EXPECT_THAT(
        log.take(),
        ElementsAre(
            "CHECK failed: (false): Type mismatch for key 'null': expected 'JSONArray', but found 'null'",
            "CHECK failed: (false): Type mismatch for key 'text': expected 'Int', but found 'string'",
            "CHECK failed: (false): Type mismatch for key 'missing': expected 'Int', but found 'nothing'"));

    TesselJSONObject out("{\"old\":1}");
    // A member that is an object already is no nested text, so out stays as it was. For
    // "emptyText" the answer is false too, but by then out has been replaced by the empty object.
    EXPECT_FALSE(object.isNestedJSON("obj", out));
    EXPECT_TRUE(out.has("old"));
    EXPECT_TRUE(object.isNestedJSON("text", out));
    EXPECT_TRUE(out.has("a"));
    EXPECT_FALSE(object.isNestedJSON("emptyText", out));
    EXPECT_TRUE(out.empty());

    // By index an object in a text counts for the strict getter only.
    const TesselJSONArray array(R"(["{\"a\":1}"])");
    EXPECT_TRUE(array.optJSONObject(0).empty());
    EXPECT_EQ(array.getJSONObject(0).size(), 1u);
}

}  // namespace
}  // namespace tesselplayer::base
