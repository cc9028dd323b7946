#pragma once

#include "engine/scene/component.h"
#include "field/entities/damageable.h"

namespace game {

class EnemyBase;
class EnemyLife;

// Resolves every hit, execution and heal of an enemy, and its death. Any stage may kill or recycle the enemy,
// so each next one first asks whether it is still the same life.
class EnemyCombatController : public Component {
public:
    void Bind(EnemyBase* enemy);

    void TakeDamage(DamageInfo& hit) { TakeDamageWithResult(hit); }
    HostDamageResult TakeDamageWithResult(DamageInfo& hit);
    // The record that OnHPChanged tells: the critical factor and the wound bonus are in its damage already.
    static DamageInfo BuildFinalDamageInfo(const DamageInfo& hit, std::int32_t finalDamage);
    void Executed(DamageInfo& hit);
    // The id is taken by value: it may belong to something that the death ends.
    void Dead(std::string sourceId, SceneObject* sourceObject, std::int32_t sourceSeedRuntimeId = 0,
              TowerBase* sourceTower = nullptr);

    UnitHealingResult RecoverHpWithResult(std::int32_t amount);
    void RecoverHp(std::int64_t amount);

    bool IsSelfInflictedSuicideDeath(std::string_view sourceId, const SceneObject* sourceObject) const;
    // A unit vector to the dragon; zero without one.
    Vector2 GetDeathDirection() const;

private:
    bool PassesVetoes(const EnemyLife& life, DamageInfo& hit);
    bool RunStagesBeforeAmount(const EnemyLife& life, DamageInfo& hit);
    std::int32_t ResolveAmount(DamageInfo& hit) const;
    void RunStagesAfterHealthLoss(const EnemyLife& life, DamageInfo& hit, std::int32_t amount);
    void PlayDeathEffects(bool isSelfInflicted) const;
    void AnnounceRecovery(const EnemyLife& life, std::int32_t amount);

    Ref<EnemyBase> owner_;
};

}  // namespace game
