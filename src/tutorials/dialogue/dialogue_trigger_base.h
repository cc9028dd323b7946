#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "tutorials/dialogue/dialogue_data.h"

namespace game {

class DialogueManager;

// Makes somebody speak when something happens. It sits on the scene's dialogue manager, or below it.
class DialogueTriggerBase : public Component {
public:
    DialogueManager* Manager() const;

    void OnCreate() override;

private:
    Ref<DialogueManager> manager_;
};

// Puts the triggers on the dialogue manager of each run and of the camp, so that no scene has to carry them.
class DialogueTriggerInstaller {
public:
    // For the scenes that are there, and for all that the world loads later.
    static void Initialize();
    // A trigger that the manager has already is kept.
    static void InstallForManager(DialogueManager& manager);

private:
    static void OnSceneLoaded(Scene& scene);
};

}  // namespace game
