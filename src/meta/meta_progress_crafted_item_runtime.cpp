/*
 * Carries out what a crafted unit's saved state says about its universal tag and its one-time
 * shield. ApplyState reads that state and either attaches a component that listens to the unit's
 * hits or takes a leftover one away. From then on each hit passes through OnUnitHurt, which marks
 * the shield as used in the state, so a later ApplyState finds it spent.
 */
#include "meta/meta_progress_crafted_item_runtime.h"

#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/item_tag_holder.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "field/entities/field_item.h"
#include "meta/meta_progress_runtime.h"

namespace game {

REGISTER_TYPE(MetaProgressCraftedItemRuntime);

namespace {

bool HasUnusedShield(const UnitState* state) {
    return state && state->MetaCriticalShieldDuration() > 0 && !state->MetaCriticalShieldUsed();
}

}  // namespace

void MetaProgressCraftedItemRuntime::ApplyState(SceneObject* unit) {
    FieldItem* item = unit ? unit->TryGet<FieldItem>() : nullptr;
    if (!item || !item->UnitState()) return;
    if (item->UnitState()->MetaUniversalTag()) {
        item->SetTags({EItemTag::AllPowerful});
        if (auto* holder = unit->TryGet<ItemTagHolder>()) holder->RefreshRegistration();
    }
    if (HasUnusedShield(item->UnitState())) {
        unit->GetOrAdd<MetaProgressCraftedItemRuntime>().Bind(*item);
    } else if (auto* spent = unit->TryGet<MetaProgressCraftedItemRuntime>()) {
        // Hits stop reaching the component here, whenever its destruction takes effect.
        spent->hits_.Disconnect();
        unit->World().Destroy(*spent);
    }
}

void MetaProgressCraftedItemRuntime::Bind(FieldItem& item) {
    item_ = item;
    hits_ = item.OnCombatDamageResolving.Subscribe(this, &MetaProgressCraftedItemRuntime::OnUnitHurt);
}

// Only a hit that crosses the threshold without killing sets it off, and that hit still lands.
void MetaProgressCraftedItemRuntime::OnUnitHurt(DamageInfo& hit) {
    UnitState* state = item_ ? item_->UnitState() : nullptr;
    if (!HasUnusedShield(state) || hit.damage < 1) return;
    const float threshold = static_cast<float>(std::max(1, item_->MaxHp())) * CriticalDurabilityRatio;
    const std::int32_t before = item_->Hp(), after = before - hit.damage;
    // With a maximum of 100 the threshold is about 30: a hit from 40 to 25 goes on, one from 40 to
    // 35 doesn't reach it, and one from 25 to 20 began below it.
    if (static_cast<float>(before) < threshold || after < 1 || static_cast<float>(after) >= threshold) return;
    // This is set first, so a unit without a status runtime spends its shield too.
    state->SetMetaCriticalShieldUsed(true);
    if (auto* statuses = item_->StatusRuntime())
        statuses->ApplyInvincible(&Object(), state->MetaCriticalShieldDuration(),
                                  Load<Material>(MetaProgressRuntime::EternalFireRainbowMaterialPath).Get());
}

}  // namespace game
