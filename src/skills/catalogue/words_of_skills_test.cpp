// "Items" are all that stands on the board, and the dragon weighs like them. What heals or shields them
// spares him, though: whoever keeps such a skill for a dying dragon must have read so.
#include "core/language/localization_kit.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

class WordsOfSkills : public PlayFixture {
protected:
    static std::string TextOf(const std::string& id) {
        return LocalizationKit::GetLocalizedText("Skill", id + "_Desc");
    }
    // What a half-broken gun, or the dragon, is better off for it after some blows. She leans on it from
    // below.
    double HelpFor(bool isDragon, const std::string& skill) {
        StartOnOpenBoard(*this);
        FieldItem& gun = PutTower(*this, "T_Revolver", {1, 5});
        if (!skill.empty()) GrantSkill(*this, skill);
        SkillStage stage(*this, {});
        stage.Fight();
        FieldItem& item = isDragon ? DragonUnit().Get<FieldItem>() : gun;
        EnemyBase& attacker = stage.Dummy({6, -2});
        item.SetHp(item.MaxHp() / 2);
        const std::int32_t before = item.Hp() + item.Armor();
        stage.StandAt(NearestPlaceToStand(*this, SkillStage::PlaceOf(item), {0, -1}));
        HoldKey('w');
        Run(0.2);
        ReleaseKey('w');
        stage.Cast();
        Run(2.5);
        for (int blow = 0; blow < 5; ++blow) SkillStage::Strike(item, attacker);
        return item.Hp() + item.Armor() - before;
    }
};

TEST_F(WordsOfSkills, TellWhetherItemsAreTheDragonToo) {
    StartOnOpenBoard(*this);
    std::vector<std::string> skills = MembersOf(Family::Skills);
    std::erase_if(skills, [](const std::string& id) {
        const std::string text = TextOf(id);
        return text.find("tems") == text.npos || text.find("dragon") != text.npos;
    });
    const double unaided[] = {HelpFor(false, {}), HelpFor(true, {})};
    const auto trial = [&](const std::string& id) -> std::string {
        const bool helpsGuns = HelpFor(false, id) > unaided[0], helpsHim = HelpFor(true, id) > unaided[1];
        return helpsGuns && !helpsHim ? "does nothing for the dragon, and its card doesn't say so" : "";
    };
    EXPECT_EQ(FaultsAmong(SomeOf(skills, 4, {"S_FirstAidKit", "S_Wrench"}), trial), "");
}

}  // namespace
}  // namespace game
