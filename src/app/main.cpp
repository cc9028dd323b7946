#include "app/game_loop.h"
#include "app/start_options.h"
#include "combat/content/reference/mechanism_reference.h"
#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"

#include <cstdio>

int main(int argc, char** argv) {
    try {
        const game::StartOptions options = game::ReadStartOptions({argv + 1, argv + argc});
        if (options.showsHelp) {
            std::fputs(game::StartHelp().c_str(), stdout);
            return 0;
        }
        if (options.listsMechanisms) {
            std::fputs(game::DescribeMechanisms().c_str(), stdout);
            return 0;
        }
        if (!options.dataFolder.empty()) engine::SetPersistentDirectory(options.dataFolder);
        engine::OpenLogFile(engine::PersistentDirectory());
        return game::RunGame(options);
    } catch (const engine::Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 2;
    } catch (...) {
        engine::LogException(std::current_exception());
        return 1;
    }
}
