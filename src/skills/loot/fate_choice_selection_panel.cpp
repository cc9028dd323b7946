/*
 * Puts a yes-or-no question about one skill to the player and hands the answer to a handler.
 * ShowConfirmation finds or makes the panel; Show then fills the card, locks gameplay input,
 * starts the entrance and stores the handler, which marks the question as open. Both buttons and
 * CancelActiveConfirmation end in Resolve, which closes the panel before it calls the handler.
 * Disabling the panel drops an open question without an answer.
 */
#include "skills/loot/fate_choice_selection_panel.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/pointer/press_times.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/loot/skill_selection_animator.h"

namespace game {

REGISTER_TYPE(FateChoiceSelectionPanel)
    .Field("mainModule", &FateChoiceSelectionPanel::mainModule)
    .Field("card", &FateChoiceSelectionPanel::card)
    .Field("uiAnimator", &FateChoiceSelectionPanel::uiAnimator)
    .Field("confirmButton", &FateChoiceSelectionPanel::confirmButton)
    .Field("skipButton", &FateChoiceSelectionPanel::skipButton);

FateChoiceSelectionPanel* FateChoiceSelectionPanel::GetOrCreate() {
    // An existing panel is used again; the prefab is loaded only when the search finds none.
    if (auto* panel = engine::World::Current().FindFirst<FateChoiceSelectionPanel>(true)) return panel;
    if (const Ref<SceneObject> panelTemplate = Load<SceneObject>(ResourcePath))
        return Instantiate(*panelTemplate).TryGet<FateChoiceSelectionPanel>();
    GameLog::LogError("[FateChoice] 找不到专用确认面板：Resources/Prefabs/UI/Skill/FateChoiceSelectionPanel");
    return nullptr;
}

bool FateChoiceSelectionPanel::ShowConfirmation(SkillDataSO* skillData, std::int32_t level,
                                                std::function<void(bool)> onAnswer) {
    // The arguments are checked first, so that a call which can't be shown doesn't create a panel.
    FateChoiceSelectionPanel* panel = skillData && onAnswer ? GetOrCreate() : nullptr;
    return panel && panel->Show(*skillData, level, std::move(onAnswer));
}

bool FateChoiceSelectionPanel::IsAsking() {
    const auto* panel = engine::World::Current().FindFirst<FateChoiceSelectionPanel>();
    return panel && panel->resolvedCallback;
}

void FateChoiceSelectionPanel::CancelActiveConfirmation() {
    if (auto* panel = engine::World::Current().FindFirst<FateChoiceSelectionPanel>()) panel->Resolve(false);
}

bool FateChoiceSelectionPanel::Show(SkillDataSO& skillData, std::int32_t level,
                                    std::function<void(bool)> onAnswer) {
    // A second question is refused and leaves the first as it was. The later steps, Close among
    // them, use these references without checking them again.
    if (resolvedCallback || !mainModule || !card || !uiAnimator || !confirmButton || !skipButton)
        return false;
    try {
        mainModule->SetActive(true);
        // Switching the module on isn't enough when something above it is inactive. The throw
        // leads to the same cleanup as other failures.
        if (!card->IsActiveAndEnabled()) throw std::runtime_error("命运抉择确认面板未能激活。");
        card->ConfigureSkillBondHintPanelPosition(true);
        card->SetSkillPreview(skillData, std::max(1, level));
        uiAnimator->PlayOnPanelHide();
        place_.Enter();
        GameplayInputGate::LockAll(this);
        // The pause for reading begins when the animator calls back, not when the entrance starts.
        uiAnimator->PlayConfirmationEntrance(&card->Transform().MakeRect(), [this] {
            // It comes unasked, as the last enemy falls under the player's clicks.
            for (const Ref<Button>& button : {confirmButton, skipButton})
                button->TakeNoPressFor(kSecondsToRead);
        });
    } catch (const std::exception& failure) {
        GameLog::LogError(std::string("[FateChoice] 显示确认面板失败，已恢复玩法输入。\n") + failure.what());
        // The failure may come after the lock was taken, and without this the player would be left
        // with locked input.
        Close();
        return false;
    }
    // Stored last, so a failed attempt never counts as an open question and its handler is never
    // called.
    resolvedCallback = std::move(onAnswer);
    return true;
}

void FateChoiceSelectionPanel::Resolve(bool keeps) {
    // Emptied before anything else, so a second click finds no question. The local copy also
    // survives OnDisable, should closing the module disable this component.
    const auto onAnswer = std::exchange(resolvedCallback, nullptr);
    if (!onAnswer) return;
    uiAnimator->PlayOnPanelHide();
    Close();
    // Called last, when the input is free again and no question is open, so the handler may ask
    // the next one at once.
    onAnswer(keeps);
}

void FateChoiceSelectionPanel::Close() {
    mainModule->SetActive(false);
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
}

void FateChoiceSelectionPanel::OnEnable() {
    if (confirmButton)
        clicks_ += confirmButton->clicked.listeners.Subscribe([this] { ConfirmSkillSelection(); });
    if (skipButton) clicks_ += skipButton->clicked.listeners.Subscribe([this] { SkipSkillSelection(); });
}

void FateChoiceSelectionPanel::OnDisable() {
    // Enabling subscribes anew, so clicks left in place here would be handled twice later.
    clicks_.Clear();
    resolvedCallback = nullptr;
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
}

}  // namespace game
