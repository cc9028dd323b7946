/*
 * Joins the game's telemetry hooks to a journal on disk while a stored preference is on. Open
 * builds the recorder and the journal and adds a driver component; events then run from the hooks
 * through the recorder and Write into the journal's queue. The driver polls for losses and, in the
 * shop, for offers. Everything hangs on the one pointer current, which is null while the journal
 * is off. Stop ends the session first and tears down afterwards.
 */
#include "diagnostics/telemetry/local_telemetry.h"

#include "diagnostics/telemetry/local_telemetry_journal.h"
#include "diagnostics/telemetry/telemetry_recorder.h"
#include "economy/shop_slot.h"
#include "engine/platform/device_facts.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "run/loop/level_manager.h"

namespace game {
namespace {

// Looks for lost lines and new offers, four times a second.
class TelemetryRuntimeDriver : public Component {
public:
    void OnEnable() override {
        // The slots belong to one scene, so enabling and each scene load drop the list, and the
        // next poll in the shop searches again.
        slots_.reset();
        World().sceneLoaded.Add(this, [this](Scene&) { slots_.reset(); });
    }
    // The callback captures this, so it must be gone before the component is.
    void OnDisable() override { World().sceneLoaded.RemoveAll(this); }
    void OnApplicationQuit() override { LocalTelemetry::Stop("application_quit"); }

    void OnUpdate() override {
        if (!GameTelemetry::Enabled() || Clock().UnscaledTime() < nextPoll_) return;
        // Counts from now and not from the missed time, so a stall of two seconds is followed by
        // one poll, not eight.
        nextPoll_ = Clock().UnscaledTime() + kPollSeconds;
        // Stands before the test for the shop, so that losses are reported in every state of the
        // level.
        LocalTelemetry::PollHealth();
        if (!GameTelemetry::Capturing() || LevelManager::CurrentState() != LevelState::Shop) return;
        // No value means not searched yet; an empty list is a finished search and is not repeated
        // until the next scene.
        if (!slots_) {
            const std::vector<ShopSlot*> found = World().FindAll<ShopSlot>(true);
            slots_.emplace(found.begin(), found.end());
        }
        for (const Ref<ShopSlot>& slot : *slots_)
            if (slot) GameTelemetry::ObserveShopSlot(*slot);
    }

private:
    static constexpr double kPollSeconds = 0.25;

    std::optional<std::vector<Ref<ShopSlot>>> slots_;
    double nextPoll_ = 0;
};

// Makes the id on the first run only; later sessions read the stored one and so share it.
std::string EnsureInstallId() {
    Preferences& preferences = Preferences::Shared();
    if (preferences.GetText(LocalTelemetry::InstallKey).empty())
        preferences.SetText(LocalTelemetry::InstallKey, TelemetrySession::NewId());
    return preferences.GetText(LocalTelemetry::InstallKey);
}

// All that exists while the journal is on. Its counts begin anew with each.
struct OpenJournal {
    // The body runs after all members are built, so the hooks never meet a half-made recorder.
    OpenJournal() { GameTelemetry::SetReceiver(&recorder); }
    // Runs before the members are destroyed, which cuts the hooks off while the recorder still
    // exists.
    ~OpenJournal() { GameTelemetry::SetReceiver(nullptr); }

    // The queue's answer is ignored here because the journal counts a refused line itself.
    void Write(TelemetryEvent& event) {
        event.install_id = installId;
        event.build_id = kApplicationVersion;
        journal.TryEnqueue(event.ToJson());
    }
    std::int64_t Milliseconds() const {
        return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start)
            .count();
    }

    // The order of these members matters: the recorder's callbacks read the start and the install
    // id, and the journal takes its name from the recorder's session.
    const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    const std::string installId = EnsureInstallId();
    TelemetryRecorder recorder{[this](TelemetryEvent& event) { Write(event); },
                               [this] { return Milliseconds(); }};
    LocalTelemetryJournal journal{LocalTelemetry::JournalDirectory(), recorder.Session().SessionId(), {}};
    Ref<TelemetryRuntimeDriver> driver;
    std::int64_t reportedDrops = 0;
    bool hasToldFailure = false;
};

std::unique_ptr<OpenJournal> current;

void Open() {
    // Enabling twice keeps the running session.
    if (current) return;
    current = std::make_unique<OpenJournal>();
    World& world = World::Current();
    SceneObject& object = world.Create("[Local Telemetry]");
    // Otherwise the next scene change would take the driver along and end the polling.
    world.KeepAcrossScenes(object);
    current->driver = object.Add<TelemetryRuntimeDriver>();
}

void Close() {
    if (current && current->driver) current->driver->World().Destroy(current->driver->Object());
    current.reset();
}

REGISTER_HOOK(ProcessStage::Reset, "LocalTelemetry", Close);
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "LocalTelemetry", LocalTelemetry::Initialize);

}  // namespace

void LocalTelemetry::Initialize() {
    if (Preferences::Shared().GetInt(EnabledKey) != 0) Open();
}

void LocalTelemetry::SetLocalEnabled(bool isEnabled) {
    Preferences::Shared().SetInt(EnabledKey, isEnabled);
    if (isEnabled)
        Open();
    else
        Stop("disabled");
    // Comes last, so that an install id first made by Open is stored together with the switch.
    Preferences::Shared().Flush();
}

void LocalTelemetry::Stop(std::string_view reason) {
    // Must come before Close, as the session's last events still need the recorder and the
    // journal.
    if (current) current->recorder.EndSession(reason, current->journal.Dropped());
    Close();
}

void LocalTelemetry::PollHealth() {
    if (!current) return;
    const std::int64_t dropped = current->journal.Dropped();
    // A failure is not missed by returning here: Fail always raises the count of lost lines, so
    // the warning below is reached on this poll or the next.
    if (dropped <= current->reportedDrops) return;
    // With 5 lost and 2 reported, this tells of 3 and remembers 5. The memory is updated before
    // the event is queued, so the loss of this very event goes into the next report.
    current->recorder.Session().Emit(
        "data_gap",
        {JsonMember{"dropped_since_last_report", dropped - std::exchange(current->reportedDrops, dropped)}});
    const std::string failure = current->journal.Failure();
    // The flag is spent only once there is a failure; losses from a full queue alone leave it
    // unset.
    if (!failure.empty() && !std::exchange(current->hasToldFailure, true))
        GameLog::LogWarningFormat(
            "The local journal has stopped ({0}). Its old files are never deleted: when {1} is full, empty "
            "it.",
            failure, JournalDirectory().string());
}

// Only builds the path; the journal's writer creates the folder.
FilePath LocalTelemetry::JournalDirectory() {
    return PersistentDirectory() / "TelemetryLocal" / "v1";
}

std::string LocalTelemetry::Status() {
    if (!current) return "本地探针：关闭（无采集/无上传）";
    const std::string failure = current->journal.Failure();
    return Format("本地探针：已写 {0}，丢弃 {1}，错误 {2}，{3}", current->journal.Written(),
                  current->journal.Dropped(),
                  current->recorder.AdapterErrors() + current->recorder.Session().FailedEvents(),
                  failure.empty() ? "正常" : failure);
}

}  // namespace game
