#include "mechanics/towers/trap_body_state.h"

#include "combat/content/towers/station_configurations.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "core/vocabulary/item_family.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/trap_adjacency_utility.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

// ---- neighbours

bool TrapAdjacencyUtility::IsTrap(const FieldItem* item) {
    return dynamic_cast<const TowerBase*>(item) &&
           TrapTowerConfiguration::Table().TryFindRow(item->ContentId(), 0);
}

bool TrapAdjacencyUtility::CountsMechanicalItems(std::string_view towerId) {
    return TrapTowerConfiguration::Table().TryFindRow(towerId, 0) &&
           TowerTagConfiguration::RequiredValueCount(towerId);
}

bool TrapAdjacencyUtility::IsMechanicalItem(std::span<const EItemTag> tags, std::string_view id) {
    constexpr std::string_view kMechanicalGenes[] = {"P_BrokenChip", "P_MeltdownCore", "P_OverheatedEngine",
                                                     "P_ChainedDetonator", "P_MartyrsGear"};
    return std::ranges::any_of(MechanicalFallbackTags, [&](EItemTag tag) { return IsOfFamily(tags, tag); }) ||
           TrapTowerConfiguration::Table().TryFindRow(id, 0) || std::ranges::count(kMechanicalGenes, id) > 0;
}

std::int32_t TrapAdjacencyUtility::CountAdjacentMechanicalItems(const TowerBase* tower) {
    if (!tower || !tower->gridUnit) return 0;
    std::int32_t count = 0;
    for (const GridUnit* unit : PocketDimensionAdjacency::GetNeighborUnits(&tower->Object())) {
        const FieldItem* item = unit && unit != tower->gridUnit.Get() ? unit->TryGet<FieldItem>() : nullptr;
        if (item && !item->IsDead() &&
            IsMechanicalItem(item->Tags(), item->GetEntityData() ? item->ContentId() : item->SpecifiedID()))
            ++count;
    }
    return count;
}

void TrapAdjacencyUtility::CollectAdjacentTowers(TowerBase* tower, std::vector<Ref<TowerBase>>& results,
                                                 bool includeSelf) {
    results.clear();
    if (!tower) return;
    const auto add = [&](TowerBase* found) {
        if (found && !found->IsDead() && found->UnitState() && std::ranges::count(results, Ref(found)) == 0)
            results.emplace_back(found);
    };
    if (includeSelf) add(tower);
    if (!tower->gridUnit) return;
    for (const GridUnit* unit : PocketDimensionAdjacency::GetNeighborUnits(&tower->Object()))
        if (unit) add(unit->TryGet<TowerBase>());
}

// ---- the body

TrapBodyState::TrapBodyState(TowerBase& tower) : tower_(&tower), object_(&tower.Object()) {
    for (auto* composite : object_->GetAllBelow<LightCompositeCollider2D>(true))
        composites_.emplace_back(
            composite, CompositeSettings{composite->IsTrigger(), composite->RuntimeCollidersActive()});
    for (auto* collider : object_->GetAllBelow<LightCollider2D>(true))
        colliders_.emplace_back(collider, collider->IsTrigger());
    for (auto* detector : object_->GetAllBelow<DetectTargetCompBase>(true)) {
        detectors_.emplace_back(detector, detector->EnableDetect());
        detector->SetEnableDetect(false);
    }
    for (auto* renderer : object_->GetAllBelow<SpriteRenderer>(true))
        renderers_.emplace_back(renderer, renderer->SortingOrder());
    if (tower.attackSolver) tower.attackSolver->SuppressAutomaticAttacks();

    subscriptions_ +=
        tower.OnCombatDamageBefore.Subscribe([this](DamageInfo& hit) { return AllowSelfDamage(hit); });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(
        [this](LevelState state) { OnLevelState(state == LevelState::Combat); });
    OnLevelState(LevelManager::CurrentState() == LevelState::Combat);
    EnsureUntargetable();
}

void TrapBodyState::EnsureUntargetable() const {
    if (object_) DetectTargetCompBase::GhostedUnits.Add(object_);
}

// Only the cost of its own strikes wears a trap down.
bool TrapBodyState::AllowSelfDamage(const DamageInfo& hit) const {
    return hit.sourceObj == object_;
}

void TrapBodyState::OnLevelState(bool isCombat) {
    SetCombat(isCombat);
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList())
        if (enemy)
            for (auto* detector : enemy->Object().GetAllBelow<DetectTargetCompBase>(true))
                detector->RemoveTarget(object_.Get());
}

void TrapBodyState::SetCombat(bool isCombat) {
    for (const auto& [composite, settings] : composites_) {
        if (!composite) continue;
        composite->SetRuntimeCollidersActive(isCombat || settings.areCollidersActive);
        composite->SetTrigger(isCombat || settings.isTrigger);
    }
    for (const auto& [collider, isTrigger] : colliders_)
        if (collider) collider->SetTrigger(isCombat || isTrigger);
    for (const auto& [renderer, order] : renderers_)
        if (renderer) renderer->SetSortingOrder(isCombat ? order - 1 : order);
}

const std::vector<Ref<LightCollider2D>>& TrapBodyState::RefreshTouchColliders() {
    const auto isGone = [](const Ref<LightCollider2D>& collider) { return !collider; };
    if (!touchColliders_.empty() && std::ranges::none_of(touchColliders_, isGone)) return touchColliders_;
    touchColliders_.clear();
    for (const auto& [composite, settings] : composites_) {
        if (!composite) continue;
        composite->EnsureRuntimeColliders();
        for (const auto& box : composite->RuntimeColliders()) touchColliders_.emplace_back(box.Get());
    }
    for (const auto& [collider, isTrigger] : colliders_)
        if (collider && !collider->TryGet<DetectTargetCompBase>() &&
            !collider->Object().TryGetAbove<LightCompositeCollider2D>())
            touchColliders_.push_back(collider);
    return touchColliders_;
}

void TrapBodyState::Dispose() {
    subscriptions_.Clear();
    SetCombat(false);
    for (const auto& [detector, wasEnabled] : detectors_)
        if (detector) detector->SetEnableDetect(wasEnabled);
    if (tower_ && tower_->attackSolver) tower_->attackSolver->RestoreAutomaticAttacks();
    DetectTargetCompBase::GhostedUnits.Remove(object_);
}

}  // namespace game
