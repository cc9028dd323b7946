#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/function_ref.h"
#include "engine/base/json.h"
#include "engine/base/ref.h"

#include <memory>
#include <optional>
#include <span>

namespace engine {
class Component;
}

namespace game {

class ShopSlot;
class SkillDataSO;
class TelemetryChoice;

// What the journal keeps inside a run's checkpoint; absent in checkpoints that never had any.
using TelemetryCheckpointText = std::optional<std::string>;

struct CoinChange {
    std::int32_t before = 0, requested = 0, after = 0;
    std::string_view reason = "unknown";
    // The balance was set, not changed by an amount.
    bool isBaseline = false;
    std::string_view transactionId;
};

struct PurchaseReport {
    ShopSlot* slot = nullptr;
    std::string_view contentId, unitId;
    std::int32_t price = 0;
    // "field", "princess", "storage" or "consumable".
    std::string_view destination;
    std::string_view transactionId;
};

// Takes the reports of GameTelemetry. Whoever writes the journal implements it; no operation may throw.
class TelemetryReceiver {
public:
    virtual ~TelemetryReceiver() = default;
    // A run is open and its events are taken.
    virtual bool IsCapturing() const = 0;
    virtual void AttachCheckpoint(TelemetryCheckpointText& text) = 0;
    virtual void BeginRun(std::string_view runId) = 0;
    virtual void PhaseEntered(LevelState state, int round) = 0;
    virtual void WaveStarted(int round, bool observedFromStart) = 0;
    virtual void WaveEnded(std::string_view outcome, bool forced) = 0;
    virtual void Milestone(std::string_view name) = 0;
    virtual void EndRun(std::string_view outcome) = 0;
    virtual void CheckpointPersisted(const TelemetryCheckpointText& text, std::int64_t revision) = 0;
    virtual void RestoreRequested(const TelemetryCheckpointText& text) = 0;
    virtual void RestoreFinished(std::string_view runId, const TelemetryCheckpointText& text,
                                 bool success) = 0;
    virtual void CoinChanged(const CoinChange& change) = 0;
    virtual void ResolveChoice(const std::shared_ptr<TelemetryChoice>& choice, std::string_view action,
                               std::span<const int> indices) = 0;
    virtual void ObserveShopSlot(ShopSlot& slot) = 0;
    virtual void Purchase(const PurchaseReport& purchase) = 0;
    virtual void BeginDamageCommit() = 0;
    virtual void DamageCommitted(std::string_view sourceId, std::int32_t applied, bool killed,
                                 bool committed) = 0;
    virtual void EndDamageCommit() = 0;
    virtual void EnemyKilled(std::string_view sourceId) = 0;
    virtual void Record(std::string_view eventName, FunctionRef<JsonValue()> payload) = 0;
    virtual std::string NewTransactionId() = 0;
    virtual JsonValue DescribeUnit(const Component* unit) = 0;
    virtual std::shared_ptr<TelemetryChoice> PresentSkills(std::span<const Ref<SkillDataSO>> options,
                                                           int maxSelect, bool canSkip) = 0;
};

// Where the game tells what happens in a run, for the journal that a player may switch on. Any code may call
// any hook at any time: nothing here throws, and while there is no journal a hook costs one test.
class GameTelemetry {
public:
    static bool Enabled() { return receiver_ != nullptr; }
    static bool Capturing() { return receiver_ && receiver_->IsCapturing(); }
    // Null ends the reports. The receiver must outlive its time here.
    static void SetReceiver(TelemetryReceiver* receiver) { receiver_ = receiver; }

    // After a run's checkpoint was captured. Without a journal an old text is emptied.
    static void AttachCheckpoint(TelemetryCheckpointText& text) {
        if (receiver_)
            receiver_->AttachCheckpoint(text);
        else if (text)
            text->clear();
    }

    // A new run has its id and seed.
    static void BeginRun(std::string_view runId) {
        if (receiver_) receiver_->BeginRun(runId);
    }
    // After each change of the level's state.
    static void PhaseEntered(LevelState state, int round) {
        if (receiver_) receiver_->PhaseEntered(state, round);
    }
    static void WaveStarted(int round, bool observedFromStart) {
        if (receiver_) receiver_->WaveStarted(round, observedFromStart);
    }
    static void WaveEnded(std::string_view outcome, bool forced) {
        if (receiver_) receiver_->WaveEnded(outcome, forced);
    }
    static void Milestone(std::string_view name) {
        if (receiver_) receiver_->Milestone(name);
    }
    // "defeat" or "victory_exit".
    static void EndRun(std::string_view outcome) {
        if (receiver_) receiver_->EndRun(outcome);
    }
    // A save file that holds a run was written.
    static void CheckpointPersisted(const TelemetryCheckpointText& text, std::int64_t revision) {
        if (receiver_) receiver_->CheckpointPersisted(text, revision);
    }
    // A saved run begins to load.
    static void RestoreRequested(const TelemetryCheckpointText& text) {
        if (receiver_) receiver_->RestoreRequested(text);
    }
    static void RestoreFinished(std::string_view runId, const TelemetryCheckpointText& text, bool success) {
        if (receiver_) receiver_->RestoreFinished(runId, text, success);
    }
    // Every change of the run's coins.
    static void CoinChanged(const CoinChange& change) {
        if (receiver_) receiver_->CoinChanged(change);
    }
    // "select" with the chosen indices, "skip" or "reroll".
    static void ResolveChoice(const std::shared_ptr<TelemetryChoice>& choice, std::string_view action,
                              std::span<const int> indices = {}) {
        if (receiver_) receiver_->ResolveChoice(choice, action, indices);
    }
    static void ObserveShopSlot(ShopSlot& slot) {
        if (receiver_) receiver_->ObserveShopSlot(slot);
    }
    static void Purchase(const PurchaseReport& purchase) {
        if (receiver_) receiver_->Purchase(purchase);
    }
    // Around each change of an enemy's health: ends of waves and runs inside it are reported after it.
    static void BeginDamageCommit() {
        if (receiver_) receiver_->BeginDamageCommit();
    }
    static void DamageCommitted(std::string_view sourceId, std::int32_t applied, bool killed,
                                bool committed) {
        if (receiver_) receiver_->DamageCommitted(sourceId, applied, killed, committed);
    }
    static void EndDamageCommit() {
        if (receiver_) receiver_->EndDamageCommit();
    }
    static void EnemyKilled(std::string_view sourceId) {
        if (receiver_) receiver_->EnemyKilled(sourceId);
    }
    // The payload is made only while events are taken.
    static void Record(std::string_view eventName, FunctionRef<JsonValue()> payload) {
        if (receiver_) receiver_->Record(eventName, payload);
    }

    // Ties a purchase, its coins and its events together. Empty while nothing is taken.
    static std::string NewTransactionId() {
        if (!receiver_) return {};
        return receiver_->NewTransactionId();
    }
    // Names a unit inside a payload; null while nothing is taken.
    static JsonValue DescribeUnit(const Component* unit) {
        if (!receiver_) return {};
        return receiver_->DescribeUnit(unit);
    }
    // Keep the answer for ResolveChoice.
    static std::shared_ptr<TelemetryChoice> PresentSkills(std::span<const Ref<SkillDataSO>> options,
                                                          int maxSelect, bool canSkip) {
        if (!receiver_) return nullptr;
        return receiver_->PresentSkills(options, maxSelect, canSkip);
    }

private:
    static inline TelemetryReceiver* receiver_ = nullptr;
};

}  // namespace game
