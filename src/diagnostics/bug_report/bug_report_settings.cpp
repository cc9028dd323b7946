#include "diagnostics/bug_report/bug_report_settings.h"

#include "engine/registry/records.h"
#include "engine/storage/files.h"

namespace game {
namespace {

// Empty: the one beside the program. It belongs to no game, so none resets it.
FilePath chosenFile;

}  // namespace

REGISTER_TYPE(BugReportSettings)
    .Field("serverUrl", &BugReportSettings::serverUrl)
    .Field("authorization", &BugReportSettings::authorization)
    .Field("certificateFile", &BugReportSettings::certificateFile)
    .Field("chineseFeedbackFormUrl", &BugReportSettings::chineseFeedbackFormUrl)
    .Field("globalFeedbackFormUrl", &BugReportSettings::globalFeedbackFormUrl);

BugReportSettings BugReportSettings::Read() {
    std::error_code unknown;
    const FilePath program = std::filesystem::read_symlink("/proc/self/exe", unknown);
    const FilePath path = chosenFile.empty() ? program.parent_path() / kFileName : chosenFile;
    try {
        if (path.is_absolute() && FileExists(path))
            return RecordFromJson<BugReportSettings>(ReadTextFile(path)).value_or(BugReportSettings());
    } catch (const Error&) {
        // The reader's own words might quote the secret.
        GameLog::LogWarning("The settings for bug reports can't be read: " + path.string());
    }
    return {};
}

void BugReportSettings::ReadFrom(FilePath file) {
    chosenFile = std::move(file);
}

}  // namespace game
