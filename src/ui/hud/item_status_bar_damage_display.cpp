/*
 * Writes the damage a gun has dealt, in this round, in total or both as "480/9100", into its
 * status bar. `Refresh` decides whether there is anything to show and when it is time to write
 * again; then `WriteText` puts the figures together in a buffer on the stack and `Show` hands them
 * to the label. `Initialize` has to come first, as nothing happens without a label and a root.
 */
#include "ui/hud/item_status_bar_damage_display.h"

#include "engine/ui/text/label.h"
#include "field/entities/tower_stats.h"
#include "run/loop/level_manager.h"
#include "ui/front_end/stat_number_formatter.h"
#include "ui/hud/item_status_bar_target.h"

namespace game {

using Settings = ItemStatusBarDamageDisplaySettings;

// At the size that the bar's template gives them.
constexpr std::size_t kSignsInACell = 7;

void ItemStatusBarDamageDisplayController::Initialize(const ItemStatusBarTarget* target, Label* damageText,
                                                      SceneObject* damageRoot, float refreshInterval) {
    target_ = target;
    damageText_ = damageText;
    damageRoot_ = damageRoot;
    refreshInterval_ = refreshInterval;
    // Forced, so that a new target's figures don't wait for the interval of the one before.
    Refresh(true);
}

bool ItemStatusBarDamageDisplayController::ShouldShowDamage() const {
    return target_ && Settings::HasAnyDamageModeEnabled() && target_->CanShowDamage();
}

void ItemStatusBarDamageDisplayController::Refresh(bool forceRefresh) {
    if (!damageText_ || !damageRoot_) return;
    if (!ShouldShowDamage()) return damageRoot_->SetActive(false);
    const double now = damageText_->Clock().UnscaledTime();
    // Only writing is held back by the interval. Hiding, above, takes effect at once.
    if (!forceRefresh && now < nextRefreshTime_) return;
    nextRefreshTime_ = now + refreshInterval_;
    damageRoot_->SetActive(true);
    WriteText();
}

void ItemStatusBarDamageDisplayController::WriteText() {
    if (!towerStats_) towerStats_ = damageText_->World().FindFirst<TowerStats>(true);
    const std::int32_t entityId = target_->DamageEntityId();
    // A gun without a valid id counts as one that has done nothing.
    if (!towerStats_ || entityId <= 0) return Show("0");

    std::array<char, 48> buffer;
    std::size_t length = 0, slash = 0;
    const auto append = [&](std::int64_t value) {
        // `slash` keeps the place of the separator and stays 0 with a single figure. After "480",
        // the slash goes to index 3 and the next figure starts at 4.
        if (length > 0) buffer[slash = length++] = '/';
        length += static_cast<std::size_t>(
            UIStatNumberFormatter::WriteValue(value, std::span(buffer).subspan(length)));
    };
    const LevelManager* level = LevelManager::TryGetExisting();
    if (Settings::ShowRoundDamage())
        append(towerStats_->GetTowerRoundDamage(entityId, level ? level->Round() : 0));
    if (Settings::ShowTotalDamage()) append(towerStats_->GetTowerDamage(entityId));
    if (slash > 0 && length > kSignsInACell * static_cast<std::size_t>(cellsWide_)) {
        // Moves the second figure one place on, from its end, as the ranges overlap. On one cell,
        // the nine signs of "9587/9587" exceed seven and become "9587/", a line break and "9587".
        std::copy_backward(&buffer[slash + 1], &buffer[length], &buffer[length + 1]);
        buffer[slash + 1] = '\n';
        ++length;
    }
    Show({buffer.data(), length});
}

// The label does nothing when it is given what it has.
void ItemStatusBarDamageDisplayController::Show(std::string_view text) {
    damageText_->SetText(text);
    // A gun that has done nothing is worth a look in a fight, but between fights they all have.
    const bool isIdle = (text == "0" || text == "0/0") && LevelManager::CurrentState() != LevelState::Combat;
    // Only the alpha changes, so the root stays active and the figures return with the next
    // refresh in a fight.
    damageText_->SetAlpha(isIdle ? 0 : 1);
}

}  // namespace game
