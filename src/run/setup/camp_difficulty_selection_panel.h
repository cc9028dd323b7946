#pragma once

#include "core/content/difficulty_selection.h"
#include "engine/scene/component.h"

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class DifficultyProfile;

// A plain window, built in code, that offers the unlocked tiers and nothing else. It stores nothing, and
// turns a custom selection back into a tier. The teleporter has a window of its own: see TeleportPanel.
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
    static bool TryCloseActivePanel();

    void OnDestroy() override;

private:
    void BuildUi();
    void RefreshData();
    std::int32_t HighestOfferedTier() const;
    std::string TierLabel(std::int32_t tier) const;
    void RebuildLinearTierButtons();
    void SelectTier(std::int32_t tier);
    std::string DescribeSelectedTier() const;

    std::shared_ptr<const DifficultyProfile> profile_;
    DifficultySelectionState workingState_;
    Confirmed onConfirm_;
    std::function<void()> onCancel_;
    Ref<SceneObject> root_, linearTierContainer_;
    Ref<Label> descriptionLabel_;
    Ref<Button> confirmButton_;
    std::vector<Ref<Button>> linearTierButtons_;
};

}  // namespace game
