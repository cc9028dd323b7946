#pragma once

#include "engine/base/event.h"
#include "engine/base/function_ref.h"
#include "engine/scene/component.h"
#include "tutorials/dialogue/dialogue_data.h"
#include "tutorials/dialogue/typing_bounce.h"

#include <map>

namespace engine {
class CanvasGroup;
class Label;
}  // namespace engine

namespace game {

// Draws the speech bubbles, one for each channel: it fades in, types its text with little hops, stays, and
// fades out. A bubble runs on game time and on no tween, so a change of scene or a restore that ends all
// tweens can't leave a dialogue waiting for ever.
class DialoguePanel : public Component, public TypingBounce {
public:
    static constexpr float FadeDuration = 0.3f;

    // Characters a second; at 0 or less all come at once.
    float dialogueTypeSpeed = 10;
    float dialogueLifetimeBase = 2;
    float dialogueLifetimePerCharacter = 0.1f;
    float dialogueLifetimeCharacterScale = 0.8f;
    float dialogueLifetimeFixed = 1;
    // An ideograph says more than a letter: as a typed character it counts so often.
    std::int32_t charactersPerIdeograph = 1;
    float followSpeed = 10;
    Vector3 offset;
    // The princess's lines stand here in a scene without her.
    Ref<SceneObject> followTarget;
    // The bubble that is copied for each channel, and its parts.
    Ref<CanvasGroup> canvasGroup;
    Ref<SceneObject> body, bounceContainer;

    // With the channel whose bubble has faded out.
    Event<const std::string&> OnDialogueComplete;

    void ShowLine(const std::string& channel, std::string text, SceneObject& target, DialogueTiming timing);
    // Gives each bubble other words. One that had begun to type shows them whole, and stays to be read.
    void Reword(FunctionRef<std::string(const std::string&)> reword);
    // Shows a line whole that is still being typed, and ends one that stands there to be read.
    void Hurry(const std::string& channel);
    // Fades out whatever it shows there.
    void End(const std::string& channel);
    // At once, and without completion.
    void StopAllTracks();
    bool HasActiveDialogue() const;
    // What the bubble with this label is going to have said; null while it is hidden.
    const std::string* WholeTextOf(const Label& label) const;
    void SetFollowTarget(SceneObject* target) { followTarget = target; }

    void OnCreate() override;
    void OnUpdate() override;

private:
    enum class Stage { Hidden, FadingIn, Typing, Holding, FadingOut };
    struct DialogueTrack {
        Ref<CanvasGroup> group;
        Ref<SceneObject> body, bounceContainer, target;
        Ref<Label> label;
        Stage stage = Stage::Hidden;
        std::string text;
        DialogueTiming timing;
        // Bytes of the text that are shown; characters and letters among them.
        std::size_t shown = 0;
        int characters = 0, letters = 0;
        // Until the next character, or the end of the hold.
        float waitSeconds = 0;
        // For how long it has stood there whole.
        float wholeSeconds = 0;
        float hopHeight = 0, hopSeconds = 0, hopElapsed = 0;
    };

    DialogueTrack& GetOrCreateTrack(const std::string& channel);
    static void Stop(DialogueTrack& track);
    // True in the frame in which the bubble is gone.
    bool Advance(DialogueTrack& track, float seconds);
    void Type(DialogueTrack& track);
    static std::string TypedText(const DialogueTrack& track);
    char32_t TakeCharacter(DialogueTrack& track) const;
    void Hop(DialogueTrack& track, char32_t character) const;
    void Move(DialogueTrack& track, float seconds) const;

    std::map<std::string, DialogueTrack> tracks_;
};

// Lets a text grow up to a width, at which it wraps. One of several lines has that width.
class DynamicTextSizer : public Component {
public:
    float maxWidth = 500;
    void OnLateUpdate() override;
};

}  // namespace game
