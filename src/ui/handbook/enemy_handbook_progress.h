#pragma once

#include <string_view>

namespace game {

class EnemyDataSO;

// What the handbook knows of enemies and their traits.
class EnemyHandbookProgress {
public:
    // UNBUILT: must count a kill of this kind and save the progress.
    static void RecordKill(const EnemyDataSO* /*data*/) {}
    // UNBUILT: must record the trait as met, and save when it is new.
    static void RecordEnemyTagEncounter(std::string_view /*tagId*/) {}
};

}  // namespace game
