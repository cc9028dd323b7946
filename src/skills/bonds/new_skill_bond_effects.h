#pragma once

namespace game {

class PlayerController;

// What the fan does to fruits and to frozen enemies under its bonds.
class NewSkillBondEffects {
public:
    // UNBUILT: B_FruitGust rolls the fruits away; B_Saltstorm deals thaw damage.
    static void OnFanUsed(PlayerController* /*player*/, float /*radius*/) {}
    static void LogicUpdate() {}
    static void Cleanup() {}
};

}  // namespace game
