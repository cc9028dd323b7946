#include "testing/play_mechanisms.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/statuses/frozen_effect_service.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "seeds/seed_manager.h"
#include "testing/play_run.h"

namespace game {
namespace {

std::string ToMechanismText(std::string_view values) {
    std::string text;
    for (const std::string& value : Split(values, ","))
        if (!value.empty()) text += (text.empty() ? "float," : ";float,") + value;
    return text;
}

}  // namespace

void MechanismFixture::Become(FieldItem& item, std::unique_ptr<EntityDataSO> record, const TestUnit& unit) {
    record->ID = unit.id;
    item.LoadData(records_.emplace_back(std::move(record)).get());
    LinkManager::Instance()->UpdateLinks();
    Step(2);
}

TowerBase& MechanismFixture::Tower(const TestUnit& unit, Vector2Int cell) {
    auto& tower = PutUnit(*this, unit.isWall ? "T_SapphireWall" : "T_Pistol", cell).Get<TowerBase>();
    auto record = std::make_unique<TowerDataSO>();
    record->CanSell = true;
    record->Sprite = tower.Data()->Sprite;
    record->Shape = tower.Data()->Shape;
    record->IsWall = unit.isWall;
    record->MechParams = ToMechanismText(unit.values);
    record->Tags = unit.tags;
    const bool hasTwoTagValues = TowerTagConfiguration::RequiredValueCount(unit.id) == 2;
    if (TowerTagConfiguration::RequiredValueCount(unit.id) > 0 || !unit.tagValues.empty())
        record->TagParams = ToMechanismText(!unit.tagValues.empty() ? unit.tagValues
                                            : hasTwoTagValues       ? "0,0"
                                                                    : "0");
    record->SellCost = 3;
    record->Hp = 100;
    record->Atk = unit.isWall ? 0 : 10;
    record->AttackSpeed = 2;
    record->AttackRange = 4;
    record->ClipCapacity = 1000;
    if (unit.chargeSeconds > 0) {
        record->ClipCapacity = 1;
        record->LoadDuration = unit.chargeSeconds;
        record->MechanismExplanationTypes = {MechanismExplanationType::Charging};
    }
    record->BulletSpeed = 10;
    record->CriHitRate = 0;
    GameBlackBoard::TowersSO.InsertOrAssign(unit.id, record.get());
    Become(tower, std::move(record), unit);
    return tower;
}

GeneBase& MechanismFixture::Gene(const TestUnit& unit, Vector2Int cell) {
    auto& gene = PutUnit(*this, "P_TransparentCrystal", cell).Get<GeneBase>();
    auto record = std::make_unique<GeneDataSO>();
    record->Shape = gene.Data()->Shape;
    if (const auto real = Load<GeneDataSO>("SO/Genes/" + unit.id))
        record->LinkEffectTargetMask = real->LinkEffectTargetMask;
    record->MechParams = ToMechanismText(unit.values);
    record->Tags = unit.tags;
    record->Hp = 100;
    GameBlackBoard::GenesSO.InsertOrAssign(unit.id, record.get());
    Become(gene, std::move(record), unit);
    return gene;
}

TowerBase& MechanismFixture::Plain(Vector2Int cell, std::vector<EItemTag> tags) {
    return Tower({.id = "T_TestWall", .tags = std::move(tags), .isWall = true}, cell);
}

void MechanismFixture::Fight() {
    StartEmptyFight(*this);
    CeaseFire(*this);
}

void MechanismFixture::EndFight() {
    WinFight(*this);
    PlayToNextShop(*this);
}

EnemyBase& MechanismFixture::DummyNear(const Component& unit, Vector2 offset) {
    EnemyBase& enemy = PutEnemy(*this, "Common", unit.Transform().Position().XY() + offset);
    enemy.FillHpTo(kDummyHealth);
    enemy.Rb()->SetBodyType(LightBodyType::Static);
    Step();
    return enemy;
}

void MechanismFixture::Remove(FieldItem& unit) {
    unit.Dead();
    Step(3);
}

void MechanismFixture::ClearField() {
    for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
    std::vector<Ref<FieldItem>> units;
    for (FieldItem* unit : World().FindAll<FieldItem>())
        if (unit->gridUnit && unit->gridUnit.Get() != &DragonUnit() && !CellsHeldBy(*unit->gridUnit).empty())
            units.emplace_back(unit);
    for (const Ref<FieldItem>& unit : units)
        if (unit && !unit->IsDead()) unit->Dead();
    for (const bool areas : {false, true})
        for (BulletRuntime* bullet : Bullets(areas)) BulletWorldDriver::RequestEnd(bullet);
    SeedManager::Instance()->ClearAll();
    Step(3);
}

void MechanismFixture::Surround(int count, EItemTag tag) {
    constexpr Vector2Int kCells[] = {{1, 0}, kAbove, kBeside, {0, 1}};
    for (const Vector2Int cell : std::span(kCells).first(static_cast<std::size_t>(count)))
        Gene({.id = "P_UniversalClay", .tags = {tag}}, cell);
}

float MechanismFixture::Weight(const FieldItem& unit) {
    return WeightManager::GetWeight(&unit.Object());
}

std::int32_t MechanismFixture::Mana(const FieldItem& unit) {
    return Services().ManaResources()->GetMana(&unit.Object());
}

void MechanismFixture::GiveMana(FieldItem& unit, std::int32_t amount) {
    Services().ManaResources()->AddMana(&unit.Object(), amount);
    Step(2);
}

void MechanismFixture::Freeze(EnemyBase& enemy, TowerBase* by) {
    bool applied = false;
    Services().FrozenEffects()->TryApply(&enemy, by, by ? &by->Object() : nullptr, 30, 2, false, applied);
}

void MechanismFixture::Sow(Vector2 place, int count, TowerBase* by) {
    for (int seed = 0; seed < count; ++seed)
        SeedManager::Instance()->PlaceSeed({place.x + 0.02f * static_cast<float>(seed), place.y, 0}, false, 1,
                                           {}, by);
}

std::vector<BulletRuntime*> MechanismFixture::Bullets(bool areas) {
    std::vector<BulletRuntime*> found;
    for (BulletRuntime* bullet : BulletWorldDriver::Instance()->Bullets()->ActiveBullets())
        if ((bullet->Identity.Kind != BulletKind::Projectile) == areas && !bullet->Motion.PendingEnd)
            found.push_back(bullet);
    return found;
}

void MechanismFixture::Strike(FieldItem& unit, EnemyBase& attacker, std::int32_t damage) {
    DamageInfo hit;
    hit.damage = damage;
    hit.sourceKind = DamageSourceKind::EnemyAttack;
    hit.sourceObj = &attacker.Object();
    if (unit.BeforeCombatDamage(hit)) unit.TakeCombatDamage(hit);
}

const CombatHostServices& MechanismFixture::Services() {
    return *DragonUnit().Get<TowerBase>().Services();
}

}  // namespace game
