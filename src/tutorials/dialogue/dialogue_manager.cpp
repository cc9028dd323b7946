/*
 * Takes in dialogues, finds an object for each line to stand over and hands the lines to the panel
 * as channels become free. Play sorts accepted lines into a queue or a simultaneous list; Pump
 * starts what can start; the panel's completion event frees the channel and pumps again. The lines
 * of a dialogue share one playback, which counts down as they end, so a caller can wait for it.
 * Cancelling also completes a playback, so nobody is left waiting.
 */
#include "tutorials/dialogue/dialogue_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/format.h"
#include "engine/input/input.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "tutorials/dialogue/dialogue_panel.h"

namespace game {

REGISTER_TYPE(DialogueManager);

namespace {

// The object makes the channel, not the speaker: two speakers over the object with id 42 both use
// "target_42" and take turns.
std::string ChannelOf(const SceneObject& speaker) {
    return Format("target_{0}", speaker.InstanceId());
}

}  // namespace

void DialogueManager::OnCreate() {
    Singleton::OnCreate();
    panel_ = TryGet<DialoguePanel>();
}

void DialogueManager::OnEnable() {
    if (panel_)
        completions_ = panel_->OnDialogueComplete.Subscribe(this, &DialogueManager::OnDialogueComplete);
    languageChanges_ =
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { OnLanguageChanged(); });
    // Records the current language even if it changed while this was disabled, so lines accepted
    // later are translated from the right one.
    OnLanguageChanged();
}

void DialogueManager::OnLanguageChanged() {
    const Locale* selected = Language::Shared().Selected();
    // The old code must be taken out before it is replaced, as Translate needs it to recognise the
    // words.
    const std::string before = std::exchange(localeCode_, selected ? selected->code : "");
    const auto translate = [&](const std::string& text) { return DialogueLine::Translate(text, before); };
    for (PendingLine& line : queueLines_) line.Text = translate(line.Text);
    for (PendingLine& line : simultaneousLines_) line.Text = translate(line.Text);
    if (panel_) panel_->Reword(translate);
}

void DialogueManager::OnDisable() {
    // Disconnecting first keeps anything the panel reports while it is being stopped from coming
    // back here.
    completions_.Disconnect();
    languageChanges_.Disconnect();
    CancelAll();
}

SceneObject* DialogueManager::ResolveSpeakerTarget(DialogueSpeaker speaker) const {
    if (speaker == DialogueSpeaker::LongLong) {
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        // Without a board the dragon has no place to speak from, and Play drops such lines.
        return board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
    }
    if (const PlayerController* princess = PlayerController::MainPlayer()) return &princess->Object();
    return panel_ ? panel_->followTarget.Get() : nullptr;
}

DialoguePlayback DialogueManager::Play(const DialogueData& dialogue) {
    std::vector<PendingLine> accepted;
    for (const DialogueLine& line : dialogue.Lines) {
        SceneObject* target =
            line.HasCustomTarget ? line.FollowTarget.Get() : ResolveSpeakerTarget(line.Speaker);
        if (!target) continue;
        // Compares with the last accepted line, so dropped ones don't matter. Princess, princess,
        // dragon, princess get start, continuation, start, start, unless a line brings its own
        // timing.
        const bool continues = !accepted.empty() && accepted.back().Target == target;
        accepted.push_back(
            {line.Text, target, ChannelOf(*target),
             line.Timing.value_or(continues ? dialogue.GroupContinuationTiming : dialogue.GroupStartTiming),
             DialoguePlayback()});
    }
    // With no accepted line the playback is complete from the start, but not cancelled.
    const DialoguePlayback playback(static_cast<int>(accepted.size()));
    if (!IsActiveAndEnabled() || !panel_) playback.Cancel();
    // Returns before the interrupt, so a dialogue with nothing to say doesn't silence the others.
    if (playback.IsCompleted()) return playback;

    if (dialogue.PlayMode == DialoguePlayMode::Interrupt) CancelAll();
    for (PendingLine& line : accepted) {
        // Replaces the placeholder, since the shared playback could only be made once the accepted
        // lines were counted.
        line.Playback = playback;
        if (dialogue.PlayMode == DialoguePlayMode::Simultaneous)
            simultaneousLines_.push_back(std::move(line));
        else
            queueLines_.push_back(std::move(line));
    }
    Pump();
    return playback;
}

Routine DialogueManager::HearOut(DialoguePlayback playback) {
    while (!playback.IsCompleted()) {
        // The frame passes first, so the press that led to the dialogue doesn't hurry it as well.
        co_await NextFrame();
        DialogueManager* manager = TryGetExisting();
        if (manager && IsPlayerHurrying()) manager->Hurry(playback);
    }
}

bool DialogueManager::IsPlayerHurrying() {
    // A window that lies over the speech has stopped the time.
    if (World::Current().Clock().TimeScale() == 0) return false;
    std::vector<std::int32_t> codes{key::kSpace, key::kReturn, key::kKeypadEnter};
    // The manager itself tells nothing of this key while the player is held.
    if (const KeyBoardManager* keys = KeyBoardManager::TryGetExisting())
        for (const EKeySlot slot : {EKeySlot::Primary, EKeySlot::Secondary})
            codes.push_back(keys->GetKeyCode(EKeyBoardType::Interact, slot));
    const auto wentDown = [](std::int32_t code) {
        return code != key::kNone && Input::Shared().WentDown(code);
    };
    if (std::ranges::any_of(codes, wentDown)) return true;
    // A click on a button or the like belongs to that control and doesn't hurry the speech.
    return InputHelper::GetInputDown() &&
           !InputHelper::IsPointerOverInteractableUI(InputHelper::InputPosition().XY());
}

void DialogueManager::Hurry(const DialoguePlayback& playback) {
    for (const auto& [channel, said] : activeLines_)
        if (said == playback) panel_->Hurry(channel);
}

// The queue goes first, so a queued line wins a free channel.
void DialogueManager::Pump() {
    // One queued line shows at a time. Lines that can't be said leave activeQueueChannel_ empty,
    // so the loop passes straight on to the next.
    while (!activeQueueChannel_ && !queueLines_.empty()) {
        // If the front line's speaker is busy, the whole queue waits; nothing overtakes it. A line
        // whose target is gone goes through, to be counted as said.
        if (queueLines_.front().Target && activeLines_.contains(queueLines_.front().Channel)) break;
        PendingLine line = std::move(queueLines_.front());
        queueLines_.pop_front();
        // Noted before StartLine, because the line is moved away there.
        if (CanBeSaid(line)) activeQueueChannel_ = line.Channel;
        StartLine(std::move(line));
    }
    // Lines that still have to wait go back in their old order. Of two for the same free channel
    // the first starts, and the second then finds it taken.
    for (PendingLine& line : std::exchange(simultaneousLines_, {})) {
        if (line.Target && activeLines_.contains(line.Channel))
            simultaneousLines_.push_back(std::move(line));
        else
            StartLine(std::move(line));
    }
}

bool DialogueManager::CanBeSaid(const PendingLine& line) const {
    return line.Target && !(quietWhile_ && line.Channel == quietChannel_);
}

void DialogueManager::StartLine(PendingLine line) {
    // A line whose speaker is gone counts as said.
    if (!CanBeSaid(line)) return line.Playback.CompleteLine();
    // Entered before the panel shows it, so that its completion finds the channel. Pump has made
    // sure that the channel is free.
    activeLines_.emplace(line.Channel, line.Playback);
    panel_->ShowLine(line.Channel, line.Text, *line.Target, line.Timing);
}

void DialogueManager::OnDialogueComplete(const std::string& channel) {
    const auto finished = activeLines_.extract(channel);
    // Nothing is found for a line that was already cancelled, and its completion is ignored.
    if (!finished) return;
    finished.mapped().CompleteLine();
    if (activeQueueChannel_ == channel) activeQueueChannel_.reset();
    Pump();
}

void DialogueManager::CancelAll() {
    // The lists are emptied before the panel stops, so a completion it reports then finds no line
    // to finish and starts no waiting one.
    for (const auto& [channel, playback] : std::exchange(activeLines_, {})) playback.Cancel();
    for (const PendingLine& line : std::exchange(queueLines_, {})) line.Playback.Cancel();
    for (const PendingLine& line : std::exchange(simultaneousLines_, {})) line.Playback.Cancel();
    activeQueueChannel_.reset();
    if (panel_) panel_->StopAllTracks();
}

void DialogueManager::KeepQuiet(const SceneObject& speaker, Component& meanwhile) {
    // Set before the panel ends the line: the Pump that follows a completion then leaves out this
    // speaker's waiting lines. A later call for another speaker replaces this one.
    quietChannel_ = ChannelOf(speaker);
    quietWhile_ = meanwhile;
    if (panel_) panel_->End(quietChannel_);
}

void DialogueManager::DropUnsaid(const DialoguePlayback& playback) {
    const auto drop = [&](const PendingLine& line) {
        if (line.Playback != playback) return false;
        // A dropped line counts as said. With one of three lines showing, the two others bring the
        // count from 3 to 1, and the playback completes when the shown one ends.
        playback.CompleteLine();
        return true;
    };
    std::erase_if(queueLines_, drop);
    std::erase_if(simultaneousLines_, drop);
}

}  // namespace game
