#pragma once

#include "core/prelude.h"
#include "engine/registry/asset.h"

#include <cstdint>
#include <string>

namespace game {

// Which files this build of the game writes and reads. The content's "SaveProfile".
class SaveProfile : public DataAsset {
public:
    std::string distributionTag;  // Names the folder of the files.
    // Whoever raises one of these ends every saved run: it is settled. A new field needs neither, since an
    // older build carries along what it doesn't know.
    std::int32_t releaseVersion = 0;  // Raise it when old runs can't go on.
    std::int32_t schemaVersion = 0;   // Raise it when an older build would misread the files.

    const std::string& DistributionTag() const { return distributionTag; }
    std::int32_t ReleaseVersion() const { return releaseVersion; }
    std::int32_t SchemaVersion() const { return schemaVersion; }

    // Throws an invalid-operation error.
    void Validate() const;
};

}  // namespace game
