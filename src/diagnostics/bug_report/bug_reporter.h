#pragma once

#include "core/prelude.h"
#include "engine/base/log.h"
#include "engine/scene/routine.h"

namespace engine {
struct FormRequest;
struct UploadResult;
}  // namespace engine

namespace game {

class MessagePipPanel;
struct BugReportSettings;

// Sends the recent log, the machine's facts and a picture to the publisher when the player asks for it, tells
// how that went, and opens the feedback form. The log and the cooldown are shared by all reporters.
class BugReporter : public Component {
public:
    static constexpr std::size_t MAX_LOG_LENGTH = 500'000;
    static constexpr std::int64_t REPORT_COOLDOWN_SECONDS = 60;
    static constexpr std::string_view MESSAGE_PIP_RESOURCE_PATH = "Prefabs/UI/MessagePip/MessagePipPanel";
    static constexpr std::string_view MESSAGE_PIP_TABLE_NAME = "UI_Gameplay";

    Ref<MessagePipPanel> messagePipPanel;
    std::int32_t messagePipSortingOrderOffset = 5;
    std::string successMessageKey = "MessagePip_BugReporter_SendSuccess";
    std::string failedMessageKey = "MessagePip_BugReporter_SendFailed";
    std::string tooFrequentMessageKey = "MessagePip_BugReporter_TooFrequent";
    std::string notConfiguredMessageKey = "MessagePip_BugReporter_NotConfigured";
    // For a reporter on a window that covers the game: its canvas is left out of the picture.
    bool hidesCanvasInScreenshot = false;

    // Begins to keep the log.
    static void InitializeOnLoad();
    static void HandleLog(const LogEntry& entry);
    static const std::string& CapturedLog();

    // Nothing happens while a report is under way.
    void ReportBug();
    bool IsReporting() const { return report_.IsRunning(); }
    std::string GetSystemInfo() const;

    void OnDisable() override { report_.Stop(); }

private:
    Routine CaptureAndReport(BugReportSettings settings);
    FormRequest BuildRequest(const BugReportSettings& settings) const;
    const std::string& TakeResult(const UploadResult& result) const;
    void ShowLocalizedMessagePip(const std::string& key);
    MessagePipPanel* GetOrCreateMessagePipPanel();
    void SyncMessagePipCanvas(MessagePipPanel& panel) const;
    static void OpenFeedbackForm(const BugReportSettings& settings);

    RoutineHandle report_;
};

}  // namespace game
