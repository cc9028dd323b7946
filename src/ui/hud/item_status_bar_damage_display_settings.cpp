/*
 * Keeps the two damage switches in memory and mirrors them in the preferences. Getters and setters
 * reach them through EnsureInitialized, so whichever comes first does the loading. A process reset
 * drops the cached values and the listeners of SettingsChanged.
 */
#include "ui/hud/item_status_bar_damage_display_settings.h"

#include "engine/scene/process_hooks.h"
#include "engine/storage/preferences.h"

namespace game {

Event<> ItemStatusBarDamageDisplaySettings::SettingsChanged;

namespace {

using Settings = ItemStatusBarDamageDisplaySettings;

struct Modes {
    bool total = false, round = false;
};

// Every bar asks in every frame, so the preferences are read once.
std::optional<Modes> modes;

REGISTER_HOOK(ProcessStage::Reset, "ItemStatusBarDamageDisplaySettings", [] {
    modes.reset();
    Settings::SettingsChanged.Clear();
});

Modes& EnsureInitialized() {
    if (!modes)
        modes = Modes{Preferences::Shared().GetInt(Settings::PrefShowTotalDamage) == 1,
                      Preferences::Shared().GetInt(Settings::PrefShowRoundDamage) == 1};
    return *modes;
}

void Change(bool& mode, bool isShown) {
    // Setting the value a switch already has writes nothing and raises nothing. The cached mode
    // changes before Save, which reads it back through the getters.
    if (std::exchange(mode, isShown) == isShown) return;
    Settings::Save();
    Settings::SettingsChanged.Raise();
}

}  // namespace

bool Settings::ShowTotalDamage() {
    return EnsureInitialized().total;
}

bool Settings::ShowRoundDamage() {
    return EnsureInitialized().round;
}

void Settings::SetShowTotalDamage(bool isShown) {
    Change(EnsureInitialized().total, isShown);
}

void Settings::SetShowRoundDamage(bool isShown) {
    Change(EnsureInitialized().round, isShown);
}

void Settings::Save() {
    Preferences& preferences = Preferences::Shared();
    preferences.SetInt(PrefShowTotalDamage, ShowTotalDamage() ? 1 : 0);
    preferences.SetInt(PrefShowRoundDamage, ShowRoundDamage() ? 1 : 0);
    preferences.Flush();
}

void Settings::ShowRoundDamageToNewPlayer() {
    // Save writes both keys, so once either switch has been changed this does nothing.
    if (!Preferences::Shared().Has(PrefShowRoundDamage)) SetShowRoundDamage(true);
}

}  // namespace game
