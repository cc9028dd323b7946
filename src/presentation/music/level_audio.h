#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/scene/component.h"

namespace game {

// The values of the level music's parameter.
enum class Audio_LevelType : std::int32_t { Shop, Battle, BossBattle };

// Chooses the music of the gameplay scene. It is one piece for the whole run: a parameter fades between shop,
// battle and boss without starting it anew.
class LevelAudio : public Component {
public:
    static constexpr const char* LevelTypeParameter = "LevelType";

    static Audio_LevelType GetCombatLevelType();
    static bool IsCombatBGMPlaying();
    static void PlayShopBGM();
    static void PlayCombatBGM();
    static void EnsureCombatBGM();

    void OnEnable() override;
    void OnDisable() override;

private:
    void OnSwitchLevelState(LevelState state);
};

// Keeps the listener with the princess in the camp and in a run, and at the origin elsewhere.
class AudioListenerTracker : public Component {
public:
    void OnEnable() override;
    void OnLateUpdate() override { ApplyPosition(); }
    void OnDisable() override;

private:
    enum class TrackMode { Origin, FollowPlayer };

    void RefreshTrackMode();
    void ApplyPosition();

    TrackMode trackMode_ = TrackMode::Origin;
};

}  // namespace game
