#include "testing/camp_visitor.h"

#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/food/camp_food_pickup.h"
#include "camp/grounds/teleport.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "catalog/black_board/game_black_board.h"
#include "economy/currency_manager.h"
#include "engine/bodies/bodies.h"
#include "engine/storage/preferences.h"
#include "engine/ui/pointer/press_times.h"
#include "field/entities/player_controller.h"
#include "meta/achievement_panel.h"
#include "meta/skin_selection_panel.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "meta/unlocks/meta_progress_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "run/setup/teleport_panel.h"
#include "testing/machine_player.h"
#include "testing/play_run.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/handbook_script.h"

namespace game {
namespace {

using Rescues = InRunEventPersistence;

// Ways are searched on a lattice this fine, and keep this much room beside her.
constexpr float kLatticeStep = 0.2f, kElbowRoom = 0.05f;
// The camp has some thousand places; more than these means that its fence has a hole.
constexpr std::size_t kMostPlaces = 20'000;
constexpr int kMostWalks = 6;

std::int32_t Crystals() {
    return CurrencyManager::Instance()->Currency();
}

const CircleCollider& Feet() {
    return PlayerController::MainPlayer()->Get<CircleCollider>();
}

Vector2 Here() {
    return Feet().Bounds().center.XY();
}

// A shortest way to the goal, or as near to it as she can get.
std::vector<Vector2> FindWay(World& world, Vector2 goal) {
    struct Place {
        Vector2Int cell;
        std::size_t before;
    };
    // The lattice lies still, so that the gap through which she came is found again.
    const auto at = [](const Place& place) { return place.cell.ToFloat() * kLatticeStep; };
    const Vector2Int start{RoundToInt(Here().x / kLatticeStep), RoundToInt(Here().y / kLatticeStep)};
    std::vector<Place> places{{start, 0}};
    std::set<std::pair<int, int>> seen{{start.x, start.y}};
    std::vector<Collider*> touched;
    std::size_t best = 0;
    for (std::size_t index = 0; index < places.size() && Distance(at(places[best]), goal) > kLatticeStep;
         ++index) {
        if (index > kMostPlaces) ThrowInvalidOperation("The princess can walk out of the camp.");
        if (Distance(at(places[index]), goal) < Distance(at(places[best]), goal)) best = index;
        for (const Vector2Int step : {Vector2Int{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
            const Place next{places[index].cell + step, index};
            if (!seen.emplace(next.cell.x, next.cell.y).second) continue;
            world.Module<Bodies>().OverlapCircle(at(next), Feet().Radius() + kElbowRoom, touched,
                                                 {LayerMask::All(), false});
            std::erase(touched, &Feet());
            if (touched.empty()) places.push_back(next);
        }
    }
    std::vector<Vector2> way;
    for (std::size_t index = best; index > 0; index = places[index].before) way.push_back(at(places[index]));
    std::ranges::reverse(way);
    return way;
}

}  // namespace

// ---- getting about

void CampVisitor::WalkTo(Vector2 goal) {
    // A guide may stop her on the way.
    for (int walk = 0; walk < kMostWalks; ++walk) {
        const bool hasArrived = std::ranges::all_of(FindWay(game_.World(), goal), [this](Vector2 place) {
            const auto isThere = [&] { return Distance(Here(), place) < kLatticeStep; };
            for (int frame = 0; frame < 30 && !isThere() && !IsCampInteractionBlocked(); ++frame) {
                player_.WalkTowards(place - Here());
                game_.Step();
            }
            return isThere();
        });
        player_.WalkTowards({});
        WaitForControls();
        if (hasArrived) return;
    }
    ThrowInvalidOperation(Format("The princess doesn't get to {0:0.0}, {1:0.0}.", goal.x, goal.y));
}

// Ways end a little short of what is solid, so the last step goes straight at it.
void CampVisitor::WalkUpTo(const Component& thing, FunctionRef<bool()> isInReach) {
    const Vector2 middle = thing.Transform().Position().XY();
    WalkTo(middle);
    player_.WalkTowards(middle - Here());
    // At the very edge of a reach, she may be out of it again when the key is pressed.
    game_.Step(3);
    const bool hasReached = game_.RunUntil(isInReach, 0.5);
    player_.WalkTowards({});
    if (!hasReached)
        ThrowInvalidOperation(Format("{0} can't be reached from {1:0.00}, {2:0.00}.", thing.Object().Name(),
                                     Here().x, Here().y));
}

void CampVisitor::WalkTo(const WeaponStand& altar) {
    WalkUpTo(altar, [&] { return WeaponTokenTrigger::CurrentStand() == &altar; });
}

void CampVisitor::Use(const InteractionSpot& spot) {
    WalkUpTo(spot, [&] { return spot.IsPlayerInRange(); });
    game_.PressKey('e');
    game_.Run(0.5);
}

void CampVisitor::TalkTo(const std::string& npcId) {
    const CampNpcController* npc = CampNpcController::Find(npcId);
    if (!npc) ThrowInvalidOperation(npcId + " is not in the camp.");
    Use(*npc);
    if (!npc->IsBusy()) return;
    if (!game_.RunUntil([&] { return !npc->IsBusy(); }, 60))
        ThrowInvalidOperation(npcId + " doesn't stop talking.");
    game_.Run(1);
}

void CampVisitor::WaitForControls() {
    game_.Run(0.1);
    if (!game_.RunUntil([] { return !IsCampInteractionBlocked(); }, 90))
        ThrowInvalidOperation("The controls don't come back.");
    game_.Run(0.1);
}

void CampVisitor::CloseWindow() {
    game_.PressKey(key::kEscape);
    WaitForControls();
}

// ---- people

void CampVisitor::HearGuides() {
    for (const AreaTrigger* area : game_.World().FindAll<AreaTrigger>())
        if (area->TriggerID().ends_with("Guide") || area->TriggerID() == "ItemUnlock")
            WalkTo(area->Get<Collider>().Bounds().center.XY());
}

void CampVisitor::HearEverybody() {
    std::vector<std::string> people{std::string(InRunEventCatalog::AssistantRobotNpcId)};
    for (const InRunEventDefinition& event : InRunEventCatalog::All()) people.push_back(event.NpcId);
    for (const std::string& npcId : people)
        for (int talk = 0; talk < 2; ++talk) {
            const CampNpcController* npc = CampNpcController::Find(npcId);
            if (!npc || !npc->ShouldShowExclamation()) break;
            TalkTo(npcId);
            const auto* request = game_.World().FindFirst<CampNpcFunctionUnlockPanel>();
            if (!request || !request->IsOpen()) continue;
            // It is dim until the offer can have been read, and then for want of crystals alone.
            if (!game_.RunUntil([&] { return request->confirmButton->IsInteractable(); }, 1)) {
                CloseWindow();
                break;
            }
            game_.Click(*request->confirmButton);
            game_.Run(1);
            if (!game_.RunUntil([npc = Ref(npc)] { return !npc || !npc->IsBusy(); }, 60))
                ThrowInvalidOperation(npcId + " doesn't stop thanking.");
        }
}

void CampVisitor::Rest() {
    if (Rescues::IsCampIntroductionCompleted("BookSpirit") && !HasServed("BookSpirit")) {
        TalkTo("BookSpirit");
        if (game_.Find<AchievementPanel>().IsOpen()) served_.insert("BookSpirit");
        CloseWindow();
    }
    if (!Rescues::IsNpcFunctionUnlocked("Cook")) return;
    TalkTo("Cook");
    game_.Run(CampFoodPickup::ThrowDuration);
    if (const auto* dish = game_.World().FindFirst<CampFoodPickup>())
        WalkTo(dish->Transform().Position().XY());
    if (!CampFoodRunState::HasEatenThisVisit()) ThrowInvalidOperation("The cook's dish can't be eaten.");
    served_.insert("Cook");
}

// ---- buying

void CampVisitor::BuyLands() {
    ShopAt("AltarRestorer");
}

void CampVisitor::BuyGoods() {
    ShopAt("BlackSmith");
    RepairAltars();
    for (const char* keeper : {"Antiquarian", "AssistantRobot", "Mage"}) ShopAt(keeper);
    if (Rescues::IsAssistantRobotBoxInteractionUnlocked())
        Shop([&] { Use(game_.Find<CampWeaponSkillBox>()); });
    Shop([&] { Use(game_.Find<OpenItemUnlocker>()); });
    if (Rescues::IsNpcFunctionUnlocked("Illusionist")) BuySkins();
}

void CampVisitor::RepairAltars() {
    for (const WeaponStand* altar : WeaponStand::GetOrderedStands()) {
        if (!altar->CanRepair()) continue;
        WalkTo(*altar);
        game_.PressKey('e');
        WaitForControls();
        if (altar->IsBroken()) ThrowInvalidOperation(altar->Object().Name() + " isn't mended.");
    }
}

void CampVisitor::ShopAt(const std::string& npcId) {
    if (npcId == InRunEventCatalog::AssistantRobotNpcId ? !Rescues::IsAssistantRobotAvailable()
                                                        : !Rescues::IsNpcFunctionUnlocked(npcId))
        return;
    Shop([&] { TalkTo(npcId); });
    served_.insert(npcId);
}

void CampVisitor::Shop(FunctionRef<void()> open) {
    open();
    const std::vector<UnlockWindow*> windows = game_.World().FindAll<UnlockWindow>();
    const auto window = std::ranges::find_if(windows, &UnlockWindow::IsOpen);
    if (window == windows.end()) ThrowInvalidOperation("No window has opened.");
    const auto* pages = dynamic_cast<MetaProgressPanel*>(*window);
    const std::int32_t firstPage = pages ? pages->Page() : 0;
    do {
        BuyListed(**window, open);
        if (pages) game_.Click(*pages->rightArrowButton);
    } while (pages && pages->Page() != firstPage);
    CloseWindow();
}

void CampVisitor::BuyListed(UnlockWindow& window, FunctionRef<void()> open) {
    std::vector<std::string> ids;
    for (const UnlockCard* card : window.Object().GetAllBelow<UnlockCard>())
        if (!card->Id.empty()) ids.push_back(card->Id);
    const auto* collection = dynamic_cast<CollectionUnlockPanel*>(&window);
    const bool isForge =
        collection && collection->Mode() == CollectionUnlockPanel::CollectionMode::CharacterWeapon;
    const Button& buy = *window.unlockButton;
    for (const std::string& id : ids)
        for (Select(window, id); buy.IsActiveAndEnabled() && buy.IsInteractable(); Select(window, id)) {
            // Or the click is half of a double one, or comes before the price of the next level.
            game_.Run(kSecondsToRead);
            const std::int32_t before = Crystals();
            game_.Click(buy);
            if (Crystals() >= before) ThrowInvalidOperation(id + " is offered but not sold.");
            if (!isForge) continue;
            // The smith goes to his anvil.
            WaitForControls();
            open();
        }
}

void CampVisitor::Select(UnlockWindow& window, const std::string& id) {
    for (const std::string first = window.SelectedId(); window.SelectedId() != id;) {
        game_.PressKey(key::kDown);
        if (window.SelectedId() == first) ThrowInvalidOperation(id + " can't be chosen.");
    }
}

void CampVisitor::BuySkins() {
    TalkTo("Illusionist");
    const auto& wardrobe = game_.Find<SkinSelectionPanel>();
    if (!wardrobe.IsOpen()) ThrowInvalidOperation("The wardrobe stays shut.");
    for (const auto& [tab, owner] : {std::pair{wardrobe.dragonTab, SkinSelectionOwner::Dragon},
                                     {wardrobe.princessTab, SkinSelectionOwner::Princess}}) {
        game_.Click(*tab);
        // Once round, and so back to the skin that is worn.
        for (std::size_t page = SkinSelectionCatalog::Load()->GetSkins(owner).size(); page > 0; --page) {
            game_.Run(0.3);
            if (wardrobe.actionButton->IsInteractable()) game_.Click(*wardrobe.actionButton);
            game_.Click(*wardrobe.nextPageButton);
        }
    }
    CloseWindow();
    served_.insert("Illusionist");
}

// ---- leaving

bool CampVisitor::TryTakeWeapon(std::string_view weaponId) {
    const WeaponStand* altar = WeaponStand::FindAssignedStandWithoutRefresh(weaponId);
    if (!altar || !altar->CanTakeWeapon()) return altar && altar->IsTaken();
    WalkTo(*altar);
    game_.PressKey('e');
    if (!altar->IsTaken()) ThrowInvalidOperation(altar->weaponName + " can't be taken.");
    return true;
}

void CampVisitor::ConfirmPurePicks() {
    game_.Run(1);
    const auto mayConfirm = [this] { return game_.Find("Layout/Confirm").Get<Button>().IsInteractable(); };
    for (std::size_t item = 0; !mayConfirm(); ++item)
        game_.Click(*game_.Find<HandbookScript>().PlacedUnits().at(item));
    game_.PressKey(key::kReturn);
}

void CampVisitor::SetOut(const RunChoice& choice) {
    constexpr std::pair<EGameMode, const char*> kModeButtons[] = {{EGameMode::Standard, "ModeButton1"},
                                                                  {EGameMode::NoConnector, "ModeButton2"},
                                                                  {EGameMode::Survivor, "ModeButton3"},
                                                                  {EGameMode::Pure, "ModeButton4"}};
    Use(game_.Find<TeleportHint>());
    game_.Click(game_.Find("SceneCards/" + choice.map));
    for (const auto& [mode, button] : kModeButtons)
        if (mode == choice.mode) game_.Click(game_.Find(button));
    for (std::int32_t shown = Preferences::Shared().GetInt(TeleportPanel::DifficultyTierPreferenceKey);
         shown != choice.tier; shown += shown < choice.tier ? 1 : -1) {
        game_.Click(game_.Find(shown < choice.tier ? "DifficultyNextButton" : "DifficultyPrevButton"));
        game_.Run(0.3);
    }
    game_.PressKey(key::kReturn);
    if (choice.mode == EGameMode::Pure) ConfirmPurePicks();
    WaitForState(game_, LevelState::Shop, 30);
    const GameBlackBoard& run = *GameBlackBoard::Instance();
    if (run.SelectedGameplayMapId() != choice.map || run.GetDifficulty() != choice.tier ||
        run.GetGameMode() != choice.mode)
        ThrowInvalidOperation("Another run has begun than was chosen.");
}

}  // namespace game
