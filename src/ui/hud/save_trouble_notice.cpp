/*
 * Shows save troubles one at a time, the newest first, and keeps showing the current one until a
 * press or a moved pointer proves that somebody is there. The subscription leads to Tell, which
 * drops a repeat or shows the newcomer at once and puts the interrupted trouble on waiting_.
 * OnUpdate renews an unseen message, and once a seen one has ended it takes up the one interrupted
 * last.
 */
#include "ui/hud/save_trouble_notice.h"

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "ui/widgets/messages/message_pip_panel.h"

namespace game {

REGISTER_TYPE(SaveTroubleNotice).Field("message", &SaveTroubleNotice::message);

namespace {

// Less than the message stays.
constexpr double kRenewalSeconds = 5;

// A key in the UI_Setting table. A new kind of trouble needs its case here, or showing it throws.
const char* TextKeyOf(SaveTrouble trouble) {
    switch (trouble) {
        case SaveTrouble::NotWritten: return "SaveNotWritten";
        case SaveTrouble::RunIsHalted: return "SaveRunIsHalted";
        case SaveTrouble::BackupWasUsed: return "SaveBackupWasUsed";
        case SaveTrouble::RunIsUnreadable: return "SaveRunIsUnreadable";
        case SaveTrouble::RunIsOfAnotherProfile: return "SaveRunIsOfAnotherProfile";
        case SaveTrouble::AchievementsAreUnreadable: return "SaveAchievementsAreUnreadable";
        case SaveTrouble::ProfileIsOutOfReach: return "SaveProfileIsOutOfReach";
        case SaveTrouble::RunIsOutOfReach: return "SaveRunIsOutOfReach";
        case SaveTrouble::SettingsAreUnreadable: return "SaveSettingsAreUnreadable";
        case SaveTrouble::NewGameIsRefused: return "SaveNewGameIsRefused";
    }
    ThrowArgument("There is no such trouble.", "trouble");
}

}  // namespace

void SaveTroubleNotice::OnEnable() {
    troubles_ = SaveTroubles::Occurred.Subscribe([this](SaveTrouble trouble) { Tell(trouble); });
}

void SaveTroubleNotice::Tell(SaveTrouble trouble) {
    if (!message) return;
    if (message->IsPlaying()) {
        // A full disk refuses several writes in a row.
        if (shown_ == trouble) return;
        // It is about to be shown, so it must not come a second time from the queue.
        std::erase(waiting_, trouble);
        // An interrupted trouble comes back only if nobody has seen it or its last showing began
        // less than five seconds ago. One that was seen and has stood for six counts as read.
        if (isUnseen_ || Clock().UnscaledTime() < shownAt_ + kRenewalSeconds) waiting_.push_back(*shown_);
    }
    Begin(trouble);
}

void SaveTroubleNotice::Begin(SaveTrouble trouble) {
    shown_ = trouble;
    message->Object().SetActive(true);
    isUnseen_ = true;
    // The pointer's place now is what OnUpdate measures movement against.
    pointer_ = Input::Shared().Pointer();
    Show(true);
}

void SaveTroubleNotice::Show(bool isNew) {
    shownAt_ = Clock().UnscaledTime();
    message->InterruptAndShowLocalizedFrom("UI_Setting", TextKeyOf(*shown_), !isNew);
}

void SaveTroubleNotice::OnUpdate() {
    if (!isUnseen_) {
        if (waiting_.empty() || message->IsPlaying()) return;
        const SaveTrouble next = waiting_.back();
        waiting_.pop_back();
        return Begin(next);
    }
    const Input& input = Input::Shared();
    isUnseen_ = !input.AnyWentDown() && input.Pointer() == pointer_;
    // Whoever is there as it comes sees it come.
    if (Clock().UnscaledTime() > shownAt_ + (isUnseen_ ? kRenewalSeconds : 1)) Show(false);
}

}  // namespace game
