#pragma once

#include <deque>

#include "field/bullets/bullet_effect_pool.h"
#include "mechanics/genes/mana_mechanic_runtime_service.h"

namespace game {

class EnemyBase;
class IAttackSolver;

// Keeps one bullet on its track. When the orbit ends, the bullet flies off along the tangent.
class ManaOrbitRuntimeEffect final : public PooledBulletEffect, public IBulletRuntimeTickEffect {
public:
    static constexpr int InitialPoolCount = 128;

    // A centre is given for attacks from another place than the tower's.
    void Prepare(const std::shared_ptr<ManaMechanicRuntimeBinding>& source, std::int32_t trackIndex,
                 float angle, Transform* center);
    // Odd tracks turn counter-clockwise.
    static float DirectionSign(std::int32_t trackIndex) { return trackIndex % 2 != 0 ? 1 : -1; }
    bool IsCircling() const { return !source_.expired(); }
    // In radians.
    float CurrentAngle() const { return angle_; }

    void OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld& world) override;
    void OnEnd(BulletRuntime&, const BulletEndContext&, BulletWorld&) override { source_.reset(); }

private:
    void Reset() override { source_.reset(); }

    std::weak_ptr<ManaMechanicRuntimeBinding> source_;
    std::uint64_t activation_ = 0;
    Ref<Transform> center_;
    std::int32_t trackIndex_ = 0;
    float angle_ = 0, lastLinearSpeed_ = 0;
    bool released_ = false;
};

// The live mechanism of one mana tower. The orbits are in mana_orbit_bullets.cpp.
class ManaMechanicRuntimeBinding final : public ManaTowerBinding {
public:
    using Kind = ManaMechanicKind;
    static constexpr std::int32_t MaximumOrbitTrackCount = 64;

    ManaMechanicRuntimeBinding(ManaMechanicRuntimeService& service, TowerBase& tower, EntityHandle entity,
                               const ManaMechanicConfiguration& configuration);

    ManaMechanicConfiguration Config;

    void OnManaChanged(std::int32_t delta, std::int32_t total) override;
    void OnManaRestored(std::int32_t total) override;
    void SetTagIntegerBonus(std::int32_t bonus) { state_.tagIntegerBonus = std::max(0, bonus); }
    void SetTagFloatBonus(float bonus) { state_.tagFloatBonus = std::max(0.f, bonus); }
    void AppendProjectileRules(GameplayEvent& event);
    void RecalculateWeightAttackBonus();
    bool IsWeightAttackDirty() const { return state_.weightAttackDirty; }

    std::int32_t CurrentLifestealStack() const;
    float TemporaryWeight() const { return state_.temporaryWeightBonus; }
    // What the mana of one fight raises; None for most kinds.
    EUnitProperty RoundPercentProperty() const;

    // ---- orbits
    bool IsOrbitKind() const { return Config.SendsBulletsRound(); }
    std::int32_t OrbitTrackCount() const;
    // The first track runs at the attack range, and each further one a cell inside, as far as there is room.
    static float TrackRadius(float attackRange, std::int32_t trackCount, std::int32_t trackIndex);
    void FireOrbitBullets();

private:
    // All that starts anew with each activation.
    struct State {
        std::int32_t currentMana = 0;
        // The least mana since the fight began.
        std::int32_t roundManaBaseline = 0;
        std::int32_t lastManaThresholdStep = 0;
        std::int32_t tagIntegerBonus = 0;
        std::int64_t overhealAccumulator = 0;
        float temporaryWeightBonus = 0, tagFloatBonus = 0;
        bool roundBonusActive = false, weightDamageArmed = false, weightAttackDirty = false;
    };
    struct OrbitBullet {
        std::shared_ptr<ManaOrbitRuntimeEffect> effect;
        std::uint64_t rental = 0;

        bool IsCircling() const { return effect->RentalVersion() == rental && effect->IsCircling(); }
    };

    void OnActivate() override;
    void OnDeactivate() override;
    std::string_view RuleId() const;
    void OnEnemyKilled(EnemyBase* enemy, std::int32_t killerEntityId);
    void OnOverheal(std::int32_t amount);
    void RestartRoundBonus(bool isInCombat);
    void RecalculateRoundPercentBonus();
    void ApplyHeavyManaThresholdProgress();
    std::string TemporaryWeightSourceKey() const { return "Combat.HeavyMana." + std::to_string(OwnerId); }
    void RemoveTemporaryWeight();

    void ActivateOrbit();
    void DeactivateOrbit();
    void SpawnOrbitBullet(std::int32_t trackIndex, float targetAngle, Vector3 origin, Transform* center);

    ManaMechanicRuntimeService& service_;
    State state_;
    std::shared_ptr<IAttackSolver> orbitAttackSolver_;
    // The bullets of each track, the latest last. Those that have ended are dropped when the next one comes.
    std::vector<std::deque<OrbitBullet>> tracks_;
};

}  // namespace game
