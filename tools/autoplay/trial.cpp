/*
 * Turns a trial's options into one sitting at the game, with a machine player that takes it from
 * the title through the camp into a run. StartAtTitle, EnterCamp, SetOut and PlayRun build on each
 * other in that order. While the player acts, its pausing event drives the printed board and the
 * pictures, and PlayRun gathers the figures that trials report or compare.
 */
#include "trial.h"

#include "catalog/records/skill_data.h"
#include "economy/currency_manager.h"
#include "engine/base/log.h"
#include "engine/render/bitmap.h"
#include "engine/storage/persistent_directory.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_unit.h"
#include "gun_ledger.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

#include <cstdio>
#include <filesystem>

namespace game::autoplay {
namespace {

// Any other text, a misspelt one included, gives the middling player.
PlayerSkill SkillOf(const Options& options) {
    return options.player == "weak"   ? PlayerSkill::Weak
           : options.player == "good" ? PlayerSkill::Good
                                      : PlayerSkill::Middling;
}

// A mode that matches none of the three leaves the default of RunChoice, while a tier that doesn't
// start with a number makes std::stoi throw.
RunChoice ChoiceOf(const Options& options) {
    RunChoice choice{.map = options.map, .weapon = options.weapon, .tier = std::stoi(options.tier)};
    for (const EGameMode mode : {EGameMode::NoConnector, EGameMode::Pure, EGameMode::Survivor})
        if (EnumName(mode) == options.mode) choice.mode = mode;
    return choice;
}

EItemTag FamilyOf(const Options& options) {
    EItemTag family{};
    return TryParseEnum(options.family, family) ? family : EItemTag::None;
}

JsonValue OwnedTokens() {
    JsonValue::Array tokens;
    for (const auto& [id, level] : SkillManager::Instance()->GetSkillIdAndLevel())
        if (id.ends_with("Token")) tokens.emplace_back(id);
    return tokens;
}

std::string DescribeBoard(GameDriver& game) {
    std::string text;
    for (const FieldItem* item : game.World().FindAll<FieldItem>()) text += " " + item->ContentId();
    for (const auto& [id, level] : SkillManager::Instance()->GetSkillIdAndLevel())
        text += Format(" {0}×{1}", id, level);
    return text;
}

FolderLock TakeDataFolder() {
    std::optional<FolderLock> lock = FolderLock::TryTake(PersistentDirectory());
    if (!lock) ThrowInvalidOperation("Another game holds the data folder.");
    return std::move(*lock);
}

}  // namespace

void ThrowIfErrorWasLogged() {
    if (LoggedErrorCount() > 0) ThrowInvalidOperation("An error was logged.");
}

// Members are built in the order of their declaration, not of this list; game must be declared
// before player, which is handed it.
Sitting::Sitting(const Options& options)
    : lock_(TakeDataFolder()),
      player(game, options.seed, SkillOf(options), FamilyOf(options)),
      options_(options),
      choice_(ChoiceOf(options)) {
    pausing_ = player.pausing.Subscribe([this](std::string_view moment) {
        if (options_.isVerbose && moment == "bought")
            std::puts(Format("Round {0}, dragon {1}:{2}", LevelManager::Instance()->Round() + 1,
                             DragonUnit().Get<TowerBase>().Hp(), DescribeBoard(game))
                          .c_str());
        if (options_.pictures.empty()) return;
        std::filesystem::create_directories(options_.pictures);
        // The padded number keeps the files in order of time: seed 7, third picture, moment "shop"
        // gives 7_003_shop.png.
        game.Picture().Save(std::filesystem::path(options_.pictures) /
                            Format("{0}_{1:000}_{2}.png", options_.seed, ++pictures_, moment));
    });
}

// Takes a picture only when an exception is ending the sitting, while the game still stands as it
// failed.
Sitting::~Sitting() {
    if (std::uncaught_exceptions() == 0 || !game.IsRunning()) return;
    try {
        game.SavePicture(Format("autoplay_{0}", options_.seed));
    } catch (...) {
        // An exception that left a destructor during unwinding would end the process and hide the
        // first failure.
        LogException(std::current_exception());
    }
}

void Sitting::StartAtTitle() {
    // Before :: only namespaces and types are looked up, so this names the free function despite
    // the member called game.
    game::StartAtTitle(game, {.seed = options_.seed, .language = options_.language});
}

void Sitting::EnterCamp() {
    UnlockForChoice(choice_, options_.isUnlocked);
    if (!options_.family.empty()) UnlockFamily(FamilyOf(options_), choice_);
    game.Click(game.Find("Entries/Start"));
    WaitForScene(game, TransitionManager::Instance()->campIndex);
}

void Sitting::SetOut() {
    game::SetOut(game, choice_);
    if (options_.gifts > 0) GiveGifts(game, options_);
}

JsonValue Sitting::PlayRun(int rounds) {
    const LevelManager& level = *LevelManager::Instance();
    JsonValue::Array health;
    GunLedger guns(game, player);
    bool hasWon = false;
    // Counts from where the run stands: at round 3 with a limit of 5, two more are played. At
    // least one round is played in any case.
    int cleared = level.Round();
    for (bool goesOn = true; goesOn;) {
        goesOn = player.PlayRound();
        ThrowIfErrorWasLogged();
        guns.CloseFight();
        // PlayRound answers false for a victory as well as a defeat. A defeat ends here, without
        // an entry in health or a cleared round.
        if (!goesOn && !level.IsVictorySettlementPhase()) break;
        health.emplace_back(DragonUnit().Get<TowerBase>().Hp());
        // A victory stays won, even if the endless rounds after it end in defeat.
        hasWon = hasWon || !goesOn;
        // Stopping before ContinueEndless leaves a victory at the limit in its settlement, which
        // the caller can then leave.
        if (++cleared >= rounds) break;
        if (!goesOn) goesOn = player.ContinueEndless();
    }

    JsonValue damage = JsonValue::NewObject();
    for (const auto& [id, stat] : game.Find<TowerStats>().GetAllTowerStat()) damage.Set(id, stat.Damage);
    return JsonValue::Object{{"won", hasWon},
                             {"cleared", cleared},
                             {"crystals", CurrencyManager::Instance()->Currency()},
                             {"health", std::move(health)},
                             {"tokens", OwnedTokens()},
                             {"guns", guns.ToJson()},
                             {"damage", std::move(damage)}};
}

}  // namespace game::autoplay
