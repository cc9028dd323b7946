#pragma once

#include "camp/npcs/camp_npc_function_unlock_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "meta/modal_window.h"

#include <functional>

namespace engine {
class Label;
}

namespace game {

// The window in which somebody's facility is bought.
class CampNpcFunctionUnlockPanel : public ModalWindow {
public:
    using ClosedHandler = std::function<void(CampNpcFunctionUnlockResult)>;
    static constexpr std::string_view PrefabPath = "Prefabs/UI/NpcFunctionUnlock/NpcFunctionUnlock";

    Ref<Label> titleLabel, descriptionLabel, confirmLabel, statusLabel;
    Ref<Button> confirmButton;

    CampNpcFunctionUnlockPanel();

    // `onClosed` hears exactly one result, once the window is gone.
    static void Show(const CampNpcFunctionUnlockDefinition* definition, ClosedHandler onClosed);
    void Confirm();
    void RefreshState();
    void RefreshLocalizedText();

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void OnOpened() override;
    void OnClosing() override;
    void RefreshTexts() override { RefreshLocalizedText(); }
    Routine ReportWhenGone();
    void Report();

    const CampNpcFunctionUnlockDefinition* activeDefinition_ = nullptr;
    ClosedHandler onClosed_;
    CampNpcFunctionUnlockResult result_ = CampNpcFunctionUnlockResult::Cancelled;
    std::string prerequisiteHint_;
    // Until then the button is dim.
    bool isAnswerable_ = false;
};

}  // namespace game
