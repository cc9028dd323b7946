/*
 * Keeps the progress of an ordered list of tutorials by listening to what the event channel
 * announces. Each TryStart method comes down to an index that TryStartTutorialAt checks and
 * starts. When a tutorial completes or is skipped, its config's name is looked up in the list and
 * remembered, and once nothing is left open OnAllTutorialsCompleted is raised. Names tie the two
 * sides together, so the name that a tutorial's logic gives must equal the tutorialName of its
 * config.
 */
#include "tutorials/first_run/tutorial_sequence_controller.h"

#include "engine/registry/register.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_runner.h"

namespace game {

using Controller = TutorialSequenceController;

REGISTER_TYPE(TutorialSequenceController)
    .Field("tutorialSequence", &Controller::tutorialSequence)
    .Field("debugMode", &Controller::debugMode);

Event<> Controller::OnAllTutorialsCompleted;

// The handlers hold this, so OnDisable has to clear them.
void Controller::OnEnable() {
    for (auto* ending : {&TutorialEventChannel::OnTutorialComplete, &TutorialEventChannel::OnTutorialSkip})
        subscriptions_ += ending->Subscribe([this](TutorialConfig& config) { OnTutorialEnded(config); });
}

void Controller::Trace(const std::string& text) const {
    if (debugMode) GameLog::LogInfo("[TutorialSequenceController] " + text);
}

bool Controller::Refuse(const std::string& why) const {
    Trace(why);
    return false;
}

TutorialLogicBase* Controller::At(std::int32_t index) const {
    return index >= 0 && index < TotalTutorialCount()
               ? tutorialSequence[static_cast<std::size_t>(index)].Get()
               : nullptr;
}

// The first match wins when names repeat. Empty slots are passed over, so they cannot match an
// empty name.
std::int32_t Controller::IndexOf(const std::string& name) const {
    for (std::int32_t i = 0; i < TotalTutorialCount(); ++i)
        if (At(i) && GetTutorialName(At(i)) == name) return i;
    return -1;
}

std::string Controller::GetTutorialName(const TutorialLogicBase* tutorial) {
    if (!tutorial) return "";
    const std::string name = tutorial->GetTutorialName();
    return name.empty() ? std::string(tutorial->Class().Name()) : name;
}

// Without a runner or a config no ending could be recorded, so such an entry counts as completed;
// otherwise it would keep the sequence open for ever.
bool Controller::IsTutorialCompleted(const TutorialLogicBase* tutorial) const {
    const TutorialRunner* runner = tutorial ? tutorial->TryGet<TutorialRunner>() : nullptr;
    return !runner || !runner->config || completedTutorialNames_.contains(runner->config->tutorialName);
}

std::int32_t Controller::GetNextUncompletedIndex(std::int32_t startIndex) const {
    for (std::int32_t i = startIndex; i < TotalTutorialCount(); ++i)
        if (!IsTutorialCompleted(At(i))) return i;
    return -1;
}

std::vector<TutorialSequenceInfo> Controller::GetSequenceInfo() const {
    std::vector<TutorialSequenceInfo> all;
    // An empty slot is listed as not completed here, though IsTutorialCompleted answers true for
    // null.
    for (std::int32_t i = 0; i < TotalTutorialCount(); ++i)
        all.push_back({i, GetTutorialName(At(i)), At(i) && IsTutorialCompleted(At(i)),
                       i == currentTutorialIndex_, At(i)});
    return all;
}

void Controller::OnTutorialEnded(const TutorialConfig& config) {
    const std::int32_t index = IndexOf(config.tutorialName);
    if (index < 0) return;
    completedTutorialNames_.insert(config.tutorialName);
    Trace(Format("教程完成: {0} (索引: {1})", config.tutorialName, index));
    // Cleared before the raise, because a listener may start a tutorial there, and clearing
    // afterwards would wipe its index.
    if (index == currentTutorialIndex_) currentTutorialIndex_ = -1;
    if (!AllTutorialsCompleted()) return;
    Trace("所有教程已完成！");
    OnAllTutorialsCompleted.Raise();
}

bool Controller::TryStartTutorialAt(std::int32_t index) {
    if (index < 0 || index >= TotalTutorialCount()) return Refuse(Format("无效的教程索引: {0}", index));
    TutorialLogicBase* tutorial = At(index);
    if (!tutorial) return Refuse(Format("索引 {0} 处的教程为空", index));
    if (IsTutorialCompleted(tutorial)) return Refuse("教程已完成，跳过: " + GetTutorialName(tutorial));
    // Set before the start, so that a tutorial that ends inside StartTutorial is still recognised
    // as the current one by OnTutorialEnded.
    currentTutorialIndex_ = index;
    Trace(Format("启动教程: {0} (索引: {1})", GetTutorialName(tutorial), index));
    tutorial->StartTutorial();
    return true;
}

bool Controller::TryStartNextTutorial() {
    const std::int32_t index = GetNextUncompletedIndex(0);
    return index < 0 ? Refuse("没有未完成的教程") : TryStartTutorialAt(index);
}

bool Controller::TryStartTutorialByName(const std::string& name) {
    const std::int32_t index = IndexOf(name);
    return index < 0 ? Refuse("未找到教程: " + name) : TryStartTutorialAt(index);
}

}  // namespace game
