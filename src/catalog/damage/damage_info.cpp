/*
 * Resets, copies and forwards one damage record as it passes between the steps of a hit.
 */
#include "catalog/damage/damage_info.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"

namespace game {

REGISTER_ENUM(DamageSourceKind).All();

void DamageInfo::Reset() {
    // The text keeps its memory: records are reset for every hit.
    std::string emptied = std::move(sourceID);
    emptied.clear();
    *this = DamageInfo();
    sourceID = std::move(emptied);
}

DamageInfo DamageInfo::CloneForDamageTransfer() const {
    DamageInfo clone = *this;
    // The critical roll and its result are kept, so the receiver doesn't roll again.
    clone.beforeHitResolved = false;
    clone.combatDamage = false;
    clone.combatBeforeHitResolved = false;
    clone.criticalImmunityResolved = false;
    return clone;
}

void DamageInfo::RequestSourceBulletExplode(SceneObject* target, bool ifFinalBoom) const {
    // An unset callback must be tested too, since calling an empty std::function throws.
    if (sourceRuntimeWorld && sourceRuntimeBullet && explodeBullet)
        explodeBullet(*sourceRuntimeWorld, *sourceRuntimeBullet, target, ifFinalBoom);
}

}  // namespace game
