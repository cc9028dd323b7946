// What sheep are good for: extra damage, the growth of towers, and lanolin.

#include "catalog/damage/damage_int_math.h"
#include "combat/unit_state/persistence/progress_arithmetic.h"
#include "combat/unit_state/state/unit_facts.h"
#include "engine/base/scratch_list.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/sheep_runtime_service.h"

namespace game {
namespace {

// The instance key and content id keep a tower's own growth and the growth from its tag under
// separate identities. A growth of zero leaves no source behind.
void Grow(UnitState& state, std::string_view instance, std::string_view contentId, float attack) {
    if (attack == 0) return;
    const auto identity = AttributeSourceIdentity::Create({.ruleId = "Growth.Sheep",
                                                           .instanceKey = instance,
                                                           .originalUnit = state.Id(),
                                                           .runSourceId = {},
                                                           .contentId = contentId,
                                                           .contentVersion = "1"});
    state.AddPersistentAttributeSource(identity, EUnitProperty::Atk, EPropertyBonusType::AddValue, attack);
}

}  // namespace

// Deals only what the multiplier adds to the first hit: at 1.5 a hit of 40 is followed by one of
// 20. A multiplier of 1 or less adds nothing and never weakens the first hit. Without a source
// tower, the first hit's own source is used.
void SheepDamageService::Apply(EnemyBase* enemy, const DamageInfo& sourceDamage, TowerBase* sourceTower,
                               float multiplier) {
    if (multiplier <= 1 || !runtime_.IsInPlay(enemy) || !runtime_.IsSheep(enemy)) return;
    DamageInfo extra;
    extra.damage =
        DamageIntMath::RoundToDamageInt((static_cast<double>(multiplier) - 1) * sourceDamage.damage);
    // A small bonus can round to nothing: 1.01 on a hit of 40 gives 0.4, and no second hit is
    // dealt.
    if (extra.damage < 1) return;
    extra.CriHitDamage = 1;
    extra.sourceID = BombSheepSnapshot::ResolveSheepSourceId(sourceTower, sourceDamage.sourceID);
    extra.sourceObj = sourceTower ? &sourceTower->Object() : sourceDamage.sourceObj.Get();
    extra.sourceTower = sourceTower;
    extra.isDotDamage = true;
    enemy->TakeCombatDamageWithResult(extra);
}

// ---- growth

bool SheepKillGrowthService::Registration::IsCurrent() const {
    // False for a blank registration, and once the tower has another entity or unit state. The
    // tower's state is checked first, because a missing state and an expired one would otherwise
    // compare equal as null. When this holds, State can be locked.
    return Tower && Entity.IsValid() && Tower->CombatEntity() == Entity && Tower->UnitState() &&
           Tower->BoundUnitState() == State.lock();
}

// A new or outdated entry starts over with both growths at zero; a current one keeps the growth
// that isn't being set. Setting 2 as the base and then 1 for the tag leaves 2 and 1.
bool SheepKillGrowthService::Set(TowerBase* tower, float growth, bool isTag) {
    if (!runtime_.IsInPlay(tower) || !tower->UnitState()) return false;
    Registration& registration = registrations_[tower->Object().InstanceId()];
    if (!registration.IsCurrent()) registration = {tower, tower->BoundUnitState(), tower->CombatEntity()};
    (isTag ? registration.TagGrowth : registration.BaseGrowth) = growth;
    return true;
}

// A tower that grows tells listeners, which may change the registrations.
void SheepKillGrowthService::NotifySheepKilled() {
    ScratchList<std::int32_t> towers;
    for (const auto& [objectId, registration] : registrations_) towers->push_back(objectId);
    for (const std::int32_t objectId : towers) {
        // Looked up afresh for each tower, since an earlier one's growth may have removed it or
        // ended the fight.
        const Registration* found = runtime_.IsActive() ? registrations_.Find(objectId) : nullptr;
        if (!found || !found->IsCurrent()) continue;
        // A copy, because the first growth may change the map and leave the found pointer
        // dangling. The shared state likewise stays alive through both steps.
        const Registration registration = *found;
        const std::shared_ptr<UnitState> state = registration.State.lock();
        Grow(*state, "Base", "M_ShepherdsWhisper", registration.BaseGrowth);
        // The first growth may have cost the tower its unit, so the tag's share is given only if
        // the registration still holds.
        if (registration.IsCurrent())
            Grow(*state, "Tag", "Tag.SheepKillAttackGrowth", registration.TagGrowth);
    }
}

// ---- lanolin

void LanolinVialService::Register(GeneBase* gene, const LanolinVialConfiguration& configuration) {
    // Registering again replaces the configuration but not what was earned, which is in the unit's
    // state.
    if (gene) registrations_[gene->Object().InstanceId()] = {gene, gene->CombatEntity(), configuration};
}

const LanolinVialService::Registration* LanolinVialService::TryGet(std::int32_t objectId) const {
    const Registration* vial = registrations_.Find(objectId);
    const bool isCurrent = vial && vial->Gene && vial->Entity.IsValid() &&
                           vial->Gene->CombatEntity() == vial->Entity && vial->Gene->UnitState();
    return isCurrent ? vial : nullptr;
}

// The step works on copies of both numbers, which are then written back together. A vial that is
// no longer current is skipped.
void LanolinVialService::Advance(std::int32_t objectId, Step step) const {
    const Registration* vial = TryGet(objectId);
    if (!vial) return;
    const std::shared_ptr<UnitState> state = vial->Gene->BoundUnitState();
    std::int32_t progress = state->LanolinVialSheepKillProgress(), armor = state->LanolinVialBonusArmor();
    step(progress, armor, vial->Configuration.sheepKillThreshold, vial->Configuration.armorPerThreshold);
    state->SetLanolinVialSheepKillProgress(progress);
    state->SetLanolinVialBonusArmor(armor);
}

// Counts no death. The gene must be registered before this, or nothing happens.
void LanolinVialService::NotifyGeneRestored(GeneBase* gene) {
    if (gene) Advance(gene->Object().InstanceId(), LanolinProgress::Normalize);
}

void LanolinVialService::NotifySheepKilled() {
    // The ids are copied first, so the map isn't being walked while states change.
    ScratchList<std::int32_t> vials;
    for (const auto& [objectId, registration] : registrations_) vials->push_back(objectId);
    for (const std::int32_t objectId : vials) Advance(objectId, LanolinProgress::AddKill);
}

// For a vial the fallback is ignored: its base armor is joined with what it has earned, and a
// negative bonus counts as zero. A negative fallback also becomes zero.
std::int32_t LanolinVialService::ResolveCombatStartArmor(const SceneObject* owner,
                                                         std::int32_t fallback) const {
    const Registration* vial = owner ? TryGet(owner->InstanceId()) : nullptr;
    if (!vial) return std::max(0, fallback);
    return LanolinProgress::AddArmor(vial->Configuration.baseArmor,
                                     std::max(0, vial->Gene->UnitState()->LanolinVialBonusArmor()));
}

}  // namespace game
