#pragma once

#include "core/prelude.h"

#include <string>

namespace game {

// Where reports go. It holds a secret, so it is no content: whoever publishes a build puts the file beside
// the program. The data folder has no say: saves are passed from player to player, and a stranger's would
// send everybody's reports to him.
struct BugReportSettings {
    static constexpr std::string_view kFileName = "bug_report.json";

    // Empty: this build sends no reports.
    std::string serverUrl;
    std::string authorization;
    // For a server whose certificate the system doesn't know.
    std::string certificateFile;
    std::string chineseFeedbackFormUrl, globalFeedbackFormUrl;

    // All empty when there is no file, or a damaged one.
    static BugReportSettings Read();
    // For tests, which have a publisher of their own. Empty: the one beside the program again.
    static void ReadFrom(FilePath file);
};

}  // namespace game
