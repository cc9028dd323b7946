#pragma once

#include "camp/grounds/area_trigger.h"
#include "meta/item_unlocker_panel.h"
#include "meta/unlocks/unlock_window.h"
#include "meta/window_opener.h"

namespace engine {
class Material;
}

namespace game {

class SkillBondDataSO;
class SkillDataSO;
class SkillItemUI;

// A skill's picture that describes the skill beside the window while the pointer rests on it, or from a tap
// to the next touch.
class SkillBondSkillHover : public Component,
                            public PointerEnterHandler,
                            public PointerExitHandler,
                            public PointerClickHandler {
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
    void OnPointerExit(PointerEvent*) override;
    void OnPointerClick(PointerEvent* event) override;

private:
    void Show();

    Ref<SkillDataSO> data_;
    Ref<SceneObject> preview_;
    Ref<Material> originalMaterial_;
};

// One bond in the list. The card on the same object has the lock, the price and the highlight.
class SkillBondUnlockerItem : public Component {
public:
    Ref<Image> sourceSkill1Image, sourceSkill2Image;

    void Initialize(SkillBondDataSO& bond);
    SkillBondDataSO* Data() const;
    bool IsUnlocked() const { return isUnlocked_; }
    // While the card plays its unlocking, the look follows at the end of that.
    void SetUnlockedState(bool isUnlocked);

private:
    void RefreshSourceSkillImages() const;

    Ref<SkillBondDataSO> data_;
    bool isUnlocked_ = false;
};

class SkillBondUnlockerOnlyLockedSwitch : public OnlyLockedSwitch {};

// Sells the bonds between skills that aren't free.
class SkillBondUnlockerItemList final : public UnlockWindow {
public:
    Ref<Label> unlockedProgressText;
    // Holds the description.
    Ref<ScrollView> detailScrollRect;
    Ref<SkillBondSkillHover> sourceSkill1Image, sourceSkill2Image;

    void UnlockSelected() override;
    // Bonds that need no token come first, the others in the order of their tokens.
    static std::int32_t GetUnlockSortIndex(const SkillBondDataSO& bond);

private:
    void Initialize() override;
    void LoadState() override {}
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;
    void UpdateUnlockedProgress() const;
    void ShowDetailsOf(const SkillBondDataSO* bond);
    static std::string MissingTokenOf(const SkillBondDataSO& bond);
    void UpdateUnlockButton(const SkillBondUnlockerItem* item) const;
    SkillBondUnlockerItem* SelectedItem() const;
};

// Opens the bonds' window, once the mage has taken up his work.
class OpenSkillBondUnlocker : public WindowOpener<ItemUnlockerPanel> {
public:
    bool IsFunctionAvailable() const override;
};

}  // namespace game
