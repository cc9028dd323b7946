/*
 * Receives the game's reports on runs, phases, waves, damage, checkpoints and coins and passes
 * them on to the session as events. Work that may throw runs in Guarded, which counts failures
 * instead of letting them out. Damage is summed per source in a ledger and emitted when a wave
 * closes, before the session drops the attempt id that the events carry. Between BeginDamageCommit
 * and the matching EndDamageCommit, ends of waves and runs and changes of phase wait in pending_
 * and are then replayed.
 */
#include "diagnostics/telemetry/telemetry_recorder.h"

#include "diagnostics/telemetry/telemetry_build_snapshot.h"
#include "engine/registry/records.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

namespace game {
namespace {

// With the one for all the rest, the ledger has 1024 rows at most.
constexpr std::size_t kMostDamageSources = 1023;

}  // namespace

// Calls may be nested. An inner failure is counted and swallowed there, so the outer call goes on
// and still returns true.
bool TelemetryRecorder::Guarded(FunctionRef<void()> work) noexcept {
    try {
        work();
        return true;
    } catch (...) {
        ++adapterErrors_;
        return false;
    }
}

// The ledger goes first, as its events need the attempt id that EndWave clears. With no wave open,
// EndWave does nothing.
void TelemetryRecorder::EndSession(std::string_view reason, std::int64_t droppedEvents) {
    FlushDamage();
    session_.EndWave("interrupted_unknown");
    session_.Emit("session_ended", {{"reason", reason},
                                    {"run_outcome", "interrupted_unknown"},
                                    {"dropped_events", droppedEvents},
                                    {"adapter_errors", adapterErrors_}});
}

// ---- runs, phases and waves

void TelemetryRecorder::BeginRun(std::string_view runId) {
    // A repeated report of the run being captured must not wipe its ledger and offers.
    if (IsCapturing() && runId == session_.RunId()) return;
    Guarded([&] {
        damage_.clear();
        shopOffers_.clear();
        // The session refuses to begin a run while it is restoring, and a failed restore leaves it
        // so. This has to come before BeginRun.
        session_.ResetFailedRestoreForNewRun();
        session_.BeginRun(runId, true);
    });
}

void TelemetryRecorder::PhaseEntered(LevelState state, int round) {
    // Phases passed through while loading are not the player's. RestoreFinished enters the level's
    // actual phase afterwards.
    if (session_.Restoring()) return;
    if (damageCommitDepth_ > 0) {
        // Only one phase is held, so of two changes within a hit the later one is told.
        pending_.phase = state;
        pending_.round = round;
        return;
    }
    Guarded([&] {
        // A run can be under way before the session has heard of it. It is then begun as observed,
        // not started, so its history is marked as incomplete.
        if (const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint();
            run && session_.RunId().empty())
            session_.BeginRun(run->RunId(), false);
        session_.EnterPhase(EnumName(state), round);
        if (state == LevelState::Shop) Snapshot("shop_entered");
    });
}

void TelemetryRecorder::WaveStarted(int round, bool observedFromStart) {
    if (!IsCapturing() || IsInWave()) return;
    Guarded([&] {
        damage_.clear();
        session_.StartWave(round, observedFromStart);
        // Taken after StartWave, so that the snapshot carries the new attempt id.
        Snapshot(observedFromStart ? "combat_start_resolved" : "mid_wave_observed");
    });
}

void TelemetryRecorder::WaveEnded(std::string_view outcome, bool forced) {
    if (!IsInWave()) return;
    Guarded([&] {
        if (damageCommitDepth_ > 0) {
            // By the end of the hit the board may be cleaned up already.
            if (!pending_.waveOutcome) Snapshot("wave_end_before_reentrant_cleanup");
            pending_.waveOutcome = outcome;
            // Once forced, the wave stays forced, even if a later call in the same hit says
            // otherwise; the outcome, by contrast, is that of the last call.
            pending_.forced |= forced;
            return;
        }
        if (forced) session_.Emit("run_integrity_changed", {JsonMember{"reason", "forced_wave_end"}});
        // The ledger and the snapshot belong to the attempt, so both go out before EndWave clears
        // its id.
        FlushDamage();
        Snapshot("wave_ended");
        session_.EndWave(outcome);
    });
}

void TelemetryRecorder::Milestone(std::string_view name) {
    Guarded([&] { session_.Milestone(name); });
}

void TelemetryRecorder::EndRun(std::string_view outcome) {
    if (!IsCapturing()) return;
    Guarded([&] {
        if (damageCommitDepth_ > 0) {
            pending_.runOutcome = outcome;
            return;
        }
        // The session's EndRun would close an open wave too, but without flushing the ledger. By
        // closing it here first, the damage is told, and the session finds no wave left.
        WaveEnded(TelemetrySession::WaveOutcomeOf(outcome), false);
        Snapshot("run_ended");
        session_.EndRun(outcome);
    });
}

// ---- the ledger of damage

void TelemetryRecorder::BeginDamageCommit() {
    if (IsCapturing()) ++damageCommitDepth_;
}

void TelemetryRecorder::EndDamageCommit() {
    // Only the outermost end replays. After two begins the first end takes the depth from 2 to 1
    // and returns, and the second reaches 0. An end without a begin is ignored.
    if (damageCommitDepth_ == 0 || --damageCommitDepth_ > 0) return;
    // Emptied before the replay, so nothing is told twice. The depth is 0 by now, so the calls
    // below act at once. The wave comes before the run, since EndRun would otherwise close it with
    // an outcome derived from its own.
    const Deferred due = std::exchange(pending_, Deferred());
    if (due.waveOutcome) WaveEnded(*due.waveOutcome, due.forced);
    if (due.runOutcome) EndRun(*due.runOutcome);
    if (due.phase) PhaseEntered(*due.phase, due.round);
}

void TelemetryRecorder::DamageCommitted(std::string_view sourceId, std::int32_t applied, bool killed,
                                        bool committed) {
    if (!IsInWave() || !committed) return;
    Guarded([&] {
        DamageBucket& bucket = GetDamageBucket(sourceId);
        // A negative amount adds no damage, but the hit is still counted.
        bucket.Damage = AddChecked(bucket.Damage, std::max(0, applied));
        ++bucket.Hits;
        if (killed) ++bucket.Kills;
    });
}

void TelemetryRecorder::EnemyKilled(std::string_view sourceId) {
    if (IsInWave()) Guarded([&] { ++GetDamageBucket(sourceId).Kills; });
}

TelemetryRecorder::DamageBucket& TelemetryRecorder::GetDamageBucket(std::string_view sourceId) {
    const std::string_view key = sourceId.empty() ? "unknown" : sourceId;
    // Known sources are found before the limit is looked at, so they keep their own row when the
    // ledger is full. With 1022 rows a new source gets row 1023; the next one opens
    // "other_overflow" as row 1024, and all later newcomers share it.
    if (DamageBucket* known = damage_.Find(key)) return *known;
    return damage_[std::string(damage_.size() < kMostDamageSources ? key : "other_overflow")];
}

void TelemetryRecorder::FlushDamage() {
    for (const auto& [source, bucket] : damage_)
        session_.Emit("combat_source_summary",
                      {{"source_content_id", source},
                       {"applied_hp_damage", std::to_string(bucket.Damage)},
                       {"hits", bucket.Hits},
                       {"kills", bucket.Kills},
                       {"coverage", "enemy_hp_commits_excluding_execution_health_clear"},
                       {"kill_coverage", "enemy_death_excluding_self_suicide"},
                       {"additive_scope", "single_master_ledger"}});
    // Makes a second flush harmless: it finds nothing to emit.
    damage_.clear();
}

// ---- checkpoints

void TelemetryRecorder::AttachCheckpoint(TelemetryCheckpointText& text) {
    Guarded([&] {
        // In the middle of a hit no checkpoint is taken, as the ledger and the deferred events are
        // not settled yet.
        const auto checkpoint = damageCommitDepth_ > 0 ? std::nullopt : session_.CaptureCheckpoint();
        text = checkpoint ? RecordToJson(*checkpoint) : "";
    });
}

TelemetrySession::Checkpoint TelemetryRecorder::ReadCheckpoint(const TelemetryCheckpointText& text) {
    TelemetrySession::Checkpoint checkpoint;
    // Text that can't be read counts as an error and leaves the checkpoint empty, so a restore can
    // go on without it.
    if (text) Guarded([&] { checkpoint = RecordFromJson<TelemetryCheckpoint>(*text); });
    return checkpoint;
}

void TelemetryRecorder::CheckpointPersisted(const TelemetryCheckpointText& text, std::int64_t revision) {
    Guarded([&] {
        session_.Emit("checkpoint_persisted", {{"checkpoint", DescribeCheckpoint(ReadCheckpoint(text))},
                                               {"revision", std::to_string(revision)}});
    });
}

void TelemetryRecorder::RestoreRequested(const TelemetryCheckpointText& text) {
    const bool hasBegun = Guarded([&] {
        // BeginRestore ends the wave, so its damage has to be told before.
        FlushDamage();
        session_.BeginRestore(ReadCheckpoint(text));
        shopOffers_.clear();
    });
    // The session must enter its restoring state even if the work above failed. If it had already
    // done so, BeginRestore sees the open request and returns.
    if (!hasBegun) Guarded([&] { session_.BeginRestore(std::nullopt); });
}

void TelemetryRecorder::RestoreFinished(std::string_view runId, const TelemetryCheckpointText& text,
                                        bool success) {
    Guarded([&] {
        session_.CompleteRestore(runId, ReadCheckpoint(text), success);
        damage_.clear();
        shopOffers_.clear();
        const LevelManager* level = LevelManager::TryGetExisting();
        if (!success || !level) return;
        // CompleteRestore has opened a new segment with no phase, so the phase is entered again
        // before the snapshot is taken.
        session_.EnterPhase(EnumName(level->State()), level->Round());
        Snapshot("restore_completed");
    });
}

// ---- coins, and the events of others

std::string TelemetryRecorder::NewTransactionId() {
    std::string id;
    if (IsCapturing()) Guarded([&] { id = TelemetrySession::NewId(); });
    return id;
}

void TelemetryRecorder::CoinChanged(const CoinChange& change) {
    Record(change.isBaseline ? "economy_baseline" : "economy_transaction", [&] {
        // Widened before subtracting, so the difference can't overflow 32 bits. With 30 coins, a
        // request of -50 and 0 left, applied is -30 and the clamped amount is -50 - (-30) = -20.
        const std::int64_t applied = std::int64_t{change.after} - change.before;
        return JsonValue(JsonValue::Object{
            {"transaction_id",
             change.transactionId.empty() ? NewTransactionId() : std::string(change.transactionId)},
            {"currency_kind", "run_coin"},
            {"before", change.before},
            {"requested_delta", change.requested},
            {"applied_delta", applied},
            {"after", change.after},
            {"clamped_amount", change.requested - applied},
            {"reason", change.reason},
            {"reason_coverage", change.reason == "unknown" ? "unknown" : "known"}});
    });
}

// The payload is built only while capturing and inside the guard. Callers rely on this to keep
// side effects in it, such as marking a choice as resolved; if it throws, no event goes out.
void TelemetryRecorder::Record(std::string_view eventName, FunctionRef<JsonValue()> payload) {
    if (IsCapturing()) Guarded([&] { session_.Emit(eventName, payload()); });
}

void TelemetryRecorder::Snapshot(std::string_view reason) {
    if (!IsCapturing()) return;
    // Emit swallows its own failures, so the fallback is for a Capture that threw, as it does
    // during a unit transition.
    if (!Guarded([&] { session_.Emit("build_snapshot", TelemetryBuildSnapshot::Capture(reason)); }))
        session_.Emit("snapshot_unavailable", {{"capture_reason", reason}, {"coverage", "incomplete"}});
}

}  // namespace game
