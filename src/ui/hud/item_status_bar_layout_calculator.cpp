/*
 * Turns a footprint's cells into the places of a status bar's parts. The cells become a list of
 * occupied rows from the top, which must be free of gaps and joined to one another. Rows of equal
 * width are split at half height; for uneven ones the boundary lies where the width changes, or in
 * the middle of a cross. Whatever fits none of these is logged and yields no result.
 */
#include "ui/hud/item_status_bar_layout_calculator.h"

#include "core/logging/game_log.h"

#include <algorithm>

namespace game {
namespace {

// Places are counted from the footprint's centre.
struct RowDescriptor {
    // "0110".
    std::string PatternKey;
    // These are matrix indices from 0, with Y growing upwards; CenterX and CenterY are the ones
    // measured from the centre.
    int Y = 0, FirstX = 0, LastX = 0;
    float CenterX = 0, CenterY = 0;

    int Width() const { return LastX - FirstX + 1; }
    bool IsWithin(const RowDescriptor& other) const { return FirstX >= other.FirstX && LastX <= other.LastX; }
};
using Result = std::optional<ItemStatusBarLayoutResult>;

Result Fail(const std::string& reason) {
    GameLog::LogError(reason);
    return std::nullopt;
}

// The rows that hold a cell, from the top.
std::vector<RowDescriptor> BuildRows(const IntMatrix& cells) {
    // The first index of the matrix is x, so Rows() is the width.
    const int width = cells.Rows(), height = cells.Columns();
    std::vector<RowDescriptor> rows;
    for (int y = height - 1; y >= 0; --y) {
        RowDescriptor row;
        for (int x = 0; x < width; ++x) row.PatternKey += cells.At(x, y) == 1 ? '1' : '0';
        if (row.PatternKey.find('1') == std::string::npos) continue;
        row.Y = y;
        row.FirstX = static_cast<int>(row.PatternKey.find('1'));
        row.LastX = static_cast<int>(row.PatternKey.rfind('1'));
        // With a width of 4, "0110" gives (1 + 2 - 3) / 2 = 0 and "1100" gives (0 + 1 - 3) / 2 =
        // -1.
        row.CenterX = static_cast<float>(row.FirstX + row.LastX - (width - 1)) / 2;
        row.CenterY = static_cast<float>(2 * y - (height - 1)) / 2;
        rows.push_back(std::move(row));
    }
    return rows;
}

// The boundary is given from the footprint's centre.
Result Place(const std::vector<RowDescriptor>& rows, float boundary, float armorX, float damageX,
             bool isArmorAbove) {
    // CenterY is the middle of a cell, so half a cell more is its upper edge. The boundary is
    // stored relative to that edge and is therefore negative: with two even rows the top is 1, the
    // boundary 0, and BoundaryY -1.
    const float top = rows.front().CenterY + 0.5f;
    return ItemStatusBarLayoutResult{top, boundary - top, armorX, isArmorAbove, damageX, !isArmorAbove};
}

Result PlaceOnEvenRows(const std::vector<RowDescriptor>& rows) {
    float sum = 0;
    for (const RowDescriptor& row : rows) sum += row.CenterX;
    // Rows of one width may still be shifted against each other: "110" over "011" has centres -0.5
    // and 0.5, and both numbers stand at 0.
    const float x = sum / static_cast<float>(rows.size());
    return Place(rows, (rows.front().CenterY + rows.back().CenterY) / 2, x, x, true);
}

// The first row of each run of equal rows.
std::vector<RowDescriptor> BuildGroups(std::vector<RowDescriptor> rows) {
    // Only neighbors are merged, so the equal arms of a cross stay separate groups.
    rows.erase(std::ranges::unique(rows, {}, &RowDescriptor::PatternKey).begin(), rows.end());
    return rows;
}

Result PlaceOnUnevenRows(const std::vector<RowDescriptor>& rows) {
    const std::vector<RowDescriptor> groups = BuildGroups(rows);
    if (groups.size() == 3) {
        const RowDescriptor &upper = groups[0], &middle = groups[1], &lower = groups[2];
        // The crossbar must be exactly one row thick, for the boundary runs through its middle. In
        // "010/111/010" that is height 0, or 1.5 below the top.
        const bool isCross =
            lower.Y == middle.Y - 1 && upper.PatternKey == lower.PatternKey && upper.IsWithin(middle);
        if (isCross) return Place(rows, middle.CenterY, middle.CenterX, middle.CenterX, true);
    }
    if (groups.size() == 2) {
        // The damage number is the longer one, and takes the wider part.
        const bool isUpperNarrow = groups[0].Width() < groups[1].Width();
        const RowDescriptor &narrow = groups[isUpperNarrow ? 0 : 1], &wide = groups[isUpperNarrow ? 1 : 0];
        // The boundary is the upper edge of the lower group. For "010/111" it lies at -0.5 + 0.5 =
        // 0, with armor above it and damage below; turned upside down, they change places.
        if (narrow.IsWithin(wide))
            return Place(rows, groups[1].CenterY + 0.5f, narrow.CenterX, wide.CenterX, isUpperNarrow);
    }
    return std::nullopt;
}

}  // namespace

Result ItemStatusBarLayoutCalculator::TryCalculate(const IntMatrix& cells) {
    if (cells.Rows() == 0 || cells.Columns() == 0)
        return Fail("ItemStatusBarLayoutCalculator: 占格数据为空，无法计算布局。");
    const std::vector<RowDescriptor> rows = BuildRows(cells);
    if (rows.empty()) return Fail("ItemStatusBarLayoutCalculator: 未找到任何有效占格，无法计算布局。");
    std::string signature;
    for (const RowDescriptor& row : rows) {
        // "101" spans 3 columns but holds 2 cells, so it is rejected.
        if (std::ranges::count(row.PatternKey, '1') != row.Width())
            return Fail("ItemStatusBarLayoutCalculator: 当前占格存在断裂行，无法计算布局。");
        signature += (signature.empty() ? "" : "/") + row.PatternKey;
    }
    // BuildRows leaves out empty rows, so a gap shows as a span of Y larger than the number of
    // rows.
    if (rows.front().Y - rows.back().Y + 1 != std::ssize(rows))
        return Fail("ItemStatusBarLayoutCalculator: 占格行不连续，形状异常：" + signature);
    // Neighboring rows must share a column; touching at a corner, as in "110" over "001", is not
    // enough.
    for (std::size_t i = 1; i < rows.size(); ++i)
        if (rows[i].LastX < rows[i - 1].FirstX || rows[i].FirstX > rows[i - 1].LastX)
            return Fail("ItemStatusBarLayoutCalculator: 占格未形成连续实体，形状异常：" + signature);

    const bool areEven = std::ranges::all_of(
        rows, [&](const RowDescriptor& row) { return row.Width() == rows.front().Width(); });
    Result result = areEven ? PlaceOnEvenRows(rows) : PlaceOnUnevenRows(rows);
    if (!result) return Fail("ItemStatusBarLayoutCalculator: 无法唯一确定清晰分界线，形状异常：" + signature);
    const auto width = static_cast<float>(cells.Rows());
    // The fractions are taken from the top row: "0110" gives 1/4 and 3/4.
    result->EdgeLeft = static_cast<float>(rows.front().FirstX) / width;
    result->EdgeRight = static_cast<float>(rows.front().LastX + 1) / width;
    return result;
}

}  // namespace game
