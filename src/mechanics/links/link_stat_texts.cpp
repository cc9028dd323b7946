/*
 * Turns the difference between two states of the units' numbers into rising texts. Capture fills
 * one fixed array per unit, and DetectGameplaySnapshotChanges compares the arrays from before and
 * after an update, raises the manager's event and keeps the later ones as the baseline for the
 * next call. Show takes such changes, merges them in one shared waiting list and, some frames
 * later, starts one routine per unit that words each change through Describe. While suppression is
 * on, an update only sets the baseline, so Suppress, StartFrom and the first update decide when
 * texts begin.
 */
#include "mechanics/links/link_stat_texts.h"

#include "combat/content/rules/link_effect_targets.h"
#include "combat/session/combat_session.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/registry/values.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "save/save_manager.h"

#include <cstring>

namespace game {
namespace {

using Change = LinkStatTexts::Change;
using Text = LinkStatTexts::Text;
using Values = LinkStatTexts::Values;
using enum LinkStatTexts::Slot;

constexpr double kSecondsBetweenTexts = 0.1;
// Where the links change in every frame, the texts still come.
constexpr int kMostFramesToWait = 12;
// In that time a text rises less than its own height, so each starts this much lower than the one before.
constexpr float kLineHeight = 0.25f;
// A value this close to its limit counts as having reached it.
constexpr float kCapMargin = 0.001f;

// A slot that the switch doesn't name is taken for an attribute, and its distance from
// kFirstAttribute is the index of the key: slot 4 gives index 0, slot 6 index 2. The slot must
// therefore be below kSlotCount.
std::string_view KeyOf(std::size_t slot) {
    switch (slot) {
        case kSpike: return LinkStatTexts::SpikeSnapshotKey;
        case kSpikeDamage: return LinkStatTexts::SpikeDamageSnapshotKey;
        case kSelfSpikeDamage: return LinkStatTexts::SelfSpikeDamageSnapshotKey;
        case kPhantomRecyclerAttack: return LinkStatTexts::PhantomRecyclerAttackSnapshotKey;
        case kDirectionalProjectiles: return LinkStatTexts::DirectionalProjectileSnapshotKey;
        case kLifesteal: return LinkStatTexts::LifestealSnapshotKey;
        case kBounce: return LinkStatTexts::BounceSnapshotKey;
        case kImpulse: return LinkStatTexts::ImpulseSnapshotKey;
        case kDamageNegate: return LinkStatTexts::DamageNegateSnapshotKey;
    }
    return AttributeRuntimeService::AttributeSnapshotKey(slot - kFirstAttribute);
}

// Either part is enough. The three slots that Capture always gives a stack of 1 are thus present
// for every captured unit, even at value 0.
bool IsPresent(GameplaySnapshotValue entry) {
    return entry.stack != 0 || !ApproximatelyZero(entry.value);
}

// The exact test comes first, so that equal values count as equal whatever the tolerant one makes
// of them, infinite ones included.
bool AreEqual(GameplaySnapshotValue a, GameplaySnapshotValue b) {
    return a.stack == b.stack && (a.value == b.value || Approximately(a.value, b.value));
}

// Most updates have the same units in the same order, so `likelyIndex` is tried first.
const Values& ValuesOf(const LinkStatTexts::Snapshots& snapshots, const Ref<SceneObject>& object,
                       std::size_t likelyIndex) {
    // Static, because a reference to it is returned. A unit that the snapshots don't have reads as
    // all zeros, so everything it has now counts as new.
    static constexpr Values kNone{};
    if (likelyIndex < snapshots.size() && snapshots[likelyIndex].object == object)
        return snapshots[likelyIndex].values;
    const auto found = std::ranges::find(snapshots, object, &LinkStatTexts::UnitSnapshot::object);
    return found == snapshots.end() ? kNone : found->values;
}

// A quick test of the raw bytes, stricter than AreEqual about small differences: 0 and -0 are not
// identical here. False only means that the slots have to be compared one by one.
bool AreIdentical(const Values& a, const Values& b) {
    return std::memcmp(a.data(), b.data(), sizeof(Values)) == 0;
}

// Slots whose query fails stay zero. The last one gets only its value, as Capture has set its
// stack already.
void CaptureSpikes(const SceneObject& object, Values& values) {
    std::int32_t stack = 0, damage = 0;
    if (SpikeHostQuery::TryGetState(&object, stack, damage))
        values[kSpike] = {stack, static_cast<float>(stack)};
    // Only the damage of this query is used. The stack of 1 just says that there is a linked
    // snapshot.
    if (SpikeHostQuery::TryGetLinkedSnapshot(&object, stack, damage))
        values[kSpikeDamage] = {1, static_cast<float>(damage)};
    values[kSelfSpikeDamage].value = static_cast<float>(SpikeHostQuery::GetSelfDamagePerStackBonus(&object));
}

// ---- comparing

// These three are set outside link updates, so they are compared with the last update instead.
bool ComparesWithBaseline(std::size_t slot) {
    return slot == kDirectionalProjectiles || slot == kPhantomRecyclerAttack || slot == kSelfSpikeDamage;
}

// The captured stack of these slots is always 1 and tells nothing, so the stacks are derived from
// the values: a baseline of 0 and a value of 2 now give the stacks 0 -> 1, the way back 1 -> 0.
std::optional<Change> DiffWithBaseline(std::size_t slot, float baseline, float after) {
    if (Approximately(baseline, after)) return std::nullopt;
    const auto stackOf = [slot](float value) {
        return (slot == kSelfSpikeDamage ? value > 0 : value != 0) ? 1 : 0;
    };
    Change change;
    change.OldStack = stackOf(baseline);
    change.NewStack = stackOf(after);
    change.OldAppliedValue = baseline;
    change.NewAppliedValue = after;
    // Describe words this one by its key and needs no attribute.
    if (slot == kSelfSpikeDamage) return change;
    // The other two have no wording of their own: they borrow an attribute and are described as a
    // flat addition to it.
    change.AttributeProperty =
        slot == kDirectionalProjectiles ? EUnitProperty::BulletNum : EUnitProperty::Atk;
    change.AttributeBonusType = EPropertyBonusType::AddValue;
    return change;
}

std::optional<Change> DiffSlot(SceneObject& object, std::size_t slot, GameplaySnapshotValue baseline,
                               GameplaySnapshotValue before, GameplaySnapshotValue after) {
    if (ComparesWithBaseline(slot)) return DiffWithBaseline(slot, baseline.value, after.value);
    if (AreEqual(before, after)) return std::nullopt;
    Change change;
    // Where the unit had nothing just before the update, the old side comes from the baseline.
    // With a baseline of 2, 0 before and 3 after, the change reads 2 -> 3; with 2 after, it reads
    // 2 -> 2, although before and after differ.
    change.OldStack = before.stack != 0 ? before.stack : baseline.stack;
    change.NewStack = after.stack;
    change.OldAppliedValue = ApproximatelyZero(before.value) ? baseline.value : before.value;
    change.NewAppliedValue = after.value;
    if (const auto* entity = object.TryGet<EntityWithData>(); entity && entity->AttributeRuntime())
        entity->AttributeRuntime()->TryResolveAttributeSnapshotKey(KeyOf(slot), change.AttributeProperty,
                                                                   change.AttributeBonusType);
    return change;
}

// ---- wording

std::string Label(std::string_view key) {
    return LocalizationKit::GetLocalizedText("FloatingText", key);
}

// Without its sign, and without zeros at the end.
std::string Digits(float value, float stepsPerOne) {
    // Rounds to whole steps first: with 10 steps per one, 1.26 becomes 12.6, then 13, then "1.3".
    // With 100 steps two decimals are kept.
    return Format("{0:0.##}", RoundHalfToEven(std::abs(value) * stepsPerOne) / stepsPerOne);
}

// Only a minus is written here, the caller adds the plus. A percent bonus of -12.5 gives "-12.5%",
// a flat 3 gives "3".
std::string FormatAttributeFloatingValue(EPropertyBonusType bonusType, float value, bool forcePercent) {
    const bool isPercent = forcePercent || bonusType == EPropertyBonusType::Percent;
    return (value < 0 ? "-" : "") + Digits(value, 100) + (isPercent ? "%" : "");
}

// The sign and the colour both follow `change`, so `amount` has to come without a sign: a change
// of -2 with the amount "2" ends in "-2" and is no buff. A change of about zero has no text.
std::optional<Text> Signed(const std::string& label, float change, const std::string& amount,
                           const char* gap = " ") {
    if (ApproximatelyZero(change)) return std::nullopt;
    return Text{label + gap + (change > 0 ? "+" : "-") + amount, change > 0};
}

std::optional<Text> Counted(std::string_view key, std::int32_t change, const char* gap = " ") {
    return Signed(Label(key), static_cast<float>(change), std::to_string(AbsoluteValue(change)), gap);
}

bool IsOneOf(EUnitProperty property, std::initializer_list<EUnitProperty> list) {
    return std::ranges::count(list, property) > 0;
}

// `tower` is null for a unit that is no tower; then only the first list applies.
bool IsShown(const TowerBase* tower, EUnitProperty property) {
    using enum EUnitProperty;
    // The impulse has a key of its own; the others are too fine a detail to announce.
    if (IsOneOf(property, {None, BulletImpulseStrenth, BulletSplitAngle, RandomBulletSplitAngle, ClipCapacity,
                           LoadDuration}))
        return false;
    // Changes to a wall's shooting numbers are not announced.
    if (tower && tower->IsWall())
        return !IsOneOf(property, {Atk, AttackSpeed, AttackRange, BulletNum, BulletSpeed,
                                   BulletPenetrationNum, TargetNumToAttack, CriHitRate, CriHitDamage});
    return property != TargetNumToAttack || !tower || !LinkEffectTargetRules::SendsWaves(tower->ContentId());
}

// Reads the tower's value at the time of wording, not the one in the change. If the limit were 10,
// 9.999 would count as reached. The caller asks only for increases, so a loss at the limit still
// gets its text.
bool ShouldSuppressCappedStatIncrease(const TowerBase* tower, EUnitProperty property) {
    if (!tower || !tower->UnitState()) return false;
    if (property == EUnitProperty::AttackSpeed)
        return tower->ReadPropertyValue(property) >= TowerStatLimits::MaxAttackSpeed - kCapMargin;
    return property == EUnitProperty::AttackRange &&
           tower->ReadPropertyValue(property) >= TowerStatLimits::MaxAttackRange - kCapMargin;
}

std::optional<Text> DescribeAttribute(const Change& change, const TowerBase* tower) {
    const EUnitProperty property = change.AttributeProperty;
    if (change.AttributeBonusType == EPropertyBonusType::None || !IsShown(tower, property))
        return std::nullopt;
    // Changed below where the difference alone would say nothing, or is in another unit than the
    // text.
    float delta = change.DeltaValue();
    if (change.NewStack > change.OldStack || delta > 0) {
        if (delta > 0 && ShouldSuppressCappedStatIncrease(tower, property)) return std::nullopt;
    } else {
        // The last stack is gone but the value hasn't moved, so the whole old value is told as
        // lost: stacks 1 -> 0 with 5 -> 5 make -5.
        if (ApproximatelyZero(delta) && change.NewStack == 0 && change.OldStack >= 1)
            delta = -change.OldAppliedValue;
        GameLog::LogFormat("[GEChanged]{0}{1}{2}", EnumName(property), ToInt32(delta),
                           change.AttributeBonusType == EPropertyBonusType::Percent ? "%" : "");
    }
    // This bonus is a fraction while its text is a percentage: 0.5 is shown as "+50%". It is
    // scaled after the log line, which has the raw number.
    if (property == EUnitProperty::CriHitDamage) delta *= 100;
    // Has to come after the branches above, since the second one may turn a zero into a loss.
    if (ApproximatelyZero(delta)) return std::nullopt;
    const bool forcePercent = IsOneOf(property, {EUnitProperty::CriHitRate, EUnitProperty::CriHitDamage});
    return Text{Label(EnumName(property)) + (delta > 0 ? " +" : " ") +
                    FormatAttributeFloatingValue(change.AttributeBonusType, delta, forcePercent),
                delta > 0};
}

// False when the change has no text.
bool ProcessGameplaySnapshotChange(const Change& change, int line) {
    auto* texts = FloatingTextManager::TryGetExisting();
    const std::optional<Text> text = LinkStatTexts::Describe(change);
    if (!texts || !text) return false;
    const Vector3 position =
        change.UnitObject->Transform().Position() - Vector3(0, kLineHeight * static_cast<float>(line));
    if (text->isBuff)
        texts->ShowStatBuffChange(position, text->text);
    else
        texts->ShowStatDebuffChange(position, text->text);
    return true;
}

// Takes the list by value, because the routine goes on after its caller has returned. All changes
// must belong to one unit.
Routine ShowInTurn(std::vector<Change> changes) {
    int line = 0;
    for (const Change& change : changes) {
        // Checked anew for each change, as the unit may be destroyed during a delay. The rest is
        // about the same unit, so the routine ends.
        if (!change.UnitObject) co_return;
        // Only a text that was shown takes up a line, so changes without one leave no gap.
        if (ProcessGameplaySnapshotChange(change, line)) ++line;
        if (&change != &changes.back()) co_await Delay(kSecondsBetweenTexts);
    }
}

// False also when there is no place holder, so Show doesn't wait for one.
bool IsProductOnItsWay() {
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    return hand && hand->IsProductOnItsWay();
}

}  // namespace

std::string LinkManager::GameplaySnapshotChange::ToString() const {
    return Format("{0}:{1} {2} -> {3}", UnitObject ? UnitObject->Name() : "(null)", SnapshotId, OldStack,
                  NewStack);
}

// Numbers whose source the unit lacks stay zero, so an object without unit data can be captured
// too. The order of the steps doesn't matter, as each writes its own slots.
Values LinkStatTexts::Capture(SceneObject& object) const {
    Values values{};
    const auto* entity = object.TryGet<EntityWithData>();
    values[kSelfSpikeDamage].stack = 1;
    // Few units have spikes, and one look-up spares the others three.
    if (entity && entity->Services() && entity->Services()->Spikes()->TryGet(&object))
        CaptureSpikes(object, values);
    // Without an active session the contribution is 0, and the stack is 1 all the same.
    const CombatSession* session = manager_.GameplaySession();
    values[kPhantomRecyclerAttack] = {
        1, session && session->Active()
               ? session->DynamicGenes()->GetPhantomRecyclerAttackContribution(&object)
               : 0};
    values[kDirectionalProjectiles].stack = 1;

    // The service writes straight into the attribute part of the array. Its order there has to be
    // that of AttributeSnapshotKey, as KeyOf names the slots by it.
    if (entity && entity->AttributeRuntime())
        entity->AttributeRuntime()->AppendAttributeSnapshots(
            entity,
            std::span(values).subspan<kFirstAttribute, AttributeRuntimeService::kAttributeKeyCount>());
    // What the gene adds is found by reading the number with and without its rule: 5 with it and 3
    // without it make 2.
    const UnitState* state = entity ? entity->UnitState() : nullptr;
    if (state && state->Definition().SupportsProperty(EUnitProperty::BulletNum))
        values[kDirectionalProjectiles].value =
            state->ReadScalar(EUnitProperty::BulletNum) -
            state->ReadScalarWithoutRule(EUnitProperty::BulletNum, "Gene.DirectionalProjectiles");
    if (entity && entity->Tooltip()) {
        const auto shot = entity->Tooltip()->ReadGameplayTooltip(&object);
        values[kLifesteal] = {shot.Lifesteal, static_cast<float>(shot.Lifesteal)};
        values[kBounce] = {shot.Bounce, static_cast<float>(shot.Bounce)};
        values[kImpulse] = {shot.Impulse > 0 ? 1 : 0, shot.Impulse};
    }
    // The first chance is already in percent and the second is a fraction: 15 and 0.1 make 25.
    // They are simply added up.
    const float negatePercent = DamageNegationRules::GetDamageNegateChance(&object) +
                                DamageNegationRules::GetSandbagChance(&object) * 100;
    values[kDamageNegate] = {negatePercent > 0 ? 1 : 0, negatePercent};
    return values;
}

// Destroyed units are left out, so an index here may differ from the one in `objects` or in
// another snapshot. ValuesOf checks the unit for that reason.
LinkStatTexts::Snapshots LinkStatTexts::CaptureGameplaySnapshots(
    std::span<const Ref<SceneObject>> objects) const {
    Snapshots snapshots;
    snapshots.reserve(objects.size());
    for (const Ref<SceneObject>& object : objects)
        if (object) snapshots.push_back({object, Capture(*object)});
    return snapshots;
}

// The order counts: the same units in another order are not equal. The tolerant comparison runs
// only where the bytes differ.
bool LinkStatTexts::AreGameplaySnapshotsEqual(const Snapshots& a, const Snapshots& b) {
    return std::ranges::equal(a, b, [](const UnitSnapshot& left, const UnitSnapshot& right) {
        return left.object == right.object && (AreIdentical(left.values, right.values) ||
                                               std::ranges::equal(left.values, right.values, AreEqual));
    });
}

// Goes by the units in `after`, so one that was there only before yields no change.
std::vector<Change> LinkStatTexts::DiffGameplaySnapshots(const Snapshots& baseline, const Snapshots& before,
                                                         const Snapshots& after) {
    std::vector<Change> changes;
    for (std::size_t index = 0; index < after.size(); ++index) {
        const auto& [object, now] = after[index];
        if (!object) continue;
        const Values& last = ValuesOf(baseline, object, index);
        const Values& earlier = ValuesOf(before, object, index);
        // Both have to match, because some slots are compared with the baseline and the others
        // with `before`.
        if (AreIdentical(earlier, now) && AreIdentical(last, now)) continue;
        // The numbers that the unit already had come first, then its new ones.
        for (const bool hadIt : {true, false})
            for (std::size_t slot = 0; slot < kSlotCount; ++slot) {
                if (IsPresent(earlier[slot]) != hadIt) continue;
                std::optional<Change> change = DiffSlot(*object, slot, last[slot], earlier[slot], now[slot]);
                if (!change) continue;
                change->Unit = object->TryGet<GridUnit>();
                change->UnitObject = object;
                change->SnapshotId = KeyOf(slot);
                changes.push_back(std::move(*change));
            }
    }
    return changes;
}

// Compares first and moves the baseline afterwards, as the comparison needs the old one.
void LinkStatTexts::DetectGameplaySnapshotChanges(const Snapshots& before, Snapshots after) {
    try {
        const bool isReloading = SaveManager::IsRunBeingRestored();
        // During a restore the flag isn't even read, so it stays set for the first update after
        // it. Otherwise that update uses it up without raising anything.
        if (!isReloading && !std::exchange(suppressGameplayFloatingText_, false)) {
            std::vector<Change> changes = DiffGameplaySnapshots(previousGameplaySnapshots_, before, after);
            // A unit can still exist as an object and no longer be alive; its changes are dropped.
            std::erase_if(changes, [](const Change& change) {
                return !LinkManager::IsUnitAlive(change.UnitObject.Get());
            });
            if (!changes.empty()) manager_.OnGameplaySnapshotChanged.Raise(changes);
        }
        // Also done when nothing was raised, so the next update doesn't tell of what was passed
        // over. If something above throws, the old baseline stays.
        previousGameplaySnapshots_ = std::move(after);
    } catch (...) {
        GameLog::LogErrorFormat("LinkManager: gameplay snapshot compare failed: {0}",
                                DescribeFailure(std::current_exception()));
    }
}

// Drops the waiting changes too. A Show that is still waiting then finds an empty list, but texts
// whose routine has already started go on.
void LinkStatTexts::Suppress() {
    previousGameplaySnapshots_.clear();
    waiting_.clear();
    suppressGameplayFloatingText_ = true;
}

// Unlike the first update after Suppress, this lifts the suppression at once, so the very next
// update can show texts.
void LinkStatTexts::StartFrom(Snapshots baseline) {
    previousGameplaySnapshots_ = std::move(baseline);
    suppressGameplayFloatingText_ = false;
}

// Replaces the entries of these units and leaves the others alone. A replaced entry moves to the
// end, after which ValuesOf may have to search for it.
void LinkStatTexts::Rebaseline(const Snapshots& units) {
    for (const UnitSnapshot& unit : units) {
        std::erase_if(previousGameplaySnapshots_,
                      [&](const UnitSnapshot& known) { return known.object == unit.object; });
        previousGameplaySnapshots_.push_back(unit);
    }
}

// Merges by unit and key, so the list holds one change for each number of a unit.
void LinkStatTexts::Collect(std::vector<Change> changes) {
    ++collected_;
    // The frame of the oldest waiting change; later additions don't move it, which is what limits
    // the wait in Show.
    if (waiting_.empty()) waitingSinceFrame_ = manager_.Clock().Frame();
    for (Change& change : changes) {
        const auto known = std::ranges::find_if(waiting_, [&](const Change& earlier) {
            return earlier.UnitObject == change.UnitObject && earlier.SnapshotId == change.SnapshotId;
        });
        if (known == waiting_.end()) {
            waiting_.push_back(std::move(change));
        } else {
            // The old side stays that of the first change: 2 -> 3 followed by 3 -> 5 is told as 2
            // -> 5.
            known->NewStack = change.NewStack;
            known->NewAppliedValue = change.NewAppliedValue;
        }
    }
}

// Only the new side is read again. Changes whose key is no attribute find no slot in the loop and
// keep what Collect gave them.
void LinkStatTexts::UpdateWaiting() {
    for (Change& change : waiting_) {
        if (!change.UnitObject) continue;
        const Values now = Capture(*change.UnitObject);
        for (std::size_t slot = kFirstAttribute; slot < kDirectionalProjectiles; ++slot) {
            if (change.SnapshotId != KeyOf(slot)) continue;
            change.NewStack = now[slot].stack;
            change.NewAppliedValue = now[slot].value;
        }
    }
}

Routine LinkStatTexts::Show(std::vector<Change> changes) {
    Collect(std::move(changes));
    // The number of this call's own addition. If the count has moved on after the wait, a later
    // call will show the shared list and this one ends, unless the oldest change has already
    // waited kMostFramesToWait frames.
    const int mine = collected_;
    // A combination takes its ingredients off the board before the product stands there. The guns beside it
    // would be said to lose what they have and win it back.
    do {
        co_await NextFrame();
    } while (IsProductOnItsWay());
    // Whoever has added something since tells of all.
    if (mine != collected_ && manager_.Clock().Frame() - waitingSinceFrame_ < kMostFramesToWait) co_return;
    OrderedMap<Ref<SceneObject>, std::vector<Change>> byUnit;
    // The list is emptied before anything is shown, so another call that wakes up later doesn't
    // show the same changes again. Those of destroyed units are dropped.
    for (Change& change : std::exchange(waiting_, {}))
        if (change.UnitObject) byUnit[change.UnitObject].push_back(std::move(change));
    // One routine per unit: the texts of different units rise side by side, those of one unit in
    // turn.
    for (auto& [object, ofUnit] : byUnit) manager_.StartRoutine(ShowInTurn(std::move(ofUnit)));
}

// Picks the wording by key. Everything without a case of its own goes to DescribeAttribute, the
// directional projectiles and the phantom recycler's attack included.
std::optional<Text> LinkStatTexts::Describe(const Change& change) {
    if (!change.UnitObject) return std::nullopt;
    const auto* tower = change.UnitObject->TryGet<TowerBase>();
    if (tower && tower->IsBasement()) return std::nullopt;
    const auto is = [&](std::size_t slot) { return change.SnapshotId == KeyOf(slot); };
    const float delta = change.DeltaValue();
    // Counts stacks, while the other cases go by the applied value.
    if (is(kSpike)) return Counted("Spike", change.NewStack - change.OldStack);
    if (is(kSpikeDamage) || is(kSelfSpikeDamage)) return Counted("SpikeDmg", ToInt32(delta));
    if (!is(kLifesteal) && !is(kBounce) && !is(kImpulse) && !is(kDamageNegate))
        return DescribeAttribute(change, tower);

    // From here on it is about shots and damage negation, which are not announced for walls.
    // Spikes were handled above, so walls do get those texts.
    if (tower && tower->IsWall()) return std::nullopt;
    if (is(kLifesteal)) return Counted("Lifesteal", RoundToInt(delta));
    if (is(kBounce)) return Counted("ReboundNum", RoundToInt(delta), "");
    if (is(kDamageNegate)) return Signed(Label("DmgImmune"), delta, Digits(delta, 10) + "%");
    // Uses the label of the attribute that IsShown holds back, so the impulse is told once, and
    // for towers only.
    return tower ? Signed(Label("BulletImpulseStrenth"), delta, Digits(delta, 10)) : std::nullopt;
}

}  // namespace game
