/*
 * Keeps the identity of the current run, segment, phase and wave attempt and stamps it on each
 * event given to the sink. A run holds one segment from its start, and each completed restore
 * opens another, linked to its parent where the checkpoint allows. Since Emit reads the ids as
 * they are at that moment, the order of emitting and changing state decides to which phase or wave
 * an event belongs. A restore runs from BeginRestore to CompleteRestore, and BeginRun is refused
 * in between.
 */
#include "diagnostics/telemetry/telemetry_session.h"

#include "engine/base/date_time.h"
#include "engine/base/guid.h"
#include "engine/registry/records.h"

namespace game {

REGISTER_TYPE(TelemetryCheckpoint)
    .Field("checkpoint_uid", &TelemetryCheckpoint::checkpoint_uid)
    .Field("run_id", &TelemetryCheckpoint::run_id)
    .Field("segment_id", &TelemetryCheckpoint::segment_id)
    .Field("session_id", &TelemetryCheckpoint::session_id)
    .Field("event_seq", &TelemetryCheckpoint::event_seq)
    .Field("consent_epoch", &TelemetryCheckpoint::consent_epoch)
    .Field("milestones", &TelemetryCheckpoint::milestones);

// Keeps "not known" apart from real text in the events: an empty string becomes null.
JsonValue TextOrNull(std::string_view text) {
    return text.empty() ? JsonValue() : JsonValue(text);
}

JsonValue DescribeCheckpoint(const std::optional<TelemetryCheckpoint>& checkpoint) {
    return checkpoint ? WriteRecord(*checkpoint) : JsonValue();
}

// Ids that are not set yet come out as null, so an event before the first run has a null run_id.
// The round is null until a phase is entered, as BeginSegment resets it.
std::string TelemetryEvent::ToJson() const {
    return WriteJson(
        JsonValue::Object{{"event_id", event_id},
                          {"event_name", event_name},
                          {"schema_version", schema_version},
                          {"probe_version", probe_version},
                          {"event_version", event_version},
                          {"session_id", session_id},
                          {"consent_epoch", consent_epoch},
                          {"event_seq", event_seq},
                          {"occurred_at_utc", occurred_at_utc},
                          {"session_monotonic_ms", session_monotonic_ms},
                          {"run_id", TextOrNull(run_id)},
                          {"segment_id", TextOrNull(segment_id)},
                          {"attempt_id", TextOrNull(attempt_id)},
                          {"phase", TextOrNull(phase)},
                          {"phase_instance_id", TextOrNull(phase_instance_id)},
                          {"round_index", round_index ? JsonValue(*round_index) : JsonValue()},
                          {"install_id", TextOrNull(install_id)},
                          {"build_id", TextOrNull(build_id)},
                          {"content_manifest_id", TextOrNull(content_manifest_id)},
                          {"quality_flags", JsonValue::Array{"internal_local_only", "debug_unverified",
                                                             "partial_coverage", "manifest_unavailable"}},
                          {"payload", payload}});
}

TelemetrySession::TelemetrySession(Sink sink, std::function<std::int64_t()> milliseconds)
    : sink_(std::move(sink)), milliseconds_(std::move(milliseconds)) {}

std::string TelemetrySession::NewId() {
    return NewGuid();
}

// Never throws, so callers can change state after it without a guard. The number is drawn before
// the sink is called: if event 7 fails there, the next is 8, and the gap shows the loss.
void TelemetrySession::Emit(std::string_view name, JsonValue payload) {
    try {
        TelemetryEvent event{.event_id = NewId(),
                             .event_name = std::string(name),
                             .session_id = sessionId_,
                             .consent_epoch = consentEpoch_,
                             .event_seq = std::to_string(++sequence_),
                             .occurred_at_utc = UtcTimeText(),
                             .session_monotonic_ms = milliseconds_(),
                             .run_id = runId_,
                             .segment_id = segmentId_,
                             .attempt_id = attemptId_,
                             .phase = phase_,
                             .phase_instance_id = phaseId_,
                             .round_index = round_,
                             .payload = std::move(payload)};
        sink_(event);
    } catch (...) {
        ++failedEvents_;
    }
}

void TelemetrySession::Emit(std::string_view name, std::initializer_list<JsonMember> payload) {
    Emit(name, JsonValue(JsonValue::Object(payload)));
}

// Starts a fresh timeline for a run. The wave, phase, round and milestones of the old one are
// dropped without events, so callers must close them first. The event sequence runs on across
// segments.
void TelemetrySession::BeginSegment(std::string runId) {
    runId_ = std::move(runId);
    segmentId_ = NewId();
    attemptId_.clear();
    phase_.clear();
    phaseId_.clear();
    round_.reset();
    milestones_.clear();
    runEnded_ = restoring_ = false;
}

void TelemetrySession::BeginRun(std::string_view id, bool observedFromStart) {
    // The same id is ignored while its run goes on, but accepted once that run has ended, which
    // then opens a new segment under the old id.
    if (id.empty() || restoring_ || (id == runId_ && !runEnded_)) return;
    // Has to come before BeginSegment, or the end of the old run would bear the ids of the new
    // one.
    EndRun("replaced_by_new_run");
    BeginSegment(std::string(id));
    Emit(observedFromStart ? "run_started" : "run_observed",
         {{"run_origin", observedFromStart ? "new" : "legacy_unknown"},
          {"history_complete", observedFromStart}});
}

void TelemetrySession::EndRun(std::string_view outcome) {
    if (!AcceptGameplay()) return;
    // The wave is closed first, so run_ended carries no attempt id.
    EndWave(WaveOutcomeOf(outcome));
    Emit("run_ended", {JsonMember{"outcome", outcome}});
    // Set after the events, which still belong to the run. BeginRun reads it to let the same id
    // start again.
    runEnded_ = true;
}

void TelemetrySession::EnterPhase(std::string_view phase, std::int32_t round) {
    // Both have to match to count as a repeat: Shop in round 2 followed by Shop in round 3 is a
    // new phase. After BeginSegment the round is empty and equals no number.
    if (!AcceptGameplay() || (phase == phase_ && round_ == round)) return;
    // Emitted while the old phase and its id are still set, so the duration is filed under the
    // phase it measures. The first phase of a segment has no predecessor and gives no summary.
    if (!phaseId_.empty()) Emit("phase_summary", {JsonMember{"duration_ms", milliseconds_() - phaseStart_}});
    const std::string previous = std::exchange(phase_, phase);
    phaseId_ = NewId();
    round_ = round;
    phaseStart_ = milliseconds_();
    Emit("phase_entered", {JsonMember{"previous_phase", TextOrNull(previous)}});
}

void TelemetrySession::StartWave(std::int32_t round, bool observedFromStart) {
    // A wave already open is left alone; it has to be ended before the next can start.
    if (!AcceptGameplay() || !attemptId_.empty()) return;
    // Makes sure that the wave lies in the Combat phase. If that phase and round have been entered
    // already, this does nothing.
    EnterPhase("Combat", round);
    attemptId_ = NewId();
    waveStart_ = milliseconds_();
    Emit("wave_started",
         {{"round_index", round}, {"start_coverage", observedFromStart ? "complete" : "mid_wave"}});
}

void TelemetrySession::EndWave(std::string_view outcome) {
    if (attemptId_.empty()) return;
    Emit("wave_ended", {{"outcome", outcome}, {"duration_ms", milliseconds_() - waveStart_}});
    // Cleared after the event, which still needs it. The empty id is what marks "no wave", so a
    // second EndWave does nothing.
    attemptId_.clear();
}

void TelemetrySession::Milestone(std::string_view name) {
    // Each name is told once in a segment. A linked restore puts the checkpoint's names back, so
    // they are not told again after it.
    if (AcceptGameplay() && milestones_.Add(std::string(name)))
        Emit("run_milestone", {JsonMember{"milestone", name}});
}

// Empty while gameplay is not accepted. The sequence number is that of the last event drawn, not
// of the next.
TelemetrySession::Checkpoint TelemetrySession::CaptureCheckpoint() const {
    if (!AcceptGameplay()) return std::nullopt;
    return TelemetryCheckpoint{
        .checkpoint_uid = NewId(),
        .run_id = runId_,
        .segment_id = segmentId_,
        .session_id = sessionId_,
        .event_seq = std::to_string(sequence_),
        .consent_epoch = consentEpoch_,
        .milestones = std::vector<std::string>(milestones_.begin(), milestones_.end())};
}

void TelemetrySession::BeginRestore(const Checkpoint& checkpoint) {
    // One restore at a time: a second request is ignored until the first has been completed or has
    // failed.
    if (!restoreRequest_.empty()) return;
    // The wave is closed before the request goes out, so restore_requested carries no attempt id.
    EndWave("restarted");
    restoreRequest_ = NewId();
    restoring_ = true;
    Emit("restore_requested",
         {{"restore_request_id", restoreRequest_}, {"checkpoint", DescribeCheckpoint(checkpoint)}});
}

void TelemetrySession::CompleteRestore(std::string_view runId, const Checkpoint& checkpoint, bool success) {
    // Taken and cleared at once, so a completion is reported once for each request, and one
    // without a request does nothing.
    const std::string request = std::exchange(restoreRequest_, {});
    if (request.empty()) return;
    // The old ids stay and restoring_ remains true. Another BeginRestore may follow, or
    // ResetFailedRestoreForNewRun must clear the state before a run can begin.
    if (!success) return Emit("restore_failed", {JsonMember{"restore_request_id", request}});

    // A checkpoint of run A does not vouch for run B. In that case the restore is called partial,
    // and neither the parent segment nor the milestones are taken over.
    const bool isLinked = checkpoint && checkpoint->run_id == runId && !checkpoint->segment_id.empty() &&
                          !checkpoint->session_id.empty();
    // Comes before the milestones are added, because it clears them. It also ends the restoring
    // state.
    BeginSegment(runId.empty() ? NewId() : std::string(runId));
    if (isLinked)
        for (const std::string& name : checkpoint->milestones) milestones_.Add(name);
    Emit("restore_completed", {{"restore_request_id", request},
                               {"checkpoint", DescribeCheckpoint(checkpoint)},
                               {"parent_segment_id", TextOrNull(isLinked ? checkpoint->segment_id : "")},
                               {"restore_context_quality", isLinked ? "linked" : "partial"}});
    Emit("run_resumed", {{"history_complete", false},
                         {"checkpoint_uid", TextOrNull(checkpoint ? checkpoint->checkpoint_uid : "")}});
}

// To be called before BeginRun, which returns at once while restoring_ is set. Clearing the
// request as well lets a later BeginRestore through.
void TelemetrySession::ResetFailedRestoreForNewRun() {
    restoreRequest_.clear();
    restoring_ = false;
}

}  // namespace game
