#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

namespace engine {
class ScrollView;
}

namespace game {

struct ProducerSection {
    std::string title;
    std::vector<std::string> lines;
};

// Builds the credits in a scroll view, and rolls them. A title or line that is a key of the table "Credits"
// is shown in the player's language.
class ProducerListScroller : public Component {
public:
    Ref<ScrollView> scrollRect;
    // Left open, the scroll view's.
    Ref<SceneObject> content;
    Ref<SceneObject> textItemPrefab;
    float scrollSpeed = 40, startDelay = 1;
    bool loop = true, useUnscaledTime = true;
    float extraBottomPadding = 120;
    std::vector<ProducerSection> sections;

    void SetSections(std::vector<ProducerSection> newSections);
    void BuildList();
    void ResetPosition();
    void StartScroll();
    void StopScroll() { scrollRoutine_.Stop(); }
    float CalculateMaxOffset() const;

    void OnCreate() override;
    void OnEnable() override { StartScroll(); }
    void OnDisable() override { StopScroll(); }

private:
    void ClearChildren();
    void CreateText(const std::string& text, bool isBold);
    Routine Scroll();

    RoutineHandle scrollRoutine_;
};

// Moves its rectangle up by its own height, once.
class AutoScroll : public Component {
public:
    float totalTime = 30;

    void StartScroll() { scrollProgress_ = 0; }

    void OnCreate() override;
    void OnUpdate() override;

private:
    // Above 1 while it stands.
    float scrollProgress_ = 2;
};

}  // namespace game
