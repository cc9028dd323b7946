#include "catalog/damage/damage_info.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"

namespace game {

REGISTER_ENUM(DamageSourceKind)
    .Value("Unknown", DamageSourceKind::Unknown)
    .Value("Bullet", DamageSourceKind::Bullet)
    .Value("EnemyAttack", DamageSourceKind::EnemyAttack)
    .Value("Seed", DamageSourceKind::Seed)
    .Value("Skill", DamageSourceKind::Skill);

void DamageInfo::Reset() {
    // The text keeps its memory: records are reset for every hit.
    std::string emptied = std::move(sourceID);
    emptied.clear();
    *this = DamageInfo();
    sourceID = std::move(emptied);
}

DamageInfo DamageInfo::CloneForDamageTransfer() const {
    DamageInfo clone = *this;
    clone.beforeHitResolved = false;
    clone.combatDamage = false;
    clone.combatBeforeHitResolved = false;
    clone.criticalImmunityResolved = false;
    return clone;
}

void DamageInfo::RequestSourceBulletExplode(SceneObject* target, bool ifFinalBoom) const {
    if (sourceRuntimeWorld && sourceRuntimeBullet && explodeBullet)
        explodeBullet(*sourceRuntimeWorld, *sourceRuntimeBullet, target, ifFinalBoom);
}

}  // namespace game
