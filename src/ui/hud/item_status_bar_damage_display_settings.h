#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

namespace game {

// Which damage figures the status bars of units show. The player switches them on and off.
class ItemStatusBarDamageDisplaySettings {
public:
    static constexpr std::string_view PrefShowTotalDamage = "TowerDamage_ShowTotal";
    static constexpr std::string_view PrefShowRoundDamage = "TowerDamage_ShowRound";

    static Event<> SettingsChanged;

    static bool ShowTotalDamage();
    static bool ShowRoundDamage();
    static bool ShowBothDamageModes() { return ShowTotalDamage() && ShowRoundDamage(); }
    static bool HasAnyDamageModeEnabled() { return ShowTotalDamage() || ShowRoundDamage(); }

    static void SetShowTotalDamage(bool isShown);
    static void SetShowRoundDamage(bool isShown);
    static void Save();
    // Whoever begins a profile sees which gun saves him, unless this machine's player has chosen before.
    static void ShowRoundDamageToNewPlayer();
};

}  // namespace game
