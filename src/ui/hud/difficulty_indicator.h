#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "run/difficulty/run_difficulty_state.h"

#include <optional>

namespace engine {
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

class DifficultyProfile;
class EnemyEnhanceProgressTooltip;
struct CustomDifficultyModifierDefinition;

// The shield with the run's difficulty level; it is hidden at level 0. Under the pointer it lists what is
// harder.
class DifficultyIndicator : public Component,
                            public PointerEnterHandler,
                            public PointerExitHandler,
                            public PointerClickHandler,
                            public ScrollHandler {
public:
    Ref<Image> icon;
    Ref<Sprite> normalSprite, highlightSprite;
    Ref<Label> levelText;
    // Left open, the scene's first one is taken.
    Ref<EnemyEnhanceProgressTooltip> tooltip;

    void Refresh();
    void ShowDetails();
    static std::int32_t GetLevel(const RunDifficultySnapshot* state) {
        return DifficultyRewardRules::GetLevel(state);
    }
    // Null when the profile has no such modifier.
    static const CustomDifficultyModifierDefinition* ResolveDefinition(
        const DifficultyProfile& profile, const DifficultyModifierSnapshotEntry& entry);

    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override;
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnScroll(PointerEvent* event) override;

private:
    std::int32_t Level() const { return snapshot_ ? GetLevel(&*snapshot_) : 0; }
    std::string DescribeDifficulty() const;
    void HideDetails();

    // What is shown.
    std::optional<RunDifficultySnapshot> snapshot_;
    Subscription localeSubscription_;
    bool isHovered_ = false;
};

}  // namespace game
