#include "skills/bonds/new_skill_bond_effects.h"

#include "skills/bonds/bond_kit.h"
#include "skills/catalogue/thaw_skills.h"

namespace game {

using namespace skill_kit;

namespace {

constexpr Bond kSaltstorm{"B_Saltstorm"};

void TriggerSaltstorm(float radius) {
    auto* salt = Owned<Skill_SnowSalt>("S_SnowSalt");
    for (const Ref<EnemyBase>& enemy : EnemiesAroundPlayer(std::max(0.0f, radius)))
        if (salt && enemy && enemy->HasFrozenStatus())
            salt->ApplyThawDamage(enemy.Get(), kSaltstorm.Share(0, 100));
}

}  // namespace

void NewSkillBondEffects::OnFanUsed(PlayerController* player, float radius) {
    // UNBUILT: B_FruitGust rolls the fruits away.
    if (player && kSaltstorm) TriggerSaltstorm(radius);
}

void NewSkillBondEffects::LogicUpdate() {}

void NewSkillBondEffects::Cleanup() {}

}  // namespace game
