// Pictures by path: "Sprites/Towers/T_Pistol" stands on one of the pages "Art/atlas_00.png" …, and the page's
// list "Art/atlas_00.json" says where.

#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/render/sprite.h"

namespace engine {
namespace {

constexpr std::string_view kFolder = "Art";
constexpr std::string_view kPageStart = "Art/atlas_";

// Where a sprite lies. The page belongs to pages_; the rectangle already counts from the lower
// left.
struct Place {
    Texture* page;
    SpriteInfo info;
};

float Number(const JsonValue& list, std::size_t index) {
    return list.Items().at(index).AsFloat();
}

class SpriteLoader : public AssetLoader {
public:
    // Looks among the known places first, reads lists only after a miss, and looks again only if
    // there was a new one. Null when no page has the path. The sprite is named by what follows the
    // last slash, here "T_Pistol"; without a slash, by the whole path.
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        auto place = places_.find(path);
        if (place == places_.end() && ReadNewPages(files)) place = places_.find(path);
        if (place == places_.end()) return nullptr;
        return std::make_unique<Sprite>(path.substr(path.rfind('/') + 1), place->second.page,
                                        place->second.info);
    }

    // Paths with the same start stand together in the sorted map, so the walk stops at the first
    // that differs. The added slash keeps "Sprites/Tow" from matching "Sprites/Towers/T_Pistol".
    // An empty folder gives all paths.
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        ReadNewPages(files);
        const std::string start = folder.empty() ? std::string() : std::string(folder) + "/";
        std::vector<std::string> paths;
        for (auto place = places_.lower_bound(start);
             place != places_.end() && place->first.starts_with(start); ++place)
            paths.push_back(place->first);
        return paths;
    }

private:
    // False when all of them are known.
    bool ReadNewPages(const ContentFiles& files) {
        bool hasRead = false;
        // try_emplace enters the list with an empty texture and succeeds only for a new path, so a
        // list already entered isn't read again.
        for (const ContentFile* list : files.FindBelow(kFolder, "json"))
            if (list->path.starts_with(kPageStart) && pages_.try_emplace(list->path).second) {
                ReadPage(*list, files);
                hasRead = true;
            }
        return hasRead;
    }

    void ReadPage(const ContentFile& list, const ContentFiles& files) {
        const ContentText text(list);
        const JsonValue& json = text.Json();
        const ContentFile* picture = files.TryFind(list.path, "png");
        if (!picture) throw Error(ErrorKind::BadContent, "There is no picture " + list.path + ".png.");
        const auto height = json.Find("height")->AsFloat();
        // Its pixels are read when something of it is first drawn.
        std::unique_ptr<Texture>& page = pages_[list.path];
        page = Texture::FromPngLater(picture->file, json.Find("width")->AsInt32(),
                                     json.Find("height")->AsInt32());
        for (const JsonValue& sprite : json.Find("sprites")->Items()) {
            const JsonValue &rect = *sprite.Find("rect"), &pivot = *sprite.Find("pivot"),
                            &border = *sprite.Find("border");
            // The list counts from the upper left, textures from the lower.
            places_[sprite.Find("name")->AsText()] = {
                page.get(),
                {.rect = {Number(rect, 0), height - Number(rect, 1) - Number(rect, 3), Number(rect, 2),
                          Number(rect, 3)},
                 .pivot = {Number(pivot, 0), Number(pivot, 1)},
                 .pixelsPerUnit = sprite.Find("pixelsPerUnit")->AsFloat(),
                 .border = {Number(border, 0), Number(border, 1), Number(border, 2), Number(border, 3)}}};
        }
    }

    // Owns the textures that the places and the sprites point to, so an entry must stay while
    // either is in use.
    std::map<std::string, std::unique_ptr<Texture>, std::less<>> pages_;
    std::map<std::string, Place, std::less<>> places_;
};
REGISTER_ASSET_LOADER(Sprite, SpriteLoader);

}  // namespace
}  // namespace engine
