// Loads every file of the game's content and says what is wrong with it, by file and line:
//
//   check_content [--list] [FOLDER …]      other folders in place of the game's own
//
// It tells nothing but faults, each once. With --list it also says how many records of each kind there are.

#include "app/all_content_rules.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/base/log.h"
#include "engine/content/content_files.h"
#include "engine/scene/world.h"

#include <iostream>

int main(int count, char** arguments) {
    // The log would tell of each fault a second time.
    const engine::LogCapture quiet;
    std::vector<engine::FilePath> folders(arguments + 1, arguments + count);
    const bool isListing = std::erase(folders, "--list") > 0;
    if (!folders.empty()) engine::SetContentFolders(folders);

    const std::vector<std::string> faults = game::CheckAllContent();
    if (isListing) {
        engine::World world;
        world.Create("GameBlackBoard").Add<game::GameBlackBoard>();
        std::cout << game::DescribeContent() << '\n';
    }
    for (const std::string& fault : faults) std::cerr << fault << '\n';
    if (!faults.empty()) std::cerr << faults.size() << " faults in the content.\n";
    return faults.empty() ? 0 : 1;
}
