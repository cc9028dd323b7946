#include "app/program.h"

int main(int argc, char** argv) {
    return game::RunProgram({argv + 1, argv + argc});
}
