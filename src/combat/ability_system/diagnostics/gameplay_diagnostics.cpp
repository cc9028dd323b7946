/*
 * Copies the state of a running world into plain snapshots and turns them into lines of text for
 * debugging tools. Capturing is limited to the safe points of a world, and reading one entity also
 * needs its attributes to be committed, so half-done changes don't show. TryCaptureEntity()
 * gathers attributes, effects, tags and notes of one entity; CaptureEntity() finds the entity by
 * slot and has CopyText() write the snapshot out. The text step works from the snapshot alone.
 * Effects and tags get their names and rules from the world's catalogs, since the running state
 * holds just ids.
 */
#include "combat/ability_system/diagnostics/gameplay_diagnostics.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/diagnostics/task_diagnostics.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/format.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdlib>
#include <typeinfo>

namespace game {
namespace {

using engine::Format;

// Gives a readable class name, or the raw one from the compiler if it can't be decoded.
std::string TypeNameOf(const std::type_info& type) {
    int status = 0;
    // Without a buffer of ours the function allocates one with malloc, which is why free() and not
    // delete releases it below. On failure it returns null.
    char* const name = abi::__cxa_demangle(type.name(), nullptr, nullptr, &status);
    std::string text = status == 0 ? name : type.name();
    // The text has been copied by now, and freeing null does nothing.
    std::free(name);
    return text;
}

// The gate for all reads of a single entity. Null means a busy world, an unknown entity, or
// attributes of either kind with uncommitted changes.
const AbilitySystemComponent* FindCommitted(const GameplayAbilitySystemWorld& world, EntityHandle entity) {
    // Has to come first: during an operation even the entity table shouldn't be read.
    if (!world.IsAtSafePoint()) return nullptr;
    const AbilitySystemComponent* component = world.Entities().TryGetRegisteredAbilitySystem(entity);
    return component && component->Attributes().IsCommitted() && component->IntegerAttributes().IsCommitted()
               ? component
               : nullptr;
}

// Adds one line for each tag, and none for an empty list, so a missing label means that there are
// no such tags.
void AddTags(std::vector<std::string>& lines, std::string_view label, std::span<const GameplayTagId> tags,
             const GameplayTagCatalog& catalog) {
    for (const GameplayTagId tag : tags) lines.push_back(std::string(label) + "标签 " + catalog.GetName(tag));
}

// Fills in the details mostly from the definition. It also reads the type names and the inhibited
// flag of the snapshot, so those must be set before.
void DescribeEffect(GameplayEffectDebugSnapshot& snapshot, const GameplayEffectDefinition& definition,
                    const GameplayCatalogSet& catalogs) {
    std::vector<std::string>& lines = snapshot.details;
    const GameplayEffectStackingPolicy& stacking = definition.Stacking();
    lines.push_back("逻辑 " + snapshot.logicType + "；自定义状态 " + snapshot.customStateType + "（未展开）");
    lines.push_back(Format("叠层 {0}；时长刷新 {1}；周期刷新 {2}；来源失效 {3}", NameOf(stacking.scope),
                           NameOf(stacking.durationRefreshPolicy), NameOf(stacking.periodRefreshPolicy),
                           NameOf(stacking.sourceInvalidationPolicy)));
    lines.push_back("本阶段未读取自定义状态中的来源拆分，GE 汇总来源不代表全部贡献；持久化状态未声明");
    // Each of the four requirement lists adds its own lines under the label it is given.
    definition.ApplicationRequirements().CopyDebugDescription("施加条件", catalogs.tags, lines);
    definition.OngoingRequirements().CopyDebugDescription("持续条件", catalogs.tags, lines);
    definition.RemovalRequirements().CopyDebugDescription("移除条件", catalogs.tags, lines);
    definition.BlockedByTags().CopyDebugDescription("阻止条件", catalogs.tags, lines);
    // The running effect knows that it is inhibited but not why, and the line says so.
    if (snapshot.inhibited) lines.push_back("已抑制；运行时未记录具体抑制原因");
    AddTags(lines, "授予", definition.GrantedTags(), catalogs.tags);
    AddTags(lines, "免疫", definition.ImmunityTags(), catalogs.tags);
    AddTags(lines, "效果", definition.EffectTags(), catalogs.tags);
    // Shows the modifiers as configured. What they amount to on the entity stands with its
    // attributes, to which the line refers.
    for (const AttributeModifierDefinition& modifier : definition.Modifiers())
        lines.push_back(Format("配置修饰 {0} {1} {2} 优先级={3}；实际幅度见属性页",
                               catalogs.attributes.Get(modifier.attribute).assetId,
                               NameOf(modifier.operation), modifier.magnitude, modifier.priority));
}

// Combines the running effect with its definition. Stacks, times and source come from the effect;
// the name, the stacking policy and the infinite flag come from the definition.
GameplayEffectDebugSnapshot CaptureEffect(const ActiveGameplayEffect& effect, double now,
                                          const GameplayCatalogSet& catalogs) {
    const GameplayEffectDefinition& definition = catalogs.effects.Get(effect.effectRuntimeId);
    // Taken as a reference so that typeid below sees the object behind it and names its actual
    // class. A pointer would name the pointer type.
    const GameplayEffectLogic& logic = definition.Logic();
    GameplayEffectDebugSnapshot snapshot;
    snapshot.handle = effect.handle;
    snapshot.runtimeId = effect.effectRuntimeId;
    snapshot.assetId = definition.AssetId();
    snapshot.logicType = TypeNameOf(typeid(logic));
    snapshot.customStateType = "无";
    // Many effects may have no state of their own; the text set before stays in that case. The
    // check also matters because typeid of a null dereference throws.
    if (const ICustomEffectState* state = effect.customState)
        snapshot.customStateType = TypeNameOf(typeid(*state));
    snapshot.source = effect.source;
    snapshot.stackCount = effect.stackCount;
    snapshot.level = effect.level;
    snapshot.magnitude = effect.magnitude;
    snapshot.period = effect.period;
    snapshot.startTime = effect.startTime;
    // An effect that is due but not yet removed shows 0: expiring at 10 with the time at 12 would
    // otherwise give -2.
    snapshot.remaining = std::max(0.0, effect.expirationTime - now);
    // Kept from going below 0 in the same way when a period is overdue.
    snapshot.nextPeriod = std::max(0.0, effect.nextPeriodicTime - now);
    snapshot.infinite = definition.DurationType() == GameplayEffectDurationType::Infinite;
    snapshot.inhibited = effect.isInhibited;
    snapshot.stacking = definition.Stacking();
    // Comes last because it reads the fields filled in above.
    DescribeEffect(snapshot, definition, catalogs);
    return snapshot;
}

// Works in two passes: first it counts the grants of all active effects per tag, then it walks the
// catalog and lists the tags that matter to this entity.
std::vector<GameplayTagDebugSnapshot> CaptureTags(const AbilitySystemComponent& component,
                                                  const GameplayCatalogSet& catalogs) {
    // Tag ids start at 1, so the array has one more entry than the catalog, and entry 0 stays
    // unused.
    std::vector<std::int32_t> granted(static_cast<std::size_t>(catalogs.tags.Count()) + 1);
    // Counts every mention: an effect that grants the same tag twice adds 2, in line with the
    // explicit count of the owned tags.
    component.Effects().ForEach([&](const ActiveGameplayEffect& effect) {
        for (const GameplayTagId tag : catalogs.effects.Get(effect.effectRuntimeId).GrantedTags())
            ++granted[static_cast<std::size_t>(tag.value)];
    });
    std::vector<GameplayTagDebugSnapshot> tags;
    for (std::int32_t i = 1; i <= catalogs.tags.Count(); ++i) {
        const GameplayTagId tag(i);
        const auto owned = component.Tags().ReadDebugCounts(tag);
        const auto immunity = component.ImmunityTags().ReadDebugCounts(tag);
        // Asks for matches and not for explicit counts, so a tag that is held without being given
        // explicitly is listed too. A tag with immunity alone stays in as well.
        if (owned.matchingCount < 1 && immunity.matchingCount < 1) continue;
        // The values are matched to the fields by position. Most are plain counts, so two of them
        // swapped would still compile.
        tags.push_back({catalogs.tags.GetName(tag), owned.explicitCount, owned.matchingCount,
                        component.GetLooseTagCount(tag), granted[static_cast<std::size_t>(i)],
                        immunity.explicitCount, immunity.matchingCount});
    }
    return tags;
}

}  // namespace

// Adds up the figures of the whole world. Unlike the Try functions it throws when the world is
// busy, since a count has no natural empty result.
GameplayWorldDebugSnapshot GameplayDiagnostics::Capture(const GameplayAbilitySystemWorld& world) {
    if (!world.IsAtSafePoint()) engine::ThrowInvalidOperation("诊断只能在 World 安全点采样。");
    GameplayWorldDebugSnapshot snapshot;
    // Visits the active entities, so these sums don't include recycled ones.
    world.Entities().ForEachActive([&](const AbilitySystemComponent& component) {
        snapshot.abilityCount += component.ActiveAbilityCount();
        snapshot.executionCount += component.ActiveExecutionCount();
        snapshot.effectCount += component.ActiveEffectCount();
        snapshot.modifierCount += component.Attributes().ActiveModifierCount();
        snapshot.eventListenerCount += component.Events().ActiveListenerCount();
        snapshot.cueCount += component.Cues().ActiveCount();
    });
    // From here on the figures belong to the world itself and must stay outside the loop.
    snapshot.entityCount = world.Entities().ActiveCount();
    snapshot.schedulerNodeCount = world.Scheduler().ActiveNodeCount();
    snapshot.schedulerDeferred = world.Scheduler().HasDeferredCallbacks();
    snapshot.schedulerDelay = world.Scheduler().OldestDeferredSeconds();
    snapshot.worldId = world.Id();
    return snapshot;
}

// Returns false when the world is busy. The list then keeps its old contents, so a tool can go on
// showing them.
bool GameplayDiagnostics::TryCaptureEntities(const GameplayAbilitySystemWorld& world,
                                             std::vector<EntityHandle>& entities) {
    if (!world.IsAtSafePoint()) return false;
    // Comes after the check for that reason.
    entities.clear();
    world.Entities().ForEachActive(
        [&](const AbilitySystemComponent& component) { entities.push_back(component.Owner()); });
    return true;
}

std::optional<GameplayAttributeDebugSnapshot> GameplayDiagnostics::TryCaptureAttribute(
    const GameplayAbilitySystemWorld& world, EntityHandle entity, GameplayAttributeId attribute) {
    const AbilitySystemComponent* component = FindCommitted(world, entity);
    // Valid ids run from 1 to the catalog's count. An id of 0 or one past the end gives an empty
    // result and never reaches the attribute set.
    if (!component || attribute.value < 1 || attribute.value > world.Catalogs().attributes.Count()) return {};
    return component->Attributes().CaptureDebug(attribute);
}

std::optional<GameplayIntegerAttributeDebugSnapshot> GameplayDiagnostics::TryCaptureIntegerAttribute(
    const GameplayAbilitySystemWorld& world, EntityHandle entity, IntegerAttributeId attribute) {
    const AbilitySystemComponent* component = FindCommitted(world, entity);
    // The integer attributes have a catalog of their own, so an id that is valid here need not be
    // valid for the other kind.
    if (!component || attribute.value < 1 || attribute.value > world.Catalogs().integerAttributes.Count())
        return {};
    return component->IntegerAttributes().CaptureDebug(attribute);
}

// Empty for every reason that FindCommitted() has. Otherwise the snapshot is complete, also for a
// dead entity, whose `operational` is false.
std::optional<GameplayEntityDebugSnapshot> GameplayDiagnostics::TryCaptureEntity(
    const GameplayAbilitySystemWorld& world, EntityHandle entity) {
    const AbilitySystemComponent* component = FindCommitted(world, entity);
    if (!component) return {};
    const GameplayCatalogSet& catalogs = world.Catalogs();
    GameplayEntityDebugSnapshot snapshot;
    snapshot.entity = entity;
    // Read once and used for all effects and tasks below, so their remaining times refer to the
    // same moment.
    snapshot.time = world.Clock().Time();
    snapshot.attributeVersion = component->Attributes().CommittedVersion();
    snapshot.resourceVersion = component->IntegerAttributes().CommittedVersion();
    snapshot.operational = component->IsOperational();
    snapshot.abilities = component->ActiveAbilityCount();
    snapshot.executions = component->ActiveExecutionCount();
    snapshot.abilitySets = component->ActiveAbilitySetCount();
    snapshot.listeners = component->Events().ActiveListenerCount();
    snapshot.cues = component->Cues().ActiveCount();
    // Takes the whole catalog in the order of the ids, not just attributes that have modifiers.
    for (std::int32_t i = 1; i <= catalogs.attributes.Count(); ++i)
        snapshot.attributes.push_back(component->Attributes().CaptureDebug(GameplayAttributeId(i)));
    for (std::int32_t i = 1; i <= catalogs.integerAttributes.Count(); ++i)
        snapshot.integers.push_back(component->IntegerAttributes().CaptureDebug(IntegerAttributeId(i)));
    component->Effects().ForEach([&](const ActiveGameplayEffect& effect) {
        snapshot.effects.push_back(CaptureEffect(effect, snapshot.time, catalogs));
    });
    snapshot.tags = CaptureTags(*component, catalogs);
    // This notice tells the reader what the lists leave out: waits from before recording began,
    // and effects that were instant or are already removed. It also says that refusals are those
    // of the whole world. It goes in first, and the tests look for it at index 0.
    snapshot.diagnostics.push_back(
        "任务仅记录启用后启动的等待；没有记录不代表没有任务。拒绝记录为 World 范围。瞬时与已移除 GE "
        "历史尚未接入。");
    world.TaskDiagnostics().CopyTo(entity, snapshot.time, snapshot.diagnostics);
    // Appends on purpose. CopyTo() of the same history empties the list first and would take away
    // the notice and the task lines.
    world.Rejections().AppendTo(snapshot.diagnostics);
    return snapshot;
}

// Always leaves at least one line: the snapshot as text, or the reason why there is none.
void GameplayDiagnostics::CaptureEntity(const GameplayAbilitySystemWorld& world, std::int32_t slotIndex,
                                        std::vector<std::string>& lines) {
    // Clears before the check, so a busy world leaves its message alone in the list. Keeping the
    // earlier text is up to the caller.
    lines.clear();
    if (!world.IsAtSafePoint()) {
        lines.push_back("World 忙碌，保留上次快照");
        return;
    }
    // The slot may be empty. A default handle then stands in and leads to the message that the
    // entity doesn't exist.
    const AbilitySystemComponent* component = world.Entities().AtSlot(slotIndex);
    if (const auto snapshot = TryCaptureEntity(world, component ? component->Owner() : EntityHandle()))
        snapshot->CopyText(lines);
    else
        lines.push_back("实体不存在或已回收");
}

// --- As text ---

namespace {

// Keeps fractions exact: a numerator of 3 over a denominator of 2 is shown as 3/2 and not rounded
// to a decimal.
std::string ValueText(const GameplayModifierValue& value) {
    if (value.IsInteger()) return std::to_string(value.GetInteger());
    return std::to_string(value.Numerator()) + "/" + std::to_string(value.Denominator());
}

// Writes a heading with base and current value, then the steps of the calculation, then an
// indented line for each modifier with the effect that owns it.
void AppendText(const GameplayAttributeDebugSnapshot& attribute, std::vector<std::string>& lines) {
    lines.push_back(Format("{0}: Base={1} Current={2}", attribute.definition.assetId, attribute.baseValue,
                           attribute.currentValue));
    // The steps are finished text from the capture and go in unchanged.
    lines.insert(lines.end(), attribute.steps.begin(), attribute.steps.end());
    for (const GameplayModifierDebugSnapshot& modifier : attribute.modifiers)
        lines.push_back(Format("  {0} {1} Priority={2} Order={3} Sequence={4} GE={5}",
                               NameOf(modifier.definition.operation), modifier.definition.magnitude,
                               modifier.definition.priority, modifier.orderKey.ToString(), modifier.sequence,
                               modifier.owner.ToString()));
}

// Like the one above, but for integers: it adds the version of the value and writes the modifiers
// through ValueText().
void AppendText(const GameplayIntegerAttributeDebugSnapshot& attribute, std::vector<std::string>& lines) {
    lines.push_back(Format("{0}: Base={1} Current={2} Version={3}", attribute.name, attribute.baseValue,
                           attribute.value, attribute.version));
    lines.insert(lines.end(), attribute.steps.begin(), attribute.steps.end());
    for (const GameplayIntegerModifier& modifier : attribute.modifiers)
        lines.push_back(Format("  {0} {1} Priority={2} Order={3}", NameOf(modifier.operation),
                               ValueText(modifier.value), modifier.priority, modifier.key.ToString()));
}

void AppendText(const GameplayEffectDebugSnapshot& effect, std::vector<std::string>& lines) {
    // An infinite effect has no meaningful time left, so ∞ takes the place of the number.
    lines.push_back(Format("{0} {1} 层数={2} 强度={3} 等级={4} 抑制={5} 剩余={6}", effect.assetId,
                           effect.handle.ToString(), effect.stackCount, effect.magnitude, effect.level,
                           effect.inhibited, effect.infinite ? "∞" : Format("{0:F3}", effect.remaining)));
    lines.push_back(Format("来源={0} StableId={1} Type={2} Provider={3}", effect.source.entity.ToString(),
                           effect.source.stableId.Text(), effect.source.sourceTypeId,
                           effect.source.providerId));
    // The details were written by DescribeEffect() during the capture, so no catalog is needed
    // here.
    lines.insert(lines.end(), effect.details.begin(), effect.details.end());
}

void AppendText(const GameplayTagDebugSnapshot& tag, std::vector<std::string>& lines) {
    lines.push_back(
        Format("Tag {0} 显式={1} 层级={2} Loose={3} GE={4} 其他/执行期={5} 免疫显式={6} 免疫层级={7}",
               tag.name, tag.explicitCount, tag.matching, tag.loose, tag.effects, tag.Other(),
               tag.immunityExplicit, tag.immunityMatching));
}

}  // namespace

// Appends to `lines` without clearing them, which CaptureEntity() does beforehand. It needs no
// world, so a stored snapshot can be written out later, even while the world is busy.
void GameplayEntityDebugSnapshot::CopyText(std::vector<std::string>& lines) const {
    lines.push_back(Format("{0} GAS时间={1:F3} Operational={2} 属性版本={3} 资源版本={4}", entity.ToString(),
                           time, operational, attributeVersion, resourceVersion));
    lines.push_back(Format("AbilitySet={0} Ability={1} Execution={2} Listener={3} Cue={4}", abilitySets,
                           abilities, executions, listeners, cues));
    // The order is fixed: attributes, integers, effects, tags. The notes, with the refusals at
    // their end, come last.
    for (const auto& attribute : attributes) AppendText(attribute, lines);
    for (const auto& attribute : integers) AppendText(attribute, lines);
    for (const auto& effect : effects) AppendText(effect, lines);
    for (const auto& tag : tags) AppendText(tag, lines);
    lines.insert(lines.end(), diagnostics.begin(), diagnostics.end());
}

}  // namespace game
