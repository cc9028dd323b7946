#include "engine/text/distance_field.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace engine {
namespace {

constexpr float kFar = 1e20f;

// Squared distances along one line: the lower envelope of a parabola on each sample.
class LineTransform {
public:
    explicit LineTransform(int longest)
        : input_(static_cast<std::size_t>(longest)),
          vertices_(static_cast<std::size_t>(longest)),
          borders_(static_cast<std::size_t>(longest) + 1) {}

    void Run(float* values, int count, int stride) {
        for (int i = 0; i < count; ++i) input_[static_cast<std::size_t>(i)] = values[i * stride];
        int last = 0;
        vertices_[0] = 0;
        borders_[0] = -kFar;
        borders_[1] = kFar;
        for (int i = 1; i < count; ++i) {
            float cut = Cut(i, vertices_[static_cast<std::size_t>(last)]);
            while (last > 0 && cut <= borders_[static_cast<std::size_t>(last)])
                cut = Cut(i, vertices_[static_cast<std::size_t>(--last)]);
            ++last;
            vertices_[static_cast<std::size_t>(last)] = i;
            borders_[static_cast<std::size_t>(last)] = cut;
            borders_[static_cast<std::size_t>(last) + 1] = kFar;
        }
        int at = 0;
        for (int i = 0; i < count; ++i) {
            while (borders_[static_cast<std::size_t>(at) + 1] < static_cast<float>(i)) ++at;
            const int vertex = vertices_[static_cast<std::size_t>(at)];
            const auto distance = static_cast<float>(i - vertex);
            values[i * stride] = distance * distance + input_[static_cast<std::size_t>(vertex)];
        }
    }

private:
    // Where the parabola on `i` begins to lie below the one on `vertex`.
    float Cut(int i, int vertex) const {
        const auto a = static_cast<float>(i), b = static_cast<float>(vertex);
        return (input_[static_cast<std::size_t>(i)] + a * a - input_[static_cast<std::size_t>(vertex)] -
                b * b) /
               (2 * (a - b));
    }
    std::vector<float> input_;
    std::vector<int> vertices_;
    std::vector<float> borders_;
};

void Transform(std::vector<float>& field, int width, int height) {
    LineTransform line(std::max(width, height));
    for (int x = 0; x < width; ++x) line.Run(field.data() + x, height, width);
    for (int y = 0; y < height; ++y) line.Run(field.data() + y * width, width, 1);
}

}  // namespace

std::vector<std::uint8_t> MakeDistanceField(std::span<const std::uint8_t> coverage, int width, int height,
                                            int margin) {
    const int fieldWidth = FieldLength(width, margin), fieldHeight = FieldLength(height, margin);
    const int fullWidth = fieldWidth * 2, fullHeight = fieldHeight * 2;
    const auto size = static_cast<std::size_t>(fullWidth) * static_cast<std::size_t>(fullHeight);
    // Squared distance to the shape, and to what is around it.
    std::vector<float> outside(size, kFar), inside(size, 0);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const float covered = static_cast<float>(coverage[static_cast<std::size_t>(y * width + x)]) / 255;
            if (covered == 0) continue;
            const auto at = static_cast<std::size_t>((y + 2 * margin) * fullWidth + x + 2 * margin);
            const float offset = 0.5f - covered;
            outside[at] = covered == 1 ? 0 : std::max(offset, 0.0f) * std::max(offset, 0.0f);
            inside[at] = covered == 1 ? kFar : std::max(-offset, 0.0f) * std::max(-offset, 0.0f);
        }
    Transform(outside, fullWidth, fullHeight);
    Transform(inside, fullWidth, fullHeight);

    std::vector<std::uint8_t> field(static_cast<std::size_t>(fieldWidth) *
                                    static_cast<std::size_t>(fieldHeight));
    for (int y = 0; y < fieldHeight; ++y)
        for (int x = 0; x < fieldWidth; ++x) {
            float sum = 0;
            for (int corner = 0; corner < 4; ++corner) {
                const auto at =
                    static_cast<std::size_t>((2 * y + corner / 2) * fullWidth + 2 * x + corner % 2);
                sum += std::sqrt(inside[at]) - std::sqrt(outside[at]);
            }
            // Four samples of double size: an eighth of their sum is the mean in texels.
            const float value = 128 + sum / 8 * 128 / static_cast<float>(margin);
            field[static_cast<std::size_t>(y * fieldWidth + x)] =
                static_cast<std::uint8_t>(std::clamp(std::nearbyint(value), 0.0f, 255.0f));
        }
    return field;
}

}  // namespace engine
