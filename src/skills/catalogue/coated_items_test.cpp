// A Ghost Coating takes nothing from the player: whatever he does with an item, he does with a coated one.
#include "core/language/localization_kit.h"
#include "engine/base/random.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/family_trial.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

// Both tests play the same scene twice, first with plain items and then with coated ones, and
// compare what comes out.
class GhostlyItems : public PlayFixture {
protected:
    // Throws when the coating is refused; otherwise a trial would compare two plain items and pass
    // without testing anything.
    FieldItem& PutItem(const PlacedUnit& placed, bool isCoated) {
        auto& item = PutUnit(*this, placed.id, placed.cell).Get<FieldItem>();
        if (isCoated && !item.Coatings()->ApplyCoating(item.gridUnit.Get(), "P_GhostCoating", false).Success)
            throw std::runtime_error(placed.id + " can't be coated");
        return item;
    }
};

TEST_F(GhostlyItems, AreTouchedBySkillsLikePlainOnes) {
    StartOnOpenBoard(*this);
    std::vector<std::string> skills;
    for (const SkillTrial& row : SkillTrials::All())
        if (!row.units.empty() &&
            LocalizationKit::GetLocalizedText("Skill", row.id + "_Desc").find("touch") != std::string::npos)
            skills.push_back(row.id);
    // An empty list would let the last check pass with no skill tried, so the test stops here
    // unless at least eleven are found.
    ASSERT_GT(skills.size(), 10u);
    const auto outcome = [&](const SkillTrial& row, bool isCoated) {
        // Each run gets a fresh board, so nothing the plain run did can reach the coated one.
        StartOnOpenBoard(*this);
        for (const PlacedUnit& placed : row.units) PutItem(placed, isCoated);
        GrantSkill(*this, row.id);
        // Both runs draw from the same seed, which keeps luck out of the difference between them.
        Random::Shared() = Random(1);
        SkillStage stage(*this, row.units);
        return row.play(stage);
    };
    const auto trial = [&](const std::string& id) -> std::string {
        // The result of the search needs no check, since every id in the list was taken from this
        // same table.
        const SkillTrial& row = *std::ranges::find(SkillTrials::All(), id, &SkillTrial::id);
        const double plain = outcome(row, false), coated = outcome(row, true);
        // An empty string means no fault. With a tolerance of 0.5, a plain 3.0 matches a coated
        // 3.4 but not a coated 3.6.
        return std::abs(coated - plain) <= row.tolerance
                   ? ""
                   : Format("{0:F3} on a plain item, {1:F3} on a coated one", plain, coated);
    };
    const FamilyException exceptions[] = {{"S_Bubble", "a coated item can't be hurt anyway"}};
    EXPECT_EQ(FaultsAmong(skills, trial, exceptions), "");
}

TEST_F(GhostlyItems, AreTouchedByHerWeaponLikePlainOnes) {
    // Armor and weight are compared as one text, so unlike the skills above they get no tolerance.
    const auto valuesAfterTouch = [&](const std::string& weapon, bool isCoated) {
        StartOnOpenBoard(*this);
        const FieldItem& gun = PutItem({"T_Pistol"}, isCoated);
        StartQuietFight(*this, weapon);
        // Where a plain one stops her.
        PlayerController::MainPlayer()->TeleportTo(gun.Transform().Position().XY() - Vector2{0, 0.8f});
        Run(2.5);
        return Format("{0} armor, weight {1}", gun.Armor(), WeightManager::GetWeight(&gun.Object()));
    };
    const auto trial = [&](const std::string& weapon) -> std::string {
        const std::string plain = valuesAfterTouch(weapon, false), coated = valuesAfterTouch(weapon, true);
        return coated == plain ? "" : plain + ", and under the coating " + coated;
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Weapons), trial), "");
}

}  // namespace
}  // namespace game
