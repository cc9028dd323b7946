// What is asked about bonuses, and over which units links pass them on.

#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/unit_state/contributions/contribution_record.h"
#include "combat/unit_state/contributions/unit_host.h"
#include "engine/base/error.h"
#include "engine/base/format.h"

#include <algorithm>

namespace game {

// Gives the number as it was handed in, so a percentage reads -30 and not -0.3. An unknown handle
// and a record that is no longer live both read as 0.
float AttributeContributionService::GetSourceValue(AttributeContributionHandle handle) const {
    const Contribution* contribution = TryGet(handle);
    return contribution && IsLive(*contribution) ? contribution->value.ToApproximateFloat() : 0;
}

// The key only finds the record; its handle then goes through the overload above, so a record that
// isn't live reads as 0 here too.
float AttributeContributionService::GetSourceValue(SceneObject* owner, std::string_view sourceKey) const {
    const Contribution* contribution = TryGet(owner, sourceKey);
    return contribution ? GetSourceValue(contribution->handle) : 0;
}

// Adds up the live bonuses of one scene object by walking its list. Sums of fractions are
// approximate, since each value becomes a float first.
float AttributeContributionService::GetSourceTotal(std::int32_t objectId, EUnitProperty property,
                                                   EPropertyBonusType bonus) const {
    if (disposed_ || property == EUnitProperty::None || bonus == EPropertyBonusType::None) return 0;
    float total = 0;
    for (const Contribution* each = FirstOf(objectId); each; each = each->next)
        if (each->property == property && each->bonus == bonus && IsLive(*each))
            total += each->value.ToApproximateFloat();
    return total;
}

// Does in one walk for all properties and kinds what GetSourceTotal does for one pair. Old
// contents are cleared, and the span needs three cells for each property up to the highest one
// that has a bonus.
void AttributeContributionService::CopySourceTotals(std::int32_t objectId, std::span<float> totals) const {
    std::fill(totals.begin(), totals.end(), 0.0f);
    for (const Contribution* each = FirstOf(objectId); each; each = each->next) {
        if (!IsLive(*each)) continue;
        // Three cells for each property, one for each kind, both counted from 1. With property 4
        // and kind 2 the index is (4 - 1) * 3 + 2 - 1 = 10.
        const auto index = static_cast<std::size_t>((static_cast<int>(each->property) - 1) * 3 +
                                                    static_cast<int>(each->bonus) - 1);
        totals[index] += each->value.ToApproximateFloat();
    }
}

// A key without a record turns into the default handle, and the read then leaves nothing out.
float AttributeContributionService::ReadWithoutSource(const IUnitHost& owner, EUnitProperty property,
                                                      std::string_view sourceKey) const {
    const Contribution* contribution = TryGet(&owner.HostObject(), sourceKey);
    return ReadWithoutSource(owner, property,
                             contribution ? contribution->handle : AttributeContributionHandle());
}

// The unit knows its sources by stable id and not by handle, so the record is needed only to
// translate one into the other.
float AttributeContributionService::ReadWithoutSource(const IUnitHost& owner, EUnitProperty property,
                                                      AttributeContributionHandle handle) const {
    const UnitState* const state = owner.TryUnitState();
    // Unlike the source reads above, which answer 0, this can't go on without a unit: there is no
    // value to read.
    if (!state) ThrowInvalidOperation("属性来源目标尚未绑定UnitState。");
    const Contribution* contribution = TryGet(handle);
    return state->ReadScalarWithoutSource(property,
                                          contribution ? contribution->source->StableId() : InternedText());
}

// The limit is worked out by the unit; here the handle is only translated into the stable id of
// the source in question.
float AttributeContributionService::LimitBasePercentSource(const IUnitHost& owner, EUnitProperty property,
                                                           AttributeContributionHandle handle,
                                                           float desiredPercent, float maximum) const {
    const UnitState* const state = owner.TryUnitState();
    if (!state) ThrowInvalidOperation("属性来源目标尚未绑定UnitState。");
    const Contribution* contribution = TryGet(handle);
    return state->LimitBasePercentSource(
        property, contribution ? contribution->source->StableId() : InternedText(), desiredPercent, maximum);
}

// ---- links

void AttributeContributionService::SetLinkRoute(UnitId target, UnitId origin, std::span<const UnitId> route) {
    // Most links are direct, and no entry reads as the empty route.
    if (!route.empty())
        linkRoutesByTarget_[target].InsertOrAssign(origin, {route.begin(), route.end()});
    else if (auto* routes = linkRoutesByTarget_.Find(target))
        routes->Remove(origin);
}

// The span looks into the stored route and doesn't own it, so it must be used before that route is
// replaced or cleared.
std::span<const UnitId> AttributeContributionService::GetLinkRoute(UnitId target, UnitId origin) const {
    const auto* routes = linkRoutesByTarget_.Find(target);
    const auto* route = routes ? routes->Find(origin) : nullptr;
    return route ? std::span<const UnitId>(*route) : std::span<const UnitId>();
}

// Forgets how links reach this unit and, with includeOrigin, also how links from it reach others.
// Routes are keyed by target first, so the second part has to look at every target.
void AttributeContributionService::ClearLinkRoutes(UnitId target, bool includeOrigin) {
    linkRoutesByTarget_.Remove(target);
    if (!includeOrigin) return;
    for (auto entry = linkRoutesByTarget_.begin(); entry != linkRoutesByTarget_.end();) {
        entry->second.Remove(target);
        // Erase hands back the entry to go on with, as stepping on from an erased one would be
        // invalid. Targets left without routes go too.
        entry = entry->second.empty() ? linkRoutesByTarget_.Erase(entry) : std::next(entry);
    }
}

// Checks the records against the lists, the ids by entity and the names, and throws at the first
// mismatch. It changes nothing, so it can be called between any two steps.
void AttributeContributionService::Validate() const {
    const auto require = [](bool holds, const char* what) {
        if (!holds) ThrowInvalidOperation(Format("AttributeContributionService: {0}.", what));
    };
    std::size_t listed = 0;
    for (const auto& [objectId, first] : firstByOwner_) {
        require(first && !first->previous, "a list has no beginning");
        // Counted over all lists, so that a record missing from its list shows up below as a sum
        // that is too small.
        for (const Contribution* each = first; each; each = each->next, ++listed) {
            require(each->objectId == objectId && TryGet(each->handle) == each, "a list holds a stranger");
            require(!each->next || each->next->previous == each, "a list is torn");
        }
    }
    require(listed == contributions_.size(), "a bonus is in no list");
    std::size_t tracked = 0;
    for (const auto& [entity, ids] : byEntity_) {
        tracked += ids.size();
        require(!ids.empty() && std::is_sorted(ids.begin(), ids.end()), "an entity's ids are out of order");
    }
    std::size_t named = 0;
    for (const auto& [id, each] : contributions_) {
        // A bonus is filed under its unit and, when it comes from another one, under that one as
        // well. One of each sort makes 1 + 2 = 3 ids, and taking away 1 and 2 leaves 0. With too
        // few ids the unsigned number wraps round, which is not 0 either.
        tracked -= each->origin == each->entity ? 1 : 2;
        named += each->sourceKey.IsSet();
    }
    require(tracked == 0 && named == named_.size(), "an index holds too much");
}

}  // namespace game
