#pragma once

#include "core/scene/singleton.h"
#include "engine/scene/routine.h"
#include "tutorials/dialogue/dialogue_data.h"

#include <deque>

namespace game {

class DialoguePanel;

// Decides which line is shown when. Each object that speaks is a channel, which shows one line at a time.
class DialogueManager : public Singleton<DialogueManager> {
public:
    // Lines without anybody to stand over are dropped.
    DialoguePlayback Play(const DialogueData& dialogue);
    // For whoever holds the player until all is said: with a click, Space, Enter or the key that interacts he
    // hurries it along.
    static Routine HearOut(DialoguePlayback playback);
    bool IsDialoguePlaying() const {
        return !activeLines_.empty() || !queueLines_.empty() || !simultaneousLines_.empty();
    }
    void CancelAll();
    // Leaves the place above a speaker to something else, for as long as that lives: what is being said there
    // ends, and what would be said is left out.
    void KeepQuiet(const SceneObject& speaker, Component& meanwhile);
    // Leaves out its lines that wait. What is being said goes on.
    void DropUnsaid(const DialoguePlayback& playback);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    struct PendingLine {
        std::string Text;
        Ref<SceneObject> Target;
        std::string Channel;
        DialogueTiming Timing;
        DialoguePlayback Playback;
    };

    SceneObject* ResolveSpeakerTarget(DialogueSpeaker speaker) const;
    static bool IsPlayerHurrying();
    void Hurry(const DialoguePlayback& playback);
    void Pump();
    bool CanBeSaid(const PendingLine& line) const;
    void StartLine(PendingLine line);
    void OnDialogueComplete(const std::string& channel);
    void OnLanguageChanged();

    Ref<DialoguePanel> panel_;
    std::string quietChannel_;
    Ref<Component> quietWhile_;
    Subscription completions_, languageChanges_;
    // Of the lines that are showing or waiting.
    std::string localeCode_;
    std::deque<PendingLine> queueLines_;
    std::vector<PendingLine> simultaneousLines_;
    std::map<std::string, DialoguePlayback> activeLines_;
    // The channel on which a queued line is showing.
    std::optional<std::string> activeQueueChannel_;
};

}  // namespace game
