#pragma once

#include "core/scene/singleton.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "tutorials/dialogue/typing_bounce.h"

namespace engine {
class CanvasGroup;
class Label;
}  // namespace engine

namespace game {

// Types out the speech bubbles of warned towers, one track for each channel. It runs on game time.
class ItemWarningDialoguePanel : public Singleton<ItemWarningDialoguePanel>, public TypingBounce {
public:
    static constexpr std::string_view DefaultChannel = "__default__";

    // Each track is a copy of the group's object, in which the two others are found by their names.
    Ref<CanvasGroup> canvasGroup;
    Ref<SceneObject> bounceContainer, body;
    float followSpeed = 10;
    Vector3 offset;
    // Characters a second.
    float dialogueTypeSpeed = 10;
    float dialogueLifetimeBase = 2, dialogueLifetimePerCharacter = 0.1f;

    // Null when its template can't be loaded.
    static ItemWarningDialoguePanel* GetOrCreateInstance();
    bool ShowWarningDialogue(const std::string& channelKey, std::string text, engine::Transform* target,
                             bool flipHorizontally);
    // At once.
    void HideWarningDialogue(std::string_view channelKey);

    void OnCreate() override;
    void OnUpdate() override;

private:
    struct DialogueTrack {
        Ref<CanvasGroup> group;
        Ref<SceneObject> body, bounceContainer;
        Ref<Label> text;
        Ref<engine::Transform> followTarget;
        RoutineHandle typing;
        Tween fade, bounce;
        bool flipHorizontally = false;
        bool isShowing = false;
    };

    DialogueTrack& AddTrack(const std::string& key, SceneObject& content);
    void Stop(DialogueTrack& track) const;
    void HideWithFade(DialogueTrack& track) const;
    Vector3 PlaceOf(const DialogueTrack& track) const;
    Routine Type(DialogueTrack* track, std::string text);
    void BounceFor(DialogueTrack& track, char32_t character, std::int32_t& letterCount) const;

    // Tracks keep their address.
    OrderedMap<std::string, DialogueTrack> tracks_;
};

}  // namespace game
