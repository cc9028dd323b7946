#pragma once

namespace game {

// Two switches of the developer console that waves obey. They lie down here because waves may not know the
// console: its component derives from this class, and so shows them under its own name.
class ConsoleSwitches {
public:
    // A wave's own end is ignored; only a forced one counts.
    static inline bool s_LockCombatPhaseEnd = false;
    // While off, the wave's spawners and its clock stand still.
    static inline bool s_EnableCombatEnemySpawn = true;

    static bool IsCombatPhaseEndLocked() { return s_LockCombatPhaseEnd; }
    static bool IsCombatEnemySpawnEnabled() { return s_EnableCombatEnemySpawn; }

protected:
    ~ConsoleSwitches() = default;
};

}  // namespace game
