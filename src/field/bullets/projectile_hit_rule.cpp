#include "field/bullets/projectile_hit_rule.h"

#include "field/entities/tower_base.h"

namespace game {
namespace {

ProjectileHitRuleSpec WithSourceStatuses(ProjectileHitRuleSpec rule) {
    if (!rule.ProjectileStatuses && rule.SourceTower)
        rule.ProjectileStatuses = rule.SourceTower->ProjectileStatuses();
    return rule;
}

}  // namespace

std::optional<ProjectileHitRuleStage> ProjectileHitRuleCollection::GetExecutionStage(
    ProjectileHitRuleType type) {
    using enum ProjectileHitRuleType;
    using Stage = ProjectileHitRuleStage;
    switch (type) {
        case CriticalOnFrozen:
        case GainManaOnSheepHit: return Stage::PreCritical;

        case ReplaceDamagePerPoisonStack:
        case PercentDamageOnPoison:
        case PercentDamageOnFrozen:
        case PercentDamageOnPiercedFrozen:
        case ExecuteByChance:
        case ExecuteOnCriticalByChance:
        case HealSourceOnCritical:
        case ArmorSourceOnCritical:
        case PersistentCriticalDamageGrowth:
        case LifeSteal:
        case SheepTransform:
        case DamageOnSheep:
        case BombSheepTransform:
        case WeightBonusDamage:
        case FrozenFogOnKill:
        case PoisonRemainingDamageOnHit:
        case BurstRedArrowExplosionOnHit:
        case FieldSeedFruitDamageOnHit:
        case CurrentHealthPercentDamage:
        case FrozenWoundBonusDamage:
        case SpikeSnapshotDamage:
        case PercentDamageOnFrozenBySourceArmor:
        case BlastPiercerExplosionOnHit:
        case VeskBeamFreezeAndGrowDamage:
        case FrozenDamageByWeight:
        case PoisonDamageByWeight:
        case FrozenWoundPercentBonus:
        case LuckyBallExecuteByChance:
        case SkillBondSpikeWave:
        case ExecuteOnFrozenByChance:
        case PercentDamageOnFrozenByPenetration: return Stage::PostCritical;

        case PoisonBySourceArmor:
        case FrozenBySourceArmor:
        case PoisonStacksByWeight:
        case FrozenByHitChance: return Stage::DynamicStatus;
        case WoundOnHit: return Stage::Wound;
        case BlightedManaSettlement: return Stage::BlightedMana;
        case FinalDamageRange: return Stage::FinalDamage;
        case RoundCriticalDamageGrowth: return Stage::AfterDamage;

        case PlagueFogOnFirstHit:
        case AcidPoolOnFirstHit:
        case ToxicAcidPoolOnFirstHit:
        case LavaPoolOnFirstHit:
        case PoisonFogOnFirstHit:
        case ExplosiveGunpowderOnFirstHit:
        case BurstfrostExplosionOnFirstHit:
        case SlowDownFogOnFirstHit:
        case ExplosionAndWoundOnFirstHit:
        case AttractImpulseOnFirstHit:
        case VoidMatterExplosionOnFirstHit:
        case PyroExplosionOnFirstHit:
        case PlaceSeedOnFirstHit:
        case FissionSplitOnFirstHit:
        case ExplosionKnockbackOnFirstHit:
        case ContagionOnFirstHit:
        case FrozenFogOnEnd:
        case ActivateSeedsOnFirstHit:
        case ExplosiveRocketSplitOnFirstHit:
        case CoinExplosionOnFirstHit:
        case BlastCrystalExplosionOnFirstHit:
        case PlaceSeedOnFinalHit:
        case CrimsonDetonatorExplosionOnFirstHit:
        case ObliteratorBlackHoleOnFirstHit:
        case BlackHoleMakerOnFinalHit:
        case SanguineMistExplosionOnFirstHit:
        case FrozenFogOnFirstHit: return std::nullopt;
    }
    ThrowOutOfRange("type", "命中规则尚未声明执行阶段。");
}

ProjectileHitRuleSpec ProjectileHitRuleCollection::StageView::Item(std::int32_t index) const {
    return owner_.Item(indices_.at(static_cast<std::size_t>(index)));
}

ProjectileHitRuleSpec ProjectileHitRuleCollection::Item(std::int32_t index) const {
    return rules_.at(static_cast<std::size_t>(index));
}

void ProjectileHitRuleCollection::Add(const ProjectileHitRuleSpec& rule) {
    const std::optional<ProjectileHitRuleStage> stage = GetExecutionStage(rule.Type);
    if (stage) stageIndices_[static_cast<std::size_t>(*stage)].push_back(Count());
    if (rule.Type == ProjectileHitRuleType::LifeSteal)
        stageIndices_[static_cast<std::size_t>(ProjectileHitRuleStage::LifeSteal)].push_back(Count());
    rules_.push_back(WithSourceStatuses(rule));
}

void ProjectileHitRuleCollection::RemoveAt(std::int32_t index) {
    if (index < 0 || index >= Count()) ThrowOutOfRange("index");
    rules_.erase(rules_.begin() + index);
    for (std::vector<std::int32_t>& indices : stageIndices_) {
        std::erase(indices, index);
        for (std::int32_t& later : indices)
            if (later > index) --later;
    }
}

void ProjectileHitRuleCollection::Clear() {
    if (rules_.empty()) return;
    rules_.clear();
    for (std::vector<std::int32_t>& indices : stageIndices_) indices.clear();
}

ProjectileHitRuleWriter* ProjectileHitRuleWriter::Of(const GameplayEvent& event) {
    return dynamic_cast<ProjectileHitRuleWriter*>(event.projectileRules);
}

ProjectileHitRuleSpec ProjectileHitRuleWriter::GetRule(std::int32_t index) const {
    return rules_.at(static_cast<std::size_t>(index));
}

void ProjectileHitRuleWriter::Add(const ProjectileHitRuleSpec& rule) {
    rules_.push_back(WithSourceStatuses(rule));
}

void ProjectileHitRuleWriter::Replace(std::int32_t index, const ProjectileHitRuleSpec& rule) {
    rules_.at(static_cast<std::size_t>(index)) = WithSourceStatuses(rule);
}

}  // namespace game
