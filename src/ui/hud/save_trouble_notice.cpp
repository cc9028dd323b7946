#include "ui/hud/save_trouble_notice.h"

#include "engine/registry/register.h"
#include "ui/widgets/messages/message_pip_panel.h"

namespace game {

REGISTER_TYPE(SaveTroubleNotice).Field("message", &SaveTroubleNotice::message);

namespace {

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
    message->InterruptAndShowLocalizedFrom("UI_Setting", TextKeyOf(trouble));
}

}  // namespace game
