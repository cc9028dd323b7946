#pragma once

#include "core/prelude.h"
#include "engine/storage/files.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace game {

// The player's profile, and the run that can be continued.
constexpr std::string_view kMainSave = "mainsave", kAutoSave = "autosave";

// What came of reading a save file.
enum class SaveReadResult : std::int32_t {
    Success,
    Missing,             // Also once an old run was settled and removed.
    SettlementRequired,  // A run of an older build: its crystals are credited, then it goes.
    TagMismatch,
    FutureVersion,
    Corrupt,
    ContentNotReady,  // Can't be checked yet.
    ProfileMismatch,
    ReadFailed  // There, but out of reach at the moment: it stays.
};

// Who wrote a save file. At the top of each.
struct SaveHeader {
    std::int32_t schemaVersion = 0;
    std::int32_t releaseVersion = 0;
    std::string distributionTag;
    std::string profileId;  // Of the player's profile: 32 hexadecimal digits.

    static SaveHeader Create(std::string profileId);
    bool operator==(const SaveHeader&) const = default;
};

// Where save files lie, and which of them this build may use. Every operation fails while the content has no
// sound save profile.
class SaveFilePolicy {
public:
    static constexpr int BackupCount = 3;

    static void EnsureInitialized();
    // For the start of the program.
    static void Bootstrap() { EnsureInitialized(); }
    // The next question reads the profile anew.
    static void Reset();

    static const std::string& DistributionTag();
    static std::int32_t ReleaseVersion();
    static std::int32_t SchemaVersion();

    static std::string ResolveDirectoryName(std::string_view distributionTag);
    // The name gets ".json". One with a folder in it is an argument error.
    static FilePath GetPath(std::string_view name);
    // Permanent progress: the main save and the achievements. Those of older builds are read; an older run
    // isn't.
    static SaveReadResult Check(const SaveHeader* header, bool permanentProgress);
};

}  // namespace game
