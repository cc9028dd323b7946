/*
 * Validates attribute definitions and a unit's limits when they are built, and gives definitions
 * their ids. Ids count from 1 in order of registration and are the position in the list plus one.
 * Callers turn an asset id into such an id with Resolve and reach the definition by it with Get;
 * once the catalog is sealed, Register throws.
 */
#include "combat/ability_system/attributes/attribute_catalog.h"

#include "combat/ability_system/attributes/attribute_debug.h"
#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/text.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace game {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

GameplayAttributeDefinition::GameplayAttributeDefinition(std::string assetId_, float minimum_, float maximum_,
                                                         bool percentAffectsBaseOnly_,
                                                         float minimumPercentFactor_,
                                                         bool negativeBasePercentUsesReciprocal_)
    : assetId(std::move(assetId_)),
      minimum(minimum_),
      maximum(maximum_),
      percentAffectsBaseOnly(percentAffectsBaseOnly_),
      minimumPercentFactor(minimumPercentFactor_),
      negativeBasePercentUsesReciprocal(negativeBasePercentUsesReciprocal_) {
    if (engine::IsBlank(assetId)) engine::ThrowArgument("Attribute AssetId 不能为空。", "assetId");
    if (minimum > maximum) engine::ThrowArgument("Attribute 最小值不能大于最大值。", "minimum");
}

// Building limits from values is what switches Apply on; while isConfigured is false, it returns
// its input untouched.
GameplayAttributeLimits::GameplayAttributeLimits(float minimum_, float maximum_, float bonusBase_,
                                                 float maximumBonus_)
    : isConfigured(true),
      minimum(minimum_),
      maximum(maximum_),
      bonusBase(bonusBase_),
      maximumBonus(maximumBonus_) {
    // Written so that NaN fails everywhere.
    const bool isRange = minimum <= maximum && maximum > -kInfinity && minimum < kInfinity;
    // An infinite maximumBonus passes and means no cap on the bonus. One side of the range may be
    // infinite, or both, but not a range that lies wholly at one infinity.
    if (!isRange || !std::isfinite(bonusBase) || !(maximumBonus >= 0))
        engine::ThrowArgument("单位属性边界无效。");
}

float GameplayAttributeLimits::Apply(float value, GameplayAttributeDebugSnapshot* debug) const {
    if (!isConfigured) return value;
    // With range 0 to 100, base 40 and bonus 25, a value of 80 becomes 65. The upper bound is
    // applied last and wins: with minimum 50, base 10 and bonus 20, the result is 30.
    const float result = std::min(std::max(value, minimum), std::min(maximum, bonusBase + maximumBonus));
    // The steps only describe the result; it is the same with or without a snapshot.
    if (debug) {
        debug->steps.push_back(
            engine::Format("单位静态限幅 [{0}, {1}]；限幅前 {2}", minimum, maximum, value));
        if (maximumBonus < kInfinity)
            debug->steps.push_back(engine::Format("额外加成：{0} - 定义基础 {1} = {2}；额外加成上限 {3}",
                                                  value, bonusBase, value - bonusBase, maximumBonus));
        debug->steps.push_back(engine::Format("单位最终值 → {0}", result));
    }
    return result;
}

GameplayAttributeId GameplayAttributeCatalog::Register(GameplayAttributeDefinition definition) {
    if (sealed_) engine::ThrowInvalidOperation("GameplayAttributeCatalog 已封存。");
    const GameplayAttributeId id(Count() + 1);
    // Added before the list grows, so a duplicate throws with the list unchanged and ids stay in
    // step with positions.
    if (!idsByAssetId_.TryAdd(definition.assetId, id))
        engine::ThrowInvalidOperation("重复的 Attribute AssetId：" + definition.assetId);
    // Moved only now, as the key and the error text above still read the asset id.
    definitions_.push_back(std::move(definition));
    return id;
}

const GameplayAttributeDefinition& GameplayAttributeCatalog::Get(GameplayAttributeId id) const {
    // Zero and negative ids are refused too, so the subtraction below can't wrap round.
    if (id.value < 1 || id.value > Count()) engine::ThrowOutOfRange("id");
    return definitions_[static_cast<std::size_t>(id.value) - 1];
}

GameplayAttributeId GameplayAttributeCatalog::Resolve(std::string_view assetId) const {
    if (const GameplayAttributeId* id = idsByAssetId_.Find(assetId)) return *id;
    throw engine::Error(engine::ErrorKind::KeyNotFound, "Attribute 未注册：" + std::string(assetId));
}

}  // namespace game
