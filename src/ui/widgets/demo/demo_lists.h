#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_kinds.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"
#include "field/grid/input/key_board_data.h"

#include <string>
#include <vector>

namespace engine {
class Button;
class Image;
class Label;
class ScrollView;
class Sprite;
}  // namespace engine

namespace game {

class RarityColorController;
class SkillLevelRing;

struct WidgetsDemoEntry {
    std::string name;
    Ref<Sprite> picture;
    EItemRarity rarity = EItemRarity::Rank1;
    std::int32_t level = 0;
    bool operator==(const WidgetsDemoEntry&) const = default;
};

// A list as the camp's: keys or the mouse choose a row, Enter or the button takes it.
class WidgetsDemoList : public Component {
public:
    std::vector<WidgetsDemoEntry> entries;
    Ref<SceneObject> rowTemplate;
    Ref<ScrollView> view;
    Ref<Button> takeButton;
    // ---- the chosen entry
    Ref<Label> nameText;
    Ref<Image> picture;
    Ref<RarityColorController> card;
    Ref<SkillLevelRing> ring;
    Operations<std::string> taken;

    void Take();

    void OnStart() override;
    void OnUpdate() override;

private:
    void AddRow(std::int32_t index);
    void Select(std::int32_t index);

    std::vector<Ref<Button>> rows_;
    std::int32_t selected_ = -1;
};

// One key that can be changed: a click waits for the next key, Escape leaves it as it was.
class WidgetsDemoKey : public Component {
public:
    EKeyBoardType action = EKeyBoardType::Interact;
    Ref<Label> keyText;

    void Listen();

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void OnKeyBindingChanged(EKeyBoardType, EKeySlot, std::int32_t) { ShowKey(); }
    void ShowKey();

    bool isListening_ = false;
};

}  // namespace game
