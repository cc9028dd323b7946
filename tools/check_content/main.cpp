// Loads every file of the game's content and says what is wrong with it, by file and line:
//
//   check_content [--list] [FOLDER …]      other folders in place of the game's own
//
// It tells nothing but faults, each once. With --list it also says how many records of each kind there are.

#include "app/all_content_rules.h"
#include "catalog/black_board/content_rules.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/base/log.h"
#include "engine/content/content_files.h"
#include "engine/language/language.h"
#include "engine/scene/world.h"

#include <filesystem>
#include <iostream>

// With the path that an editor opens from here: the content knows its files by shorter ones.
static std::string ForEditors(const std::string& fault) {
    constexpr std::string_view kEnd = ".json";
    const std::size_t end = fault.find(kEnd);
    const engine::ContentFile* file =
        end == fault.npos ? nullptr : engine::GameContent().TryFind(fault.substr(0, end), "json");
    if (!file) return fault;
    return file->file.lexically_proximate(std::filesystem::current_path()).string() +
           fault.substr(end + kEnd.size());
}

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
    const engine::Language language;
    for (const game::BegunTranslation& begun : game::BegunTranslations(engine::GameContent(), language))
        std::cout << begun.locale->code << ": " << begun.texts << " of " << begun.all << " texts\n";
    for (const std::string& fault : faults) std::cerr << ForEditors(fault) << '\n';
    if (!faults.empty()) std::cerr << faults.size() << " faults in the content.\n";
    return faults.empty() ? 0 : 1;
}
