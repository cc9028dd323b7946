/*
 * Keeps one texture for each page of a font's glyphs and one material for each pair of boldness
 * and margin, made at the first request and shared by later callers. New glyphs reach a texture
 * only when TextureOf is asked for it, so ask again before drawing instead of keeping the
 * reference. The fallback font is found here too, and a failed search is remembered until the
 * process is reset.
 */
#include "engine/ui/text/font_textures.h"

#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/scene/process_hooks.h"

#include <map>

namespace engine {
namespace {

struct Page {
    Life font;
    std::unique_ptr<Texture> texture;
    std::uint32_t revision = 0;
};

}  // namespace

Texture& TextureOf(const Font& font, int index) {
    static std::map<std::pair<std::int32_t, int>, Page> pages;
    Page& page = pages[{font.InstanceId(), index}];
    GlyphPage& glyphs = *font.Pages().at(static_cast<std::size_t>(index));
    if (!page.texture) {
        page.font = font.GetLife();
        // The font's life is stored first so that this sweep spares the new entry. Erasing others
        // leaves `page` valid, since a std::map keeps its nodes in place.
        std::erase_if(pages, [](const auto& entry) { return !entry.second.font.IsAlive(); });
        page.texture = std::make_unique<Texture>(font.Name() + " " + std::to_string(index), glyphs.width,
                                                 glyphs.height, TextureFormat::Alpha);
        page.texture->SetAlpha(0, 0, glyphs.width, glyphs.height, glyphs.pixels);
    } else if (page.revision != glyphs.revision) {
        // Only the rows in which glyphs were added.
        const int rows = glyphs.changedTo - glyphs.changedFrom;
        // With a width of 128 and rows 32 to 64 changed, the upload starts at pixel 4096 and takes
        // 32 * 128 = 4096 pixels.
        const auto begin =
            static_cast<std::size_t>(glyphs.changedFrom) * static_cast<std::size_t>(glyphs.width);
        page.texture->SetAlpha(0, glyphs.changedFrom, glyphs.width, rows,
                               {glyphs.pixels.data() + begin,
                                static_cast<std::size_t>(rows) * static_cast<std::size_t>(glyphs.width)});
    }
    page.revision = glyphs.revision;
    glyphs.changedFrom = glyphs.changedTo = 0;
    return *page.texture;
}

Material& TextMaterial(bool isEmboldened, int margin) {
    static std::map<std::pair<bool, int>, std::unique_ptr<Material>> materials;
    std::unique_ptr<Material>& material = materials[{isEmboldened, margin}];
    if (!material) {
        material = Material::TryCreate(shaders::kText);
        // Set once at creation, as both values belong to the key.
        material->SetFloat(PropertyIdOf("_Margin"), static_cast<float>(margin));
        if (isEmboldened) material->SetFloat(PropertyIdOf("_FaceDilate"), 0.12f);
    }
    return *material;
}

// Whether it was looked for in vain. A game that starts anew in the same process may have other files.
static bool isMissing = false;
REGISTER_HOOK(ProcessStage::Reset, "DefaultFont", [] { isMissing = false; });

Ref<Font> DefaultFont() {
    // A font that was unloaded is loaded again; one that is missing is looked for only once.
    if (!Font::Default() && !isMissing) {
        const Ref<Font> font = Load<Font>("Fonts/Default");
        isMissing = !font;
        if (isMissing) LogWarning("There is no font 'Fonts/Default': texts can't be drawn.");
        Font::SetDefault(font);
    }
    return Font::Default();
}

}  // namespace engine
