#pragma once

#include "debug_console/console/option_list.h"
#include "tutorials/dialogue/dialogue_data.h"

namespace game {
class CampNpcController;
}

namespace game::console {

// Lists the dialogues that the camp could play now, made by the game's own builders, and plays one of them.
class DialogueReplay {
public:
    struct Submission {
        std::string label;
        DialoguePlayback playback;
    };

    // By speaker; and the dialogues of the selected group.
    OptionList groups, presets;

    // Looks twice a second whether somebody has come or gone.
    void RefreshDialogueTestSourcesIfChanged();
    // Both selections stay while their names do.
    void RefreshDialogueTestPresets();
    void RefreshVisibleDialogueTestPresets();
    void Forget() { dialogueTestSourceSignature_.reset(); }

    // Of the selected one; empty when it can be played.
    std::string GetDialogueTestUnavailableReason() const;
    void PlayDialogueTest();

    const std::string& SourceSummary() const { return dialogueTestSourceSummary_; }
    const std::string& Message() const { return dialogueTestMessage_; }
    // The last six, oldest first.
    const std::vector<Submission>& History() const { return dialogueTestHistory_; }

private:
    struct Preset {
        std::string group, label;
        std::optional<DialogueData> dialogue;
        Ref<CampNpcController> npc;
    };

    void AddDialogueTestPreset(std::string label, std::optional<DialogueData> dialogue,
                               CampNpcController* npc);
    void AddPresetsOf(CampNpcController& npc);
    const Preset* Selected() const;

    std::vector<Preset> dialogueTestPresets_;
    std::optional<std::string> dialogueTestSourceSignature_;
    double dialogueTestNextSourceCheck_ = 0;
    std::string dialogueTestSourceSummary_, dialogueTestMessage_;
    int dialogueTestSubmissionCount_ = 0;
    std::vector<Submission> dialogueTestHistory_;
};

}  // namespace game::console
