/*
 * Tests a tag container against three id lists. Each constructor passes its lists through
 * CopyAndNormalize, so the stored ones are sorted, free of duplicates and free of invalid ids.
 * Matches then only asks the container's HasTag, which is why a child tag satisfies a demand for
 * its parent.
 */
#include "combat/ability_system/tags/tag_query.h"

#include "combat/ability_system/tags/tag_catalog.h"
#include "combat/ability_system/tags/tag_container.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {

GameplayTagQuery::GameplayTagQuery(std::span<const GameplayTagId> all, std::span<const GameplayTagId> any,
                                   std::span<const GameplayTagId> none)
    : all_(CopyAndNormalize(all)), any_(CopyAndNormalize(any)), none_(CopyAndNormalize(none)) {}

GameplayTagQuery::GameplayTagQuery(std::initializer_list<GameplayTagId> all,
                                   std::initializer_list<GameplayTagId> any,
                                   std::initializer_list<GameplayTagId> none)
    : GameplayTagQuery(std::span(all.begin(), all.size()), std::span(any.begin(), any.size()),
                       std::span(none.begin(), none.size())) {}

const GameplayTagQuery& GameplayTagQuery::Empty() {
    // Built on the first call and shared by all callers from then on.
    static const GameplayTagQuery empty;
    return empty;
}

std::vector<GameplayTagId> GameplayTagQuery::CopyAndNormalize(std::span<const GameplayTagId> tags) {
    std::vector<GameplayTagId> copy(tags.begin(), tags.end());
    // Sorting comes first for two reasons: the check below looks only at the front, where an
    // invalid id lands, and std::unique drops only equal neighbours. Ids 3, 3, 2 become 2, 3.
    std::sort(copy.begin(), copy.end());
    if (!copy.empty() && !copy.front().IsValid())
        engine::ThrowArgument("GameplayTagQuery 不能包含无效标签。");
    copy.erase(std::unique(copy.begin(), copy.end()), copy.end());
    return copy;
}

bool GameplayTagQuery::Matches(const GameplayTagContainer& container) const {
    const auto has = [&](GameplayTagId tag) { return container.HasTag(tag); };
    // An empty "any" list has to be let through explicitly, because any_of is false for an empty
    // range, while all_of and none_of are true for one.
    return std::all_of(all_.begin(), all_.end(), has) &&
           (any_.empty() || std::any_of(any_.begin(), any_.end(), has)) &&
           std::none_of(none_.begin(), none_.end(), has);
}

void GameplayTagQuery::Validate(const GameplayTagCatalog& catalog) const {
    for (const auto* tags : {&all_, &any_, &none_})
        for (const GameplayTagId tag : *tags) catalog.ValidateId(tag);
}

void GameplayTagQuery::CopyDebugDescription(std::string_view label, const GameplayTagCatalog& catalog,
                                            std::vector<std::string>& lines) const {
    const std::string start(label);
    // No return is needed: with three empty lists the loops below add nothing.
    if (IsEmpty()) lines.push_back(start + "：空查询");
    const auto add = [&](const char* kind, const std::vector<GameplayTagId>& tags) {
        for (const GameplayTagId tag : tags) lines.push_back(start + kind + catalog.GetName(tag));
    };
    add(" All ", all_);
    add(" Any ", any_);
    add(" None ", none_);
}

}  // namespace game
