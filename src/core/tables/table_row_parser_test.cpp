/*
 * Checks how cell text becomes typed values, using an enumeration and a record that are registered
 * here so the parser can find them by name. The cases pass literal text in and compare the kind as
 * well as the content, since a TableValue of 3 does not equal one of 3.0f. Captured logs show
 * which input is reported and which is read in silence. The last case turns to TableValue itself
 * and its reading as a float.
 */
#include "core/tables/table_row_parser.h"

#include "engine/base/log.h"
#include "engine/registry/register.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

// No member is 0, and the declared order differs from the numeric one, so a fallback can be told
// apart from a plain zero and from the first declared member.
enum class CellColour { Late = 7, Early = 3, Below = -1 };
// The defaults differ from most parsed values, so a field that was left alone shows up as 9.
struct CellWaypoint {
    float x = 9;
    std::int32_t wait = 9;
    CellColour colour = CellColour::Late;
    bool operator==(const CellWaypoint&) const = default;
};
REGISTER_ENUM(CellColour)
    .Value("Late", CellColour::Late)
    .Value("Early", CellColour::Early)
    .Value("Below", CellColour::Below);
REGISTER_TYPE(CellWaypoint)
    .Field("x", &CellWaypoint::x)
    .Field("wait", &CellWaypoint::wait)
    .Field("colour", &CellWaypoint::colour);

// Returns a copy, because the value passed in is often a temporary. Another kind throws, which
// ends the test instead of reading through null.
template <class T>
T Get(const TableValue& value) {
    const T* held = value.TryGet<T>();
    if (!held) throw Error(ErrorKind::InvalidCast, "of another kind: " + value.ToText());
    return *held;
}

TEST(TableRowParser, ReadsPlainCells) {
    const auto read = [](const char* text, const char* type) {
        return TableRowParser::ConvertValueByType(text, type);
    };
    // Texts keep their blanks, while type names match in any letter case.
    EXPECT_EQ(read(" a b ", "String"), TableValue(" a b "));
    EXPECT_EQ(read("", "string"), TableValue(""));
    for (const char* yes : {"1", "TRUE", "true", "t", "T"})
        EXPECT_EQ(read(yes, "bool"), TableValue(true)) << yes;
    // A flag has no error case: what isn't a known yes is false. " 1" shows that flags, unlike
    // numbers, aren't trimmed.
    for (const char* no : {"0", "yes", " 1", "", "2"})
        EXPECT_EQ(read(no, "Boolean"), TableValue(false)) << no;
    EXPECT_EQ(read(" -12 ", "INT32"), TableValue(-12));
    EXPECT_EQ(read("", "int"), TableValue(0));
    // The comma counts as a thousands separator inside a number, not as the end of it.
    EXPECT_EQ(read("1,234.5", "single"), TableValue(1234.5f));
    EXPECT_EQ(read("1e-3", "double"), TableValue(0.001));
}

TEST(TableRowParser, TellsOfANumberThatDoesNotParseAndThrows) {
    // 1.5 is no whole number, and 3000000000 lies above the int32 limit of 2147483647, so the two
    // fail with different kinds.
    for (const auto& [text, kind] :
         {std::pair("1.5", ErrorKind::Format), std::pair("3000000000", ErrorKind::Overflow)}) {
        // A fresh capture for each text, so the first warning can't satisfy the check for the
        // second.
        LogCapture log;
        try {
            TableRowParser::ConvertValueByType(text, "int");
            FAIL() << text;
        } catch (const Error& error) {
            EXPECT_EQ(error.Kind(), kind);
        }
        EXPECT_TRUE(log.Has(LogType::Warning, "DataTable:导表过程出现异常!\n出错数据: " + std::string(text)));
    }
}

TEST(TableRowParser, ReadsMechanismTextByPosition) {
    LogCapture log;
    // The full-width comma in "int，3" splits too. The empty entry between ";;" takes no position,
    // but " int,4" does: its leading blank makes the type unknown, so it yields an empty value.
    // "int,2,more" gives 2 and ignores the rest, which makes six values.
    const auto values =
        TableRowParser::ParseMechData("float,1.5;int，3;;string,abc;bool,T; int,4;int,2,more;");
    EXPECT_THAT(values, ElementsAre(TableValue(1.5f), TableValue(3), TableValue("abc"), TableValue(true),
                                    TableValue(), TableValue(2)));
    EXPECT_EQ(log.Count(LogType::Warning), 2);
    EXPECT_TRUE(log.Has(LogType::Warning, "DataTable:无法解析数据类型: int"));
    EXPECT_TRUE(TableRowParser::ParseMechData("").empty());
    EXPECT_TRUE(TableRowParser::ParseMechData(";;").empty());
    // One broken entry fails the whole text, even after a readable "int,1". An empty part counts
    // as a missing one, both behind the comma and before it.
    for (const char* broken : {"float", "int,1;float,", ",5"}) try {
            TableRowParser::ParseMechData(broken);
            FAIL() << broken;
        } catch (const Error& error) {
            EXPECT_EQ(error.Kind(), ErrorKind::IndexOutOfRange);
        }
}

TEST(TableRowParser, ReadsEnumerationsAndFallsBackToTheFirstValue) {
    const auto read = [](const char* text) {
        return Get<TableValue::EnumMember>(TableRowParser::ConvertValueByType(text, "cellcolour")).value;
    };
    EXPECT_EQ(read("late"), 7);
    EXPECT_EQ(read("-1"), -1);
    // The fallback is 3, neither the first declared member (7) nor the lowest signed one (-1). It
    // is the smallest when the values are compared as unsigned, where -1 becomes the largest. A
    // number without a member, such as 12, falls back as well.
    for (const char* unknown : {"Blue", "12", ""}) EXPECT_EQ(read(unknown), 3) << unknown;
}

TEST(TableRowParser, ReadsRecordsFieldByField) {
    LogCapture log;
    const auto read = [](const char* text) {
        return TableRowParser::ConvertValueByType(text, "CellWaypoint");
    };
    // The fourth part is ignored without a log entry. The local copy shares ownership of the
    // record, so the raw pointer below stays valid; the cast is right only because the type asked
    // for was CellWaypoint.
    const auto whole = Get<TableValue::RecordValue>(read("1.5; 2 ;early;more;"));
    EXPECT_EQ(*static_cast<const CellWaypoint*>(whole.data.get()),
              (CellWaypoint{1.5f, 2, CellColour::Early}));
    EXPECT_EQ(log.Entries().size(), 0u);

    EXPECT_FALSE(read("1;2").HasValue());
    EXPECT_TRUE(log.Has(LogType::Warning, "DataTable:CellWaypoint 格式错误，需要3个字段，实际2个: 1;2"));
    EXPECT_FALSE(read("").HasValue());

    // An unreadable part costs only its own field: wait keeps its default 9, while x and colour
    // are read.
    const auto damaged = Get<TableValue::RecordValue>(read("1;x;late"));
    EXPECT_EQ(*static_cast<const CellWaypoint*>(damaged.data.get()), (CellWaypoint{1, 9, CellColour::Late}));
}

TEST(TableRowParser, ReadsLists) {
    // Separators may be mixed, and the empty entry in "，,4" is dropped rather than read as 0.
    EXPECT_THAT(TableRowParser::ParseList<float>("1,2;3，,4"), ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(TableRowParser::ParseList<std::string>("a, b;"), ElementsAre("a", " b"));
    EXPECT_THAT(TableRowParser::ParseList<CellColour>("early,7"),
                ElementsAre(CellColour::Early, CellColour::Late));
    EXPECT_TRUE(TableRowParser::ParseList<CellWaypoint>("").empty());
    LogCapture log;
    // Fields already use ";", so records are split by line. The blank line is skipped, and "2;2"
    // is left out because it has two of three fields.
    EXPECT_THAT(TableRowParser::ParseList<CellWaypoint>(" 1;1;Late \r\n\r\n2;2\n3;3;Early"),
                ElementsAre(CellWaypoint{1, 1, CellColour::Late}, CellWaypoint{3, 3, CellColour::Early}));

    const auto named = Get<TableValue::List>(TableRowParser::ConvertValueByType("1,2;3", "List< float >"));
    EXPECT_THAT(named.items, ElementsAre(TableValue(1.0f), TableValue(2.0f), TableValue(3.0f)));
    // An unknown element type gives no value at all, not an empty list.
    EXPECT_FALSE(TableRowParser::ConvertValueByType("1", "list<Nobody>").HasValue());
    EXPECT_TRUE(log.Has(LogType::Error, "DataTable:解析数据类型失败:Nobody"));
}

TEST(TableValue, ReadsAsFloatWhatHoldsANumber) {
    float read = -1;
    for (const auto& [value, expected] :
         {std::pair(TableValue(3), 3.0f), std::pair(TableValue(true), 1.0f),
          std::pair(TableValue(" 2.5 "), 2.5f), std::pair(TableValue(0.5), 0.5f)}) {
        EXPECT_TRUE(value.TryToFloat(read));
        EXPECT_EQ(read, expected);
    }
    // Neither a text without a number nor an empty value may pass as 0.
    EXPECT_FALSE(TableValue("x").TryToFloat(read));
    EXPECT_FALSE(TableValue().TryToFloat(read));
}

}  // namespace
}  // namespace game
