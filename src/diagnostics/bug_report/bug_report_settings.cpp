#include "diagnostics/bug_report/bug_report_settings.h"

#include "engine/registry/records.h"
#include "engine/storage/persistent_directory.h"

namespace game {

REGISTER_TYPE(BugReportSettings)
    .Field("serverUrl", &BugReportSettings::serverUrl)
    .Field("authorization", &BugReportSettings::authorization)
    .Field("certificateFile", &BugReportSettings::certificateFile)
    .Field("chineseFeedbackFormUrl", &BugReportSettings::chineseFeedbackFormUrl)
    .Field("globalFeedbackFormUrl", &BugReportSettings::globalFeedbackFormUrl);

BugReportSettings BugReportSettings::Read() {
    std::error_code unknown;
    const FilePath program = std::filesystem::read_symlink("/proc/self/exe", unknown);
    FilePath path = PersistentDirectory() / kFileName;
    try {
        if (!FileExists(path) && !unknown) path = program.parent_path() / kFileName;
        if (FileExists(path))
            return RecordFromJson<BugReportSettings>(ReadTextFile(path)).value_or(BugReportSettings());
    } catch (const Error&) {
        // The reader's own words might quote the secret.
        GameLog::LogWarning("The settings for bug reports can't be read: " + path.string());
    }
    return {};
}

}  // namespace game
