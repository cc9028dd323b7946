// The developers' program: the game, with the tools that its options ask for.

#include "app/program.h"
#include "debug_console/developer_tools.h"

#include "commit.h"

int main(int argc, char** argv) {
    using game::DeveloperTools;
    const auto takeOptions = [](std::vector<std::string>& words) {
        DeveloperTools::Ask(DeveloperTools::TakeOptions(words));
    };
    return game::RunProgram({argv + 1, argv + argc}, {takeOptions, DeveloperTools::Help()}, kCommit);
}
