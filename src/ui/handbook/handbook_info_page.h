#pragma once

#include "engine/scene/component.h"
#include "ui/handbook/handbook_catalog.h"

namespace engine {
class Image;
class Label;
class ScrollView;
}  // namespace engine

namespace game {

// The handbook's right page: the entry in focus, with its recipes or its description.
class HandbookInfoPage : public Component {
public:
    Ref<Image> picture, rarityBgImage;
    Ref<Label> nameText, textCost, rarityText, textTag, textMaxLevel;
    // From common to unique.
    std::vector<Color> rarityColors;
    Ref<ScrollView> list;
    // Inactive originals of what the list holds. A row's three slots are its two parts and their result.
    Ref<SceneObject> titleTemplate, descriptionTemplate, combRowTemplate;

    // Null empties the page.
    void Show(const CanvasGridUnitData* entry, const HandbookCatalog& catalog);

private:
    SceneObject& Append(const SceneObject& original);
    void UpdateCombFormula(const std::string& id, const HandbookCatalog& catalog);

    std::vector<Ref<SceneObject>> rows_;
};

}  // namespace game
