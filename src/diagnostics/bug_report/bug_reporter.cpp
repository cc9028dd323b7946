/*
 * Keeps a running log of the game and, when asked, sends it with facts about the device and a
 * screenshot to the publisher's server. ReportBug checks that no report is running, then the
 * cooldown and the settings, and starts CaptureAndReport, which waits for the frame and the upload
 * without holding up the game. The outcome is shown in a message panel, and the feedback form is
 * opened if there is a link. Log, cooldown and panel are shared by all reporters, so the listener
 * has to be installed before the first scene for early lines to be kept.
 */
#include "diagnostics/bug_report/bug_reporter.h"

#include "core/language/content_variant_localization.h"
#include "diagnostics/bug_report/bug_report_settings.h"
#include "engine/base/date_time.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/net/form_upload.h"
#include "engine/platform/device_facts.h"
#include "engine/platform/links.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "ui/widgets/messages/message_pip_panel.h"

namespace game {

REGISTER_TYPE(BugReporter)
    .Field("messagePipPanel", &BugReporter::messagePipPanel)
    .Field("messagePipSortingOrderOffset", &BugReporter::messagePipSortingOrderOffset)
    .Field("successMessageKey", &BugReporter::successMessageKey)
    .Field("failedMessageKey", &BugReporter::failedMessageKey)
    .Field("tooFrequentMessageKey", &BugReporter::tooFrequentMessageKey)
    .Field("notConfiguredMessageKey", &BugReporter::notConfiguredMessageKey)
    .Field("hidesCanvasInScreenshot", &BugReporter::hidesCanvasInScreenshot);
// GetOrCreateMessagePipPanel finds or makes one when it is first needed.
MAY_STAY_EMPTY(BugReporter, "messagePipPanel");

namespace {

constexpr int kTooManyRequests = 429;
constexpr std::string_view kTruncated = "\n[...Logs Truncated...]\n";

// Lives outside the component, so a reporter in a new scene finds the same log and can't get round
// the cooldown.
struct SharedState {
    std::string logCache;
    // In characters, which would be costly to count at each line.
    std::size_t logLength = 0;
    std::unique_ptr<LogListener> listener;
    std::int64_t nextReportAllowedUnixTime = 0;
    Ref<MessagePipPanel> sharedMessagePipPanel;
} shared;

// Replacing the whole state drops the listener too, so InitializeOnLoad installs a new one
// afterwards.
REGISTER_HOOK(ProcessStage::Reset, "BugReporter", [] { shared = {}; });
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "BugReporter", BugReporter::InitializeOnLoad);

std::string_view NameOf(WindowMode mode) {
    // Indexed by the value of the mode, so the names must keep the order of WindowMode.
    constexpr std::string_view kNames[] = {"ExclusiveFullScreen", "FullScreenWindow", "MaximizedWindow",
                                           "Windowed"};
    return kNames[static_cast<std::size_t>(mode)];
}

// The fastest of the display's modes that have the desktop's size; 0 when it doesn't tell.
double RefreshRateOf(const Window& window) {
    double rate = 0;
    // Rates are fractions: 60000 / 1001 is 59.94, which the report rounds to 60. A denominator of
    // 0 is skipped.
    for (const DisplayMode& mode : window.SupportedModes())
        if (Vector2Int{mode.width, mode.height} == window.DesktopSize() && mode.rateDenominator != 0)
            rate = std::max(rate, static_cast<double>(mode.rateNumerator) / mode.rateDenominator);
    return rate;
}

// Empty when nothing is drawn.
std::string TakeScreenshot(World& world) {
    // A failed capture costs only the picture; the report still goes out.
    try {
        const Bitmap picture = world.Module<DrawSystem>().Capture();
        return picture.IsEmpty() ? "" : std::string(AsText(picture.ToPng()));
    } catch (const Error& failure) {
        GameLog::LogWarning("Screenshot failed: " + failure.Message());
        return {};
    }
}

// The result refers into the settings, which must outlive it. With no language selected the global
// form is taken.
const std::string& GetFeedbackFormUrl(const BugReportSettings& settings) {
    const Locale* locale = Language::Shared().Selected();
    const bool isChinese = locale && (locale->code == "zh-Hans" || locale->code == "zh-Hant" ||
                                      ContentVariantLocalization::IsReviewedLocale(locale));
    return isChinese ? settings.chineseFeedbackFormUrl : settings.globalFeedbackFormUrl;
}

}  // namespace

// ---- the log

void BugReporter::InitializeOnLoad() {
    // A second listener would record each line twice.
    if (!shared.listener) shared.listener = std::make_unique<LogListener>(HandleLog);
}

void BugReporter::HandleLog(const LogEntry& entry) {
    std::string line = Format("[{0}] {1}: {2}\n", LogTypeName(entry.type), LocalClockText(), entry.message);
    if (entry.type == LogType::Error || entry.type == LogType::Exception)
        line += "Trace: " + entry.stackTrace + "\n";
    shared.logCache += line;
    shared.logLength += Utf16Length(line);
    // Past the limit, the older half gives way to a note: of 1000 units about 500 go, and the 24
    // of the note come in. An earlier note stands at the front and is cut away with them. It is a
    // loop because a single huge line can leave even the half too long.
    while (shared.logLength > MAX_LOG_LENGTH) {
        shared.logCache.replace(0, ByteOffsetOfUtf16(shared.logCache, shared.logLength / 2), kTruncated);
        shared.logLength = Utf16Length(shared.logCache);
    }
}

const std::string& BugReporter::CapturedLog() {
    return shared.logCache;
}

std::string BugReporter::GetSystemInfo() const {
    const DeviceFacts device = DeviceFacts::Read();
    const GraphicsDevice* drawer = World().Module<DrawSystem>().Device();
    // Without a device the report still has its GPU lines, filled with default values.
    const GraphicsFacts graphics = drawer ? drawer->Facts() : GraphicsFacts();
    const Screen& screen = World().Module<Screen>();
    return Format("Time: {0}\nApp Version: {1}\n{2} Version: {3}\nPlatform: {4}\n", LocalTimeText(),
                  kApplicationVersion, kEngineName, kEngineVersion, device.platform) +
           Format("Device Name: {0}\nDevice Model: {1}\nDevice Type: {2}\nDevice ID: {3}\nOS: {4}\n",
                  device.deviceName, device.deviceModel, device.deviceType, device.deviceId,
                  device.operatingSystem) +
           Format("RAM: {0}MB\nBattery: {1} ({2:F0}%)\n", device.memoryMegabytes, device.batteryStatus,
                  device.batteryLevel * 100) +
           Format("CPU: {0}\nCPU Cores: {1}\nCPU Frequency: {2}MHz\n", device.processor,
                  device.processorCount, device.processorMegahertz) +
           Format("GPU: {0}\nGPU Vendor: {1}\nGPU Type: {2}\nVRAM: {3}MB\nShader Level: {4}\n", graphics.name,
                  graphics.vendor, graphics.interface, graphics.memoryMegabytes, graphics.shaderLevel) +
           "Multi-threaded Rendering: False\n" +
           Format(
               "Screen Resolution: {0}x{1}\nScreen DPI: {2}\nFullscreen Mode: {3}\nRefresh Rate: {4:F0}Hz\n",
               screen.Width(), screen.Height(), screen.DotsPerInch(), NameOf(screen.Window().Mode()),
               RefreshRateOf(screen.Window()));
}

// ---- a report

void BugReporter::ReportBug() {
    // Further presses during a report are ignored, without a message.
    if (IsReporting()) return;
    // If the next report is allowed at second 1060, at 1059 the wait is 1, and at 1060 it is 0 and
    // the report may go.
    if (const std::int64_t wait = shared.nextReportAllowedUnixTime - UnixSeconds(); wait > 0) {
        GameLog::LogWarningFormat("Bug反馈冷却中，还需等待 {0} 秒", wait);
        return ShowLocalizedMessagePip(tooFrequentMessageKey);
    }
    // Read anew for each report, so a file changed while the game runs counts at once.
    const BugReportSettings settings = BugReportSettings::Read();
    if (settings.serverUrl.empty()) {
        ShowLocalizedMessagePip(notConfiguredMessageKey);
        // A file may name a form but no server, so the player still gets the form. With no file
        // the link is empty too, and nothing opens.
        return OpenFeedbackForm(settings);
    }
    report_ = StartRoutine(CaptureAndReport(settings));
}

// Takes the settings by value: the routine goes on after ReportBug has returned and its own copy
// is gone.
Routine BugReporter::CaptureAndReport(BugReportSettings settings) {
    {
        const Ref<Canvas> cover = hidesCanvasInScreenshot ? TryGet<Canvas>() : nullptr;
        // Shows the canvas again when the block is left, and also if the routine is destroyed
        // while it waits for the frame's end.
        const ScopeExit show([&] {
            if (cover) cover->SetEnabled(true);
        });
        if (cover) cover->SetEnabled(false);
        co_await EndOfFrame();
    }
    // Stays empty if the request can't be made; the wait is then skipped and the player is told of
    // the failure.
    std::optional<FormUpload> upload;
    try {
        upload.emplace(BuildRequest(settings));
    } catch (const Error& failure) {
        GameLog::LogError("Bug反馈创建请求失败: " + failure.Message());
    }
    while (upload && !upload->IsDone()) co_await NextFrame();
    // TakeResult may start the cooldown, so it is called once for a report. The form is opened
    // whatever the outcome.
    ShowLocalizedMessagePip(upload ? TakeResult(upload->Result()) : failedMessageKey);
    OpenFeedbackForm(settings);
}

FormRequest BugReporter::BuildRequest(const BugReportSettings& settings) const {
    // The picture comes first, so that a warning about its failure can still get into the log that
    // is sent.
    std::string screenshot = TakeScreenshot(World()), log;
    try {
        log = GetSystemInfo() + "\n\n=== Game Logs ===\n" + shared.logCache;
    } catch (const Error& failure) {
        log = "Failed to collect logs: " + failure.Message();
    }
    FormRequest request{.url = settings.serverUrl,
                        .authorization = settings.authorization,
                        .certificateFile = settings.certificateFile,
                        .fields = {{"description", "Bug Report"}, {"log_file", std::move(log)}}};
    // Without a picture the field is left out rather than sent empty.
    if (!screenshot.empty())
        request.fields.push_back({"screenshot", std::move(screenshot), "screenshot.png", "image/png"});
    return request;
}

// Answers the key of the message for the player.
const std::string& BugReporter::TakeResult(const UploadResult& result) const {
    // A 429 may come with an error text but is no failure: the server wants fewer reports, so it
    // starts the cooldown as a success does. After a real failure the player may try again at
    // once.
    if (!result.error.empty() && result.status != kTooManyRequests) {
        GameLog::LogError("Bug反馈发送失败: " + result.error);
        return failedMessageKey;
    }
    shared.nextReportAllowedUnixTime = UnixSeconds() + REPORT_COOLDOWN_SECONDS;
    if (result.status == kTooManyRequests) {
        GameLog::LogWarning("Bug反馈发送过于频繁，服务器拒绝本次请求");
        return tooFrequentMessageKey;
    }
    GameLog::LogInfo("Bug反馈发送成功");
    return successMessageKey;
}

void BugReporter::OpenFeedbackForm(const BugReportSettings& settings) {
    const std::string& link = GetFeedbackFormUrl(settings);
    if (link.empty()) return;
    GameLog::LogInfo("打开反馈表单: " + link);
    OpenLink(link);
}

// ---- the message

void BugReporter::ShowLocalizedMessagePip(const std::string& key) {
    // Without a panel the message is dropped; the report itself isn't affected.
    if (MessagePipPanel* panel = GetOrCreateMessagePipPanel())
        panel->InterruptAndShowLocalizedFrom(std::string(MESSAGE_PIP_TABLE_NAME), key);
}

// Tries the reporter's own panel, then the shared one, then one in the world, and only then makes
// one from the pattern. Whichever it is gets remembered, so later calls stop at the first step.
MessagePipPanel* BugReporter::GetOrCreateMessagePipPanel() {
    if (!messagePipPanel) messagePipPanel = shared.sharedMessagePipPanel;
    if (!messagePipPanel) messagePipPanel = World().FindFirst<MessagePipPanel>();
    if (!messagePipPanel) {
        const Ref<MessagePipPanel> pattern = Load<MessagePipPanel>(MESSAGE_PIP_RESOURCE_PATH);
        if (!pattern) {
            GameLog::LogErrorFormat("BugReporter: 未找到 MessagePipPanel 预制体，路径 {0}",
                                    MESSAGE_PIP_RESOURCE_PATH);
            return nullptr;
        }
        messagePipPanel = Instantiate(*pattern, {.parent = Object().Parent()});
        messagePipPanel->Object().SetName(pattern->Name());
        // Only a panel made here is adjusted; one that was found keeps its own canvas settings.
        SyncMessagePipCanvas(*messagePipPanel);
    }
    if (!shared.sharedMessagePipPanel) shared.sharedMessagePipPanel = messagePipPanel;
    return messagePipPanel.Get();
}

void BugReporter::SyncMessagePipCanvas(MessagePipPanel& panel) const {
    const Canvas* own = TryGet<Canvas>();
    Canvas* canvas = panel.TryGet<Canvas>();
    if (!own || !canvas) return;
    canvas->SetMode(own->Mode());
    canvas->SetCamera(own->Camera());
    canvas->SetPlaneDistance(own->PlaneDistance());
    canvas->SetSortingLayer(own->SortingLayer());
    // Puts the message in front of the reporter's canvas if the offset is positive: an order of 10
    // and an offset of 5 give 15.
    canvas->SetSortingOrder(own->SortingOrder() + messagePipSortingOrderOffset);
    canvas->SetOverridesSorting(true);
}

}  // namespace game
