/*
 * Tests the save format from single values up to whole files on disk. Values of many types go out
 * and come back, exact texts pin the layout, and damaged entries and files must end in a named
 * error or a read result. Two tests damage a good text at random: one holds the quick codec
 * against the strict reader, the other sends whole files through the same steps as loading. The
 * helpers at the top build beginnings of files and buffers that the strict parser accepts, so that
 * each test adds only what it is about.
 */
#include "save/format/save_format.h"

#include "core/vocabulary/item_tag.h"
#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/base/testing/failures.h"
#include "engine/registry/records.h"
#include "engine/registry/register.h"
#include "engine/storage/persistent_directory.h"
#include "save/format/sample_units.h"
#include "save/format/save_fields.h"
#include "save/format/save_file_reading.h"
#include "save/format/value_codec.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace game {
namespace {

using Int = std::int32_t;
using Texts = std::vector<std::string>;
using Counts = OrderedMap<std::string, std::int32_t>;
using Units = std::vector<UnitPersistentSnapshot>;
using testing::EndsWith;
using testing::StartsWith;

// Every kind of value that this folder's own keys don't have.
struct Everything {
    // Unsigned, so a -1 makes a record bad in the test of shared builds.
    std::uint32_t count = 0;
    double sum = 0;
    DifficultyMode kind{};
    Vector3 place;
    std::vector<bool> flags;
    // Holds records of its own type, so checks and codecs have to go down more than one level.
    std::vector<Everything> inner;
    Counts stock;
    // Its registered name is the one that the format keeps whole, which lets a test put such a
    // list inside another list.
    std::vector<Vector2> unopenedChunks;
};
REGISTER_TYPE(Everything)
    .Field("count", &Everything::count)
    .Field("sum", &Everything::sum)
    .Field("kind", &Everything::kind)
    .Field("place", &Everything::place)
    .Field("flags", &Everything::flags)
    .Field("inner", &Everything::inner)
    .Field("stock", &Everything::stock)
    .Field("unopenedChunks", &Everything::unopenedChunks);
// These have no place in a file layout and belong to no key set, so the tests can save them
// without touching the game's own fields.
REGISTER_SAVE_FIELDS({SaveField::Of<Everything>("Test.Everything", {}, NoKeySet),
                      SaveField::Of<DifficultyMode>("Test.Kind", {}, NoKeySet),
                      SaveField::Of<std::uint32_t>("Test.UInt", {}, NoKeySet)});

// The beginning of a file of this build, or of one that differs from it.
std::string FileStart(Int newerSchema = 0, Int newerRelease = 0, std::string_view tagEnd = "") {
    // The outer brace stays open: callers add the entries and "}", or only "}" for a file without
    // entries.
    SaveHeader header = SaveHeader::Create("p");
    header.schemaVersion += newerSchema;
    header.releaseVersion += newerRelease;
    header.distributionTag += tagEnd;
    return "{\"header\":" + RecordToJson(header);
}

SaveFieldBuffer NewRun() {
    SaveFieldBuffer buffer;
    buffer.IsRunCheckpoint = true;
    buffer.ProfileId = "p";
    // ParseRunEntries refuses a run without this field or with another number.
    buffer.Save("RunAttributeSourceFormatVersion", 16);
    return buffer;
}
// ReadRun and ReadMain go past SaveFilePolicy::Check, so only the structure counts here, not who
// wrote the file.
SaveFieldBuffer ReadRun(const std::string& text, bool repair = true) {
    return SaveFormat::ParseRunEntries(SaveFormat::ParseFileEnvelope(text), repair);
}
SaveFieldBuffer ReadMain(const std::string& text, bool repair = true) {
    return SaveFormat::ParseMainSaveEntries(SaveFormat::ParseFileEnvelope(text), repair);
}

// ---- out and back

std::vector<SaveFieldBuffer::Entry> AllKindsOfValues() {
    Everything everything{
        .count = UINT32_MAX, .sum = 1e300, .kind = DifficultyMode::Custom, .place = {1, -0.5f, 1e-40f}};
    everything.flags = {true, false};
    everything.stock.TryAdd("b", 2);
    everything.unopenedChunks = {{3, 4}};
    // The copy is made while `inner` is still empty, so the nesting ends after one level.
    everything.inner = {everything, Everything()};
    Counts counts;
    counts.TryAdd("b", 1);
    counts.TryAdd("a", -2);
    const float largest = std::numeric_limits<float>::max();
    // Mostly edge values: the ends of the number ranges, negative zero, empty texts and lists. The
    // map ID has quotes, a line break, a backslash and a control character, which must survive
    // being escaped in the value and again in the file.
    return {{"Round", INT32_MIN},
            {"CheckpointRevision", INT64_MAX},
            {"Test.UInt", UINT32_MAX},
            {"Test.Kind", DifficultyMode::Custom},
            {"GameTime", 0.1f},
            {"IsEndlessMode", true},
            {"GameplayMapId", "\"森林\"\n\\ \x01"},
            {"SingleRunId", ""},
            {"RunPureModeItemIds", Texts{"a", "", "龙"}},
            {"UnlockedItem", Texts{}},
            {"DesertMiragePatterns", std::vector<Int>{3, -3}},
            {"UnopenedChunks", std::vector<Vector2>{{0.1f, -0.0f}, {largest, -largest}}},
            {"Skills_List", std::vector<StringIntPair>{{"S_A", 2}, {"S_B", 1}}},
            {"OwnedTokenTags", std::vector<EItemTag>{EItemTag::Poison, static_cast<EItemTag>(77)}},
            {"SkillRuntimeStates", counts},
            {"LootPosition", Vector3(1.5f, 2, -3)},
            {"MapSize", Vector2Int{7, -9}},
            {"DifficultyMainsaveData", DifficultyFileData{DifficultySelectionState(), 4, true}},
            {"MetaProgressLevels", std::vector<MetaProgressLevelSaveEntry>{{"M_A", 3}}},
            {"Test.Everything", everything},
            {std::string(kSampleUnitsKey), MakeSampleUnits(2, 3)},
            // Present, but nothing.
            {"Telemetry.Local.Checkpoint.v1", SaveValue()},
            {"MetaProgressUnlocked", SaveValue()}};
}

TEST(SaveFormat, EveryKindOfValueComesBackEqual) {
    SaveFieldBuffer run = NewRun();
    for (auto& [key, value] : AllKindsOfValues()) run.Save(key, value);
    // The layout of the outer JSON must make no difference to what is read.
    for (const bool prettyPrint : {false, true}) {
        LogCapture log;
        const SaveFieldBuffer read = ReadRun(SaveFormat::SerializeFileFields(run, prettyPrint));
        // A warning here would mean that something was dropped or repaired in a file that is
        // whole.
        EXPECT_TRUE(log.Entries().empty());
        EXPECT_EQ(read.ProfileId, "p");
        const auto expected = run.Enumerate(), found = read.Enumerate();
        // Stops the test on a difference, since the loop uses the same index for both lists.
        ASSERT_EQ(found.size(), expected.size());
        for (std::size_t i = 0; i < found.size(); ++i) {
            const auto& [key, value] = expected[i];
            EXPECT_EQ(found[i].first, key);
            // Must stop as well: Equals below reads both values as the type of the first. Values
            // of nothing have no data, so for them this comparison is enough.
            ASSERT_EQ(found[i].second.Type(), value.Type()) << key;
            EXPECT_TRUE(!value.HasValue() || value.Type()->Equals(value.Data(), found[i].second.Data()))
                << key;
        }
    }
}

// Pins the text itself. The round trip above would still pass if writer and reader changed
// together, but files that players already have would no longer match.
TEST(SaveFormat, AFileLooksLikeThis) {
    SaveFieldBuffer main;
    main.ProfileId = "p";
    main.Save("Currency", 120);
    main.Save("DifficultyMainsaveData", DifficultyFileData{.MaxUnlockedLinearTierIndex = 2});
    // The field is a text, but nothing is written under the universal tag instead of the field's
    // own.
    main.Save("CurrentWeaponID", SaveValue());
    EXPECT_EQ(
        SaveFormat::SerializeFileFields(main),
        FileStart() +
            R"(,"entries":[)"
            R"({"key":"Currency","type":"Int32, corelib","value":"{\"v\":120}"},)"
            R"({"key":"DifficultyMainsaveData","type":"SaveManager+DifficultyMainsaveData, game","value":"{\"v\":)"
            R"({\"SelectionState\":{\"Mode\":0,\"SelectedLinearTierIndex\":0,\"SelectedModifiers\":[]},)"
            R"(\"MaxUnlockedLinearTierIndex\":2,\"CustomModeUnlocked\":false}}"},)"
            R"({"key":"CurrentWeaponID","type":"Object, corelib","value":"{\"v\":null}"}]})");
}

TEST(SaveFormat, UnknownEntriesAreCarriedThrough) {
    const std::string text = FileStart() +
                             R"(,"entries":[{"key":"Currency","type":"int","value":"120"},)"
                             R"({"key":"Later.Record","type":"Any[[Thing, x]], y","value":"no JSON {"},)"
                             R"({"key":"TutorialProgress","type":"x","value":"y"},)"
                             R"({"key":"Coin","type":"x","value":"of a run"}]})";
    const SaveFieldBuffer main = ReadMain(text);
    // Two of the four are left: TutorialProgress is a former key and Coin belongs to runs only.
    // The balance comes in the old bare form.
    EXPECT_EQ(main.Count(), 2u);
    EXPECT_EQ(main.Load<Int>("Currency"), 120);
    // The unknown entry goes out exactly as it came, with a type that can't be resolved and a
    // value that isn't JSON.
    EXPECT_THAT(SaveFormat::SerializeFileFields(main),
                EndsWith(R"({"key":"Later.Record","type":"Any[[Thing, x]], y","value":"no JSON {"}]})"));
}

// ---- names of types

TEST(SaveFormat, TypesAreComparedWithoutVersionsAndModules) {
    const ValueType &number = ValueTypeOf<Int>(), &difficulty = ValueTypeOf<DifficultyFileData>(),
                    &pairs = ValueTypeOf<std::vector<StringIntPair>>();
    // Spaces, version, culture and key after the name make no difference.
    for (const char* tag :
         {"Int32", "Int32, corelib", " Int32, engine, Version=4.0.0.0, Culture=neutral, Key=b77a ",
          "Int32,core,Version=2"})
        EXPECT_TRUE(SaveFormat::MatchesFileType(tag, number)) << tag;
    // Case, width and sign of the type count, and so does the module to a degree: Int32 may come
    // from corelib, engine or core, but not from game.
    for (const char* tag : {"", "int32", "Int64, corelib", "UInt32", "Int32, game", "Int32[]"})
        EXPECT_FALSE(SaveFormat::MatchesFileType(tag, number)) << tag;
    EXPECT_TRUE(
        SaveFormat::MatchesFileType("SaveManager+DifficultyMainsaveData, game, Version=9", difficulty));
    // The record answers to two names; the one above is the one that is written.
    EXPECT_TRUE(SaveFormat::MatchesFileType("SaveManager+DifficultyFileData", difficulty));
    // The version is also ignored inside the angle brackets.
    EXPECT_TRUE(SaveFormat::MatchesFileType("List<SaveManager+StringIntPair, Version=1>, game", pairs));
    EXPECT_FALSE(SaveFormat::MatchesFileType("List<String>, corelib", pairs));
}

// ---- damage

struct DamagedEntry {
    std::string key, type, value;
    // The end of the expected message, after the part that names the field and its types.
    std::string_view cause;
};

TEST(SaveFormat, EachFaultOfAnEntryIsNamed) {
    // The numbers sit at the edges: 2147483648 is one more than a 32-bit integer holds.
    // 3.4028235e38 lies just above the largest float and is refused, although rounding to the
    // nearest float would bring it back into range. The old form "int" with 120 fails because old
    // forms aren't allowed in this call.
    for (const DamagedEntry& c :
         {DamagedEntry{"Coin", "Int32", R"({"v":1}{})", "JSON 尾部包含多余内容。"},
          {"Coin", "Int32", R"({"v":"1"})", "整数类型错误。"},
          {"Coin", "Int32", R"({"v":1.0})", "整数类型错误。"},
          {"Coin", "Int32", R"({"v":2147483648})", "整数溢出。"},
          {"Coin", "Int32", R"({"v":null})", "数值字段不能为 null。"},
          {"Coin", "Int32", R"({"w":1})", "缺少值 v。"},
          {"Coin", "int", "120", "缺少值 v。"},
          {"Coin", "Int64", R"({"v":1})", "类型标记不匹配。"},
          {"IsEndlessMode", "Boolean", R"({"v":1})", "布尔类型错误。"},
          {"GameTime", "Single", R"({"v":1e39})", "非有限数值或浮点溢出。"},
          {"GameTime", "Single", R"({"v":3.4028235e38})", "非有限数值或浮点溢出。"},
          {"GameTime", "Single", R"({"v":true})", "浮点类型错误。"},
          {"GameplayMapId", "String", R"({"v":1})", "字符串类型错误。"},
          {"RunPureModeItemIds", "List<String>", R"({"v":{}})", "集合类型错误。"},
          {"MapSize", "Vector2Int", R"({"v":[1,2]})", "对象类型错误。"},
          {"UnopenedChunks", "List<Vector2>", R"({"v":[{"x":1,"y":2},{"x":"1"}]})", "浮点类型错误。"}}) {
        // Repair is on, and still each case fails: a fault outside a list can't be dropped, and
        // UnopenedChunks has to stay whole.
        const std::string message = FailureOf([&] {
            SaveFormat::DeserializeFileEntry({c.key, c.type, c.value}, false, true);
        });
        EXPECT_THAT(message, StartsWith("存档字段无效：" + c.key + "，预期：")) << c.value;
        EXPECT_THAT(message, EndsWith("，实际：" + c.type + "。" + std::string(c.cause))) << c.value;
    }
    // Each pair is sound by itself, so the shape check finds nothing; the doubled key shows only
    // when the map is filled. That error doesn't have the form of the others, so the test asks
    // just for a failure.
    const SaveEntry twice{"SkillRuntimeStates", "Map<String,Int32>",
                          R"({"v":[{"key":"a","value":1},{"key":"a","value":2}]})"};
    EXPECT_NE(FailureOf([&] { SaveFormat::DeserializeFileEntry(twice, false, true); }), "");
}

TEST(SaveFormat, BadElementsOfListsAreDropped) {
    LogCapture log;
    const SaveEntry skills{"Skills_List", "List<SaveManager+StringIntPair>",
                           R"({"v":[{"key":"a","value":1},{"key":"b","value":"2"},{"key":"c","value":3}]})"};
    // "b" has a text where a number belongs. It goes with one warning, and its neighbours keep
    // their order.
    const auto value = SaveFormat::DeserializeFileEntry(skills, false, true);
    EXPECT_EQ(*value->TryGet<std::vector<StringIntPair>>(), (std::vector<StringIntPair>{{"a", 1}, {"c", 3}}));
    ASSERT_EQ(log.Count(LogType::Warning), 1);
    EXPECT_THAT(log.Entries()[0].message, StartsWith("存档跳过非法 StringIntPair 条目："));
    // The same entry without repair is an error, so dropping happens only where the caller asked
    // for it.
    EXPECT_NE(FailureOf([&] { SaveFormat::DeserializeFileEntry(skills, false, false); }), "");
    // A list that must be whole, inside a list that needn't.
    const SaveEntry everything{"Test.Everything", "Everything",
                               R"({"v":{"inner":[{"unopenedChunks":[{"x":1},{"x":"2"}]},{"count":5}]}})"};
    // The second chunk is bad but can't be dropped from its own list, so the whole first element
    // of `inner` goes. The element with count 5 stays.
    const auto inner = SaveFormat::DeserializeFileEntry(everything, false, true)->TryGet<Everything>()->inner;
    ASSERT_EQ(inner.size(), 1u);
    EXPECT_EQ(inner[0].count, 5u);
}

TEST(SaveFormat, OldFormsOfPermanentProgressAreRead) {
    LogCapture log;
    const auto read = [](const char* key, const char* type, std::optional<std::string> value) {
        // Both switches are on, as when a main save is loaded with repair.
        return SaveFormat::DeserializeFileEntry({key, type, std::move(value)}, true, true);
    };
    EXPECT_EQ(*read("Currency", "int", "-5")->TryGet<Int>(), -5);
    EXPECT_EQ(*read("GuideTutorialCompleted", "bool", "tRUE")->TryGet<bool>(), true);
    // An old text without a value is an empty text, not nothing.
    EXPECT_EQ(*read("CurrentWeaponID", "string", std::nullopt)->TryGet<std::string>(), "");
    EXPECT_EQ(FailureOf([&] { read("Currency", "int", "5.5"); }), "旧标量无效：Currency。");
    // This key is in the set of those that may be missing, so the old null drops the entry. The
    // flag below isn't in that set, and the same null is damage there.
    EXPECT_EQ(read("GuideTutorialCompleted", "Object", R"({"v":null})"), std::nullopt);
    EXPECT_TRUE(
        log.Has(LogType::Warning, "存档迁移：GuideTutorialCompleted 的旧 Object/null 标记恢复为缺失状态。"));
    EXPECT_THAT(FailureOf([&] { read("MapProgress.ForestCleared", "Object", R"({"v":null})"); }),
                EndsWith("数值字段不能为 null。"));
}

TEST(SaveFormat, NothingUnreadableIsEverWritten) {
    SaveFieldBuffer main;
    main.ProfileId = "p";
    // Takes the key out again, so a bad field doesn't make the next case fail for the wrong
    // reason.
    const auto failure = [&](const char* key, SaveValue value) {
        main.Save(key, std::move(value));
        const std::string message = FailureOf([&] { SaveFormat::SerializeFileFields(main); });
        main.Remove(key);
        return message;
    };
    // There is no conversion: a text that looks like a number is still refused for a number field.
    EXPECT_EQ(failure("Currency", "120"), "存档字段类型不匹配：Currency，预期：Int32，实际：String。");
    EXPECT_EQ(failure("Currency", SaveValue()), "存档字段类型不匹配：Currency，预期：Int32，实际：null。");
    EXPECT_EQ(failure("Nobody", 5), "存档字段未注册：Nobody，实际类型：Int32。");
    // JSON has no form for infinity, so the failure has to come while writing and not at the next
    // start.
    EXPECT_THAT(failure("GameTime", std::numeric_limits<float>::infinity()),
                StartsWith("存档字段无效：GameTime，"));
    // A NaN isn't equal even to itself. Clone refuses such a value and names its key.
    main.Save("LootPosition", Vector3(0, std::nanf(""), 0));
    EXPECT_EQ(FailureOf([&] { main.Clone(); }),
              "SaveFieldBuffer.Clone 无法隔离键 LootPosition，类型 Vector3");
}

TEST(SaveFormat, ASharedBuildLosesItsBadElements) {
    LogCapture log;
    // The -1 doesn't fit the unsigned count, so that element goes. The unknown member "more"
    // stays, and the spaces vanish.
    EXPECT_EQ(SaveFormat::NormalizeBuildJson(R"({"count" : 3, "inner":[{"count":-1}, {"sum":2}], "more":[]})",
                                             ValueTypeOf<Everything>()),
              R"({"count":3,"inner":[{"sum":2}],"more":[]})");
}

// ---- the buffer and the keys

TEST(SaveFieldBuffer, KeepsItsOrderAndTellsNothingFromAbsent) {
    SaveFieldBuffer buffer;
    for (const char* key : {"a", "b", "c"}) buffer.Save(key, 1);
    EXPECT_TRUE(buffer.Remove("b"));
    EXPECT_FALSE(buffer.Remove("b"));
    // Takes the place that "b" left, which is why the order below is "adc" and not "acd".
    buffer.Save("d", SaveValue());
    // Saving under a key that is there keeps its place, even if the type changes.
    buffer.Save("a", "text");
    const SaveFieldBuffer copy = buffer.Clone();
    // Changes the original after the copy was made; the copy must still have 1.
    buffer.Save("c", 5);
    std::string order;
    for (const auto& [key, value] : copy.Enumerate()) order += key;
    EXPECT_EQ(order, "adc");
    EXPECT_EQ(copy.Load<Int>("c"), 1);
    EXPECT_TRUE(buffer.Change<std::string>("a", [](std::string& text) { text += "!"; }));
    // A value of another type isn't changed, and the function isn't called for it.
    EXPECT_FALSE(buffer.Change<Int>("a", [](Int& number) { ++number; }));
    EXPECT_EQ(buffer.Load<std::string>("a") + copy.Load<std::string>("a"), "text!text");
    Int number = 9;
    // A failed load doesn't leave the caller's 9 there but sets the number to 0.
    EXPECT_FALSE(copy.Load("a", number));
    EXPECT_EQ(number, 0);
    // "d" is present and holds nothing, while "b" isn't there at all; the two must stay apart.
    EXPECT_TRUE(copy.TryGetValue("d") && !copy.TryGetValue("d")->HasValue());
    EXPECT_EQ(copy.TryGetValue("b"), nullptr);
}

TEST(SaveFields, PlacesAndKeySetsAgree) {
    // Places that real fields already have, one in each file, so adding a field there must fail.
    const SavePlaces main{.main = MainSaveFields().front()->places.main},
        run{.run = RunFileFields().front()->places.run};
    for (const SavePlaces taken : {main, run})
        EXPECT_THROW(AddSaveFields({SaveField::Of<bool>("Test.Taken", taken, NoKeySet)}), Error);
    // The failed attempts must not leave the key registered.
    EXPECT_EQ(TryGetSaveFieldType("Test.Taken"), nullptr);
    // The sizes are pinned, so a key that joins or leaves one of these sets has to be changed here
    // too.
    EXPECT_EQ(KeysOf(RunInputKeys).size(), 10u);
    EXPECT_EQ(KeysOf(LegacyMissingProgressKeys).size(), 5u);
    // A key in both sets would be lost: ParseMainSaveEntries drops run-only keys, permanent or
    // not.
    for (const std::string_view key : KeysOf(RunOnlyKeys))
        EXPECT_FALSE(IsInKeySet(key, MainProgressKeys)) << key;
    // It needs the set although it has no type any more. Outside the set, a main save would carry
    // it along as an unknown entry.
    EXPECT_TRUE(IsInKeySet("WaveProgressFlags", RunOnlyKeys));
    EXPECT_EQ(TryGetSaveFieldType("WaveProgressFlags"), nullptr);
}

// ---- the quick way and the strict way

TEST(ValueCodec, AgreesWithTheStrictReader) {
    // Pieces that break numbers, brackets and texts in different ways when they get into the seed.
    constexpr std::string_view kSpice[] = {"\"", "0",  "-", ".5",  "e9",         "null",
                                           "{}", "[]", ",", "\\n", "9999999999", "龙"};
    const ValueType& type = ValueTypeOf<Units>();
    const ValueCodec& codec = ValueCodec::Of(type);
    std::string seed;
    const Units units = MakeSampleUnits(2, 2);
    codec.Write(seed, &units);
    int accepted = 0;
    for (RandomTest test(200'000, 1, 2); test.Next();) {
        // The first run takes the seed undamaged, and the codec must accept that one.
        const std::string text = test.Run() == 0 ? seed : Damage(seed, kSpice, test.Source());
        Units quick, strict;
        // Refusing is allowed, since the strict reader then decides. Accepting what the strict
        // reader refuses, or reading it differently, is not.
        if (!codec.TryRead(text, &quick)) {
            ASSERT_NE(test.Run(), 0);
            continue;
        }
        ++accepted;
        JsonValue json = ParseJson(text);
        // Throws on a wrong shape, which fails the test if the codec was more lenient.
        CheckShape(json, type);
        ASSERT_TRUE(type.Read(&strict, json, {.style = ReadStyle::PlainRecord}));
        ASSERT_TRUE(type.Equals(&quick, &strict)) << text;
    }
    // If nearly all texts were refused, the comparison above would prove nothing.
    EXPECT_GT(accepted, 10);
}

// ---- whole files

SaveReadResult ResultOf(FunctionRef<SaveFileReading()> read, bool permanentProgress) {
    try {
        // Goes as far as loading does: after Success the entries are parsed too, by the rules of
        // the main save or of a run. Damage inside an entry shows only there.
        const SaveFileReading reading = read();
        if (reading.result == SaveReadResult::Success && permanentProgress)
            SaveFormat::ParseMainSaveEntries(reading.envelope, true);
        else if (reading.result == SaveReadResult::Success)
            SaveFormat::ParseRunEntries(reading.envelope, true);
        return reading.result;
    } catch (const Error& failure) {
        // Throws again for kinds that it doesn't know, so an unexpected kind of error fails the
        // test instead of passing as damage.
        return ResultOfFailure(failure);
    }
}

class DamagedFiles : public testing::Test {
protected:
    SaveReadResult Read(std::string_view text, bool permanentProgress = true) {
        const FilePath path = SaveFilePolicy::GetPath("mainsave");
        CreateFolder(path.parent_path());
        WriteFile(path, text);
        const SaveReadResult result =
            ResultOf([&] { return ReadSaveFile(path, permanentProgress); }, permanentProgress);
        EXPECT_EQ(AsText(ReadBinaryFile(path)), text) << "reading must never change a file";
        return result;
    }

    // Has to stand for the whole test, because Read writes under the name of the main save.
    const TemporaryDataFolder data;
    LogCapture log;
};

TEST_F(DamagedFiles, EachDamageHasItsResult) {
    using Result = SaveReadResult;
    // The balance is in the old bare form, which is enough for a sound main save.
    const std::string start = FileStart(), currency = R"({"key":"Currency","type":"int","value":"1"})";
    struct Case {
        std::string text;
        Result result;
    };
    // Files without entries show the order of the checks: a newer release or another tag is
    // reported before the missing list is noticed. One case has two headers in the same object.
    // The 100000 open brackets must be refused without running out of stack.
    for (const Case& c :
         {Case{start + R"(,"entries":[)" + currency + "]}", Result::Success},
          {start + R"(,"entries":[)" + currency + "," + currency + "]}", Result::Corrupt},
          {start + R"(,"entries":[]})", Result::Corrupt},
          {start + R"(,"entries":[null]})", Result::Corrupt},
          {start + R"(,"entries":null})", Result::Corrupt},
          {start + "}", Result::Corrupt},
          {start + "," + start.substr(1) + R"(,"entries":[]})", Result::Corrupt},
          {R"({"entries":[]})", Result::Corrupt},
          {start + R"(,"entries":[)" + currency + "]} {}", Result::Corrupt},
          {"", Result::Corrupt},
          {"[]", Result::Corrupt},
          {std::string(100000, '['), Result::Corrupt},
          {R"({"header":5})", Result::Corrupt},
          {R"({"header":{"schemaVersion":1,"releaseVersion":1,"distributionTag":"a"}})", Result::Corrupt},
          {R"({"header":{"schemaVersion":2147483647}})", Result::FutureVersion},
          {FileStart(0, 1) + "}", Result::FutureVersion},
          {FileStart(0, 0, "Demo") + "}", Result::TagMismatch}})
        EXPECT_EQ(Read(c.text), c.result) << c.text.substr(0, 200);
    EXPECT_EQ(ReadSaveFile(data.Path() / "none" / "x.json", true).result, Result::Missing);
    EXPECT_EQ(ReadSaveFile(data.Path(), true).result, Result::Missing) << "a folder in its place";
    // The link is there but leads nowhere, so the result must be ReadFailed, which keeps the file,
    // and not Missing.
    const FilePath circle = data.Path() / "circle";
    std::filesystem::create_symlink(circle, circle);
    EXPECT_EQ(ReadSaveFile(circle, true).result, Result::ReadFailed) << "a link to itself";
    // The structure is fine, but ParseRunEntries finds no format number among the entries.
    EXPECT_EQ(Read(start + R"(,"entries":[]})", false), Result::Corrupt) << "a run without its format";
}

TEST_F(DamagedFiles, NoDamageCrashesTheGameOrChangesTheFile) {
    SaveFieldBuffer run = NewRun();
    // The same text is read as a main save and as a run, so it needs both the balance and the
    // format number to be readable either way.
    run.Save("Currency", 7);
    for (auto& [key, value] : AllKindsOfValues())
        if (key != kSampleUnitsKey) run.Save(key, value);
    const std::string seed = SaveFormat::SerializeFileFields(run);
    // Some pieces carry escaped quotes, so that they also fit inside the values, which are JSON
    // within strings.
    constexpr std::string_view kSpice[] = {"\"",
                                           "\\\"",
                                           "{",
                                           "}",
                                           "[",
                                           "]",
                                           ",",
                                           ":",
                                           "null",
                                           "99999999999",
                                           "1e99",
                                           "\\u0000",
                                           "Int32, corelib",
                                           "Object, corelib",
                                           "{\\\"v\\\":null}",
                                           "-"};
    int readable = 0, damaged = 0;
    for (RandomTest test(300'000); test.Next();) {
        // Damaged texts log errors and warnings on many runs, and without this they would pile up.
        log.Clear();
        const bool isMain = test.Source().Chance(50);
        const std::string text = Damage(seed, kSpice, test.Source());
        const SaveReadResult result = ResultOf([&] { return ReadSaveText(text, isMain); }, isMain);
        (result == SaveReadResult::Success ? readable : damaged)++;
        // Files are slow, and rarely differ.
        const bool isOnDisk = test.Run() % 50 == 0;
        // The way through the disk must give the same result as the text in memory, and Read also
        // checks that the bytes stay the same.
        ASSERT_EQ(isOnDisk ? Read(text, isMain) : result, result) << text;
    }
    // Both outcomes have to occur, or the damage was too heavy or too light to test anything.
    EXPECT_GT(readable, 10);
    EXPECT_GT(damaged, 10);
}

}  // namespace
}  // namespace game
