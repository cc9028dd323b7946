// How dynamic genes answer what happens in a run, and what grows from it.
#include "combat/content/genes/gene_rules.h"
#include "combat/content/rules/lifesteal_stack_limit.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/combination_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_records.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/destroyed_item_weight_growth_service.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "save/save_manager.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/skill_utils.h"

namespace game {

namespace {

using enum DynamicGeneKind;
using LinkPtr = DynamicGeneRuntimeService::LinkPtr;

// The cap is applied before the skill bonus, so the bonus can lift the result above maximumArmor:
// 24 armor with a cap of 20 and a bonus of 0.5 becomes 20, then 30.
std::int32_t CoinAmuletArmor(const RoundRewardGeneConfiguration& rule) {
    std::int32_t armor = MultiplySaturating(
        WholeSteps(VirtualCoinManager::EffectiveCoin(), rule.coinsPerArmorStep), rule.armorPerCoinStep);
    if (rule.hasArmorCap) armor = std::min(armor, rule.maximumArmor);
    // The bonus is a fraction on top of 1. Without one the integer is returned as it is, since a
    // trip through float would lose exact values above 2^24.
    const float bonus = Skill_GoldenArmor::GlobalCoinAmuletArmorBonus;
    return bonus > 0 ? RoundToInt((bonus + 1) * static_cast<float>(armor)) : armor;
}

// Works from the weight recorded for the start of combat, not from a live total. A weight of 50 at
// 30 percent is 15, a skill bonus of 0.25 makes it 18.75, and the floor gives 18.
std::int32_t TemperedGlassArmor(const RoundRewardGeneConfiguration& rule) {
    return FloorToInt(WeightManager::GetCombatStartTotalWeightSnapshot() * rule.weightToArmorPercent * 0.01f *
                      (1 + Skill_BulletproofChip::GlobalTemperedGlassArmorBonus));
}

// The application count multiplies the armor after any cap of the rule, so a gene that applies
// twice can grant twice maximumArmor. Zero or negative armor never reaches the host.
void GrantArmor(const DynamicGeneLink& link, std::int32_t armor) {
    if (armor > 0) link.Host->AddArmor(link.Scaled(armor));
}

// The growth is booked under the rule, the logical id of the gene and its content id. The gene is
// dereferenced here, so callers check IsUsable first, which fails when the gene is gone.
void GrowAttack(const DynamicGeneLink& link, float amount, std::string_view ruleId) {
    GeneRuntimeUtility::AddPermanentAttack(link.Tower.Get(), link.Scaled(amount), ruleId,
                                           link.Source->Gene->Persistence()->LogicalId(),
                                           link.Source->ContentId, "1", "Attack");
}

// The raise goes into the host's own reward and nothing here takes it back. The text shows the
// raise, not the new price, and is skipped when there is no text manager.
void GrowSellPrice(const DynamicGeneLink& link) {
    const std::int32_t growth = link.Scaled(link.Source->RoundRewards.sellPriceGrowthPerRound);
    const Vector3 position = link.Host->Transform().Position();
    link.Host->SetReward(link.Host->Reward() + static_cast<float>(growth));
    if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
        texts->ShowStatBuffChange(position, Format(LocalizationKit::GetLocalizedTextOrFallback(
                                                       "FloatingText", "SellPriceGrowth", "出售价格 +{0}"),
                                                   growth));
}

// The stacks of a link after this much mana; `perStep` of them for every `manaPerStep`. A gene that counts
// twice brings them to each shot twice.
std::int32_t StacksAfterMana(DynamicGeneLink& link, std::int32_t mana, std::int32_t manaPerStep,
                             std::int32_t perStep) {
    // Progress keeps the remainder, so mana that misses a step is not lost: with 10 mana per step,
    // two gains of 7 give no step, then one step with 4 left over. Call this once per gain,
    // because each call consumes the mana; the caller limits and stores the returned total.
    const std::int32_t steps = ClampToInt32(link.Progress.Add(mana, manaPerStep));
    return AddSaturating(link.RuntimeStacks, MultiplySaturating(steps, perStep));
}

}  // namespace

// ---- the phases of a round

void DynamicGeneRuntimeService::OnDynamicGeneCombatStart() {
    // The loop runs over a copy because granting armor or mana calls into other systems, and a
    // change to links_ would invalidate a loop over the list itself. The copy also keeps every
    // link alive until its turn, when IsUsable is asked again.
    for (const LinkPtr& link : std::vector(links_)) {
        if (!link->IsUsable()) continue;
        const RoundRewardGeneConfiguration& rule = link->Source->RoundRewards;
        if (link->Is(CoinAmulet)) GrantArmor(*link, CoinAmuletArmor(rule));
        if (link->Is(TemperedGlass)) GrantArmor(*link, TemperedGlassArmor(rule));
        if (!link->Is(CoinCoil)) continue;
        const std::int32_t steps = WholeSteps(VirtualCoinManager::EffectiveCoin(), rule.coinsPerManaStep);
        // A negative manaPerCoinStep counts as zero, so the rule cannot ask for a negative amount
        // through that setting.
        session_.services.ManaResources()->AddMana(
            link->Target(), link->TargetEntity,
            link->Scaled(MultiplySaturating(steps, std::max(0, rule.manaPerCoinStep))));
    }
}

// Growth from leftover phantoms comes first, then the state that belongs to one combat is dropped,
// and last the lasting growth of price and attack is paid to the links.
void DynamicGeneRuntimeService::OnDynamicGeneCombatEnd() {
    // Phantoms that are still there count as expired.
    ApplyPhantomRecyclerGrowth(CountActivePhantoms());
    acidPools_.Clear();
    // DynamicGeneLink::Start restores from these records, so leaving them would hand the stacks of
    // this combat to a link made in the next one.
    for (const auto& [id, source] : sources_) source->SavedBounce.clear();
    // Leftover phantoms feed only the recyclers, not these genes. A partial step is dropped too: 3
    // expiries towards a step of 5 do not carry over to the next combat.
    for (const SourcePtr& weight : SourcesOf(PhantomWeight)) weight->Progress = {};
    for (const SourcePtr& vault : SourcesOf(ColdVault)) {
        // The counter changes before the refresh, in the same order as when a frozen kill adds
        // coins.
        vault->BonusCoin = 0;
        RefreshDynamicGeneCoins(*vault);
    }
    for (const SourcePtr& ingot : SourcesOf(BloodleadIngot)) {
        // The progress, the running total and the booked weight have to go together. If the total
        // stayed, the first overheal step of the next combat would be added on top of the old sum
        // and bring it back.
        ingot->Progress = {};
        ingot->WeightContribution.reset();
        WeightManager::RemoveBonusWeightContribution(ingot->Object(), kBloodleadWeightKey);
    }

    const auto forgetStacks = [](DynamicGeneLink& link) {
        if (!link.Is(BloodWhip) && !link.Is(SagePaddle)) return;
        link.Progress = {};
        link.RuntimeStacks = 0;
    };
    // Suspended links are held apart from links_, and Resume leaves their progress and stacks
    // untouched. Without this pass a link could wake up with the stacks of a finished combat.
    suspendedLinks_.ForEach([&](const LinkPtr& link) { forgetStacks(*link); });
    for (const LinkPtr& link : std::vector(links_)) {
        // This comes before the usability check, so a link whose host is disabled at this moment
        // is reset as well.
        forgetStacks(*link);
        if (!link->IsUsable()) continue;
        if (link->Is(ValuationCube)) GrowSellPrice(*link);
        if (!link->Is(GlassWateringCan)) continue;
        const PlantGeneConfiguration& rule = link->Source->Plant;
        // Reads the armor the host has now, at the end of combat. With 25 armor, a step of 10 and
        // 2 attack per step, the growth is 4 before the application count.
        const auto steps = static_cast<float>(WholeSteps(link->Host->Armor(), rule.armorPerAttackGrowthStep));
        GrowAttack(*link, rule.attackGrowthPerArmorStep * steps, "Growth.GlassWateringCan");
    }
}

void DynamicGeneRuntimeService::OnDynamicGeneShopEntered() {
    // A shop is saved after this, so the towers of one that is restored have grown already.
    if (SaveManager::IsRunBeingRestored()) return;
    for (const LinkPtr& link : std::vector(links_)) {
        if (!link->IsUsable()) continue;
        if (link->Is(BlossomMirror))
            GrowAttack(*link, link->Source->LensConfiguration.attackGrowthPerShopVisit,
                       "Growth.BlossomMirror");
        if (!link->Is(WateringCan)) continue;
        // A tower with the Nature tag grows twice as much: 3 attack per visit becomes 6, and
        // GrowAttack then multiplies by the application count.
        const float thirst = SkillUtils::HasItemTag(link->Tower.Get(), EItemTag::Nature) ? 2 : 1;
        GrowAttack(*link, link->Source->Plant.attackGrowthPerShopVisit * thirst, "Growth.WateringCan");
    }
}

// ---- phantoms

void DynamicGeneRuntimeService::HandleGuardPhantomExpired() {
    ApplyPhantomRecyclerGrowth(1);
    ApplyPhantomWeightGrowth(1);
}

// Works in two stages: first each recycler raises its own total and its links are refreshed, then
// the gains are shown per target. Two recyclers that reach the same tower therefore produce one
// merged number.
void DynamicGeneRuntimeService::ApplyPhantomRecyclerGrowth(std::int32_t expiredPhantomCount) {
    if (expiredPhantomCount < 1) return;
    OrderedMap<Ref<SceneObject>, float> gains;
    for (const SourcePtr& recycler : SourcesOf(PhantomRecycler)) {
        // IsAvailableOnField is looser than IsUsable: it asks neither whether the source was
        // released nor whether the gene component is enabled, so such a recycler still grows.
        UnitState* state = recycler->IsAvailableOnField() ? recycler->Gene->UnitState() : nullptr;
        if (!state || recycler->Guard.attackGrowthPerExpiredPhantom <= 0) continue;
        const std::int32_t growth = PhantomRecyclerGrowthRules::AddExpiredPhantoms(
            state->PhantomRecyclerAttackGrowthBonus(), recycler->Guard.attackGrowthPerExpiredPhantom,
            expiredPhantomCount);
        // An unchanged total leaves nothing to save and no link to refresh.
        if (growth == state->PhantomRecyclerAttackGrowthBonus()) continue;
        recycler->UnsavedGrowth = growth;
        state->SetPhantomRecyclerAttackGrowthBonus(growth);
        for (const LinkPtr& link : LinksOf(*recycler)) {
            // The gain is measured around the refresh instead of being computed from the rule, so
            // it reflects what the link really requested: 12 before and 15 after shows as 3.
            const float before = link->RequestedAttributeMagnitude;
            RefreshDynamicGeneAttribute(*link);
            const float gain = link->RequestedAttributeMagnitude - before;
            if (link->Target() && !ApproximatelyZero(gain)) gains[link->Target()] += gain;
        }
    }

    FloatingTextManager* texts =
        SaveManager::IsRunBeingRestored() ? nullptr : FloatingTextManager::TryGetExisting();
    std::vector<SceneObject*> targets;
    for (const auto& [target, gain] : gains) {
        if (!target) continue;
        targets.push_back(target.Get());
        if (texts && !ApproximatelyZero(gain))
            texts->ShowMergedStatChange(target.Get(), EUnitProperty::Atk, gain);
    }
    // This does not depend on the texts. During a restore the numbers stay hidden, but the changed
    // targets still get a new baseline.
    if (LinkManager* links = LinkManager::TryGetExisting(); links && !targets.empty())
        links->RefreshGameplaySnapshotBaseline(targets);
}

// Many phantoms may expire in one frame, so the file is written from the tick, or when the gene goes.
void DynamicGeneRuntimeService::SaveGrowth(DynamicGeneSource& source) {
    // Taking the value out means that each total is written at most once. UnsavedGrowth holds the
    // whole total, not an increment, so several expiries between two writes need only the last
    // one.
    const std::optional<std::int32_t> growth = std::exchange(source.UnsavedGrowth, std::nullopt);
    if (SaveManager* saves = SaveManager::TryGetExisting(); saves && growth)
        saves->PersistPhantomRecyclerStateToAutoSave(source.Gene.Get(), *growth);
}

// Progress sits on the gene, not on the links, so all its neighbors grow at the same moment. With
// 4 expiries per step and 3 already counted, one more gives a step and leaves 0.
void DynamicGeneRuntimeService::ApplyPhantomWeightGrowth(std::int32_t expiredPhantomCount) {
    for (const SourcePtr& source : SourcesOf(PhantomWeight)) {
        if (!source->IsAvailableOnField()) continue;
        const auto steps =
            source->Progress.Add(expiredPhantomCount, source->Guard.expiredPhantomsPerGrowthStep);
        if (steps < 1) continue;
        // The weight is kept in the host's unit state, so a host without one is passed over. The
        // step is spent even if no neighbor could take it.
        for (const LinkPtr& link : LinksOf(*source))
            if (link->IsUsable() && link->Host->UnitState())
                WeightManager::AddPersistentBonusWeight(
                    link->Target(), link->Host->UnitState(),
                    link->Scaled(source->Guard.neighborWeightPerExpiryStep * static_cast<float>(steps)),
                    link->CreateIdentity("Growth.PhantomWeight", "Weight"));
    }
}

// ---- deaths

void DynamicGeneRuntimeService::OnDynamicGeneEnemyDead(EnemyBase* enemy, const std::string&) {
    for (const SourcePtr& cage : SourcesOf(SoulCage)) {
        // One roll decides for the whole cage, so its usable links all gain armor from a death or
        // none do. The usability check comes first, which spares the shared random source a draw
        // for an idle cage.
        if (!cage->IsUsable() || !Random::Shared().Chance(cage->ArmorHealing.armorGrantChance)) continue;
        for (const LinkPtr& link : LinksOf(*cage)) {
            if (!link->IsUsable()) continue;
            const std::int32_t armor = link->Scaled(cage->ArmorHealing.armorPerKill);
            // Without an effect or an active enemy to start it from, the same armor is granted
            // directly.
            if (cage->SoulCageArmorFx && enemy && enemy->IsActiveAndEnabled())
                link->Host->AddArmorWithFX(armor, enemy, cage->SoulCageArmorFx.Get());
            else
                link->Host->AddArmor(armor);
        }
    }
}

void DynamicGeneRuntimeService::OnDynamicGeneFrozenDeath(EnemyBase* enemy, const std::string&) {
    if (!enemy || !enemy->WasFrozenWhenKilled() || !GeneRuntimeUtility::IsCombatActive()) return;
    // Every usable piercer counts the death, whoever killed the enemy, and the growth goes to the
    // gene's own state instead of its links. Growth tied to the killer is handled in
    // OnDynamicGeneEnemyKilled.
    for (const SourcePtr& piercer : SourcesOf(IcePiercer))
        if (piercer->IsUsable() && piercer->Gene->UnitState())
            piercer->Gene->UnitState()->AddFrozenKillGrowth(piercer->FrozenKill.killsPerDamageGrowthStep,
                                                            piercer->FrozenKill.damagePercentPerKillStep);
}

void DynamicGeneRuntimeService::OnDynamicGeneEnemyKilled(EnemyBase* enemy, std::int32_t killerEntityId) {
    if (!enemy || !enemy->WasFrozenWhenKilled()) return;
    // The matching links are collected before any effect runs, because the effects call into other
    // systems that may change links_. Each one is checked again when its turn comes.
    std::vector<LinkPtr> ofKiller;
    for (const LinkPtr& link : links_)
        if ((link->Is(ColdVault) || link->Is(BloodIcePick)) && link->Tower &&
            link->Tower->Persistence()->EntityID() == killerEntityId)
            ofKiller.push_back(link);
    for (const LinkPtr& link : ofKiller) {
        if (!link->IsUsable()) continue;
        DynamicGeneSource& source = *link->Source;
        if (source.Is(ColdVault)) {
            // These coins are counted once per link and ignore its application count, while the
            // rage in the other branch is scaled by it.
            source.BonusCoin = AddSaturating(source.BonusCoin, source.ResourceProgress.coinsPerFrozenKill);
            RefreshDynamicGeneCoins(source);
        } else {
            session_.services.TowerMechanics()->Modifiers()->AddTemporaryRage(
                link->Tower.Get(), source.Object(), link->Scaled(source.FrozenKill.rageStacksPerKill),
                source.FrozenKill.rageDurationRounds, false);
        }
    }
}

void DynamicGeneRuntimeService::OnDynamicGeneTowerDestroyed(TowerBase* tower) {
    ApplyDynamicGeneDestroyedWeight(tower);
}

void DynamicGeneRuntimeService::OnDynamicGeneDestroyed(GeneBase* gene) {
    ApplyDynamicGeneDestroyedWeight(gene);
}

// An item used up by a combination does not count as destroyed. The weight is read once, before
// the loop, and its snapshot is cleared only after every driver has had it.
void DynamicGeneRuntimeService::ApplyDynamicGeneDestroyedWeight(const FieldItem* destroyed) {
    if (!destroyed || CombinationManager::IsUnitBeingConsumedInCombination(&destroyed->Object())) return;
    const SceneObject* object = &destroyed->Object();
    const float weight = WeightManager::GetDestroyedWeight(object);
    for (const SourcePtr& driver : SourcesOf(BlackHoleDriver)) {
        // A driver does not grow from its own destruction.
        if (driver->Object() == object || !driver->IsUsable() || !destroyed->AttributeDefinition()) continue;
        const float growth = session_.services.DestroyedItemWeightGrowth()->ResolveGrowth(
            driver->WeightConfiguration.permanentWeightPerDestroyedItem, weight);
        const GameplayUnitDefinition& definition = *destroyed->AttributeDefinition();
        // The identity names the destroyed item and not the driver, so the growth from two
        // different items stays distinguishable on the same driver.
        const UnitId origin = object->TryGet<FieldItem>()->GetPersistenceBinding()->LogicalId();
        WeightManager::AddPersistentBonusWeight(
            driver->Object(), driver->Gene->UnitState(),
            growth * static_cast<float>(driver->SnowMultiplier()),
            AttributeSourceIdentity::Create({.ruleId = "Growth.BlackHoleDriver",
                                             .instanceKey = "Weight",
                                             .originalUnit = origin,
                                             .runSourceId = {},
                                             .contentId = definition.Id(),
                                             .contentVersion = definition.Version()}));
    }
    WeightManager::ClearDestroyedWeightSnapshot(object);
}

// ---- seeds, mana and overheal

TowerBase* DynamicGeneRuntimeService::FindSeedingTower(const SeedEventPayload& seed) const {
    // Tries the most direct hint first: the tower itself, then the object the seed came from, then
    // the entity id. The id search covers only BouquetVase links, which is enough because the
    // caller feeds nothing else.
    if (seed.SeedSourceTower) return seed.SeedSourceTower.Get();
    if (auto* tower = seed.SourceObject ? seed.SourceObject->TryGet<TowerBase>() : nullptr) return tower;
    if (seed.SeedSourceEntityID <= 0) return nullptr;
    for (const LinkPtr& link : links_)
        if (link->Is(BouquetVase) && link->Tower &&
            link->Tower->Persistence()->EntityID() == seed.SeedSourceEntityID)
            return link->Tower.Get();
    return nullptr;
}

void DynamicGeneRuntimeService::OnDynamicGeneSeedPlaced(const SeedEventPayload& seed) {
    const TowerBase* tower = FindSeedingTower(seed);
    if (!tower || !GuardTowerRules::IsLinkableWeaponTower(tower)) return;
    std::vector<LinkPtr> vases;
    // All caps are summed before the first seed is added, because each vase needs the total as
    // well as its own cap. Two vases with scaled caps of 30 and 20 both pass 50.
    float combinedCap = 0;
    for (const LinkPtr& link : LinksTo(tower)) {
        if (!link->Is(BouquetVase) || !link->IsUsable()) continue;
        vases.push_back(link);
        combinedCap += link->Scaled(link->Source->Plant.maximumSeedAttackGrowth);
    }
    for (const LinkPtr& vase : vases) {
        if (!vase->IsUsable()) continue;
        // The callback holds the link weakly, so it does not keep a removed link alive, and growth
        // reported after the link is gone shows no text.
        const auto showGrowth = [grown = std::weak_ptr(vase)](float growth) {
            const LinkPtr link = grown.lock();
            if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
                texts && link && link->IsUsable())
                texts->ShowMergedStatChange(link->Target(), EUnitProperty::Atk, growth);
        };
        const PlantGeneConfiguration& rule = vase->Source->Plant;
        vase->Host->UnitState()->AddBouquetSeed(
            vase->BouquetIdentity, rule.seedsPerAttackGrowthStep, vase->Scaled(rule.attackGrowthPerSeedStep),
            vase->Scaled(rule.maximumSeedAttackGrowth), combinedCap, showGrowth);
    }
}

void DynamicGeneRuntimeService::OnDynamicGeneManaChanged(const SceneObject* owner, std::int32_t delta) {
    // Only gains count; spending mana takes nothing back. The owner is looked up as a gene source,
    // so mana of any other object ends here.
    const SourcePtr* found =
        IsSessionCurrent() && owner && delta > 0 ? sources_.Find(owner->InstanceId()) : nullptr;
    if (!found || !(*found)->IsUsable()) return;
    // Owning a copy keeps the source alive during the payments below, even if the entry that found
    // points to is removed.
    const SourcePtr source = *found;
    const ResourceProgressGeneConfiguration& rule = source->ResourceProgress;
    if (source->Is(GoldenAlchemicPot)) {
        // All steps are paid as one sum: a late run can gain a billion mana at once.
        const std::int32_t steps = ClampToInt32(source->Progress.Add(delta, rule.manaPerCoinStep));
        const std::int32_t coins =
            MultiplySaturating(steps, MultiplySaturating(rule.coinsPerManaStep, source->SnowMultiplier()));
        if (CoinManager* wallet = CoinManager::TryGetExisting(); wallet && coins > 0)
            wallet->GetCoinWithAnimation(ECoinSpawnPos::Player, coins);
    }
    // The coin payment above also works outside combat; stacks are gathered only during it.
    if (!GeneRuntimeUtility::IsCombatActive() || (!source->Is(BloodWhip) && !source->Is(SagePaddle))) return;
    // Each link counts the mana for itself, so a tower that was linked later has fewer stacks than
    // one linked from the start.
    for (const LinkPtr& link : links_) {
        if (link->Source != source || !link->IsUsable()) continue;
        if (source->Is(BloodWhip))
            link->RuntimeStacks = LifestealStackLimit::Clamp(
                StacksAfterMana(*link, delta, rule.manaPerLifestealStep, rule.lifestealPerManaStep));
        else
            link->RuntimeStacks =
                std::min(rule.maximumBounces,
                         StacksAfterMana(*link, delta, rule.manaPerBounceStep, rule.bouncesPerManaStep));
    }
}

void DynamicGeneRuntimeService::OnBloodleadOverheal(DynamicGeneSource& source, std::int32_t amount) {
    if (amount <= 0 || !source.IsUsable() || !GeneRuntimeUtility::IsCombatActive()) return;
    const ResourceProgressGeneConfiguration& rule = source.ResourceProgress;
    const std::int64_t steps = source.Progress.Add(amount, rule.overhealPerWeightStep);
    if (steps <= 0) return;
    // The sum so far is kept here and the whole of it is sent under one key each time, not just
    // the latest increase.
    source.WeightContribution =
        source.WeightContribution.value_or(0) +
        rule.weightPerOverhealStep * static_cast<float>(steps * source.SnowMultiplier());
    WeightManager::SetBonusWeightContribution(source.Object(), kBloodleadWeightKey,
                                              *source.WeightContribution);
}

}  // namespace game
