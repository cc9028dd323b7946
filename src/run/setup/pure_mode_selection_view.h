#pragma once

#include "core/prelude.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "engine/language/text_argument.h"
#include "engine/tween/tween.h"

#include <functional>

namespace engine {
class Button;
class Label;
class Sprite;
}  // namespace engine

namespace game {

// The sheet on which the items of a pure run are picked: numbered slots beside the handbook. It only shows;
// the rules are the teleporter's. All of it moves on real time.
class PureModeSelectionView : public Component {
public:
    // The slot has a button and a child "Number".
    Ref<SceneObject> layout, listContent, slotTemplate, BookHost;
    Ref<Sprite> gridSprite;
    Ref<Button> ConfirmButton, BackButton;
    Ref<Label> CountText, WarningText;

    Event<> LocaleChanged;

    static std::string Localized(std::string_view key, const TextArguments& arguments = {});

    // Only the first call counts.
    void Initialize(std::int32_t capacity);
    // Takes the first free slot. Cards never move, so the next one fills the gap that another has left.
    void AddCard(const std::string& id, const Ref<Sprite>& sprite, GridCellsShape shape,
                 std::function<void()> remove, bool animate);
    void RemoveCard(const std::string& id);
    void ShowSelectionLimit(std::int32_t capacity);
    // An empty hint shows no bubble.
    void SetConfirmHint(std::string text) { confirmHint_ = std::move(text); }

    void PlayOpen();
    void PlayClose(std::function<void()> onComplete);
    bool IsClosing() const { return isClosing_; }

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    struct Slot {
        Ref<SceneObject> object, card;
        std::string id;
        std::function<void()> remove;
    };

    void Animate(bool isOpening);

    std::vector<Slot> slots_;
    std::string confirmHint_;
    std::function<void()> onClosed_;
    bool isClosing_ = false;
    Tween transition_, warningShake_;
    SubscriptionBag subscriptions_, slotClicks_;
};

}  // namespace game
