#pragma once

#include <functional>

#include "meta/unlocks/unlock_window.h"

namespace game {

// One land in the list. The card on the same object has the lock, the price and the highlight.
class SceneUnlockerCard : public Component {
public:
    void Initialize(std::string_view sceneId);
    const std::string& SceneId() const { return sceneId_; }
    // While the card plays its unlocking, the look follows at the end of that.
    void Refresh(bool isUnlocked) const;

private:
    std::string sceneId_;
};

// Sells the way to the lands on which runs are played.
class SceneUnlockerPanel final : public UnlockWindow {
public:
    static constexpr std::string_view TemplatePath = "Prefabs/UI/SceneUnlocker/SceneUnlockerUI";

    // Opens the window, which is made on first use. After true, and only then, `closed` runs exactly once.
    static bool Show(std::string_view sceneId, std::function<void()> closed);
    void Purchase();
    void UnlockSelected() override { Purchase(); }

    void OnUpdate() override;
    void OnDisable() override;

private:
    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;
    void CompleteClose();
    bool IsUnlocked(const std::string& id) const;

    IdList unlockedIds_;
    std::function<void()> closed_;
    float defaultSceneNameSpacing_ = 0;
    bool wasOpen_ = false;
};

}  // namespace game
