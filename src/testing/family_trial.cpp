#include "testing/family_trial.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "catalog/records/weapon_data.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "skills/bonds/skill_bond_data.h"

#include <algorithm>
#include <exception>

namespace game {
namespace {

template <class T>
std::vector<std::string> Ids(
    const char* folder, bool (*belongs)(const T&) = [](const T&) { return true; }) {
    std::vector<std::string> ids;
    for (const Ref<T>& record : LoadAll<T>(folder))
        if (belongs(*record)) ids.push_back(record->ID);
    std::ranges::sort(ids);
    return ids;
}

// The dragons and the princess have such records too, but nobody can buy them.
bool CanBePlaced(const TowerDataSO& tower) {
    return tower.BuyCost > 0;
}
bool Explains(const TowerDataSO& tower, MechanismExplanationType type) {
    return std::ranges::count(tower.MechanismExplanationTypes, type) > 0;
}
bool IsTrap(const TowerDataSO& tower) {
    return Explains(tower, MechanismExplanationType::Trap);
}
bool IsGuard(const TowerDataSO& tower) {
    return Explains(tower, MechanismExplanationType::Guard);
}

}  // namespace

std::vector<std::string> MembersOf(Family family) {
    using Tower = TowerDataSO;
    switch (family) {
        case Family::Towers: return Ids<Tower>("SO/Towers", [](const Tower& t) { return CanBePlaced(t); });
        case Family::Guns:
            return Ids<Tower>("SO/Towers",
                              [](const Tower& t) { return CanBePlaced(t) && t.IsGun() && !IsTrap(t); });
        case Family::Traps: return Ids<Tower>("SO/Towers", IsTrap);
        case Family::Walls: return Ids<Tower>("SO/Towers", [](const Tower& t) { return t.IsWall > 0; });
        case Family::Guards: return Ids<Tower>("SO/Towers", IsGuard);
        case Family::Charms: return Ids<GeneDataSO>("SO/Genes");
        case Family::Enemies: return Ids<EnemyDataSO>("SO/Enemys");
        case Family::Traits: return Ids<EnemyTagSO>("SO/Enemys/EnemyTags");
        case Family::Obstacles: return Ids<ObstacleDataSO>("SO/Obstacles");
        case Family::Skills: return Ids<SkillDataSO>("SO/Skill");
        case Family::ActiveSkills:
            return Ids<SkillDataSO>(
                "SO/Skill", [](const SkillDataSO& skill) { return skill.SkillType == ESkillType::Active; });
        case Family::Bonds: return Ids<SkillBondDataSO>("SO/SkillBonds");
        case Family::Weapons: return Ids<WeaponDataSO>("SO/Weapons");
    }
    throw Error(ErrorKind::Argument, "There is no such family");
}

std::vector<std::string> SomeOf(std::vector<std::string> members, std::size_t count,
                                const std::vector<std::string>& always) {
    const std::size_t size = members.size();
    if (LongTests() || size <= count) return members;
    std::vector<bool> isChosen(size);
    for (std::size_t i = 0; i < count; ++i) isChosen[(2 * i + 1) * size / (2 * count)] = true;
    std::vector<std::string> some;
    for (std::size_t i = 0; i < size; ++i)
        if (isChosen[i] || std::ranges::count(always, members[i]) > 0) some.push_back(std::move(members[i]));
    return some;
}

std::string FaultsAmong(const std::vector<std::string>& members,
                        FunctionRef<std::string(const std::string&)> trial,
                        std::span<const FamilyException> exceptions) {
    std::string faults;
    for (const std::string& id : members) {
        std::string fault;
        try {
            fault = trial(id);
        } catch (const std::exception& failure) {
            fault = Format("the trial failed: {0}", failure.what());
        }
        const auto exception = std::ranges::find(exceptions, id, &FamilyException::id);
        if (exception == exceptions.end()) {
            if (!fault.empty()) faults += Format("{0}: {1}\n", id, fault);
        } else if (fault.empty()) {
            faults += Format("{0} no longer fails, so it needs no exception ({1})\n", id, exception->reason);
        }
    }
    return faults;
}

}  // namespace game
