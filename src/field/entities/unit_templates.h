#pragma once

#include "core/prelude.h"

namespace game {

// Gives every tower, gene and obstacle an object template, so that most need no file of their own.
//
// A record that names no template takes "Prefabs/Towers/ID" ("Prefabs/Genes/ID", "Prefabs/Obstacles/ID") when
// that file exists, and else a copy of the plain one in "Prefabs/Units". Either way the template then gets
// what the record already says: its id, its picture, its footprint and the boxes that catch the pointer. A
// gun that names no bullet shoots "Prefabs/Bullet/NAME_Bullet", with NAME its id without "T_", or else
// "Prefabs/Bullet/Bullet".
struct UnitTemplates {
    // Runs by itself at the start of the program, once the records are loaded.
    static void CompleteRecords();
};

}  // namespace game
