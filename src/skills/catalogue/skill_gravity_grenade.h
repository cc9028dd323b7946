#pragma once

#include "catalog/damage/damage_info.h"
#include "skills/skill.h"

namespace game {

// A grenade at the princess's feet implodes: it burns the enemies around it and pulls them together.
class Skill_GravityGrenade : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override;
    void ConsumeResources() override;
    // The implosion without the throw.
    void TriggerBondPhantomExplosion(TowerBase* sourceTower, Vector3 center, float damagePercent);

private:
    static void DoExplosion(Vector3 center, const DamageInfo& blow);
    static void Implode(Vector3 center, const DamageInfo& blow);
};

}  // namespace game
