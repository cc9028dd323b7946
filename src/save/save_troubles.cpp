#include "save/save_troubles.h"

#include "core/logging/game_log.h"
#include "engine/scene/process_hooks.h"
#include "save/format/save_file_policy.h"
#include "save/format/save_file_store.h"

namespace game {

Event<SaveTrouble> SaveTroubles::Occurred;

namespace {
REGISTER_HOOK(ProcessStage::Reset, "SaveTroubles", [] { SaveTroubles::Occurred.Clear(); });
}

void SaveTroubles::SetRunAside(SaveTrouble reason) {
    const FilePath aside = SaveFileStore::SetDamagedAside(SaveFilePolicy::GetPath(kAutoSave));
    GameLog::LogWarning("对局存档无法继续，文件保留为 " + aside.filename().string() + "。");
    Occurred.RaiseLogged(reason);
}

}  // namespace game
