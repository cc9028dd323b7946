#pragma once

#include "engine/base/event.h"
#include "player/weapon_skill_data.h"

#include <memory>

// Makes a class known under its name, for the `RuntimeClassName` of a record.
#define REGISTER_WEAPON_SKILL(Class)                       \
    [[maybe_unused]] static const bool registered##Class = \
        ::game::WeaponSkillRuntimeFactory::Add<Class>(#Class)

namespace game {

class ConnectorRuntimeService;

// What a weapon's skill does in a run. It reads its numbers and begins to listen when it is made, and undoes
// everything in Cleanup.
class WeaponSkillRuntime : public Receiver {
public:
    static constexpr std::int32_t MaxLevel = WeaponSkillDataSO::MaxLevel;
    static constexpr std::int32_t MaxEffectLevel = WeaponSkillDataSO::MaxEffectLevel;

    WeaponSkillRuntime(WeaponSkillDataSO& data, std::int32_t level);
    WeaponSkillRuntime(const WeaponSkillRuntime&) = delete;
    WeaponSkillRuntime& operator=(const WeaponSkillRuntime&) = delete;
    virtual ~WeaponSkillRuntime() = default;

    // Whether a chest may offer it in this run as it stands. A class may have its own.
    static bool IsOfUse() { return true; }

    WeaponSkillDataSO* SkillData() const { return data_.Get(); }
    std::int32_t SkillLevel() const { return level_; }
    std::vector<float> GetAttributeValues() const { return data_->GetAttributeValues(level_); }

    virtual void LogicUpdate() {}
    virtual void Cleanup() {}

protected:
    // One of the record's numbers at this level: as it is, as a chance from 0 to 1, and as a count.
    float Value(std::size_t index, float fallback = 0) const;
    float Chance(std::size_t index) const;
    std::int32_t Count(std::size_t index, float fallback = 0) const;

private:
    Ref<WeaponSkillDataSO> data_;
    std::int32_t level_;
};

using WeaponSkillRuntimePtr = std::unique_ptr<WeaponSkillRuntime>;

class WeaponSkillRuntimeFactory {
public:
    using Maker = WeaponSkillRuntimePtr (*)(WeaponSkillDataSO& data, std::int32_t level);

    template <class T>
    static bool Add(std::string_view className) {
        return Add(
            className,
            [](WeaponSkillDataSO& data, std::int32_t level) -> WeaponSkillRuntimePtr {
                return std::make_unique<T>(data, level);
            },
            &T::IsOfUse);
    }
    static bool Add(std::string_view className, Maker maker, bool (*isOfUse)());
    static bool IsOfUse(const WeaponSkillDataSO& skill);
    static std::vector<std::string_view> ClassNames();
    // Null, with an error in the log, when the class is unknown or can't be made.
    static WeaponSkillRuntimePtr Create(WeaponSkillDataSO* skillData, std::int32_t level);
};

// Keeps the one running skill of a weapon.
class WeaponSkillRuntimeManager {
public:
    WeaponSkillDataSO* BoundSkillData() const { return boundSkillData_.Get(); }
    WeaponSkillRuntime* ActiveRuntime() const { return activeRuntime_.get(); }

    void BindWeapon(const std::string& weaponId);
    // Starts the weapon's skill anew, unless it is locked.
    void EquipBoundSkill(const std::string& weaponId);
    void RefreshCurrentSkillLevel() { EquipBoundSkill(boundWeaponId_); }
    // Starts any skill, and leaves the bound weapon as it is.
    bool DebugEquipSkill(WeaponSkillDataSO* data, std::int32_t level);
    void LogicUpdate();
    void ClearActiveRuntime();
    void Cleanup();

    void BindConnectorService(ConnectorRuntimeService* service);
    void UnbindConnectorService(const ConnectorRuntimeService* service);

private:
    void Start(WeaponSkillDataSO* data, std::int32_t level);

    std::string boundWeaponId_;
    Ref<WeaponSkillDataSO> boundSkillData_;
    WeaponSkillRuntimePtr activeRuntime_;
    ConnectorRuntimeService* connectorService_ = nullptr;
};

}  // namespace game
