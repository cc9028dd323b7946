#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>

namespace engine {
class Label;
}

namespace game {

class EnemyBase;
class RunCheckpointData;

// The round and the kills of the run. Either label may be missing.
class LevelUI : public Component {
public:
    Ref<Label> waveLabel, killedLabel;

    // Gives the "∞" at the end of an endless round's text its own size.
    static std::string FormatRoundText(std::string_view text);
    void SetWaveText(std::string_view text);
    void SetKilledCount(std::string_view text);
    // The kills are the run's, so they are saved with it.
    void CaptureCheckpoint(RunCheckpointData& checkpoint) const;
    void RestoreCheckpoint(const RunCheckpointData& checkpoint);

    void OnEnable() override;
    void OnStart() override { ShowKills(0); }
    void OnDisable() override;

private:
    void ShowKills(std::int32_t count);
    void OnKilledEnemy(EnemyBase* enemy, const std::string& sourceId);

    std::int32_t killedCount_ = 0;
};

// The round alone: "3/12".
class WaveNumber : public Component {
public:
    Ref<Label> waveLabel;

    void OnEnable() override;
    void OnDisable() override;
};

}  // namespace game
