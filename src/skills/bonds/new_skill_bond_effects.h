#pragma once

namespace game {

class PlayerController;

// What the fan does to fruits and to frozen enemies under its bonds.
class NewSkillBondEffects {
public:
    static void OnFanUsed(PlayerController* player, float radius);
    static void LogicUpdate();
    static void Cleanup();
};

}  // namespace game
