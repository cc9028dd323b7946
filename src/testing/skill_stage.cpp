/*
 * Runs the real game as a controlled stage on which a scene can measure one effect. Fight and
 * WinWave both quiet the board and then start a wave of a single enemy, which either stays away or
 * comes at once and is killed. Dummies start with a known amount of health, so damage is read as
 * what is missing from it. The measuring methods advance the game themselves, so time passes for
 * everything on the board while they watch.
 */
#include "testing/skill_stage.h"

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "economy/coin_manager.h"
#include "engine/base/exact_math.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "run/waves/wave_manager.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

constexpr std::int32_t kDummyHealth = 1'000'000;
constexpr double kCoinFlightSeconds = 2.5;
// What scenes change of a unit's numbers.
constexpr EUnitProperty kBoosted[] = {EUnitProperty::Atk,          EUnitProperty::AttackSpeed,
                                      EUnitProperty::AttackRange,  EUnitProperty::MaxHp,
                                      EUnitProperty::BulletSpeed,  EUnitProperty::CriHitRate,
                                      EUnitProperty::ClipCapacity, EUnitProperty::BulletImpulseStrenth};

// Works on a snapshot of the current wave, so what isn't overwritten here stays as the round had
// it. The old wave is stopped before its data is exchanged, and the new one starts after that.
void StartWave(GameDriver& game, float wait, bool isNight) {
    LevelManager::Instance()->SwitchState(LevelState::Combat);
    auto& wave = game.Find<WaveManager>();
    RoundRuntimeDataSnapshot round = wave.CurrentWaveData()->CreateSnapshot();
    round.Points.assign(1, {});
    round.Points[0].ID = "Common";
    round.Points[0].Count = 1;
    round.Points[0].Wait = wait;
    round.Night = isNight;
    wave.StopWave();
    wave.SetWaveData(RoundRuntimeData::FromSnapshot(round));
    wave.StartWave();
    game.Step(2);
}

}  // namespace

SkillTrials::SkillTrials(std::initializer_list<SkillTrial> rows) {
    All().insert(All().end(), rows);
}

std::vector<SkillTrial>& SkillTrials::All() {
    // Built at the first call, so rows added at namespace scope find the list ready in whatever
    // order the test files are initialized.
    static std::vector<SkillTrial> rows;
    return rows;
}

FieldItem& SkillStage::Item(std::size_t index) const {
    // Looked up by cell on each call, so a unit that has left the cell of its row can't be reached
    // this way.
    return Ref(UnitOnCell(units_[index].cell))->Get<FieldItem>();
}

TowerBase& SkillStage::Tower(std::size_t index) const {
    // Throws std::bad_cast when the unit on that cell isn't a tower.
    return dynamic_cast<TowerBase&>(Item(index));
}

float SkillStage::Stat(EUnitProperty property, std::size_t index) const {
    return Item(index).ReadPropertyValue(property);
}

PlayerController& SkillStage::Princess() {
    return *Ref(PlayerController::MainPlayer());
}

void SkillStage::Boost(EntityWithData& unit, EUnitProperty property, float amount) {
    // The key holds the property's number, so each property has a contribution of its own on a
    // unit, and TakeBoostsBack can cancel it by setting 0 under the same key.
    unit.AttributeContributions()->Set(&unit.Object(), Format("Stage.{0}", static_cast<int>(property)),
                                       property, EPropertyBonusType::AddValue, amount);
}

void SkillStage::TakeBoostsBack(GameDriver& game) {
    for (FieldItem* unit : game.World().FindAll<FieldItem>()) {
        // A property that a scene boosts on a unit must be listed in kBoosted, or its boost
        // outlasts this call.
        for (const EUnitProperty property : kBoosted) Boost(*unit, property, 0);
        WeightManager::SetBonusWeightContribution(&unit->Object(), "Stage", 0);
    }
}

void SkillStage::Calm() {
    StandAt(kAside);
    if (auto* breath = DragonUnit().Object().TryGetBelow<TowerAttackSolverBase>()) breath->SetEnabled(false);
    for (const Ref<TowerBase>& tower : NewMetaSkillHelpers::LivingTowers())
        Boost(*tower, EUnitProperty::CriHitRate, -tower->ReadPropertyValue(EUnitProperty::CriHitRate));
}

void SkillStage::Fight(bool isPrincessArmed) {
    constexpr float kNever = 1e6f;
    if (!isPrincessArmed) GivePrincess(game, {});
    Calm();
    StartWave(game, kNever, false);
    StandAt(kAside);
}

void SkillStage::WinWave(bool isNight) {
    Calm();
    StartWave(game, 0, isNight);
    const auto isWon = [] {
        // Killing is part of the check, so enemies that appear after the first look are killed as
        // well, until the loot phase begins.
        for (EnemyBase* enemy : EnemiesOnField()) Kill(*enemy);
        return LevelManager::CurrentState() == LevelState::Loot;
    };
    if (!game.RunUntil(isWon, 20)) throw std::runtime_error("The wave does not end");
}

void SkillStage::Cast() {
    // Sooner, it would be the same press to a skill whose uses are counted.
    const auto isHeard = [&] {
        return std::ranges::none_of(SkillManager::Instance()->ActiveSkills(), [&](const auto& skill) {
            return skill->GetResourceConsumptionSkill()->Burst().Lasts(game.World().Clock().UnscaledTime());
        });
    };
    if (!game.RunUntil(isHeard, 1)) throw std::runtime_error("The key is not heard");
    game.PressKey(key::kSpace);
}

void SkillStage::StandAt(Vector2 place) {
    Princess().TeleportTo(place);
    game.Step(3);
}

std::int32_t SkillStage::CoinsFrom(FunctionRef<void()> act) {
    // Coins still on their way from earlier must land before the purse is read, or they would
    // count as gain. With 10 in the purse and 3 in flight, the start is 13; if the act brings 5,
    // the end is 18 and the result 5.
    game.Run(kCoinFlightSeconds);
    const std::int32_t before = CoinManager::Instance()->Coin();
    act();
    game.Run(kCoinFlightSeconds);
    return CoinManager::Instance()->Coin() - before;
}

EnemyBase& SkillStage::Dummy(Vector2 place) {
    EnemyBase& enemy = PutEnemy(game, "Common", place);
    enemy.FillHpTo(kDummyHealth);
    // A static body keeps blows from pushing the dummy away, and the negative boost below brings
    // its attack to zero.
    enemy.Rb()->SetBodyType(LightBodyType::Static);
    Boost(enemy, EUnitProperty::Atk, -enemy.ReadPropertyValue(EUnitProperty::Atk));
    return enemy;
}

EnemyBase& SkillStage::DummyBeside(std::size_t index, float distance) {
    return Dummy(PlaceOf(Item(index)) + Vector2{distance, 0});
}

std::vector<Ref<EnemyBase>> SkillStage::Spiral() {
    std::vector<Ref<EnemyBase>> enemies;
    // The distance grows from 1.5 to 6 in steps of 0.5, while the direction cycles through 2.7,
    // 3.25 and 3.8 radians, which all point to her left. The fourth enemy is thus aimed at
    // distance 3 in the first direction, before a free place is sought.
    for (float i = 0; i < 10; ++i) {
        const float angle = 2.7f + 0.55f * static_cast<float>(enemies.size() % 3);
        const Vector2 way{exact::Cos(angle), exact::Sin(angle)};
        // Past the dragon, if he is there.
        EnemyBase& enemy =
            Dummy(NearestPlaceToStand(game, Princess().BodyPosition() + way * (1.5f + i / 2), way));
        // Undoes the static body from Dummy so that they can be pushed. Taking away their speed is
        // what keeps them from walking now.
        enemy.Rb()->SetBodyType(LightBodyType::Dynamic);
        Boost(enemy, EUnitProperty::MoveSpeed, -enemy.ReadPropertyValue(EUnitProperty::MoveSpeed));
        enemies.emplace_back(enemy);
    }
    game.Step(2);
    return enemies;
}

double SkillStage::Lost(const EnemyBase& dummy) {
    // Holds only for enemies made by Dummy, as it counts from their starting health: 999,750 left
    // means 250 lost.
    return static_cast<double>(kDummyHealth - dummy.Health());
}

double SkillStage::FirstHitOn(const EnemyBase& dummy, double seconds) {
    // Reads the whole loss at the moment it is first seen, so blows that land together before that
    // check are added up.
    return game.RunUntil([&] { return Lost(dummy) > 0; }, seconds) ? Lost(dummy) : 0;
}

void SkillStage::Kill(EnemyBase& enemy) {
    // Ten times a dummy's health, which still fits into 32 bits.
    HitEnemy(enemy, 10 * kDummyHealth, DamageType::True);
}

void SkillStage::Strike(FieldItem& unit, EnemyBase& attacker, std::int32_t damage) {
    DamageInfo hit;
    hit.damage = damage;
    hit.sourceKind = DamageSourceKind::EnemyAttack;
    hit.sourceObj = &attacker.Object();
    hit.targetObj = &unit.Object();
    if (unit.BeforeCombatDamage(hit)) unit.TakeCombatDamage(hit);
}

double SkillStage::SecondsWhile(FunctionRef<bool()> holds, double most) {
    double seconds = 0;
    // The condition is asked before each step, so one that is false at the start gives 0. The
    // result grows by whole frames, and reaches the limit when the condition never fails.
    for (; seconds < most && holds(); seconds += GameDriver::kFrameSeconds) game.Step();
    return seconds;
}

double SkillStage::MostOfBullets(double seconds, FunctionRef<double(const BulletRuntime&)> value) {
    // Starting from 0 means that a time without flying bullets gives 0, and so do values that are
    // all negative.
    double most = 0;
    const auto watch = [&] {
        for (const BulletRuntime* bullet : BulletWorldDriver::Current()->ActiveBullets())
            if (bullet->IsFlying()) most = std::max(most, value(*bullet));
        // Never ends the watch early, so SecondsWhile runs for the full time.
        return true;
    };
    SecondsWhile(watch, seconds);
    return most;
}

}  // namespace game
