/*
 * Finds the one row that says what a type of hit rule does, and runs the rules of a bullet's first
 * hit and of its end. The table is gathered, sorted and checked on first use. Each rule that is
 * due is taken off the bullet and then run, so it works once.
 */
#include "field/bullets/hit_rules.h"

#include "engine/base/enumerators.h"
#include "field/entities/tower_base.h"

namespace game {
namespace {

using Rule = ProjectileHitRuleSpec;
using Stage = ProjectileHitRuleStage;

std::vector<HitRule> RowsByType() {
    std::vector<HitRule> rows;
    for (const auto part : {HitRule::OfDamage(), HitRule::OfAreas(), HitRule::OfField()})
        rows.insert(rows.end(), part.begin(), part.end());
    // Of uses the type's number as an index, which holds only if the rows are sorted and each type
    // below Count has exactly one. A missing or doubled row therefore throws when the table is
    // first built.
    std::ranges::sort(rows, {}, &HitRule::type);
    for (std::size_t i = 0; i < static_cast<std::size_t>(ProjectileHitRuleType::Count); ++i) {
        const auto type = static_cast<ProjectileHitRuleType>(i);
        if (std::ranges::count(rows, type, &HitRule::type) != 1)
            ThrowInvalidOperation(Format("The hit rule {0} has no row, or two.", EnumeratorName(type)));
    }
    return rows;
}

// Running a rule may add rules or end the bullet.
template <class IsDue>
void Consume(HitRuleRun run, IsDue isDue) {
    ProjectileHitRuleCollection& rules = run.bullet.HitRules;
    // The count is read afresh on each turn, since a rule may add others; those that are due run
    // in this same pass. After a removal the index stays, as another rule may now stand there.
    for (std::int32_t index = 0; index < rules.Count();) {
        const HitRule& row = HitRule::Of(rules.begin()[index].Type);
        if (!isDue(row.when)) {
            ++index;
            continue;
        }
        // A copy, because the entry is gone before the rule runs. Removing it first also keeps a
        // rule that ends the bullet from being met again.
        const Rule rule = rules.Item(index);
        rules.RemoveAt(index);
        row.run(run, rule);
    }
}

}  // namespace

TowerBase* HitRuleRun::TowerOf(const Rule& rule) const {
    return rule.SourceTower ? rule.SourceTower.Get() : bullet.Refs.SourceTower.Get();
}

SceneObject* HitRuleRun::SourceOf(const Rule& rule) const {
    const TowerBase* tower = TowerOf(rule);
    return tower ? &tower->Object() : bullet.Refs.SourceObject.Get();
}

Vector3 HitRuleRun::Position() const {
    return {hit.HitPosition.XY(), bullet.Visual.WorldZ};
}

Vector3 HitRuleRun::TargetCenter() const {
    if (!hit.TargetObject || !hit.TargetObject->IsActive()) return Position();
    return {hit.TargetObject->Transform().Position().XY(), bullet.Visual.WorldZ};
}

const HitRule& HitRule::Of(ProjectileHitRuleType type) {
    static const std::vector<HitRule> rows = RowsByType();
    return rows.at(static_cast<std::size_t>(type));
}

void TriggerProjectileLifecycleHitRules(const CombatHostServices& services, BulletRuntime& bullet,
                                        const BulletHitContext& hit, BulletWorld& world, bool isRefused) {
    if (bullet.HitRules.Count() > 0)
        Consume({services, bullet, world, hit}, [&](Stage when) {
            // A refused hit leaves the FirstHarm rules on the bullet, to wait for a later hit.
            return when == Stage::FirstHit || (when == Stage::FirstHarm && !isRefused);
        });
}

void TriggerProjectileLifecycleEndRules(const CombatHostServices& services, BulletRuntime& bullet,
                                        const BulletHitContext& end, BulletWorld& world) {
    if (bullet.HitRules.Count() > 0)
        Consume({services, bullet, world, end}, [](Stage when) { return when == Stage::End; });
}

}  // namespace game
