#include "app/program.h"

#include "app/game_loop.h"
#include "app/start_options.h"
#include "combat/content/reference/mechanism_reference.h"
#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/storage/persistent_directory.h"

#include <cstdio>

namespace game {
namespace {

int Run(const StartOptions& options, std::string_view ownHelp) {
    try {
        if (options.showsHelp) {
            std::fputs(StartHelp().append(ownHelp).c_str(), stdout);
            return 0;
        }
        if (options.listsMechanisms) {
            std::fputs(DescribeMechanisms().c_str(), stdout);
            return 0;
        }
        engine::ShowAllOnConsole(options.isVerbose);
        if (!options.dataFolder.empty()) engine::SetPersistentDirectory(options.dataFolder);
        engine::OpenLogFile(engine::PersistentDirectory());
        return RunGame(options);
    } catch (...) {
        engine::LogException(std::current_exception());
        return 1;
    }
}

}  // namespace

int RunProgram(std::vector<std::string> words, const OwnOptions& own) {
    StartOptions options;
    try {
        if (own.take) own.take(words);
        options = ReadStartOptions(words);
    } catch (const engine::Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 2;
    }
    return Run(options, own.help);
}

}  // namespace game
