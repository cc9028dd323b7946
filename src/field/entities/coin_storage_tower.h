#pragma once

#include "field/entities/tower_base.h"

namespace game {

// A tower that pays coins whenever a new round begins.
class CoinStorageTower final : public TowerBase {
public:
    std::int32_t coinEachRoundSpawn = 3;

    void OnDisable() override { roundSwitch_.Disconnect(); }

protected:
    void RegistEvents() override;

private:
    void PayCoins(std::int32_t round, std::int32_t maxRound);

    Subscription roundSwitch_;
};

}  // namespace game
