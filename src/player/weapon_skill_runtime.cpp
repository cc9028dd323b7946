/*
 * Creates weapon skills by class name and runs them in two ways: the manager keeps one for the
 * bound weapon, and a passive skill wraps one that came as a reward. Classes enter a shared table
 * under their names, and Create finds the one that a record asks for. Both owners may end up with
 * no runtime, so they check for null before passing calls on. When they end one, they take it out
 * of their member first and then call its Cleanup.
 */
#include "player/weapon_skill_runtime.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "player/weapon_skill_data_catalog.h"
#include "skills/skill.h"
#include "skills/skill_interfaces.h"
#include "skills/skill_registry.h"

#include <algorithm>
#include <map>

namespace game {

namespace {

struct RuntimeClass {
    WeaponSkillRuntimeFactory::Maker make;
    bool (*isOfUse)();
};

// A local static exists from its first use, so classes can register from static initialisers in
// whatever order the files run theirs. The keys are views, so the names must outlive the table, as
// the literals from the macro do.
std::map<std::string_view, RuntimeClass>& Classes() {
    static std::map<std::string_view, RuntimeClass> classes;
    return classes;
}

void HandConnectors(WeaponSkillRuntime* runtime, ConnectorRuntimeService* service) {
    // The cast gives null both for a null runtime and for a skill that has no use for connectors.
    if (auto* consumer = dynamic_cast<IConnectorServiceConsumer*>(runtime))
        consumer->BindConnectorService(service);
}

// The skill of another weapon, taken from a chest: it runs as a skill of the run, at its highest level.
class Skill_WeaponReward final : public PassiveSkill, public ICheckpointSkillProgress {
public:
    explicit Skill_WeaponReward(SkillDataSO& data)
        : PassiveSkill(data),
          runtime_(WeaponSkillRuntimeFactory::Create(WeaponSkillDataCatalog::GetSkillData(data.ID),
                                                     WeaponSkillRuntime::MaxLevel)) {
        SetStack(WeaponSkillRuntime::MaxLevel);
    }

    // The skill starts at its highest level, so there is nothing to raise.
    void LevelUp() override {}

    void LogicUpdate() override {
        if (runtime_) runtime_->LogicUpdate();
    }

    void Cleanup() override {
        // Moving it out first makes a second Cleanup do nothing.
        if (const WeaponSkillRuntimePtr ending = std::move(runtime_)) ending->Cleanup();
    }

    std::int32_t CheckpointProgress() const override {
        // A skill that keeps no progress, or that could not be made, reports 0.
        return Progress() ? Progress()->CheckpointProgress() : 0;
    }

    void SetCheckpointProgress(std::int32_t value) override {
        if (Progress()) Progress()->SetCheckpointProgress(value);
    }

private:
    ICheckpointSkillProgress* Progress() const {
        return dynamic_cast<ICheckpointSkillProgress*>(runtime_.get());
    }

    WeaponSkillRuntimePtr runtime_;
};

REGISTER_SKILL(Skill_WeaponReward);

}  // namespace

// A level below 1 runs as level 1; keeping locked skills from starting is left to the caller.
WeaponSkillRuntime::WeaponSkillRuntime(WeaponSkillDataSO& data, std::int32_t level)
    : data_(&data), level_(std::clamp(level, 1, MaxLevel)) {}

// Computes the whole list anew at each call, so keep the result rather than ask every frame.
float WeaponSkillRuntime::Value(std::size_t index, float fallback) const {
    const std::vector<float> values = GetAttributeValues();
    return index < values.size() ? values[index] : fallback;
}

float WeaponSkillRuntime::Chance(std::size_t index) const {
    return Clamp01(Value(index));
}

std::int32_t WeaponSkillRuntime::Count(std::size_t index, float fallback) const {
    return std::max(0, RoundToInt(Value(index, fallback)));
}

bool WeaponSkillRuntimeFactory::Add(std::string_view className, Maker maker, bool (*isOfUse)()) {
    // The first class under a name stays; a repeated name changes nothing and returns false.
    return Classes().emplace(className, RuntimeClass{maker, isOfUse}).second;
}

bool WeaponSkillRuntimeFactory::IsOfUse(const WeaponSkillDataSO& skill) {
    const auto found = Classes().find(skill.RuntimeClassName);
    return found != Classes().end() && found->second.isOfUse();
}

std::vector<std::string_view> WeaponSkillRuntimeFactory::ClassNames() {
    std::vector<std::string_view> names;
    for (const auto& [name, runtime] : Classes()) names.push_back(name);
    return names;
}

WeaponSkillRuntimePtr WeaponSkillRuntimeFactory::Create(WeaponSkillDataSO* skillData, std::int32_t level) {
    // A record that names no class is passed over without an error in the log.
    if (!skillData || skillData->RuntimeClassName.empty()) return nullptr;
    const auto found = Classes().find(skillData->RuntimeClassName);
    if (found == Classes().end()) {
        GameLog::LogError("[WeaponSkill] 无法创建武器技能运行时: " + skillData->RuntimeClassName);
        return nullptr;
    }
    // A constructor that throws costs the player this skill, but not the run.
    try {
        return found->second.make(*skillData, level);
    } catch (const std::exception& failure) {
        GameLog::LogError("[WeaponSkill] 创建武器技能运行时失败: " + skillData->ID + ", " + failure.what());
        return nullptr;
    }
}

// ---- the manager

void WeaponSkillRuntimeManager::BindWeapon(const std::string& weaponId) {
    ClearActiveRuntime();
    boundWeaponId_ = weaponId;
    boundSkillData_ = WeaponSkillDataCatalog::GetSkillDataForWeapon(weaponId);
}

void WeaponSkillRuntimeManager::EquipBoundSkill(const std::string& weaponId) {
    if (weaponId != boundWeaponId_) BindWeapon(weaponId);
    // Needed even for the same weapon: a runtime keeps the level it was made with, so a newly
    // bought level takes effect through a new one.
    ClearActiveRuntime();
    const std::int32_t level = boundSkillData_ ? WeaponSkillLevelService::GetLevel(boundSkillData_->ID) : 0;
    if (level >= 1) Start(boundSkillData_.Get(), level);
}

bool WeaponSkillRuntimeManager::DebugEquipSkill(WeaponSkillDataSO* data, std::int32_t level) {
    if (!data) return false;
    ClearActiveRuntime();
    // The level is not checked for a lock here, so 0 starts the skill as level 1.
    Start(data, level);
    return activeRuntime_ != nullptr;
}

void WeaponSkillRuntimeManager::Start(WeaponSkillDataSO* data, std::int32_t level) {
    activeRuntime_ = WeaponSkillRuntimeFactory::Create(data, level);
    // Constructors take just the record and the level, so the service has to follow afterwards.
    HandConnectors(activeRuntime_.get(), connectorService_);
}

void WeaponSkillRuntimeManager::LogicUpdate() {
    if (activeRuntime_) activeRuntime_->LogicUpdate();
}

void WeaponSkillRuntimeManager::ClearActiveRuntime() {
    const WeaponSkillRuntimePtr ending = std::move(activeRuntime_);
    if (!ending) return;
    // Cleanup comes before the service is withdrawn, so the skill can still use it to undo its
    // effects.
    ending->Cleanup();
    HandConnectors(ending.get(), nullptr);
}

// The connector service stays bound, ready for the next weapon.
void WeaponSkillRuntimeManager::Cleanup() {
    ClearActiveRuntime();
    boundWeaponId_.clear();
    boundSkillData_ = nullptr;
}

void WeaponSkillRuntimeManager::BindConnectorService(ConnectorRuntimeService* service) {
    connectorService_ = service;
    HandConnectors(activeRuntime_.get(), service);
}

void WeaponSkillRuntimeManager::UnbindConnectorService(const ConnectorRuntimeService* service) {
    // A service that was already replaced leaves the current one in place.
    if (connectorService_ == service) BindConnectorService(nullptr);
}

}  // namespace game
