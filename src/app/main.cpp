#include "app/game_loop.h"
#include "app/start_options.h"
#include "combat/content/reference/mechanism_reference.h"
#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/log_console.h"
#include "engine/storage/persistent_directory.h"

#include <cstdio>

namespace {

int Run(const game::StartOptions& options) {
    try {
        if (options.showsHelp) {
            std::fputs(game::StartHelp().c_str(), stdout);
            return 0;
        }
        if (options.listsMechanisms) {
            std::fputs(game::DescribeMechanisms().c_str(), stdout);
            return 0;
        }
        engine::ShowAllOnConsole(options.isVerbose);
        if (!options.dataFolder.empty()) engine::SetPersistentDirectory(options.dataFolder);
        engine::OpenLogFile(engine::PersistentDirectory());
        return game::RunGame(options);
    } catch (...) {
        engine::LogException(std::current_exception());
        return 1;
    }
}

}  // namespace

int main(int argc, char** argv) {
    game::StartOptions options;
    try {
        options = game::ReadStartOptions({argv + 1, argv + argc});
    } catch (const engine::Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 2;
    }
    return Run(options);
}
