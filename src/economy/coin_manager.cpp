/*
 * Keeps the player's coins as two numbers: the balance that can be spent and the amount shown,
 * which may lag behind while coins fly. Every change of the balance passes through StoreBalance,
 * which clamps it and reports it to telemetry. ChangeBalance moves both numbers at once, while
 * animated gains let the shown one catch up in UpdateDisplayCoin. CollectFor brings coins still in
 * flight into the balance when a price needs them.
 */
#include "economy/coin_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "economy/pickups.h"
#include "economy/unit_moves.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/player_controller.h"
#include "presentation/effects/particle_manager.h"
#include "skills/skill_event_manager.h"

namespace game {

Event<std::int32_t> CoinManager::OnUpdateCoin;

namespace {
// The event is static and would otherwise keep its listeners past a reset.
REGISTER_HOOK(ProcessStage::Reset, "CoinManager", [] { CoinManager::OnUpdateCoin.Clear(); });
}

REGISTER_TYPE(CoinManager).Field("coinRange", &CoinManager::coinRange).Field("player", &CoinManager::player);
// Without it, TryGetCoinSpawnPosition looks for a PlayerController instead.
MAY_STAY_EMPTY(CoinManager, "player");

// Takes the wanted balance, not the difference. With a range of 0 to 100, going from 95 to 115
// stores 100 but reports 20 as requested, so the clamped part stays visible. Listeners aren't
// told.
void CoinManager::StoreBalance(std::int64_t requested, const Cause& cause) {
    const std::int32_t before = coin_;
    coin_ = Clamp(ClampToInt32(requested), coinRange.x, coinRange.y);
    GameTelemetry::CoinChanged({.before = before,
                                .requested = ClampToInt32(requested - before),
                                .after = coin_,
                                .reason = cause.reason,
                                .isBaseline = cause.isBaseline,
                                .transactionId = cause.transactionId});
}

void CoinManager::ChangeBalance(std::int64_t requested, const Cause& cause) {
    StoreBalance(requested, cause);
    displayCoin_ = coin_;
    CallUpdateCoin(coin_);
}

// The amount passed on is the shown one, which can be below the balance.
void CoinManager::CallUpdateCoin(std::int32_t coin) {
    OnUpdateCoin.Raise(coin);
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnCoinChanged);
}

void CoinManager::SetCoin(std::int32_t coinValue) {
    ChangeBalance(coinValue, {.reason = "set_or_reconcile", .isBaseline = true, .transactionId = {}});
}

void CoinManager::GetCoin(std::int32_t coinValue) {
    // Added in 64 bits, so a large gain is clamped instead of overflowing.
    ChangeBalance(std::int64_t{coin_} + coinValue, {});
}

void CoinManager::ConsumeCoin(std::int32_t coinValue) {
    ConsumeCoinWithTelemetry(coinValue, "unknown", {}, true);
}

void CoinManager::ConsumeCoinWithoutAudio(std::int32_t coinValue) {
    ConsumeCoinWithTelemetry(coinValue, "unknown", {}, false);
}

// Doesn't ask whether the price can be paid: a shortfall is clamped at the lower bound. Callers
// check with CollectFor first.
void CoinManager::ConsumeCoinWithTelemetry(std::int32_t coinValue, std::string_view reason,
                                           std::string_view transactionId, bool playAudio) {
    ChangeBalance(std::int64_t{coin_} - coinValue, {.reason = reason, .transactionId = transactionId});
    if (playAudio) unit_moves::PlaySound(AudioKey::_SFX_Interact_Coin_Cost);
}

// Leaves the shown amount and the listeners alone; the caller has to follow up.
void CoinManager::AddCoinImmediately(std::int32_t coinValue) {
    StoreBalance(std::int64_t{coin_} + coinValue, {});
}

void CoinManager::UpdateDisplayCoin(std::int32_t coinValue, bool creditCoin) {
    // Must come first, as the balance caps the shown amount below.
    if (creditCoin) AddCoinImmediately(coinValue);
    // Balance 15, shown 10: an arriving 5 shows 15. Had 3 been spent meanwhile, both would be 12,
    // and the cap keeps them there.
    displayCoin_ = std::min(AddSaturating(displayCoin_, coinValue), coin_);
    CallUpdateCoin(displayCoin_);
    unit_moves::PlaySound(AudioKey::_SFX_Interact_Coin_Get);
}

void CoinManager::Burst(Vector3 position, std::int32_t coinValue, bool creditOnArrival) {
    auto* generator = CoinGenerator::TryGetExisting();
    // Without pickups that can arrive anywhere, the coins would be lost.
    if (generator && generator->CanSpawn())
        generator->SpawnCoins(position, coinValue, creditOnArrival);
    else
        UpdateDisplayCoin(coinValue, creditOnArrival);
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot("OnCoinGet", position.XY());
}

void CoinManager::GetCoinWithAnimation(Vector3 position, std::int32_t coinValue) {
    if (coinValue > 0) Burst(position, coinValue, true);
}

void CoinManager::GetCoinImmediatelyWithAnimation(Vector3 position, std::int32_t coinValue) {
    if (coinValue <= 0) return;
    // Credited before the burst: without pickups the burst updates the display at once, capped by
    // the balance.
    AddCoinImmediately(coinValue);
    Burst(position, coinValue, false);
}

void CoinManager::GetCoinWithAnimation(ECoinSpawnPos spawnPos, std::int32_t coinValue) {
    if (coinValue <= 0) return;
    Vector3 position;
    TryGetCoinSpawnPosition(spawnPos, position) ? GetCoinWithAnimation(position, coinValue)
                                                : GetCoin(coinValue);
}

void CoinManager::GetCoinImmediatelyWithAnimation(ECoinSpawnPos spawnPos, std::int32_t coinValue) {
    if (coinValue <= 0) return;
    Vector3 position;
    if (TryGetCoinSpawnPosition(spawnPos, position))
        return GetCoinImmediatelyWithAnimation(position, coinValue);
    // With no place to start from, the coins are credited and shown without a burst.
    GetCoin(coinValue);
}

void CoinManager::GetSaleCoinWithAnimation(Vector3 fallbackPosition, std::int32_t coinValue) {
    Vector3 position;
    // A failed lookup has set the position to zero, so the fallback is assigned after it.
    if (!TryGetCoinSpawnPosition(ECoinSpawnPos::Sell, position)) position = fallbackPosition;
    GetCoinWithAnimation(position, coinValue);
}

// Base and Sell share one source. On failure the position is still written, as zero.
bool CoinManager::TryGetCoinSpawnPosition(ECoinSpawnPos spawnPos, Vector3& position) const {
    const SceneObject* source = nullptr;
    if (spawnPos == ECoinSpawnPos::Player) {
        source = player.Get();
        if (const auto* princess = source ? nullptr : World().FindFirst<PlayerController>())
            source = &princess->Object();
    } else if (spawnPos == ECoinSpawnPos::Base || spawnPos == ECoinSpawnPos::Sell) {
        if (const auto* board = GameBlackBoard::TryGetExisting())
            source = board->GetGameData<SceneObject>(EGameData::BasementTower_GO);
    }
    position = source ? source->Transform().Position() : Vector3{};
    return source != nullptr;
}

// Coins still owed count too: a balance of 10 with 3 in flight can pay 12.
bool CoinManager::CanPay(std::int32_t price) const {
    const auto* generator = CoinGenerator::TryGetExisting();
    return CheckCoin(price) || (generator && AddSaturating(coin_, generator->Owed()) >= price);
}

// Makes the price payable but doesn't take it. Pickups are left flying if the balance suffices or
// even they wouldn't be enough.
bool CoinManager::CollectFor(std::int32_t price) {
    if (!CheckCoin(price) && CanPay(price)) {
        CreditPickupsInFlight();
        // Or who adds up what is spent would take this price for a smaller one.
        CallUpdateCoin(displayCoin_);
    }
    // Asked again, since the credit passes through the clamp.
    return CheckCoin(price);
}

void CoinManager::CreditPickupsInFlight() {
    auto* generator = CoinGenerator::TryGetExisting();
    // Taking the owed sum clears it at the generator, so it isn't credited a second time on
    // arrival.
    if (const std::int32_t owed = generator ? generator->TakeOwed() : 0; owed > 0) AddCoinImmediately(owed);
}

}  // namespace game
