#include "engine/render/picture_read_ahead.h"

#include "engine/content/content_files.h"

#include <future>
#include <map>

namespace engine {
namespace {

using SharedPicture = std::shared_ptr<const Bitmap>;

std::map<std::filesystem::path, std::shared_future<SharedPicture>> pages;

SharedPicture Unpack(const std::filesystem::path& file) {
    return std::make_shared<const Bitmap>(Bitmap::Load(file));
}

}  // namespace

PictureReadAhead::PictureReadAhead() {
    for (const ContentFile* page : GameContent().FindBelow("Art", "png"))
        if (page->path.starts_with("Art/atlas_"))
            pages[page->file] = std::async(std::launch::async, Unpack, page->file).share();
}

PictureReadAhead::~PictureReadAhead() {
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
