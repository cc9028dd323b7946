/*
 * Hands the words after the program's own name to RunProgram.
 */
#include "app/program.h"

#include "commit.h"

int main(int argc, char** argv) {
    return game::RunProgram({argv + 1, argv + argc}, {}, kCommit);
}
