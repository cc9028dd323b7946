/*
 * Turns figures that belong to particular towers and genes into tooltip badges. A constant table
 * pairs an item id with a function that reads the figure from the unit's state or from a gameplay
 * service. Append walks the table in order, and TryBuildBadge matches the id, reads the figure,
 * scales and formats it, and gives nothing when it is not above 0. The readers can therefore
 * answer 0 for whatever they cannot find, and no badge appears.
 */
#include "ui/tooltips/tooltip_special_buff_rules.h"

#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "ui/tooltips/tooltip_buff_badges.h"

namespace game {
namespace {

using Context = const TooltipSpecialBuffContext&;
using Source = TooltipSpecialBuffEffectSource;
using Unit = TooltipSpecialBuffRule::Unit;

// Each of these gives 0 when the unit or its service is missing.

template <auto Read>
float GeneState(Context c) {
    // Read is a pointer to a getter of UnitState, so one template serves many table rows. The cast
    // lets getters with other number types share the float signature that Resolve needs.
    const UnitState* state = c.Gene ? c.Gene->UnitState() : nullptr;
    return state ? static_cast<float>((state->*Read)()) : 0;
}

float GeneSpecial(Context c, std::string_view kind) {
    // The kind is the key by which the service picks the figure. It need not match the item id:
    // the row for T_VenomsteelWall asks for "PoisonWall".
    return c.Gene && c.Gene->Tooltip() ? c.Gene->Tooltip()->ReadGeneSpecialTooltip(c.Gene, kind) : 0;
}

float TowerSpecial(Context c, std::string_view kind) {
    return c.Tower && c.Tower->Tooltip() ? c.Tower->Tooltip()->ReadTowerSpecialTooltip(c.Tower, kind) : 0;
}

TowerMechanicRuntimeService* MechanicsOf(Context c) {
    // Null for a gene, which makes the tower readers below give 0 for it.
    return c.Tower ? c.Tower->TowerMechanics() : nullptr;
}

template <auto Read>
float Mechanic(Context c) {
    return MechanicsOf(c) ? static_cast<float>((MechanicsOf(c)->*Read)(c.Tower)) : 0;
}

template <auto Read>
float Laser(Context c) {
    // Like Mechanic, but the getter belongs to the object that LaserTowers() returns. That pointer
    // is used untested, so it must be there whenever the mechanics service is.
    return MechanicsOf(c) ? static_cast<float>((MechanicsOf(c)->LaserTowers()->*Read)(c.Tower)) : 0;
}

float OwnLifesteal(Context c) {
    if (!MechanicsOf(c)) return 0;
    return static_cast<float>(MechanicsOf(c)->Modifiers()->GetTemporaryLifeStealStackFromSelf(c.Tower));
}

float SheepGrowth(Context c) {
    const UnitState* state = c.Tower ? c.Tower->UnitState() : nullptr;
    // Sums just the flat additions to attack that were stored under "Growth.Sheep", so attack
    // gained from other sources stays out of this badge.
    return state ? state->SumPersistentAttributeSources("Growth.Sheep", std::nullopt, EUnitProperty::Atk,
                                                        EPropertyBonusType::AddValue)
                 : 0;
}

float ManaWateringCanPendingAttack(Context c) {
    // The unit is used untested here and in the mana readers below. TryBuildBadge has matched the
    // item id by then, which takes a unit, so a direct call must pass a context that has one.
    ManaRuntimeService* mana = c.Unit()->ManaRuntime();
    return mana ? mana->ManaGenes()->TryGetManaWateringCanPendingAttack(&c.Unit()->Object()).value_or(0) : 0;
}

float ManaNestRoundAttack(Context c) {
    ManaRuntimeService* mana = c.Unit()->ManaRuntime();
    return mana ? mana->ManaGenes()->TryGetManaNestRoundAttack(&c.Unit()->Object()).value_or(0) : 0;
}

float ManaThresholdAttack(Context c) {
    ManaRuntimeService* mana = c.Unit()->ManaRuntime();
    // Two rows share this reader and differ in their unit: a reading of 5 shows as +5 for
    // T_MutationBlaster and as +5% for T_VeskmanaStorm.
    return mana ? mana->TryGetManaThresholdBonus(c.Tower, EUnitProperty::Atk).value_or(0) : 0;
}

float ManaTemporaryWeight(Context c) {
    ManaRuntimeService* mana = c.Unit()->ManaRuntime();
    const std::optional<float> weight = mana ? mana->TryGetManaTemporaryWeight(c.Tower) : std::nullopt;
    // The general reading is used when the mana service has no answer. An answer of 0 is still an
    // answer: it is returned as it is and hides the badge.
    return weight ? *weight : TowerSpecial(c, "TemporaryWeight");
}

// On a frost rune too.
constexpr bool kAsItIs = false;

// The order of rows is the order of badges, and an item may have several rows, as T_GoldenFury
// does. The lambdas must stay without captures, or they would not convert to the plain function
// pointer in Resolve. A row that passes kAsItIs has to spell out its unit first, because the
// fields are filled by position.
constexpr TooltipSpecialBuffRule kRules[] = {
    {"LanolinVialBonusArmor", "P_LanolinVial", Source::Item, "SpecialBuffPropertyBonusArmor",
     GeneState<&UnitState::LanolinVialBonusArmor>},
    {"IcePiercerFrozenDamage", "P_IcePiercer", Source::Item, "SpecialBuffPropertyBonusDamage",
     GeneState<&UnitState::IcePiercerFrozenDamageBonusPercent>, Unit::Percent},
    {"ManaWateringCanPendingAttack", "P_ManaWateringCan", Source::ItemCanAdd, "Attack",
     ManaWateringCanPendingAttack},
    {"ShadowBellDurationGrowth", "P_ShadowBell", Source::Item, "SpecialBuffPropertyPhantom",
     GeneState<&UnitState::ShadowBellDurationGrowthBonus>, Unit::Seconds},
    {"PhantomRecyclerAttackGrowth", "P_PhantomRecycler", Source::Item, "Attack",
     GeneState<&UnitState::PhantomRecyclerAttackGrowthBonus>},
    {"FateJudgerCritDamageGrowth", "T_FateJudger", Source::CurrentWeapon, "SpecialBuffPropertyCritDamage",
     [](Context c) { return TowerSpecial(c, "FateJudger"); }, Unit::Percent},
    {"ShepherdsWhisperAttackGrowth", "T_ShepherdsWhisper", Source::Weapon, "Attack", SheepGrowth},
    {"MutationBlasterAttackGrowth", "T_MutationBlaster", Source::Weapon, "Attack", ManaThresholdAttack},
    {"BloodWhipRoundLifesteal", "P_BloodWhip", Source::Item, "Lifesteal",
     [](Context c) { return GeneSpecial(c, "BloodWhip"); }},
    {"BloodlettingHandRoundLifesteal", "T_BloodlettingHand", Source::Weapon, "Lifesteal", OwnLifesteal},
    {"SagePaddleRoundBounce", "P_SagePaddle", Source::Item, "Bounce",
     [](Context c) { return GeneSpecial(c, "SagePaddle"); }},
    {"ManaNestRoundAttack", "P_ManaNest", Source::Item, "Attack", ManaNestRoundAttack, Unit::Percent,
     kAsItIs},
    {"VeskmanaStormRoundAttack", "T_VeskmanaStorm", Source::Weapon, "Attack", ManaThresholdAttack,
     Unit::Percent},
    {"HeavyBloodWheelRoundWeight", "T_HeavyBloodWheel", Source::Weapon, "Weight",
     [](Context c) { return TowerSpecial(c, "TemporaryWeight"); }},
    {"HeavyManaGunRoundWeight", "T_HeavyManaGun", Source::Weapon, "Weight", ManaTemporaryWeight},
    {"TemperedGlassCanAddArmor", "P_TemperedGlass", Source::ItemCanAdd, "SpecialBuffPropertyArmor",
     [](Context c) { return GeneSpecial(c, "TemperedGlass"); }},
    {"ManablightPoisonGrowth", "P_Manablight", Source::Item, "Poison",
     GeneState<&UnitState::ManablightBonusPoisonStack>, Unit::Stacks},
    {"ManafireTNTDamageGrowth", "P_ManafireTNT", Source::Item, "SpecialBuffPropertyExplosionDamage",
     GeneState<&UnitState::ManafireTNTBonusDamage>, Unit::Percent, kAsItIs},
    {"MoneyTreeAttackBonus", "P_MoneyTree", Source::Item, "Attack",
     [](Context c) { return GeneSpecial(c, "MoneyTree"); }, Unit::Percent, kAsItIs},
    {"MidasStoneAttackBonus", "P_MidasStone", Source::Item, "Attack",
     [](Context c) { return GeneSpecial(c, "MidasStone"); }, Unit::Percent},
    {"FruitBasketAttackBonus", "P_FruitBasket", Source::Item, "Attack",
     [](Context c) { return GeneSpecial(c, "FruitBasket"); }, Unit::Percent},
    {"HeavyKettlebellKnockback", "P_HeavyKettlebell", Source::Item, "Knockback",
     [](Context c) { return GeneSpecial(c, "HeavyKettlebell"); }},
    {"KiloweightLensPassDamage", "P_KiloweightLens", Source::Item, "SpecialBuffPropertyProjectilePassDamage",
     [](Context c) { return GeneSpecial(c, "KiloweightLens"); }, Unit::Percent},
    {"GildLensPassDamage", "P_GildLens", Source::Item, "SpecialBuffPropertyProjectilePassDamage",
     [](Context c) { return GeneSpecial(c, "GildLens"); }, Unit::Percent},
    {"GildedShadowGlobalPhantomCount", "P_GildedShadow", Source::Item,
     "SpecialBuffPropertyAdjacentWeaponPhantomCount",
     [](Context c) { return GeneSpecial(c, "GildedShadow"); }, Unit::Count, kAsItIs},
    {"ImmortalFurnaceLavaDamage", "T_ImmortalFurnace", Source::Weapon, "SpecialBuffPropertyLavaDamage",
     [](Context c) { return TowerSpecial(c, "ImmortalFurnace"); }},
    {"PoisonWallPoisonStack", "T_PoisonWall", Source::Wall, "Poison",
     [](Context c) { return TowerSpecial(c, "PoisonWall"); }, Unit::Stacks},
    {"VenomsteelWallPoisonStack", "T_VenomsteelWall", Source::Wall, "Poison",
     [](Context c) { return TowerSpecial(c, "PoisonWall"); }, Unit::Stacks},
    {"LavaFallsLavaDamage", "T_LavaFalls", Source::Wall, "SpecialBuffPropertyLavaDamage",
     [](Context c) { return TowerSpecial(c, "LavaFalls"); }},
    {"CrystalCannonAttackBonus", "T_CrystalCannon", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerArmorAttackBonus>},
    {"GoldenFuryCoinAttackPercent", "T_GoldenFury", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerCoinAttackPercent>, Unit::Percent},
    {"GoldenFuryNeighborAttackBonus", "T_GoldenFury", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerNeighborSellAttackBonus>},
    {"StoneBreakerWeightAttackBonus", "T_StoneBreaker", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerWeightAttackBonus>},
    {"EarthshakerWeightAttackBonus", "T_Earthshaker", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerWeightAttackBonus>},
    {"GeocoreFissionCannonWeightAttackBonus", "T_GeocoreFissionCannon", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerWeightAttackBonus>},
    {"ForceWaveGunRoundWeight", "T_ForceWaveGun", Source::Weapon, "Weight",
     [](Context c) { return TowerSpecial(c, "TemporaryWeight"); }},
    {"ImpactGeneratorRoundWeight", "T_ImpactGenerator", Source::Weapon, "Weight",
     [](Context c) { return TowerSpecial(c, "TemporaryWeight"); }},
    {"FortressArrayCannonRoundWeight", "T_FortressArrayCannon", Source::Weapon, "Weight",
     [](Context c) { return TowerSpecial(c, "TemporaryWeight"); }},
    {"FrozenForcewaveRoundWeight", "T_FrozenForcewave", Source::Weapon, "Weight",
     [](Context c) { return TowerSpecial(c, "TemporaryWeight"); }},
    {"GoldlineBeamCoinAttackPercent", "T_GoldlineBeam", Source::Weapon, "Attack",
     Laser<&LaserTowerRuntimeService::GetLaserTowerCoinAttackPercent>, Unit::Percent},
    {"GoldlineBeamExtraBullet", "T_GoldlineBeam", Source::Weapon, "ExtraBullet",
     Laser<&LaserTowerRuntimeService::GetLaserTowerExtraShotBonus>},
    {"PrismAegisArmorBounce", "T_PrismAegis", Source::Weapon, "Bounce",
     Laser<&LaserTowerRuntimeService::GetLaserTowerArmorBounceBonus>},
    {"EarthseedCannonWeightAttackBonus", "T_EarthseedCannon", Source::Weapon, "Attack",
     Mechanic<&TowerMechanicRuntimeService::GetTowerWeightAttackBonus>},
};

}  // namespace

FieldItem* TooltipSpecialBuffContext::Unit() const {
    // The tower wins if both are set. The conversion to the base class needs the full types, which
    // the header only declares, so this has to stay in the source file.
    return Tower ? static_cast<FieldItem*>(Tower) : Gene;
}

std::string_view TooltipSpecialBuffContext::ItemId() const {
    // The result is a view and not a copy, so ContentId() must refer to text that outlives this
    // call.
    return Unit() ? std::string_view(Unit()->ContentId()) : std::string_view();
}

std::optional<TooltipBuffBadgeData> TooltipSpecialBuffRule::TryBuildBadge(Context context) const {
    // Comes first so that a reader runs only for the item it was written for. Some readers depend
    // on this, as they use the unit without a test.
    if (context.ItemId() != TargetItemId) return std::nullopt;
    float figure = Resolve(context);
    // A gene's figure is multiplied by what its tile gives: a reading of 3 with a multiplier of 2
    // becomes 6. A tower's figure is never scaled. This has to come before the rounding and the
    // test against 0, which judge the figure that will be shown.
    if (context.Gene && DoublesOnFrostRune)
        figure *= static_cast<float>(SnowAmplifierTiles::GetMultiplier(&context.Gene->Object()));
    // Counts lose their fraction before the test below, so 2.9 shows as 2, and 0.9 becomes 0 and
    // gives no badge.
    if (ValueUnit == Unit::Count) figure = std::trunc(figure);
    // Written as a negation so that NaN is turned away too; a test for figure <= 0 would let it
    // through.
    if (!(figure > 0)) return std::nullopt;
    // A count is written bare, as "2", and the other units get a plus sign and at most two
    // decimals, as "+12.5". Negative figures have already been dropped, so the middle part of the
    // format is not reached from here.
    TooltipBuffBadgeData badge{
        .Key = RuleId,
        .TitleLocalizationKey = GetEffectSourceLocalizationKey(),
        .DetailLocalizationKey = PropertyLocalizationKey,
        .UseTwoLineLayout = true,
        .Value = FormatNumber(figure, ValueUnit == Unit::Count ? "F0" : "+0.##;-0.##;0"),
        .ValueSeparator = "："};
    // The figure is already in percent, so 25 becomes "+25%" without a factor of 100.
    if (ValueUnit == Unit::Percent) badge.Value += '%';
    // Stacks and seconds are worded by a localized text instead of a fixed sign, so that each
    // language can place the number itself.
    if (ValueUnit == Unit::Stacks)
        badge.ValueLocalizationKey = TooltipBuffBadgeUtility::StackValueLocalizationKey;
    if (ValueUnit == Unit::Seconds) badge.ValueLocalizationKey = "SpecialBuffValueSeconds";
    // Must follow the lines that finish Value and choose the key, because it copies the finished
    // number as the argument of that text.
    if (!badge.ValueLocalizationKey.empty()) badge.ValueLocalizationArgument = badge.Value;
    return badge;
}

std::string_view TooltipSpecialBuffRule::GetEffectSourceLocalizationKey() const {
    switch (EffectSource) {
        case Source::Weapon: return "SpecialBuffSourceWeapon";
        case Source::CurrentWeapon: return "SpecialBuffSourceCurrentWeapon";
        case Source::ItemCanAdd: return "SpecialBuffSourceItemCanAdd";
        case Source::Wall: return "SpecialBuffSourceWall";
        // Leaves the switch for the return below, which also catches a value outside the enum.
        // With no default label, compilers can warn when a new source has no case.
        case Source::Item: break;
    }
    return "SpecialBuffSourceItem";
}

std::span<const TooltipSpecialBuffRule> TooltipSpecialBuffItemRules::Rules() {
    // The span refers to the constant table, so it stays valid for the whole run.
    return kRules;
}

void TooltipSpecialBuffItemRules::Append(TooltipBuffBadges& badges, Context context) {
    // Adds behind the badges already in the list and clears nothing. A unit without a matching row
    // leaves the list as it was.
    for (const TooltipSpecialBuffRule& rule : kRules)
        if (auto badge = rule.TryBuildBadge(context)) badges.push_back(std::move(*badge));
}

}  // namespace game
