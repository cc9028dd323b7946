#pragma once

#include "core/scene/singleton.h"
#include "tutorials/first_run/tutorial_logic_base.h"

#include <set>

namespace game {

struct TutorialSequenceInfo {
    std::int32_t index = 0;
    std::string name;
    bool isCompleted = false, isCurrent = false;
    Ref<TutorialLogicBase> logic;
};

// Remembers which of a list of tutorials have ended in this scene, and can start the next.
class TutorialSequenceController : public Singleton<TutorialSequenceController> {
public:
    static Event<> OnAllTutorialsCompleted;

    std::vector<Ref<TutorialLogicBase>> tutorialSequence;
    bool debugMode = false;

    // The one that this controller has started, until it ends.
    TutorialLogicBase* CurrentTutorial() const { return At(currentTutorialIndex_); }
    std::int32_t CurrentTutorialIndex() const { return currentTutorialIndex_; }
    std::int32_t TotalTutorialCount() const { return static_cast<std::int32_t>(tutorialSequence.size()); }
    bool AllTutorialsCompleted() const { return GetNextUncompletedIndex(0) < 0; }
    std::int32_t GetNextUncompletedIndex(std::int32_t startIndex) const;
    // A skipped one too, and one that could never run.
    bool IsTutorialCompleted(const TutorialLogicBase* tutorial) const;
    static std::string GetTutorialName(const TutorialLogicBase* tutorial);
    std::vector<TutorialSequenceInfo> GetSequenceInfo() const;

    bool TryStartNextTutorial();
    bool TryStartTutorialAt(std::int32_t index);
    bool TryStartTutorialByName(const std::string& name);

    void OnEnable() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    TutorialLogicBase* At(std::int32_t index) const;
    std::int32_t IndexOf(const std::string& name) const;
    void OnTutorialEnded(const TutorialConfig& config);
    void Trace(const std::string& text) const;
    bool Refuse(const std::string& why) const;

    std::int32_t currentTutorialIndex_ = -1;
    std::set<std::string> completedTutorialNames_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
