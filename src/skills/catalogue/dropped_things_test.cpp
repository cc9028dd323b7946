// What skills leave standing on the field.
#include "engine/render/sorting_group.h"
#include "run/loop/level_manager.h"
#include "skills/catalogue/decoy_puppet_armor.h"
#include "skills/companions/compound_eye_temporary_view.h"
#include "skills/skill.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

class DroppedThings : public PlayFixture {
protected:
    void SetUp() override {
        StartOnOpenBoard(*this);
        stage.Fight();
    }
    void CastAt(std::string_view id, Vector2 place) {
        stage.StandAt(place);
        GrantSkill(*this, id).Execute();
    }

    SkillStage stage{*this, {}};
};

TEST_F(DroppedThings, GoWhenTheCombatEnds) {
    CastAt("S_DecoyDoll", {-4, 2});
    CastAt("S_CompoundEye", {-2, 2});
    stage.StandAt({2, -3});
    Run(0.5);
    SavePicture("skills_dropped");
    ASSERT_TRUE(World().FindFirst<DecoyPuppetArmor>() && World().FindFirst<CompoundEyeTemporaryView>());

    LevelManager::Instance()->SwitchState(LevelState::Shop);
    Step(2);
    EXPECT_FALSE(World().FindFirst<DecoyPuppetArmor>() || World().FindFirst<CompoundEyeTemporaryView>());
}

TEST_F(DroppedThings, CoverWhoeverStandsBehindThem) {
    const auto& hers = stage.Princess().Get<SortingGroup>();
    for (const auto& [id, name] :
         {std::pair{"S_DecoyDoll", "Skill_DecoyDoll_Runtime"}, std::pair{"S_TrashCan", "TrashBin(Clone)"},
          std::pair{"S_CompoundEye", "CompoundEyeTemporary(Clone)"}}) {
        SCOPED_TRACE(id);
        CastAt(id, {-4, 2});
        const SceneObject& dropped = Find(name);
        const auto* its = dropped.TryGetBelow<SortingGroup>();
        ASSERT_TRUE(its);
        EXPECT_EQ(its->SortingOrder(), hers.SortingOrder());
        for (const float above : {1.0f, -1.0f}) {
            stage.StandAt(dropped.Transform().Position().XY() + Vector2{0, above});
            SavePicture(Format("skills_dropped_{0}_{1}", id, above > 0 ? "before" : "behind"));
            EXPECT_EQ(its->Depth() < hers.Depth(), above > 0);
        }
    }
}

TEST_F(DroppedThings, AnEyeDoesNotAgeInAPause) {
    CastAt("S_CompoundEye", {-2, 2});
    const Ref<CompoundEyeTemporaryView> eye = Find<CompoundEyeTemporaryView>();
    PressKey(key::kEscape);
    Run(9);
    PressKey(key::kEscape);
    EXPECT_NEAR(stage.SecondsWhile([&] { return static_cast<bool>(eye); }), 8, 0.6);
}

TEST_F(DroppedThings, APuppetReportsARefusedHitAsNotCommitted) {
    CastAt("S_DecoyDoll", {-4, 2});
    auto& puppet = Find<DecoyPuppetArmor>();
    const Subscription refusing = puppet.OnCombatDamageBefore.Subscribe([](DamageInfo&) { return false; });
    DamageInfo hit;
    hit.damage = 5;
    const HostDamageResult result = puppet.TakeCombatDamageWithResult(hit);
    EXPECT_FALSE(result.Committed);
    EXPECT_EQ(result.AppliedDamage, 0);
}

}  // namespace
}  // namespace game
