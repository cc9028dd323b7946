#pragma once

#include "core/prelude.h"

#include <string>

namespace game {

// Where reports go. It holds a secret, so it is no content: whoever publishes a build puts the file beside
// the program, and one in the data folder comes before that.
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
};

}  // namespace game
