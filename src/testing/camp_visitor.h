#pragma once

#include "testing/game_driver.h"
#include "testing/play_profile.h"

#include <set>
#include <string>

namespace game {

class CampNpcController;
class InteractionSpot;
class MachinePlayer;
class UnlockWindow;
class WeaponStand;

// A player in the camp, who gets everywhere on foot and does everything by pointer and keys. It throws when a
// place can't be reached, or an offer isn't sold.
class CampVisitor {
public:
    CampVisitor(GameDriver& game, MachinePlayer& player) : game_(game), player_(player) {}

    // Walks up to the three places that the princess explains on her first visit.
    void HearGuides();
    // Listens to whoever has something to say, and pays for their facilities.
    void HearEverybody();
    // Each buys all that the crystals suffice for.
    void BuyLands();
    void BuyGoods();
    // Eats the cook's dish, and reads in the book spirit's list.
    void Rest();
    // False while no altar gives it.
    bool TryTakeWeapon(std::string_view weaponId);
    // Through the teleporter's window to the first shop.
    void SetOut(const RunChoice& choice);

    // Whether this one has opened a window for the player, or cooked.
    bool HasServed(const std::string& npcId) const { return served_.contains(npcId); }

private:
    void WalkTo(Vector2 goal);
    void WalkUpTo(const Component& thing, FunctionRef<bool()> isInReach);
    void WalkTo(const WeaponStand& altar);
    void Use(const InteractionSpot& spot);
    void ConfirmPurePicks();
    void TalkTo(const std::string& npcId);
    void WaitForControls();
    void CloseWindow();

    void RepairAltars();
    void ShopAt(const std::string& npcId);
    void Shop(FunctionRef<void()> open);
    void BuyListed(UnlockWindow& window, FunctionRef<void()> open);
    void Select(UnlockWindow& window, const std::string& id);
    void BuySkins();

    GameDriver& game_;
    MachinePlayer& player_;
    std::set<std::string> served_;
};

}  // namespace game
