#pragma once

#include "engine/base/color.h"
#include "engine/text/text_style.h"
#include "ui/tooltips/tooltip_displayer.h"

#include <array>

namespace engine {
class Image;
}

namespace game {

class RarityColorController;

// What the panels of all items share. They are refilled many times a second, so texts are written only when
// the record's lasting part has changed, and figures only when they have.
class ItemTooltipDisplayer : public TooltipDisplayer {
public:
    Ref<Label> nameText, descriptionText;
    Ref<Image> iconImage;
    Ref<Label> mechDescriptionText, mechTagEffectText, mechDescriptionText2, mechTagEffectText2;
    std::vector<Ref<SceneObject>> itemTags;
    Ref<RarityColorController> rarityColorController;
    Ref<Label> rarityText;
    std::vector<Ref<SceneObject>> mechGroups, mechGroups2;
    std::vector<Color> mechTagEffectColors;  // Inactive, then active.
    // Each text follows its heading among the body's children.
    Ref<SceneObject> meBody;
    std::vector<Ref<Label>> meDescTexts;

    static bool UseRecipeButtonHint();
    static std::string DescribeFigure(const std::string& heading, std::string_view value);

    void SetData(TooltipDataPtr record) override;

protected:
    // One figure, with the bar beside it.
    struct Stat {
        Ref<Label> text;
        std::optional<float> shown;
        std::int64_t shownMost = 0;

        // False when it shows this already; else it now has the bar's fill, and the caller writes the text. A
        // figure that can be hurt tells how much it is when it is whole.
        bool Change(float value, float fill, std::int64_t most = 0);
    };

    virtual void SetCommonData(const ITooltipData& record);
    virtual void SetSpecificData(const ITooltipData& record) = 0;
    bool StaticContentChanged() const { return staticContentChanged_; }

    void SetTags(std::span<const EItemTag> tags);
    void SetRarity(std::int32_t rarity);
    // An empty id hides the group.
    void SetMechGroups(const std::string& dataId, const TextArguments& mechParams = {});
    void SetMechGroups2(const std::string& dataId, const TextArguments& mechParams = {});
    void SetMechTagEffect(Label* line, std::int32_t state);
    void SetMEGroups(std::span<const MechanismExplanationType> types);

private:
    void RefreshHint(const ITooltipData& record, bool usesRecipeButton);

    TooltipStaticContentSnapshot staticContent_;
    bool staticContentChanged_ = false;
    TooltipUsageContext previousUsageContext_ = TooltipUsageContext::Default;
    bool previousRecipeButtonHint_ = false;
    bool wasShopPhase_ = false;
    std::optional<bool> desktopHideTipsVisible_;
};

class TowerTooltipDisplayer : public ItemTooltipDisplayer {
public:
    // A text's parent holds its bar, and its grandparent is the row, below its separator.
    Ref<Label> AttackText, DpsText, AttackSpeedText, AttackRangeText, HpText, CriticText;
    Ref<Sprite> ChargeTimeIcon;

    static float CalculateChargeTimeBarValue(float seconds);
    static float CalculateBarValueInRange(float value, float min, float max);
    // What the panel says of a tower, in words: each figure under its heading, and what else it does.
    static std::vector<std::string> DescribeFigures(const TowerTooltipData& tower);
    static std::vector<std::string> DescribeMechanisms(const TowerTooltipData& tower);
    // One more than the highest number in braces.
    static std::int32_t CountPlaceholders(std::string_view text);

    void OnCreate() override;

private:
    enum Row { kAttack, kDps, kSpeed, kRange, kHp, kCritic, kRowCount };

    void SetSpecificData(const ITooltipData& record) override;
    // False for a figure that would tell the player nothing about this tower.
    static bool HasStat(const TowerTooltipData& tower, Row row);
    static std::string FigureText(const TowerTooltipData& tower, Row row);
    void ShowLabels(const TowerTooltipData& tower);
    void SetAttackSpeedPresentation(bool isChargeTime);
    void WriteStats(const TowerTooltipData& tower);
    void SetMechanisms(const TowerTooltipData& tower);

    std::array<Stat, kRowCount> stats_;
    Ref<Image> attackSpeedLabelIcon_;
    Ref<Label> attackSpeedHeaderText_;
    Ref<Sprite> defaultAttackSpeedIcon_;
};

// Also shows obstacles and special tiles, with their kind in place of a rarity.
class GeneTooltipDisplayer : public ItemTooltipDisplayer {
public:
    Ref<Label> hpText;

    void OnCreate() override;

private:
    void SetCommonData(const ITooltipData& record) override;
    void SetSpecificData(const ITooltipData& record) override;
    void SetCategoryLayout(bool isObstacle);

    Stat hp_;
};

}  // namespace game
