/*
 * Gives typed access to the facts remembered about a unit, while the derived class owns the
 * storage. Reads go through Metadata(); writes go through two virtual functions, SetProgress for
 * records by kind and SetMechanismValue for values by key. The named getters and setters are thin
 * pairs over these two paths: flags are stored as 0 or 1, counters are narrowed to 32 bits on
 * reading, and fractional values come back as floats. No data is held here, so what a getter
 * returns after a setter depends on the derived class showing the write in its metadata.
 */
#pragma once

#include "combat/unit_state/persistence/mechanism_key.h"
#include "combat/unit_state/persistence/persistence_metadata.h"

#include <cstdint>

namespace game {

// What items, genes and towers remember about one unit, each under its own name: a base of UnitState. Numbers
// beyond 32 bits, which only a saved file can hold, are overflow errors.
class UnitFacts {
public:
    // The text inside a key is what lookups compare, so a value stored under an old text is no
    // longer found once that text changes.
    static const GrowthKey PersistentBonusWeightKey, MetaUniversalTagKey, LanolinVialBonusArmorKey,
        ManablightBonusPoisonStackKey, ManafireTNTBonusDamageKey, IcePiercerFrozenDamageBonusPercentKey,
        ShadowBellDurationGrowthBonusKey, PhantomRecyclerAttackGrowthBonusKey;
    static const NoteKey MetaCriticalShieldDurationKey, BouquetSeedRemainderKey;
    static const CoatingNoteKey DiamondCoatingHealthInputKey;
    // A rule whose bonuses are kept as sources.
    static constexpr const char* CriticalGrowthRule = "Growth.CriticalDamage";

    virtual ~UnitFacts() = default;

    // The stored value; when there is none, −1 for the rounds of the mechanical seed and 0 for the others.
    std::int64_t GetProgress(UnitProgressKind kind) const;
    // A derived class that overrides the other SetProgress hides this overload for calls through
    // its own type, unless it brings it in with a using declaration.
    void SetProgress(UnitProgressKind kind, std::int64_t value) {
        SetProgress(UnitProgressRecord(kind, value));
    }
    // Flags and counters are all written through this one function, so an override sees each
    // change of progress made by the setters below.
    virtual void SetProgress(const UnitProgressRecord& progress) = 0;

    // Values without a source; 0 when there is none.
    std::int64_t GetPersistentMechanismInteger(std::string_view key) const;
    // Goes through an approximate conversion, so compare the result with a tolerance and not for
    // equality.
    float GetPersistentMechanismFloat(std::string_view key) const;
    // The setters in this class pass no source, which puts their values where the getters by key
    // look. The default for source belongs to the static type of the call: an override that
    // declares another default doesn't change calls made through UnitFacts.
    virtual void SetMechanismValue(const MechanismKey& key, const GameplayModifierValue& value,
                                   const AttributeSourceIdentityPtr& source = nullptr) = 0;

    // The maximum health that the diamond coating found when it was put on. Reading it before is an error.
    std::int64_t DiamondCoatingHealthInput() const;
    // Zero is accepted, a negative value throws.
    void SetDiamondCoatingHealthInput(std::int64_t value);

    // The three flags here share the progress records with the counters. Setting one to false
    // writes a 0, which reads the same as no record.
    bool PhoenixAshRevivedUsed() const { return IsMarked(UnitProgressKind::PhoenixAshRevivalUsed); }
    void SetPhoenixAshRevivedUsed(bool value) { Mark(UnitProgressKind::PhoenixAshRevivalUsed, value); }
    bool CementBucketLocked() const { return IsMarked(UnitProgressKind::CementBucketLocked); }
    void SetCementBucketLocked(bool value) { Mark(UnitProgressKind::CementBucketLocked, value); }
    bool MetaCriticalShieldUsed() const { return IsMarked(UnitProgressKind::MetaCriticalShieldUsed); }
    void SetMetaCriticalShieldUsed(bool value) { Mark(UnitProgressKind::MetaCriticalShieldUsed, value); }

    // The counters from here on take and return whole totals, not increments: to go from 3 to 4,
    // read 3 and set 4. The setters check no range, so limits and resets are up to the caller.
    std::int32_t ScrapClaimTriggerCount() const { return Count(UnitProgressKind::ScrapClaimTriggerCount); }
    void SetScrapClaimTriggerCount(std::int32_t value) {
        SetProgress(UnitProgressKind::ScrapClaimTriggerCount, value);
    }
    std::int32_t LanolinVialSheepKillProgress() const {
        return Count(UnitProgressKind::LanolinVialSheepKillProgress);
    }
    void SetLanolinVialSheepKillProgress(std::int32_t value) {
        SetProgress(UnitProgressKind::LanolinVialSheepKillProgress, value);
    }
    std::int32_t ManablightAccumulatedMana() const {
        return Count(UnitProgressKind::ManablightAccumulatedMana);
    }
    void SetManablightAccumulatedMana(std::int32_t value) {
        SetProgress(UnitProgressKind::ManablightAccumulatedMana, value);
    }
    std::int32_t ManafireTNTAccumulatedMana() const {
        return Count(UnitProgressKind::ManafireTntAccumulatedMana);
    }
    void SetManafireTNTAccumulatedMana(std::int32_t value) {
        SetProgress(UnitProgressKind::ManafireTntAccumulatedMana, value);
    }
    std::int32_t IcePiercerFrozenKillProgress() const {
        return Count(UnitProgressKind::IcePiercerFrozenKillProgress);
    }
    void SetIcePiercerFrozenKillProgress(std::int32_t value) {
        SetProgress(UnitProgressKind::IcePiercerFrozenKillProgress, value);
    }
    // −1: not placed yet.
    std::int32_t MechanicalSeedPlacedRoundCount() const {
        return Count(UnitProgressKind::MechanicalSeedPlacedRoundCount);
    }
    // A stored −1 reads the same as no record, so setting −1 marks the seed as not placed.
    void SetMechanicalSeedPlacedRoundCount(std::int32_t value) {
        SetProgress(UnitProgressKind::MechanicalSeedPlacedRoundCount, value);
    }
    std::int32_t BloodPactAbsorbedRageStacks() const {
        return Count(UnitProgressKind::BloodPactAbsorbedRageStacks);
    }
    void SetBloodPactAbsorbedRageStacks(std::int32_t value) {
        SetProgress(UnitProgressKind::BloodPactAbsorbedRageStacks, value);
    }
    std::int32_t ShadowBellAccumulatedMana() const {
        return Count(UnitProgressKind::ShadowBellAccumulatedMana);
    }
    void SetShadowBellAccumulatedMana(std::int32_t value) {
        SetProgress(UnitProgressKind::ShadowBellAccumulatedMana, value);
    }

    // Any number other than 0 counts as true, and a missing value as false.
    bool MetaUniversalTag() const { return GetPersistentMechanismInteger(MetaUniversalTagKey) != 0; }
    void SetMetaUniversalTag(bool value) { SetMechanismValue(MetaUniversalTagKey, value ? 1 : 0); }
    // In seconds.
    float MetaCriticalShieldDuration() const {
        return GetPersistentMechanismFloat(MetaCriticalShieldDurationKey);
    }
    void SetMetaCriticalShieldDuration(float value) {
        SetMechanismValue(MetaCriticalShieldDurationKey, value);
    }
    // Reads 0 while nothing is stored, so test it before dividing by it.
    std::int32_t NightMarketGrowthRoundInterval() const { return Number(kNightMarketInterval); }
    void SetNightMarketGrowthRoundInterval(std::int32_t value) {
        SetMechanismValue(kNightMarketInterval, value);
    }
    std::int32_t NightMarketGrowthPerInterval() const { return Number(kNightMarketGrowth); }
    void SetNightMarketGrowthPerInterval(std::int32_t value) { SetMechanismValue(kNightMarketGrowth, value); }
    std::int32_t NightMarketPendingRoundCount() const { return Number(kNightMarketPending); }
    void SetNightMarketPendingRoundCount(std::int32_t value) {
        SetMechanismValue(kNightMarketPending, value);
    }
    // −1: none yet.
    std::int32_t NightMarketLastObservedRound() const;
    // Round 0 can be stored and stays distinct from no round at all; a stored −1 can't be told
    // from a missing value.
    void SetNightMarketLastObservedRound(std::int32_t value) {
        SetMechanismValue(kNightMarketLastRound, value);
    }
    // Kept under a key of its own, apart from the greater stacks below: changing one leaves the
    // other as it was.
    std::int32_t RetainedRageStacks() const { return Number(kRetainedRage); }
    void SetRetainedRageStacks(std::int32_t value) { SetMechanismValue(kRetainedRage, value); }
    std::int32_t RetainedGreaterRageStacks() const { return Number(kRetainedGreaterRage); }
    void SetRetainedGreaterRageStacks(std::int32_t value) { SetMechanismValue(kRetainedGreaterRage, value); }
    // Reads the value stored without a source. Unlike PersistentBonusWeight, it doesn't add up
    // entries of several sources.
    std::int32_t LanolinVialBonusArmor() const { return Number(LanolinVialBonusArmorKey); }
    void SetLanolinVialBonusArmor(std::int32_t value) { SetMechanismValue(LanolinVialBonusArmorKey, value); }
    std::int32_t ManablightBonusPoisonStack() const { return Number(ManablightBonusPoisonStackKey); }
    void SetManablightBonusPoisonStack(std::int32_t value) {
        SetMechanismValue(ManablightBonusPoisonStackKey, value);
    }
    std::int32_t ManafireTNTBonusDamage() const { return Number(ManafireTNTBonusDamageKey); }
    void SetManafireTNTBonusDamage(std::int32_t value) {
        SetMechanismValue(ManafireTNTBonusDamageKey, value);
    }
    // Stays a float, since Number would read it as an integer.
    float IcePiercerFrozenDamageBonusPercent() const {
        return GetPersistentMechanismFloat(IcePiercerFrozenDamageBonusPercentKey);
    }
    void SetIcePiercerFrozenDamageBonusPercent(float value) {
        SetMechanismValue(IcePiercerFrozenDamageBonusPercentKey, value);
    }
    // Grows through AddShadowBellMana, in seconds.
    float ShadowBellDurationGrowthBonus() const {
        return GetPersistentMechanismFloat(ShadowBellDurationGrowthBonusKey);
    }
    std::int32_t PhantomRecyclerAttackGrowthBonus() const {
        return Number(PhantomRecyclerAttackGrowthBonusKey);
    }
    void SetPhantomRecyclerAttackGrowthBonus(std::int32_t value) {
        SetMechanismValue(PhantomRecyclerAttackGrowthBonusKey, value);
    }
    // Of all sources together. Grows through AddPersistentWeight.
    float PersistentBonusWeight() const;

    // The getters call this on each read and use the reference at once, so the derived class may
    // change the metadata between reads. The reference must stay valid for the length of the
    // getter.
    virtual const UnitPersistenceMetadata& Metadata() const = 0;

private:
    // Private, unlike the keys above, so code outside the class reaches these values by the named
    // accessors.
    static const NoteKey kNightMarketInterval, kNightMarketGrowth, kNightMarketPending, kNightMarketLastRound,
        kRetainedRage, kRetainedGreaterRage;

    // Suits kinds whose missing record reads as 0. For the mechanical seed the missing value is
    // −1, which would count as marked.
    bool IsMarked(UnitProgressKind kind) const { return GetProgress(kind) != 0; }
    void Mark(UnitProgressKind kind, bool value) { SetProgress(kind, value ? 1 : 0); }
    // Count narrows progress records and Number narrows mechanism values; both throw when the
    // stored number doesn't fit, so a getter built on them can throw.
    std::int32_t Count(UnitProgressKind kind) const;
    std::int32_t Number(std::string_view key) const;
};

}  // namespace game
