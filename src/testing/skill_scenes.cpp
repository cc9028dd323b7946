/*
 * Gives the rows of the skill table their building blocks: outcomes computed from the one without
 * the skill, steps that prepare a stage, and measurements that come back as one double. The setups
 * work on the Stage they are handed, while counts such as those of bullets and stored items read
 * the current game's own managers. The whole scenes at the end join these parts, and each starts
 * its own fight before it acts or measures.
 */
#include "testing/skill_scenes.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "engine/base/scope_exit.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_world_driver.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/towers/sheep_identity.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/services/passive_skill_projectile_service.h"
#include "testing/play_enemies.h"
#include "testing/play_run.h"

namespace game::skill_scenes {

double First(double, Values values) {
    return values[0];
}

double PlusFirst(double without, Values values) {
    return without + values[0];
}

double GrownByFirst(double without, Values values) {
    return without * (1 + values[0]);
}

double ShrunkByFirst(double without, Values values) {
    return without * (1 - values[0]);
}

// Here the record's number is in percent: 200 with a value of 25 gives 250. GrownByFirst needs
// 0.25 for the same result.
double GrownByPercent(double without, Values values) {
    return without * (1 + values[0] / 100);
}

void FightWithAttackOf100(Stage& s) {
    s.Fight();
    // The boost is the gap to 100, not 100 itself: an attack of 30 gets 70 more, and one of 120
    // gets -20.
    Stage::Boost(s.Item(), Atk, 100 - s.Stat());
}

void MakeRapid(Stage& s) {
    Stage::Boost(s.Item(), AttackSpeed, 20);
    Stage::Boost(s.Item(), ClipCapacity, 500);
}

void GiveMana(Stage& s, std::int32_t amount) {
    s.Item().ManaResources()->AddMana(&s.Item().Object(), amount);
    s.game.Step(2);
}

double AtNight(FunctionRef<double()> measure) {
    LevelManager& level = *LevelManager::Instance();
    // The round is copied before the loop moves it on, and set back once the measure has run, even
    // if that throws. If the current round is a night already, the loop changes nothing.
    const ScopeExit backToDay([&level, round = level.Round()] { level.SetRound(round); });
    while (!level.CurrentRoundData()->Night()) level.SetRound(level.Round() + 1);
    return measure();
}

EnemyBase& WoundedDummy(Stage& s, Vector2 place, std::int32_t stacks) {
    EnemyBase& dummy = s.Dummy(place);
    NewMetaSkillHelpers::Wound(dummy, nullptr, stacks);
    return dummy;
}

EnemyBase& PoisonedDummy(Stage& s, Vector2 place, std::int32_t stacks) {
    EnemyBase& dummy = s.Dummy(place);
    dummy.PoisonRuntime()->TryApplyPoison(&dummy, nullptr, nullptr, stacks);
    return dummy;
}

EnemyBase& FrozenDummy(Stage& s, Vector2 place, float seconds) {
    EnemyBase& dummy = s.Dummy(place);
    NewMetaSkillHelpers::Freeze(dummy, nullptr, seconds, 2);
    return dummy;
}

EnemyBase& PutSheep(Stage& s, Vector2 place) {
    for (const auto& [id, record] : GameBlackBoard::EnemysSO)
        if (SheepCatalog::IsSheepEnemyId(id)) return PutEnemy(s.game, id, place);
    throw std::runtime_error("No enemy is a sheep");
}

double CountBullets(BulletKind kind) {
    return static_cast<double>(std::ranges::count_if(
        BulletWorldDriver::Current()->ActiveBullets(),
        [&](const BulletRuntime* bullet) { return bullet->IsFlying() && bullet->Identity.Kind == kind; }));
}

double CountTrashCans(Stage& s) {
    // A can is counted by its sprite named Body, so other sprites under the same parent don't
    // count it again.
    return static_cast<double>(
        std::ranges::count_if(s.game.World().FindAll<SpriteRenderer>(), [](const SpriteRenderer* part) {
            const SceneObject* can = part->Object().Parent();
            return can && can->Name().starts_with("TrashBin") && part->Object().Name() == "Body";
        }));
}

double StoredItems() {
    return static_cast<double>(StorageBoxController::Instance()->Items().size());
}

double SpikesOf(const FieldItem& item) {
    std::int32_t stack = 0, damage = 0;
    // The damage is fetched only because the query fills both numbers. An item without a spike
    // state counts as 0.
    return SpikeHostQuery::TryGetState(&item.Object(), stack, damage) ? stack : 0;
}

double WeightOf(const FieldItem& item) {
    return WeightManager::GetWeight(&item.Object());
}

double HitByShot(Stage& s, EnemyBase& enemy) {
    DamageInfo hit;
    hit.damage = 100;
    hit.sourceKind = DamageSourceKind::Bullet;
    hit.sourceTower = s.Tower();
    hit.sourceObj = s.Tower().Object();
    const std::int64_t before = enemy.Health();
    // A hit that the enemy turns down in BeforeCombatDamage leaves the health as it was, so the
    // result is 0.
    if (enemy.BeforeCombatDamage(hit)) enemy.TakeCombatDamage(hit);
    return static_cast<double>(before - enemy.Health());
}

double ArmorInFight(Stage& s) {
    s.Fight();
    return s.Item().Armor();
}

double ArmorKeptUntilNextShop(Stage& s) {
    s.Fight();
    s.Item().SetArmor(100);
    WinFight(s.game);
    PlayToNextShop(s.game);
    return s.Item().Armor();
}

double LifestealAfterCast(Stage& s) {
    s.Fight();
    s.Cast();
    s.game.Step(2);
    return s.Tower().PassiveSkillProjectiles()->GetTotalLifesteal(&s.Tower());
}

double HitOfCoinBomb(Stage& s) {
    s.Fight();
    // The purse is filled before the cast, so the bomb starts from a known sum. The princess
    // stands at (4, 2) after Fight, and the dummy comes to (5, 2), one tile beside her.
    CoinManager::Instance()->SetCoin(20);
    s.Cast();
    return s.FirstHitOn(s.Dummy(Stage::kAside + Vector2{1, 0}));
}

}  // namespace game::skill_scenes
