#pragma once

#include "core/prelude.h"
#include "ui/hud/item_status_bar_damage_display_settings.h"

namespace engine {
class Label;
class SceneObject;
}  // namespace engine

namespace game {

class ItemStatusBarTarget;
class TowerStats;

// Writes a tower's damage onto its bar: this round's, the total, or both with a slash between them. Where the
// two have no room side by side, the total stands below.
class ItemStatusBarDamageDisplayController {
public:
    // The target must outlive this.
    void Initialize(const ItemStatusBarTarget* target, Label* damageText, SceneObject* damageRoot,
                    float refreshInterval);
    // What the number has, in cells: beyond them stand the neighbors', which would run into it.
    void SetWidth(std::int32_t cells) { cellsWide_ = cells; }
    bool ShouldShowDamage() const;
    void Refresh(bool forceRefresh);

private:
    void WriteText();
    void Show(std::string_view text);

    const ItemStatusBarTarget* target_ = nullptr;
    Ref<Label> damageText_;
    Ref<SceneObject> damageRoot_;
    Ref<TowerStats> towerStats_;
    std::int32_t cellsWide_ = 1;
    // Both in unscaled seconds.
    float refreshInterval_ = 0;
    double nextRefreshTime_ = 0;
};

}  // namespace game
