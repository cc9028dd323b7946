#pragma once

#include "core/hooks/game_telemetry.h"
#include "diagnostics/telemetry/telemetry_session.h"
#include "engine/base/ordered_map.h"

namespace game {

// A set of options that the player was shown.
class TelemetryChoice {
public:
    std::string Id;
    // "skill_or_token" or "shop_slot".
    std::string Kind;
    std::int32_t MaxSelect = 1;
    // A choice that was shown before a restore is never resolved after it.
    std::string SessionId, SegmentId;
    std::vector<std::string> ContentIds, OptionIds;
    bool Resolved = false;
    // Of a shop's offer.
    std::string UnitId;
    std::int32_t Price = 0;
};

// Turns what the game tells GameTelemetry into the events of one session. No failure reaches the game: they
// are counted.
class TelemetryRecorder final : public TelemetryReceiver {
public:
    struct DamageBucket {
        std::int64_t Damage = 0, Hits = 0, Kills = 0;
    };

    TelemetryRecorder(TelemetrySession::Sink sink, std::function<std::int64_t()> milliseconds)
        : session_(std::move(sink), std::move(milliseconds)) {}

    TelemetrySession& Session() { return session_; }
    std::int64_t AdapterErrors() const { return adapterErrors_; }
    // The session's last events.
    void EndSession(std::string_view reason, std::int64_t droppedEvents);

    bool IsCapturing() const override { return session_.AcceptGameplay(); }

    // ---- runs, waves, damage, checkpoints and coins (telemetry_recorder.cpp)
    void BeginRun(std::string_view runId) override;
    void PhaseEntered(LevelState state, int round) override;
    void WaveStarted(int round, bool observedFromStart) override;
    void WaveEnded(std::string_view outcome, bool forced) override;
    void Milestone(std::string_view name) override;
    void EndRun(std::string_view outcome) override;
    void BeginDamageCommit() override;
    void DamageCommitted(std::string_view sourceId, std::int32_t applied, bool killed,
                         bool committed) override;
    void EndDamageCommit() override;
    void EnemyKilled(std::string_view sourceId) override;
    void AttachCheckpoint(TelemetryCheckpointText& text) override;
    void CheckpointPersisted(const TelemetryCheckpointText& text, std::int64_t revision) override;
    void RestoreRequested(const TelemetryCheckpointText& text) override;
    void RestoreFinished(std::string_view runId, const TelemetryCheckpointText& text, bool success) override;
    std::string NewTransactionId() override;
    void CoinChanged(const CoinChange& change) override;
    void Record(std::string_view eventName, FunctionRef<JsonValue()> payload) override;

    // ---- offers and purchases (telemetry_probes.cpp)
    JsonValue DescribeUnit(const Component* unit) override;
    std::shared_ptr<TelemetryChoice> PresentSkills(std::span<const Ref<SkillDataSO>> options, int maxSelect,
                                                   bool canSkip) override;
    void ResolveChoice(const std::shared_ptr<TelemetryChoice>& choice, std::string_view action,
                       std::span<const int> indices) override;
    void ObserveShopSlot(ShopSlot& slot) override;
    void Purchase(const PurchaseReport& purchase) override;

private:
    // What came to pass in the middle of a hit. It is told after the hit, so that the hit is in the ledger.
    struct Deferred {
        std::optional<std::string> waveOutcome, runOutcome;
        bool forced = false;
        std::optional<LevelState> phase;
        int round = 0;
    };

    // False after a failure.
    bool Guarded(FunctionRef<void()> work) noexcept;
    bool IsInWave() const { return IsCapturing() && !session_.AttemptId().empty(); }
    DamageBucket& GetDamageBucket(std::string_view sourceId);
    void FlushDamage();
    void Snapshot(std::string_view reason);
    TelemetrySession::Checkpoint ReadCheckpoint(const TelemetryCheckpointText& text);
    TelemetryChoice NewChoice(std::string kind, std::int32_t maxSelect) const;

    TelemetrySession session_;
    std::int64_t adapterErrors_ = 0;
    std::int32_t damageCommitDepth_ = 0;
    Deferred pending_;
    OrderedMap<std::string, DamageBucket> damage_;
    // The last offer of each slot, by the instance id of its object.
    std::map<std::int32_t, TelemetryChoice> shopOffers_;
};

}  // namespace game
