// The bonds of fruits, first aid, and the skills that deal in coins and weight.

#include "mechanics/links/connector_runtime_service.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_visual_effects.h"
#include "skills/catalogue/shared_skills.h"

namespace game {

using namespace skill_kit;

namespace {

constexpr Bond kFruitAid{"B_FruitAid"}, kLinkedAid{"B_LinkedAid"}, kTrashBomb{"B_TrashBomb"};
constexpr Bond kAlmsTrade{"B_AlmsTrade"}, kGildedTuning{"B_GildedTuning"}, kMassLock{"B_MassLock"};

OrderedSet<std::int32_t> ethyleneEnhancedFruitRuntimeIds;
OrderedSet<Ref<SceneObject>> massLockTargets;

bool IsLinkedAidConnector(ILinkable* unit) {
    const auto* item = dynamic_cast<FieldItem*>(unit);
    return item && (item->HasTag(EItemTag::Connect) || ConnectorRules::IsConnectorGeneId(item->ContentId()));
}

// Each unit is healed once in a cast. True when its health has risen.
bool HealOnce(ILinkable* unit, std::vector<ILinkable*>& healed, std::optional<float> share) {
    auto* item = dynamic_cast<FieldItem*>(unit);
    if (!item || std::ranges::count(healed, unit) > 0) return false;
    healed.push_back(unit);
    if (!share) return HealFully(*item);
    return !item->IsDead() && item->Hp() < item->MaxHp() &&
           item->RecoverHpWithResult(Count(static_cast<float>(item->MaxHp()) * *share)).AppliedHealing > 0;
}

}  // namespace

void skill_kit::ClearMarksOfCombat() {
    ethyleneEnhancedFruitRuntimeIds.clear();
    massLockTargets.clear();
}

void SkillBondCombatEffects::MarkEthyleneEnhancedFruit(std::int32_t seedRuntimeId) {
    if (seedRuntimeId > 0 && kFruitAid) ethyleneEnhancedFruitRuntimeIds.Add(seedRuntimeId);
}

std::int32_t SkillBondCombatEffects::GetFruitAidRecoveryAmount(const DamageInfo* info, bool enhancedFruit) {
    const bool heals = info && enhancedFruit && kFruitAid &&
                       ethyleneEnhancedFruitRuntimeIds.Contains(info->sourceSeedRuntimeId);
    return heals ? kFruitAid.Whole(0, 1) : 0;
}

bool SkillBondCombatEffects::OnFirstAidKitApplied(ILinkable* source, std::vector<ILinkable*>* healedTargets,
                                                  bool* appliedEffect) {
    if (appliedEffect) *appliedEffect = false;
    if (!kLinkedAid || !IsLinkedAidConnector(source)) return false;
    std::vector<ILinkable*> own;
    std::vector<ILinkable*>& healed = healedTargets ? *healedTargets : own;
    bool hasHealed = HealOnce(source, healed, {});

    // The network is walked before anything more is healed, as healing may change the links.
    const float share = kLinkedAid.Share(0, 30);
    std::vector<ILinkable*> connectors{source};
    std::vector<Ref<FieldItem>> linked;
    for (std::size_t next = 0; share > 0 && next < connectors.size(); ++next)
        for (const auto& link : connectors[next]->GetLinks()) {
            if (!IsLinkedAidConnector(link.Get()))
                linked.emplace_back(dynamic_cast<FieldItem*>(link.Get()));
            else if (std::ranges::count(connectors, link.Get()) == 0)
                connectors.push_back(link.Get());
        }
    for (const Ref<FieldItem>& item : linked)
        if (HealOnce(item.Get(), healed, share)) hasHealed = true;
    if (appliedEffect) *appliedEffect = hasHealed;
    return true;
}

void SkillBondCombatEffects::OnTrashCanExpired(Transform* trashCan) {
    auto* energy = Owned<Skill_BackupEnergy>("S_BackupEnergy");
    if (!trashCan || !energy || !kTrashBomb) return;
    SkillBondVisualEffects::PlayTrashBomb(trashCan->Position());
    energy->ExecuteAtRadius(trashCan, kTrashBomb.Number(0, 2));
}

void SkillBondCombatEffects::OnGreedyHandApplied(std::int32_t affectedItemCount) {
    if (auto* box = Owned<Skill_AlmsBox>("S_AlmsBox"); box && kAlmsTrade)
        box->AddBondSaleCount(affectedItemCount * kAlmsTrade.Whole(0, 1));
}

void SkillBondCombatEffects::OnGoldIngotApplied(TowerBase* tower) {
    if (tower && kGildedTuning)
        tower->SetReward(tower->Reward() + static_cast<float>(kGildedTuning.Whole(0, 3)));
}

void SkillBondCombatEffects::OnCementBucketApplied(SceneObject* target, UnitState* state,
                                                   bool grantMassLockBonus) {
    if (!target || !state || !kMassLock || !Helpers::IsInCombat()) return;
    massLockTargets.Add(Ref(target));
    if (auto* bob = Owned<Skill_PlumbBob>("S_PlumbBob"))
        bob->ApplyMassLockBonus(target, state, grantMassLockBonus);
}

void SkillBondCombatEffects::CopyMassLockTargets(std::vector<Ref<SceneObject>>& results) {
    results.clear();
    for (const Ref<SceneObject>& target : massLockTargets)
        if (target && kMassLock) results.push_back(target);
}

bool SkillBondCombatEffects::IsMassLockTarget(SceneObject* target) {
    return target && kMassLock && massLockTargets.Contains(Ref(target));
}

}  // namespace game
