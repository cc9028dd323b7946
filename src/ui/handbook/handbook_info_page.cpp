#include "ui/handbook/handbook_info_page.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/handbook_texts.h"

namespace game {

using Page = HandbookInfoPage;

REGISTER_TYPE(HandbookInfoPage)
    .Field("picture", &Page::picture)
    .Field("rarityBgImage", &Page::rarityBgImage)
    .Field("nameText", &Page::nameText)
    .Field("textCost", &Page::textCost)
    .Field("rarityText", &Page::rarityText)
    .Field("textTag", &Page::textTag)
    .Field("textMaxLevel", &Page::textMaxLevel)
    .Field("rarityColors", &Page::rarityColors)
    .Field("list", &Page::list)
    .Field("titleTemplate", &Page::titleTemplate)
    .Field("descriptionTemplate", &Page::descriptionTemplate)
    .Field("combRowTemplate", &Page::combRowTemplate);

void Page::Show(const CanvasGridUnitData* entry, const HandbookCatalog& catalog) {
    const HandbookTexts texts = entry ? HandbookTexts::Of(*entry) : HandbookTexts();
    const auto show = [](Label& line, const std::string& text) {
        line.SetText(text);
        line.Object().SetActive(!text.empty());
    };
    show(*nameText, texts.name);
    show(*rarityText, texts.rarity);
    show(*textCost, texts.cost);
    show(*textMaxLevel, texts.maxLevel);
    show(*textTag, texts.tags);
    picture->SetSprite(entry ? entry->Sprite : nullptr);
    picture->SetEnabled(picture->Sprite() != nullptr);
    const bool hasBadge = texts.badge && *texts.badge < rarityColors.size();
    rarityBgImage->SetEnabled(hasBadge);
    if (hasBadge) rarityBgImage->SetColor(rarityColors[*texts.badge]);

    for (const Ref<SceneObject>& row : std::exchange(rows_, {})) {
        row->SetActive(false);
        World().Destroy(*row);
    }
    if (!texts.description.empty()) Append(*descriptionTemplate).Get<Label>().SetText(texts.description);
    if (entry && HandbookItem::Of(entry->DataSO.Get())) UpdateCombFormula(entry->ID, catalog);
    Layouts::RebuildNow(*list->Content());
    list->StopMovement();
    list->SetVerticalPosition(1);
}

SceneObject& Page::Append(const SceneObject& original) {
    return *rows_.emplace_back(Instantiate(original, {.parent = list->Content(), .active = true}));
}

void Page::UpdateCombFormula(const std::string& id, const HandbookCatalog& catalog) {
    const auto addTitle = [this](std::string_view key) {
        Append(*titleTemplate).Get<Label>().SetText(HandbookTexts::Word(key));
    };
    const auto addSection = [&](std::string_view key, const std::vector<HandbookCatalog::Recipe>& recipes) {
        if (!recipes.empty()) addTitle(key);
        for (const auto& [first, second, result] : recipes) {
            const auto slots = Append(*combRowTemplate).GetAllBelow<CanvasCombUnitMouseHandler>();
            const std::string* ids[] = {&first, &second, &result};
            for (std::size_t i = 0; i < std::size(ids); ++i)
                slots.at(i)->SetItem(*ids[i], !catalog.IsItemUnlocked(*ids[i]));
        }
    };
    addSection("Need_Title", HandbookCatalog::RecipesFor(id));
    addSection("Combine_Title", HandbookCatalog::RecipesWith(id));
    if (rows_.empty()) addTitle("NoRelativeCombination");
}

}  // namespace game
