#pragma once

#include "debug_console/web/dbg_helper_web_server.h"

#include <optional>

namespace game {

// Which tools come up with the game. They hang on one object that outlives the scenes.
struct DeveloperTools {
    // In place of the console, and so without the web service.
    bool usesOlderWindow = false;
    bool logsRaycasts = false, outlinesColliders = false;
    std::optional<DbgHelperWebServer::Settings> web = DbgHelperWebServer::Settings{};
    // The local journal's preference is left alone unless this is set.
    std::optional<bool> keepsJournal;

    // Takes its own options out of `words`. Throws for a bad value.
    static DeveloperTools TakeOptions(std::vector<std::string>& words);
    static std::string_view Help();

    // For every start from now on. Until somebody asks, as in the tests of the game, there are no tools.
    static void Ask(std::optional<DeveloperTools> tools);
};

}  // namespace game
