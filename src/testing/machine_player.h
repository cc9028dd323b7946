#pragma once

#include "engine/base/event.h"
#include "testing/board_planner.h"
#include "testing/game_driver.h"

namespace game {

class SkillDataSO;

// The three players of docs/balance.md.
enum class PlayerSkill {
    // Buys what it can afford, guns first, and heaps it round the dragon. The princess wanders.
    Weak,
    // Minds its genes and knows most recipes, but misjudges, never turns a unit, and takes any card.
    Middling,
    // Turns, rerolls, sells to make room, takes the rarest card and keeps the princess where she is needed.
    Good,
};

// Plays rounds by pointer and keys alone. It throws when a phase can't be left.
class MachinePlayer {
public:
    // With a favourite family it takes that token when it can, and thinks better of its items and skills.
    MachinePlayer(GameDriver& game, std::uint64_t seed, PlayerSkill skill = PlayerSkill::Weak,
                  EItemTag favourite = EItemTag::None);

    // Raised wherever the game waits for the player, before the player acts, and once in each fight. It tells
    // "shop", "bought", "fight", "loot", "chunks" or "settlement".
    Event<std::string_view> pausing;

    // From a shop, or a fight that has just begun, to the next shop. False when the run has ended instead.
    bool PlayRound();

    // Whatever somebody else has left open or in the hand.
    void CloseWindows();
    void Shop();
    // Starts it, unless it has begun. Whoever has something else to do in between can break it off.
    void Fight(FunctionRef<bool()> isBrokenOff = [] { return false; });
    // Chests, chunks, the enemies' card and whoever asks for help.
    void PlayToShopOrEnd();
    // From a victory's settlement to the first endless shop. False where the run can't go on.
    bool ContinueEndless();
    // From the settlement back to the camp.
    void LeaveSettlement();
    // Holds the keys for that way until it is given another. Without a direction she stands still.
    void WalkTowards(Vector2 direction);

private:
    struct Manner;

    bool TryBuy(float leastGainPerCoin);
    bool TryMerge();
    bool TryEmptyTray();
    bool TryArmPrincess();
    // False when the game refused it; the unit is then left alone for this shop.
    bool Carry(const BoardPlanner::Move& move);
    void Sell(GridUnit& unit);
    void EmptyHand();
    bool WasRefused(const GridUnit* unit) const;

    void ClearBoard();
    Vector2 WayToGreatestThreat() const;
    void ChooseCard();
    float LikingFor(const SkillDataSO& card);
    void OpenChunk();

    GameDriver& game_;
    Random random_;
    const Manner& manner_;
    BoardPlanner::Habits habits_;
    std::vector<Ref<GridUnit>> refused_;
    std::string heldKeys_;
};

}  // namespace game
