#include "ui/handbook/handbook_info_page.h"

#include "catalog/black_board/unit_texts.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "core/language/localization_kit.h"
#include "engine/base/text.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_texts.h"
#include "ui/handbook/canvas_grid_mouse_handlers.h"
#include "ui/handbook/handbook_script.h"
#include "ui/handbook/handbook_texts.h"
#include "ui/tooltips/item_tooltip_displayers.h"
#include "ui/tooltips/mechanism_explanations.h"

namespace game {

using Page = HandbookInfoPage;
using Texts = HandbookTexts;

REGISTER_TYPE(HandbookInfoPage)
    .Field("picture", &Page::picture)
    .Field("rarityBgImage", &Page::rarityBgImage)
    .Field("nameText", &Page::nameText)
    .Field("textCost", &Page::textCost)
    .Field("rarityText", &Page::rarityText)
    .Field("textTag", &Page::textTag)
    .Field("textMaxLevel", &Page::textMaxLevel)
    .Field("rarityBgSprites", &Page::rarityBgSprites)
    .Field("CombList", &Page::CombList)
    .Field("lootDesList", &Page::lootDesList)
    .Field("titleTemplate", &Page::titleTemplate)
    .Field("descriptionTemplate", &Page::descriptionTemplate)
    .Field("combRowTemplate", &Page::combRowTemplate);

namespace {

constexpr std::string_view EnemyThreatLocalizationKeys[] = {"Minor",     "Common",     "LightThreat",
                                                            "Dangerous", "HighThreat", "Severe"};
// A recipe's slots share its row, with a sign between each two.
constexpr std::size_t kMostParts = 3;
constexpr float kRowWidth = 468, kSignWidth = 32;
constexpr std::int32_t kHighestBadge = 5;
// A skill that can be taken this often can always be taken.
constexpr std::int32_t kNoLimit = 99;
// Headings within texts are meant for the tooltips' dark plates.
constexpr std::string_view kGoldOnDark = "#ffd98a", kGoldOnCream = "#b8402a";
constexpr float EnemyDescriptionTopPadding = 28, kTopPadding = 20;

void ShowLine(Label& line, const std::string& text) {
    line.SetText(text);
    line.Object().SetActive(!text.empty());
}

}  // namespace

void Page::Clear() {
    shownID_.clear();
    for (const Ref<Label>& line : {nameText, textCost, textTag, textMaxLevel}) ShowLine(*line, "");
    SetPicture(nullptr);
    ClearRarityDisplay();
    // Switched off first, so that a layout in this frame no longer sees them.
    for (const Ref<SceneObject>& row : std::exchange(rows_, {})) {
        row->SetActive(false);
        World().Destroy(*row);
    }
    CombList->Object().SetActive(false);
    lootDesList->Object().SetActive(false);
}

void Page::Show(const CanvasGridUnitData& entry, const HandbookCatalog& catalog) {
    EntityDataSO* record = entry.DataSO.Get();
    if (const std::optional<HandbookItem> item = HandbookItem::Of(record))
        return RestoreItemInfo(*item, catalog);
    Clear();
    shownID_ = entry.ID;
    SetPicture(entry.Sprite);
    if (const auto* skill = dynamic_cast<SkillDataSO*>(record)) UpdateLootInfo(*skill);
    if (const auto* enemy = dynamic_cast<EnemyDataSO*>(record)) UpdateEnemyInfo(*enemy);
    if (const auto* obstacle = dynamic_cast<ObstacleDataSO*>(record)) UpdateObstacleInfo(*obstacle);
    if (entry.EnemyTagDataSO) UpdateEnemyTagInfo(*entry.EnemyTagDataSO);
    ShowFromTop(*lootDesList);
}

// ---- the lines

void Page::RestoreItemInfo(const HandbookItem& item, const HandbookCatalog& catalog) {
    Clear();
    shownID_ = item.record->ID;
    SetPicture(item.sprite);
    ShowName(Texts::GetItemDisplayName(*item.record));
    ShowLine(*textCost, Texts::Word("Cost_Title") + ToText(item.buyCost) + " <sprite name=\"Wealth\">");
    UpdateItemRarityDisplay(item);
    UpdateItemTagDisplay(item);
    DescribeItem(*item.record);
    UpdateCombFormula(item.record->ID, catalog);
    ExplainMechanisms(*item.record);
    ShowFromTop(*CombList);
}

// What its tooltip says too, which is gone when the pointer leaves.
void Page::DescribeItem(const EntityDataSO& record) {
    AddItemText(UnitTexts::Description(record.ID));
    if (const auto* tower = dynamic_cast<const TowerDataSO*>(&record)) {
        TowerTooltipData figures;
        figures.Fill(*tower);
        figures.SetFiguresOnBoard();
        for (const std::string& text : TowerTooltipDisplayer::DescribeMechanisms(figures)) AddItemText(text);
        AddItemText(Join(TowerTooltipDisplayer::DescribeFigures(figures), "    "));
    } else if (const auto* gene = dynamic_cast<const GeneDataSO*>(&record)) {
        GeneTooltipData figures;
        figures.Fill(*gene);
        figures.SetFiguresOnBoard();
        AddItemText(ItemTooltipDisplayer::DescribeFigure(LocalizationKit::GetLocalizedText("Tooltip", "Hp"),
                                                         figures.HealthText()));
    }
}

void Page::ExplainMechanisms(const EntityDataSO& record) {
    using Explanations = MechanismExplanationTypeExtensions;
    const auto explain = [this](const auto* item) {
        if (!item) return;
        for (const MechanismExplanationType type :
             Explanations::GetDistinctDisplayTypes(item->MechanismExplanationTypes))
            AddItemText(LocalizationKit::GetLocalizedText(Explanations::TableName,
                                                          Explanations::GetLocalizationKey(type)));
    };
    explain(dynamic_cast<const TowerDataSO*>(&record));
    explain(dynamic_cast<const GeneDataSO*>(&record));
}

void Page::AddItemText(const std::string& text) {
    if (IsBlank(text)) return;
    Append(*CombList, *descriptionTemplate, "Description")
        .Get<Label>()
        .SetText(ReplaceAll(text, kGoldOnDark, kGoldOnCream));
}

void Page::UpdateLootInfo(const SkillDataSO& skill) {
    ShowName(SkillTexts::Name(skill));
    // A skill counts as one rank rarer than an item.
    UpdateRarityDisplay(skill.Rarity + 1);
    const std::vector<EItemTag> tags = SkillTokenRequirementHelper::GetRequiredTags(&skill);
    if (!tags.empty()) UpdateTagDisplay(tags);
    if (skill.MaxStack > 0 && skill.MaxStack < kNoLimit)
        ShowLine(*textMaxLevel, Texts::Word("MaxLevel_Title") + ToText(skill.MaxStack));
    UpdateLootDescriptionList(skill);
}

void Page::UpdateEnemyInfo(const EnemyDataSO& enemy) {
    const std::int32_t threat = Clamp(enemy.Rank - 1, 0, kHighestBadge);
    ShowName(Texts::GetEnemyDisplayName(enemy));
    ShowLine(*rarityText,
             Texts::Word("ThreatLevel_Title") + Texts::Word(EnemyThreatLocalizationKeys[threat]));
    SetRarityBgSprite(threat);
    UpdateArchiveDescription(Texts::GetEnemyDescription(enemy), EnemyDescriptionTopPadding);
}

void Page::UpdateEnemyTagInfo(const EnemyTagSO& tag) {
    ShowName(Texts::GetEnemyTagDisplayName(tag));
    UpdateTagDisplay(EnemyTagTokenRequirementHelper::GetRequiredTags(&tag));
    UpdateArchiveDescription(Texts::GetEnemyTagDescription(tag), EnemyDescriptionTopPadding);
}

void Page::UpdateObstacleInfo(const ObstacleDataSO& obstacle) {
    ShowName(Texts::GetObstacleDisplayName(obstacle));
    ObstacleTooltipData figures;
    figures.Fill(obstacle);
    figures.SetFiguresOnBoard();
    ShowLine(*rarityText, Format("{0}{1}{2}", LocalizationKit::GetLocalizedText("Tooltip", "Durability"),
                                 Texts::UsesChineseEnemyLabels() ? "：" : ": ", figures.HealthText()));
    UpdateArchiveDescription(Texts::GetObstacleDescription(obstacle), kTopPadding);
}

void Page::ShowName(const std::string& name) {
    ShowLine(*nameText, Texts::Word("Name_Title") + name);
}

void Page::UpdateItemRarityDisplay(const HandbookItem& item) {
    UpdateRarityDisplay(static_cast<std::int32_t>(item.rarity));
}

void Page::UpdateItemTagDisplay(const HandbookItem& item) {
    if (!item.tags.empty()) UpdateTagDisplay(item.tags);
}

void Page::ClearRarityDisplay() {
    ShowLine(*rarityText, "");
    rarityBgImage->SetEnabled(false);
}

void Page::UpdateRarityDisplay(std::int32_t rank) {
    rank = Clamp(rank, 0, kHighestBadge);
    ShowLine(*rarityText,
             Texts::Word("Rarity_Title") + Texts::Word(EnumName(static_cast<EItemRarity>(rank))));
    SetRarityBgSprite(rank);
}

void Page::UpdateTagDisplay(std::span<const EItemTag> tags) {
    ShowLine(*textTag, Texts::Word("Tag_Title") + " " + Texts::BuildTagSpriteText(tags));
}

void Page::SetRarityBgSprite(std::int32_t index) {
    if (index >= std::ssize(rarityBgSprites)) return;
    rarityBgImage->SetSprite(rarityBgSprites[static_cast<std::size_t>(index)]);
    rarityBgImage->SetEnabled(true);
}

void Page::SetPicture(const Ref<Sprite>& sprite) {
    picture->SetSprite(sprite);
    picture->SetEnabled(picture->Sprite() != nullptr);
}

// ---- the lists

SceneObject& Page::Append(ScrollView& list, const SceneObject& original, std::string name) {
    SceneObject& row = Instantiate(original, {.parent = list.Content(), .active = true});
    row.SetName(std::move(name));
    rows_.emplace_back(row);
    return row;
}

void Page::ShowFromTop(ScrollView& list) {
    list.Object().SetActive(true);
    Layouts::RebuildNow(*list.Content());
    list.StopMovement();
    list.SetVerticalPosition(1);
}

void Page::UpdateCombFormula(const std::string& id, const HandbookCatalog& catalog) {
    const auto addSection = [&](std::string_view key, const std::vector<HandbookCatalog::Recipe>& recipes) {
        if (!recipes.empty()) CreateCombFormulaTitleLabel(key);
        for (const HandbookCatalog::Recipe& recipe : recipes) CreateCombFormulaItem(recipe, catalog);
    };
    const std::vector<HandbookCatalog::Recipe> made = HandbookCatalog::RecipesFor(id);
    std::vector<HandbookCatalog::Recipe> used = HandbookCatalog::RecipesWith(id);
    // Whoever picks items looks for what goes with the picks that are there.
    const auto* handbook = Object().TryGetAbove<HandbookScript>();
    if (handbook && handbook->IsSelectionMode())
        std::ranges::stable_partition(used, [&](const HandbookCatalog::Recipe& recipe) {
            return std::ranges::all_of(recipe.parts, [&](const std::string& part) {
                return part == id || handbook->IsLoadoutSelected(part);
            });
        });
    addSection("Need_Title", made);
    addSection("Combine_Title", used);
    if (made.empty() && used.empty()) CreateCombFormulaTitleLabel("NoRelativeCombination");
}

void Page::CreateCombFormulaTitleLabel(std::string_view key) {
    const std::string title = Texts::Word(key);
    Append(*CombList, *titleTemplate, title + "_Label").Get<Label>().SetText(title);
}

void Page::CreateCombFormulaItem(const HandbookCatalog::Recipe& recipe, const HandbookCatalog& catalog) {
    const SceneObject& row = Append(*CombList, *combRowTemplate, recipe.result);
    const std::size_t count = std::min(recipe.parts.size(), kMostParts);
    const float pitch = kRowWidth / static_cast<float>(count + 1);
    for (std::size_t i = 0; i <= count; ++i) {
        const bool isResult = i == count;
        const float x = pitch * (static_cast<float>(i) + 0.5f) - kRowWidth / 2;
        if (SceneObject* sign = row.FindChild(isResult ? "Equals" : Format("Plus{0}", i))) {
            sign->SetActive(true);
            sign->Transform().MakeRect().SetAnchoredPosition({x - pitch / 2, 0});
        }
        SceneObject& slot = *row.FindChild(isResult ? "CombinationSlot_Sprite_Target"
                                                    : Format("CombinationSlot_Sprite_Source{0}", i + 1));
        slot.Transform().MakeRect().SetAnchoredPosition({x, 0});
        slot.Transform().MakeRect().SetWidth(pitch - kSignWidth);
        const std::string& id = isResult ? recipe.result : recipe.parts[i];
        slot.Get<CanvasCombUnitMouseHandler>().SetItem(id, !catalog.IsItemUnlocked(id));
    }
}

void Page::UpdateLootDescriptionList(const SkillDataSO& skill) {
    UpdateArchiveDescription(SkillTexts::Rest(skill), kTopPadding);
    const std::vector<std::string> descriptions = Texts::GetSkillDescriptions(skill);
    if (descriptions.size() == 1 && skill.MaxStack != 1)
        return UpdateArchiveDescription(descriptions.front(), kTopPadding);
    for (std::int32_t level = 1; const std::string& description : descriptions) {
        CreateLevelLabel(level++);
        CreateDescriptionText(description);
    }
}

void Page::UpdateArchiveDescription(const std::string& description, float topPadding) {
    if (IsBlank(description)) return;
    Append(*lootDesList, *titleTemplate, "TopSpacer").Get<LayoutElement>().SetPreferredHeight(topPadding);
    CreateDescriptionText(description);
}

void Page::CreateLevelLabel(std::int32_t level) {
    Label& label = Append(*lootDesList, *titleTemplate, Format("Level_{0}_Label", level)).Get<Label>();
    label.SetText(Format("<b>{0} {1}</b>", Texts::Word("Level_Title"), level));
    label.SetColor({0.2f, 0.2f, 0.2f, 1});
}

void Page::CreateDescriptionText(const std::string& description) {
    Append(*lootDesList, *descriptionTemplate, "Description").Get<Label>().SetText(description);
}

}  // namespace game
