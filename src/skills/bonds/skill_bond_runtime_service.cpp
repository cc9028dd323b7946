/*
 * Keeps the set of running bonds in step with the skills the player owns. Refresh compares the
 * available bonds with one map of runtimes by bond ID: it cleans up those that no longer qualify,
 * then builds new ones through factories registered by class name. LogicUpdate ticks what is in
 * the map, and Cleanup empties it. The queries read the same map, so presence there is the whole
 * meaning of "active".
 */
#include "skills/bonds/skill_bond_runtime_service.h"

#include "core/hooks/game_telemetry.h"
#include "core/logging/game_log.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/process_hooks.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/skill.h"

#include <algorithm>
#include <map>
#include <set>

namespace game {
namespace {

using Runtimes = OrderedMap<std::string, std::shared_ptr<SkillBondRuntime>>;

Runtimes activeRuntimesById;
// Bonds whose failure to start was already reported. Cleanup leaves this set alone; only the reset
// hook clears it.
std::set<std::string> invalidRuntimeIds;
// The list that a frame walks; a runtime may end bonds while it is ticked.
std::vector<std::shared_ptr<SkillBondRuntime>> ticking;

// Drops the runtimes without calling their Cleanup.
REGISTER_HOOK(ProcessStage::Reset, "SkillBondRuntimeService", [] {
    activeRuntimesById.clear();
    invalidRuntimeIds.clear();
});

// A function-local static, because registrations run during static initialization and may come
// before this file's own globals exist. The keys are views, so a class name must outlive the map;
// REGISTER_SKILL_BOND passes string literals.
std::map<std::string_view, SkillBondRuntimeService::Factory>& Factories() {
    static std::map<std::string_view, SkillBondRuntimeService::Factory> factories;
    return factories;
}

SkillBondRuntime* TryFind(std::string_view bondId) {
    if (activeRuntimesById.empty()) return nullptr;
    const auto* found = activeRuntimesById.Find(bondId);
    return found ? found->get() : nullptr;
}

void LogInvalidRuntimeOnce(const std::string& bondId, const std::string& reason) {
    if (invalidRuntimeIds.insert(bondId).second)
        GameLog::LogError("[SkillBond] 羁绊 " + bondId + " 无法激活：" + reason);
}

// Null for a class name that is not registered. Refresh then skips the bond and tries again on its
// next call, which is why the error is logged once per bond.
std::shared_ptr<SkillBondRuntime> CreateRuntime(SkillBondDataSO& bond) {
    if (const auto found = Factories().find(bond.RuntimeClassName); found != Factories().end())
        return found->second(bond);
    LogInvalidRuntimeOnce(bond.ID, bond.RuntimeClassName.empty()
                                       ? "运行时类名为空"
                                       : "找不到继承 SkillBondRuntime 的类 " + bond.RuntimeClassName);
    return nullptr;
}

// One broken bond must not keep the others from running or from letting go of what they hold.
void RunGuarded(SkillBondRuntime& runtime, void (SkillBondRuntime::*step)()) {
    try {
        (runtime.*step)();
    } catch (...) {
        // The key holds the bond but not the step, so a bond that throws on each frame is logged
        // once, and a later failure in its Cleanup adds no entry.
        if (GameLog::TryMarkLoggedOnce("SkillBondFailure/" + runtime.Data()->ID))
            GameLog::LogException(std::current_exception());
    }
}

void RecordChange(const std::string& bondId, bool isActive) {
    GameTelemetry::Record("bond_state_changed", [&] {
        return JsonValue::Object({{"bond_id", bondId}, {"active", isActive}});
    });
}

}  // namespace

SkillBondRuntime::SkillBondRuntime(SkillBondDataSO& data) : data_(&data) {}

// The first registration of a name wins; a duplicate changes nothing and gives false.
bool SkillBondRuntimeService::AddRuntimeClass(std::string_view className, Factory factory) {
    return Factories().emplace(className, factory).second;
}

std::vector<std::string_view> SkillBondRuntimeService::RuntimeClassNames() {
    std::vector<std::string_view> names;
    for (const auto& [name, factory] : Factories()) names.push_back(name);
    return names;
}

bool SkillBondRuntimeService::IsActive(std::string_view bondId) {
    return TryFind(bondId) != nullptr;
}

float SkillBondRuntimeService::GetAttributeValue(std::string_view bondId, std::int32_t index,
                                                 float defaultValue) {
    const SkillBondRuntime* runtime = TryFind(bondId);
    // A negative index must stop here: it would pass the signed size test below and turn into a
    // huge position in the cast. With values {25, 1}, index 1 gives 1 and index 2 gives the
    // default.
    if (!runtime || index < 0) return defaultValue;
    const std::vector<float>& values = runtime->Data()->GetAttributeValues();
    return index < std::ssize(values) ? values[static_cast<std::size_t>(index)] : defaultValue;
}

std::span<const Ref<Sprite>> SkillBondRuntimeService::GetRuntimeEffectSprites(std::string_view bondId) {
    const SkillBondRuntime* runtime = TryFind(bondId);
    if (!runtime) return {};
    // A view into the bond's own vector, not a copy, so it must not outlive that data.
    return runtime->Data()->RuntimeEffectSprites;
}

void SkillBondRuntimeService::NotifyCoalUsed(float duration, SceneObject* source) {
    if (SkillBondRuntime* runtime = TryFind("B_GildedFire")) runtime->OnCoalUsed(duration, source);
}

void SkillBondRuntimeService::Refresh(std::span<const std::shared_ptr<Skill>> skills,
                                      GuardPhantomRegistry* guardPhantoms) {
    std::vector<std::string> owned;
    for (const auto& skill : skills) owned.push_back(skill->SkillData()->ID);
    const SkillBondList available = SkillBondDataCatalog::GetAvailableSkillBondDatas(owned);

    // Walks a copy, because Remove changes the live map and the copied pointer keeps a runtime
    // alive through its Cleanup. With A and B active and B and C available, A ends, B stays and C
    // starts below.
    for (const auto& [id, runtime] : Runtimes(activeRuntimesById)) {
        // Removal comes before Cleanup, so the bond already reads as inactive there. A failed
        // Remove means that an earlier Cleanup has ended this one, and it must not be cleaned up
        // twice.
        if (std::ranges::count(available, Ref(runtime->Data())) > 0 || !activeRuntimesById.Remove(id))
            continue;
        RunGuarded(*runtime, &SkillBondRuntime::Cleanup);
        RecordChange(id, false);
    }
    // Bonds that stay active need this too, since the registry can change while the set of bonds
    // does not.
    for (const auto& [id, runtime] : activeRuntimesById) runtime->BindGuardPhantoms(guardPhantoms);
    for (const Ref<SkillBondDataSO>& bond : available) {
        const auto runtime = IsActive(bond->ID) ? nullptr : CreateRuntime(*bond);
        if (!runtime) continue;
        runtime->BindGuardPhantoms(guardPhantoms);
        // Listed before Activate, so that IsActive and GetAttributeValue already answer for this
        // bond while it starts.
        activeRuntimesById.TryAdd(bond->ID, runtime);
        runtime->Activate();
        RecordChange(bond->ID, true);
    }
}

void SkillBondRuntimeService::LogicUpdate() {
    SkillBondCombatEffects::LogicUpdate();
    // Copies the pointers first. The identity test below then skips a runtime that was ended
    // earlier in this walk, even if a new one now stands under the same ID.
    for (const auto& [id, runtime] : activeRuntimesById) ticking.push_back(runtime);
    for (const auto& runtime : ticking)
        if (TryFind(runtime->Data()->ID) == runtime.get())
            RunGuarded(*runtime, &SkillBondRuntime::LogicUpdate);
    // Lets go of the runtimes that ended during the walk; until here this list kept them alive.
    ticking.clear();
}

void SkillBondRuntimeService::Cleanup() {
    try {
        // Guarded on its own, so that a failure here still lets the runtimes below clean up.
        SkillBondCombatEffects::Cleanup();
    } catch (...) {
        GameLog::LogException(std::current_exception());
    }
    // Every bond reads as inactive while any of them cleans up.
    for (const auto& [id, runtime] : std::exchange(activeRuntimesById, {}))
        RunGuarded(*runtime, &SkillBondRuntime::Cleanup);
}

}  // namespace game
