/*
 * Turns a percentage of health into a single hit and commits it through HostDamageCommit. A target
 * that is missing, dead or not damageable is left alone.
 */
#include "mechanics/weight/durability_decay.h"

#include "combat/statuses/host_damage_commit.h"
#include "engine/base/numbers.h"
#include "field/entities/gene_base.h"

#include <cmath>

namespace game {

void DurabilityDecay::Apply(SceneObject* target, SceneObject* source, float lossPercent) {
    IDamageable* unit = target ? target->TryGet<IDamageable>() : nullptr;
    if (!unit || unit->IsDead() || lossPercent <= 0) return;
    // The larger of maximum and current health counts: 300 of 200 at 5 percent loses 15.
    const float loss = static_cast<float>(std::max({unit->MaxHp(), unit->Hp(), 1})) * lossPercent * 0.01f;
    const GeneBase* gene = source ? source->TryGet<GeneBase>() : nullptr;

    DamageInfo hit;
    // NaN and infinity can't be rounded to an int, so they cost 1.
    hit.damage = std::isfinite(loss) ? std::max(1, RoundToInt(loss)) : 1;
    hit.sourceKind = DamageSourceKind::Skill;
    hit.sourceID = gene && gene->GetEntityData() ? gene->GetEntityData()->ID : "DurabilityDecay";
    hit.sourceObj = source;
    hit.targetObj = hit.hitObj = target;
    hit.hitPosition = target->Transform().Position();
    hit.ignoreArmor = true;
    HostDamageCommit::CommitDamage(unit, hit);
}

}  // namespace game
