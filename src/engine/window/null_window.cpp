#include "engine/scene/world.h"
#include "engine/window/frame_pacer.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

namespace engine {
namespace {

// Keeps what it is told, so that settings pages work without a display.
class NullWindow final : public Window {
public:
    NullWindow(int width, int height) : size_{width, height} {}

    void Update(World& world) override {
        Screen& screen = world.Module<Screen>();
        screen.SetWindow(this);
        screen.SetSize(DrawnSize().x, DrawnSize().y);
    }
    Vector2Int PixelSize() const override { return size_; }
    void SetDrawnSize(Vector2Int size) override { drawn_ = size; }
    Vector2Int DrawnSize() const override { return drawn_.x > 0 && drawn_.y > 0 ? drawn_ : size_; }
    WindowMode Mode() const override { return mode_; }
    void SetMode(WindowMode mode, Vector2Int size, double) override {
        mode_ = mode;
        if (size.x > 0 && size.y > 0) size_ = size;
    }
    std::vector<DisplayMode> SupportedModes() const override { return {}; }
    Vector2Int DesktopSize() const override { return {0, 0}; }
    float DotsPerInch() const override { return 0; }
    void SetTargetFrameRate(int rate) override { rate_ = rate; }
    int TargetFrameRate() const override { return rate_; }
    void SetSyncCount(int count) override { sync_ = count; }
    int SyncCount() const override { return sync_; }
    bool HasContext() const override { return false; }
    void MakeCurrent() override {}
    void Swap() override {}
    // A game without a display keeps time too, and leaves the processor to others.
    void WaitForNextFrame() override { pacer_.Wait(rate_ > 0 ? rate_ : 60); }
    bool IsVisible() const override { return false; }
    std::string ClipboardText() const override { return clipboard_; }
    void SetClipboardText(const std::string& text) override { clipboard_ = text; }

private:
    Vector2Int size_, drawn_;
    WindowMode mode_ = WindowMode::Windowed;
    int rate_ = -1, sync_ = 0;
    std::string clipboard_;
    FramePacer pacer_;
};

}  // namespace

std::unique_ptr<Window> Window::OpenNull(int width, int height) {
    return std::make_unique<NullWindow>(std::max(width, 1), std::max(height, 1));
}

}  // namespace engine
