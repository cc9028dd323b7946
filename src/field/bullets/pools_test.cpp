/*
 * Measures the tick interval of an acid pool from each of five sources, first without and then
 * with the skill S_CobraEye, and expects each to change by the share in the skill's record. Only
 * pools flagged as tracked count, so a source whose pool lacks the flag fails as well.
 */
#include "catalog/records/skill_data.h"
#include "economy/coin_manager.h"
#include "engine/base/text.h"
#include "field/bullets/bullet_runtime.h"
#include "skills/skill.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <map>

namespace game {
namespace {

class AcidPools : public MechanismFixture {
protected:
    // Of the first pool that this source leaves: a gun, a charm beside a pistol or a skill.
    float IntervalOf(const std::string& id) {
        // A pool left by the source before would otherwise be found first.
        ClearField();
        if (id.starts_with("S_")) {
            Skill& skill = GrantSkill(*this, id);
            skill.ResetResources();
            skill.Execute();
        } else {
            const TowerBase& gun = PutTower(*this, id.starts_with("T_") ? id : "T_Pistol", {1, 1});
            if (id.starts_with("P_")) PutGene(*this, id, {2, 1});
            Freeze(DummyNear(gun, {0.3f, 1.5f}));
        }
        float interval = 0;
        // Also writes the interval, where 0 stands for no pool yet.
        const auto isFound = [&] {
            for (const BulletRuntime* area : Bullets(true))
                if (area->HasFlag(BulletFlags::TracksToxicAcidPool)) interval = area->Collision.TickInterval;
            return interval > 0;
        };
        // Returning 0 instead would spoil the division by the usual interval in the test.
        if (!RunUntil(isFound, 60)) ThrowInvalidOperation("there is no pool that a laser hub would find");
        return interval;
    }
};

TEST_F(AcidPools, AllKnowTheCobraEyeAndTheLaserHub) {
    CoinManager::Instance()->SetCoin(50);
    StartQuietFight(*this);
    const std::vector<std::string> sources{"T_AcidGun", "T_ToxicAcidGun", "P_ToxicSludge",
                                           "P_AuricToxicFluid", "S_AcidSprayer"};
    std::map<std::string, float> usual;
    // Has to come before the skill is granted, or both measurements would include it.
    for (const std::string& id : sources) usual[id] = IntervalOf(id);
    GrantSkill(*this, "S_CobraEye");
    // A recorded value of 0.2 would promise 0.8: an interval of 0.5 must then become 0.4, give or
    // take 0.005.
    const float promised = 1 - SkillRecord("S_CobraEye").GetSkillAttributeValues(1)[0];
    const auto trial = [&](const std::string& id) -> std::string {
        const float share = IntervalOf(id) / usual[id];
        return std::abs(share - promised) < 0.01f ? ""
                                                  : Format("its interval is {0:0.##} of the usual", share);
    };
    EXPECT_EQ(FaultsAmong(sources, trial), "");
}

}  // namespace
}  // namespace game
