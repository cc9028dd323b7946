/*
 * Shows a tower's health as a bar that is invisible until damage arrives. OnDamaged updates the
 * bar, makes it opaque and sets a start time and progress that the FadeOut routine reads in each
 * frame. Further hits only reset these two values, so one routine serves a whole series of hits.
 */
#include "field/entities/tower_hp_ui.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "field/entities/tower_base.h"

namespace game {

REGISTER_TYPE(TowerHPUI)
    .Field("hpBar", &TowerHPUI::hpBar)
    .Field("canvasGroup", &TowerHPUI::canvasGroup)
    .Field("fadeSpeed", &TowerHPUI::fadeSpeed)
    .Field("hideDelay", &TowerHPUI::hideDelay)
    .Field("fullHpColor", &TowerHPUI::fullHpColor)
    .Field("lowHpColor", &TowerHPUI::lowHpColor);

void TowerHPUI::OnCreate() {
    tower_ = Object().TryGetAbove<TowerBase>();
    if (!tower_) return GameLog::LogError("TowerHPUI: 未找到TowerBase组件！");
    SetAlpha(0);
}

void TowerHPUI::OnEnable() {
    if (!tower_) return;
    // OnDisable clears these subscriptions, so enabling again doesn't double them.
    subscriptions_ += tower_->OnUnitInit.Subscribe(this, &TowerHPUI::UpdateHPBar);
    subscriptions_ += tower_->OnUnitDead.Subscribe(this, [this] { SetAlpha(0); });
    subscriptions_ += tower_->OnDamaged.Subscribe(this, &TowerHPUI::OnDamaged);
}

// The bar stays level however the tower is turned.
void TowerHPUI::OnUpdate() {
    if (Transform().Rotation() != Quaternion::Identity()) Transform().SetRotation(Quaternion::Identity());
}

void TowerHPUI::UpdateHPBar() {
    if (!hpBar || !tower_) return;
    // With 30 of 120 health the fill is 0.25, and the default colors blend to a mostly red (0.75,
    // 0.25, 0).
    const float fill = InverseLerp(0, static_cast<float>(tower_->MaxHp()), static_cast<float>(tower_->Hp()));
    hpBar->SetFillAmount(fill);
    hpBar->SetColor(LerpUnclamped(lowHpColor, fullHpColor, Clamp01(fill)));
}

void TowerHPUI::OnDamaged() {
    UpdateHPBar();
    SetAlpha(1);
    // A running routine is wound back instead of replaced: a tower under siege is hit in every step.
    fadeStartTime_ = Clock().Time() + hideDelay;
    fadeProgress_ = 0;
    if (!hideRoutine_.IsRunning()) hideRoutine_ = StartRoutine(FadeOut());
}

void TowerHPUI::SetAlpha(float alpha) {
    if (canvasGroup) canvasGroup->SetAlpha(alpha);
}

Routine TowerHPUI::FadeOut() {
    while (fadeProgress_ < 1) {
        co_await NextFrame();
        // The small tolerance keeps rounding in the clock from costing an extra frame.
        if (Clock().Time() + FrameClock::kDrift < fadeStartTime_) continue;
        // Leaves the loop for the final SetAlpha, which hides the bar at once.
        if (!tower_ || tower_->IsDead()) break;
        fadeProgress_ += Clock().Delta() * fadeSpeed;
        SetAlpha(Clamp01(1 - fadeProgress_));
    }
    SetAlpha(0);
}

}  // namespace game
