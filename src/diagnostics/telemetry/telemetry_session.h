#pragma once

#include "core/prelude.h"
#include "engine/base/json.h"
#include "engine/base/ordered_set.h"

#include <functional>
#include <optional>

namespace game {

// An empty text is written as null.
JsonValue TextOrNull(std::string_view text);

// One line of the journal. The fields' names are its keys; those that may be absent are empty then.
struct TelemetryEvent {
    std::string event_id, event_name;
    std::string schema_version = "1", probe_version = "p0.1-local";
    std::int32_t event_version = 1;
    std::string session_id, consent_epoch, event_seq, occurred_at_utc;
    std::int64_t session_monotonic_ms = 0;
    std::string run_id, segment_id, attempt_id, phase, phase_instance_id;
    std::optional<std::int32_t> round_index;
    std::string install_id, build_id, content_manifest_id;
    JsonValue payload;

    std::string ToJson() const;
};

// Lies inside a saved run, and ties it to the place in the journal where it was taken.
struct TelemetryCheckpoint {
    std::string checkpoint_uid, run_id, segment_id, session_id, event_seq, consent_epoch;
    std::vector<std::string> milestones;
};
JsonValue DescribeCheckpoint(const std::optional<TelemetryCheckpoint>& checkpoint);

// Knows in which run, phase and wave the game is, and stamps every event with it. A call that doesn't fit
// the state is ignored. Ids are empty while there is none.
class TelemetrySession {
public:
    using Sink = std::function<void(TelemetryEvent&)>;
    using Checkpoint = std::optional<TelemetryCheckpoint>;

    TelemetrySession(Sink sink, std::function<std::int64_t()> milliseconds);

    static std::string NewId();
    // Never throws: a failure is counted, and leaves a gap in the events' numbers.
    void Emit(std::string_view name, JsonValue payload);
    void Emit(std::string_view name, std::initializer_list<JsonMember> payload);

    void BeginRun(std::string_view id, bool observedFromStart);
    void EndRun(std::string_view outcome);
    void EnterPhase(std::string_view phase, std::int32_t round);
    void StartWave(std::int32_t round, bool observedFromStart);
    void EndWave(std::string_view outcome);
    // Once for each name, a restore in between or not.
    void Milestone(std::string_view name);

    Checkpoint CaptureCheckpoint() const;
    void BeginRestore(const Checkpoint& checkpoint);
    // After a failure no gameplay is taken until the next run.
    void CompleteRestore(std::string_view runId, const Checkpoint& checkpoint, bool success);
    void ResetFailedRestoreForNewRun();

    static std::string_view WaveOutcomeOf(std::string_view runOutcome) {
        return runOutcome == "defeat" ? "dragon_dead" : "abandoned";
    }

    bool AcceptGameplay() const { return !restoring_ && !runEnded_ && !runId_.empty(); }
    bool Restoring() const { return restoring_; }
    const std::string& SessionId() const { return sessionId_; }
    const std::string& ConsentEpoch() const { return consentEpoch_; }
    const std::string& RunId() const { return runId_; }
    // One unbroken stretch of a run: a restore begins a new one.
    const std::string& SegmentId() const { return segmentId_; }
    const std::string& AttemptId() const { return attemptId_; }
    std::int64_t FailedEvents() const { return failedEvents_; }

private:
    void BeginSegment(std::string runId);

    Sink sink_;
    std::function<std::int64_t()> milliseconds_;
    const std::string sessionId_ = NewId(), consentEpoch_ = NewId();
    std::string runId_, segmentId_, attemptId_, phase_, phaseId_, restoreRequest_;
    std::optional<std::int32_t> round_;
    OrderedSet<std::string> milestones_;
    std::int64_t phaseStart_ = 0, waveStart_ = 0, failedEvents_ = 0;
    std::uint64_t sequence_ = 0;
    bool runEnded_ = false, restoring_ = false;
};

}  // namespace game
