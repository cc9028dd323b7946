#include "testing/play_profile.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/meta_progress_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "engine/storage/preferences.h"
#include "meta/token_unlock_state.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "testing/play_camp.h"
#include "testing/play_run.h"

#include <regex>

namespace game {
namespace {

constexpr std::int32_t kAllTiers = 16, kCrystalsForFees = 2000;

void Require(bool hasWorked, const char* complaint) {
    if (!hasWorked) ThrowInvalidOperation(complaint);
}

void UnlockGoods(SaveManager& saves) {
    const GameBlackBoard& records = *GameBlackBoard::Instance();
    IdList items, upgrades, tokens;
    std::vector<MetaProgressLevelSaveEntry> levels;
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        if (tower->UnlockCost > 0) items.push_back(id);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (gene->UnlockCost > 0) items.push_back(id);
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas())
        items.push_back(bond->ID);
    for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill"))
        if (!TokenUnlockState::IsTokenUnlocked(skill->ID)) tokens.push_back(skill->ID);
    for (const Ref<MetaProgressDataSO>& upgrade : records.GetAllMetaProgress()) {
        upgrades.push_back(upgrade->ID);
        levels.push_back({upgrade->ID, upgrade->GetMaxLevel()});
    }
    RunProgressInputs& inputs = saves.MainProgress().Inputs;
    inputs.SetUnlockedItems(std::move(items));
    inputs.SetUnlockedTokens(std::move(tokens));
    inputs.SetUnlockedMetaProgress(std::move(upgrades));
    inputs.SetMetaProgressLevels(std::move(levels));
    using enum MainProgressField;
    Require(saves.SaveMainProgress({UnlockedItems, UnlockedTokens, UnlockedMetaProgress, MetaProgressLevels}),
            "The camp's goods can't be saved.");
}

// Some guns and genes of the first rank, which every profile has.
IdList PureModePicks() {
    IdList picks;
    const auto add = [&](const auto& records, std::size_t until) {
        for (const auto& [id, item] : records)
            if (picks.size() < until && item->CanSell && item->UnlockCost < 1 &&
                Random::Shared().Unit() < 0.3f && static_cast<int>(item->RankLevel) < 2)
                picks.push_back(id);
    };
    add(GameBlackBoard::TowersSO, TeleportPanel::PureModeMaxSelectCount / 2);
    add(GameBlackBoard::GenesSO, TeleportPanel::PureModeMaxSelectCount);
    return picks;
}

}  // namespace

void UnlockForChoice(const RunChoice& choice, bool andGoods) {
    SaveManager& saves = *SaveManager::Instance();
    Require(saves.LoadMainProgress(), "The profile can't be read.");
    MainProgressData& progress = saves.MainProgress();
    progress.Inputs.SetUnlockedWeapons(IdList{choice.weapon});
    progress.SetSelectedWeaponId(choice.weapon);
    progress.SetCurrencyBalance(choice.mode == EGameMode::Standard ? 0 : kCrystalsForFees);
    using enum MainProgressField;
    Require(saves.SaveMainProgress({UnlockedWeapons, SelectedWeaponId, CurrencyBalance}) &&
                saves.SetTeleportUnlocksForDebug(1, 1) && saves.SetDifficultyUnlockForDebug(kAllTiers, true),
            "The profile can't be saved.");
    if (choice.mode == EGameMode::Pure) saves.SavePureModeItemPreferences(PureModePicks());
    if (andGoods) UnlockGoods(saves);
}

void SetOut(GameDriver& game, const RunChoice& choice) {
    // The window opens on what was chosen last time.
    Preferences& last = Preferences::Shared();
    last.SetText(TeleportPanel::ScenePreferenceKey, choice.map);
    last.SetInt(TeleportPanel::ModePreferenceKey, static_cast<std::int32_t>(choice.mode));
    last.SetInt(TeleportPanel::DifficultyTierPreferenceKey, choice.tier);
    OpenTeleporter(game);
    game.PressKey(key::kReturn);
    if (choice.mode == EGameMode::Pure) {
        game.Run(1);
        game.PressKey(key::kReturn);
    }
    WaitForState(game, LevelState::Shop, 30);
    const GameBlackBoard& chosen = *GameBlackBoard::Instance();
    Require(chosen.SelectedGameplayMapId() == choice.map && chosen.GetGameMode() == choice.mode &&
                chosen.GetDifficulty() == choice.tier,
            "Another run has begun than was chosen.");
}

void ContinueFromTitle(GameDriver& game) {
    game.Click(game.Find("Entries/Continue"));
    WaitForScene(game, TransitionManager::Instance()->gameplayIndex);
    Require(game.RunUntil([] { return !SaveManager::Instance()->IsGameplayRestoreBlocked(); }),
            "The run doesn't come back.");
}

std::map<std::string, std::string> SaveAndDescribeRun() {
    SaveManager& saves = *SaveManager::Instance();
    Require(saves.SaveLevel() && saves.SaveAutoSave(), "The run can't be saved.");
    const SaveFileWrapper file =
        SaveFormat::ParseFileEnvelope(SaveFormat::SerializeFileFields(saves.CurrentRun()->ToFields()));
    // A unit counts its restoring as a change, and a chest slides anew.
    static const std::regex moving(R"("Revision":\d+|"Position":\{[^}]*\})");
    std::map<std::string, std::string> entries;
    for (const auto& entry : *file.entries)
        entries[entry->key] = std::regex_replace(entry->value.value_or(""), moving, "");
    for (const char* counter : {"CheckpointRevision", "GameTime", "Telemetry.Local.Checkpoint.v1"})
        entries.erase(counter);
    return entries;
}

}  // namespace game
