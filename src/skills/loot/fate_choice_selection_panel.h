#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "ui/widgets/windows/open_window.h"

#include <functional>

namespace engine {
class Button;
}

namespace game {

class SkillDataSO;
class SkillOptionUI;
class SkillSelectionAnimator;

// Asks whether the dice shall keep the skill that it rolled. It is made when it is first needed, and locks
// gameplay input for as long as it asks.
class FateChoiceSelectionPanel : public Component {
public:
    static constexpr std::string_view ResourcePath = "Prefabs/UI/Skill/FateChoiceSelectionPanel";

    Ref<SceneObject> mainModule;
    Ref<SkillOptionUI> card;
    Ref<SkillSelectionAnimator> uiAnimator;
    Ref<Button> confirmButton, skipButton;

    // False when the question can't be shown or another is open; the handler is not called then.
    static bool ShowConfirmation(SkillDataSO* skillData, std::int32_t level,
                                 std::function<void(bool)> onAnswer);
    // Nothing can be seen or clicked beneath the question: no window may open while it is up.
    static bool IsAsking();
    // Answers an open question with no.
    static void CancelActiveConfirmation();
    static FateChoiceSelectionPanel* GetOrCreate();

    void ConfirmSkillSelection() { Resolve(true); }
    void SkipSkillSelection() { Resolve(false); }

    void OnEnable() override;
    void OnDisable() override;

private:
    bool Show(SkillDataSO& skillData, std::int32_t level, std::function<void(bool)> onAnswer);
    void Resolve(bool keeps);
    void Close();

    // It wants an answer, and Escape is none.
    OpenWindow place_{[] {}};
    // Empty while no question is open.
    std::function<void(bool)> resolvedCallback;
    SubscriptionBag clicks_;
};

}  // namespace game
