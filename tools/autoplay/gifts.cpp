// The shops of a run offer mostly the common units, so most of the catalogue would seldom meet a trial.

#include "catalog/records/skill_data.h"
#include "combat/content/definitions/content_catalog.h"
#include "engine/content/assets.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "trial.h"

namespace game::autoplay {
namespace {

// One seed after the other takes the next few of a shuffled deck; a deck that is used up is shuffled anew.
std::vector<std::string> Deal(const std::vector<std::string>& all, std::uint32_t seed, std::size_t count) {
    std::vector<std::string> hand;
    for (std::size_t card = seed * count; hand.size() < count; ++card) {
        std::vector<std::string> deck = all;
        Random(card / all.size()).Shuffle(deck);
        hand.push_back(deck[card % all.size()]);
    }
    return hand;
}

}  // namespace

void GiveGifts(GameDriver& game, const Options& options) {
    std::vector<std::string> units, skills;
    // Coatings never stand on the board, and the mechanical seed comes only with its skill.
    for (const auto& id : CombatContentDefinitionCatalog::AllContentIds())
        if (!id.starts_with('O') && !id.ends_with("Coating") && !id.starts_with("T_1000") &&
            id != "T_MiniDragon" && id != "P_MechanicalSeed")
            units.emplace_back(id);
    for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill"))
        if (!skill->DebugOnly && skill->SkillType == ESkillType::Passive &&
            SkillManager::Instance()->SkillDataManager()->GetSkillData(skill->ID))
            skills.push_back(skill->ID);

    WaitForShop(game);
    game.Find<UnlockChunkManager>().OpenAllChunks();
    game.Run(1);
    const auto count = static_cast<std::size_t>(options.gifts);
    // So the units touch each other.
    for (const std::string& id : Deal(units, options.seed, count))
        PutUnitNear(game, id, DragonUnit().GetPosition());
    for (const std::string& id : Deal(skills, options.seed, count / 2))
        if (!SkillManager::Instance()->FindSkillById(id)) GrantSkill(game, id);
    game.Run(1);
    // The shop's own checkpoint was taken without them.
    SaveAndDescribeRun();
}

}  // namespace game::autoplay
