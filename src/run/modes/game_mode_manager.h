#pragma once

#include "core/scene/singleton.h"
#include "run/modes/game_mode_data.h"

namespace game {

// Applies the rules of the mode that the run is played in, and takes them back.
class GameModeManager : public Singleton<GameModeManager> {
public:
    Ref<GameModeProfile> profile;
    Event<EGameMode> OnModeApplied;

    void OnEnable() override;
    void OnStart() override { Init(false); }
    void OnDisable() override { sceneEvents_.Clear(); }
    void OnDestroy() override { RevertCurrent(); }

    EGameMode CurrentMode() const { return currentMode_; }
    // Null for a mode without a record, and while none is applied.
    GameModeData* CurrentModeData() const { return currentModeData_.Get(); }
    bool Is(EGameMode mode) const { return currentMode_ == mode; }

    // Applies the mode that the player has chosen; one that is in force already only when forced.
    void Init(bool forceReapply);
    void SetMode(EGameMode mode);
    void RevertCurrent();

private:
    // An effect that fails is logged, and the others go on.
    void RunEffect(GameModeEffect* effect, void (GameModeEffect::*step)(const GameModeContext&),
                   std::string_view stepName);

    GameModeContext context_;
    Ref<GameModeData> currentModeData_;
    SubscriptionBag sceneEvents_;
    EGameMode currentMode_ = EGameMode::Standard;
    bool applied_ = false;
};

}  // namespace game
