/*
 * Tests the bug reporter from the button to the bytes that arrive at a local HTTPS server, and its
 * log by itself. The fixture writes settings_ to a publisher's file that the reporter reads at
 * each report, so a test changes settings_ or the server, presses, and reads the message shown to
 * the player. The order matters: OpenSettings first, since the button depends on an address, then
 * Serve, which replaces settings_ whole. The fixture's end checks for each of its tests that the
 * secret stayed out of the log.
 */
#include "diagnostics/bug_report/bug_report_settings.h"
#include "diagnostics/bug_report/bug_reporter.h"
#include "diagnostics/bug_report/test_https_server.h"
#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/platform/links.h"
#include "engine/registry/records.h"
#include "engine/render/draw_system.h"
#include "engine/render/testing/test_device.h"
#include "engine/storage/persistent_directory.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/text/label.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "ui/widgets/messages/message_pip_panel.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using namespace ::testing;

const std::string kSecret = "hearthsecret_TOKEN";

// Calls HandleLog directly and compares the whole log, so nothing else may have been logged
// before. The trace of the warning must be missing.
TEST(BugReportLog, KeepsTracesOfErrorsAndTheNewerHalfInWholeCharacters) {
    BugReporter::HandleLog({LogType::Warning, "mild", "", "unwanted"});
    BugReporter::HandleLog({LogType::Error, "grave", "", "wanted"});
    EXPECT_THAT(BugReporter::CapturedLog(),
                MatchesRegex("\\[Warning\\] [0-9:]{8}: mild\n\\[Error\\] [0-9:]{8}: grave\nTrace: wanted\n"));
    std::string wide;
    // Each pair is 3 units of UTF-16 but 7 bytes, so a cut at a careless byte would split a
    // character. A line has a little over 3000 units and 170 of them over 510,000; the 262,000
    // expected below are what one halving leaves, with the lines that came after it.
    for (int i = 0; i < 1000; ++i) wide += "龙😀";
    for (int line = 0; line < 170; ++line)
        BugReporter::HandleLog({LogType::Log, wide + std::to_string(line)});
    const std::string& log = BugReporter::CapturedLog();
    EXPECT_TRUE(log.starts_with("\n[...Logs Truncated...]\n") && log.ends_with("😀169\n") && IsValidUtf8(log));
    EXPECT_NEAR(static_cast<double>(Utf16Length(log)), 262'000, 5000);
}

class BugReport : public PlayFixture {
protected:
    BugReport() {
        // Keeps the requests to the local server from going through a proxy that the machine may
        // have set.
        setenv("no_proxy", "127.0.0.1", 1);
        // The command "true" succeeds without doing anything, so no test opens a browser.
        SetLinkProgram("true");
    }
    ~BugReport() override {
        // The link program and the settings' path outlive the fixture, so both are put back for
        // the next test.
        SetLinkProgram("xdg-open");
        BugReportSettings::ReadFrom({});
        for (const LogEntry& entry : log_.Entries())
            EXPECT_THAT(entry.message + entry.stackTrace, Not(HasSubstr(kSecret)));
    }

    void OpenSettings(const std::string& language = "en") {
        // Of a build that sends reports: no other has the button.
        settings_.serverUrl = "https://reports.invalid";
        WriteSettings();
        StartAtFirstShop(*this, {.language = language});
        // Taken before the settings cover the game, for comparison with the picture that a report
        // carries.
        board_ = Picture();
        PressKey(key::kEscape);
        Run(1);
    }

    // Starts a fresh server with no requests yet. The settings reach the file only with the next
    // WriteSettings or Press, so a test can still change them.
    void Serve(const TestHttpsServer::Options& options = {}) {
        const FilePath certificate = PersistentDirectory() / "server.pem";
        server_.emplace(certificate, options);
        settings_ = {server_->Url(), kSecret, certificate.string(), "https://forms.invalid/zh",
                     "https://forms.invalid/all"};
    }

    static FilePath PublishersFile() { return PersistentDirectory() / "publisher.json"; }
    void WriteSettings() const {
        WriteFile(PublishersFile(), RecordToJson(settings_));
        BugReportSettings::ReadFrom(PublishersFile());
    }
    void Press() {
        WriteSettings();
        Click(Find("BugReporterButton"));
    }

    // The upload takes real time, and ends by itself at its own limit.
    void StepUntil(FunctionRef<bool()> condition) {
        for (; !condition() && Find<BugReporter>().IsReporting(); Step())
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }

    // What the player is told.
    std::string Report() {
        Press();
        return Outcome();
    }
    std::string Outcome() {
        // The condition never holds, so this waits until the report has ended.
        StepUntil([] { return false; });
        Step();
        return Find<BugReporter>().messagePipPanel->messageText->Text();
    }

    static std::string PartOf(const std::string& request, const std::string& name) {
        // The content begins after the blank line that ends the part's headers, hence the 4, and
        // ends at the next boundary, known by its leading dashes. The part must be in the request.
        const std::size_t begin = request.find("\r\n\r\n", request.find("name=\"" + name + "\"")) + 4;
        return request.substr(begin, request.find("\r\n-------", begin) - begin);
    }

    LogCapture log_;
    std::optional<TestHttpsServer> server_;
    BugReportSettings settings_;
    Bitmap board_;
};

TEST_F(BugReport, ArrivesWithTheLogAndAPictureOfTheGame) {
    OpenSettings();
    Serve();
    GameLog::LogWarning("The 龙 is stuck.");
    // The device supplies both the picture and the GPU facts, so it must be there when the request
    // is built. It can go before the upload is done.
    World().Module<DrawSystem>().SetDevice(TestDevice());
    Press();
    World().Module<DrawSystem>().SetDevice(nullptr);
    EXPECT_THAT(Outcome(), HasSubstr("Thank you"));
    Run(0.4);
    SavePicture("bug_report_sent");

    ASSERT_EQ(server_->Requests().size(), 1u);
    const std::string request = server_->Requests()[0];
    EXPECT_THAT(request.substr(0, request.find("\r\n\r\n")),
                AllOf(StartsWith("POST /report "), HasSubstr("Authorization: " + kSecret + "\r\n"),
                      HasSubstr("multipart/form-data")));
    EXPECT_EQ(PartOf(request, "description"), "Bug Report");
    EXPECT_THAT(PartOf(request, "log_file"),
                AllOf(StartsWith("Time: "), HasSubstr("Screen Resolution: 1280x720\n"),
                      HasSubstr("GPU Type: OpenGL ES"), HasSubstr("\n\n=== Game Logs ===\n"),
                      HasSubstr("The 龙 is stuck.\n"), Not(HasSubstr(kSecret))));
    const Bitmap picture = Bitmap::FromPng(AsBytes(PartOf(request, "screenshot")));
    picture.Save("build/pictures/bug_report_received.png");
    ASSERT_EQ(picture.width, 1280);
    int unchanged = 0;
    for (std::size_t i = 0; i < picture.pixels.size(); ++i)
        unchanged += picture.pixels[i] == board_.pixels[i];
    // More than 460,800 of the 921,600 pixels must equal the picture taken before the settings
    // were opened.
    EXPECT_GT(unchanged, 1280 * 720 / 2) << "the settings would cover the game";
    EXPECT_TRUE(Find<BugReporter>().Get<Canvas>().IsEnabled());
    // The game runs in English here, so the form for everyone but Chinese players is opened.
    EXPECT_TRUE(log_.Has(LogType::Log, "打开反馈表单: https://forms.invalid/all"));
    EXPECT_EQ(log_.Count(LogType::Error) + log_.Count(LogType::Exception), 0);
}

// It can't read the notice before it presses.
TEST_F(BugReport, AFingersFirstTapShowsWhatWillBeSentAndOnlyTheSecondSendsIt) {
    OpenSettings();
    Serve();
    WriteSettings();
    const SceneObject& button = Find("BugReporterButton");
    const auto isAnnounced = [&] { return button.FindChild("Bubble")->IsActive(); };
    const auto tap = [&](const Aim& aim) {
        Tap(aim);
        Run(0.4);
    };
    const auto expectQuestion = [&] {
        tap(button);
        EXPECT_TRUE(isAnnounced());
        EXPECT_FALSE(Find<BugReporter>().IsReporting());
    };
    expectQuestion();
    SavePicture("bug_report_asked");
    // A tap at the left edge, away from the button, takes the question back.
    tap(Aim::OnScreen({2, 360}));
    EXPECT_FALSE(isAnnounced());
    // An unsteady tap is no answer to a question that has been taken back.
    const Vector2 place = Aim(button).Pixel(World());
    Swipe(button, Aim::OnScreen(place + Vector2{22, 0}));
    EXPECT_FALSE(Find<BugReporter>().IsReporting());
    expectQuestion();
    // Closes the settings and opens them again, which takes the question back as well.
    for (int i = 0; i < 2; ++i) {
        PressKey(key::kEscape);
        Run(1);
    }
    EXPECT_FALSE(isAnnounced());
    expectQuestion();
    EXPECT_THAT(server_->Requests(), IsEmpty());
    Tap(button);
    EXPECT_THAT(Outcome(), HasSubstr("Thank you"));
    EXPECT_EQ(server_->Requests().size(), 1u);
    EXPECT_FALSE(isAnnounced());
}

TEST_F(BugReport, OnlyAnAcceptedOrRationedReportBeginsTheCooldown) {
    OpenSettings();
    Serve();
    const WallTime start = WallNow();
    // The clock stands still during a report, so the seconds given are exact however long the
    // upload really takes.
    const auto reportAt = [&](int seconds, int status) {
        const FixedWallClock clock(start + std::chrono::seconds(seconds));
        server_->status = status;
        return Report();
    };
    // Neither failure starts the cooldown, so the third attempt, at the same second, is sent and
    // accepted.
    EXPECT_THAT(reportAt(0, 500), HasSubstr("could not"));
    EXPECT_THAT(reportAt(0, 307), HasSubstr("could not"));
    EXPECT_THAT(reportAt(0, 200), HasSubstr("Thank you"));
    // The accepted report blocks the next 60 seconds: at 59 there is 1 left, and nothing is sent.
    EXPECT_THAT(reportAt(59, 200), HasSubstr("wait"));
    EXPECT_TRUE(log_.Has(LogType::Warning, "Bug反馈冷却中，还需等待 1 秒"));
    // At 60 the report goes out again. The server's 429 starts a new cooldown, up to 120, which is
    // why 119 is refused without asking the server.
    EXPECT_THAT(reportAt(60, 429), HasSubstr("wait"));
    EXPECT_THAT(reportAt(119, 200), HasSubstr("wait"));
    // Of the six attempts, those at 59 and 119 never left the game.
    ASSERT_EQ(server_->Requests().size(), 4u);
    // No device is set here, so there is no picture, and a form without a file is sent
    // URL-encoded.
    EXPECT_THAT(server_->Requests()[0], AllOf(HasSubstr("x-www-form-urlencoded"),
                                              HasSubstr("description=Bug%20Report&log_file=Time")));
}

TEST_F(BugReport, NothingGoesToAServerThatIsNotToBeTrusted) {
    OpenSettings();
    // Each entry spoils one thing in a setup that would otherwise work. Erasing the character at
    // index 4 turns "https" into "http".
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"an unknown signer", [&] { settings_.certificateFile.clear(); }},
        {"another's certificate", [&] { Serve({.certifiedAddress = "10.1.2.3"}); }},
        {"an old protocol", [&] { Serve({.newestProtocol = TLS1_1_VERSION}); }},
        {"no encryption", [&] { settings_.serverUrl.erase(4, 1); }},
        {"a forged header", [&] { settings_.authorization += "\r\nHost: other"; }},
    };
    for (const auto& [name, spoil] : cases) {
        SCOPED_TRACE(name);
        // Must come before the spoiling, since it sets all the settings anew.
        Serve();
        spoil();
        const int errors = log_.Count(LogType::Error);
        EXPECT_THAT(Report(), HasSubstr("could not"));
        EXPECT_EQ(log_.Count(LogType::Error), errors + 1);
        EXPECT_THAT(server_->Requests(), IsEmpty());
    }
}

TEST_F(BugReport, ABuildWithoutAnAddressHasNoButton) {
    StartAtFirstShop(*this);
    PressKey(key::kEscape);
    Run(1);
    // Shows that the menu is open, so the missing button can't be due to a closed one.
    EXPECT_NE(TryFind("Buttons/Quit"), nullptr);
    EXPECT_EQ(TryFind("BugReporterButton"), nullptr);
}

TEST_F(BugReport, AnAddressThatIsGoneMeanwhileIsTold) {
    OpenSettings("zh-Hans");
    // The button was made while the address was there, and stays; the press then finds no
    // settings.
    DeleteFile(PublishersFile());
    // One that came with somebody else's saves has no say.
    WriteFile(PersistentDirectory() / BugReportSettings::kFileName, RecordToJson(settings_));
    Click(Find("BugReporterButton"));
    Run(0.4);
    EXPECT_THAT(Outcome(), HasSubstr("未配置"));
    EXPECT_NE(TryFind("BugReporterButton/Bubble"), nullptr);
    SavePicture("bug_report_unset");
    // A damaged file, with the secret as a doubled key, must count as no settings. The fixture's
    // end then shows that the warning didn't quote it.
    WriteFile(PublishersFile(), "{\"" + kSecret + "\":1,\"" + kSecret + "\":2}");
    Click(Find("BugReporterButton"));
    EXPECT_THAT(Outcome(), HasSubstr("未配置"));
    EXPECT_EQ(log_.Count(LogType::Error) + log_.Count(LogType::Exception), 0);
}

TEST_F(BugReport, ASilentServerHoldsUpNeitherTheGameNorTheNextReport) {
    OpenSettings();
    Serve();
    server_->isAnswering = false;
    Press();
    // Waits until the server has the first request, so the report is certainly under way when the
    // second press comes.
    StepUntil([&] { return !server_->Requests().empty(); });
    Press();
    Run(1);
    BugReporter& reporter = Find<BugReporter>();
    EXPECT_TRUE(reporter.IsReporting());
    // Switching the object off ends the running report, so a new one can begin without waiting for
    // the silent server.
    reporter.Object().SetActive(false);
    reporter.Object().SetActive(true);
    EXPECT_FALSE(reporter.IsReporting());
    server_->isAnswering = true;
    reporter.ReportBug();
    EXPECT_THAT(Outcome(), HasSubstr("Thank you"));
    // One from the first press and one from ReportBug; the press in between sent nothing.
    EXPECT_EQ(server_->Requests().size(), 2u);
}

}  // namespace
}  // namespace game
