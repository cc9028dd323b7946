#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/scene/object.h"

#include <optional>
#include <string>
#include <vector>

namespace game {

// LongLong is the dragon.
enum class DialogueSpeaker : std::int32_t { Player, LongLong };

enum class DialoguePlayMode : std::int32_t {
    Simultaneous,  // Beside all else, but one line at a time over each speaker.
    Queue,         // One after the other, whoever speaks.
    Interrupt      // Ends all that is showing or waiting, then queues.
};

enum class DialogueType : std::int32_t {
    Shop,
    Night,
    Combat,
    Combat_Weapon,
    Win,
    Combination,
    Crisis_LongLong,
    Crisis_Princess,
    Clutch_Win,
    FirstAid,
    GuguGaga,
    Camp_WeaponGuide,
    Camp_ItemUnlock_01,
    Camp_ItemUnlock_02,
    Camp_ItemUnlock_03,
    Camp_ItemUnlock_04,
    Camp_TeleportGuide,
    ActiveSkill_Reminder
};

enum class DialogueTimingMode : std::int32_t { Normal, FixedDuration, CharacterScaled };

// How long a bubble stays once its text is typed.
struct DialogueTiming {
    DialogueTimingMode Mode = DialogueTimingMode::Normal;
    // Seconds of a fixed duration; below 0 the panel's own.
    float Value = 0;
    std::optional<float> CharacterScaleOverride;

    static DialogueTiming Normal() { return {}; }
    static DialogueTiming FixedDuration(float seconds) {
        return {DialogueTimingMode::FixedDuration, seconds};
    }
    static DialogueTiming CharacterScaled(std::optional<float> scale = {});
    float GetDuration(int characterCount, float baseDuration, float perCharacter, float characterScale,
                      float fixedDuration) const;
};

struct DialogueLine {
    // A '|' begins another bubble.
    std::string Text;
    DialogueSpeaker Speaker = DialogueSpeaker::Player;
    // The bubble stands over this in place of the speaker.
    Ref<SceneObject> FollowTarget;
    bool HasCustomTarget = false;
    std::optional<DialogueTiming> Timing;

    static DialogueLine Over(SceneObject* target, std::string text,
                             std::optional<DialogueTiming> timing = {});
    // These draw one of the numbered entries at random; without entries the text is empty. "{Up}" in it is
    // the key that walks up.
    static DialogueLine FromType(DialogueType type, DialogueSpeaker speaker, SceneObject* target = nullptr);
    static DialogueLine FromKeyPrefix(std::string_view keyPrefix, DialogueSpeaker speaker,
                                      SceneObject* target = nullptr);
    // Entries of a longer prefix don't count.
    static int CountEntries(std::string_view keyPrefix);
    // The words of one bubble, spoken in the language with that code, in the selected one. Words that no
    // table holds stay as they are.
    static std::string Translate(const std::string& spoken, std::string_view localeCode);
};

// Lines that are said together. Empty ones are dropped.
class DialogueData {
public:
    DialogueData(DialoguePlayMode playMode, const std::vector<DialogueLine>& lines,
                 std::optional<float> continuationCharacterScale = {});

    std::vector<DialogueLine> Lines;
    DialoguePlayMode PlayMode;
    // For a speaker's first line, and for those that follow it.
    DialogueTiming GroupStartTiming, GroupContinuationTiming;
};

// Tells when a dialogue is over. Copies are the same one, and a routine can wait for it.
class DialoguePlayback {
public:
    explicit DialoguePlayback(int lineCount = 0) : state_(std::make_shared<State>(State{lineCount})) {}

    bool IsCompleted() const { return state_->remainingLines == 0; }
    bool IsCancelled() const { return state_->isCancelled; }
    bool KeepWaiting() const { return !IsCompleted(); }
    void CompleteLine() const { state_->remainingLines = std::max(0, state_->remainingLines - 1); }
    void Cancel() const { *state_ = {0, true}; }
    bool operator==(const DialoguePlayback&) const = default;

private:
    struct State {
        int remainingLines;
        bool isCancelled = false;
    };
    std::shared_ptr<State> state_;
};

}  // namespace game
