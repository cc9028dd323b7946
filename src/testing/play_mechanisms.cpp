/*
 * Makes units with a test's own numbers by placing an ordinary one and exchanging its data record.
 * Tower and Gene fill a new record, enter it in the game's catalogue under the test's id and pass
 * it to Become, which keeps it and loads it into the unit. The other methods begin and end fights,
 * set up an enemy as a target and deal single hits.
 */
#include "testing/play_mechanisms.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "engine/base/text.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/level_manager.h"
#include "testing/play_run.h"

namespace game {
namespace {

// Puts the type before each number: "3,0.5" becomes "float,3;float,0.5". Empty parts are skipped,
// so empty text stays empty.
std::string ToMechanismText(std::string_view values) {
    std::string text;
    for (const std::string& value : Split(values, ","))
        if (!value.empty()) text += (text.empty() ? "float," : ";float,") + value;
    return text;
}

}  // namespace

void MechanismFixture::Become(FieldItem& item, std::unique_ptr<EntityDataSO> record, const TestUnit& unit) {
    record->ID = unit.id;
    // The record is stored before it is loaded, because the item gets only a plain pointer. Growth
    // of the vector moves the owning pointers and not the records, so pointers handed out earlier
    // stay valid.
    item.LoadData(records_.emplace_back(std::move(record)).get());
    LinkManager::Instance()->UpdateLinks();
    Step(2);
}

TowerBase& MechanismFixture::Tower(const TestUnit& unit, Vector2Int cell) {
    auto& tower = PutUnit(*this, unit.isWall ? "T_SapphireWall" : "T_Pistol", cell).Get<TowerBase>();
    auto record = std::make_unique<TowerDataSO>();
    record->CanSell = true;
    // Sprite and shape come from the record of the spawned unit, so they must be read before
    // Become puts the new one in its place.
    record->Sprite = tower.Data()->Sprite;
    record->Shape = tower.Data()->Shape;
    record->IsWall = unit.isWall;
    record->MechParams = ToMechanismText(unit.values);
    record->Tags = unit.tags;
    // Tag values are written when the tag requires some or the test gives some. If the test gives
    // none, zeros stand in: "0,0" for a tag that requires two, otherwise a single "0".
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
    record->BulletSpeed = 10;
    record->CriHitRate = 0;
    // Entered before the unit loads it, so that a lookup by id already finds it. A second unit
    // with the same id takes over the entry, while the first one's record stays in records_.
    GameBlackBoard::TowersSO.InsertOrAssign(unit.id, record.get());
    Become(tower, std::move(record), unit);
    return tower;
}

GeneBase& MechanismFixture::Gene(const TestUnit& unit, Vector2Int cell) {
    auto& gene = PutUnit(*this, "P_TransparentCrystal", cell).Get<GeneBase>();
    auto record = std::make_unique<GeneDataSO>();
    record->Shape = gene.Data()->Shape;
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
    // HealthLost counts down from this same number, so the dummy must start with exactly that
    // much.
    enemy.FillHpTo(kDummyHealth);
    enemy.Rb()->SetBodyType(LightBodyType::Static);
    Step();
    return enemy;
}

void MechanismFixture::Remove(FieldItem& unit) {
    unit.Dead();
    Step(3);
}

void MechanismFixture::Strike(FieldItem& unit, EnemyBase& attacker, std::int32_t damage) {
    DamageInfo hit;
    hit.damage = damage;
    hit.sourceKind = DamageSourceKind::EnemyAttack;
    hit.sourceObj = &attacker.Object();
    // When BeforeCombatDamage returns false, the hit ends there and the unit takes nothing.
    if (unit.BeforeCombatDamage(hit)) unit.TakeCombatDamage(hit);
}

const CombatHostServices& MechanismFixture::Services() {
    // Borrowed from the dragon, which stands on the board without the test's doing. Without it
    // DragonUnit throws.
    return *DragonUnit().Get<TowerBase>().Services();
}

}  // namespace game
