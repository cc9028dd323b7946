/*
 * Finds locked handbook entries whose shapes are too much alike. For each of three tabs it lists
 * the entries as they stand without a save, boils each picture down to a grid of covered shares
 * and compares it with the earlier ones of the same tab. Only the alpha of the pixels counts, as
 * colours don't show in a black shape. Pages are read from their PNG files once and kept for the
 * whole check, and a fault begins with the place of the entry's ID in its JSON file.
 */
#include "app/locked_picture_rules.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_tag.h"
#include "engine/content/content_text.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "ui/handbook/handbook_catalog.h"
#include "ui/handbook/handbook_records.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

namespace game {
namespace {

// How much of each field of a grid a shape covers, 0 to 1.
constexpr int kFields = 16;
using Outline = std::array<float, kFields * kFields>;
// Of the whole grid. Two stones differ by 0.02 when one has a magnet cut out.
constexpr float kLeastDifference = 0.012f;

class LockedPictureCheck {
public:
    explicit LockedPictureCheck(const ContentFiles& files) : files_(files) {}

    std::vector<std::string> Run() {
        // Without a save nothing has been met.
        World world;
        world.Create("GameBlackBoard").Add<GameBlackBoard>();
        HandbookRecords records;
        std::vector<std::string> faults;
        for (const auto tab :
             {HandbookTabType::Enemy, HandbookTabType::EnemyTag, HandbookTabType::Obstacle}) {
            records.TryLoadResourceCacheForTab(tab);
            // Begun anew for each tab, so an enemy may look like an obstacle.
            std::vector<std::pair<std::string, Outline>> known;
            for (const CanvasGridUnitData& entry : HandbookCatalog(records).List(tab, {}).entries) {
                if (!entry.IsLocked || !entry.Sprite) continue;
                const Outline outline = OutlineOf(*entry.Sprite);
                // One of them is enough to tell.
                const auto twin = std::ranges::find_if(known, [&](const auto& other) {
                    return Difference(outline, other.second) < kLeastDifference;
                });
                if (twin != known.end())
                    faults.push_back(PlaceOf(entry) +
                                     Format("while it is locked, '{0}' looks like '{1}' in the handbook",
                                            entry.ID, twin->first));
                // Kept even if it has a twin. Of three equal pictures the second and the third are
                // both told to look like the first.
                known.emplace_back(entry.ID, outline);
            }
        }
        return faults;
    }

private:
    Outline OutlineOf(const Sprite& sprite) {
        Outline outline{};
        const Rect& part = sprite.PixelRect();
        const Texture& page = PageOf(sprite);
        // Neighbouring fields share an edge, so they cover the part without gaps or overlaps. A
        // part 40 pixels wide from 0 has its edges at 0, 2, 5, 7, 10 and so on: fields are 2 or 3
        // pixels wide.
        const auto edge = [](float begin, float size, int field) {
            return static_cast<int>(begin + size * static_cast<float>(field) / kFields);
        };
        for (int row = 0; row < kFields; ++row)
            for (int column = 0; column < kFields; ++column) {
                const int left = edge(part.x, part.width, column),
                          right = edge(part.x, part.width, column + 1),
                          bottom = edge(part.y, part.height, row), top = edge(part.y, part.height, row + 1);
                float covered = 0;
                for (int y = bottom; y < top; ++y)
                    for (int x = left; x < right; ++x)
                        covered += static_cast<float>(page.Pixel(x, y).a) / 255;
                // In a part of fewer than 16 pixels some fields hold none: with a width of 8 the
                // first goes from 0 to 0. The 1 makes such a field 0 instead of dividing zero by
                // zero.
                outline[static_cast<std::size_t>(row * kFields + column)] =
                    covered / static_cast<float>(std::max(1, (right - left) * (top - bottom)));
            }
        return outline;
    }

    // The game's own pages don't keep their pixels.
    const Texture& PageOf(const Sprite& sprite) {
        const auto& file = sprite.Texture()->File();
        // Makes an empty entry for a new file, which the next line fills through the reference, so
        // sprites on the same page share one decoded texture.
        std::unique_ptr<Texture>& page = pages_[file.string()];
        if (!page) page = Texture::FromPng(file);
        return *page;
    }

    // The mean over all 256 fields. Below 0.012 the differences add up to about 3 whole fields at
    // most, be it 3 fields that are full in one and empty in the other or many that differ a
    // little.
    static float Difference(const Outline& a, const Outline& b) {
        float sum = 0;
        for (std::size_t i = 0; i < a.size(); ++i) sum += std::abs(a[i] - b[i]);
        return sum / static_cast<float>(a.size());
    }

    // An entry's record is in DataSO or, if that is null, in EnemyTagDataSO. The cast lets both
    // meet as a DataAsset. This rests on the record's JSON file being among files_ and having an
    // 'ID'.
    std::string PlaceOf(const CanvasGridUnitData& entry) const {
        const DataAsset& record =
            entry.DataSO ? static_cast<const DataAsset&>(*entry.DataSO) : *entry.EnemyTagDataSO;
        const ContentText text(*files_.TryFind(record.AssetPath(), "json"));
        return text.Place(*text.Json().Find("ID"));
    }

    // Borrowed: the files must outlive the check, which lasts only for one call of
    // CheckLockedPictures.
    const ContentFiles& files_;
    std::map<std::string, std::unique_ptr<Texture>> pages_;
};

}  // namespace

std::vector<std::string> CheckLockedPictures(const ContentFiles& files) {
    return LockedPictureCheck(files).Run();
}

}  // namespace game
