/*
 * Runs mana genes during combat: gene sources on one side, units they affect on the other, joined
 * by links that sit in the lists of both. Registering a gene creates its source, applying a link
 * creates or resumes a link, and mana, weight, shop, seed and combat-end events are passed on to
 * the sources and links concerned. Growth registrations are kept apart from sources and outlive a
 * shutdown of the gameplay part. Since handlers may call back and change these collections, loops
 * that run them generally work on copies held by shared pointers and check IsActive before use.
 */
#include "mechanics/genes/mana_gene_runtime_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_ability_owner_resolver.h"
#include "combat/statuses/passive_ability_grant.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/scope_exit.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/genes/mana_gene_bindings.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "seeds/seed_manager.h"

namespace game {

namespace {

using Self = ManaGeneRuntimeService;

// Granted to a tower whose shots a mana gene adds rules to.
class ManaGeneProjectilePassiveAbility final : public GameplayEventAbility {
public:
    ManaGeneProjectilePassiveAbility() : GameplayEventAbility(GameplayEventType::ProjectileBuilding) {}

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        const EntityWithData* unit = GameplayAbilityOwnerResolver::Resolve(&owner);
        ProjectileHitRuleWriter* writer = ProjectileHitRuleWriter::Of(event);
        // The ability holds no rules itself. It finds the owner's mana runtime and lets
        // AppendManaGeneProjectileRules collect them from the links the tower has at the moment
        // the projectile is built, so one grant serves several links.
        if (writer && unit && unit->ManaRuntime())
            unit->ManaRuntime()->ManaGenes()->AppendManaGeneProjectileRules(owner.Owner(), *writer);
    }
};

bool IsManaFruit(const ManaGeneSourceBinding& source) {
    return source.Rule.kind == ManaGeneBindingKind::ManaFruit;
}

bool IsAstral(const Self::LinkPtr& link) {
    return link->Source->Rule.kind == ManaGeneBindingKind::AstralAnchor;
}

}  // namespace

// ---- beginning and end

ManaGeneRuntimeService::ManaGeneRuntimeService(const StatusSession& session)
    : session_(session),
      suspendedLinks_([this](const LinkPtr& link) { EndLink(link); },
                      [this](const SceneObject&, const LinkPtr& link) { GiveBackLink(link); }) {}

// The returned id has to come back through the definitions given to InitializeManaGeneGameplay,
// because EnsureProjectileAbility grants the passive by that id.
AbilityRuntimeId ManaGeneRuntimeService::RegisterManaGeneGameplayDefinitions(GameplayCatalogSet& catalogs) {
    const GameplayAbilityDefinitionBuilder builder{
        .assetId = "GameplayAbility.Passive.ManaGeneProjectile",
        .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
        .logic = std::make_shared<ManaGeneProjectilePassiveAbility>()};
    return catalogs.abilities.Register(builder.Build());
}

void ManaGeneRuntimeService::InitializeManaGeneGameplay(const ManaGeneRuntimeDefinitions& definitions) {
    // Clearing first makes a repeated call harmless to the subscriptions: without it each event
    // would be handled twice. It also drops sources, targets and links, so genes must be
    // registered after this call. Growth registrations stay.
    ShutdownManaGeneGameplay();
    projectileAbilityId_ = definitions.ProjectileAbilityId;
    ManaChangeEventService& mana = *session_.services.ManaChanges();
    subscriptions_ += mana.TotalChanged.Subscribe(
        [this](SceneObject* unit, std::int32_t total) { OnManaGeneTotalChanged(unit, total); });
    subscriptions_ += mana.SubscribeDelta(
        [this](SceneObject* unit, std::int32_t delta, std::int32_t) { OnManaGeneDeltaChanged(unit, delta); });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(
        [this](LevelState state) { OnManaGeneLevelStateChanged(state); });
    subscriptions_ += WeightManager::OnUnitWeightChanged.Subscribe(
        [this](SceneObject* unit, float, float) { OnManaGeneUnitWeightChanged(unit); });
    subscriptions_ += WeightManager::OnWeightChanged.Subscribe([this] { OnManaGeneWeightChanged(); });
    subscriptions_ +=
        SeedManager::OnSeedActivated.Subscribe([this](const auto&, bool) { OnManaFruitSeedActivated(); });
    EnsureLevelSubscription();
}

void ManaGeneRuntimeService::EnsureLevelSubscription() {
    // The level manager may not exist yet or may have been replaced, so this runs at
    // initialization and again after each source registration. An unchanged manager keeps its
    // subscription; a different one gets a new subscription that takes the place of the old.
    LevelManager* level = LevelManager::TryGetExisting();
    if (levelManager_.Get() == level) return;
    levelManager_ = level;
    combatEnd_ = level ? level->OnCombatEnd.Subscribe([this] { OnManaGeneCombatEnd(); }) : Subscription();
}

void ManaGeneRuntimeService::ShutdownManaGeneGameplay() {
    // Events are cut off before anything is torn down, so mana or weight changes caused by the
    // teardown do not come back through these subscriptions.
    subscriptions_.Clear();
    combatEnd_.Disconnect();
    levelManager_ = nullptr;
    projectileAbilityId_ = {};
    CombatCleanupBatch batch;
    // The loop needs a copy because RemoveManaGeneRuntimeSource erases from sources_.
    for (const SourcePtr& source : CopySources())
        batch.Run([&] { RemoveManaGeneRuntimeSource(source->ObjectId); });
    // The exchange empties targets_ before the first target is cleared, so from here on FindTarget
    // returns nothing and GiveBackLink would end a link instead of attaching it to a dying target.
    for (const auto& entry : std::exchange(targets_, {})) batch.Run([&] { ClearTarget(*entry.second); });
    batch.Run([this] { suspendedLinks_.Clear(); });
    batch.ThrowIfFailed();
}

void ManaGeneRuntimeService::Shutdown() {
    // This is the one place that empties the growth registrations. ShutdownManaGeneGameplay leaves
    // them, which lets growth carry over when gameplay is initialized again.
    growthSources_.clear();
    ShutdownManaGeneGameplay();
}

void ManaGeneRuntimeService::OnManaGeneGameplayEntityReleased(std::int32_t objectId,
                                                              bool forgetReusableState) {
    // One object can be both a gene and a unit linked to other genes, so both roles are taken
    // down.
    RemoveManaGeneRuntimeSource(objectId);
    if (!targets_.Contains(objectId)) return;
    const TargetPtr target = targets_.At(objectId);
    // When reusable state is kept, the registration stays in the map without an entity, and a
    // suspended link can still recognize its target there. When it is forgotten, GiveBackLink
    // finds no matching target and ends the link.
    if (forgetReusableState) targets_.Remove(objectId);
    target->Entity = {};
    target->ProjectileAbility = {};
    ClearTarget(*target);
}

// ---- genes

void ManaGeneRuntimeService::RegisterManaGeneRuntimeSource(
    GeneBase* gene, EntityHandle entity, const ManaGeneRuntimeConfiguration& configuration) {
    const std::int32_t id = gene->Object().InstanceId();
    // A gene has one source at most, keyed by instance id. The former one is removed with its
    // links before the new one takes its place in the map.
    RemoveManaGeneRuntimeSource(id);
    const SourcePtr source = ManaGeneSourceBinding::Create(*this, *gene, entity, configuration);
    sources_.InsertOrAssign(id, source);
    // The source is in the map and active before Activate runs, so code called from there can find
    // it, and the catch branch can undo a partial activation by the normal removal path.
    source->IsActive = true;
    try {
        source->Activate();
    } catch (...) {
        RemoveManaGeneRuntimeSource(id);
        throw;
    }
    EnsureLevelSubscription();
}

void ManaGeneRuntimeService::RemoveManaGeneRuntimeSource(std::int32_t objectId) {
    if (!sources_.Contains(objectId)) return;
    // This pointer keeps the source alive after it leaves the map, as its links still have to be
    // removed and it has to be disposed of.
    const SourcePtr source = sources_.At(objectId);
    sources_.Remove(objectId);
    source->IsActive = false;
    // Progress belongs to the fruits as a group. It is kept while at least one fruit remains and
    // starts again from zero once the last is gone.
    if (std::ranges::none_of(sources_, [](const auto& entry) { return IsManaFruit(*entry.second); }))
        sharedManaFruitActivationProgress_ = 0;
    CombatCleanupBatch batch;
    // RemoveLink erases from source->Links, hence the copy. Links go before the source is disposed
    // of because ending a link still reads link->Source.
    for (const LinkPtr& link : std::vector(source->Links)) batch.Run([&] { RemoveLink(link); });
    batch.Dispose(source);
    batch.ThrowIfFailed();
}

void ManaGeneRuntimeService::ManaGeneGrowthRegistration::Submit(std::int32_t gainedMana) const {
    if (!Gene || !Gene->UnitState()) return;
    Gene->UnitState()->AddManaGeneGrowth(
        Config.kind == ManaGeneGrowthKind::Manablight ? UnitProgressKind::ManablightAccumulatedMana
                                                      : UnitProgressKind::ManafireTntAccumulatedMana,
        gainedMana, Config.manaThreshold, Config.growthPerThreshold, Config.maximumGrowth);
}

void ManaGeneRuntimeService::RegisterManaGeneGrowthSource(GeneBase* gene,
                                                          const ManaGeneGrowthConfiguration& configuration) {
    const ManaGeneGrowthRegistration growth{gene, configuration};
    // Keyed by instance id, so registering the same gene again replaces its configuration rather
    // than adding a second growth.
    growthSources_.InsertOrAssign(gene->Object().InstanceId(), growth);
    // No mana at all only brings what is stored in line with the configuration.
    growth.Submit(0);
}

void ManaGeneRuntimeService::NotifyManaGeneRestored(GeneBase* gene) {
    if (!session_.isActive() || !gene) return;
    // Growth is submitted with zero mana after the source has handled the restore. Unlike a real
    // gain, this is not held back for a dead or mortgaged gene.
    if (const SourcePtr source = FindSource(&gene->Object())) source->OnGeneStateRestored();
    if (const auto* growth = growthSources_.Find(gene->Object().InstanceId())) growth->Submit(0);
}

Self::SourcePtr ManaGeneRuntimeService::FindSource(const SceneObject* gene) const {
    // Outside an active session the answer is null even for a registered gene, so the lookups and
    // tooltip questions built on this method come back empty then.
    const SourcePtr* source = gene && session_.isActive() ? sources_.Find(gene->InstanceId()) : nullptr;
    return source ? *source : nullptr;
}

std::vector<Self::SourcePtr> ManaGeneRuntimeService::CopySources() const {
    std::vector<SourcePtr> copy;
    for (const auto& [id, source] : sources_) copy.push_back(source);
    return copy;
}

// ---- links

Self::TargetPtr ManaGeneRuntimeService::FindTarget(const SceneObject* unit) const {
    const TargetPtr* target = unit ? targets_.Find(unit->InstanceId()) : nullptr;
    return target ? *target : nullptr;
}

Self::TargetPtr ManaGeneRuntimeService::EnsureTarget(SceneObject& unit, EntityHandle entity) {
    TargetPtr target = FindTarget(&unit);
    // An instance id alone is not enough: the same object under a new entity handle counts as a
    // new target, and links made for the former entity must not carry over.
    if (target && target->Entity == entity) return target;
    // The old registration has to be cleared before the new one is used. Both build the same
    // weight key from the instance id, so clearing later would remove the new bonus.
    if (target) ClearTarget(*target);
    target = std::make_shared<ManaGeneTargetRegistration>();
    target->OwnerObject = &unit;
    target->Entity = entity;
    target->AstralWeightSourceKey = "Combat.ManaGene.AstralAnchor." + ToText(unit.InstanceId());
    targets_.InsertOrAssign(unit.InstanceId(), target);
    return target;
}

bool ManaGeneRuntimeService::TryGetManaGeneLinkSource(std::int32_t objectId,
                                                      const SceneObject* source) const {
    const SourcePtr binding = FindSource(source);
    return binding && binding->ObjectId == objectId && binding->ProvidesLinkEffects() &&
           session_.world.Entities().IsValid(binding->Entity);
}

void ManaGeneRuntimeService::ApplyManaGeneLink(SceneObject* unit, AbilitySystemComponent* system,
                                               std::int32_t sourceId, std::int32_t applicationCount) {
    if (!sources_.Contains(sourceId) || !unit || !system || !unit->TryGet<FieldItem>()) return;
    const SourcePtr source = sources_.At(sourceId);
    if (!source->ProvidesLinkEffects()) return;
    const TargetPtr target = EnsureTarget(*unit, system->Owner());
    // A source has at most one link to a target, so applying it again replaces the earlier link
    // instead of stacking. Stacking is expressed by ApplicationCount.
    for (const LinkPtr& earlier : std::vector(target->Links))
        if (earlier->Source == source) RemoveLink(earlier);

    auto* tower = unit->TryGet<TowerBase>();
    LinkPtr link = suspendedLinks_.Resume(source->OwnerObject(), unit).value_or(LinkPtr());
    // A resumed link goes on only if source, target and count are the same. Suspended with a count
    // of 2 and applied with 2, it continues without a second Activate; applied with 3, it is ended
    // and a new one created. Counts below 1 are treated as 1.
    const bool goesOn = link && link->Source == source && link->Target == target &&
                        link->ApplicationCount == std::max(1, applicationCount);
    // A suspended link was already detached, so RemoveLink would skip it as inactive. EndLink does
    // the cleanup directly.
    if (link && !goesOn) EndLink(link);
    if (!goesOn) link = source->CreateLink(tower);
    if (!link) return;
    link->Source = source;
    link->Target = target;
    link->TargetTower = tower;
    link->ApplicationCount = std::max(1, applicationCount);
    // Source and Target must be set by now, because attaching writes to both lists. Attaching
    // before Activate also means a failure below can be undone with RemoveLink, which ignores
    // links that are not active.
    AttachLink(link);
    bool works = goesOn;
    try {
        if (!goesOn) works = link->Activate();
    } catch (...) {
        RemoveLink(link);
        throw;
    }
    // A link that did not activate, or whose tower cannot get the passive its shots depend on, is
    // taken out again. An astral link changes the weight only now, once it is in the target's
    // list.
    if (!works || (link->RequiresProjectileAbility() && !EnsureProjectileAbility(*target, *system)))
        RemoveLink(link);
    else if (IsAstral(link))
        RefreshAstralTarget(*target);
}

bool ManaGeneRuntimeService::EnsureProjectileAbility(ManaGeneTargetRegistration& target,
                                                     AbilitySystemComponent& system) const {
    // The handle is stored on the target, so links to the same tower share one grant. A new grant
    // is tried only when the stored handle is no longer valid.
    return system.IsAbilityHandleValid(target.ProjectileAbility) ||
           PassiveAbilityGrant::TryGrant(system, projectileAbilityId_, session_.SourceOf(target.Entity),
                                         "Mana Gene 链接命中", target.ProjectileAbility);
}

void ManaGeneRuntimeService::AttachLink(const LinkPtr& link) {
    // IsActive goes together with membership in both lists. Nothing here checks for duplicates, so
    // a link must be detached when it is passed in.
    link->IsActive = true;
    link->Target->Links.push_back(link);
    link->Source->Links.push_back(link);
}

void ManaGeneRuntimeService::DetachLink(const LinkPtr& link) {
    link->IsActive = false;
    // The reference passed in must not be an element of either list, since erasing would shift or
    // destroy what it refers to. Callers therefore loop over copies.
    std::erase(link->Target->Links, link);
    std::erase(link->Source->Links, link);
}

void ManaGeneRuntimeService::RemoveLink(const LinkPtr& link) {
    // Removal can be reached twice for one link, for example when ending one link leads to the
    // removal of another in the same copied list. The second call does nothing.
    if (!link->IsActive) return;
    DetachLink(link);
    EndLink(link);
}

void ManaGeneRuntimeService::EndLink(const LinkPtr& link) {
    CombatCleanupBatch batch;
    batch.Dispose(link);
    // The link has already left the target's list, so the refresh sees the remaining anchors only.
    // With anchors of 2 and 1.5, losing the first lets the multiplier fall to 1.5.
    if (IsAstral(link)) batch.Run([&] { RefreshAstralTarget(*link->Target); });
    batch.ThrowIfFailed();
}

// A sleeping unit still gains mana, and its phantoms live on.
void ManaGeneRuntimeService::GiveBackLink(const LinkPtr& link) {
    // The source may have been removed or the target replaced while the link was suspended.
    // Comparing the registration itself, not just the unit, catches a unit that was registered
    // anew. A link that passes is attached without another Activate.
    if (!link->Source->IsActive || FindTarget(link->Target->OwnerObject.Get()) != link->Target)
        return EndLink(link);
    AttachLink(link);
    if (IsAstral(link)) RefreshAstralTarget(*link->Target);
}

void ManaGeneRuntimeService::ClearManaGeneLinks(const SceneObject* unit) {
    const TargetPtr target = FindTarget(unit);
    if (target && suspendedLinks_.IsUpdating())
        for (const LinkPtr& link : std::vector(target->Links.rbegin(), target->Links.rend())) {
            // Detaching first takes the link out of both lists without disposing of it.
            // ClearTarget below then finds no links to end and only removes the astral weight.
            DetachLink(link);
            suspendedLinks_.Suspend(link->Source->OwnerObject(), target->OwnerObject.Get(), link);
        }
    if (target) ClearTarget(*target);
}

void ManaGeneRuntimeService::ClearTarget(ManaGeneTargetRegistration& target) {
    CombatCleanupBatch batch;
    // Links are removed newest first, from a copy because each removal shortens target.Links.
    for (const LinkPtr& link : std::vector(target.Links.rbegin(), target.Links.rend()))
        batch.Run([&] { RemoveLink(link); });
    batch.Run([&] { ClearAstralWeight(target); });
    batch.ThrowIfFailed();
}

// ---- events

void ManaGeneRuntimeService::WithWorkspace(FunctionRef<void(ManaGeneDispatchWorkspace&)> work) {
    ManaGeneDispatchWorkspace workspace;
    // A workspace in use is not in the pool, so a nested call gets a different one and cannot
    // overwrite the lists its caller is still reading.
    if (!workspacePool_.empty()) {
        workspace = std::move(workspacePool_.back());
        workspacePool_.pop_back();
    }
    // The workspace goes back even if the work throws. Clearing it first releases its shared
    // pointers, so the pool does not keep removed links or targets alive, while the vectors keep
    // their capacity.
    const ScopeExit giveBack([&] {
        workspace.Sources.clear();
        workspace.Links.clear();
        workspace.Targets.clear();
        workspace.Awards.clear();
        workspacePool_.push_back(std::move(workspace));
    });
    work(workspace);
}

void ManaGeneRuntimeService::ForEachActiveLink(std::span<const LinkPtr> links,
                                               FunctionRef<void(ManaGeneLinkBinding&)> visit) {
    WithWorkspace([&](ManaGeneDispatchWorkspace& workspace) {
        workspace.Links.assign(links.begin(), links.end());
        // A visited link may remove others further down the list. Those are still alive through
        // the copy, but inactive, and are skipped.
        for (const LinkPtr& link : workspace.Links)
            if (link->IsActive) visit(*link);
    });
}

void ManaGeneRuntimeService::Tick() {
    WithWorkspace([this](ManaGeneDispatchWorkspace& workspace) {
        // Links are gathered before any of them ticks, because a tick that changes sources_ or a
        // link list would break this iteration.
        for (const auto& [id, source] : sources_)
            if (source->Rule.kind == ManaGeneBindingKind::PhantomManaBox)
                workspace.Links.insert(workspace.Links.end(), source->Links.begin(), source->Links.end());
        for (const LinkPtr& link : workspace.Links)
            if (link->IsActive) link->Tick();
    });
}

void ManaGeneRuntimeService::OnManaGeneTotalChanged(const SceneObject* unit, std::int32_t total) const {
    if (const SourcePtr source = FindSource(unit)) source->OnManaTotalChanged(total);
}

void ManaGeneRuntimeService::OnManaGeneDeltaChanged(const SceneObject* unit, std::int32_t delta) {
    // Only gains pass. Losses and zero changes reach neither growth nor links.
    if (!session_.isActive() || !unit || delta < 1) return;
    // Both lookups come before the growth step, and the shared pointers keep the results alive
    // through it. Growth is handled first, then the unit's own gene, then the links other genes
    // have to it.
    const SourcePtr source = FindSource(unit);
    const TargetPtr target = FindTarget(unit);
    OnManaGeneGrowthManaChanged(*unit, delta);
    if (source && source->IsActive) source->OnManaGained(delta);
    if (target)
        ForEachActiveLink(target->Links,
                          [delta](ManaGeneLinkBinding& link) { link.OnTargetManaDeltaChanged(delta); });
}

void ManaGeneRuntimeService::OnManaGeneGrowthManaChanged(const SceneObject& unit,
                                                         std::int32_t gainedMana) const {
    const auto* growth = growthSources_.Find(unit.InstanceId());
    // Mana gained while the gene is dead or mortgaged is not counted later either, as nothing
    // records it here.
    if (growth && growth->Gene && !growth->Gene->IsDead() && !growth->Gene->IsMortgaged())
        growth->Submit(gainedMana);
}

void ManaGeneRuntimeService::OnManaGeneLevelStateChanged(LevelState state) const {
    if (state != LevelState::Shop) return;
    for (const SourcePtr& source : CopySources())
        if (source->IsActive) source->OnShopEntered();
}

void ManaGeneRuntimeService::OnManaGeneCombatEnd() {
    std::vector<LinkPtr> links;
    // The links are listed before the sources handle the end of combat. Links removed by a source
    // are then skipped as inactive, and links created by one do not get this event.
    for (const auto& [id, target] : targets_)
        links.insert(links.end(), target->Links.begin(), target->Links.end());
    for (const SourcePtr& source : CopySources())
        if (source->IsActive) source->OnCombatEnd();
    for (const LinkPtr& link : links)
        if (link->IsActive) link->OnCombatEnd();
}

// ---- astral anchors

void ManaGeneRuntimeService::OnManaGeneUnitWeightChanged(const SceneObject* unit) {
    // Above zero, the weight change comes from RefreshAstralTarget itself, and answering it would
    // start the calculation again.
    if (const TargetPtr target = astralWeightRefreshDepth_ == 0 ? FindTarget(unit) : nullptr)
        RefreshAstralTarget(*target);
}

void ManaGeneRuntimeService::OnManaGeneWeightChanged() {
    if (astralWeightRefreshDepth_ > 0) return;
    WithWorkspace([this](ManaGeneDispatchWorkspace& workspace) {
        // Targets are collected first since a refresh raises weight events whose handlers may
        // change targets_. Those without an astral link are left out.
        for (const auto& [id, target] : targets_)
            if (std::ranges::any_of(target->Links, IsAstral)) workspace.Targets.push_back(target);
        for (const TargetPtr& target : workspace.Targets) RefreshAstralTarget(*target);
    });
}

void ManaGeneRuntimeService::ClearAstralWeight(ManaGeneTargetRegistration& target) const {
    target.AppliedAstralWeight = 0;
    WeightManager::RemoveBonusWeightContribution(target.OwnerObject.Get(), target.AstralWeightSourceKey);
}

// Of several anchors the strongest counts. A gravity anchor multiplies the result, so its bonus is left out
// here: if each multiplied the other's, the weight would grow without end.
void ManaGeneRuntimeService::RefreshAstralTarget(ManaGeneTargetRegistration& target) {
    SceneObject* unit = target.OwnerObject.Get();
    // The flag stops a refresh of the same target from inside its own weight update.
    if (target.RefreshingAstralWeight || !unit) return;
    // Starting from 1 means that without a stronger link the bonus becomes zero, and that
    // multipliers below 1 do not reduce the weight.
    float multiplier = 1;
    for (const LinkPtr& link : target.Links)
        multiplier = std::max(multiplier, link->Source->CurrentMultiplier());
    // With nothing to apply and nothing applied before, the weight query is skipped. If a bonus
    // was applied, the code goes on so that it can be brought down to zero.
    if (multiplier == 1 && target.AppliedAstralWeight == 0) return;
    // The target's own key is excluded too, otherwise the bonus of the last refresh would be part
    // of the weight that the next one multiplies.
    const std::string_view anchors[] = {target.AstralWeightSourceKey,
                                        DynamicGeneRuntimeService::GravityAnchorWeightKey};
    // A weight of 10 with multipliers 1.5 and 2 gives (2 - 1) * 10 = 10 as bonus. Negative weight
    // counts as zero, and a product that overflows to infinity is capped at the largest float.
    const float weight = std::max(0.0f, WeightManager::GetWeightExcludingRuntimeBonusSources(unit, anchors));
    const float amount = std::min((multiplier - 1) * weight, std::numeric_limits<float>::max());
    if (Approximately(amount, target.AppliedAstralWeight)) return;

    // The amount and both guards are set before the weight manager is called, because that call
    // can raise the weight events handled above. The scope exit restores the guards even if it
    // throws.
    target.AppliedAstralWeight = amount;
    target.RefreshingAstralWeight = true;
    ++astralWeightRefreshDepth_;
    const ScopeExit done([&] {
        target.RefreshingAstralWeight = false;
        --astralWeightRefreshDepth_;
    });
    WeightManager::SetBonusWeightContribution(unit, target.AstralWeightSourceKey, amount);
}

// ---- awards

// The oldest fruit sets the pace, and all others share its award.
void ManaGeneRuntimeService::OnManaFruitSeedActivated() {
    WithWorkspace([this](ManaGeneDispatchWorkspace& workspace) {
        std::vector<SourcePtr>& fruits = workspace.Sources;
        for (const auto& [id, source] : sources_)
            if (IsManaFruit(*source)) fruits.push_back(source);
        if (fruits.empty()) return;
        // The reference stays valid during the award because the fruits list holds the sources,
        // even if one of them is removed from sources_ meanwhile.
        const ManaGeneRuntimeConfiguration& rule =
            std::ranges::min(fruits, {}, &ManaGeneSourceBinding::ObjectId)->Rule;
        const std::int32_t threshold = std::max(1, rule.fruitThreshold);
        // Usually one round is completed at most, but the pace can change. With 7 stored under a
        // threshold of 10, a switch to a fruit with threshold 3 gives 8 / 3 = 2 completed rounds
        // and leaves 2. The progress is stored before the award, so a nested activation continues
        // from the right value.
        const std::int32_t completed = ClampToInt32(++sharedManaFruitActivationProgress_ / threshold);
        sharedManaFruitActivationProgress_ %= threshold;
        AwardMana(fruits, MultiplySaturating(rule.manaPerFruitThreshold, completed));
    });
}

void ManaGeneRuntimeService::AwardMana(std::span<const SourcePtr> genes, std::int32_t amount) {
    if (amount == 0) return;
    ManaResourceService& mana = *session_.services.ManaResources();
    WithWorkspace([&](ManaGeneDispatchWorkspace& workspace) {
        // All are listed before the first gains: a gain may come back here.
        std::vector<ManaGeneAward>& awards = workspace.Awards;
        const auto add = [&](const Ref<SceneObject>& unit) {
            // A unit is listed once, however many of the genes reach it. A tower linked to two
            // fruits gets an award of 5 once, not 10. Owners that no longer exist are skipped.
            if (unit && std::ranges::find(awards, unit, &ManaGeneAward::TargetObject) == awards.end())
                awards.push_back({unit, mana.FindRegisteredEntity(unit.Get())});
        };
        for (const SourcePtr& gene : genes) {
            add(gene->OwnerObject());
            for (const LinkPtr& link : gene->Links) add(link->Target->OwnerObject);
        }
        for (const ManaGeneAward& award : awards)
            mana.AddMana(award.TargetObject.Get(), award.Entity, amount);
    });
}

// ---- questions

std::int32_t ManaGeneRuntimeService::ReadGrowth(const SceneObject* source, ManaGeneGrowthKind kind) const {
    const auto* growth = source ? growthSources_.Find(source->InstanceId()) : nullptr;
    // A missing registration, another kind or a dead gene reads as no growth. A mortgaged gene
    // still reports what it has stored, though it gains nothing new.
    if (!growth || growth->Config.kind != kind || !growth->Gene || growth->Gene->IsDead()) return 0;
    const UnitState* state = growth->Gene->UnitState();
    if (!state) return 0;
    return std::max(0, kind == ManaGeneGrowthKind::Manablight ? state->ManablightBonusPoisonStack()
                                                              : state->ManafireTNTBonusDamage());
}

std::int32_t ManaGeneRuntimeService::ResolveManablightProjectilePoisonStack(const SceneObject* source,
                                                                            std::int32_t baseStack) const {
    // A negative base counts as zero, so a base of -1 with a growth of 3 gives 3. The sum
    // saturates instead of wrapping around.
    return AddSaturating(std::max(0, baseStack), ReadGrowth(source, ManaGeneGrowthKind::Manablight));
}

float ManaGeneRuntimeService::ResolveManafireTNTBonusDamagePercent(const SceneObject* source) const {
    return static_cast<float>(ReadGrowth(source, ManaGeneGrowthKind::ManafireTNT));
}

void ManaGeneRuntimeService::AppendManaGeneProjectileRules(EntityHandle tower,
                                                           ProjectileHitRuleWriter& writer) const {
    const TargetPtr target = FindTarget(session_.entityMap.TryGetObject(tower));
    // The registration may belong to a former entity of the same object, whose links must not
    // affect this tower's shots.
    if (!target || target->Entity != tower) return;
    for (const LinkPtr& link : target->Links) link->AppendProjectileRules(writer);
}

bool ManaGeneRuntimeService::TryConsumeBlightedManaSettlement(TowerBase* tower, std::int32_t sourceObjectId,
                                                              std::int32_t attackSerial,
                                                              EnemyBase* enemy) const {
    const TargetPtr target = session_.isActive() && tower && enemy ? FindTarget(&tower->Object()) : nullptr;
    if (!target) return false;
    // The first match is enough because a source has one link per target. Copying the pointer
    // keeps the link alive if settling the poison removes it from this list.
    for (const LinkPtr& link : target->Links)
        if (link->Source->ObjectId == sourceObjectId)
            return LinkPtr(link)->TrySettlePoison(attackSerial, *enemy);
    return false;
}

std::optional<float> ManaGeneRuntimeService::TryGetManaWateringCanPendingAttack(
    const SceneObject* source) const {
    const SourcePtr can = FindSource(source);
    // Asking about a gene of another kind gives no value rather than zero, so a caller can tell it
    // apart from an attack of zero.
    if (!can || can->Rule.kind != ManaGeneBindingKind::ManaWateringCan) return std::nullopt;
    return can->TooltipAttack();
}

std::optional<float> ManaGeneRuntimeService::TryGetManaNestRoundAttack(const SceneObject* source) const {
    const SourcePtr nest = FindSource(source);
    if (!nest || nest->Rule.kind != ManaGeneBindingKind::ManaNest) return std::nullopt;
    return nest->TooltipAttack();
}

}  // namespace game
