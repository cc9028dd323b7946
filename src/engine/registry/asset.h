#pragma once

#include "engine/base/ref.h"

#include <string>

namespace engine {

// Content that is loaded once and shared: the same request gives the same object, so its identity may be
// compared and used as a key. Remembered through Ref<T>.
class Asset : public Tracked {
public:
    Asset() : Tracked(ContentSeries{}) {}

    // The last part of its path, for most; not unique.
    const std::string& AssetName() const { return assetName_; }
    void SetAssetName(std::string name) { assetName_ = std::move(name); }
    // The path it was loaded from, "SO/Towers/T_Pistol"; empty for an asset made in memory.
    const std::string& AssetPath() const { return assetPath_; }
    void SetAssetPath(std::string path) { assetPath_ = std::move(path); }

private:
    std::string assetName_;
    std::string assetPath_;
};

// A typed record of its own, in a file of its own. Its fields are registered like a component's.
class DataAsset : public Asset {
public:
    // Runs once all fields are read, and when the asset is made in memory: fills what was left open.
    virtual void OnAssetEnabled() {}
};

}  // namespace engine
