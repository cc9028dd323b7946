#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>

namespace engine {
class Label;
}

namespace game {

class EnemyBase;

// The round and the kills of the run. Either label may be missing.
class LevelUI : public Component {
public:
    Ref<Label> waveLabel, killedLabel;

    // Gives the "∞" at the end of an endless round's text its own size.
    static std::string FormatRoundText(std::string_view text);
    void SetWaveText(std::string_view text);
    void SetKilledCount(std::string_view text);

    void OnEnable() override;
    void OnStart() override { SetKilledCount("0"); }
    void OnDisable() override;

private:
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
