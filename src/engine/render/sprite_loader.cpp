// Sprites by name, from the pages that the art tool makes: some hold many, others a single one. A game
// without pictures is still a game: whichever can't be had, a plain one stands in for it.

#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_folder_changes.h"
#include "engine/content/content_text.h"
#include "engine/render/bitmap.h"
#include "engine/render/sprite.h"

#include <map>

namespace engine {
namespace {

constexpr std::string_view kPageFolder = "Art";
constexpr float kPlainSide = 16;

// Indexes sprite names from the page files first and reads a picture only when a sprite on it is
// asked for. Begin and List both bring the index up to date before they look at it.
class SpriteLoader : public AssetLoader {
public:
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        ReadPages(files);
        const auto found = sprites_.find(path);
        // Null only says that no page lists the name. A listed sprite whose picture can't be read
        // still gets a plain picture below, with its own pivot and width.
        if (found == sprites_.end()) return nullptr;
        const auto& [page, info] = found->second;
        const std::string name = path.substr(path.rfind('/') + 1);
        if (Texture* picture = TryPictureOf(*page)) return std::make_unique<Sprite>(name, *picture, info);
        return std::make_unique<Sprite>(name, PlainPicture(), PlainInfo(info));
    }

    std::unique_ptr<Tracked> MakeStandIn(const std::string& path) override {
        LogWarning("There is no picture '" + path + "', so a plain one stands in.");
        // 16 pixels at 16 pixels per unit: one unit wide and high, about the middle, since nothing
        // is known of the size that was meant.
        return std::make_unique<Sprite>(
            path.substr(path.rfind('/') + 1), PlainPicture(),
            SpriteInfo{.rect = {0, 0, kPlainSide, kPlainSide}, .pixelsPerUnit = kPlainSide});
    }

    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        ReadPages(files);
        std::string start(folder);
        // The slash keeps "Sprites/Towers" from also matching "Sprites/TowersOld/A". An empty
        // folder stays empty and lists every name.
        if (!start.empty() && !start.ends_with('/')) start += '/';
        std::vector<std::string> names;
        // Names are sorted, so those with the same beginning lie side by side and the walk can
        // stop at the first that differs.
        for (auto at = sprites_.lower_bound(start); at != sprites_.end() && at->first.starts_with(start);
             ++at)
            names.push_back(at->first);
        return names;
    }

private:
    struct Page {
        FilePath picture;
        // The size that the page file states; the rectangles are measured against it before the
        // picture is read.
        int width, height;
        TextureOptions options;
        std::unique_ptr<Texture> texture;
        // Remembers a failure, so that the page isn't read and told of again for each of its
        // sprites.
        bool isUnreadable = false;
    };
    struct Entry {
        // Owned by pages_, which never drops a page.
        Page* page;
        SpriteInfo info;
    };

    // Another set of folders means other pages. Those of earlier ones stay: sprites refer to their textures.
    void ReadPages(const ContentFiles& files) {
        // Nothing is listed again while the folders stay the same.
        if (std::exchange(folderChanges_, ContentFolderChanges()) == ContentFolderChanges()) return;
        const std::vector<const ContentFile*> found = files.FindBelow(kPageFolder, "json");
        std::vector<FilePath> paths;
        for (const ContentFile* file : found) paths.push_back(file->file);
        // The folders may have been set anew with the same page files in them; the index is kept
        // then.
        if (paths == indexed_) return;
        indexed_ = paths;
        sprites_.clear();
        for (const ContentFile* file : found) {
            // A fault ends the reading of its own file only. Sprites entered before the fault stay
            // in the index.
            try {
                ReadPage(*file);
            } catch (const Error& error) {
                LogWarning("These pictures can't be found, so plain ones stand in. " + error.Message());
            }
        }
    }

    void ReadPage(const ContentFile& file) {
        const ContentText text(file);
        // A file holds either a list of pages or a single page at its top level; one with neither
        // is passed over.
        if (const JsonValue* pages = text.Json().Find("pages"))
            for (const JsonValue& page : pages->Items()) ReadPage(file, text, page);
        else if (text.Json().Find("page"))
            ReadPage(file, text, text.Json());
    }

    void ReadPage(const ContentFile& file, const ContentText& text, const JsonValue& json) {
        // Recipes lie in a folder of the same name.
        if (!json.Find("sprites")) return;
        // Each Page has its own allocation, so the pointers in sprites_ stay good while pages_
        // grows.
        Page& page = *pages_.emplace_back(std::make_unique<Page>());
        page.picture = file.file.parent_path() / Get(text, json, "page").AsText();
        page.width = Get(text, json, "width").AsInt32();
        page.height = Get(text, json, "height").AsInt32();
        const JsonValue* filter = json.Find("filter");
        const bool isPoint = filter && filter->IsText() && filter->AsText() == "point";
        // Only the filter "point" turns mipmaps off; a missing or other value means bilinear.
        // Pixels aren't kept, so ReadPixels has to go back to the file.
        page.options = {.filter = isPoint ? TextureFilter::Point : TextureFilter::Bilinear,
                        .hasMipmaps = !isPoint,
                        .isReadable = false};
        for (const JsonValue& sprite : Get(text, json, "sprites").Items()) {
            const auto [x, y, width, height] = Numbers<4>(text, sprite, "rect");
            const auto [pivotX, pivotY] = Numbers<2>(text, sprite, "pivot");
            const auto [left, bottom, right, top] = Numbers<4>(text, sprite, "border");
            // On a page 8 high, a rectangle at y 1 with height 3 starts at 8 - 1 - 3 = 4 from the
            // bottom.
            SpriteInfo info;
            // Files count from the top.
            info.rect = {x, static_cast<float>(page.height) - y - height, width, height};
            info.pivot = {pivotX, pivotY};
            info.pixelsPerUnit = Get(text, sprite, "pixelsPerUnit").AsFloat();
            info.border = {left, bottom, right, top};
            // When two pages give the same name, the one read later wins.
            sprites_[Get(text, sprite, "name").AsText()] = {&page, info};
        }
    }

    static const JsonValue& Get(const ContentText& text, const JsonValue& json, std::string_view name) {
        const JsonValue* member = json.Find(name);
        // Fail has to throw, as the next line follows the pointer.
        if (!member) text.Fail(json, "'" + std::string(name) + "' is missing");
        return *member;
    }
    template <std::size_t N>
    static std::array<float, N> Numbers(const ContentText& text, const JsonValue& json,
                                        std::string_view name) {
        const JsonValue& list = Get(text, json, name);
        if (!list.IsArray() || list.Items().size() != N)
            text.Fail(list, "'" + std::string(name) + "' needs " + std::to_string(N) + " numbers");
        std::array<float, N> numbers{};
        for (std::size_t i = 0; i < N; ++i) numbers[i] = list.Items()[i].AsFloat();
        return numbers;
    }

    // Read when the first of its sprites is wanted. Null when it can't be.
    static Texture* TryPictureOf(Page& page) {
        if (page.texture || page.isUnreadable) return page.texture.get();
        try {
            std::unique_ptr<Texture> texture = Texture::FromPng(page.picture, page.options);
            // With another size the rectangles would cut out the wrong parts, so such a picture
            // counts as unreadable.
            if (texture->Width() != page.width || texture->Height() != page.height)
                throw Error(ErrorKind::BadContent,
                            page.picture.string() + ": its size isn't the one beside its sprites");
            page.texture = std::move(texture);
        } catch (const Error& error) {
            page.isUnreadable = true;
            LogWarning("A picture can't be read, so a plain one stands in. " + error.Message());
        }
        return page.texture.get();
    }

    // As wide as the picture that it stands for, about the same pivot.
    static SpriteInfo PlainInfo(const SpriteInfo& meant) {
        // 20 pixels at 10 per unit are 2 units, so 16 plain pixels need 16 / 2 = 8 per unit. The
        // plain picture is square, so its height is 2 as well, whatever was meant.
        const float width = meant.rect.width / meant.pixelsPerUnit;
        return {.rect = {0, 0, kPlainSide, kPlainSide},
                .pivot = meant.pivot,
                .pixelsPerUnit = width > 0 ? kPlainSide / width : kPlainSide};
    }

    static Texture& PlainPicture() {
        // Made at first use and shared by all plain sprites.
        static const std::unique_ptr<Texture> picture = [] {
            constexpr int kSide = static_cast<int>(kPlainSide);
            return std::make_unique<Texture>("Plain", kSide, kSide, Bitmap::Plain(kSide, kSide).pixels,
                                             TextureOptions{.filter = TextureFilter::Point});
        }();
        return *picture;
    }

    int folderChanges_ = -1;
    std::vector<FilePath> indexed_;
    std::vector<std::unique_ptr<Page>> pages_;
    std::map<std::string, Entry, std::less<>> sprites_;
};
REGISTER_ASSET_LOADER(Sprite, SpriteLoader);

// A picture file as a whole: "Textures/Noise".
class TextureLoader : public AssetLoader {
public:
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        const ContentFile* file = files.TryFind(path, "png");
        // Needs no page file beside it; null when there is no such png.
        return file ? Texture::FromPng(file->file, {.wrap = TextureWrap::Repeat}) : nullptr;
    }
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        return ListFiles(folder, "png", files);
    }
};
REGISTER_ASSET_LOADER(Texture, TextureLoader);

}  // namespace
}  // namespace engine
