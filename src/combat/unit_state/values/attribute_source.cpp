/*
 * Builds the immutable records that say where a bonus comes from and what it does to a unit's
 * attribute, and refuses bad input by throwing before a record exists. An identity boils its rule,
 * slot, owner and route down to one text key; a source puts that key together with its target,
 * attribute and operation into a key of its own. Changing a value or its inputs yields a new
 * source under the same key, while remapping to other units goes through Create again and yields a
 * new one.
 */
#include "combat/unit_state/values/attribute_source.h"

#include "engine/base/enumerators.h"
#include "engine/base/error.h"
#include "engine/base/holds.h"
#include "engine/base/text.h"

#include <cmath>
#include <limits>

namespace game {
namespace {

// "6:Attack": texts stay apart whatever they contain.
void AppendPiece(std::string& key, std::string_view text) {
    // The length marks where a text ends: "a" and "bc" give "1:a2:bc", "ab" and "c" give
    // "2:ab1:c". It counts UTF-16 units, not bytes, so another measure would change the ids of
    // texts beyond ASCII.
    key += std::to_string(Utf16Length(text));
    key += ':';
    key += text;
}

// Blank text counts as no text, so that Remap can ask IsSet() whether there is a run source.
InternedText OptionalText(std::string_view text) {
    return IsBlank(text) ? InternedText() : InternedText(text);
}

std::string BuildStableId(const AttributeSourceIdentityParts& parts) {
    std::string key;
    // Only an estimate: a longer key still comes out right, at the cost of another allocation.
    key.reserve(96 + parts.ruleId.size() + parts.instanceKey.size() + 36 * parts.route.size());
    AppendPiece(key, parts.ruleId);
    AppendPiece(key, parts.instanceKey);
    const bool isOfUnit = parts.originalUnit.IsValid();
    // The tag keeps a unit apart from a run source that is spelled the same. Rule "Test.Rule" with
    // slot "Slot" on a unit starts "9:Test.Rule4:Slot4:Unit", then comes the unit's id.
    AppendPiece(key, isOfUnit ? "Unit" : "Run");
    if (isOfUnit)
        AppendPiece(key, parts.originalUnit.ToString());
    else
        AppendPiece(key, parts.runSourceId);
    // Order counts: passed on over A then B is another identity than over B then A.
    for (const UnitId unit : parts.route) AppendPiece(key, unit.ToString());
    return key;
}

}  // namespace

// ---- AttributeSourceIdentity

AttributeSourceIdentityPtr AttributeSourceIdentity::Create(const AttributeSourceIdentityParts& parts) {
    if (IsBlank(parts.ruleId) || IsBlank(parts.instanceKey) || IsBlank(parts.contentId) ||
        IsBlank(parts.contentVersion))
        ThrowArgument("来源必须声明稳定规则、实例槽、内容身份和版本。");
    // Throws when both owners are given (true != false) and when neither is (false != true). A
    // unit with a blank run source passes.
    if (parts.originalUnit.IsValid() != IsBlank(parts.runSourceId))
        ThrowArgument("来源必须且只能属于一个原始单位或一个本局来源。");
    for (const UnitId unit : parts.route)
        if (!unit.IsValid()) ThrowArgument("转发路径包含无效单位身份。", "route");
    // The constructor is private, out of reach of make_shared, and checks nothing itself.
    return AttributeSourceIdentityPtr(new AttributeSourceIdentity(parts));
}

// Copies the route out of the caller's span, which need not outlive the call.
AttributeSourceIdentity::AttributeSourceIdentity(const AttributeSourceIdentityParts& parts)
    : route_(parts.route.begin(), parts.route.end()),
      ruleId_(parts.ruleId),
      instanceKey_(parts.instanceKey),
      originalUnit_(parts.originalUnit),
      runSourceId_(OptionalText(parts.runSourceId)),
      contentId_(parts.contentId),
      contentVersion_(parts.contentVersion),
      stableId_(BuildStableId(parts)) {}

AttributeSourceIdentityPtr AttributeSourceIdentity::Remap(
    const std::function<UnitId(UnitId)>& remapUnit,
    const std::function<std::string(const std::string&)>& remapRunSource) const {
    // Both functions are required, even though an identity has one kind of owner and calls only
    // one of them for it.
    if (!remapUnit) ThrowArgumentNull("remapUnit");
    if (!remapRunSource) ThrowArgumentNull("remapRunSource");
    const UnitId owner = originalUnit_.IsValid() ? remapUnit(originalUnit_) : UnitId();
    // Caught here to name the real cause; Create would only complain about a missing owner. Route
    // units that map to an invalid one are left for Create to refuse.
    if (originalUnit_.IsValid() && !owner.IsValid()) ThrowInvalidOperation("原始来源身份缺少重映射。");
    std::vector<UnitId> route;
    route.reserve(route_.size());
    for (const UnitId unit : route_) route.push_back(remapUnit(unit));
    // Kept in a local because the parts hold only a view of it. A blank result makes Create throw,
    // as the identity would have no owner.
    const std::string runSource = runSourceId_.IsSet() ? remapRunSource(runSourceId_.Text()) : "";
    return Create({.ruleId = ruleId_.Text(),
                   .instanceKey = instanceKey_.Text(),
                   .originalUnit = owner,
                   .runSourceId = runSource,
                   .contentId = contentId_.Text(),
                   .contentVersion = contentVersion_.Text(),
                   .route = route});
}

// ---- AttributeDependencyInput

AttributeDependencyInput::AttributeDependencyInput(UnitId unit_, InternedText attributeKey_,
                                                   std::int64_t version_, GameplayModifierValue value_)
    : unit(unit_), attributeKey(attributeKey_), version(version_), value(value_) {
    // The unit is not checked, since an input may belong to none.
    if (version < 0 || IsBlank(attributeKey.Text()) || !value.IsValid())
        ThrowArgument("派生输入缺少属性、有效版本或有限数值。");
}

// ---- UnitAttributeSource

namespace {

void CheckDependencies(const std::vector<AttributeDependencyInput>& dependencies, const char* parameter) {
    // A default-made input skips the checks of the full constructor; its blank key gives it away.
    for (const AttributeDependencyInput& input : dependencies)
        if (IsBlank(input.attributeKey.Text())) ThrowArgument("派生来源不能包含默认输入记录。", parameter);
}

void CheckParts(const UnitAttributeSourceParts& parts) {
    if (!parts.identity || !parts.target.IsValid() || IsBlank(parts.attributeKey.Text()) ||
        parts.occurrences < 1 || !parts.value.IsValid())
        ThrowArgument("属性来源缺少目标、身份、属性或有效输入。");

    const bool isKnown = Holds(kEvery<AttributeModifierOperation>, parts.operation);
    // Only Override is barred from the lowest priority; other operations may carry it.
    const bool neverWins = parts.operation == AttributeModifierOperation::Override &&
                           parts.priority == std::numeric_limits<std::int32_t>::min();
    if (!isKnown || neverWins) ThrowArgument("属性来源操作或覆盖优先级无效。");

    const auto scope = static_cast<std::int32_t>(parts.scope);
    const auto policy = static_cast<std::int32_t>(parts.savePolicy);
    // Scopes 1 to 7 are the sums of Stored 1, Field 2 and Combat 4. The default scope is 0 and
    // fails, so a caller has to choose one.
    if (scope < 1 || scope > 7 || policy < 0 || policy > 3) ThrowArgument("属性来源作用域或保存策略无效。");

    const bool isStored = parts.savePolicy == AttributeSourceSavePolicy::Unit ||
                          parts.savePolicy == AttributeSourceSavePolicy::Definition;
    // Unit and Definition need exactly Stored and Field: Unit with Field alone throws. None and
    // Run must leave Stored out: None with Field and Combat passes, None with kPermanentScope
    // throws.
    if (isStored ? parts.scope != kPermanentScope : HasAny(parts.scope, AttributeSourceScope::Stored))
        ThrowArgument("基础定义和个人永久来源必须同时适用于箱内与场上，其他来源不能作用于箱内。");
    CheckDependencies(parts.dependencies, "dependencies");
}

}  // namespace

UnitAttributeSourcePtr UnitAttributeSource::Create(UnitAttributeSourceParts parts) {
    CheckParts(parts);
    // A statement of its own, because the next one moves the parts away.
    const InternedText stableId =
        CreateStableId(parts.target, *parts.identity, parts.attributeKey, parts.operation);
    return UnitAttributeSourcePtr(new UnitAttributeSource(std::move(parts), stableId));
}

UnitAttributeSource::UnitAttributeSource(UnitAttributeSourceParts parts, InternedText stableId)
    : parts_(std::move(parts)), stableId_(stableId) {}

// In the box only the Stored bit counts and inCombat is ignored. On the field a source with Combat
// alone applies just while inCombat is true.
bool UnitAttributeSource::AppliesTo(UnitContext context, bool inCombat) const {
    if (!IsDefined(context)) ThrowOutOfRange("context");
    if (context == UnitContext::Stored) return HasAny(Scope(), AttributeSourceScope::Stored);
    return HasAny(Scope(), AttributeSourceScope::Field) ||
           (inCombat && HasAny(Scope(), AttributeSourceScope::Combat));
}

// Bypasses Create: the other parts were checked when this source was made, and neither value nor
// occurrences enters the stable id, so it is carried over.
UnitAttributeSourcePtr UnitAttributeSource::WithValue(const GameplayModifierValue& value,
                                                      std::int64_t occurrences) const {
    if (occurrences < 1 || !value.IsValid()) ThrowArgument("来源数值或次数无效。");
    UnitAttributeSourceParts parts = parts_;
    parts.value = value;
    parts.occurrences = occurrences;
    return UnitAttributeSourcePtr(new UnitAttributeSource(std::move(parts), stableId_));
}

// Replaces the whole list of inputs and keeps the occurrences. The stable id holns no inputs, so
// it stays.
UnitAttributeSourcePtr UnitAttributeSource::WithInputs(const GameplayModifierValue& value,
                                                       std::vector<AttributeDependencyInput> inputs) const {
    if (!value.IsValid()) ThrowArgument("来源数值无效。");
    CheckDependencies(inputs, "");
    UnitAttributeSourceParts parts = parts_;
    parts.value = value;
    parts.dependencies = std::move(inputs);
    return UnitAttributeSourcePtr(new UnitAttributeSource(std::move(parts), stableId_));
}

InternedText UnitAttributeSource::CreateStableId(UnitId target, const AttributeSourceIdentity& identity,
                                                 InternedText attributeKey,
                                                 AttributeModifierOperation operation) {
    // Its memory serves every call.
    static std::string key;
    // The buffer is shared by all callers without a lock, so calls must not overlap on different
    // threads.
    key.clear();
    key += target.ToString();
    AppendPiece(key, identity.StableId().Text());
    AppendPiece(key, attributeKey.Text());
    // The operation goes in as its number, so renumbering the enum changes the ids.
    AppendPiece(key, std::to_string(static_cast<std::int32_t>(operation)));
    return InternedText(key);
}

// ---- UnitAttributeBase

UnitAttributeBase::UnitAttributeBase(EUnitProperty property_, float value_, float minimum_, float maximum_,
                                     float maximumBonus_)
    : property(property_), value(value_), minimum(minimum_), maximum(maximum_), maximumBonus(maximumBonus_) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Written so that NaN fails.
    const bool isBounded = minimum < kInfinity && maximum > -kInfinity && minimum <= maximum;
    // The range test relies on the enum's order from Atk to MoveSpeed. A NaN maximumBonus is
    // refused too, which "maximumBonus < 0" would let through; infinity passes.
    if (property < EUnitProperty::Atk || property > EUnitProperty::MoveSpeed || !std::isfinite(value) ||
        !isBounded || !(maximumBonus >= 0))
        ThrowArgument("标量基础定义不能包含资源、非有限值或无效边界。");
}

}  // namespace game
