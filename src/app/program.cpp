/*
 * Takes the game from its command line to an exit code: 2 for words that can't be read, 1 for an
 * exception or a data folder that another game holds, otherwise 0 after a printed text or whatever
 * RunGame answers. The data folder is chosen before its lock is tried, and only the holder of the
 * lock tidies the folder and opens the log in it.
 */
#include "app/program.h"

#include "app/game_loop.h"
#include "app/start_options.h"
#include "combat/content/reference/mechanism_reference.h"
#include "core/language/content_variant_localization.h"
#include "core/language/localization_kit.h"
#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/platform/device_facts.h"
#include "engine/platform/standard_streams.h"
#include "engine/storage/folder_lock.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "engine/storage/unfinished_files.h"
#include "ui/front_end/settings/display_setting.h"

#include <cstdio>

namespace game {
namespace {

// In a window of the game's own, and on a folder of its own: what a game keeps would go into the files of the
// first.
int TellThatTheGameIsOpen(StartOptions options) {
    ContentVariantLocalization::Start();
    std::fprintf(stderr, "%s\n", LocalizationKit::GetLocalizedText("MainMenu", "AlreadyOpen").c_str());
    if (options.isHeadless) return 1;
    constexpr std::string_view kLanguage = ContentVariantLocalization::LanguagePrefsKey;
    // Read while the preferences are still those of the shared folder, and set again once the
    // scratch folder has taken its place.
    const std::string language = engine::Preferences::Shared().GetText(kLanguage);
    const engine::TemporaryDataFolder scratch;
    engine::Preferences::Shared().SetText(kLanguage, language);
    DisplayPreferences::SetScreenMode(ScreenMode::Windowed);
    options.scene = "AlreadyOpen";
    RunGame(options);
    return 1;
}

int Run(const StartOptions& options, std::string_view ownHelp, std::string_view commit) {
    try {
        // Both printed answers come before the lock, so they work while a game is open.
        if (options.showsHelp) {
            std::fputs(StartHelp().append(ownHelp).c_str(), stdout);
            return 0;
        }
        if (options.listsMechanisms) {
            std::fputs(DescribeMechanisms().c_str(), stdout);
            return 0;
        }
        engine::ShowAllOnConsole(options.isVerbose);
        engine::LogInfo(
            engine::Format("Wyrmhearth {0}, built from {1}", engine::kApplicationVersion, commit));
        // Must come before the lock, which is taken on whatever folder is the persistent one by
        // then.
        if (!options.dataFolder.empty()) engine::SetPersistentDirectory(options.dataFolder);
        // Two games would end each other's runs. The log, too, belongs to the one that came first.
        const auto lock = engine::FolderLock::TryTake(engine::PersistentDirectory());
        if (!lock) return TellThatTheGameIsOpen(options);
        // Only under the lock: without it, these could be files that the other game is still
        // writing.
        engine::DeleteUnfinishedFiles(engine::PersistentDirectory());
        engine::OpenLogFile(engine::PersistentDirectory());
        return RunGame(options);
    } catch (...) {
        engine::LogException(std::current_exception());
        return 1;
    }
}

}  // namespace

int RunProgram(std::vector<std::string> words, const OwnOptions& own, std::string_view commit) {
    engine::OpenStandardStreams();
    StartOptions options;
    try {
        // The program's own options go first: take removes its words, and ReadStartOptions gets
        // the rest.
        if (own.take) own.take(words);
        options = ReadStartOptions(words);
    } catch (const engine::Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 2;
    }
    return Run(options, own.help, commit);
}

}  // namespace game
