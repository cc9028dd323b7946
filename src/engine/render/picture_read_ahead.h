#pragma once

#include "engine/render/bitmap.h"

#include <memory>

namespace engine {

// Unpacking a page of pictures takes a third of a second, which nobody should wait for in the middle of a
// game. While this lives, all pages are unpacked on threads of their own, and each is kept until it is drawn.
// Pictures that lie by themselves are quickly unpacked when they are seen, and only fetched from the disk
// now.
class PictureReadAhead {
public:
    PictureReadAhead();
    ~PictureReadAhead();
    PictureReadAhead(const PictureReadAhead&) = delete;
    PictureReadAhead& operator=(const PictureReadAhead&) = delete;

    // What was read ahead, or else the file as it is now; throws like Bitmap::Load. Main thread only.
    static std::shared_ptr<const Bitmap> Read(const std::filesystem::path& file);
    // The same for the last who needs it.
    static std::shared_ptr<const Bitmap> Take(const std::filesystem::path& file);
};

}  // namespace engine
