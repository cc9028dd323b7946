/*
 * Fills the plain records that tooltip panels show, and works out the figures in them. Fill copies
 * a unit's content; SetLiveFigures replaces its figures with those of a living unit, and
 * SetFiguresOnBoard adds the run's difficulty on top. Tower figures from either source pass
 * through SetCombatStats, so limits and damage per second follow the same rules. Obstacle and
 * terrain records keep their texts until the id or the language changes.
 * TooltipStaticContentSnapshot tells whether anything but figures and badges differs from the last
 * record it was given.
 */
#include "ui/tooltips/tooltip_data.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/language/localization_kit.h"
#include "economy/unit_moves.h"
#include "engine/base/format.h"
#include "engine/language/language.h"
#include "field/entities/tower_stat_limits.h"
#include "run/modes/difficulty_manager.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// Keeps a rate or cycle of zero from dividing by zero.
constexpr float kLeastDivisor = 0.0001f;
constexpr const char* kObstacleTable = "Obstacle";
constexpr const char* kTerrainTable = "Grid";

template <class T>
bool CopyIfChanged(T& previous, const T& current) {
    if (previous == current) return false;
    previous = current;
    return true;
}

// The record as a T, or a blank one.
template <class T>
const T& OrBlank(const ITooltipData& data) {
    // Static, one for each T, so the returned reference stays valid after the call.
    static const T blank;
    const auto* record = dynamic_cast<const T*>(&data);
    return record ? *record : blank;
}

// What the unit's coating adds to its health on the board. The tray doesn't count it.
float HealthOfCoating(const UnitState& state) {
    const std::string coating = state.GetAttachmentContentId(UnitAttachmentSlot::Coating);
    return coating.empty() ? 0 : CoatingRuntimeConfiguration::ReadRecord(coating).HealthFor(state);
}

}  // namespace

bool TooltipBuffBadgeData::HasSamePresentation(const TooltipBuffBadgeData& other) const {
    const auto shown = [](const TooltipBuffBadgeData& badge) {
        // Ties references, so comparing copies no strings. RequiredTokenTags is left out because
        // it decides whether a badge is listed, not how it looks. A new field that shows must be
        // added here, or its changes go unnoticed.
        return std::tie(badge.Key, badge.DisplayName, badge.TitleLocalizationKey, badge.DetailLocalizationKey,
                        badge.UseTwoLineLayout, badge.Value, badge.ValueLocalizationKey,
                        badge.ValueLocalizationArgument, badge.ValueSeparator);
    };
    return shown(*this) == shown(other);
}

void TowerTooltipData::Fill(const TowerDataSO& tower) {
    ID = tower.ID;
    Sprite = tower.Sprite;
    MechanismExplanationTypes = tower.MechanismExplanationTypes;
    Tags = tower.Tags;
    Rarity = static_cast<std::int32_t>(tower.RankLevel);
    IsWall = tower.IsWall > 0;
    MechDescription = tower.MechDescription;
    MechDescription2 = tower.MechDescription2;
    TagParams = tower.TagParams;
    MechParams = tower.MechParams;
    Hp = static_cast<float>(tower.Hp);
    // Must follow the id and the mechanisms above: SetCombatStats reads both to recognize charging
    // towers and those that send waves.
    TowerTooltipCombatUtility::SetCombatStats(
        *this, {.attack = static_cast<float>(tower.Atk),
                .attackSpeed = tower.AttackSpeed,
                .loadDuration = tower.LoadDuration,
                .attackRange = tower.AttackRange,
                .critRate = tower.CriHitRate,
                .bulletNum = static_cast<float>(tower.BulletNum),
                .clipCapacity = static_cast<float>(tower.ClipCapacity),
                .targetNumToAttack = static_cast<float>(tower.TargetNumToAttack),
                .critDamage = tower.CriHitDamage});
}

void TowerTooltipData::SetDamageOfNextShot(std::int32_t damage) {
    // Works with the whole part of the attack but keeps its fraction. With an attack of 12.6 and a
    // damage of 18, the damage per second grows by 18/12 and the attack becomes 18.6. An attack
    // below 1 is left alone, which also avoids a division by zero.
    const float own = std::trunc(Attack);
    if (own < 1 || static_cast<float>(damage) == own) return;
    AttackDPS *= static_cast<float>(damage) / own;
    Attack += static_cast<float>(damage) - own;
}

void GeneTooltipData::Fill(const GeneDataSO& gene) {
    ID = gene.ID;
    Sprite = gene.Sprite;
    MechanismExplanationTypes = gene.MechanismExplanationTypes;
    Tags = gene.Tags;
    Rarity = gene.RankLevel;
    Hp = gene.Hp;
}

bool ObstacleTooltipData::BeginTextsOf(std::string_view id) {
    const Locale* locale = Language::Shared().Selected();
    // The exchange notes the language even when the id differs. The id is compared before it is
    // overwritten, so callers must not set ID themselves, or a new id would look like the old one
    // and keep the old texts.
    if (std::exchange(textsLocale_, locale) == locale && ID == id) return false;
    ID = id;
    return true;
}

void ObstacleTooltipData::Fill(const ObstacleDataSO& obstacle) {
    Sprite = obstacle.Sprite;
    // Sprite and health are copied on each call; only the texts below are skipped when they are
    // current.
    Hp = obstacle.Hp;
    if (!BeginTextsOf(obstacle.ID)) return;
    Name = ObstacleTooltipUtility::GetLocalizedName(ID);
    Description = ObstacleTooltipUtility::GetLocalizedDescription(ID);
    CategoryLabel = ObstacleTooltipUtility::GetCategoryLabel(obstacle.ObstacleType);
}

std::string IUnitTooltipData::HealthText() const {
    // At full health, or with MostHp at 0, the bare number is shown.
    return Hp < MostHp ? Format("{0:F0}/{1:F0}", Hp, MostHp) : Format("{0:F0}", Hp);
}

void IUnitTooltipData::SetLiveFigures(const UnitState* state) {
    if (!state) return;
    Attributes = state->CaptureReadView();
    Hp = static_cast<float>(Attributes->health);
    MostHp = static_cast<float>(Attributes->maximumHealth);
    if (auto* tower = dynamic_cast<TowerTooltipData*>(this))
        TowerTooltipCombatUtility::SetCommittedStats(*tower, Attributes);
}

void IUnitTooltipData::SetFiguresOnBoard(const UnitState* state) {
    const DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    auto* tower = dynamic_cast<TowerTooltipData*>(this);
    // Taken before SetLiveFigures overwrites them. They must be the content's figures, so the
    // record needs a fresh Fill before each call; otherwise the multipliers would apply twice.
    const float health = Hp, range = tower ? tower->AttackRange : 0;
    SetLiveFigures(state);
    if (difficulty && dynamic_cast<ObstacleTooltipData*>(this)) {
        // The difficulty's value is a percentage on top: 50 turns a health of 30 into 45. The
        // result never drops below 1.
        Hp = std::max(1.0f,
                      std::nearbyint((1 + difficulty->GetResolvedValue("Obstacle_HP_Add") / 100) * health));
        return;
    }
    float most = state ? MostHp : health;
    if (difficulty) {
        const float left = std::max(1.0f, std::nearbyint(health * difficulty->GetItemDurabilityMultiplier()));
        // The difficulty can only lower the maximum. With a content health of 100 and a multiplier
        // of 0.8, a live maximum of 130 falls by 20 to 110; with 1.2 it stays at 130.
        most += std::min(left - health, 0.0f);
        // Summed up as on the board, or the last digit may differ.
        if (tower) tower->AttackRange += range * difficulty->GetWeaponRangeMultiplier() - range;
    }
    if (state) {
        Hp += static_cast<float>(state->GetPersistentMechanismInteger(unit_moves::kHealthBeyondTray));
        MostHp = most += HealthOfCoating(*state);
    }
    // Comes last, when both numbers are final. Without a state this is the step that lowers the
    // health: 100 with a multiplier of 0.8 becomes 80.
    Hp = std::min(Hp, most);
}

void TerrainTooltipData::Refresh(std::string_view id) {
    if (!BeginTextsOf(id)) return;
    Name = LocalizationKit::GetLocalizedText(kTerrainTable, ID + "_Name");
    Description = LocalizationKit::GetLocalizedText(kTerrainTable, ID + "_Desc");
    CategoryLabel = LocalizationKit::GetLocalizedTextOrFallback(kTerrainTable, "Grid", "地块");
}

void TowerTooltipCombatUtility::SetCombatStats(TowerTooltipData& target, TowerCombatFigures figures) {
    // Decided by the mechanisms, not by the figures. The corrections below must precede the damage
    // per second, which is computed from the corrected figures.
    const bool isCharging = IsChargingTower(target.MechanismExplanationTypes);
    // Several energy cells together may take off more than there is.
    if (isCharging) figures.loadDuration = TowerStatLimits::ClampChargeDuration(figures.loadDuration);
    // A wave is one hit on each enemy, however many targets its gun is given.
    if (LinkEffectTargetRules::SendsWaves(target.ID)) figures.targetNumToAttack = 1;
    // fmin returns the other operand when one is NaN, so a NaN attack becomes the maximum and
    // doesn't spread into the damage per second.
    figures.attack = std::fmin(figures.attack, static_cast<float>(TowerStatLimits::MaxAttack));
    target.AttackRange = figures.attackRange;
    target.AttackCritic = figures.critRate;
    target.UsesChargeTimeDisplay = isCharging;
    target.Attack = figures.attack;
    target.AttackSpeed = std::max(isCharging ? figures.loadDuration : figures.attackSpeed, 0.0f);
    target.AttackDPS = CalculateAttackDps(isCharging, figures);
}

void TowerTooltipCombatUtility::SetCommittedStats(TowerTooltipData& target, UnitReadViewPtr values) {
    target.Hp = static_cast<float>(values->health);
    SetCombatStats(target, {.attack = values->Read(EUnitProperty::Atk),
                            .attackSpeed = values->Read(EUnitProperty::AttackSpeed),
                            .loadDuration = values->Read(EUnitProperty::LoadDuration),
                            .attackRange = values->Read(EUnitProperty::AttackRange),
                            .critRate = values->Read(EUnitProperty::CriHitRate),
                            .bulletNum = values->Read(EUnitProperty::BulletNum),
                            .clipCapacity = values->Read(EUnitProperty::ClipCapacity),
                            .targetNumToAttack = values->Read(EUnitProperty::TargetNumToAttack),
                            .critDamage = values->Read(EUnitProperty::CriHitDamage)});
    // Moved only after the last read through it.
    target.Attributes = std::move(values);
}

float TowerTooltipCombatUtility::CalculateAttackDps(bool isCharging, const TowerCombatFigures& figures) {
    const float clip = std::max(figures.clipCapacity, 0.0f);
    // A charging tower's cycle is its charge alone. Any other empties its clip and then reloads: a
    // clip of 6 at 3 shots a second with a reload of 1 second takes 3 seconds.
    const float cycle = isCharging ? figures.loadDuration
                                   : clip / std::max(figures.attackSpeed, kLeastDivisor) +
                                         std::max(figures.loadDuration, 0.0f);
    const float critShare = std::clamp(figures.critRate, 0.0f, 100.0f) / 100;
    // Damage of one cycle, spread over its length. An attack of 10 with 2 bullets, a clip of 6 and
    // a cycle of 3 gives 40. An empty clip without a reload gives 0, since the divisor has a
    // floor.
    const float perTarget = std::max(figures.attack, 0.0f) * std::max(figures.bulletNum, 0.0f) * clip /
                            std::max(cycle, kLeastDivisor);
    // The average gain from critical hits: a rate of 25 percent at double damage multiplies by
    // 1.25, so 40 against one target becomes 50.
    return ((figures.critDamage - 1) * critShare + 1) *
           (std::max(figures.targetNumToAttack, 0.0f) * perTarget);
}

bool TowerTooltipCombatUtility::IsChargingTower(std::span<const MechanismExplanationType> types) {
    return std::ranges::find(types, MechanismExplanationType::Charging) != types.end();
}

std::string TowerTooltipCombatUtility::FormatAttack(float attack, std::string_view format) {
    // Caps once more because SetDamageOfNextShot can raise the attack past the limit. NaN prints
    // as zero.
    return FormatNumber(std::isnan(attack) ? 0.0 : std::min<double>(attack, TowerStatLimits::MaxAttack),
                        format);
}

std::string ObstacleTooltipUtility::GetLocalizedName(const std::string& obstacleId) {
    return LocalizationKit::GetLocalizedText(kObstacleTable, obstacleId + "_Name");
}

std::string ObstacleTooltipUtility::GetLocalizedDescription(const std::string& obstacleId) {
    return LocalizationKit::GetLocalizedText(kObstacleTable, obstacleId + "_Desc");
}

// The type is ignored: all obstacles share one label.
std::string ObstacleTooltipUtility::GetCategoryLabel(std::int32_t /*obstacleType*/) {
    return LocalizationKit::GetLocalizedText(kObstacleTable, "Obstacle");
}

bool TooltipStaticContentSnapshot::Update(const ITooltipData& data, std::int32_t presentationRevision) {
    // A record that isn't a tower is compared as a blank one, so the fields remembered from an
    // earlier tower are cleared and count as changes.
    const auto& tower = OrBlank<TowerTooltipData>(data);
    const auto& obstacle = OrBlank<ObstacleTooltipData>(data);
    // An array and not a chain of ||, which would stop at the first difference and leave later
    // fields old, to be reported again next time. The first call reports a change, as the
    // remembered type starts as void. A new revision alone is enough too.
    const bool changes[] = {CopyIfChanged(dataType, std::type_index(typeid(data))),
                            CopyIfChanged(revision, presentationRevision),
                            CopyIfChanged(id, data.ID),
                            CopyIfChanged(sprite, data.Sprite),
                            CopyIfChanged(rarity, data.Rarity),
                            CopyIfChanged(tags, data.Tags),
                            CopyIfChanged(mechanisms, data.MechanismExplanationTypes),
                            CopyIfChanged(description, tower.MechDescription),
                            CopyIfChanged(description2, tower.MechDescription2),
                            CopyIfChanged(tagParams, tower.TagParams),
                            CopyIfChanged(mechParams, tower.MechParams),
                            CopyIfChanged(tagState, tower.MechTagEffectState),
                            CopyIfChanged(tagState2, tower.MechTagEffectState2),
                            CopyIfChanged(charge, tower.UsesChargeTimeDisplay),
                            CopyIfChanged(isWall, tower.IsWall),
                            CopyIfChanged(obstacleName, obstacle.Name),
                            CopyIfChanged(obstacleDescription, obstacle.Description),
                            CopyIfChanged(category, obstacle.CategoryLabel)};
    return std::ranges::count(changes, true) > 0;
}

}  // namespace game
