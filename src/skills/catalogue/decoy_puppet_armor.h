#pragma once

#include "engine/scene/component.h"
#include "field/entities/damageable.h"
#include "field/entities/unit.h"

namespace game {

class EnemyBase;

// A puppet that draws the enemies near it onto itself. It has armor and no health, and is never saved.
class DecoyPuppetArmor : public Component, public IUnit, public IDamageable, public ICombatDamageHost {
public:
    static constexpr float TauntRangeInCells = 4;

    Event<> OnInitialized, OnDead;
    Event<std::int32_t, std::int32_t> OnArmorChanged;

    // The nearest puppet in range, and of two as near the later; null when there is none.
    static SceneObject* TryGetTauntTarget(const EnemyBase* enemy);

    // Without armor it breaks at once.
    void Initialize(std::int32_t armor);
    std::int32_t Armor() const { return armor_; }
    void AddArmor(std::int32_t amount);
    void Die();

    UnitStandPoint StandPoint() const override { return side_; }
    void SwitchStandPoint(UnitStandPoint side) override;
    UnitPersistenceBinding* GetPersistenceBinding() override { return nullptr; }

    std::int32_t Hp() const override { return 0; }
    void SetHp(std::int32_t) override {}
    std::int32_t MaxHp() const override { return 0; }
    void SetMaxHp(std::int32_t) override {}
    bool IsDead() const override { return isDead_; }
    void RecoverHp(std::int32_t) override {}
    UnitHealingResult RecoverHpWithResult(std::int32_t) override { return {}; }
    bool BeforeHitted(DamageInfo& hit) override { return !isDead_ && OnUnitHitBefore.Ask(hit); }
    bool BeforeCombatDamage(DamageInfo& hit) override { return !isDead_ && OnCombatDamageBefore.Ask(hit); }
    void TakeDamage(DamageInfo& hit) override;
    HostDamageResult TakeCombatDamageWithResult(DamageInfo& hit) override;

    void OnDestroy() override;

private:
    std::int32_t armor_ = 0;
    UnitStandPoint side_ = UnitStandPoint::Player;
    bool isDead_ = false;
};

}  // namespace game
