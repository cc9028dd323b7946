/*
 * Tests the content checker and the reference text that it quotes. The shipped content must give
 * no faults, a small folder written for the test must give an exact list of lines, and
 * DescribeMechanisms must contain certain lines word for word. The records in the folder each take
 * a different way through the checker, so a change in wording, place or order shows up here.
 */
#include "combat/content/reference/mechanism_reference.h"
#include "engine/content/content_files.h"
#include "engine/storage/files.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace game {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(MechanismCheck, TheShippedContentFits) {
    EXPECT_THAT(CheckMechanisms(GameContent()), IsEmpty());
}

TEST(MechanismCheck, NamesFileIdAndPosition) {
    // The process id keeps test runs that happen at the same time out of each other's folder.
    const FilePath folder =
        std::filesystem::temp_directory_path() / ("mechanism_check_" + std::to_string(getpid()));
    const auto write = [&](const std::string& path, std::string_view text) {
        std::filesystem::create_directories((folder / path).parent_path());
        WriteFile(folder / path, text);
    };
    write("SO/Genes/P_Scope.json",
          "{\"class\": \"GeneDataSO\", \"ID\": \"P_Scope\",\n \"MechParams\": \"float,30;bool,1\"}");
    write("SO/Obstacles/O_Stone.json",
          "{\"class\": \"ObstacleDataSO\", \"ID\": \"O_Stone\", \"MechParams\": \"int,1\"}");
    // There is no MechParams at all, so the place is that of the ID value, 2:8, and the empty text
    // is too short.
    write("SO/Towers/T_AcidGun.json", "{\"class\": \"TowerDataSO\",\n \"ID\": \"T_AcidGun\"}");
    // Without a text this tower gives no fault, unlike T_Revolver below, whose one value has no
    // table to read it.
    write("SO/Towers/T_Pistol.json", "{\"class\": \"TowerDataSO\", \"ID\": \"T_Pistol\"}");
    write("SO/Towers/T_Revolver.json",
          "{\"class\": \"TowerDataSO\", \"ID\": \"T_Revolver\", \"MechParams\": \"int,1\"}");
    // The three integers of Params are fine one by one, so only parsing them together fails on the
    // 0, and the line names no position. BuffParams goes through the same table and passes.
    write("DataTable/JsonData/EnemyTag.json",
          "[{\"ID\": \"GE_ET_Giant\", \"Params\": \"int,1;int,1;int,0\", \"BuffParams\": "
          "\"int,1;int,1;int,1\"}]");

    EXPECT_THAT(
        CheckMechanisms(ContentFiles({folder})),
        ElementsAre(
            "SO/Genes/P_Scope.json:2:16: MechParams of P_Scope, position 1: P_Scope.value1 必须是数值。 "
            "Wanted: linked towers: random bullet split angle added  (number)",
            "SO/Obstacles/O_Stone.json:1:60: MechParams of O_Stone: O_Stone 最多允许 0 个机制参数。 "
            "Wanted: nothing",
            "SO/Towers/T_AcidGun.json:2:8: MechParams of T_AcidGun: T_AcidGun 需要至少 5 个机制参数。 "
            "Wanted: at least 5",
            "SO/Towers/T_Revolver.json:1:60: MechParams of T_Revolver: no table of the rules reads them",
            "DataTable/JsonData/EnemyTag.json:1:34: Params of GE_ET_Giant: GE_ET_Giant "
            "的体型倍率和移速除数必须大于零。 Wanted: at least 3"));
    std::filesystem::remove_all(folder);
}

TEST(MechanismReference, TellsMeaningTypeAndBounds) {
    const std::string text = DescribeMechanisms();
    for (const char* line :
         {"T_AegisBulwark MechParams: at least 4\n  0  armor source on critical: chance in percent  "
          "(number)\n",
          "  1  linked towers: attack range bonus in percent  (number)\n",
          "T_BloodboundSentry MechParams: exactly 7\n", "O_Stone MechParams: must be empty\n",
          "GE_ET_Grit Params: at least 1\n  0  trait: corpse enemy id  (text)\n"})
        EXPECT_THAT(text, HasSubstr(line));
    // Every field of a rule has words of its own.
    EXPECT_THAT(text, testing::Not(HasSubstr("auxiliary")));
    // The colon limits the search to descriptions that begin with the bare field name.
    EXPECT_THAT(text, testing::Not(HasSubstr(": magnitude")));
    EXPECT_THAT(text, testing::Not(HasSubstr(": requirement")));
}

}  // namespace
}  // namespace game
