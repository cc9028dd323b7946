#include "mechanics/links/link_auxiliary_texts.h"

#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/weight_manager.h"
#include "run/modes/survivor_weapon_slot.h"

namespace game {

bool LinkAuxiliaryTexts::MayShow(const SceneObject* object, bool ignoreScope) const {
    return manager_.CanShowAuxiliaryFloatingText(object, ignoreScope) &&
           LinkManager::IsPlacedGridUnit(object);
}

void LinkAuxiliaryTexts::OnUnitWeightChanged(SceneObject* object, float oldWeight, float newWeight) {
    if (!MayShow(object)) return;
    Defer(*object, newWeight - oldWeight);
    // An update that is under way schedules the flush when it ends.
    if (!manager_.IsUpdatingLinks()) ScheduleDeferredWeightFloatingFlush();
}

void LinkAuxiliaryTexts::Defer(SceneObject& object, float change) {
    if (!ApproximatelyZero(change)) deferred_[object] += change;
}

void LinkAuxiliaryTexts::ScheduleDeferredWeightFloatingFlush() {
    if (!deferred_.empty() && !flush_.IsRunning() && manager_.IsActiveAndEnabled())
        flush_ = manager_.StartRoutine(FlushNextFrame());
}

Routine LinkAuxiliaryTexts::FlushNextFrame() {
    co_await NextFrame();
    if (IsScopeOpen()) co_return;
    for (const auto& [object, change] : std::exchange(deferred_, {}))
        if (!ApproximatelyZero(change) && MayShow(object.Get())) Show(*object, change);
}

void LinkAuxiliaryTexts::Show(SceneObject& object, float change) {
    float& remainder = remainders_[object];
    const std::int32_t whole = ToInt32(remainder + change);
    remainder += change - static_cast<float>(whole);
    if (ApproximatelyZero(remainder)) remainders_.Remove(Ref(object));
    if (whole == 0) return;
    const std::string label = LocalizationKit::GetLocalizedText("FloatingText", "Weight");
    manager_.ShowAuxiliaryStatChange(&object, label + (whole > 0 ? " +" : " ") + std::to_string(whole),
                                     whole > 0);
}

void LinkAuxiliaryTexts::BeginScope() {
    if (scopeDepth_++ > 0) return;
    scopeBaseline_.clear();
    if (const auto* map = GridMapManager::TryGetExisting())
        for (const Ref<GridTile>& tile : map->gridTiles)
            if (tile && tile->gridUnit) CaptureBaseline(&tile->gridUnit->Object());
    if (const SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current(); slot && slot->HeldTower())
        CaptureBaseline(&slot->HeldTower()->Object());
}

void LinkAuxiliaryTexts::CaptureBaseline(SceneObject* object) {
    if (IsScopeOpen() && !scopeBaseline_.Contains(Ref(object)) && MayShow(object, true))
        scopeBaseline_.TryAdd(object, WeightManager::GetWeight(object));
}

void LinkAuxiliaryTexts::EndScope() {
    if (scopeDepth_ < 1 || --scopeDepth_ > 0) return;
    for (const auto& [object, weight] : std::exchange(scopeBaseline_, {}))
        if (MayShow(object.Get())) Defer(*object, WeightManager::GetWeight(object.Get()) - weight);
    ScheduleDeferredWeightFloatingFlush();
}

void LinkAuxiliaryTexts::Forget(SceneObject& object) {
    remainders_.Remove(Ref(object));
    deferred_.Remove(Ref(object));
}

void LinkAuxiliaryTexts::Clear() {
    flush_.Stop();
    remainders_.clear();
    deferred_.clear();
    scopeBaseline_.clear();
}

}  // namespace game
