#pragma once

#include "camp/rescue/in_run_event_catalog.h"
#include "core/scene/singleton.h"
#include "ui/widgets/windows/open_window.h"

#include <functional>

namespace engine {
class Button;
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

// The card that offers a rescue, reports how one went, or shows somebody's line. It locks the field while it
// is up.
class InRunEventPanel : public Component {
public:
    Ref<Label> titleLabel, npcLabel, descriptionLabel, objectiveLabel;
    Ref<Label> acceptLabel, declineLabel;
    Ref<Image> portrait, contentBackground;
    Ref<Button> acceptButton, declineButton;

    // The scene's one, which is made when it is first needed.
    static InRunEventPanel& Instance();

    void ShowOffer(const InRunEventDefinition* definition, std::function<void()> accept,
                   std::function<void()> decline);
    void ShowResult(std::string_view message, bool isSuccess);
    void ShowNpcDialogue(const InRunEventDefinition* definition);
    void Show();
    void Hide() { Object().SetActive(false); }
    void Accept() { CloseAndCall(std::move(acceptCallback_)); }
    void Decline() { CloseAndCall(std::move(declineCallback_)); }

    void OnCreate() override;
    void OnDisable() override;

private:
    // Leaves one button and no callbacks.
    void Fill(std::string_view title, std::string_view description, const InRunEventDefinition* pictured,
              const Color& card, std::string_view buttonKey);
    void CloseAndCall(std::function<void()> callback);
    void ShowDecline(bool isShown);

    // An offer doesn't take Escape for an answer.
    OpenWindow place_{[this] {
        if (!acceptCallback_ && !declineCallback_) Hide();
    }};
    std::function<void()> acceptCallback_, declineCallback_;
};

class InRunEventPlaceholderVisuals {
public:
    // Somebody's picture; for one who has none yet, a plain figure in the event's colour.
    static Sprite* GetNpcSprite(const InRunEventDefinition* definition);
};

}  // namespace game
