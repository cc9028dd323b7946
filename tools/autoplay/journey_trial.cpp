// From an empty profile to a camp that has nothing left to give, by playing alone.

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/weapon_data.h"
#include "economy/currency_manager.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "meta/achievements/achievement_manager.h"
#include "process.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "skills/loot/skill_chest.h"
#include "testing/camp_goods.h"
#include "testing/camp_visitor.h"
#include "testing/guide_follower.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "trial.h"

namespace game::autoplay {
namespace {

// A land costs more than a run brings, so now and then the player saves up for one.
constexpr int kRunsForALand = 12;
// Nobody comes as far as that.
constexpr int kEndlessRounds = 100;
// One run in so many is played without connectors, whose endless rounds grow more slowly.
constexpr int kRunsForOneWithoutConnectors = 3;

// Plays one profile from its first start and keeps the tally. Play follows the guide through the
// opening run, then lets visits to the camp and runs take turns until nothing is wanted any more
// or the run numbered lastRun is done. What was tried, told and won is remembered here and decides
// the land, weapon and mode of the next run.
class Journey {
public:
    explicit Journey(const Options& options)
        : options_(options), sitting_(options), visitor_(sitting_.game, sitting_.player) {}

    JsonValue Play();

private:
    void FollowTheGuide();
    void GoOnUnguided();
    void FinishRun(const RunChoice& choice);
    void VisitCamp();
    RunChoice Prepare();
    EGameMode ChooseMode() const;
    std::string TakeWeapon();
    static std::int32_t ChooseTier();
    CampGoods Goods() const;
    std::string NoteWhatCame();

    const Options& options_;
    // Must be declared before visitor_, which is built from its game and player: members are
    // initialised in the order of their declaration.
    Sitting sitting_;
    CampVisitor visitor_;
    int runs_ = 0, wins_ = 0, emptyHandedVisits_ = 0;
    std::int32_t earned_ = 0;
    // What the diary has told of, and the lands, weapons and modes that have been in a run.
    std::set<std::string> told_, tried_;
    std::vector<std::string> diary_;
};

JsonValue Journey::Play() {
    FollowTheGuide();
    // The guided run is still under way when the guide takes its leave. It is played to its end
    // like the others, and the default choice stands for it in the diary.
    FinishRun({});
    visitor_.HearGuides();
    // What every profile begins with is no news.
    const CampGoods firstGoods = Goods();
    told_.insert(firstGoods.had.begin(), firstGoods.had.end());
    // The guided run has been counted by now, so a lastRun below 1 never matches. Then only an
    // empty list of wishes ends the loop, or the exception at mostRuns.
    const auto isThere = [this] { return Goods().wanted.empty() || runs_ == options_.lastRun; };
    for (VisitCamp(); !isThere(); VisitCamp()) {
        if (runs_ >= options_.mostRuns)
            ThrowInvalidOperation(Format("After {0} runs these have never come: {1}.\n{2}", runs_,
                                         Join(Goods().wanted, ", "), Join(diary_, "\n")));
        const RunChoice choice = Prepare();
        visitor_.SetOut(choice);
        FinishRun(choice);
    }

    // Nothing of it was only in memory.
    const std::vector<std::string> stillWanted = Goods().wanted;
    sitting_.StartAtTitle();
    sitting_.game.Click(sitting_.game.Find("Entries/Start"));
    WaitForScene(sitting_.game, TransitionManager::Instance()->campIndex);
    if (const CampGoods goods = Goods(); goods.wanted != stillWanted)
        ThrowInvalidOperation("After a new start these are wanted: " + Join(goods.wanted, ", ") + ".");
    return JsonValue::Object{{"runs", runs_},
                             {"wins", wins_},
                             {"earned", earned_},
                             {"left", CurrencyManager::Instance()->Currency()},
                             {"visitsWithoutPurchase", emptyHandedVisits_},
                             {"diary", Join(diary_, "\n")}};
}

// ---- runs

// It takes its leave when the fourth fight begins.
void Journey::FollowTheGuide() {
    GameDriver& game = sitting_.game;
    StartAtTitle(game, {.seed = options_.seed, .language = options_.language}, true);
    game.Click(game.Find("Entries/Start"));
    WaitForScene(game, TransitionManager::Instance()->gameplayIndex);
    const auto shopBeforeTheFight = [this] {
        if (GuideFollower::CurrentStep() == "开始战斗") sitting_.player.Shop();
    };
    GuideFollower(game).Follow(shopBeforeTheFight, [this] { GoOnUnguided(); });
}

// In small steps, since the guide may speak up after any of them.
void Journey::GoOnUnguided() {
    GameDriver& game = sitting_.game;
    const auto isGuided = [] { return !GuideFollower::CurrentStep().empty(); };
    if (LevelManager::CurrentState() == LevelState::Settlement)
        ThrowInvalidOperation("The guided run is lost.");
    if (LevelManager::CurrentState() == LevelState::Shop) {
        sitting_.player.Shop();
        // Shopping may have called up another step of the guide. The fight then waits until that
        // step has been dealt with.
        if (!isGuided()) StartFight(game);
    } else if (LevelManager::CurrentState() == LevelState::Combat) {
        // As the guide says, she goes to those who shoot from afar.
        sitting_.player.Fight(isGuided);
    } else if (!OfferedCards(game).empty()) {
        TakeCard(game);
    } else if (const SkillChest* chest = game.World().FindFirst<SkillChest>()) {
        OpenChest(game, chest->isTokenChest);
    } else {
        sitting_.player.PlayToShopOrEnd();
    }
}

void Journey::FinishRun(const RunChoice& choice) {
    // Until Pure is unlocked a run is given 100 rounds in place of those from the options.
    const bool isEveryModeOpen = GameModeUnlockProgress::Load().IsUnlocked(EGameMode::Pure);
    const JsonValue run = sitting_.PlayRun(isEveryModeOpen ? options_.rounds : kEndlessRounds);
    sitting_.player.LeaveSettlement();
    ++runs_;
    wins_ += run.Find("won")->AsBool();
    earned_ += run.Find("crystals")->AsInt32();
    tried_.insert({choice.map, choice.weapon, EnumName(choice.mode)});
    diary_.push_back(Format("Run {0}: {1}, {2}, {3}, tier {4}, {5} rounds, {6} crystals.", runs_, choice.map,
                            choice.weapon, EnumName(choice.mode), choice.tier, run.Find("cleared")->AsInt32(),
                            run.Find("crystals")->AsInt32()));
}

RunChoice Journey::Prepare() {
    RunChoice choice{.weapon = TakeWeapon(), .tier = ChooseTier()};
    const SceneUnlockProgress lands = SceneUnlockProgress::Load();
    // There is no break, so of several untried lands the last in SceneIds is taken. When all have
    // been tried, the default map stays.
    for (const std::string_view land : SceneUnlockProgress::SceneIds)
        if (lands.IsUnlocked(land) && !tried_.contains(std::string(land))) choice.map = land;
    choice.mode = ChooseMode();
    return choice;
}

// Each new one is tried once.
EGameMode Journey::ChooseMode() const {
    const GameModeUnlockProgress progress = GameModeUnlockProgress::Load();
    // A new mode whose entry can't be paid yet is passed over without being marked as tried, so it
    // is asked about again before the next run.
    for (const EGameMode mode : {EGameMode::NoConnector, EGameMode::Survivor, EGameMode::Pure})
        if (progress.IsUnlocked(mode) && !tried_.contains(EnumName(mode)) &&
            CurrencyManager::Instance()->CheckCurrency(TeleportPanel::GetModeEntryCost(mode)))
            return mode;
    // runs_ counts finished runs. While NoConnector is open and Pure is not, the run that follows
    // the 3rd, 6th or 9th goes without connectors, unless a new mode was picked above.
    return progress.IsUnlocked(EGameMode::NoConnector) && !progress.IsUnlocked(EGameMode::Pure) &&
                   runs_ % kRunsForOneWithoutConnectors == 0
               ? EGameMode::NoConnector
               : EGameMode::Standard;
}

// Each new weapon is tried once. Two of them must also win, for the skins that they bring.
std::string Journey::TakeWeapon() {
    // In order of preference: untried weapons, then those that still have to win, then the Gun.
    // The first one that the visitor can take is used.
    std::vector<std::string> liked;
    for (const Ref<WeaponDataSO>& weapon : LoadAll<WeaponDataSO>("SO/Weapons"))
        if (!tried_.contains(weapon->ID)) liked.push_back(weapon->ID);
    // Before the first win, with whatever weapon, these two get no second turn.
    for (const auto& [goal, weapon] : {std::pair{AchievementKey::SwordVictory, "SwordAndShield"},
                                       {AchievementKey::MagicWandVictory, "MagicWand"}})
        if (wins_ > 0 && !AchievementManager::IsAchievementCompleted(goal)) liked.emplace_back(weapon);
    liked.emplace_back("Gun");
    for (const std::string& weapon : liked)
        if (visitor_.TryTakeWeapon(weapon)) return weapon;
    ThrowInvalidOperation("There is no weapon to take.");
}

// The lowest tier at which everybody who can be met now is met.
std::int32_t Journey::ChooseTier() {
    const DifficultyFileData* tiers = SaveManager::Instance()->MainProgress().DifficultyProgress();
    const std::int32_t highest = tiers ? tiers->MaxUnlockedLinearTierIndex : 0;
    const InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
    // Rises to the greatest MinimumDifficulty among the eligible events: if these ask for 0, 2 and
    // 1, the tier is 2. Without any it stays 0. Eligibility is asked for the battle that comes
    // next, hence the + 1 on the battles started.
    std::int32_t tier = 0;
    for (const InRunEventDefinition& event : InRunEventCatalog::All())
        if (event.IsEligibleForRun(&progress, progress.TotalBattleStarts + 1, highest))
            tier = std::max(tier, event.MinimumDifficulty);
    return tier;
}

// ---- the camp

void Journey::VisitCamp() {
    const CurrencyManager& wallet = *CurrencyManager::Instance();
    const std::int32_t brought = wallet.Currency();
    visitor_.HearEverybody();
    visitor_.BuyLands();
    const SceneUnlockProgress lands = SceneUnlockProgress::Load();
    const auto owned = std::ranges::count_if(SceneUnlockProgress::SceneIds,
                                             [&](std::string_view land) { return lands.IsUnlocked(land); });
    // Saving up needs a served AltarRestorer, a land that is still missing, and no more lands than
    // the runs allow. At 12 runs for a land, a player with 1 land saves from run 12 on and one
    // with 2 from run 24; before that the money goes into goods.
    const bool savesUp = visitor_.HasServed("AltarRestorer") &&
                         owned < std::ssize(SceneUnlockProgress::SceneIds) && owned <= runs_ / kRunsForALand;
    if (!savesUp) visitor_.BuyGoods();
    visitor_.Rest();
    ThrowIfErrorWasLogged();

    // Compares the balance with that on arrival, so money spent on a land counts as a purchase
    // too. A visit that saves up is not counted.
    emptyHandedVisits_ += !savesUp && wallet.Currency() == brought;
    // Completes the line that FinishRun began. A run must therefore come before each visit, since
    // back() on an empty diary is undefined.
    diary_.back() +=
        Format(" {0}; {1} left{2}.", NoteWhatCame(), wallet.Currency(), savesUp ? ", saving up" : "");
    Tell(JsonValue::Object{{"entry", diary_.back()}});
}

CampGoods Journey::Goods() const {
    CampGoods goods = CampGoods::OfProfile();
    // Each event adds one entry, to had once its NPC has served and to wanted until then. So the
    // journey also waits for every service in the catalogue.
    for (const InRunEventDefinition& event : InRunEventCatalog::All())
        (visitor_.HasServed(event.NpcId) ? goods.had : goods.wanted).push_back(event.NpcId + "'s service");
    return goods;
}

// Achievements are told too, though only those that bring a skin are needed.
std::string Journey::NoteWhatCame() {
    std::vector<std::string> came = Goods().had;
    for (const Ref<AchievementDataSO>& record : GameBlackBoard::Instance()->GetAllAchievements())
        if (AchievementManager::IsAchievementCompleted(AchievementHandlerRegistry::Find(record->Key)->key))
            came.push_back(record->ID);
    // insert tells whether a name is new, so this step drops what was told before and remembers
    // the rest at once. A second call right after the first would give "Nothing came".
    std::erase_if(came, [this](const std::string& name) { return !told_.insert(name).second; });
    return came.empty() ? "Nothing came" : Join(came, ", ");
}

}  // namespace

JsonValue PlayJourney(const Options& options) {
    return Journey(options).Play();
}

}  // namespace game::autoplay
