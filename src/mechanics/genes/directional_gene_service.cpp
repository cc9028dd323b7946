/*
 * Keeps the bonuses of crowns on the tower that each of them faces. A tick looks up the target of
 * each crown afresh, in the order of unit ids, and hands over a bullet count through a binding
 * that takes it back when the target changes. The first crown to claim a tower for its content id
 * gives its bullets, and later ones with the same id give 0. Poison isn't held by a binding: a
 * tick just ensures the tower's ability, and the crown is looked up again while a shot is built.
 * Changing bullets may call back into this service, so lists and flags are updated before such
 * calls.
 */
#include "mechanics/genes/directional_gene_service.h"

#include "combat/content/genes/gene_configurations.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/numbers.h"
#include "engine/base/scope_exit.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/links/linked_projectile_binding_service.h"
#include "mechanics/towers/charge_acceleration_rules.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "run/waves/spawn_manager.h"

namespace game {

namespace {

// Without a spawner there are 0 guards, which makes a ProjectilesPerGuard crown give 0 bullets.
// Null entries and dead towers don't count.
std::int32_t CountLivingGuards() {
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return 0;
    return static_cast<std::int32_t>(
        std::ranges::count_if(spawner->TowerList(), [](const Ref<TowerBase>& tower) {
            return tower && !tower->IsDead() && GuardTowerRules::IsGuardFamilyTowerId(tower->ContentId());
        }));
}

// The bullets that one crown gives to one tower, for as long as that stays on the field.
class DirectionalGeneBinding {
public:
    // The tower must have a unit state, which GiveBullets checks beforehand. The lease is captured
    // from state_, so state_ has to stay declared before lease_.
    DirectionalGeneBinding(const TowerBase& tower, AttributeSourceIdentityPtr identity)
        : state_(tower.BoundUnitState()),
          lease_(state_->CaptureHostLease()),
          identity_(std::move(identity)) {}

    // The same state alone isn't enough: once it no longer accepts the lease, GiveBullets has to
    // make a new binding.
    bool IsFor(const TowerBase& tower) const {
        return state_.get() == tower.UnitState() && state_->Accepts(lease_);
    }

    // What the tower refuses is offered again with the next call.
    void SetBullets(std::int32_t bullets) {
        // The number is stored before it is submitted, so an equal one isn't submitted twice, not
        // even from a nested call. If 3 is refused, 0 is stored, and the next 3 differs from it
        // and goes out again.
        if (std::exchange(requestedMagnitude_, bullets) != bullets &&
            !state_->SubmitFieldAttribute(lease_, identity_, EUnitProperty::BulletNum,
                                          EPropertyBonusType::AddValue, static_cast<float>(bullets)))
            requestedMagnitude_ = 0;
    }

private:
    UnitStatePtr state_;
    UnitBindingLease lease_;
    AttributeSourceIdentityPtr identity_;
    std::int32_t requestedMagnitude_ = 0;
};

}  // namespace

// One crown, and the bullets that it gives to the tower it faces.
class DirectionalGeneService::DirectionalGeneRegistration {
public:
    // The identity is made once and passed to each binding in turn, so the bonus keeps its source
    // when it moves to another tower. It reads OriginalUnit, which must therefore be declared
    // before identity_. The gene needs its persistence and its attribute definition here, as
    // neither is checked.
    DirectionalGeneRegistration(GeneBase& gene, const DirectionalGeneConfiguration& configuration)
        : Gene(&gene),
          ObjectId(gene.Object().InstanceId()),
          OriginalUnit(gene.Persistence()->LogicalId()),
          ContentId(gene.ContentId()),
          Configuration(configuration),
          identity_(
              AttributeSourceIdentity::Create({.ruleId = RuleId,
                                               .instanceKey = "FacingTarget",
                                               .originalUnit = OriginalUnit,
                                               .runSourceId = {},
                                               .contentId = gene.AttributeDefinition()->Id(),
                                               .contentVersion = gene.AttributeDefinition()->Version()})) {}

    // Nothing is remembered between calls, so a crown that was turned, disabled or mortgaged is
    // judged by its present state. Null means that it acts on no tower now.
    TowerBase* ResolveTarget() const {
        const GridMapManager* map = GridMapManager::TryGetExisting();
        const LinkManager* links = LinkManager::TryGetExisting();
        if (!IsUsable() || !map || !links || !Gene->gridUnit || !links->AllLinks.Contains(Gene->gridUnit))
            return nullptr;
        // A crown that isn't turned looks down.
        const Vector2Int facing = ChargeAccelerationRules::GetLocalDownOffset(Gene->gridUnit.Get());
        // Takes a cell of the crown and looks one step ahead. The crown's own unit is ruled out
        // because, with several cells, the next cell can still belong to it.
        const auto towerBefore = [&](Vector2Int cell) -> TowerBase* {
            const GridTile* tile = map->GetTileByGridPos(cell + facing);
            if (!tile || !tile->gridUnit || tile->gridUnit == Gene->gridUnit) return nullptr;
            TowerBase* tower = PocketDimensionAdjacency::ResolveTowerAt(tile->gridUnit.Get());
            return tower && tower->UnitState() && LinkEffectReach::CanApply(&Gene->Object(), &tower->Object())
                       ? tower
                       : nullptr;
        };
        const auto* cells = Gene->gridUnit->CellsGroup();
        // This kind looks ahead from each of its cells, and the first tower found wins. The group
        // has its own coordinates, so a cell goes through world position to reach the map's grid.
        // If none is found, the crown's own position is tried below, as for the other kinds.
        if (cells && Configuration.kind == DirectionalGeneKind::ProjectilesPerGuard)
            for (const Vector2Int cell : cells->GetAllValidGridPos())
                if (TowerBase* tower = towerBefore(map->WorldPosToGridPos(cells->GridPosToWorldPos(cell))))
                    return tower;
        return towerBefore(map->WorldPosToGridPos(Gene->Transform().Position().XY()));
    }

    // The old tower loses its bullets before the new one is bound. Disposal is checked after that,
    // since the release may have led to it.
    void GiveBullets(const TowerBase& tower, std::int32_t bullets) {
        if (!binding_ || !binding_->IsFor(tower)) {
            ReleaseBinding();
            if (disposed_ || !tower.UnitState() || !tower.UnitState()->IsActiveFieldHost()) return;
            binding_ = std::make_shared<DirectionalGeneBinding>(tower, identity_);
        }
        // The temporary copy lasts until the call returns, so the binding survives even if
        // binding_ is emptied meanwhile.
        std::shared_ptr(binding_)->SetBullets(bullets);
    }

    void ReleaseBinding() {
        // The member is emptied before the call, so a nested or repeated release finds nothing to
        // do.
        if (const auto binding = std::exchange(binding_, nullptr)) binding->SetBullets(0);
    }

    void Dispose() {
        // Set before the release, so that nothing called from there can bind the crown again.
        disposed_ = true;
        ReleaseBinding();
    }

    const Ref<GeneBase> Gene;
    const std::int32_t ObjectId;
    const UnitId OriginalUnit;
    const std::string ContentId;
    const DirectionalGeneConfiguration Configuration;

private:
    bool IsUsable() const {
        return !disposed_ && Gene && !Gene->IsDead() && Gene->IsActiveAndEnabled() &&
               !Gene->IsTemporarilyDisabled() && !Gene->IsMortgaged();
    }

    AttributeSourceIdentityPtr identity_;
    // Shared, since whoever hears of the bullets may take the crown away.
    std::shared_ptr<DirectionalGeneBinding> binding_;
    bool disposed_ = false;
};

void DirectionalGeneService::Start() {
    if (disposed_ || std::exchange(initialized_, true)) return;
    session_.services.BulletCountMultipliers()->RegisterProvider(this);
    FollowLinkManager();
}

// Tick calls this too, since the link manager may be absent at Start or be replaced later.
void DirectionalGeneService::FollowLinkManager() {
    LinkManager* links = LinkManager::TryGetExisting();
    if (linkManager_.Get() == links) return;
    linkManager_ = links;
    linkUpdates_ = links ? links->OnUpdateLinks.Subscribe([this] { Tick(); }) : Subscription();
}

void DirectionalGeneService::Clear() {
    if (std::exchange(initialized_, false))
        session_.services.BulletCountMultipliers()->UnregisterProvider(this);
    linkUpdates_.Disconnect();
    linkManager_ = nullptr;
    CombatCleanupBatch batch;
    // The list is emptied before the first crown is disposed of, so calls that come back meanwhile
    // find no crowns. Failures are raised after the loop.
    for (const RegistrationPtr& crown : std::exchange(sources_, {})) batch.Dispose(crown);
    batch.ThrowIfFailed();
}

void DirectionalGeneService::Dispose() {
    // Goes first, so that the service already counts as stopped during Clear and a later Start is
    // refused.
    disposed_ = true;
    Clear();
}

void DirectionalGeneService::Register(GeneBase* gene, const DirectionalGeneConfiguration& configuration) {
    if (!IsRunning() || !gene || configuration.kind == DirectionalGeneKind::None) return;
    // Registering a gene again replaces its crown, and the old one takes its bullets back first.
    // The sorted insertion below decides which of several equal crowns counts.
    Remove(gene->Object().InstanceId());
    const auto crown = std::make_shared<DirectionalGeneRegistration>(*gene, configuration);
    sources_.insert(std::ranges::upper_bound(sources_, crown->OriginalUnit, {},
                                             &DirectionalGeneRegistration::OriginalUnit),
                    crown);
}

void DirectionalGeneService::Remove(std::int32_t objectId) {
    const auto found = std::ranges::find(sources_, objectId, &DirectionalGeneRegistration::ObjectId);
    if (found == sources_.end()) return;
    // This copy keeps the crown alive after it is erased. It leaves the list before it is disposed
    // of, so a nested lookup no longer finds it.
    const RegistrationPtr crown = *found;
    sources_.erase(found);
    crown->Dispose();
}

bool DirectionalGeneService::ContainsSource(std::int32_t objectId) const {
    return std::ranges::count(sources_, objectId, &DirectionalGeneRegistration::ObjectId) > 0;
}

void DirectionalGeneService::Tick() {
    if (!IsRunning() || sources_.empty()) return;
    FollowLinkManager();
    // Giving bullets can lead back here through a link update or RefreshBulletCountEffects. Such a
    // nested call is dropped, not queued.
    if (std::exchange(refreshing_, true)) return;
    const ScopeExit done([this] { refreshing_ = false; });
    // The loop runs over a copy, as a refresh may add or remove crowns. One removed midway stays
    // alive in the copy, but resolves to no tower.
    sourceBuffer_ = sources_;
    claimedTargets_.clear();
    const std::int32_t guardCount = CountLivingGuards();
    for (const RegistrationPtr& crown : sourceBuffer_) Refresh(*crown, guardCount);
    sourceBuffer_.clear();
}

void DirectionalGeneService::Refresh(DirectionalGeneRegistration& crown, std::int32_t guardCount) {
    TowerBase* tower = crown.ResolveTarget();
    AbilitySystemComponent* system = tower ? session_.Ensure(&tower->Object()) : nullptr;
    if (!system) return crown.ReleaseBinding();
    // With the ability, the tower's shots come by AppendPoison.
    if (crown.Configuration.kind == DirectionalGeneKind::Poison) {
        session_.services.LinkedProjectileBindings()->EnsureAbility(&tower->Object(), system);
        return;
    }

    const std::pair<const TowerBase*, std::string_view> claim{tower, crown.ContentId};
    // A later equal crown is still given 0 and not skipped, so that it loses what it gave while it
    // was first.
    const bool isFirst = std::ranges::count(claimedTargets_, claim) == 0;
    claimedTargets_.push_back(claim);
    const std::int32_t times =
        crown.Configuration.kind == DirectionalGeneKind::ProjectilesPerGuard ? guardCount : 1;
    // With 2 additional projectiles and 3 guards the first crown gives 6, and with no guards 0. A
    // negative product also gives 0.
    crown.GiveBullets(
        *tower,
        isFirst ? std::max(0, MultiplySaturating(crown.Configuration.additionalProjectiles, times)) : 0);
}

void DirectionalGeneService::AppendPoison(TowerBase* tower, ProjectileEffectSpecWriter*& effects) const {
    // Only the first poison crown in list order counts, so stacks of several don't add up. The
    // tower is checked for null because a crown without a target would otherwise match it.
    const auto poisoner = std::ranges::find_if(sources_, [&](const RegistrationPtr& crown) {
        return tower && crown->Configuration.kind == DirectionalGeneKind::Poison &&
               crown->ResolveTarget() == tower;
    });
    if (poisoner == sources_.end()) return;
    session_.services.ProjectileStatuses()->TryAppendProjectilePoison(
        effects, tower, &(*poisoner)->Gene->Object(), (*poisoner)->Configuration.poisonStacks);
}

float DirectionalGeneService::ResolveBaseBulletCount(const TowerBase& tower) const {
    // RuleId is the rule in each crown's identity, so the base stays the same whether or not
    // crowns have given their bullets yet. The tower must have a unit state.
    return std::max(0.0f, tower.UnitState()->ReadScalarWithoutRule(EUnitProperty::BulletNum, RuleId));
}

}  // namespace game
