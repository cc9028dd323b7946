#pragma once

#include "core/content/difficulty_selection.h"
#include "engine/scene/component.h"
#include "ui/widgets/windows/open_window.h"

namespace engine {
class Button;
class Label;
class Slider;
}  // namespace engine

namespace game {

class DifficultyProfile;

// A plain window, built in code, that offers the unlocked tiers. Its section of single modifiers stays
// hidden, and a custom selection is turned back into a tier. It stores nothing. The teleporter has a window
// of its own: see TeleportPanel.
class CampDifficultySelectionPanel : public Component {
public:
    using Confirmed = std::function<void(DifficultySelectionState)>;

    // Made on first use; it outlives scenes.
    static CampDifficultySelectionPanel& Instance();
    void Show(std::shared_ptr<const DifficultyProfile> profile, const DifficultySelectionState* initialState,
              Confirmed onConfirm, std::function<void()> onCancel = {});
    void Confirm();
    void Cancel();
    void Hide();
    // Only the linear mode can be chosen.
    void SetMode(DifficultyMode mode);
    static bool TryCloseActivePanel();

    void OnDestroy() override;

private:
    using Rows = std::vector<Ref<Button>>;

    void BuildUi();
    void BuildCustomSection(SceneObject& content);
    void RefreshData();
    void EnsureModeValidity();
    std::int32_t HighestOfferedTier() const;
    std::string TierLabel(std::int32_t tier) const;
    void RebuildLinearTierButtons();
    void RebuildCustomModifierButtons();
    void SyncUi();
    void RefreshLinearDescription();
    void SyncCustomSelectionUi();

    OpenWindow place_{[this] { Cancel(); }};
    std::shared_ptr<const DifficultyProfile> profile_;
    DifficultySelectionState workingState_;
    Confirmed onConfirm_;
    std::function<void()> onCancel_;
    std::int32_t selectedCustomModifierIndex_ = 0;
    Ref<SceneObject> root_, linearTierContainer_, customPanel_, customModifierContainer_;
    Ref<Label> descriptionLabel_, customHeaderLabel_, customLevelLabel_;
    Ref<Slider> customLevelSlider_;
    Ref<Button> confirmButton_;
    Rows linearTierButtons_, customModifierButtons_;
};

}  // namespace game
