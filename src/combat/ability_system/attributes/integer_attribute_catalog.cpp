/*
 * Keeps the definitions of whole-number attributes and finds them by name or id. Registration
 * fills a name map and a list side by side until the catalog is sealed, and an id is a position in
 * that list. EvaluateDerived computes a derived value from inputs given by the caller, without a
 * set.
 */
#include "combat/ability_system/attributes/integer_attribute_catalog.h"

#include "combat/ability_system/attributes/integer_aggregation.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

namespace game {

IntegerAttributeId GameplayIntegerAttributeCatalog::Register(std::string_view name, std::int64_t minimum,
                                                             std::int64_t maximum, bool isDerived) {
    if (sealed_) engine::ThrowInvalidOperation("整数属性目录已经封存。");
    if (engine::IsBlank(name) || ids_.Contains(name))
        engine::ThrowArgument("整数属性 ID 为空或重复。", "name");
    // A derived range may leave out zero, such as 1 to 100, but it must not be reversed.
    if (maximum < minimum || (!isDerived && (minimum > 0 || maximum < 0)))
        engine::ThrowArgument("整数资源边界必须包含零，派生属性边界不能反转。");
    entries_.push_back({std::string(name), minimum, maximum, isDerived});
    // Taken after the entry was added, so ids start at 1 and Get subtracts one.
    const IntegerAttributeId id(Count());
    ids_.TryAdd(std::string(name), id);
    return id;
}

IntegerAttributeId GameplayIntegerAttributeCatalog::Resolve(std::string_view name) const {
    return ids_.At(name);
}

IntegerAttributeId GameplayIntegerAttributeCatalog::TryResolve(std::string_view name) const {
    const IntegerAttributeId* id = ids_.Find(name);
    return id ? *id : IntegerAttributeId();
}

const GameplayIntegerAttributeCatalog::Entry& GameplayIntegerAttributeCatalog::Get(
    IntegerAttributeId id) const {
    if (id.value < 1 || id.value > Count()) engine::ThrowOutOfRange("id");
    return entries_[static_cast<std::size_t>(id.value) - 1];
}

std::int64_t GameplayIntegerAttributeCatalog::EvaluateDerived(
    IntegerAttributeId id, std::int64_t baseValue, std::span<const GameplayIntegerModifier> modifiers,
    GameplayIntegerRounding rounding) const {
    const Entry& entry = Get(id);
    if (!entry.isDerived) engine::ThrowArgument("该目录项不是整数派生属性。");
    if (!IsDefined(rounding)) engine::ThrowOutOfRange("rounding");
    // Strictly ascending keys also rule out duplicates. Evaluate relies on this order when
    // overrides share a priority.
    for (std::size_t i = 0; i < modifiers.size(); ++i)
        if (!modifiers[i].key.IsStable() || (i > 0 && modifiers[i].key <= modifiers[i - 1].key))
            engine::ThrowArgument("整数来源必须按唯一稳定键升序提供。");
    return GameplayIntegerAggregation::Evaluate(baseValue, modifiers, entry.minimum, entry.maximum, rounding);
}

}  // namespace game
