#pragma once

#include <functional>

#include "meta/unlocks/unlock_window.h"

namespace game {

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
