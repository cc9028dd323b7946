/*
 * Decides where save files lie and whether a file's header fits this build. The tag and versions
 * come from the SaveProfile asset, which is loaded on first use and kept in one shared record
 * until Reset. Creating a header, building a path and checking a header all read that record
 * through Loaded, so they agree with one another.
 */
#include "save/format/save_file_policy.h"

#include "engine/base/error.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/persistent_directory.h"
#include "save/format/save_profile.h"

namespace game {

REGISTER_ENUM(SaveReadResult).All();
REGISTER_TYPE(SaveHeader)
    .Field("schemaVersion", &SaveHeader::schemaVersion)
    .Field("releaseVersion", &SaveHeader::releaseVersion)
    .Field("distributionTag", &SaveHeader::distributionTag)
    .Field("profileId", &SaveHeader::profileId);

namespace {

struct LoadedProfile {
    bool initialized = false;
    std::string distributionTag;
    std::int32_t releaseVersion = 0;
    std::int32_t schemaVersion = 0;
};
LoadedProfile loaded;
REGISTER_HOOK(ProcessStage::Reset, "SaveFilePolicy", SaveFilePolicy::Reset);

const LoadedProfile& Loaded() {
    SaveFilePolicy::EnsureInitialized();
    return loaded;
}

}  // namespace

SaveHeader SaveHeader::Create(std::string profileId) {
    const LoadedProfile& profile = Loaded();
    return {profile.schemaVersion, profile.releaseVersion, profile.distributionTag, std::move(profileId)};
}

void SaveFilePolicy::EnsureInitialized() {
    if (loaded.initialized) return;
    const auto profile = Load<SaveProfile>("SaveProfile");
    if (!profile) ThrowInvalidOperation("缺少 SaveProfile 配置。");
    profile->Validate();
    // Filled only after Validate has returned, so a profile that throws leaves initialized false
    // and the next call tries again.
    loaded = {true, profile->DistributionTag(), profile->ReleaseVersion(), profile->SchemaVersion()};
}

void SaveFilePolicy::Reset() {
    // Only the flag is cleared; the old values stay in the record until the next use loads the
    // profile anew.
    loaded.initialized = false;
}

const std::string& SaveFilePolicy::DistributionTag() {
    return Loaded().distributionTag;
}
std::int32_t SaveFilePolicy::ReleaseVersion() {
    return Loaded().releaseVersion;
}
std::int32_t SaveFilePolicy::SchemaVersion() {
    return Loaded().schemaVersion;
}

// Both GetPath and Check go through this function, so the folder a file is put in and the tag
// comparison follow the same rule.
std::string SaveFilePolicy::ResolveDirectoryName(std::string_view distributionTag) {
    return std::string(distributionTag);
}

// Takes a bare file name: "slot" becomes "slot.json", "slot.bak" keeps its extension, and "a/slot"
// or a blank name is an argument error. It only builds the path and creates no folder.
FilePath SaveFilePolicy::GetPath(std::string_view name) {
    FilePath file(name);
    if (IsBlank(name) || file.filename() != file) ThrowArgument("存档名不能包含目录。");
    if (!file.has_extension()) file += ".json";
    return PersistentDirectory() / "Saves" / ResolveDirectoryName(DistributionTag()) / file;
}

// The order of the tests picks the answer when several apply. Say this build has schema 5 and
// release 10. A header with schema 6 and a blank profile is FutureVersion, not Corrupt. With
// schema 5, release 9 and the same tag, permanent progress gives Success, but a run gives
// SettlementRequired. Release 11 is FutureVersion for both.
SaveReadResult SaveFilePolicy::Check(const SaveHeader* header, bool permanentProgress) {
    const LoadedProfile& current = Loaded();
    if (!header) return SaveReadResult::Corrupt;
    // First: whatever else a newer build has changed, the player is told the true reason.
    if (header->schemaVersion > current.schemaVersion) return SaveReadResult::FutureVersion;
    if (header->schemaVersion <= 0 || header->releaseVersion <= 0 || IsBlank(header->profileId) ||
        IsBlank(header->distributionTag))
        return SaveReadResult::Corrupt;
    if (ResolveDirectoryName(header->distributionTag) != ResolveDirectoryName(current.distributionTag))
        return SaveReadResult::TagMismatch;
    if (header->releaseVersion > current.releaseVersion) return SaveReadResult::FutureVersion;
    // Permanent progress may come from an older build; a run must match release, tag and schema
    // exactly.
    if (permanentProgress) return SaveReadResult::Success;
    const bool isOfThisBuild = header->releaseVersion == current.releaseVersion &&
                               header->distributionTag == current.distributionTag &&
                               header->schemaVersion == current.schemaVersion;
    return isOfThisBuild ? SaveReadResult::Success : SaveReadResult::SettlementRequired;
}

}  // namespace game
