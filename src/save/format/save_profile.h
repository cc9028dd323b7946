#pragma once

#include "core/prelude.h"
#include "engine/registry/asset.h"

#include <cstdint>
#include <string>

namespace game {

// Which files this build of the game writes and reads. The content's "SaveProfile".
class SaveProfile : public DataAsset {
public:
    std::string distributionTag;      // Names the folder of the files.
    std::int32_t releaseVersion = 0;  // Raise it when old runs can't go on: they are settled then.
    std::int32_t schemaVersion = 0;   // Raise it when the files change.

    const std::string& DistributionTag() const { return distributionTag; }
    std::int32_t ReleaseVersion() const { return releaseVersion; }
    std::int32_t SchemaVersion() const { return schemaVersion; }

    // Throws an invalid-operation error.
    void Validate() const;
};

}  // namespace game
