/*
 * Plays runs of the game by pointer and keys, with as much skill as its Manner allows. PlayRound
 * goes through the shop unless a fight is already on, then fights, then answers whatever comes up
 * until the next shop or the settlement. In the shop, moves from the BoardPlanner are carried out
 * by Carry and Sell, which note in refused_ the units that didn't go, so that the search for moves
 * can't circle round them. In the fight, WalkTowards keeps heldKeys_ in step with the wanted
 * direction and has to be called with a zero vector at the end. Waits have limits, and running
 * into one throws.
 */
#include "testing/machine_player.h"

#include "camp/rescue/in_run_event_panel.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/skill_data.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/holds.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/button.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/airwall_controller.h"
#include "field/grid/airwall_systems.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "field/physics2d/light_composite_collider.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "skills/loot/fate_choice_selection_panel.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/settlement/settlement_panel.h"

namespace game {

// What sets one PlayerSkill apart from another. The habits steer the choice of moves on the board,
// the rest steers rerolls, fighting and the choice of cards.
struct MachinePlayer::Manner {
    BoardPlanner::Habits habits;
    // Counted anew for each visit to the shop.
    int mostRerolls = 0;
    // Below this it would rather reroll, as long as it may.
    float wantedGainPerCoin = 0;
    // The share of a fight in which the princess goes where she is needed.
    float attention = 0;
    // Rarity then counts for a card, and a second active skill counts against it, as LikingFor
    // works out.
    bool weighsCards = false;
    // It casts when there is somebody to hit, where others press the key now and then.
    bool timesSkills = false;
    // It shoots what spreads over the board while nobody is near.
    bool clearsBoard = false;

    static const Manner& Of(PlayerSkill skill) {
        // The skill's number is the index, so the rows must stay in the order of PlayerSkill, with
        // one for each value. Fields that a row leaves out keep their defaults: the first has no
        // attention and buys whatever gains anything.
        static const Manner manners[] = {
            {.habits = {.error = 0.5f}, .mostRerolls = 1},
            {.habits = {.heedsLinks = true, .recipesKnown = 0.7f, .mostReplaced = 1, .error = 0.6f},
             .mostRerolls = 3,
             .wantedGainPerCoin = 2,
             .attention = 0.5f},
            {.habits = {.turns = true,
                        .heedsLinks = true,
                        .matchesGenes = true,
                        .heedsWounds = true,
                        .recipesKnown = 1,
                        .mostReplaced = 3},
             .mostRerolls = 8,
             .wantedGainPerCoin = 3.6f,
             .attention = 1,
             .weighsCards = true,
             .timesSkills = true,
             .clearsBoard = true},
        };
        return manners[static_cast<int>(skill)];
    }
};

namespace {

// The moves bound a visit to the shop even if each one succeeds. The coins must be left over after
// paying for a reroll, or there would be little to buy from the new offers.
constexpr int kMostMoves = 60, kCoinsWorthAReroll = 5;
// A thought takes a quarter of a second of the game, so the longest stall is 2400 thoughts.
constexpr int kLongestStallSeconds = 600, kLongestPauseSeconds = 120, kThoughtsPerSecond = 4;
// Steps of a tenth of a second in ChooseCard, so ten seconds of walking.
constexpr int kLongestWalkSteps = 100;
// After this long, any player goes after the archer whom no gun reaches.
constexpr int kPatienceSeconds = 90;
// With no more than this many left, a hurt dragon draws even an inattentive princess.
constexpr std::size_t kFewEnemies = 3;
// The princess keeps this far from whom she fights.
constexpr float kFightingDistance = 1.2f;
// The radius that is kept clear of the airwalls when her goal is clamped into them.
constexpr float kHalfTile = 0.5f;

// False for any state asked about while there is no current one, as outside a level.
bool IsIn(LevelState state) {
    return LevelManager::CurrentState() == state;
}

// Appended to the exception for a stalled fight, so that the message shows who is left and where.
// Needs a princess on the field.
std::string DescribeFight() {
    const Vector2 princess = PlayerController::MainPlayer()->BodyPosition();
    const WaveManager& wave = *LevelManager::Instance()->WaveManager();
    std::string text = Format(" In round {0}, {1} of {2} are killed.\nThe princess at {3:0.0}, {4:0.0}",
                              LevelManager::Instance()->Round() + 1, wave.KilledCount(), wave.TotalCount(),
                              princess.x, princess.y);
    for (const EnemyBase* enemy : EnemiesOnField()) {
        const Vector3 place = enemy->Transform().Position();
        text +=
            Format("\n{0} at {1:0.0}, {2:0.0} with {3} of {4} health{5}", enemy->Data()->ID, place.x, place.y,
                   enemy->Health(), enemy->MaximumHealth(), enemy->HasFrozenStatus() ? ", frozen" : "");
    }
    return text;
}

// A hero of the endless rounds whom the guns keep frozen takes very long to wear down, but that fight does
// end.
class FightProgress {
public:
    // With each kill that counts, and each tenth of their health that those who are left have lost.
    bool HasAdvanced() {
        // A sum of ratios rather than of health points, so a tenth means the same for a weak enemy
        // as for a strong one.
        double health = 0;
        for (const EnemyBase* enemy : EnemiesOnField())
            if (!enemy->IgnoreWaveClearRequirementKill()) health += enemy->GetHpRatio();
        const std::int32_t killed = LevelManager::Instance()->WaveManager()->KilledCount();
        // The old mark stays when this answers false, so slow losses add up: from 2.0 a sum of
        // 1.95 is no advance, but a later 1.85 is. Enemies who join raise the sum, which alone is
        // no advance either.
        if (killed == killed_ && health > health_ - 0.1) return false;
        killed_ = killed;
        health_ = health;
        return true;
    }

private:
    // Below any real count, so the first call answers true and sets both marks.
    std::int32_t killed_ = -1;
    double health_ = 0;
};

// A unit without a collider counts as blocking. Chunks to unlock don't, nor do triggers or
// colliders whose mask leaves out the default layer.
bool StopsPrincess(const GridUnit& unit) {
    const auto* body = unit.TryGet<LightCompositeCollider2D>();
    return unit.UnitType() != GridUnitType::UnlockChunk &&
           (!body || (!body->IsTrigger() && body->CollisionMask().Has(Layers::kDefault)));
}

// The first step of a shortest walk over the tiles and the land round them.
Vector2 WayRoundUnits(Vector2 from, Vector2 to) {
    // Searches breadth first from the goal back to the start, so the cell from which the start is
    // first met is the first step. With start 0,0 and goal 2,0 on open land, 1,0 meets the start,
    // and the answer leads from `from` to the centre of 1,0.
    const auto space = Board().CaptureCoordinateSpace();
    Vector2Int start, goal;
    space.TryWorldPosToGridPosNoClamp(from, start);
    space.TryWorldPosToGridPosNoClamp(to, goal);
    // One row of land round the board is room enough to walk round anything.
    const Vector2Int size = Board().mapSize;
    // On a board 8 wide the cells run from -1 to 8, and further if the start or goal lies outside.
    // The limits also make the search end when there is no way.
    const Vector2Int least{std::min({-1, start.x, goal.x}), std::min({-1, start.y, goal.y})};
    const Vector2Int most{std::max({size.x, start.x, goal.x}), std::max({size.y, start.y, goal.y})};
    const auto isOpen = [&](Vector2Int cell) {
        if (cell.x < least.x || cell.y < least.y || cell.x > most.x || cell.y > most.y) return false;
        const GridTile* tile = Board().GetTileByGridPos(cell);
        // A cell without a tile is land and open, like a tile without a unit.
        return !tile || !tile->gridUnit || !StopsPrincess(*tile->gridUnit);
    };
    // The goal is entered without asking whether it is open, since the enemy or chest she is after
    // may stand on a blocked cell.
    std::set<std::pair<int, int>> seen{{goal.x, goal.y}};
    // Each pass takes the whole ring of cells and gathers the next one in the emptied `front`. If
    // both ends share a cell, there is nothing to search.
    for (std::vector<Vector2Int> front{goal}; !front.empty() && start != goal;)
        for (const Vector2Int cell : std::exchange(front, {}))
            for (const Vector2Int step : {Vector2Int{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
                const Vector2Int next = cell + step;
                // Tested before isOpen, so a start within a blocked cell is still found.
                if (next == start) return space.CellCenter(cell) - from;
                // A cell is marked as seen when it is queued, so it is queued only once.
                if (isOpen(next) && seen.emplace(next.x, next.y).second) front.push_back(next);
            }
    // In the same cell, or with no way through, she heads straight for the goal.
    return to - from;
}

std::vector<UnlockChunkUnit*> OfferedChunks(GameDriver& game) {
    // Chunks that can't be clicked now are left out, so an empty list means that there is nothing
    // to choose.
    std::vector<UnlockChunkUnit*> offered = game.World().FindAll<UnlockChunkUnit>();
    std::erase_if(offered, [](const UnlockChunkUnit* chunk) { return !chunk->IsInteractable(); });
    return offered;
}

// Who lets these stand soon finds no room for his guns.
bool Spreads(const ObstacleBase& obstacle) {
    constexpr std::string_view kSpreading[] = {ObstacleIds::kWorm, ObstacleIds::kWormEggs,
                                               ObstacleIds::kFrostfiendStone, ObstacleIds::kSnowBall,
                                               ObstacleIds::kCreepSpore};
    // An obstacle without data has no ID to compare and counts as not spreading.
    return obstacle.Data() && std::ranges::count(kSpreading, obstacle.Data()->ID) > 0;
}

// She and the guns have better to shoot at then.
bool IsAnyEnemyNear() {
    constexpr float kNearTiles = 3;
    // Distances are measured from the princess and from each tower that still exists, so an enemy
    // at a far gun counts as near too.
    std::vector<Vector2> defenders{PlayerController::MainPlayer()->BodyPosition()};
    for (const Ref<TowerBase>& tower : SpawnManager::Instance()->TowerList())
        if (tower) defenders.push_back(tower->Transform().Position().XY());
    return std::ranges::any_of(EnemiesOnField(), [&](const EnemyBase* enemy) {
        const Vector2 place = enemy->Transform().Position().XY();
        return std::ranges::any_of(defenders, [&](Vector2 own) { return Distance(own, place) < kNearTiles; });
    });
}

bool IsOver() {
    return LevelManager::Instance()->IsInSettlementPhase();
}

// Takes a skill that can be cast and an enemy within 3 of the princess who is also within 6 of the
// dragon. One who is 2 from her but 7 from the dragon is not worth a cast.
bool IsMomentToCast() {
    constexpr float kNearTiles = 3;
    const PlayerController* princess = PlayerController::MainPlayer();
    if (!princess || IsOver() ||
        std::ranges::none_of(SkillManager::Instance()->ActiveSkills(), &Skill::CanExecute))
        return false;
    return std::ranges::any_of(EnemiesOnField(), [&](const EnemyBase* enemy) {
        const Vector2 place = enemy->Transform().Position().XY();
        return (place - princess->BodyPosition()).Length() < kNearTiles &&
               (place - DragonUnit().GetPosition()).Length() < 2 * kNearTiles;
    });
}

}  // namespace

MachinePlayer::MachinePlayer(GameDriver& game, std::uint64_t seed, PlayerSkill skill, EItemTag favourite)
    : game_(game), random_(seed), manner_(Manner::Of(skill)), habits_(manner_.habits) {
    // habits_ is this player's own copy, as the table of manners is const and shared. It is
    // initialised from manner_, which therefore has to be declared before it in the class.
    habits_.favourite = favourite;
    habits_.schooling = seed;
}

// True when the next shop is reached, so a caller can loop on it, and false when the run ended in
// the settlement.
bool MachinePlayer::PlayRound() {
    if (!IsIn(LevelState::Combat)) Shop();
    Fight();
    PlayToShopOrEnd();
    return IsIn(LevelState::Shop);
}

// Waits up to three seconds for the field to be free, and presses Escape after each wait that
// fails. After six presses and one more failed wait it throws.
void MachinePlayer::CloseWindows() {
    constexpr int kMostWindows = 6;
    // Between fight and shop, the game locks the field for reasons of its own.
    const auto isFree = [&] {
        // Asked first, because open settings count as a window in any state.
        const SettingPanel* settings = SettingPanel::Find();
        if (settings && settings->IsOpen()) return false;
        // Outside a level there is no clock to look at here, and the input gate alone decides.
        if (!LevelManager::CurrentState()) return !GameplayInputGate::IsLocked();
        // The end of a run counts as free even while paused. Otherwise time must be running, and a
        // locked gate matters only in the shop and in combat.
        return IsOver() ||
               (game_.World().Clock().TimeScale() > 0 &&
                (!GameplayInputGate::IsLocked() || !(IsIn(LevelState::Shop) || IsIn(LevelState::Combat))));
    };
    for (int closed = 0; !game_.RunUntil(isFree, 3); ++closed) {
        if (closed == kMostWindows) ThrowInvalidOperation("The game stays paused or locked.");
        game_.PressKey(key::kEscape);
        game_.Run(1);
    }
    if (IsIn(LevelState::Shop)) EmptyHand();
}

// ---- the shop

void MachinePlayer::Shop() {
    WaitForShop(game_);
    pausing.Raise("shop");
    // A refusal holds for one visit, since another board or purse may allow the move next time.
    refused_.clear();
    // Each pass makes at most one move and then starts over, because a move changes the coins, the
    // board and the offers. The princess's weapon comes first, then the tray, then purchases, then
    // merges.
    for (int rerolls = 0, moves = 0; moves < kMostMoves && !IsOver(); ++moves) {
        const ShopController& shop = *ShopController::Instance();
        // With a reroll at 3 coins this takes 8 in the purse.
        const bool mayReroll = rerolls < manner_.mostRerolls &&
                               CoinManager::Instance()->CheckCoin(shop.GetRefreshCost() + kCoinsWorthAReroll);
        // While a reroll is possible only good bargains are bought. Once it isn't, the bar falls
        // to zero and any gain will do.
        if (TryArmPrincess() || TryEmptyTray() || TryBuy(mayReroll ? manner_.wantedGainPerCoin : 0) ||
            TryMerge())
            continue;
        // No move is left and no new offers can be had, so the visit is over.
        if (!mayReroll) break;
        ++rerolls;
        game_.Click(*shop.RefreshBtn());
        game_.Run(0.3);
    }
    game_.Run(0.5);
    // Checked after the last move has had half a second to settle. An empty description means that
    // the board is in order.
    if (const std::string faults = DescribeBoardFaults(); !faults.empty()) ThrowInvalidOperation(faults);
    pausing.Raise("bought");
}

// The bar doubles as the best so far. From a bar of 2, offers of gain 6 for 2 coins, 5 for 1 and
// 12 for 3 make 3, 5 and 4 per coin, and the second is bought.
bool MachinePlayer::TryBuy(float leastGainPerCoin) {
    const BoardPlanner planner(habits_, random_);
    std::optional<BoardPlanner::Move> best;
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots()) {
        const ShopItem* offer = slot->ShopItem();
        if (!offer || WasRefused(slot->GridUnit()) || !CoinManager::Instance()->CheckCoin(offer->Cost()))
            continue;
        const auto move = planner.BestMoveFor(*slot->GridUnit());
        // The price counts as at least one, so a free offer doesn't divide by zero. No move gives
        // 0, which can't pass a bar of zero or more.
        const float gainPerCoin = move ? move->gain / static_cast<float>(std::max(1, offer->Cost())) : 0;
        if (gainPerCoin <= leastGainPerCoin) continue;
        leastGainPerCoin = gainPerCoin;
        best = move;
    }
    if (best) Carry(*best);
    // True even if the carrying failed. Shop then tries again, and the unit is passed over because
    // Carry has noted it.
    return best.has_value();
}

bool MachinePlayer::TryMerge() {
    const auto move = BoardPlanner(habits_, random_).BestMerge();
    // Unlike a purchase, a merge that fails answers false, which lets Shop go on to a reroll or
    // finish.
    return move && !WasRefused(move->unit.Get()) && Carry(*move);
}

// Deals with the first stored unit that wasn't refused: on to the board if the planner finds a
// place, and otherwise to the sell slot.
bool MachinePlayer::TryEmptyTray() {
    for (const StorageBoxItem* item : StorageBoxController::Instance()->Items()) {
        const Ref<GridUnit> unit = item->GridUnit();
        if (WasRefused(unit.Get())) continue;
        if (const auto move = BoardPlanner(habits_, random_).BestMoveFor(*unit)) {
            Carry(*move);
        } else {
            Sell(*unit);
        }
        // Something was tried, and if the unit is still there it is now in refused_, so the next
        // pass goes on to another.
        return true;
    }
    return false;
}

bool MachinePlayer::TryArmPrincess() {
    const SurvivorWeaponSlot* hand = SurvivorWeaponSlot::Current();
    // Without a weapon slot, or with a weapon already in it, there is nothing to do.
    if (!hand || hand->HeldTower()) return false;
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots())
        if (const ShopItem* offer = slot->ShopItem(); offer && !WasRefused(slot->GridUnit()) &&
                                                      hand->CanEquip(offer->ID()) &&
                                                      CoinManager::Instance()->CheckCoin(offer->Cost()))
            return Carry({slot->GridUnit(), offer->ID(), hand->HintPosition().XY()});
    return false;
}

// Sells what is in the way, drags the unit to its spot with the turns it needs, and judges success
// by whether the unit is gone. A failure is noted in refused_.
bool MachinePlayer::Carry(const BoardPlanner::Move& move) {
    // Sold before the unit is picked up, since the hand can carry only one thing and the spot has
    // to be clear.
    for (const Ref<GridUnit>& old : move.replaced)
        if (old) Sell(*old);
    // The unit may have gone along with the sales, and then there is nothing to take.
    if (!move.unit) return false;
    // A unit is taken by a cell that it covers, since its middle may lie in a notch.
    const GridCellsGroup& shape = *move.unit->CellsGroup();
    const bool isOnBoard = !CellsHeldBy(*move.unit).empty();
    game_.BeginDrag(isOnBoard ? Aim::InWorld(shape.GetValidWorldPos()) : Aim(*move.unit));
    const GridUnitPlaceHolder& hand = *GridUnitPlaceHolder::Instance();
    // If the hand didn't take the unit, turning and aiming are skipped, and the move ends as
    // refused below.
    if (hand.SelectedUnit() == move.unit.Get()) {
        for (int turn = 0; turn < move.turns; ++turn) game_.PressKey('r');
        // The hand corrects for where it holds the unit, as an eye would.
        game_.DragTo(Aim::InWorld(move.spot));
        // With the spot at 3,2 and the hand's unit at 2.5,2 the miss is 0.5,0, so the pointer goes
        // to 3.5,2. Misses up to 0.2 are left alone.
        if (const Vector2 miss = move.spot - hand.modifiedMousePos(); miss.Length() > 0.2f)
            game_.DragTo(Aim::InWorld(move.spot + miss));
    }
    game_.Drop();
    game_.Run(0.4);
    // What is still held has to go to the storage box, or the next drag would start with a full
    // hand.
    EmptyHand();
    // Offers, stored units and ingredients are all gone after a move that worked.
    if (move.unit) refused_.push_back(move.unit);
    return !move.unit;
}

void MachinePlayer::Sell(GridUnit& unit) {
    // The reference turns empty when the unit is destroyed, which is how the end of this method
    // tells a sale from a refusal.
    const Ref<GridUnit> sold = &unit;
    const bool isOnBoard = !CellsHeldBy(unit).empty();
    game_.Drag(isOnBoard ? Aim::InWorld(unit.CellsGroup()->GetValidWorldPos()) : Aim(unit),
               *ShopController::Instance()->SellSlot());
    game_.Run(0.4);
    if (sold) refused_.push_back(sold);
}

// The result of a combination stays in the hand when it has no room.
void MachinePlayer::EmptyHand() {
    if (!GridUnitPlaceHolder::Instance()->IsHoldingUnit()) return;
    // Puts the held unit down in the storage box. If it stays in the hand, no later move could
    // work, hence the exception.
    game_.DragTo(*StorageBoxController::Instance()->Slot());
    game_.PressKey(key::kMouse0);
    game_.Run(1.5);
    if (GridUnitPlaceHolder::Instance()->IsHoldingUnit()) ThrowInvalidOperation("The hand can't be emptied.");
}

bool MachinePlayer::WasRefused(const GridUnit* unit) const {
    // Compares the unit itself, not its kind, so another unit with the same ID may still be tried.
    return std::ranges::find(refused_, unit, &Ref<GridUnit>::Get) != refused_.end();
}

// ---- the fight

void MachinePlayer::Fight(FunctionRef<bool()> isBrokenOff) {
    // A run that is already over has no fight to start or wait for.
    if (IsOver()) return;
    if (!IsIn(LevelState::Combat)) StartFight(game_);
    // The mark for the whole fight: below it the dragon counts as hurt, which sets off both the
    // alarm and the call for his help.
    const std::int32_t healthAtStart = DragonUnit().Get<TowerBase>().Hp();
    bool isAttentive = false, hasCalledDragon = false;
    FightProgress progress;
    // One pass is one thought, until combat ends or the caller breaks it off. Players who don't
    // time their skills press the key at thoughts 16, 36, 56 and so on, once in five seconds.
    for (int thought = 0, advancedAt = 0; IsIn(LevelState::Combat) && !isBrokenOff(); ++thought) {
        if (progress.HasAdvanced()) advancedAt = thought;
        // At thought 400 with the last advance at 40, this gives 90 seconds.
        const int stalledSeconds = (thought - advancedAt) / kThoughtsPerSecond;
        if (stalledSeconds > kLongestStallSeconds)
            ThrowInvalidOperation("The fight doesn't end." + DescribeFight());
        // Where she can't win, she must at least not catch the shots that would end it the other way.
        const bool isGivingWay = stalledSeconds / kPatienceSeconds % 3 == 2;
        // Decided anew every twelfth thought, so she is attentive or not for three seconds at a
        // stretch. An attention of 0.5 makes that about half of the fight, and after 90 seconds
        // she is attentive throughout.
        if (thought % (3 * kThoughtsPerSecond) == 0)
            isAttentive =
                random_.Unit() < manner_.attention || thought > kPatienceSeconds * kThoughtsPerSecond;
        // In a fight that drags on she may be wedged somewhere, and a few steps at random free her.
        const bool isShakingLoose = thought > kPatienceSeconds * kThoughtsPerSecond && thought % 40 < 6;
        // However flustered, nobody watches the last few enemies gnaw at the dragon.
        const bool isAlarmed = !IsOver() && DragonUnit().Get<TowerBase>().Hp() < healthAtStart &&
                               EnemiesOnField().size() <= kFewEnemies;
        // The first that applies wins: giving way for 90 seconds from a stall of 180 and again
        // from 450, then shaking loose for 1.5 of every 10 seconds, then the threat. Otherwise she
        // strolls a quarter of a second in each second and stands still for the rest.
        if (isGivingWay)
            WalkTowards({-1, -1});
        else if (isShakingLoose)
            WalkTowards(random_.InsideUnitCircle());
        else if (isAttentive || isAlarmed)
            WalkTowards(WayToGreatestThreat());
        else
            WalkTowards(thought % kThoughtsPerSecond == 0 ? random_.InsideUnitCircle() : Vector2());
        // Comes after the walking and leaves the keys alone, so she can aim at an obstacle while
        // on the move.
        if (manner_.clearsBoard) ClearBoard();
        // Twice a second: to counted skills a faster burst is one press.
        if (manner_.timesSkills ? thought % 2 == 0 && IsMomentToCast()
                                : thought % (5 * kThoughtsPerSecond) == 4 * kThoughtsPerSecond)
            game_.PressKey(key::kSpace);
        // The dragon's stones take the room that guns need, so they wait until he is hurt.
        if (!hasCalledDragon && !IsOver() && DragonUnit().Get<TowerBase>().Hp() < healthAtStart) {
            // Set for the rest of the fight, so he is called once at most.
            hasCalledDragon = true;
            game_.PressKey('q');
        }
        // Raised once, fifteen seconds in. A shorter fight doesn't raise it.
        if (thought == 15 * kThoughtsPerSecond) pausing.Raise("fight");
        game_.Run(1.0 / kThoughtsPerSecond);
    }
    // Lets go of all held keys, or she would keep walking after the fight.
    WalkTowards({});
}

// Makes the weapon's manual target a spreading obstacle while no enemy is near, and gives it up
// again when one comes. New targets are one click per call, as the thoughts follow each other
// quickly.
void MachinePlayer::ClearBoard() {
    const WeaponBase* weapon = game_.World().FindFirst<WeaponBase>();
    if (IsOver() || !weapon) return;
    const SceneObject* aim = weapon->ManualLockedTarget();
    // A manual target that is no obstacle, such as an enemy, doesn't count as clearing.
    const bool isClearing = aim && aim->TryGet<ObstacleBase>(), isNeeded = IsAnyEnemyNear();
    // A second click lets go of the obstacle.
    if (isClearing && isNeeded) game_.Click(*aim);
    // Either an obstacle is being shot already, and another click would only change that, or the
    // enemies come first.
    if (isClearing || isNeeded) return;
    for (ObstacleBase* obstacle : game_.World().FindAll<ObstacleBase>()) {
        if (!Spreads(*obstacle) || obstacle->IsDead() ||
            !weapon->CanManuallyLockTarget(&obstacle->Object()) ||
            !weapon->IsTargetWithinAttackRange(&obstacle->Object()))
            continue;
        // Something on the interface may lie over the obstacle and would take the click, so only
        // an obstacle without hits at its pixel is clicked. Otherwise the next one is tried.
        std::vector<PointerHit> hits;
        game_.World().Module<PointerEvents>().CollectHits(Aim(*obstacle).Pixel(game_.World()), hits);
        if (hits.empty()) return game_.Click(*obstacle);
    }
}

Vector2 MachinePlayer::WayToGreatestThreat() const {
    const PlayerController* princess = PlayerController::MainPlayer();
    if (!princess || IsOver()) return {};
    // The threat is measured from the dragon, not from the princess: an enemy 2 from him matters
    // more than one beside her who is 5 from him.
    const Vector2 dragon = DragonUnit().GetPosition();
    std::optional<Vector2> nearest;
    for (const EnemyBase* enemy : EnemiesOnField()) {
        const Vector2 place = enemy->Transform().Position().XY();
        // Enemies with another stand point are not chased.
        if (enemy->StandPoint() == UnitStandPoint::Monster &&
            (!nearest || (place - dragon).Length() < (*nearest - dragon).Length()))
            nearest = place;
    }
    // Stays zero without a threat, which ends below as standing still.
    const Vector2 way = nearest ? *nearest - princess->BodyPosition() : Vector2();
    if (way.Length() > kFightingDistance) {
        // Some shoot from beyond the walls that hold her: she goes as near as she can.
        Bounds reach;
        AirwallController* walls = game_.World().FindFirst<AirwallController>();
        if (walls && walls->TryGetPlayerWorldBounds(reach))
            nearest = PlayerAirwallSystem::ClampCircleCenter(*nearest, kHalfTile, reach);
        // Further off than 1.2 she takes the way round the units that block her, one cell at a
        // time, since this is worked out anew with each thought.
        return WayRoundUnits(princess->BodyPosition(), *nearest);
    }
    // Nearer than 0.6 she backs off, and between 0.6 and 1.2 she stands and fights.
    return way.Length() < kFightingDistance / 2 ? way * -1.0f : Vector2();
}

// Turns a direction into held keys, one or two at a time. It sends only the changes against
// heldKeys_, so a key that stays wanted isn't pressed again.
void MachinePlayer::WalkTowards(Vector2 direction) {
    // About the sine of 22.5 degrees, which splits the circle into eight equal sectors. For 1,0.3
    // the bar is 0.40 and only d is held; for 1,0.5 it is 0.42 and w joins it. A zero vector
    // passes neither test and frees all keys.
    const float least = direction.Length() * 0.38f;
    std::string wanted;
    if (std::abs(direction.x) > least) wanted += direction.x > 0 ? 'd' : 'a';
    if (std::abs(direction.y) > least) wanted += direction.y > 0 ? 'w' : 's';
    for (const char held : heldKeys_)
        if (wanted.find(held) == std::string::npos) game_.ReleaseKey(held);
    for (const char way : wanted)
        if (heldKeys_.find(way) == std::string::npos) game_.HoldKey(way);
    // Must match what the game was told, because the next call works out its releases and presses
    // from it.
    heldKeys_ = wanted;
}

// ---- between fight and shop

void MachinePlayer::PlayToShopOrEnd() {
    // The state for which a moment was last raised, so that a state that lasts several seconds is
    // announced once.
    std::optional<LevelState> told;
    // Each pass lets a second go by and then answers at most one thing. The count runs over all
    // states together and isn't reset when one gives way to the next.
    for (int second = 0; !IsIn(LevelState::Shop) && !IsIn(LevelState::Settlement); ++second) {
        if (second > kLongestPauseSeconds)
            ThrowInvalidOperation("The state " + EnumName(*LevelManager::CurrentState()) + " can't be left.");
        game_.Run(1);
        const auto tellOnce = [&](std::string_view moment) {
            // The exchange stores the current state and hands back the old one, so only the first
            // call in a state finds a difference.
            if (std::exchange(told, LevelManager::CurrentState()) != LevelManager::CurrentState())
                pausing.Raise(moment);
        };
        // The order matters: event offers and fate questions are answered before the chest, as
        // ChooseCard turns back while such a question is open.
        if (const InRunEventPanel* offer = game_.World().FindFirst<InRunEventPanel>()) {
            game_.Click(*offer->acceptButton);
        } else if (FateChoiceSelectionPanel::IsAsking()) {
            game_.Click(*game_.Find<FateChoiceSelectionPanel>().confirmButton);
        } else if (IsIn(LevelState::Loot) && SkillUIManager::Instance()->IsChestOpening()) {
            // The chest was already opening, perhaps after a fate question cut the last call
            // short, so the moment isn't raised here.
            ChooseCard();
        } else if (IsIn(LevelState::Loot) && game_.World().FindFirst<SkillChest>()) {
            tellOnce("loot");
            ChooseCard();
        } else if (IsIn(LevelState::OpenChunk)) {
            // On a board without locks this state passes by itself.
            if (!OfferedChunks(game_).empty()) tellOnce("chunks");
            OpenChunk();
        } else if (const SceneObject* confirm = game_.TryFind("EnemyCard/Card/Main/Container/Body/Confirm")) {
            // Looked for last, when none of the known panels or states applies.
            game_.Click(*confirm);
        }
    }
}

void MachinePlayer::ChooseCard() {
    // Held by reference, because the chest can vanish during the waits below, and each later use
    // asks for it again.
    const Ref<SkillChest> chest = game_.World().FindFirst<SkillChest>();
    if (!chest && !SkillUIManager::Instance()->IsChestOpening()) return;
    // Where a panel lies over the chest, the princess goes and fetches it.
    const auto isOpening = [] { return SkillUIManager::Instance()->IsChestOpening(); };
    // Read now, as the chest may be gone by the time OpenChest needs to know.
    const bool isTokenChest = chest && chest->isTokenChest;
    // The end of the run or a vanished chest also ends the wait, so that neither is mistaken for a
    // chest that is stuck.
    if (!game_.RunUntil([&] { return !chest || chest->CanOpen() || isOpening() || IsOver(); }))
        ThrowInvalidOperation("The chest stays shut.");
    if (chest && !isOpening()) game_.Click(*chest);
    // Runs only if the click didn't open the chest. The way is worked out afresh for each step,
    // and the walk stops as soon as the chest opens.
    for (int step = 0; step < kLongestWalkSteps && chest && !IsOver() && !isOpening(); ++step) {
        WalkTowards(WayRoundUnits(PlayerController::MainPlayer()->BodyPosition(),
                                  chest->Transform().Position().XY()));
        game_.Run(0.1);
    }
    // The walk may have ended with keys still held.
    WalkTowards({});
    // An arrow that was still in the air can end the run even now, and while the chest bursts.
    const SkillSelectionSystem& offer = game_.Find<SkillSelectionSystem>();
    // The opening starts before the cards are there, so the options are waited for. The end of the
    // run ends this wait too.
    if (isOpening() && !game_.RunUntil([&] { return IsOver() || !offer.CurrentOptions().empty(); }))
        ThrowInvalidOperation("The chest offers nothing.");
    // The dice may ask about their skill first.
    if (IsOver() || FateChoiceSelectionPanel::IsAsking()) return;
    OpenChest(game_, isTokenChest);
    // Somebody may have hidden the cards to look at the field.
    if (const SceneObject* eye = game_.TryFind("HideButton/CloseEye")) {
        game_.Click(*eye);
        game_.Run(1);
    }
    // The likings are gathered in the order of the cards, so the place of the highest is also the
    // index of the card to take.
    const std::vector<SkillOptionUI*> cards = OfferedCards(game_);
    std::vector<float> liking;
    for (const SkillOptionUI* card : cards) liking.push_back(LikingFor(*card->SkillData()));
    TakeCard(game_, static_cast<std::size_t>(std::ranges::max_element(liking) - liking.begin()));
}

float MachinePlayer::LikingFor(const SkillDataSO& card) {
    // The draw decides between equals, and a favourite tag adds one whole point. For players who
    // don't weigh cards this puts any favourite ahead of the rest.
    const float liking = random_.Unit() + (Holds(card.ItemTags, habits_.favourite) ? 1.0f : 0.0f);
    if (!manner_.weighsCards) return liking;
    // There is room for one active skill, so a second only takes the place of the first.
    const SkillManager& owned = *SkillManager::Instance();
    // The rarity is left out and a point taken off, so such a card is seldom chosen. An active
    // skill that she already has isn't held back, since it takes nobody's place.
    if (card.SkillType == ESkillType::Active && !owned.ActiveSkills().empty() && !owned.HasSkill(&card))
        return liking - 1;
    // A favourite of rarity 1 with a draw of 0.6 makes 2.6 and beats another card of rarity 2 with
    // a draw of 0.3, which makes 2.3.
    return liking + static_cast<float>(card.Rarity);
}

void MachinePlayer::OpenChunk() {
    const std::vector<UnlockChunkUnit*> offered = OfferedChunks(game_);
    // Neither the nearest nor a random pick exists in an empty list.
    if (offered.empty()) return;
    const auto distance = [dragon = DragonUnit().GetPosition()](const UnlockChunkUnit* chunk) {
        return (chunk->Transform().Position().XY() - dragon).Length();
    };
    // Players who heed links open the chunk nearest to the dragon, which keeps the board together
    // round him. The others pick at random.
    game_.Click(habits_.heedsLinks ? **std::ranges::min_element(offered, {}, distance)
                                   : *random_.Pick(offered));
}

// ---- the end of a run

namespace {

// Both ways out of the settlement start here, because its buttons are clicked only once the window
// has come to rest and is shown.
const SettlementPanel& WaitForSettlement(GameDriver& game) {
    WaitForState(game, LevelState::Settlement);
    const SettlementPanel& settlement = game.Find<SettlementPanel>();
    game.Run(1);
    if (!game.RunUntil([&] { return !settlement.IsEntering(); }, 30))
        ThrowInvalidOperation("The settlement doesn't come to rest.");
    // Somebody may have hidden the window to look at the board.
    if (const SceneObject& showsWindow = settlement.closeButton->Object(); showsWindow.IsActive()) {
        game.Click(showsWindow);
        game.Run(1);
    }
    return settlement;
}

}  // namespace

bool MachinePlayer::ContinueEndless() {
    const SettlementPanel& settlement = WaitForSettlement(game_);
    // The settlement stays open in this case, so LeaveSettlement can still be called.
    if (!LevelManager::Instance()->CanContinueToEndlessMode()) return false;
    game_.Click(*settlement.continueEndlessButton);
    // The state has to change first: PlayToShopOrEnd stops at once in the settlement and would
    // report the end of the run.
    if (!game_.RunUntil([] { return !IsIn(LevelState::Settlement); }))
        ThrowInvalidOperation("Endless play doesn't begin.");
    PlayToShopOrEnd();
    return IsIn(LevelState::Shop);
}

void MachinePlayer::LeaveSettlement() {
    const SettlementPanel& settlement = WaitForSettlement(game_);
    // Raised while the window is at rest and before the click that leaves it.
    pausing.Raise("settlement");
    game_.Click(*settlement.returnButton);
    // Returns only when the camp is there, so the caller can go on with it directly.
    WaitForScene(game_, TransitionManager::Instance()->campIndex);
}

}  // namespace game
