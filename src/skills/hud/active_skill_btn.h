#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <memory>

namespace engine {
class Image;
class Label;
}  // namespace engine

namespace game {

class Skill;
class SkillDataSO;
class SkillItemUI;
class SkillLevelRing;

// The round button that fires the active skills in combat. It shows the first of them with its cooldown or
// its uses, and lies over that skill's slot.
class ActiveSkillBtn : public Component,
                       public PointerDownHandler,
                       public PointerEnterHandler,
                       public PointerExitHandler {
public:
    Ref<Image> skillImage, cooldownMask;
    Ref<Label> cooldownText, useTimesText;
    // Names the key that does the same.
    Ref<Label> keyText;
    Ref<SkillLevelRing> levelRing;

    void Refresh();
    void Show(SkillDataSO& skillData);
    void Hide();
    void UpdateCooldownUI();
    void UpdateLevelRing(const Skill& skill);
    void SetUseTimesVisible(bool isVisible);
    void UpdateUseTimesText(std::int32_t uses);
    Skill* GetManualSkill();

    void OnPointerDown(PointerEvent* event) override;
    // What the slot beneath has to tell, it tells here too.
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { Refresh(); }
    void OnUpdate() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    void SetVisible(bool isVisible);
    void StandBefore(SkillItemUI* slot);

    std::weak_ptr<Skill> _cachedSkill;
    Ref<SkillItemUI> coveredSlot_, hoveredSlot_;
    // The skill manager hears the same events, and may hear them after this button.
    bool isStale_ = true;
    SubscriptionBag subscriptions_;
};

}  // namespace game
