#include "skills/hud/active_skill_btn.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/key_board_manager.h"
#include "run/loop/level_manager.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/widgets/looks/skill_level_ring.h"

namespace game {

REGISTER_TYPE(ActiveSkillBtn)
    .Field("skillImage", &ActiveSkillBtn::skillImage)
    .Field("cooldownMask", &ActiveSkillBtn::cooldownMask)
    .Field("cooldownText", &ActiveSkillBtn::cooldownText)
    .Field("useTimesText", &ActiveSkillBtn::useTimesText)
    .Field("keyText", &ActiveSkillBtn::keyText)
    .Field("levelRing", &ActiveSkillBtn::levelRing);

void ActiveSkillBtn::OnCreate() {
    cooldownMask->SetKind(ImageKind::Filled);
    cooldownMask->SetFillMethod(FillMethod::Radial);
}

void ActiveSkillBtn::OnEnable() {
    const auto markStale = [this](auto...) { isStale_ = true; };
    for (Event<SkillDataSO*>* event :
         {&SkillUIManager::OnSkillAdded, &SkillUIManager::OnSkillRemoved, &SkillUIManager::OnSkillLevelUp,
          &SkillUIManager::OnSkillDisplayChanged})
        subscriptions_ += event->Subscribe(markStale);
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(markStale);
    subscriptions_ += KeyBoardManager::OnKeyBindingChanged.Subscribe(markStale);
}

void ActiveSkillBtn::OnUpdate() {
    if (isStale_) Refresh();
    UpdateCooldownUI();
    const Skill* skill = GetManualSkill();
    SkillItemUI* slot = skill ? skill->LinkedItemUI() : nullptr;
    StandBefore(Object().GetOrAdd<CanvasGroup>().BlocksPointer() ? slot : nullptr);
    if (!slot) return;
    if (const Vector3 place = slot->Transform().Position(); !Approximately(place, Transform().Position()))
        Transform().SetPosition(place);
    // It bounces for the slot, which nobody sees.
    if (const Vector3 scale = slot->iconImage->Transform().Parent()->LocalScale();
        scale != Transform().LocalScale())
        Transform().SetLocalScale(scale);
}

void ActiveSkillBtn::StandBefore(SkillItemUI* slot) {
    if (coveredSlot_.Get() == slot) return;
    if (coveredSlot_) coveredSlot_->SetBehindButton(false);
    coveredSlot_ = slot;
    if (slot) slot->SetBehindButton(true);
}

void ActiveSkillBtn::OnPointerDown(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    if (SkillManager* skills = SkillManager::TryGetExisting()) skills->TryExecuteManualSkill();
}

void ActiveSkillBtn::OnPointerEnter(PointerEvent*) {
    const Skill* skill = GetManualSkill();
    hoveredSlot_ = skill ? skill->LinkedItemUI() : nullptr;
    // Without an event: the button is larger than the slot, which would take its rim for a miss.
    if (hoveredSlot_ && !MobileTooltipInteraction::Enabled()) hoveredSlot_->OnPointerEnter(nullptr);
}

void ActiveSkillBtn::OnPointerExit(PointerEvent* event) {
    if (const Ref<SkillItemUI> slot = std::exchange(hoveredSlot_, nullptr)) slot->OnPointerExit(event);
}

Skill* ActiveSkillBtn::GetManualSkill() {
    if (std::exchange(isStale_, false)) {
        const SkillManager* skills = SkillManager::TryGetExisting();
        const SkillList manual = skills ? skills->GetManualActiveSkills() : SkillList();
        _cachedSkill = manual.empty() ? nullptr : manual.front();
    }
    return _cachedSkill.lock().get();
}

void ActiveSkillBtn::Refresh() {
    isStale_ = true;
    const Skill* skill = GetManualSkill();
    if (!skill || !NewMetaSkillHelpers::IsInCombat()) return Hide();
    Show(*skill->DisplayData());
    UpdateLevelRing(*skill);
}

void ActiveSkillBtn::Show(SkillDataSO& skillData) {
    if (skillData.Icon) skillImage->SetSprite(skillData.Icon);
    if (const KeyBoardManager* keys = KeyBoardManager::TryGetExisting(); keys && keyText) {
        keyText->SetText(keys->GetKeyName(EKeyBoardType::ActiveSkill));
        // A key may be given to something else.
        keyText->Object().Parent()->Get<Image>().SetEnabled(!keyText->Text().empty());
    }
    SetVisible(true);
}

void ActiveSkillBtn::Hide() {
    SetVisible(false);
    SetUseTimesVisible(false);
}

void ActiveSkillBtn::SetVisible(bool isVisible) {
    CanvasGroup& group = Object().GetOrAdd<CanvasGroup>();
    group.SetAlpha(isVisible ? 1 : 0);
    group.SetBlocksPointer(isVisible);
    group.SetInteractable(isVisible);
}

void ActiveSkillBtn::UpdateCooldownUI() {
    Skill* skill = GetManualSkill();
    // The dice spends the resources of the skill that it has rolled.
    if (skill) skill = skill->GetResourceConsumptionSkill();
    const std::optional<std::int32_t> uses = skill ? skill->UsesLeft() : std::nullopt;
    const bool isCooling = skill && !uses && skill->Cooldown() > 0;
    cooldownText->Object().SetActive(isCooling);
    SetUseTimesVisible(uses.has_value());

    float spent = 0;
    if (uses) {
        UpdateUseTimesText(*uses);
        if (const std::int32_t most = skill->UseTimesMax(); most >= 1)
            spent = 1 - Clamp01(static_cast<float>(*uses) / static_cast<float>(most));
    } else if (isCooling) {
        cooldownText->SetText(FormatNumber(skill->Cooldown(), "F1"));
        const float full = skill->CooldownMaxForUI() > 0 ? skill->CooldownMaxForUI()
                                                         : skill->DisplayData()->SkillCastLimitValue;
        if (full > 0) spent = Clamp01(skill->Cooldown() / full);
    }
    cooldownMask->SetFillAmount(spent);
}

void ActiveSkillBtn::UpdateLevelRing(const Skill& skill) {
    if (levelRing) levelRing->SetLevel(skill.Stack(), skill.SkillData()->MaxStack);
}

void ActiveSkillBtn::SetUseTimesVisible(bool isVisible) {
    // The number stands on a disc, which comes and goes with it.
    useTimesText->Object().Parent()->SetActive(isVisible);
}

void ActiveSkillBtn::UpdateUseTimesText(std::int32_t uses) {
    useTimesText->SetText(ToText(uses));
}

}  // namespace game
