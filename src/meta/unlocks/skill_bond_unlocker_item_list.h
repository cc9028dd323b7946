#pragma once

#include "camp/grounds/area_trigger.h"
#include "meta/item_unlocker_panel.h"
#include "meta/unlocks/unlock_window.h"

namespace engine {
class Material;
}

namespace game {

class SkillDataSO;
class SkillItemUI;

// A skill's picture that describes the skill beside the window while the pointer rests on it.
class SkillBondSkillHover : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    // The slot whose tooltip is borrowed.
    Ref<SkillItemUI> skillItemTemplate;
    Ref<Material> hoverMaterial;

    // Null shows nothing.
    void Bind(SkillDataSO* skill);
    void Hide();
    SceneObject* Preview() const { return preview_.Get(); }

    void OnUpdate() override;
    void OnDisable() override { Hide(); }
    void OnPointerEnter(PointerEvent*) override;
    void OnPointerExit(PointerEvent*) override { Hide(); }

private:
    Ref<SkillDataSO> data_;
    Ref<SceneObject> preview_;
    Ref<Material> originalMaterial_;
};

// Sells the bonds between skills that aren't free.
class SkillBondUnlockerItemList final : public UnlockWindow {
public:
    Ref<Label> unlockedProgressText;
    Ref<MetaProgressEnableSwitch> onlyLockedSwitch;
    Ref<SkillBondSkillHover> sourceSkill1Image, sourceSkill2Image;

    void UnlockSelected() override;
    void SetOnlyLocked(bool showsOnlyLocked);

private:
    void Initialize() override;
    void LoadState() override {}
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;
};

// Opens the bonds' window, once the mage has taken up his work.
class OpenSkillBondUnlocker : public InteractionSpot {
public:
    Ref<ItemUnlockerPanel> panel;
    // Without it the window is only reached by talking to the mage.
    bool allowDirectInteraction = false;

    void Configure(ItemUnlockerPanel* window) { panel = window; }
    static bool IsFunctionAvailable();
    bool IsPanelOpen() const;
    bool TryOpenPanel();

private:
    bool CanInteract() override { return allowDirectInteraction && panel && IsFunctionAvailable(); }
    void Interact() override { TryOpenPanel(); }
};

}  // namespace game
