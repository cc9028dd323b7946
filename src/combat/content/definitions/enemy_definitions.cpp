// Enemies come in crowds of a kind, so their definitions are kept.

#include "catalog/records/enemy_data.h"
#include "combat/ability_system/abilities/ability_set.h"
#include "combat/content/definitions/content_version.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "engine/base/error.h"

#include <array>
#include <cmath>
#include <unordered_map>

namespace game {
namespace {

// All that the definition and its version are made from.
struct EnemyInputs {
    std::string id;
    std::array<float, 11> numbers{};
    bool isBoss = false;

    // Copies the values, so that a later edit of the record shows up as a difference. A field that
    // newly feeds the definition or its version must be added here too, or the cache would go on
    // returning the old definition after that field changes.
    explicit EnemyInputs(const EnemyDataSO& data)
        : id(data.ID),
          numbers{data.Hp,
                  data.MoveSpeed,
                  data.RbMass,
                  data.MeleeDamage,
                  data.RangedDamage,
                  data.DisableProjectileDamage,
                  data.SuicideDamage,
                  data.MeleeAttackSpeed,
                  data.RangedAttackSpeed,
                  data.DisableProjectileAttackSpeed,
                  data.SuicideAttackSpeed},
          isBoss(data.IsBoss) {}

    bool operator==(const EnemyInputs& other) const {
        // NaN is unequal to itself, so a plain comparison would rebuild the definition of a record
        // holding one at every call.
        const auto isSame = [](float a, float b) { return a == b || (std::isnan(a) && std::isnan(b)); };
        return id == other.id && isBoss == other.isBoss &&
               std::equal(numbers.begin(), numbers.end(), other.numbers.begin(), isSame);
    }
};

struct CachedDefinition {
    Life record;
    EnemyInputs inputs;
    GameplayUnitDefinitionPtr definition;
};

GameplayUnitDefinitionPtr MakeEnemy(const EnemyDataSO& data) {
    // Zero, negative, NaN and infinite masses become 1, while 2.5 stays 2.5. NaN already fails the
    // comparison with zero; infinity needs the second test.
    const float mass = data.RbMass > 0 && std::isfinite(data.RbMass) ? data.RbMass : 1;
    return GameplayUnitDefinitionBuilder{.id = data.ID,
                                         .version = UnitDefinitionFactory::ComputeVersion(data, mass),
                                         .health = UnitDefinitionFactory::ResolveEnemyHealth(data.Hp),
                                         .mass = mass,
                                         .role = GameplayUnitRole::Enemy,
                                         .abilities = std::make_shared<const GameplayAbilitySet>(
                                             "Enemy.Definition." + data.ID, std::vector<AbilitySetAbility>(),
                                             std::vector<GameplayEffectSpec>()),
                                         .armorMaximum = kMostArmor}
        .Build();
}

}  // namespace

// An unchanged record gets the same definition back. A record edited since the last call fails the
// comparison of inputs and gets a new one in place of the old.
GameplayUnitDefinitionPtr UnitDefinitionFactory::Create(const EnemyDataSO* data) {
    if (!data) ThrowArgumentNull("data");
    // By the record's instance id, which is never used again.
    static std::unordered_map<std::int32_t, CachedDefinition> cache;
    EnemyInputs inputs(*data);
    const auto known = cache.find(data->InstanceId());
    if (known != cache.end() && known->second.inputs == inputs) return known->second.definition;

    // Made before the cache is touched, so a throw leaves the cache as it was.
    GameplayUnitDefinitionPtr definition = MakeEnemy(*data);
    // Entries of dead records are swept on a miss only, which keeps hits cheap. The iterator from
    // the search above must not be used after this.
    std::erase_if(cache, [](const auto& entry) { return !entry.second.record.IsAlive(); });
    // Assigns as well as inserts, because an edited record still has its outdated entry under the
    // same id.
    cache.insert_or_assign(data->InstanceId(),
                           CachedDefinition{data->GetLife(), std::move(inputs), definition});
    return definition;
}

// The order of the calls and the leading text are part of the fingerprint, so changing either
// changes the version of every enemy. Both the effective and the raw mass go in: records with raw
// masses 0 and 1 both weigh 1, yet differ in version.
std::string UnitDefinitionFactory::ComputeVersion(const EnemyDataSO& data, float mass) {
    return ContentVersion()
        .Text("Enemy.UnitDefinition.v1")
        .Text(data.ID)
        .Float(data.Hp)
        .Float(data.MoveSpeed)
        .Float(mass)
        .Float(data.MeleeDamage)
        .Float(data.RangedDamage)
        .Float(data.DisableProjectileDamage)
        .Float(data.SuicideDamage)
        .Float(data.MeleeAttackSpeed)
        .Float(data.RangedAttackSpeed)
        .Float(data.DisableProjectileAttackSpeed)
        .Float(data.SuicideAttackSpeed)
        .Float(data.RbMass)
        .Flag(data.IsBoss)
        .Finish("enemy-v1-");
}

}  // namespace game
