#include "ui/hud/save_trouble_notice.h"

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "ui/widgets/messages/message_pip_panel.h"

namespace game {

REGISTER_TYPE(SaveTroubleNotice).Field("message", &SaveTroubleNotice::message);

namespace {

// Less than the message stays.
constexpr double kRenewalSeconds = 5;

const char* TextKeyOf(SaveTrouble trouble) {
    switch (trouble) {
        case SaveTrouble::NotWritten: return "SaveNotWritten";
        case SaveTrouble::RunIsHalted: return "SaveRunIsHalted";
        case SaveTrouble::BackupWasUsed: return "SaveBackupWasUsed";
        case SaveTrouble::RunIsUnreadable: return "SaveRunIsUnreadable";
        case SaveTrouble::RunIsOfAnotherProfile: return "SaveRunIsOfAnotherProfile";
        case SaveTrouble::AchievementsAreUnreadable: return "SaveAchievementsAreUnreadable";
        case SaveTrouble::NewGameIsRefused: return "SaveNewGameIsRefused";
    }
    ThrowArgument("There is no such trouble.", "trouble");
}

}  // namespace

void SaveTroubleNotice::OnEnable() {
    troubles_ = SaveTroubles::Occurred.Subscribe([this](SaveTrouble trouble) { Tell(trouble); });
}

void SaveTroubleNotice::Tell(SaveTrouble trouble) {
    // A full disk refuses several writes in a row.
    if (!message || (std::exchange(shown_, trouble) == trouble && message->IsPlaying())) return;
    message->Object().SetActive(true);
    isUnseen_ = true;
    pointer_ = Input::Shared().Pointer();
    Show(true);
}

void SaveTroubleNotice::Show(bool isNew) {
    shownAt_ = Clock().UnscaledTime();
    message->InterruptAndShowLocalizedFrom("UI_Setting", TextKeyOf(*shown_), !isNew);
}

void SaveTroubleNotice::OnUpdate() {
    if (!isUnseen_) return;
    const Input& input = Input::Shared();
    isUnseen_ = !input.AnyWentDown() && input.Pointer() == pointer_;
    // Whoever is there as it comes sees it come.
    if (Clock().UnscaledTime() > shownAt_ + (isUnseen_ ? kRenewalSeconds : 1)) Show(false);
}

}  // namespace game
