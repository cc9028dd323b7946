#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "combat/ability_system/events/gameplay_event.h"
#include "core/prelude.h"
#include "engine/base/ref.h"

#include <array>
#include <limits>
#include <optional>
#include <vector>

namespace game {

class ProjectileStatusService;
class TowerBase;

// When a rule runs within one hit on an enemy, in this order.
enum class ProjectileHitRuleStage : std::int32_t {
    PreCritical,
    PostCritical,
    DynamicStatus,
    Wound,
    BlightedMana,
    FinalDamage,
    AfterDamage,
    LifeSteal,  // Within PostCritical, where the first rule of life steal stands.
    Count
};

// Those named for the first hit, the final hit or the end have no stage: they run once, in the bullet's hit
// or end lifecycle.
enum class ProjectileHitRuleType : std::uint8_t {
    CriticalOnFrozen,
    ReplaceDamagePerPoisonStack,
    PercentDamageOnPoison,
    PercentDamageOnFrozen,
    PercentDamageOnPiercedFrozen,
    ExecuteByChance,
    ExecuteOnCriticalByChance,
    HealSourceOnCritical,
    ArmorSourceOnCritical,
    PersistentCriticalDamageGrowth,
    RoundCriticalDamageGrowth,
    PlagueFogOnFirstHit,
    AcidPoolOnFirstHit,
    ToxicAcidPoolOnFirstHit,
    LavaPoolOnFirstHit,
    LifeSteal,
    PoisonFogOnFirstHit,
    ExplosiveGunpowderOnFirstHit,
    BurstfrostExplosionOnFirstHit,
    SlowDownFogOnFirstHit,
    ExplosionAndWoundOnFirstHit,
    AttractImpulseOnFirstHit,
    VoidMatterExplosionOnFirstHit,
    PyroExplosionOnFirstHit,
    PlaceSeedOnFirstHit,
    PoisonBySourceArmor,
    FrozenBySourceArmor,
    FissionSplitOnFirstHit,
    SheepTransform,
    DamageOnSheep,
    BombSheepTransform,
    GainManaOnSheepHit,
    WeightBonusDamage,
    BlightedManaSettlement,
    ExplosionKnockbackOnFirstHit,
    ContagionOnFirstHit,
    FrozenFogOnKill,
    FrozenFogOnEnd,
    PoisonRemainingDamageOnHit,
    BurstRedArrowExplosionOnHit,
    ActivateSeedsOnFirstHit,
    ExplosiveRocketSplitOnFirstHit,
    FieldSeedFruitDamageOnHit,
    CoinExplosionOnFirstHit,
    CurrentHealthPercentDamage,
    FrozenWoundBonusDamage,
    SpikeSnapshotDamage,
    PercentDamageOnFrozenBySourceArmor,
    BlastCrystalExplosionOnFirstHit,
    PlaceSeedOnFinalHit,
    BlastPiercerExplosionOnHit,
    CrimsonDetonatorExplosionOnFirstHit,
    ObliteratorBlackHoleOnFirstHit,
    BlackHoleMakerOnFinalHit,
    VeskBeamFreezeAndGrowDamage,
    FrozenDamageByWeight,
    PoisonDamageByWeight,
    PoisonStacksByWeight,
    FrozenByHitChance,
    FrozenWoundPercentBonus,
    SanguineMistExplosionOnFirstHit,
    WoundOnHit,
    FinalDamageRange,
    LuckyBallExecuteByChance,
    SkillBondSpikeWave,
    ExecuteOnFrozenByChance,
    FrozenFogOnFirstHit,
    PercentDamageOnFrozenByPenetration,
};

// One thing that a hit does, with its numbers. What they mean depends on the type.
struct ProjectileHitRuleSpec {
    ProjectileHitRuleType Type{};
    float Magnitude = 0;           // A percent, chance, multiplier or radius.
    std::int32_t Value = 0;        // Flat damage, stacks, healing, mana or a minimum.
    std::int32_t Requirement = 0;  // A threshold, divisor or maximum.
    std::int32_t Count = 0;
    Ref<TowerBase> SourceTower;
    GameplaySource Source;
    // Writes the statuses of the areas that the rule spawns. Left open, it becomes the source tower's when
    // the rule is added to a writer or a bullet.
    ProjectileStatusService* ProjectileStatuses = nullptr;
    float Duration = 0;
    float TickInterval = 0;
    float SecondaryMagnitude = 0;
    std::int32_t PoisonStacksPerExtraPool = 0;
    std::int32_t ExtraPoolsPerStep = 0;
    std::int32_t MaxExtraPools = std::numeric_limits<std::int32_t>::max();
};

// The rules of one bullet in the order of adding, with an index list for each stage. Rules are handed out as
// copies, because running one may add or remove others.
class ProjectileHitRuleCollection {
public:
    class StageView {
    public:
        StageView(const ProjectileHitRuleCollection& owner, ProjectileHitRuleStage stage)
            : owner_(owner), indices_(owner.stageIndices_[static_cast<std::size_t>(stage)]) {}
        std::int32_t Count() const { return static_cast<std::int32_t>(indices_.size()); }
        ProjectileHitRuleSpec Item(std::int32_t index) const;

    private:
        const ProjectileHitRuleCollection& owner_;
        const std::vector<std::int32_t>& indices_;
    };

    // Nothing for the rules of the hit and end lifecycles.
    static std::optional<ProjectileHitRuleStage> GetExecutionStage(ProjectileHitRuleType type);

    std::int32_t Count() const { return static_cast<std::int32_t>(rules_.size()); }
    ProjectileHitRuleSpec Item(std::int32_t index) const;
    StageView GetStage(ProjectileHitRuleStage stage) const { return {*this, stage}; }
    auto begin() const { return rules_.begin(); }
    auto end() const { return rules_.end(); }

    void Add(const ProjectileHitRuleSpec& rule);
    void RemoveAt(std::int32_t index);
    // Keeps the memory for the bullet's next life.
    void Clear();

private:
    std::vector<ProjectileHitRuleSpec> rules_;
    std::array<std::vector<std::int32_t>, static_cast<std::size_t>(ProjectileHitRuleStage::Count)>
        stageIndices_;
};

// Lets those who build a shot add to its rules. It lives on the stack for one building step.
class ProjectileHitRuleWriter final : public IProjectileRuleWriter {
public:
    explicit ProjectileHitRuleWriter(std::vector<ProjectileHitRuleSpec>& rules) : rules_(rules) {}
    // The writer of a ProjectileBuilding event; null for any other event.
    static ProjectileHitRuleWriter* Of(const GameplayEvent& event);

    std::int32_t Count() const { return static_cast<std::int32_t>(rules_.size()); }
    ProjectileHitRuleSpec GetRule(std::int32_t index) const;
    void Add(const ProjectileHitRuleSpec& rule);
    void Replace(std::int32_t index, const ProjectileHitRuleSpec& rule);

private:
    std::vector<ProjectileHitRuleSpec>& rules_;
};

}  // namespace game
