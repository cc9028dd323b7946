#pragma once

#include "engine/base/rect.h"
#include "engine/scene/component.h"

namespace engine {

// Cuts everything below to its rectangle: pictures and pointer hits.
class RectMask : public Component {
public:
    // Left, bottom, right, top: moves the edges inwards.
    const Vector4& Padding() const { return padding_; }
    void SetPadding(const Vector4& padding) { padding_ = padding; }

    // The rectangle that stays visible, in local units.
    Rect LocalRect() const;

    void OnAttached() override;
    void OnLiveChanged(bool isLive) override;

private:
    Vector4 padding_;
};

// Cuts everything below to the shape of the image on the same object.
class ImageMask : public Component {
public:
    // Whether the shape itself is drawn too.
    bool ShowsImage() const { return showsImage_; }
    void SetShowsImage(bool shows);

    void OnLiveChanged(bool isLive) override;

private:
    bool showsImage_ = true;
};

}  // namespace engine
