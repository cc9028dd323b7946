#include "engine/text/chinese_words.h"

#include "engine/base/unicode.h"

#include <set>
#include <string_view>
#include <utility>

namespace engine {
namespace {

// The commonest in games like this one.
constexpr std::u32string_view kWords =
    U"物品 伤害 枪械 相邻 敌人 获得 相连 战斗 攻击 命中 护甲 子弹 概率 每个 金币 冰冻 公主 爆炸 造成 质量 "
    U"生命 每次 魔力 提高 中毒 最多 施加 商店 持续 至少 守卫 自身 所有 创伤 防御 出现 技能 反弹 回合 尖刺 "
    U"激光 每场 幻影 果实 恢复 使用 种子 射击 开始 穿透 速度 龙龙 触碰 增加 击杀 可以 保留 暴击 吸血 留下 "
    U"解锁 熔岩 需要 障碍物 摧毁 额外 宝箱 结束 射程 永久 治疗 游戏 合成 持有 变为 充能 没有 连接器 效果 "
    U"狂怒 光束 出售 涂层 移动 储物箱 进入 自然 受到 分裂 地块 武器 降低 翻倍 冷却 剧毒 损失 选择 范围 相应 "
    U"生成 水晶 存档 溢出 虚拟 跟随 随机 无法 修复 重型 首领 营地 道具 继续 绵羊 发射 战场 祭坛 停歇 不能 "
    U"酸池 处决 返回 固定 边缘 击退 播下 放到 打开 信物 飞行 拥有 通关 自动 次数 迟缓 带有 死亡 强效 低于 "
    U"财富 售价 资产 更多 修理 都会 点击 看看 刷新 模式 主动 生效 能量 立即 用来 强化 点按 最高 商品 价格 "
    U"时间 提供 免疫 标记 周围 目标 材料 每秒 空地 环绕 轨道 开启 花费 完成 全部 超过 成就 铁匠 就会 准备 "
    U"场地 查看 锁定 变成 双倍 首次 相当于 当前 夜晚 谢谢 不足 他们 它们 吸引 冲击波 半径 购买 图鉴 之后 "
    U"排行 显示 自行 这里 系列 现在 最后 之间 装备 减速 稀有 身边 彼此 剩余 重新 消耗 期间 石头 反馈 失败 "
    U"难度 其中 旋转 附近 有些 同时 替换 扩大 延长 缩短 其他 冲刺 追踪 必定 行走 成熟 岗位 一半 起来 礼物 "
    U"坚持 发展 东西 一份 一件 一把 一个 两者 格内 秒内 即可 拖到 旁边 手持 攻击者 以外 领地 脚下 ";
// They belong to the word before them.
constexpr std::u32string_view kParticles = U"的了吧吗们";

using Pair = std::pair<char32_t, char32_t>;

std::set<Pair> PairsOf(std::u32string_view words) {
    std::set<Pair> pairs;
    for (std::size_t i = 1; i < words.size(); ++i)
        if (words[i - 1] != U' ' && words[i] != U' ') pairs.emplace(words[i - 1], words[i]);
    return pairs;
}

}  // namespace

bool IsWithinChineseWord(char32_t before, char32_t after) {
    static const std::set<Pair> pairs = PairsOf(kWords);
    constexpr char32_t kFirstIdeograph = 0x4E00;
    if (after < kFirstIdeograph) return false;
    return IsDigit(before) || kParticles.find(after) != kParticles.npos || pairs.contains({before, after});
}

}  // namespace engine
