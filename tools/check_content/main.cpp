// Loads every file of the game's content and says what is wrong with it, by file and line:
//
//   check_content [FOLDER …]      other folders in place of the game's own

#include "engine/content/content_check.h"

#include <iostream>

int main(int count, char** arguments) {
    if (count > 1) engine::SetContentFolders({arguments + 1, arguments + count});
    const std::vector<std::string> faults = engine::CheckContent(engine::GameContent());
    for (const std::string& fault : faults) std::cerr << fault << '\n';
    if (!faults.empty()) std::cerr << faults.size() << " faults in the content.\n";
    return faults.empty() ? 0 : 1;
}
