#pragma once

#include "camp/grounds/area_trigger.h"
#include "engine/tween/tween.h"
#include "meta/item_unlocker_panel.h"
#include "meta/window_opener.h"

namespace engine {
class Image;
class Sprite;
}  // namespace engine

namespace game {

class WeaponStand;

// The card over an altar: its weapon and that one's token, or what its repair needs.
class WeaponTokenPanel : public Component {
public:
    float showDuration = 0.2f, hideDuration = 0.15f;
    // Of its bobbing, in units of the canvas and seconds each way.
    float floatDistance = 8, floatDuration = 1.2f;
    // Each holds a label.
    Ref<SceneObject> WInfo, TInfo;
    Ref<Image> WImage, TImage;
    Ref<Sprite> tokenLockedSprite;
    // The first follows the altar, the second fades and bobs in it.
    Ref<SceneObject> PivotRectTransform, ContentRectTransform;
    // From the altar, in the world.
    Vector3 Offset;

    void Show(Vector3 position, const std::string& weaponId, std::span<const std::string> tokenIds);
    void ShowRepair(Vector3 position, const WeaponStand* stand);
    void Hide();
    bool IsShown() const { return isShow_; }

    void OnCreate() override;
    void OnLateUpdate() override;
    static constexpr int kOrder = 950;

private:
    void SetRepairMode(bool isRepair);
    void BindWeaponInfo(const std::string& weaponId);
    void BindTokenInfo(std::span<const std::string> tokenIds);
    void UpdateWImage(const std::string& weaponId) const;
    void UpdateTImage(std::span<const std::string> tokenIds) const;
    void PlayShowAnimation(Vector3 position);
    void KillAnimTweens();

    Vector3 targetPos_, contentBaseLocalPosition_, contentOriginalLocalScale_, contentHiddenLocalScale_;
    Tween fadeTweener_, floatTweener_;
    bool isShow_ = false;
};

// Sits on each altar. Of those that the princess touches, the nearest gets the card and the prompt.
class WeaponTokenTrigger : public Component {
public:
    // From the altar to its prompt.
    Vector3 offset;

    // Null while she is at none.
    static WeaponStand* CurrentStand();
    static void HideCurrent() { ClearCurrentInteraction(); }

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    static void UpdatePanel();
    static void ClearCurrentInteraction();
    static WeaponTokenTrigger* FindNearestTouched();
    bool CanShowStandInfo() const;
    void HidePanelAndButton() const;
    void ShowPanel(const WeaponStand& stand) const;
    void ShowInteractPrompt(const WeaponStand& stand) const;
    void HideInteractPrompt() const;
};

// Opens the window in which weapon skills are bought, once the robot's box may be used.
class OpenWeaponSkillUnlocker : public WindowOpener<ItemUnlockerPanel> {
public:
    bool IsFunctionAvailable() const override;
};

// The robot's box.
class CampWeaponSkillBox : public InteractionSpot {
public:
    void OnCreate() override;

private:
    bool CanInteract() override;
    void Interact() override { opener_->TryOpenPanel(); }

    Ref<OpenWeaponSkillUnlocker> opener_;
};

}  // namespace game
