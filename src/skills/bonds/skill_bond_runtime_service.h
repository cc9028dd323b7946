#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"

#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace engine {
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

class GuardPhantomRegistry;
class Skill;
class SkillBondDataSO;

// One bond while it is active. Most bonds need no logic of their own: their effect stands where the mechanic
// asks SkillBondRuntimeService::IsActive. A runtime is never used again after its Cleanup.
class SkillBondRuntime : public Receiver {
public:
    explicit SkillBondRuntime(SkillBondDataSO& data);
    virtual ~SkillBondRuntime() = default;

    SkillBondDataSO* Data() const { return data_.Get(); }
    // Null while no combat session is bound.
    GuardPhantomRegistry* GuardPhantoms() const { return guardPhantoms_; }
    void BindGuardPhantoms(GuardPhantomRegistry* registry) { guardPhantoms_ = registry; }

    virtual void Activate() {}
    virtual void Cleanup() {}
    virtual void LogicUpdate() {}
    virtual void OnCoalUsed(float /*duration*/, SceneObject* /*source*/) {}

private:
    Ref<SkillBondDataSO> data_;
    GuardPhantomRegistry* guardPhantoms_ = nullptr;
};

// The bonds that are active now: those that are unlocked and whose skills are all owned.
class SkillBondRuntimeService {
public:
    using Factory = std::shared_ptr<SkillBondRuntime> (*)(SkillBondDataSO& data);

    static bool IsActive(std::string_view bondId);
    // The default while the bond is not active, or has no value at that place.
    static float GetAttributeValue(std::string_view bondId, std::int32_t index, float defaultValue);
    static std::span<const Ref<Sprite>> GetRuntimeEffectSprites(std::string_view bondId);
    static void NotifyCoalUsed(float duration, SceneObject* source);

    static void Refresh(std::span<const std::shared_ptr<Skill>> skills, GuardPhantomRegistry* guardPhantoms);
    static void LogicUpdate();
    static void Cleanup();

    // Makes a runtime class known under the name that records use.
    static bool AddRuntimeClass(std::string_view className, Factory factory);
    static std::vector<std::string_view> RuntimeClassNames();
};

#define REGISTER_SKILL_BOND(Class)                                                                   \
    [[maybe_unused]] static const bool registered##Class = SkillBondRuntimeService::AddRuntimeClass( \
        #Class, [](SkillBondDataSO& data) -> std::shared_ptr<SkillBondRuntime> {                     \
            return std::make_shared<Class>(data);                                                    \
        })

}  // namespace game
