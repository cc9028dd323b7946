#include "testing/play_skills.h"

#include "engine/ui/pointer/press_times.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/level_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_run.h"

#include <stdexcept>

namespace game {
namespace {

constexpr double kCardsSettleSeconds = 2;

SkillChest* TryFindChest(GameDriver& game, bool isTokenChest) {
    for (SkillChest* chest : game.World().FindAll<SkillChest>())
        if (chest->isTokenChest == isTokenChest && chest->CanOpen()) return chest;
    return nullptr;
}

}  // namespace

SkillDataSO& SkillRecord(std::string_view id) {
    SkillDataSO* record = SkillManager::Instance()->SkillDataManager()->GetSkillData(id);
    if (!record) throw std::runtime_error("There is no skill " + std::string(id));
    return *record;
}

Skill& GrantSkill(GameDriver& game, std::string_view id, std::int32_t levels) {
    game.Find<SkillInventorySystem>().AddSkillItem(&SkillRecord(id), levels);
    game.Step();
    Skill* skill = SkillManager::Instance()->FindSkillById(id);
    if (!skill) throw std::runtime_error("The player did not get " + std::string(id));
    return *skill;
}

void SkipToLoot(GameDriver& game) {
    const UnwatchedTime wait(game);
    LevelManager& level = game.Find<LevelManager>();
    if (level.State() != LevelState::Combat) level.SwitchState(LevelState::Combat);
    game.Step();
    game.Find<PlayerController>().TeleportTo({4, 3});
    EndWave(game);
    if (!game.RunUntil([&] { return level.State() == LevelState::Loot; }))
        throw std::runtime_error("The wave leaves no loot");
    game.Run(kCardsSettleSeconds);
}

void OpenChest(GameDriver& game, bool isTokenChest) {
    const UnwatchedTime wait(game);
    const auto isOpening = [] { return SkillUIManager::Instance()->IsChestOpening(); };
    const auto canOpen = [&] {
        return isOpening() || (TryFindChest(game, isTokenChest) && !GameplayInputGate::IsLocked());
    };
    if (!game.RunUntil(canOpen)) throw std::runtime_error("No chest can be opened");
    // The princess may have touched it first.
    if (!isOpening()) game.Click(*TryFindChest(game, isTokenChest));
    if (!game.RunUntil([&] { return !game.Find<SkillSelectionSystem>().CurrentOptions().empty(); }))
        throw std::runtime_error("The chest offers nothing");
    game.Run(kCardsSettleSeconds + kSecondsToRead);
}

std::vector<SkillOptionUI*> OfferedCards(GameDriver& game) {
    std::vector<SkillOptionUI*> cards = game.World().FindAll<SkillOptionUI>();
    std::ranges::sort(cards, {}, [](SkillOptionUI* card) { return card->Transform().Position().x; });
    return cards;
}

void TakeCard(GameDriver& game, std::size_t index) {
    const UnwatchedTime wait(game);
    const SkillOptionUI& card = *OfferedCards(game).at(index);
    const SkillDataSO* chosen = card.SkillData();
    game.Click(card);
    game.Run(0.3);
    game.Click(game.Find("Content/Confirm"));
    game.Run(0.5);
    if (SceneObject* agree = game.TryFind("ActiveConfirm/Confirm")) game.Click(*agree);
    // Where the princess stands at a second chest, its offer follows at once, with other cards.
    if (!game.RunUntil([] { return !SkillUIManager::Instance()->IsChestOpening(); }) &&
        std::ranges::count(OfferedCards(game), chosen, &SkillOptionUI::SkillData) > 0)
        throw std::runtime_error("The offer does not close");
}

void TakeAllLoot(GameDriver& game) {
    // One that the princess has touched may be gone already, and its cards on the table.
    while (game.World().FindFirst<SkillChest>() || SkillUIManager::Instance()->IsChestOpening()) {
        const SkillChest* chest = game.World().FindFirst<SkillChest>();
        OpenChest(game, chest && chest->isTokenChest);
        TakeCard(game);
    }
}

}  // namespace game
