/*
 * Looks up the trait of the round that comes after the visible row of flags and has a card show it
 * after a short delay. EnterEnemyEnhanceState works from the round numbers that OnSwitchRound last
 * brought. Where there is no such round, trait or card, it takes the way out through
 * ExitEnemyEnhanceState, which raises OnEnemyEnhanceSelected after a delay of its own.
 */
#include "run/hud/enemy_enhance_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_tag.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/hud/enemy_enhance_selection.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"

namespace game {

REGISTER_TYPE(EnemyEnhanceManager)
    .Field("enterPhaseDelay", &EnemyEnhanceManager::enterPhaseDelay)
    .Field("exitPhaseDelay", &EnemyEnhanceManager::exitPhaseDelay)
    .Operation("ExitEnemyEnhanceState", &EnemyEnhanceManager::ExitEnemyEnhanceState)
    .Operation("ExitEnemyEnhanceStateImmediately", &EnemyEnhanceManager::ExitEnemyEnhanceStateImmediately);

Event<> EnemyEnhanceManager::OnEnemyEnhanceSelected;

namespace {
// The event is static and outlives its manager, so its listeners are dropped when the process is
// reset.
REGISTER_HOOK(ProcessStage::Reset, "EnemyEnhanceManager",
              [] { EnemyEnhanceManager::OnEnemyEnhanceSelected.Clear(); });
}

// An ID without an underscore is kept whole: rfind gives npos, and npos + 1 wraps to 0.
EnemyTagTexts::EnemyTagTexts(const EnemyTagSO& tag) {
    // "GE_ET_Shield" has its texts under "Shield".
    const std::string shortName = tag.ID.substr(tag.ID.rfind('_') + 1);
    nameKey = shortName + "_Name";
    descriptionKey = shortName + "_Desc";
    if (const GameBlackBoard* board = GameBlackBoard::TryGetExisting())
        for (std::string& value : board->GetEnemyTagLocalizationArguments(tag.ID))
            descriptionArguments.emplace_back(std::move(value));
}

void EnemyEnhanceManager::OnCreate() {
    Singleton::OnCreate();
    enemyTags_ = LoadAll<EnemyTagSO>("SO/Enemys/EnemyTags");
    selectionSystem_ = Object().TryGetBelow<EnemyEnhanceSelection>(true);
}

void EnemyEnhanceManager::OnEnable() {
    LevelManager::OnSwitchRound.Add(this, [this](std::int32_t round, std::int32_t maxRound) {
        currentRound_ = round;
        maxRound_ = maxRound;
    });
}

void EnemyEnhanceManager::OnDisable() {
    LevelManager::OnSwitchRound.RemoveAll(this);
}

EnemyTagSO* EnemyEnhanceManager::GetEnemyTagByID(std::string_view id) const {
    for (const Ref<EnemyTagSO>& tag : enemyTags_)
        if (tag && tag->ID == id) return tag.Get();
    return nullptr;
}

std::string EnemyEnhanceManager::GetEnemyTagID(std::span<const RandomTagData> tags) {
    return tags.empty() ? std::string() : tags.front().TagID;
}

void EnemyEnhanceManager::EnterEnemyEnhanceState() {
    const auto* row = EnemyEnhanceProgressSystem::TryGetExisting();
    // The first round past the visible row: in round 3 with, say, five flags, which show 3 to 7,
    // it is 8.
    const std::int32_t wave = currentRound_ + (row ? row->DisplayedFlagsCount() : 0);
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    // Rounds count from 0, so maxRound_ itself is the first that doesn't exist.
    if (!selectionSystem_ || !rounds || (rounds->HasFiniteEnd() && wave >= maxRound_))
        return ExitEnemyEnhanceState();
    const std::string id = GetEnemyTagID(rounds->GetWaveTagData(wave));
    // Without a trait the phase still has to end, so listeners get the event all the same.
    if (id.empty() || !GetEnemyTagByID(id)) return ExitEnemyEnhanceState();
    selectionSystem_->SetEnemyEnhanceData(id, wave);
    StartRoutine(ShowCardSoon());
}

void EnemyEnhanceManager::ExitEnemyEnhanceState() {
    StartRoutine(ExitSoon());
}

Routine EnemyEnhanceManager::ShowCardSoon() {
    co_await Delay(enterPhaseDelay);
    // Asked again, as the card may have gone during the delay.
    if (selectionSystem_) selectionSystem_->Show();
}

Routine EnemyEnhanceManager::ExitSoon() {
    co_await Delay(exitPhaseDelay);
    ExitEnemyEnhanceStateImmediately();
}

}  // namespace game
