#pragma once

#include "engine/base/quaternion.h"
#include "engine/scene/component.h"
#include "ui/hud/item_status_bar_damage_display.h"

#include <memory>
#include <optional>

namespace engine {
class CanvasGroup;
class Image;
class Material;
}  // namespace engine

namespace game {

class GridCellsGroup;
class ItemStatusBarWarningView;
class TowerBase;

// The bar over a unit's footprint: its health for a moment after a hit, its armor, the damage that it has
// dealt, and a warning when its attack is gone. Its parent is a world canvas that measures one unit a cell.
class ItemStatusBarView : public Component {
public:
    Ref<Image> hpForeground, hpBackground;
    Ref<Image> shieldImage;
    Ref<CanvasGroup> armorCanvasGroup;
    Ref<Label> armorText, damageText;
    Ref<SceneObject> armorRoot, damageRoot;
    Ref<ItemStatusBarWarningView> warningView;
    // Unscaled seconds.
    float damageRefreshInterval = 0.25f;

    ItemStatusBarView();
    ~ItemStatusBarView() override;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    // A value on its way from one number to another.
    struct Glide {
        float from = 0, to = 0;
        float elapsed = 0, duration = 0;

        bool IsRunning() const { return elapsed < duration; }
        // Answers how far it has come, from 0 to 1.
        float Advance(float seconds);
    };

    void SyncCurrentState();
    void RefreshLayout();
    void HandleDamaged();
    void HandleDead();

    // What is small grows where the picture shows much of the field.
    void FitPicture();
    float HpShare() const;
    void SetHpVisible(bool isVisible);
    void AnimateHp();

    bool HasArmorVisuals() const { return armorCanvasGroup && armorText && shieldImage; }
    void UpdateArmor();
    void ResetArmorAnimation();
    void AnimateArmor();
    void ApplyArmorPulse(float progress);
    void ApplyShieldScan(float progress);

    void RefreshWarningState();
    void RefreshHoverHint();

    std::unique_ptr<ItemStatusBarTarget> target_;
    ItemStatusBarDamageDisplayController damageDisplayController_;
    Ref<GridCellsGroup> cellsGroup_;
    Ref<TowerBase> ownerTower_;
    SubscriptionBag subscriptions_;

    Glide hpFill_;
    // Game time.
    std::optional<double> hideHpAt_;

    std::unique_ptr<Material> shieldMaterial_;
    Vector3 armorTextBaseScale_;
    Quaternion shieldBaseRotation_;
    Glide armorFade_, armorPulse_, shieldScan_;
    std::optional<std::int32_t> displayedArmor_;
    bool armorUIShown_ = false;
    bool armorRefreshPending_ = false;
    bool isTowerHovered_ = false;
    float pictureScale_ = 1;
};

}  // namespace game
