#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/language/text_argument.h"
#include "engine/scene/component.h"

#include <functional>
#include <optional>

namespace engine {
class Button;
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

class RarityColorController;
class SkillBondDataSO;
class SkillDataSO;

// The card of one skill in a choice: its picture, name and level, the numbers that taking it would give, the
// tokens that it needs and the bonds that it would complete.
class SkillOptionUI : public Component {
public:
    using SelectHandler = std::function<void(SkillDataSO*, SkillOptionUI&)>;

    Ref<Label> nameText, stackText, descriptionText;
    // Says that the player has to fire the skill, and with which key.
    Ref<Label> activeText;
    Ref<Label> restText;
    Ref<Image> iconImage;
    Ref<Button> selectButton;
    Ref<RarityColorController> rarityColorController;
    // Tells the rarity without its colour: one sprite for each, from rarity 1.
    Ref<Image> rarityPips;
    std::vector<Ref<Sprite>> rarityPipSprites;
    Ref<Image> skillTokenIcon, skillTokenIcon1;
    Ref<SceneObject> skillBondIndicator;
    Ref<Image> skillBondIndicatorImage;
    Ref<Sprite> skillBondIndicatorNormalSprite, skillBondIndicatorHoverSprite;
    // It is authored on the card's left.
    Ref<SceneObject> skillBondHintPanel;
    Ref<SceneObject> skillBondHintContent, skillBondHintItemTemplate;

    // Shows what taking the skill would change. With `unfoldUpgradeInfo` an owned skill is shown as it is.
    void SetSkillData(SkillDataSO& data, bool unfoldUpgradeInfo, SelectHandler onSelect);
    void SetSkillPreview(SkillDataSO& data, std::int32_t level);
    SkillDataSO* SkillData() const { return skillData.Get(); }
    // The bonds of the rightmost card stand on its left; all others have theirs on the right.
    void ConfigureSkillBondHintPanelPosition(bool isRightmostOption);

    void OnClick();
    void OnSkillBondIndicatorPointerEnter();
    void OnSkillBondIndicatorPointerExit();

    void OnCreate() override;
    void OnUpdate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    // The level that the card offers, and the owned one that it is compared with.
    struct Levels {
        std::int32_t target = 1;
        std::optional<std::int32_t> current;
    };
    struct Placement {
        Vector2 anchorMin, anchorMax, pivot, position;
    };
    struct BondLine {
        Ref<SceneObject> object;
        Ref<SkillBondDataSO> bond;
    };

    void Fill(SkillDataSO& data, const Levels& levels, SelectHandler onSelect);
    void ShowHowToFire();
    void ShowTokenIcons();
    void RebuildBondHint();
    void AddBondLine(SkillBondDataSO& bond, const SkillDataSO& partner);
    void WriteBondLines();

    Ref<SkillDataSO> skillData;
    SelectHandler onSelectCallback;
    std::vector<BondLine> bondLines_;
    std::optional<Placement> authoredBondPlacement_;
    // Whether it was last written for somebody who plays by finger, and so needs no key.
    bool isForTouch_ = false;
    SubscriptionBag subscriptions_;
};

}  // namespace game
