/*
 * Turns obstacle, tower and gene records into unit definitions by filling a builder with health,
 * mass, limits and an ability set that holds nothing. The overload that takes a content id finds
 * the record in the registry and passes it on to the tower or gene overload. Tower and gene
 * versions are sums over record fields in a fixed order, while an obstacle keeps version 1. Mass
 * is resolved before the version, because it goes into the sum and into the definition alike.
 * Input that makes no unit is thrown as an error before the builder runs.
 */
#include "combat/content/definitions/unit_definition_factory.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/ability_system/abilities/ability_set.h"
#include "combat/content/definitions/content_version.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "core/helpers/game_utils.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

#include <cmath>

namespace game {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kTowerAttackSpeedMaximum = 4;
// This is 2 to the 31st, which a float holds exactly. The largest 32-bit integer, 2147483647,
// would be rounded to this same number.
constexpr float kTowerAttackMaximum = 2147483648.0f;
// The first float that no 64-bit integer holds.
constexpr float kHealthEnd = 9223372036854775808.0f;

// The name is the prefix and the id with nothing put between them, so the prefix has to bring its
// own dot: "Gene.Definition." and "P_Test" give "Gene.Definition.P_Test".
std::shared_ptr<const GameplayAbilitySet> EmptyAbilitySet(std::string_view prefix, const std::string& id) {
    return std::make_shared<const GameplayAbilitySet>(
        std::string(prefix) + id, std::vector<AbilitySetAbility>(), std::vector<GameplayEffectSpec>());
}

// ComputeVersion walks this list as it stands, so moving, adding or dropping an entry changes the
// version of every tower.
std::vector<UnitAttributeBase> TowerAttributes(const TowerDataSO& data) {
    constexpr float kLongestRange = 30;
    // This goes in as the fifth number of the attribute, which ComputeVersion doesn't sum.
    // Changing it leaves tower versions as they are, unlike a change of the longest range, which
    // is a maximum and is summed.
    constexpr float kMostBulletSpeedBonus = 18;
    // For properties without limits. The value is taken as auto and cast, so that whole counts and
    // fractions can both be passed without a narrowing error.
    const auto endless = [](EUnitProperty property, auto value) {
        return UnitAttributeBase(property, static_cast<float>(value), -kInfinity, kInfinity, kInfinity);
    };
    using P = EUnitProperty;
    // In the order of the version's stream.
    return {{P::AttackRange, data.AttackRange, -kInfinity, kLongestRange, kInfinity},
            endless(P::BulletNum, data.BulletNum),
            {P::BulletSpeed, data.BulletSpeed, -kInfinity, kInfinity, kMostBulletSpeedBonus},
            endless(P::BulletSplitAngle, data.BulletSplitAngle),
            endless(P::BulletImpulseStrenth, data.BulletImpulseStrenth),
            endless(P::TargetNumToAttack, data.TargetNumToAttack),
            endless(P::BulletPenetrationNum, data.BulletPenetrationNum),
            endless(P::ClipCapacity, data.ClipCapacity),
            endless(P::LoadDuration, data.LoadDuration),
            endless(P::RandomBulletSplitAngle, data.RandomBulletSplitAngle)};
}

}  // namespace

GameplayUnitDefinitionPtr UnitDefinitionFactory::Create(const ObstacleDataSO* data) {
    if (!data) ThrowArgumentNull("data");
    // A negative Hp is raised to 0 here, not refused as it is for a gene: -5 gives a health of 0.
    return GameplayUnitDefinitionBuilder{.id = data->ID,
                                         .version = "1",
                                         .health = std::max(0, ToInt32(static_cast<double>(data->Hp))),
                                         .abilities = EmptyAbilitySet("Obstacle.Definition.", data->ID)}
        .Build();
}

GameplayUnitDefinitionPtr UnitDefinitionFactory::Create(const TowerDataSO* data,
                                                        const TowerMechanismDefinition& mechanism) {
    if (!data) ThrowArgumentNull("data");
    const float ownWeight = mechanism.towerMechanic ? mechanism.towerMechanic->selfWeight : 0;
    // A weight of its own beats the shape: with a selfWeight of 5, a tower of three cells weighs 5
    // and not 6. Zero, a negative weight or no towerMechanic at all falls back to the shape.
    const float mass = ownWeight > 0 ? ownWeight : ResolveShapeMass(data->Shape);
    std::vector<UnitAttributeBase> attributes = TowerAttributes(*data);
    // Has to come before the builder, which moves the attributes away.
    std::string version = ComputeVersion(*data, mass, attributes, kTowerAttackSpeedMaximum);
    return GameplayUnitDefinitionBuilder{.id = data->ID,
                                         .version = std::move(version),
                                         .health = data->Hp,
                                         .attack = static_cast<float>(data->Atk),
                                         .attackSpeed = data->AttackSpeed,
                                         .criticalChance = data->CriHitRate,
                                         .criticalMultiplier = data->CriHitDamage,
                                         .mass = mass,
                                         .role = GameplayUnitRole::Tower,
                                         .abilities = EmptyAbilitySet("Tower.Definition.", data->ID),
                                         .additionalAttributes = std::move(attributes),
                                         .attackSpeedMaximum = kTowerAttackSpeedMaximum,
                                         .attackMaximum = kTowerAttackMaximum,
                                         .armorMaximum = kMostArmor}
        .Build();
}

GameplayUnitDefinitionPtr UnitDefinitionFactory::Create(const GeneDataSO* data) {
    if (!data) ThrowArgumentNull("data");
    const float health = data->Hp;
    // NaN fails the first comparison and infinity the second, so both are refused along with
    // fractions such as 10.5. The upper bound also makes sure that the conversion to a 64-bit
    // integer below fits.
    const bool isWhole = health >= 0 && health < kHealthEnd && health == std::trunc(health);
    if (!isWhole) ThrowArgument("因子基础生命必须是非负整数内容输入。");
    const float mass = ResolveShapeMass(data->Shape);
    return GameplayUnitDefinitionBuilder{.id = data->ID,
                                         .version = ComputeVersion(*data, mass),
                                         .health = ToInt64(static_cast<double>(health)),
                                         .mass = mass,
                                         .role = GameplayUnitRole::Gene,
                                         .abilities = EmptyAbilitySet("Gene.Definition.", data->ID),
                                         .armorMaximum = kMostArmor}
        .Build();
}

GameplayUnitDefinitionPtr UnitDefinitionFactory::Create(std::string_view contentId) {
    // An empty id never reaches the registry, and it ends in the same error as a missing registry.
    // That also keeps id[0] below from reading an id without characters.
    const GameBlackBoard* registry = contentId.empty() ? nullptr : GameBlackBoard::Instance();
    if (!registry) ThrowArgument("单位内容身份或内容目录缺失。");
    const std::string id(contentId);
    // The first character alone decides the kind of record. "E_1_Common" therefore ends in the
    // default case, even if such an enemy exists.
    switch (id[0]) {
        case 'T':
        case '1': {
            const Ref<TowerDataSO> tower = registry->GetTowerData(id);
            if (!tower) ThrowArgument("塔内容不存在：" + id + "。");
            TowerMechanismDefinition mechanism;
            // The result isn't looked at: a tower is made whether or not its parameters parse, and
            // without a towerMechanic its shape gives the mass.
            TowerMechanismDefinition::TryParse(id, tower->MechParams, mechanism);
            return Create(tower.Get(), mechanism);
        }
        case 'P':
        // No check is needed here, as the gene overload refuses a null record itself.
        case '3': return Create(registry->GetGeneData(id).Get());
        default: ThrowArgument("不支持的持久单位内容：" + id + "。");
    }
}

// Counts cells and gives each a mass of 2. The count comes from the enumerator's name, so renaming
// a shape can change masses and, through them, versions.
float UnitDefinitionFactory::ResolveShapeMass(GridCellsShape shape) {
    constexpr float kMassOfCell = 2;
    // A number without a name, such as 99, is stopped here, before GetShapeSize is asked about it.
    const std::string* name = EnumOf<GridCellsShape>().TryName(static_cast<std::int64_t>(shape));
    if (!name) ThrowArgument("单位定义包含未知格子形状。");
    // Counting starts at the underscore, so a 1 in the size isn't taken for a cell. "s2x2_1101"
    // has three ones after it and weighs 6; "s1x3" has no mask, so all of its 1 * 3 cells count
    // and it weighs 6 too.
    const std::size_t mask = name->find('_');
    if (mask != name->npos)
        return kMassOfCell * static_cast<float>(std::count(name->begin() + static_cast<std::ptrdiff_t>(mask),
                                                           name->end(), '1'));
    const auto [width, height] = GameUtils::GetShapeSize(shape);
    return kMassOfCell * static_cast<float>(width * height);
}

std::int64_t UnitDefinitionFactory::ResolveEnemyHealth(float health) {
    // Written as a negated comparison so that NaN, which compares false with everything, is
    // refused as well.
    if (!(health >= 0) || std::isinf(health)) ThrowArgument("敌人基础生命必须是非负有限内容输入。");
    // Rounds up, so 10.2 becomes 11 and a health above zero never turns into 0.
    return ToInt64(static_cast<double>(std::ceil(health)));
}

// The order of the calls is part of the result, and so is the armor limit: changing either gives
// every gene a new version. The mass is passed in so that the sum holds the very number that the
// definition gets.
std::string UnitDefinitionFactory::ComputeVersion(const GeneDataSO& data, float mass) {
    return ContentVersion()
        .Text("Gene.UnitDefinition.v1")
        .Text(data.ID)
        .Float(data.Hp)
        .Float(mass)
        .Int(kMostArmor)
        .Text(data.MechParams)
        .Member(data.Shape)
        .Member(data.LinkEffectTargetMask)
        .Int(data.RankLevel)
        .Int(data.BuyCost)
        .Int(data.SellCost)
        .Flag(data.CanSell)
        .Member(data.ItemType)
        .Int(data.UnlockCost)
        .Members(data.Tags)
        .Members(data.MechanismExplanationTypes)
        .Texts(data.CombFormula)
        .Finish("gene-v1-");
}

std::string UnitDefinitionFactory::ComputeVersion(const TowerDataSO& data, float mass,
                                                  std::span<const UnitAttributeBase> additionalAttributes,
                                                  float attackSpeedMaximum) {
    ContentVersion version;
    version.Text("Tower.UnitDefinition.v1")
        .Text(data.ID)
        .Int(data.Hp)
        .Int(data.Atk)
        .Float(data.AttackSpeed)
        .Float(data.CriHitRate)
        .Float(data.CriHitDamage)
        .Float(mass)
        .Float(attackSpeedMaximum)
        .Int(kMostArmor);
    // Each attribute adds its property and three numbers, between the fixed stats above and the
    // texts below.
    for (const UnitAttributeBase& attribute : additionalAttributes)
        version.Member(attribute.property)
            .Float(attribute.value)
            .Float(attribute.minimum)
            .Float(attribute.maximum);
    // The descriptions are summed too, so rewording one gives the tower a new version although its
    // numbers stay the same.
    return version.Text(data.MechParams)
        .Text(data.TagParams)
        .Text(data.MechDescription)
        .Text(data.MechDescription2)
        .Member(data.Shape)
        .Int(data.LinkEffectTargetMask)
        .Int(data.IsWall)
        .Member(data.BulletDamageType)
        .Member(data.RankLevel)
        .Int(data.BuyCost)
        .Int(data.SellCost)
        .Members(data.Tags)
        .Members(data.MechanismExplanationTypes)
        .Finish("tower-v1-");
}

}  // namespace game
