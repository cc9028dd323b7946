#include "skills/skill.h"

#include "camp/camp_food_run_effect_controller.h"
#include "engine/audio/sound_system.h"
#include "engine/base/numbers.h"
#include "engine/scene/world.h"
#include "presentation/audio/audio_manager.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_manager.h"

namespace game {

void Skill::LevelUp() {
    stack_ = AddSaturating(stack_, 1);
    UpdateValues();
}

float Skill::Value(std::size_t index, float fallback) const {
    return NewMetaSkillHelpers::GetValue(SkillData(), stack_, index, fallback);
}

void Skill::Execute() {
    if (CheckCanExecute()) ConsumeResources();
}

SkillValue Skill::Execute(const SkillValue& value) {
    if (!CheckCanExecute()) return {};
    ConsumeResources();
    return value;
}

bool Skill::CheckCanExecute() const {
    switch (data_->SkillCastLimit) {
        case ESkillCastLimit::UseTimes: return _useTimes > 0;
        case ESkillCastLimit::Cooldown: return _cooldown <= 0;
    }
    return false;
}

void Skill::SetCooldown(float seconds) {
    if (seconds == _cooldown) return;
    const bool becomesReady = _cooldown > 0 && seconds <= 0;
    // A tick leaves the dial's full length alone; a jump in either direction starts a new dial.
    const float twoFrames = 2 * World::Current().Clock().Delta();
    if (seconds <= 0)
        _cooldownMaxForUI = 0;
    else if (seconds > _cooldown || _cooldown <= 0 || seconds < _cooldown - twoFrames)
        _cooldownMaxForUI = seconds;
    _cooldown = seconds;
    if (data_->SkillCastLimit == ESkillCastLimit::Cooldown) UpdateResourceRatioUI();
    if (!becomesReady || data_->SkillType != ESkillType::Active || !NewMetaSkillHelpers::IsInCombat()) return;
    // Its button stands in a corner, where nobody looks in a fight.
    static const SoundEventId chime = SoundEventId::OfPath("event:/Fight/SkillReady");
    SoundSystem::Shared().PlayOnce(chime);
}

void Skill::SetUseTimes(std::int32_t uses) {
    if (uses == _useTimes) return;
    _useTimes = uses;
    if (data_->SkillCastLimit == ESkillCastLimit::UseTimes) UpdateResourceRatioUI();
}

std::int32_t Skill::UseTimesMax() const {
    return ToInt32(data_->SkillCastLimitValue);
}

std::optional<std::int32_t> Skill::UsesLeft() const {
    if (data_->SkillCastLimit != ESkillCastLimit::UseTimes) return {};
    return _useTimes;
}

void Skill::UpdateCooldown() {
    if (_cooldown > 0) SetCooldown(_cooldown - World::Current().Clock().Delta());
}

void Skill::ConsumeResources() {
    if (data_->SkillCastLimitValue <= 0) return;
    if (data_->SkillCastLimit == ESkillCastLimit::UseTimes)
        SetUseTimes(_useTimes - 1);
    else
        SetCooldown(data_->SkillCastLimitValue);
    PlayBounce();
}

void Skill::ResetResources() {
    SetCooldown(0);
    _cooldownMaxForUI = 0;
    SetUseTimes(ResolveUseTimesWithGlobalBonus(data_->SkillCastLimitValue));
}

bool Skill::GrantExtraUseOrRefreshCooldown() {
    if (data_->SkillType != ESkillType::Active) return false;
    if (data_->SkillCastLimit == ESkillCastLimit::UseTimes)
        SetUseTimes(AddSaturating(_useTimes, 1));
    else if (_cooldown > 0)
        SetCooldown(0);
    else
        return false;
    PlayBounce();
    return true;
}

std::int32_t Skill::ResolveUseTimesWithGlobalBonus(float baseUseTimes) const {
    const std::int32_t uses = Skill_Stopwatch::ResolveActiveSkillUseTimes(baseUseTimes);
    if (data_->SkillType != ESkillType::Active) return uses;
    return CampFoodRunEffectController::ResolveActiveSkillUseTimes(uses);
}

SkillItemUI* Skill::LinkedItemUI() const {
    return linkedItemUI.Get();
}

void Skill::SetLinkedItemUI(SkillItemUI* itemUI) {
    linkedItemUI = itemUI;
    UpdateResourceRatioUI();
}

void Skill::PlayBounce() const {
    if (linkedItemUI) linkedItemUI->PlayBounceFeedback();
}

void Skill::PlayFlash() const {
    if (linkedItemUI) linkedItemUI->PlayFlashFeedback();
}

void Skill::UpdateResourceRatioUI() {
    if (!linkedItemUI) return;
    linkedItemUI->SetUsesLeft(UsesLeft());
    if (data_->SkillCastLimitValue <= 0) {
        linkedItemUI->SetMaskRatio(1);
        return;
    }
    const bool isCounted = data_->SkillCastLimit == ESkillCastLimit::UseTimes;
    const float ratio = isCounted ? UpdateUseTimesRatioUI() : UpdateCooldownRatioUI();
    linkedItemUI->SetMaskRatio(ratio);
    linkedItemUI->PlayChargedFeedback(data_->SkillType == ESkillType::Active, ratio);
}

float Skill::UpdateCooldownRatioUI() {
    if (_cooldownMaxForUI <= 0) _cooldownMaxForUI = _cooldown > 0 ? _cooldown : data_->SkillCastLimitValue;
    if (_cooldownMaxForUI <= 0) return 1;
    if (_cooldown <= 0) {
        _cooldownMaxForUI = 0;
        return 1;
    }
    return 1 - Clamp01(_cooldown / _cooldownMaxForUI);
}

float Skill::UpdateUseTimesRatioUI() {
    const std::int32_t most = ResolveUseTimesWithGlobalBonus(data_->SkillCastLimitValue);
    return most < 1 ? 0 : Clamp01(static_cast<float>(_useTimes) / static_cast<float>(most));
}

void ActiveSkill::Execute() {
    if (!CheckCanExecute()) return;
    ConsumeResources();
    PlayCast();
}

SkillValue ActiveSkill::Execute(const SkillValue& value) {
    ActiveSkill::Execute();
    return value;
}

void ActiveSkill::ConsumeResources() {
    if (SkillData()->SkillCastLimit == ESkillCastLimit::UseTimes)
        SetUseTimes(UseTimes() - 1);
    else
        StartCooldown(SkillData()->SkillCastLimitValue);
    PlayBounce();
}

void ActiveSkill::StartCooldown(float seconds) {
    SetCooldown(seconds);
    SetCooldown(SkillEventManager::ModifyValue(ESkillTriggerType::OnActiveSkillCooldownConsumed, seconds));
}

void ActiveSkill::PlayCast() {
    if (SkillManager* manager = SkillManager::TryGetExisting()) manager->PlaySkillCastFeedback();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_Skill_Release);
}

}  // namespace game
