/*
 * Carries skill triggers to their listeners in two forms. A plain trigger is a notice that returns
 * nothing, while a trigger with a value is a question whose answer ModifyValue turns back into a
 * plain number. Both events are static, so a reset hook clears their listeners.
 */
#include "skills/skill_event_manager.h"

#include "core/logging/game_log.h"
#include "engine/base/cleanup_batch.h"
#include "engine/scene/process_hooks.h"

namespace game {

Event<ESkillTriggerType> SkillEventManager::OnSkillTriggered;
Question<SkillValue, ESkillTriggerType, const SkillValue&> SkillEventManager::OnSkillTriggeredWithObject;

namespace {

REGISTER_HOOK(ProcessStage::Reset, "SkillEventManager", [] {
    SkillEventManager::OnSkillTriggered.Clear();
    SkillEventManager::OnSkillTriggeredWithObject.Clear();
});

template <class T>
T AnswerOrOwn(ESkillTriggerType trigger, T value) {
    const SkillValue answer = SkillEventManager::TriggerSkillEvent(trigger, value);
    // An answer of another type gives null here: an integer answered to a float question is
    // ignored, and the raiser keeps its float.
    const T* typed = std::get_if<T>(&answer);
    return typed ? *typed : value;
}

}  // namespace

void SkillEventManager::TriggerSkillEvent(ESkillTriggerType trigger) {
    const auto listeners = OnSkillTriggered.Capture();
    CombatCleanupBatch batch;
    for (std::size_t i = 0; i < listeners.Count(); ++i) batch.Run([&] { listeners.Call(i, trigger); });
    // The failures gathered in the loop come out here together, after the last listener has run.
    try {
        batch.ThrowIfFailed();
    } catch (...) {
        GameLog::LogException(std::current_exception());
    }
}

SkillValue SkillEventManager::TriggerSkillEvent(ESkillTriggerType trigger, const SkillValue& value) {
    return OnSkillTriggeredWithObject.LastAnswer({}, trigger, value);
}

float SkillEventManager::ModifyValue(ESkillTriggerType trigger, float value) {
    return AnswerOrOwn(trigger, value);
}

std::int32_t SkillEventManager::ModifyValue(ESkillTriggerType trigger, std::int32_t value) {
    return AnswerOrOwn(trigger, value);
}

}  // namespace game
