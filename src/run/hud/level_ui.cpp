/*
 * Shows the round and the run's kills as label text. LevelManager's round event feeds both wave
 * labels through RoundText and FormatRoundText. Enemy deaths raise killedCount_, which ShowKills
 * writes to its label and the checkpoint carries into a continued run. The subscriptions last from
 * OnEnable to OnDisable.
 */
#include "run/hud/level_ui.h"

#include "core/events/events_manager.h"
#include "engine/registry/register.h"
#include "engine/ui/text/label.h"
#include "field/enemies/enemy_base.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"
#include "save/format/save_fields.h"
#include "save/run_checkpoint_data.h"

namespace game {

REGISTER_TYPE(LevelUI).Field("waveLabel", &LevelUI::waveLabel).Field("killedLabel", &LevelUI::killedLabel);
REGISTER_TYPE(WaveNumber).Field("waveLabel", &WaveNumber::waveLabel);

constexpr std::string_view kKilledEnemies = "KilledEnemies";
REGISTER_SAVE_FIELDS({SaveField::Of<std::int32_t>(kKilledEnemies, {.run = 65}, RunOnlyKeys)});

namespace {

constexpr std::string_view kEndlessRoundSymbol = "∞";
constexpr int kEndlessRoundSymbolFontSize = 54;
constexpr std::string_view kEndlessRoundSymbolVerticalOffset = "-7px";

// Rounds count from 0, so round 2 of 12 reads "3/12". An EndlessLevelManager, where one exists,
// words the text instead.
std::string RoundText(std::int32_t round, std::int32_t maxRound) {
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    return rounds ? rounds->GetRoundDisplayText(round) : Format("{0}/{1}", round + 1, maxRound);
}

}  // namespace

std::string LevelUI::FormatRoundText(std::string_view text) {
    if (!text.ends_with(kEndlessRoundSymbol)) return std::string(text);
    // Cuts the symbol by its length in bytes, not by one character. "13/∞" leaves "13/", and the
    // symbol is added again at size 54, shifted by -7px.
    text.remove_suffix(kEndlessRoundSymbol.size());
    return Format("{0}<size={1}><voffset={2}>{3}</voffset></size>", text, kEndlessRoundSymbolFontSize,
                  kEndlessRoundSymbolVerticalOffset, kEndlessRoundSymbol);
}

void LevelUI::SetWaveText(std::string_view text) {
    if (waveLabel) waveLabel->SetText(FormatRoundText(text));
}

void LevelUI::SetKilledCount(std::string_view text) {
    if (killedLabel) killedLabel->SetText(text);
}

void LevelUI::ShowKills(std::int32_t count) {
    // A negative count is kept and shown as 0.
    killedCount_ = std::max(count, 0);
    SetKilledCount(ToText(killedCount_));
}

void LevelUI::CaptureCheckpoint(RunCheckpointData& checkpoint) const {
    checkpoint.Apply(kKilledEnemies, SaveValue(killedCount_));
}

// A missing value or one of another type restores 0. OnStart sets 0 as well, so a restore has to
// come after it to last.
void LevelUI::RestoreCheckpoint(const RunCheckpointData& checkpoint) {
    // Runs that were saved before they were counted have none.
    const SaveValue* value = checkpoint.TryGetValue(kKilledEnemies);
    const std::int32_t* kills = value ? value->TryGet<std::int32_t>() : nullptr;
    ShowKills(kills ? *kills : 0);
}

void LevelUI::OnKilledEnemy(EnemyBase* enemy, const std::string& /*sourceId*/) {
    // Enemies that the wave's clearing doesn't require are left out of the count.
    if (enemy && !enemy->IgnoreWaveClearRequirementKill()) ShowKills(killedCount_ + 1);
}

void LevelUI::OnEnable() {
    LevelManager::OnSwitchRound.Add(
        this, [this](std::int32_t round, std::int32_t maxRound) { SetWaveText(RoundText(round, maxRound)); });
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &LevelUI::OnKilledEnemy);
}

void LevelUI::OnDisable() {
    LevelManager::OnSwitchRound.RemoveAll(this);
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &LevelUI::OnKilledEnemy);
}

void WaveNumber::OnEnable() {
    LevelManager::OnSwitchRound.Add(this, [this](std::int32_t round, std::int32_t maxRound) {
        if (waveLabel) waveLabel->SetText(LevelUI::FormatRoundText(RoundText(round, maxRound)));
    });
}

void WaveNumber::OnDisable() {
    LevelManager::OnSwitchRound.RemoveAll(this);
}

}  // namespace game
