#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "combat/ability_system/events/gameplay_event.h"
#include "core/prelude.h"
#include "core/vocabulary/damage_type.h"
#include "engine/base/ref.h"

#include <array>
#include <limits>
#include <vector>

namespace game {

class ProjectileStatusService;
class TowerBase;

// When a rule runs. The first ones are the steps of each hit on an enemy, in this order. The others run once
// in a bullet's life, whatever it hits.
enum class ProjectileHitRuleStage : std::uint8_t {
    PreCritical,
    PostCritical,
    DynamicStatus,
    Wound,
    BlightedMana,
    FinalDamage,
    AfterDamage,
    LifeSteal,  // Within PostCritical, where the first rule of life steal stands.
    FirstHit,
    FirstHarm,  // The first hit that isn't refused.
    End,        // With a final hit.
    Count
};

// What each does, and when, is a row of hit_rules.h.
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
    Count
};

// One thing that a hit does, with its numbers; each type reads some of them. Chances and percents are in
// percent, times in seconds.
struct ProjectileHitRuleSpec {
    ProjectileHitRuleType Type{};
    float Radius = 0;
    float Chance = 0;
    float Percent = 0;  // Of the damage: what is added to it, or what something else gets of it.
    float MostPercent = 0;
    float Factor = 0;    // What a thing multiplies by, or what each unit of what is counted adds.
    float Strength = 0;  // Of a pull or a push.
    std::int32_t Damage = 0;
    std::int32_t MostDamage = 0;
    std::int32_t TickDamage = 0;
    std::int32_t Stacks = 0;       // Of the status that it brings.
    std::int32_t Amount = 0;       // Of life steal, health, armor or mana for the tower.
    std::int32_t Requirement = 0;  // How much of a thing is needed, or makes one step.
    std::int32_t Count = 0;        // How many things it makes.
    Ref<TowerBase> SourceTower;
    GameplaySource Source;
    // Writes the statuses of the areas that the rule spawns. Left open, it becomes the source tower's when
    // the rule is added to a writer or a bullet.
    ProjectileStatusService* ProjectileStatuses = nullptr;
    float Duration = 0;
    float TickInterval = 0;
    float WeightStep = 0;
    bool IsGreater = false;  // Of the greater kind: gory contagion, greater fruit.

    // ---- pools of acid
    std::int32_t PoisonStacksPerExtraPool = 0;
    std::int32_t ExtraPoolsPerStep = 0;
    std::int32_t MaxExtraPools = std::numeric_limits<std::int32_t>::max();
    // ---- bomb sheep
    float InfectChance = 0;
    game::DamageType DamageType = game::DamageType::Normal;
    // ---- blighted mana
    std::int32_t GeneObjectId = 0;
    std::int32_t AttackSerial = 0;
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
