/*
 * Writes small content trees into a temporary folder, points the game's content to it and compares
 * the faults that the checks return. The first two tests cover CheckGameContent and the counting
 * of begun translations, the last one CheckCatalogue. Line breaks within the JSON strings matter,
 * because the expected faults name line and column.
 */
#include "catalog/black_board/content_rules.h"

#include "catalog/black_board/catalogue_rules.h"
#include "engine/base/log.h"
#include "engine/content/content_check.h"
#include "engine/language/language.h"
#include "engine/storage/files.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace game {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

struct ContentRulesTest : testing::Test {
    // The content folders are global, so they are set back for whatever test runs next in this
    // process.
    ~ContentRulesTest() override {
        std::filesystem::remove_all(folder);
        SetContentFolders({"content", "build/assets"});
    }
    // Creates the folders on the way, so tests can name any path below the temporary folder.
    void Write(const std::string& path, std::string_view text) const {
        const FilePath file = folder / path;
        std::filesystem::create_directories(file.parent_path());
        WriteFile(file, text);
    }
    // The process id keeps test processes that run at the same time out of each other's files.
    FilePath folder = std::filesystem::temp_directory_path() / ("content_rules_" + std::to_string(getpid()));
};

TEST_F(ContentRulesTest, FaultsAreToldByFileAndLine) {
    // The sound record: its picture comes from "build/assets", which is why that folder stays in
    // the list below.
    Write("SO/Towers/R_Good.json",
          "{\"class\": \"TowerDataSO\",\n \"ID\": \"R_Good\", \"Sprite\": \"Sprites/Towers/T_Pistol\"}");
    Write(
        "SO/Towers/R_Recipe.json",
        "{\"class\": \"TowerDataSO\", \"ID\": \"R_Recipe\",\n \"CombFormula\": [\"R_Good\",\n \"R_Lost\"]}");
    Write("SO/Towers/R_Twin.json", "{\"class\": \"TowerDataSO\",\n\n \"ID\": \"R_Recipe\"}");
    // The second piece, "int", has no value, so the text can't be read. The record also names no
    // picture, which gives a second fault at its id.
    Write("SO/Genes/R_Mech.json",
          "{\"class\": \"GeneDataSO\", \"ID\": \"R_Mech\",\n\n \"MechParams\": \"float,1;int\"}");
    Write("SO/Genes/R_Nameless.json", "{\"class\": \"GeneDataSO\", \"Hp\": 3}");
    // Three levels, of which only the last lacks its value; the spaces check that levels are
    // trimmed before they are read or quoted.
    Write("SO/MetaProgress/R_Levels.json",
          "{\"class\": \"MetaProgressDataSO\", \"ID\": \"R_Levels\",\n"
          " \"LevelMechParams\": \"float,1| int,2 |float\"}");
    Write("SO/Genes/R_Field.json", "{\"class\": \"GeneDataSO\",\n \"Prize\": 3}");
    Write("DataTable/JsonData/EnemyTag.json",
          "[{\"ID\": \"a\"},\n {\"ID\": \"b\", \"Params\": \"flaot,1\"}]");
    // "at" has a fallback and no folder of its own, so a text missing in "de" must not be told
    // again for it.
    Write("Localization/locales.json",
          "[{\"code\": \"en\"}, {\"code\": \"de\"},"
          " {\"code\": \"at\", \"fallback\": \"de\"}]");
    Write("Localization/en/Tower.json", "{\n \"R_Good_Name\": \"Good\",\n \"R_Good_Desc\": \"Good\"}");
    Write("Localization/de/Tower.json", "{\"R_Good_Name\": \"Gut\"}");
    SetContentFolders({folder, "build/assets"});

    LogCapture log;
    const std::vector<std::string> faults = CheckGameContent(GameContent());
    for (const char* fault :
         {"SO/Towers/R_Recipe.json:3:2: the recipe needs the unknown item 'R_Lost'",
          "SO/Towers/R_Twin.json:3:8: another TowerDataSO has the id 'R_Recipe' too",
          "SO/Genes/R_Mech.json:3:16: MechParams \"float,1;int\" can't be read",
          "SO/Genes/R_Mech.json:1:31: 'R_Mech' has no picture",
          "SO/Genes/R_Nameless.json:1:1: the record has no ID",
          "DataTable/JsonData/BossImmuneGE.json: the table is missing",
          "SO/MetaProgress/R_Levels.json:2:21: LevelMechParams \"float\" can't be read",
          "DataTable/JsonData/EnemyTag.json:2:24: Params \"flaot,1\" names an unknown type",
          "SO/Towers/R_Good.json:2:8: there is no text 'R_Good_Desc' in Localization/de/Tower.json",
          "Localization/en/Tower.json:3:17: the text 'R_Good_Desc' is missing in Localization/de/Tower.json"})
        EXPECT_THAT(faults, Contains(fault));
    EXPECT_THAT(faults, testing::Not(Contains(HasSubstr("'R_Good' has no picture"))));
    EXPECT_THAT(faults, testing::Not(Contains(HasSubstr("Localization/at/"))))
        << "it shares the German texts";
    // A field that the class doesn't have is the business of CheckContent, not of
    // CheckGameContent.
    EXPECT_THAT(CheckContent(GameContent()), Contains(StartsWith("SO/Genes/R_Field.json:2:")));
}

TEST_F(ContentRulesTest, ATranslationThatHasBegunLacksNothingButMayBeMisspelled) {
    Write("Localization/locales.json", R"([{"code": "en"}, {"code": "de", "fallback": "en"}])");
    Write("Localization/en/Tower.json", R"({"A": "a", "B": "b", "C": "c"})");
    // Two texts beside three in "en" are less than nine tenths, so "de" has only begun. "Bee"
    // counts as one of the two, although "en" has no such key.
    Write("Localization/de/Tower.json", R"({"A": "ah", "Bee": "be"})");
    SetContentFolders({folder, "build/assets"});

    const std::vector<std::string> faults = CheckGameContent(GameContent());
    EXPECT_THAT(faults,
                Contains(HasSubstr("de/Tower.json:1:20: the text 'Bee' is missing in Localization/en")));
    // "B" and "C" are missing in "de", but a language that has only begun isn't asked for them.
    EXPECT_THAT(faults, testing::Not(Contains(HasSubstr("missing in Localization/de"))));
    const Language language(&GameContent());
    const std::vector<BegunTranslation> begun = BegunTranslations(GameContent(), language);
    ASSERT_EQ(begun.size(), 1u);
    EXPECT_EQ(begun[0].locale->code, "de");
    EXPECT_EQ(begun[0].texts, 2u);
    EXPECT_EQ(begun[0].all, 3u);
}

TEST_F(ContentRulesTest, TheCatalogueMustHangTogether) {
    const auto gene = [&](const std::string& id, const std::string& fields) {
        Write("SO/Genes/" + id + ".json", R"({"class": "GeneDataSO", "ID": ")" + id + "\", " + fields + "}");
    };
    // Has one mechanism value, while its description further down asks for {0} and {1}.
    gene("C_Sold", R"("CanSell": true, "Tags": ["Normal"], "MechParams": "int,1")");
    gene("C_Made", R"("CombFormula": ["C_Sold", "C_Sold"])");
    // The same two parts as C_Made, so one recipe would make both.
    gene("C_Twin", R"("CanSell": true, "Tags": ["Normal"], "CombFormula": ["C_Sold", "C_Sold"])");
    // C_Egg needs C_Hen and C_Hen needs C_Egg, so neither can be made first. The loop is expected
    // to be told once, for C_Hen.
    gene("C_Egg", R"("CombFormula": ["C_Sold", "C_Hen"])");
    gene("C_Hen", R"("CanSell": true, "CombFormula": ["C_Egg", "C_Sold"])");
    gene("C_Three", R"("CombFormula": ["C_Sold", "C_Made", "C_Hen"])");
    Write("Localization/locales.json", R"([{"code": "en"}])");
    Write("Localization/en/Prop.json", R"({"C_Sold_Desc": "{0} and {1}"})");
    SetContentFolders({folder, "build/assets"});

    // C_Lost has no record, and C_Twin has a record but is left out here. C_Egg and C_Three are
    // left out as well, yet no line is expected for that.
    const KnownIds known{.units = {"C_Sold", "C_Made", "C_Hen", "C_Lost"}, .traits = {}, .skillClasses = {}};
    // The list has to match as a whole, in any order, so one fault too many fails the test as
    // well.
    EXPECT_THAT(
        CheckCatalogue(GameContent(), known),
        testing::UnorderedElementsAre("SO/Genes/C_Sold.json: the text 'C_Sold_Desc' in en asks for 2 values",
                                      "SO/Genes/C_Twin.json: its recipe makes 'C_Made' too",
                                      "SO/Genes/C_Three.json: its recipe has 3 parts, not 2",
                                      "SO/Genes/C_Twin.json: the code doesn't know 'C_Twin'; add it to "
                                      "kContentIds",
                                      "SO/Genes/C_Hen.json: its recipe needs 'C_Hen' itself",
                                      "SO/Genes/C_Hen.json: no run can obtain 'C_Hen'",
                                      "SO: the known id 'C_Lost' has no record"));
}

}  // namespace
}  // namespace game
