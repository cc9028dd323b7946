/*
 * Turns changes in unit weight into floating texts with whole numbers. A change is added to the
 * unit's deferred sum, a routine flushes the sums on the next frame, and the fraction that a text
 * cannot show is kept for the unit's next one. While a scope is open, single changes do not reach
 * the sums; BeginScope notes the weights and the last EndScope defers the differences. The two
 * must therefore come in pairs.
 */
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

// Locked ground and stones lie on tiles as well, and what makes all units heavier changes them too. Nobody
// wants to read it there.
bool LinkAuxiliaryTexts::MayShow(const SceneObject* object, bool ignoreScope) const {
    return manager_.CanShowAuxiliaryFloatingText(object, ignoreScope) && object->TryGet<FieldItem>() &&
           LinkManager::IsPlacedGridUnit(object);
}

void LinkAuxiliaryTexts::OnUnitWeightChanged(SceneObject* object, float oldWeight, float newWeight) {
    if (!MayShow(object)) return;
    DeferWeightFloatingChange(*object, newWeight - oldWeight);
    // An update that is under way schedules the flush when it ends.
    if (!manager_.IsUpdatingLinks()) ScheduleDeferredWeightFloatingFlush();
}

void LinkAuxiliaryTexts::DeferWeightFloatingChange(SceneObject& object, float change) {
    if (!ApproximatelyZero(change)) deferredWeightFloatingChanges_[object] += change;
}

void LinkAuxiliaryTexts::ScheduleDeferredWeightFloatingFlush() {
    if (!deferredWeightFloatingChanges_.empty() && !flush_.IsRunning() && manager_.IsActiveAndEnabled())
        flush_ = manager_.StartRoutine(FlushNextFrame());
}

Routine LinkAuxiliaryTexts::FlushNextFrame() {
    co_await NextFrame();
    FlushDeferredWeightFloatingChangesCore();
}

void LinkAuxiliaryTexts::FlushDeferredWeightFloatingChangesCore() {
    // The sums stay where they are while a scope is open; the EndScope that closes it schedules
    // the flush anew.
    if (IsScopeOpen()) return;
    // The map is emptied before the first text, and MayShow is asked again since a unit may have
    // died during the wait.
    for (const auto& [object, change] : std::exchange(deferredWeightFloatingChanges_, {}))
        if (!ApproximatelyZero(change) && MayShow(object.Get())) ShowWeightFloatingChange(*object, change);
}

void LinkAuxiliaryTexts::ShowWeightFloatingChange(SceneObject& object, float change) {
    float& remainder = pendingWeightFloatingDeltaByUnit_[object];
    // A remainder of 0.4 and a change of 0.8 make 1.2: the text says +1 and 0.2 is kept.
    const std::int32_t whole = ToInt32(remainder + change);
    remainder += change - static_cast<float>(whole);
    if (ApproximatelyZero(remainder)) pendingWeightFloatingDeltaByUnit_.Remove(Ref(object));
    if (whole == 0) return;
    const std::string label = LocalizationKit::GetLocalizedText("FloatingText", "Weight");
    // std::to_string brings the minus sign itself, so only a gain needs a sign added.
    manager_.ShowAuxiliaryStatChange(&object, label + (whole > 0 ? " +" : " ") + std::to_string(whole),
                                     whole > 0);
}

void LinkAuxiliaryTexts::BeginScope() {
    if (auxiliaryFloatingTextSuppressDepth_++ > 0) return;
    auxiliaryWeightBaseline_.clear();
    if (const auto* map = GridMapManager::TryGetExisting())
        for (const Ref<GridTile>& tile : map->gridTiles)
            if (tile && tile->gridUnit) CaptureAuxiliaryWeightBaseline(&tile->gridUnit->Object());
    if (const SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current(); slot && slot->HeldTower())
        CaptureAuxiliaryWeightBaseline(&slot->HeldTower()->Object());
}

void LinkAuxiliaryTexts::CaptureAuxiliaryWeightBaseline(SceneObject* object) {
    // The first weight noted in a scope counts. MayShow has to ignore the scope here, or nothing
    // could be noted.
    if (IsScopeOpen() && !auxiliaryWeightBaseline_.Contains(Ref(object)) && MayShow(object, true))
        auxiliaryWeightBaseline_.TryAdd(object, WeightManager::GetWeight(object));
}

void LinkAuxiliaryTexts::EndScope() {
    // Of two nested scopes the inner one only lowers the depth from 2 to 1. A call with no scope
    // open does nothing.
    if (auxiliaryFloatingTextSuppressDepth_ < 1 || --auxiliaryFloatingTextSuppressDepth_ > 0) return;
    for (const auto& [object, weight] : std::exchange(auxiliaryWeightBaseline_, {}))
        if (MayShow(object.Get()))
            DeferWeightFloatingChange(*object, WeightManager::GetWeight(object.Get()) - weight);
    ScheduleDeferredWeightFloatingFlush();
}

void LinkAuxiliaryTexts::Forget(SceneObject& object) {
    pendingWeightFloatingDeltaByUnit_.Remove(Ref(object));
    deferredWeightFloatingChanges_.Remove(Ref(object));
}

void LinkAuxiliaryTexts::Clear() {
    flush_.Stop();
    pendingWeightFloatingDeltaByUnit_.clear();
    deferredWeightFloatingChanges_.clear();
    auxiliaryWeightBaseline_.clear();
}

}  // namespace game
