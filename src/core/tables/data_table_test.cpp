/*
 * Checks the look-up of table rows against JSON files written for the test. The fixture writes its
 * tables to a temporary folder and makes that the content folder, and the tests then read them
 * through DataTableUtils. A table once read stays in a static of its row class and outlives the
 * fixture, so a row class used by two tests would carry rows from one to the other.
 */
#include "core/tables/data_table_utils.h"

#include "engine/base/log.h"
#include "engine/content/content_files.h"
#include "engine/registry/register.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace game {
namespace {

struct TableTestRow : TableDataBase {
    std::int32_t Price = 1;
};
struct TableTestTwins : TableDataBase {};
struct TableTestMissing : TableDataBase {};
REGISTER_TYPE(TableTestRow).Base<TableDataBase>().Field("Price", &TableTestRow::Price);
REGISTER_TYPE(TableTestTwins).Base<TableDataBase>();
REGISTER_TYPE(TableTestMissing).Base<TableDataBase>();

struct DataTableTest : testing::Test {
    DataTableTest() {
        // "b" stands before "a" to tell file order from sorted order, and "Unknown" has no field
        // in the row.
        Write("TableTestRow", R"([{"ID": "b", "Price": 3, "Unknown": 1}, {"ID": "a"}])");
        Write("TableTestTwins", R"([{"ID": "a"}, {"ID": "a"}])");
        SetContentFolders({folder});
    }
    ~DataTableTest() override {
        std::filesystem::remove_all(folder);
        // The content folders are shared by the whole process, so later tests need them put back.
        SetContentFolders({"content", "build/assets"});
    }
    void Write(const std::string& name, std::string_view text) const {
        const FilePath file = folder / "DataTable/JsonData" / (name + ".json");
        std::filesystem::create_directories(file.parent_path());
        WriteFile(file, text);
    }
    // The process id keeps test runs that go on at the same time out of each other's files.
    FilePath folder =
        std::filesystem::temp_directory_path() / ("data_table_test_" + std::to_string(getpid()));
    LogCapture log;
};

TEST_F(DataTableTest, ReadsATableOnceAndKeepsItsOrder) {
    const TableTestRow* row = DataTableUtils::LoadDataTable<TableTestRow>("b");
    ASSERT_NE(row, nullptr);
    EXPECT_EQ(row->Price, 3);
    // The same address shows that the table was kept and not read again.
    EXPECT_EQ(DataTableUtils::LoadDataTable<TableTestRow>("b"), row);
    EXPECT_EQ(DataTableUtils::LoadDataTable<TableTestRow>("c"), nullptr);
    EXPECT_EQ(DataTableUtils::LoadDataTable<TableTestRow>(""), nullptr);
    EXPECT_TRUE(log.Has(LogType::Log, "DataTable:无效的数据表ID查询！数据表类型：TableTestRow"));
    const auto all = DataTableUtils::DeserializeJsonData<TableTestRow>();
    EXPECT_EQ(all->begin()->first, "b");
    EXPECT_EQ(all->size(), 2u);
}

TEST_F(DataTableTest, ADamagedTableFailsAsAWholeAndIsTriedAgain) {
    for (int i = 0; i < 2; ++i) EXPECT_EQ(DataTableUtils::LoadDataTable<TableTestTwins>("a"), nullptr);
    // One warning for each look-up: a failed read isn't kept, so the second one reads the file
    // again.
    EXPECT_EQ(log.Count(LogType::Warning), 2);
    EXPECT_TRUE(log.Has(LogType::Error, "DataTable:无法加载json数据TableTestTwins ID:a,获取jsonData失败"));
    EXPECT_EQ(DataTableUtils::LoadDataTable<TableTestMissing>("a"), nullptr);
    EXPECT_TRUE(log.Has(LogType::Error, "Failed to load JSON from Resources folder."));
}

}  // namespace
}  // namespace game
