#include "ui/hud/item_status_bar_layout_calculator.h"

#include "core/logging/game_log.h"

#include <algorithm>

namespace game {
namespace {

// Places are counted from the footprint's centre.
struct Row {
    // "0110".
    std::string pattern;
    int index = 0, first = 0, last = 0;
    float centerX = 0, centerY = 0;

    int Width() const { return last - first + 1; }
    bool IsWithin(const Row& other) const { return first >= other.first && last <= other.last; }
};
using Result = std::optional<ItemStatusBarLayoutResult>;

Result Fail(const std::string& reason) {
    GameLog::LogError("ItemStatusBarLayoutCalculator: " + reason);
    return std::nullopt;
}

// The rows that hold a cell, from the top.
std::vector<Row> BuildRows(const IntMatrix& cells) {
    const int width = cells.Rows(), height = cells.Columns();
    std::vector<Row> rows;
    for (int y = height - 1; y >= 0; --y) {
        Row row;
        for (int x = 0; x < width; ++x) row.pattern += cells.At(x, y) == 1 ? '1' : '0';
        if (row.pattern.find('1') == std::string::npos) continue;
        row.index = y;
        row.first = static_cast<int>(row.pattern.find('1'));
        row.last = static_cast<int>(row.pattern.rfind('1'));
        row.centerX = static_cast<float>(row.first + row.last - (width - 1)) / 2;
        row.centerY = static_cast<float>(2 * y - (height - 1)) / 2;
        rows.push_back(std::move(row));
    }
    return rows;
}

// The boundary is given from the footprint's centre.
Result Place(const std::vector<Row>& rows, float boundary, float armorX, float damageX, bool isArmorAbove) {
    const float top = rows.front().centerY + 0.5f;
    return ItemStatusBarLayoutResult{top, boundary - top, armorX, isArmorAbove, damageX, !isArmorAbove};
}

Result PlaceOnEvenRows(const std::vector<Row>& rows) {
    float sum = 0;
    for (const Row& row : rows) sum += row.centerX;
    const float x = sum / static_cast<float>(rows.size());
    return Place(rows, (rows.front().centerY + rows.back().centerY) / 2, x, x, true);
}

Result PlaceOnUnevenRows(const std::vector<Row>& rows) {
    // The first row of each run of equal rows.
    std::vector<Row> groups = rows;
    groups.erase(std::ranges::unique(groups, {}, &Row::pattern).begin(), groups.end());
    if (groups.size() == 3) {
        const Row &upper = groups[0], &middle = groups[1], &lower = groups[2];
        const bool isCross =
            lower.index == middle.index - 1 && upper.pattern == lower.pattern && upper.IsWithin(middle);
        if (isCross) return Place(rows, middle.centerY, middle.centerX, middle.centerX, true);
    }
    if (groups.size() == 2) {
        // The damage number is the longer one, and takes the wider part.
        const bool isUpperNarrow = groups[0].Width() < groups[1].Width();
        const Row &narrow = groups[isUpperNarrow ? 0 : 1], &wide = groups[isUpperNarrow ? 1 : 0];
        if (narrow.IsWithin(wide))
            return Place(rows, groups[1].centerY + 0.5f, narrow.centerX, wide.centerX, isUpperNarrow);
    }
    return std::nullopt;
}

}  // namespace

Result ItemStatusBarLayoutCalculator::TryCalculate(const IntMatrix& cells) {
    if (cells.Rows() == 0 || cells.Columns() == 0) return Fail("占格数据为空，无法计算布局。");
    const std::vector<Row> rows = BuildRows(cells);
    if (rows.empty()) return Fail("未找到任何有效占格，无法计算布局。");
    std::string signature;
    for (const Row& row : rows) {
        if (std::ranges::count(row.pattern, '1') != row.Width())
            return Fail("当前占格存在断裂行，无法计算布局。");
        signature += (signature.empty() ? "" : "/") + row.pattern;
    }
    if (rows.front().index - rows.back().index + 1 != std::ssize(rows))
        return Fail("占格行不连续，形状异常：" + signature);
    for (std::size_t i = 1; i < rows.size(); ++i)
        if (rows[i].last < rows[i - 1].first || rows[i].first > rows[i - 1].last)
            return Fail("占格未形成连续实体，形状异常：" + signature);

    if (std::ranges::all_of(rows, [&](const Row& row) { return row.Width() == rows.front().Width(); }))
        return PlaceOnEvenRows(rows);
    const Result result = PlaceOnUnevenRows(rows);
    return result ? result : Fail("无法唯一确定清晰分界线，形状异常：" + signature);
}

}  // namespace game
