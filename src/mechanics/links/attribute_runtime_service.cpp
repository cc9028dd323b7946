/*
 * Applies the effects of a link from a source object to a target, removes them again, and grows
 * critical damage with hits. ApplyLinkEffects finds out what the source provides, sets its
 * attribute bonuses through ApplyAttributes and hands the other kinds to their own services;
 * ClearLinkEffects undoes this for a target. contributionKeys_ ties the two together: a link's
 * bonus is removed through the key recorded there. Setting and removing bonuses can run listeners
 * that call back into this service, so the order of record keeping and such calls matters
 * throughout. The last methods give attribute totals and their snapshot keys.
 */
#include "mechanics/links/attribute_runtime_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/values.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/linked_combat_session.h"
#include "mechanics/links/linked_projectile_binding_service.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/links/linked_sheep_growth_service.h"
#include "mechanics/links/linked_spike_registry.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/towers/tower_tag_runtime_service.h"
#include "run/loop/level_manager.h"

namespace game {

namespace {

constexpr std::size_t kBonusKinds = 3;

// The bonus type changes fastest: index 7 is property 7 / 3 + 1 = 3 with bonus type 7 % 3 + 1 = 2.
// The + 1 leaves out the value 0 of both enums.
EUnitProperty PropertyOfKey(std::size_t index) {
    return static_cast<EUnitProperty>(index / kBonusKinds + 1);
}

EPropertyBonusType BonusOfKey(std::size_t index) {
    return static_cast<EPropertyBonusType>(index % kBonusKinds + 1);
}

// The bonus, cut so that the value stays within the spec's limits. The minimum wins where they disagree.
float BoundedMagnitude(const AttributeContributionSpec& spec, float current) {
    // With a bonus of 10, a value of 95 and a maximum of 100, 5 remains. A value of 120 gives -20,
    // so a bonus can turn negative to pull the value back. A minimum of 110 at 95 raises the 5 to
    // 15.
    float magnitude = spec.magnitude;
    if (spec.maximum) magnitude = std::min(magnitude, *spec.maximum - current);
    if (spec.minimum) magnitude = std::max(magnitude, *spec.minimum - current);
    return magnitude;
}

const InternedText& TargetInputKey(EUnitProperty property) {
    static const auto keys = [] {
        // One slot more than there are properties in the key table, since the enum's value is the
        // index and slot 0 belongs to the value 0. The at() below throws for a property beyond the
        // table.
        std::array<InternedText, AttributeRuntimeService::kAttributeKeyCount / kBonusKinds + 1> all;
        for (std::size_t i = 0; i < all.size(); ++i)
            all[i] = "Bounded.Target." + std::string(EnumName(static_cast<EUnitProperty>(i)));
        return all;
    }();
    return keys.at(static_cast<std::size_t>(property));
}

// What the bonus was worked out from, for those who explain a value.
void DescribeInputs(const AttributeContributionSpec& spec, float current, const UnitState& target,
                    const UnitState& source, std::vector<AttributeDependencyInput>& inputs) {
    static const InternedText candidate("Bounded.Candidate"), minimum("Bounded.Minimum"),
        maximum("Bounded.Maximum");
    inputs.clear();
    inputs.emplace_back(target.Id(), TargetInputKey(spec.property), target.Version(), current);
    inputs.emplace_back(source.Id(), candidate, source.Version(), spec.magnitude);
    if (spec.minimum) inputs.emplace_back(source.Id(), minimum, source.Version(), *spec.minimum);
    if (spec.maximum) inputs.emplace_back(source.Id(), maximum, source.Version(), *spec.maximum);
}

}  // namespace

// A source with nothing set here has no link effects. A new kind of provider has to be added here
// too, or a source with only that kind is passed over.
bool AttributeRuntimeService::LinkProviders::Any() const {
    return attribute || projectile || combat || spike || sheepKill || manaGene || towerMechanic || dynamic ||
           economy || damageLifecycle;
}

// Forgets the records without removing any bonus from the contribution service. With growthLevel_
// empty, the next growth in a level subscribes to that level's combat end again.
void AttributeRuntimeService::Initialize() {
    if (disposed_) ThrowDisposed("AttributeRuntimeService");
    attributeProviders_.clear();
    contributionKeys_.clear();
    linkIdentities_.clear();
    criticalDamageGrowth_.clear();
    growthLevel_ = nullptr;
    combatEnd_.Disconnect();
}

void AttributeRuntimeService::Dispose() {
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    // Runs before the records go, because the handles to remove are read from
    // criticalDamageGrowth_. A failure is thrown only after the rest is cleared.
    batch.Run([&] { ClearRoundCriticalDamageGrowth(); });
    combatEnd_.Disconnect();
    attributeProviders_.clear();
    contributionKeys_.clear();
    linkIdentities_.clear();
    criticalDamageGrowth_.clear();
    batch.ThrowIfFailed();
}

void AttributeRuntimeService::SetAttributeProvider(std::int32_t objectId,
                                                   AttributeProviderRegistration registration) {
    attributeProviders_.insert_or_assign(objectId, std::move(registration));
}

void AttributeRuntimeService::ReleaseObject(std::int32_t objectId, bool /*forgetReusableState*/) {
    RemoveCriticalDamageGrowth(objectId);
    attributeProviders_.erase(objectId);
    session_.services.TowerTags()->Remove(objectId);
    // The bonuses themselves end with the unit.
    contributionKeys_.erase(objectId);
    linkIdentities_.erase(objectId);
}

// ---- links

AttributeRuntimeService::LinkProviders AttributeRuntimeService::ResolveLinkProviders(
    SceneObject& source, bool allowRootMechanic) const {
    const CombatHostServices& services = session_.services;
    const std::int32_t id = source.InstanceId();
    const auto attribute = attributeProviders_.find(id);
    // A provider whose entity is no longer valid counts as none. The attribute pointer leads into
    // attributeProviders_, so it must not be used after that entry is replaced or erased.
    const bool hasAttribute =
        attribute != attributeProviders_.end() && session_.world.Entities().IsValid(attribute->second.Entity);
    return {
        .attribute = hasAttribute ? &attribute->second : nullptr,
        .projectile = services.LinkedProjectiles()->HasLiveSource(id),
        .combat = services.LinkedCombat()->Registry.FindLiveSource(id) != nullptr,
        .spike = services.LinkedSpikes()->Contains(id),
        .sheepKill = services.SheepRuntime()->LinkedSheepGrowth()->ContainsSource(id),
        .manaGene = services.ManaRuntime()->ManaGenes()->TryGetManaGeneLinkSource(id, &source),
        .towerMechanic =
            allowRootMechanic && services.TowerMechanics()->HasTowerMechanicLinkProvider(id, &source),
        .dynamic = services.DynamicGenes()->HasDynamicGeneSource(id, &source),
        .economy = services.EconomyCharge()->ContainsSource(id),
        .damageLifecycle = services.DamageLifecycle()->ContainsSource(id),
    };
}

bool AttributeRuntimeService::HasConnectorLinkProvider(SceneObject* source, bool allowRootMechanic) const {
    return IsRunning() && ConnectorRules::IsSourceAllowed(source, allowRootMechanic) &&
           ResolveLinkProviders(*source, allowRootMechanic).Any();
}

void AttributeRuntimeService::ApplyConnectorLinkEffects(SceneObject* target, SceneObject* source,
                                                        std::int32_t applicationCount, bool allowRootMechanic,
                                                        std::span<const UnitId> route) {
    // A call that allows root mechanics is not treated as a connector's: fromConnector is the
    // reverse of allowRootMechanic, and it decides which economy call ApplyLinkEffects makes.
    if (ConnectorRules::IsSourceAllowed(source, allowRootMechanic))
        ApplyLinkEffects(target, source, applicationCount, allowRootMechanic, !allowRootMechanic, route);
}

void AttributeRuntimeService::ApplyLinkEffects(SceneObject* target, SceneObject* source,
                                               std::int32_t applicationCount, bool allowRootMechanic,
                                               bool fromConnector, std::span<const UnitId> route) {
    if (!IsRunning() || !target || !source) return;
    auto* targetHost = target->TryGet<FieldItem>();
    auto* sourceHost = source->TryGet<EntityWithData>();
    if (!targetHost || !sourceHost) return;
    LinkProviders has = ResolveLinkProviders(*source, allowRootMechanic);
    // Projectile effects are for towers. For another target the flag is cleared before Any, so a
    // source that provides nothing else stops here without touching the target.
    has.projectile = has.projectile && target->TryGet<TowerBase>();
    if (!has.Any() || !LinkEffectReach::CanApply(source, target)) return;
    AbilitySystemComponent* system = session_.Ensure(target);
    if (!system || !targetHost->UnitState() || !sourceHost->UnitState()) return;
    if (targetHost->IsTemporarilyDisabled() || sourceHost->IsTemporarilyDisabled() ||
        sourceHost->IsMortgaged())
        return;

    const CombatHostServices& services = session_.services;
    const std::int32_t id = source->InstanceId();
    // The source's terrain multiplies the applications: 2 applications with a multiplier of 3
    // count as 6 for the providers that take a count.
    const std::int32_t count = DamageIntMath::Multiply(
        applicationCount, static_cast<float>(SnowAmplifierTiles::GetMultiplier(source)));
    services.AttributeContributions()->SetLinkRoute(targetHost->UnitState()->Id(),
                                                    sourceHost->UnitState()->Id(), route);
    // False means that the target's links were cleared while the bonuses were being set. The other
    // providers are then left out as well, or they would add effects to a link that has been taken
    // down.
    if (has.attribute && !ApplyAttributes(*targetHost, *sourceHost, *has.attribute, count, route)) return;
    if (has.combat) services.LinkedCombat()->Apply(target, system, id, count);
    if (has.spike) services.LinkedSpikes()->Apply(target, system, id, count);
    if (has.sheepKill) services.SheepRuntime()->LinkedSheepGrowth()->ApplyProvider(target, system, id, count);
    if (has.projectile) services.LinkedProjectileBindings()->ApplySource(target, system, id, count);
    if (has.manaGene) services.ManaRuntime()->ManaGenes()->ApplyManaGeneLink(target, system, id, count);
    if (has.towerMechanic)
        services.TowerMechanics()->ApplyTowerMechanicLinkProvider(target, system, id, count);
    if (has.dynamic) services.DynamicGenes()->ApplyDynamicGeneLink(target, system, id, count, route);
    if (has.economy && fromConnector) services.EconomyCharge()->ApplyConnectorLink(target, source);
    if (has.economy && !fromConnector) services.EconomyCharge()->ApplyLink(target, id);
    if (has.damageLifecycle) services.DamageLifecycle()->ApplyLink(target, id);
}

AttributeSourceIdentityPtr AttributeRuntimeService::GetLinkIdentity(std::int32_t targetId,
                                                                    const UnitState& source,
                                                                    std::string_view slot,
                                                                    std::span<const UnitId> route) {
    const AttributeSourceIdentityParts parts{.ruleId = "Link.Attribute",
                                             .instanceKey = slot,
                                             .originalUnit = source.Id(),
                                             .runSourceId = {},
                                             .contentId = source.Definition().Id(),
                                             .contentVersion = source.Definition().Version(),
                                             .route = route};
    // ClearLinkEffects keeps the identities of the bonuses it removes. A link set again with the
    // same source, slot, route and content takes its old one back instead of getting a new one.
    auto& [inUse, former] = linkIdentities_[targetId];
    const auto known = std::ranges::find_if(former, [&](const AttributeSourceIdentityPtr& identity) {
        return identity && identity->OriginalUnit() == parts.originalUnit &&
               identity->InstanceKey().Text() == slot && std::ranges::equal(identity->Route(), route) &&
               identity->ContentId().Text() == parts.contentId &&
               identity->ContentVersion().Text() == parts.contentVersion;
    });
    // A reused identity is moved out of the former list, which leaves an empty pointer there;
    // hence the null test in the search. So one entry is not handed out twice.
    return inUse.emplace_back(known != former.end() ? std::move(*known)
                                                    : AttributeSourceIdentity::Create(parts));
}

// The provider is a copy, and the keys are looked up anew each time: setting a bonus runs foreign listeners.
bool AttributeRuntimeService::ApplyAttributes(FieldItem& target, EntityWithData& source,
                                              AttributeProviderRegistration provider,
                                              std::int32_t applicationCount, std::span<const UnitId> route) {
    AttributeContributionService& contributions = *session_.services.AttributeContributions();
    const UnitStatePtr targetState = target.BoundUnitState(), sourceState = source.BoundUnitState();
    const std::int32_t targetId = target.Object().InstanceId();
    const std::size_t keysBefore = contributionKeys_[targetId].size();
    const ScratchList<AttributeDependencyInput> inputs;
    try {
        for (std::int32_t application = 0; application < applicationCount; ++application)
            for (std::int32_t index = 0; index < provider.Provider.count; ++index) {
                const AttributeContributionSpec& spec = provider.Provider.Get(index);
                if (!targetState->Definition().SupportsProperty(spec.property)) continue;
                // Read anew each time, as the bonuses set before count towards the limits. If the
                // value rises by the full bonus, three applications of 10 from 85 with a maximum
                // of 100 give 10, then 5, then nothing.
                const float current = target.ReadPropertyValue(spec.property);
                const float magnitude = BoundedMagnitude(spec, current);
                if (ApproximatelyZero(magnitude)) continue;
                if (!target.AttributeContributions())
                    ThrowInvalidOperation("链接目标尚未绑定统一属性来源服务。");

                // Tells apart the bonuses of one source on one target: 2/0 is the third spec in
                // the first application.
                const std::string slot = std::to_string(index) + "/" + std::to_string(application);
                const auto identity = GetLinkIdentity(targetId, *sourceState, slot, route);
                const InternedText key = identity->StableId();
                DescribeInputs(spec, current, *targetState, *sourceState, *inputs);
                // Recorded before Set, so that a clear started by a listener finds this key too.
                contributionKeys_[targetId].push_back(key);
                contributions.Set(&target.Object(), key.Text(), spec.property, spec.bonusType, magnitude,
                                  provider.Entity, identity, *inputs);
                // If the key is gone, a listener cleared or released the target during Set, and
                // the remaining bonuses must not follow.
                if (std::ranges::count(contributionKeys_[targetId], key) == 0) return false;
            }
    } catch (...) {
        // Only this call's own keys are undone, from the newest back, so bonuses of other sources
        // stay. The size is checked each time because Remove can run listeners that shorten the
        // list.
        while (contributionKeys_[targetId].size() > keysBefore) {
            const InternedText key = contributionKeys_[targetId].back();
            contributionKeys_[targetId].pop_back();
            contributions.Remove(&target.Object(), key.Text());
        }
        throw;
    }
    return true;
}

void AttributeRuntimeService::ClearLinkEffects(SceneObject* target) {
    if (!IsRunning() || !target) return;
    const CombatHostServices& services = session_.services;
    const ScratchList<InternedText> keys;
    // The keys leave the record before anything is removed. An ApplyAttributes still at work on
    // this target then sees that its key is missing and stops.
    if (const auto known = contributionKeys_.find(target->InstanceId()); known != contributionKeys_.end())
        keys->swap(known->second);
    // Without keys no bonus was recorded since the last clear, and swapping would replace the
    // identities kept for reuse with an empty list.
    if (!keys->empty()) {
        LinkIdentities& identities = linkIdentities_[target->InstanceId()];
        identities.beforeLastClear.swap(identities.inUse);
        identities.inUse.clear();
    }
    if (const auto* host = target->TryGet<EntityWithData>(); host && host->UnitState())
        services.AttributeContributions()->ClearLinkRoutes(host->UnitState()->Id(), false);

    // Each step runs on its own in the batch, so that a failure in one doesn't leave the effects
    // of the others in place; the failure is thrown at the end.
    CombatCleanupBatch batch;
    batch.Run([&] { services.TowerTags()->Reset(target); });
    batch.Run([&] { services.DynamicGenes()->ClearDynamicGeneLinks(target); });
    batch.Run([&] { services.EconomyCharge()->ClearLinks(target); });
    batch.Run([&] { services.DamageLifecycle()->ClearLinks(target); });
    batch.Run([&] { services.ManaRuntime()->ManaGenes()->ClearManaGeneLinks(target); });
    batch.Run([&] { services.LinkedProjectiles()->ClearLinkedContributions(target); });
    batch.Run([&] { services.LinkedCombat()->Registry.ClearTargetContributions(target); });
    batch.Run([&] { services.Spikes()->ClearLinks(target); });
    batch.Run([&] { services.SheepRuntime()->LinkedSheepGrowth()->ClearProviders(target); });
    batch.Run([&] { services.TowerMechanics()->ClearTowerMechanicLinkProviders(target); });
    for (const InternedText& key : keys)
        batch.Run([&] { services.AttributeContributions()->Remove(target, key.Text()); });
    batch.ThrowIfFailed();
}

void AttributeRuntimeService::RunLinkUpdate(FunctionRef<void()> update) const {
    const CombatHostServices& services = session_.services;
    LinkSuspension* const suspensions[] = {
        &services.DynamicGenes()->Suspension(), &services.ManaRuntime()->ManaGenes()->Suspension(),
        &services.EconomyCharge()->Suspension(), &services.DamageLifecycle()->Suspension(),
        &services.LinkedCombat()->Registry.Suspension()};
    for (LinkSuspension* links : suspensions) links->BeginUpdate();
    std::exception_ptr failure;
    try {
        update();
    } catch (...) {
        // The exception is held until each BeginUpdate has had its EndUpdate; otherwise the
        // services would stay suspended. A failure of the update itself is thrown in preference to
        // one from the ends.
        failure = std::current_exception();
    }
    CombatCleanupBatch batch;
    for (LinkSuspension* links : suspensions) batch.Run([&] { links->EndUpdate(); });
    if (failure) std::rethrow_exception(failure);
    batch.ThrowIfFailed();
}

void AttributeRuntimeService::ApplyTowerTagAttributeModifier(TowerBase* tower, EUnitProperty property,
                                                             EPropertyBonusType bonusType, float magnitude,
                                                             std::string_view slot) {
    if (!tower || ApproximatelyZero(magnitude)) return;
    const AbilitySystemComponent* system = session_.Ensure(&tower->Object());
    if (!system) return;
    if (!tower->AttributeContributions()) ThrowInvalidOperation("塔标签目标尚未绑定统一属性来源服务。");
    const std::string key = "Link.TowerTag." + std::string(EnumName(property)) + ":" + std::string(slot);
    // Recorded in the same list as the link bonuses, so ClearLinkEffects removes it. The key holds
    // the property and the slot but not the bonus type, so callers need distinct slots to tell
    // modifiers of one property apart.
    contributionKeys_[tower->Object().InstanceId()].emplace_back(key);
    tower->AttributeContributions()->Set(&tower->Object(), key, property, bonusType, magnitude,
                                         system->Owner());
}

// ---- critical damage that grows with hits

bool AttributeRuntimeService::IsCurrentTower(const TowerBase* tower, EntityHandle entity) const {
    // The caller's handle may be older than the tower's present entity, for instance when a hit
    // lands late; its growth must not go to the successor.
    return IsRunning() && tower && tower->CombatEntity() == entity &&
           session_.world.Entities().IsValid(entity);
}

AttributeRuntimeService::CriticalDamageGrowthRegistration&
AttributeRuntimeService::GetCriticalDamageGrowthRegistration(const TowerBase& tower, EntityHandle entity) {
    const std::int32_t id = tower.Object().InstanceId();
    // A different entity means the object has been given a new one. The growth of the old is
    // removed first, so the new record starts without a handle.
    if (const auto* known = criticalDamageGrowth_.Find(id); known && known->entity != entity)
        RemoveCriticalDamageGrowth(id);
    CriticalDamageGrowthRegistration& registration = criticalDamageGrowth_[id];
    registration.entity = entity;
    return registration;
}

void AttributeRuntimeService::RemoveCriticalDamageGrowth(std::int32_t objectId) {
    const auto* known = criticalDamageGrowth_.Find(objectId);
    if (!known) return;
    // Copied first, as Remove ends the record that known points to. The record goes before the
    // bonus, so a listener of the removal finds no handle to it.
    const AttributeContributionHandle growth = known->roundSource;
    criticalDamageGrowth_.Remove(objectId);
    if (growth.IsValid()) session_.services.AttributeContributions()->Remove(growth);
}

void AttributeRuntimeService::ApplyRoundCriticalDamageGrowth(TowerBase* tower, EntityHandle expectedEntity,
                                                             float growth) {
    if (!IsCurrentTower(tower, expectedEntity) || ApproximatelyZero(growth)) return;
    // Subscribes again only when the level has changed, not at each hit. Without a level there is
    // no combat end to wait for, so the subscription is left empty.
    if (LevelManager* level = LevelManager::TryGetExisting(); level != growthLevel_.Get()) {
        growthLevel_ = level;
        combatEnd_ = level ? level->OnCombatEnd.Subscribe([this] { ClearRoundCriticalDamageGrowth(); })
                           : Subscription();
    }
    // A copy: a listener of the change may release the tower, and its registration with it.
    AttributeContributionHandle handle =
        GetCriticalDamageGrowthRegistration(*tower, expectedEntity).roundSource;
    session_.services.AttributeContributions()->AddFixedGrowth(handle, &tower->Object(), expectedEntity,
                                                               "Projectile.Critical.RoundDamageGrowth",
                                                               EUnitProperty::CriHitDamage, growth);
    // Looked up with Find, since the index operator would make a new record for a tower released
    // in the meantime. The stored handle lets the next hit add to the same bonus.
    if (auto* registration = criticalDamageGrowth_.Find(tower->Object().InstanceId()))
        registration->roundSource = handle;
}

// This growth goes into the unit's state, so the end of combat, which clears only the round's
// growth here, leaves it. damageInfo just has to be present; its contents aren't read.
void AttributeRuntimeService::ApplyPersistentCriticalDamageGrowth(TowerBase* tower,
                                                                  EntityHandle expectedEntity,
                                                                  const DamageInfo* damageInfo,
                                                                  float growthPercent) {
    if (!damageInfo || !IsCurrentTower(tower, expectedEntity)) return;
    GetCriticalDamageGrowthRegistration(*tower, expectedEntity);
    if (UnitState* state = tower->UnitState()) state->AddPersistentCriticalDamageGrowth(growthPercent);
}

void AttributeRuntimeService::ClearRoundCriticalDamageGrowth() {
    std::vector<AttributeContributionHandle> handles;
    // The handles are gathered and blanked before the first removal, because a listener may change
    // criticalDamageGrowth_ and upset this loop. The records stay, ready for the next growth.
    for (auto& [id, registration] : criticalDamageGrowth_)
        if (registration.roundSource.IsValid())
            handles.push_back(std::exchange(registration.roundSource, {}));
    CombatCleanupBatch batch;
    for (const auto handle : handles)
        batch.Run([&] { session_.services.AttributeContributions()->Remove(handle); });
    batch.ThrowIfFailed();
}

// ---- snapshots

void AttributeRuntimeService::AppendAttributeSnapshots(
    const EntityWithData* host, std::span<GameplaySnapshotValue, kAttributeKeyCount> values) const {
    if (!IsRunning() || !host || !host->UnitState() || !host->AttributeContributions()) return;
    std::array<float, kAttributeKeyCount> totals{};
    host->AttributeContributions()->CopySourceTotals(host->Object().InstanceId(), totals);
    const GameplayUnitDefinition& definition = host->UnitState()->Definition();
    for (std::size_t first = 0; first < kAttributeKeyCount; first += kBonusKinds) {
        // Entries of properties the unit doesn't support are left as the caller passed them. The
        // inner loop takes three at a time, so kAttributeKeyCount has to be a multiple of
        // kBonusKinds.
        if (!definition.SupportsProperty(PropertyOfKey(first))) continue;
        for (std::size_t i = first; i < first + kBonusKinds; ++i) values[i] = {1, totals[i]};
    }
}

// Built once on the first call, in the index order that the snapshot values use as well. An index
// past the end throws.
const std::string& AttributeRuntimeService::AttributeSnapshotKey(std::size_t index) {
    static const auto keys = [] {
        std::array<std::string, kAttributeKeyCount> all;
        for (std::size_t i = 0; i < all.size(); ++i)
            all[i] = "Unit.Attribute." + std::string(EnumName(PropertyOfKey(i))) + "." +
                     std::string(EnumName(BonusOfKey(i)));
        return all;
    }();
    return keys.at(index);
}

bool AttributeRuntimeService::TryResolveAttributeSnapshotKey(std::string_view key, EUnitProperty& property,
                                                             EPropertyBonusType& bonusType) const {
    property = EUnitProperty::None;
    bonusType = EPropertyBonusType::None;
    // Goes through the keys until one matches and turns its index back into the pair. When nothing
    // matches, or the service isn't running, both outputs stay None.
    for (std::size_t i = 0; IsRunning() && i < kAttributeKeyCount; ++i) {
        if (AttributeSnapshotKey(i) != key) continue;
        property = PropertyOfKey(i);
        bonusType = BonusOfKey(i);
        return true;
    }
    return false;
}

}  // namespace game
