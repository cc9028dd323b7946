/*
 * Starts unpacking each atlas page below Art on its own thread, while one more thread reads the
 * remaining pictures once, and hands out bitmaps by path. Read leaves a page in the map and Take
 * removes it; both wait if it is still being unpacked. A path that isn't in the map is loaded on
 * the spot.
 */
#include "engine/render/picture_read_ahead.h"

#include "engine/content/content_files.h"

#include <atomic>
#include <fstream>
#include <future>
#include <limits>
#include <map>

namespace engine {
namespace {

using SharedPicture = std::shared_ptr<const Bitmap>;

std::map<std::filesystem::path, std::shared_future<SharedPicture>> pages;
std::future<void> fetching;
std::atomic<bool> isEnding;

SharedPicture Unpack(const std::filesystem::path& file) {
    return std::make_shared<const Bitmap>(Bitmap::Load(file));
}

// Brings the files from the disk into the system's memory.
void Fetch(const std::vector<std::filesystem::path>& files) {
    for (const std::filesystem::path& file : files) {
        if (isEnding) return;
        std::ifstream(file, std::ios::binary).ignore(std::numeric_limits<std::streamsize>::max());
    }
}

}  // namespace

PictureReadAhead::PictureReadAhead() {
    std::vector<std::filesystem::path> singles;
    for (const ContentFile* page : GameContent().FindBelow("Art", "png"))
        if (page->path.starts_with("Art/atlas_"))
            pages[page->file] = std::async(std::launch::async, Unpack, page->file).share();
        else
            singles.push_back(page->file);
    // Lowered before the thread starts, since an earlier instance leaves it raised and Fetch would
    // return at once.
    isEnding = false;
    fetching = std::async(std::launch::async, Fetch, std::move(singles));
}

PictureReadAhead::~PictureReadAhead() {
    isEnding = true;
    // Dropping a future from std::async waits for its thread, so the flag is raised first to let
    // Fetch stop after the current file.
    fetching = {};
    pages.clear();
}

SharedPicture PictureReadAhead::Read(const std::filesystem::path& file) {
    const auto found = pages.find(file);
    return found == pages.end() ? Unpack(file) : found->second.get();
}

SharedPicture PictureReadAhead::Take(const std::filesystem::path& file) {
    const auto page = pages.extract(file);
    return page ? page.mapped().get() : Unpack(file);
}

}  // namespace engine
