#pragma once

#include "engine/scene/component.h"
#include "ui/handbook/handbook_catalog.h"

namespace engine {
class Image;
class Label;
class ScrollView;
}  // namespace engine

namespace game {

class EnemyDataSO;
class ObstacleDataSO;

// The handbook's right page: the entry in focus, with its recipes or its description. Lines that an entry has
// no use for are hidden.
class HandbookInfoPage : public Component {
public:
    Ref<Image> picture, rarityBgImage;
    Ref<Label> nameText, textCost, rarityText, textTag, textMaxLevel;
    // From common to unique, and from the slightest threat to the worst.
    std::vector<Ref<Sprite>> rarityBgSprites;
    // One of the two is shown: what an item does, with its recipes, or any other entry's description.
    Ref<ScrollView> CombList, lootDesList;
    // Originals of what the lists hold. A row has slots for up to three parts and their result.
    Ref<SceneObject> titleTemplate, descriptionTemplate, combRowTemplate;

    void Show(const CanvasGridUnitData& entry, const HandbookCatalog& catalog);
    void RestoreItemInfo(const HandbookItem& item, const HandbookCatalog& catalog);
    void Clear();
    // Empty while it shows nothing.
    const std::string& ShownID() const { return shownID_; }

private:
    void UpdateLootInfo(const SkillDataSO& skill);
    void UpdateEnemyInfo(const EnemyDataSO& enemy);
    void UpdateEnemyTagInfo(const EnemyTagSO& tag);
    void UpdateObstacleInfo(const ObstacleDataSO& obstacle);
    void ShowName(const std::string& name);
    void UpdateItemRarityDisplay(const HandbookItem& item);
    void UpdateItemTagDisplay(const HandbookItem& item);
    void ClearRarityDisplay();
    void UpdateRarityDisplay(std::int32_t rank);
    void UpdateTagDisplay(std::span<const EItemTag> tags);
    void SetRarityBgSprite(std::int32_t index);
    void SetPicture(const Ref<Sprite>& sprite);

    void DescribeItem(const EntityDataSO& record);
    void ExplainMechanisms(const EntityDataSO& record);
    void AddItemText(const std::string& text);
    void UpdateCombFormula(const std::string& id, const HandbookCatalog& catalog);
    void CreateCombFormulaTitleLabel(std::string_view key);
    void CreateCombFormulaItem(const HandbookCatalog::Recipe& recipe, const HandbookCatalog& catalog);
    void UpdateLootDescriptionList(const SkillDataSO& skill);
    void UpdateArchiveDescription(const std::string& description, float topPadding);
    void CreateLevelLabel(std::int32_t level);
    void CreateDescriptionText(const std::string& description);
    SceneObject& Append(ScrollView& list, const SceneObject& original, std::string name);
    static void ShowFromTop(ScrollView& list);

    std::string shownID_;
    std::vector<Ref<SceneObject>> rows_;
};

}  // namespace game
