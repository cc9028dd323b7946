#pragma once

#include "engine/registry/asset.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace engine {

// Loaded content is shared by all who ask for it, and stays as it was loaded. Tests that play one game after
// another find out here whether somebody has changed it: a record's fields with all that they hold, or a part
// of a template. While it lives it takes note of all that is loaded; there is one at a time.
class ContentWatch {
public:
    // Answers whether an asset is still as it was.
    using Question = std::function<bool()>;
    // `ask` makes the question for assets of other folders' families, and none for the rest.
    explicit ContentWatch(std::function<Question(Tracked& asset)> ask = {});
    ~ContentWatch();
    ContentWatch(const ContentWatch&) = delete;
    ContentWatch& operator=(const ContentWatch&) = delete;

    // What was loaded since the last call is right as it is now. A game's start completes some of it.
    void Accept();
    // "SO/Towers/T_Pistol: Damage"; empty when all is as it was.
    std::vector<std::string> FindChanges() const;

private:
    struct Known;
    void Learn(const std::string& path, Tracked& asset);

    std::function<Question(Tracked& asset)> ask_;
    std::vector<std::unique_ptr<Known>> known_;
    // Those before it were accepted.
    std::size_t firstNew_ = 0;
};

namespace detail {

using AssetVisitor = std::function<void(const std::string& path, Tracked& asset)>;
void VisitLoadedAssets(const AssetVisitor& visit);
// Is told of each asset from now on, once it is loaded.
void SetAssetVisitor(AssetVisitor visit);

}  // namespace detail

}  // namespace engine
