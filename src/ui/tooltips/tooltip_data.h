#pragma once

#include "combat/unit_state/inspection/unit_read_view.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/mechanism_explanation_type.h"
#include "engine/language/text_argument.h"
#include "engine/render/sprite.h"

#include <optional>
#include <span>
#include <typeindex>

namespace engine {
struct Locale;
}

namespace game {

class GeneDataSO;
class ObstacleDataSO;
class TowerDataSO;
class UnitState;

inline constexpr const char* TooltipTableName = "Tooltip";

// One live effect of a unit. The keys are constants, of the table "Tooltip". The list of badges is made anew
// several times a second, so nothing in one needs memory of its own.
struct TooltipBuffBadgeData {
    std::string_view Key;  // Also the title's key, unless one of the next two is set.
    std::string DisplayName;
    std::string_view TitleLocalizationKey;
    std::string_view DetailLocalizationKey;  // The title's second line.
    bool UseTwoLineLayout = false;
    std::string Value;
    std::string_view ValueLocalizationKey;  // Wins over Value.
    std::optional<TextArgument> ValueLocalizationArgument;
    std::span<const EItemTag> RequiredTokenTags;
    std::string_view ValueSeparator;

    bool HasSamePresentation(const TooltipBuffBadgeData& other) const;
};
using TooltipBuffBadges = std::vector<TooltipBuffBadgeData>;

// All that a panel shows. Panels never read a unit.
struct ITooltipData {
    virtual ~ITooltipData() = default;

    std::string ID;
    Ref<engine::Sprite> Sprite;
    std::vector<MechanismExplanationType> MechanismExplanationTypes;
    std::vector<EItemTag> Tags;
    std::int32_t Rarity = 0;
    TooltipBuffBadges BuffBadges;
};
using TooltipDataPtr = std::shared_ptr<const ITooltipData>;

struct IUnitTooltipData : ITooltipData {
    UnitReadViewPtr Attributes;  // Null when the figures are those of the content.
    float Hp = 0;
    float MostHp = 0;  // 0 without a unit.

    // Of a hurt unit, also how much it has when it is whole: "42/120".
    std::string HealthText() const;
    // Those of a living unit; null leaves the content's.
    void SetLiveFigures(const UnitState* state);
    // The run's difficulty changes health and range of what stands on the board. Whatever doesn't stand there
    // shows what it would have: a stored item, or without a state an offer, a recipe's product, a page.
    void SetFiguresOnBoard(const UnitState* state = nullptr);
};

struct TowerTooltipData : IUnitTooltipData {
    // Any other state is the number of links that count.
    static constexpr std::int32_t NoTagEffect = -2, TagEffectInactive = -1, TagEffectActive = 0;

    bool IsWall = false;
    std::string MechDescription, MechDescription2;
    std::int32_t MechTagEffectState = NoTagEffect, MechTagEffectState2 = NoTagEffect;
    std::string TagParams, MechParams;
    float Attack = 0;
    float AttackSpeed = 0;  // Of a charging tower, the seconds of its charge.
    bool UsesChargeTimeDisplay = false;
    float AttackRange = 0;
    float AttackDPS = 0;
    float AttackCritic = 0;  // In percent.

    // The tower as it is bought.
    void Fill(const TowerDataSO& tower);
    // Some skills strengthen the shot and not the gun.
    void SetDamageOfNextShot(std::int32_t damage);
};

struct GeneTooltipData : IUnitTooltipData {
    void Fill(const GeneDataSO& gene);
};

struct ObstacleTooltipData : GeneTooltipData {
    std::string Name, Description, CategoryLabel;  // In the player's language.

    void Fill(const ObstacleDataSO& obstacle);

protected:
    // Sets the id. False when the three texts are already those of this id and language.
    bool BeginTextsOf(std::string_view id);

private:
    const Locale* textsLocale_ = nullptr;
};

struct TerrainTooltipData final : ObstacleTooltipData {
    // By the key of a kind of tiles.
    void Refresh(std::string_view id);
};

struct TowerCombatFigures {
    float attack = 0;
    float attackSpeed = 0;
    float loadDuration = 0;
    float attackRange = 0;
    float critRate = 0;  // In percent.
    float bulletNum = 1;
    float clipCapacity = 1;
    float targetNumToAttack = 1;
    float critDamage = 1;
};

struct TowerTooltipCombatUtility {
    // Both read the record's id and mechanisms, which must be set first.
    static void SetCombatStats(TowerTooltipData& target, TowerCombatFigures figures);
    static void SetCommittedStats(TowerTooltipData& target, UnitReadViewPtr values);

    static float CalculateAttackDps(bool isCharging, const TowerCombatFigures& figures);
    static bool IsChargingTower(std::span<const MechanismExplanationType> types);
    static std::string FormatAttack(float attack, std::string_view format);
};

struct ObstacleTooltipUtility {
    static std::string GetLocalizedName(const std::string& obstacleId);
    static std::string GetLocalizedDescription(const std::string& obstacleId);
    static std::string GetCategoryLabel(std::int32_t obstacleType);
};

// What a panel last laid out, without the figures and the badges.
class TooltipStaticContentSnapshot {
public:
    // Remembers the record, and says whether it differs from the last.
    bool Update(const ITooltipData& data, std::int32_t presentationRevision);

private:
    std::type_index dataType = typeid(void);
    std::string id, description, description2, tagParams, mechParams;
    std::string obstacleName, obstacleDescription, category;
    Ref<Sprite> sprite;
    std::int32_t rarity = 0, tagState = 0, tagState2 = 0, revision = 0;
    bool charge = false, isWall = false;
    std::vector<EItemTag> tags;
    std::vector<MechanismExplanationType> mechanisms;
};

}  // namespace game
