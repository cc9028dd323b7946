/*
 * Holds the whole control page, with its styles and script, as one string that the server sends
 * for "/". The script asks for the state every 1.5 seconds and draws the chosen tab from it; a
 * control posts its command and draws from the state in the reply. `busy` lets one command run at
 * a time, and `revision` makes a poll drop its answer when a command has started since it asked. A
 * tab shows its fixed layout first, if it has one, and then the sections that the state describes
 * for it.
 */
#include "debug_console/web/dbg_helper_web_server.h"

namespace game {

// It draws everything from the last state. The game's texts go in as text, never as markup.
std::string_view WebPage() {
    // The view points into a literal, so it stays valid as long as the program runs; the document
    // must not contain the closing delimiter itself. Drawing replaces all controls, so polls hold
    // it back while a field has the focus and for three seconds after a press. Unsent text
    // survives a redraw in `typed`, until its command succeeds. The fixed tabs read the state's
    // members by name and send command names as plain strings, so renaming either on the C++ side
    // breaks them without a compile error. ASK_FIRST lists the fixed commands that need a
    // confirmation.
    return R"page(<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>DbgHelper Web</title>
<link rel="icon" href="data:,">
<style>
* { box-sizing: border-box; }
body { margin: 0; background: #101820; color: #e8f1f5; font: 15px/1.45 system-ui, "Noto Sans CJK SC", sans-serif; }
header { position: sticky; top: 0; z-index: 1; padding: 10px 14px; background: #182936; box-shadow: 0 2px 8px #0008; }
h1 { display: inline; margin: 0 12px 0 0; font-size: 19px; }
h2 { margin: 0 0 8px; font-size: 16px; color: #8fd6ea; }
#urls, p { color: #9db4c0; white-space: pre-wrap; overflow-wrap: anywhere; }
p { margin: 6px 0; }
nav, .row, .field { display: flex; flex-wrap: wrap; gap: 8px; align-items: center; }
nav { margin-top: 8px; gap: 6px; }
.row { margin: 8px 0; }
.field { margin-right: 10px; }
.field > span { min-width: 130px; }
main { max-width: 1100px; margin: 0 auto; padding: 12px; }
section { margin-bottom: 12px; padding: 12px; border: 1px solid #2c4554; border-radius: 6px; background: #14212b; }
.grid { display: grid; grid-template-columns: repeat(auto-fit, minmax(280px, 1fr)); gap: 10px; }
button, select, input { font: inherit; color: inherit; }
button { padding: 6px 12px; border: 1px solid #3b6175; border-radius: 4px; background: #203a4a; cursor: pointer; }
button:hover { background: #2a4c60; }
button.active { background: #28748b; }
select, input[type=text] { padding: 5px; border: 1px solid #3b6175; border-radius: 4px; background: #0c141a; }
select { min-width: 180px; max-width: 100%; }
input[type=text] { width: 130px; }
.failure { color: #ffaaa0; }
@media (max-width: 600px) { .field > span { min-width: 100px; } }
</style>
</head>
<body>
<header><h1>DbgHelper Web</h1><span id="status">连接中...</span><div id="urls"></div><nav id="tabs"></nav></header>
<main id="page"></main>
<script>
'use strict';
const POLL_MS = 1500, HOLD_MS = 3000;
const TABS = {game: 'Game', player: 'Player', enemy: 'Enemy', tower: 'Tower', spawner: 'Spawner',
  obstacle: 'Obstacle', build: 'Build', command: 'Command', progress: '解锁/成就', camp: 'NPC/食物', events: '事件排期'};
const ASK_FIRST = ['game.reset', 'game.load', 'game.loadHistory', 'game.clearUnlockedItems', 'game.clearMetaProgress',
  'spawner.clearTokens', 'obstacle.clear', 'build.import', 'build.importNoSkills', 'build.importClipboard'];

let state = null, tab = 'game', busy = false, holdUntil = 0, revision = 0;
// By command: what was typed and not yet sent.
const typed = new Map();
const page = document.getElementById('page');

function setStatus(text, isFailure) {
  Object.assign(document.getElementById('status'), {textContent: text, className: isFailure ? 'failure' : ''});
}

// ---- the server

async function call(path, options) {
  const response = await fetch(path, options);
  const isJson = (response.headers.get('Content-Type') || '').includes('json');
  const reply = isJson ? await response.json() : {message: await response.text()};
  if (!response.ok || !reply.ok) throw new Error(reply.message || response.statusText);
  return reply;
}

async function send(command, members) {
  if (busy) return;
  if (ASK_FIRST.includes(command) && !confirm('确认执行此操作？可能清除或替换当前进度/物品。')) return;
  busy = true;
  ++revision;
  setStatus('执行中...');
  try {
    const reply = await call('/api/command', {method: 'POST', headers: {'Content-Type': 'application/json'},
      body: JSON.stringify({command, ...members})});
    typed.delete(command);
    state = reply.state;
    draw();
    setStatus(reply.message || '已完成');
  } catch (error) {
    setStatus('失败: ' + error.message, true);
  } finally {
    busy = false;
  }
}

// An open list or a field being typed into must not be replaced under the user's hands.
function isHeldBack() {
  const focused = document.activeElement;
  return Date.now() < holdUntil || (page.contains(focused) && focused.matches('select, input[type=text], textarea'));
}

async function poll() {
  if (busy) return;
  const asked = revision;
  try {
    const reply = await call('/api/state');
    if (asked !== revision || busy) return;
    state = reply.state;
    if (!isHeldBack()) draw();
    setStatus('已连接');
  } catch (error) {
    if (asked === revision) setStatus('连接失败: ' + error.message, true);
  }
}

// ---- controls

function element(name, properties, ...children) {
  const made = Object.assign(document.createElement(name), properties);
  made.append(...children.flat().filter(child => child));
  return made;
}
const section = (title, ...children) => element('section', {}, element('h2', {}, title), ...children);
const row = (...children) => element('div', {className: 'row'}, ...children);
const grid = children => element('div', {className: 'grid'}, children);
const text = content => element('p', {}, content);
const field = (label, ...children) => element('div', {className: 'field'}, element('span', {}, label), ...children);
const action = (label, onclick, className = '') => element('button', {onclick, className}, label);
const button = (label, command, members) => action(label, () => send(command, members));

function toggle(label, checked, command, members) {
  const onchange = event => send(command, {enabled: event.target.checked, ...members});
  return element('label', {className: 'field'}, element('input', {type: 'checkbox', name: command, checked, onchange}), label);
}

function select(label, options, index, command, members) {
  const onchange = event => send(command, {index: Number(event.target.value), ...members});
  const list = element('select', {name: command, disabled: !options.length, onchange},
    options.map((option, value) => element('option', {value}, option.label ?? option)));
  list.selectedIndex = Math.max(0, Math.min(index ?? 0, options.length - 1));
  return field(label, list);
}

function input(label, value, command, buttonLabel = '应用', members) {
  const box = element('input', {type: 'text', name: command, value: typed.get(command) ?? value,
    oninput: () => typed.set(command, box.value)});
  return field(label, box, action(buttonLabel, () => send(command, {text: box.value, ...members})));
}

function consoleControl(c) {
  if (c.kind === 'select') return select(c.label, c.options, c.index, c.command);
  if (c.kind === 'input') return input(c.label, c.text, c.command);
  if (c.kind === 'toggle') return toggle(c.label, c.enabled, c.command);
  if (!c.confirm) return button(c.label, c.command);
  return action(c.label, () => {
    if (confirm(c.label + '？此操作可能改写存档或删除对象。')) send(c.command, {confirmed: true});
  }, 'failure');
}

// Buttons that follow each other share a row.
function consoleSection(s) {
  const rows = [];
  s.controls.forEach((control, i) => {
    if (control.kind !== 'button' || s.controls[i - 1]?.kind !== 'button') rows.push(row());
    rows.at(-1).append(consoleControl(control));
  });
  return section(s.title, s.description.trim() && text(s.description.trim()), rows);
}

// Browsers have no clipboard at all for a page on a LAN address; that counts as a refusal.
async function copyBuildCode() {
  try {
    await navigator.clipboard.writeText(state.buildCode);
    setStatus('已复制 Build 码');
  } catch {
    setStatus('复制失败，请手动复制', true);
  }
}

async function importFromClipboard() {
  try {
    await send('build.importClipboard', {text: await navigator.clipboard.readText()});
  } catch {
    setStatus('读取剪贴板失败，请先粘贴到输入框', true);
  }
}

// ---- the fixed tabs

const dummy = (s, index) => section('Dummy ' + (index + 1),
  row(toggle('锁定位置', s.dummyLockStates[index], 'enemy.dummyLock', {index})),
  row(select('类型', s.enemyOptions, s.dummyTypeIndices[index], 'enemy.dummyType', {index2: index})),
  row(button('生成/切换', 'enemy.activateDummy', {index}), button('击杀', 'enemy.killDummy', {index})));

const selectedTower = (s, tower) => !tower ? [text('请在手机端点击/拿起一个 Tower')] : [
  text(tower.specifiedId + ' / Entity ' + tower.entityId),
  grid(tower.properties.map(p => text(p.name + '\n' + (p.detail || '有效值: ' + p.realValue.toFixed(2))))),
  row(select('属性', ['攻击力', '攻速', '范围', '爆率', '爆伤'], s.towerInspectorPropertyIndex, 'tower.property'),
    select('加成类型', ['基础值', '加法加成', '百分比加成'], s.towerInspectorBonusIndex, 'tower.bonusType'),
    input('数值', s.towerInspectorBonusValue, 'tower.modify', '修改',
      {index: s.towerInspectorPropertyIndex, index2: s.towerInspectorBonusIndex}))];

const FIXED = {
  game: s => [section('游戏',
    row(toggle('性能监控', s.showPerfOverlay, 'game.showPerf'), toggle('隐藏所有游戏UI', s.hideAllGameUi, 'game.hideUi')),
    row(input('摄像机缩放', s.cameraScale, 'game.cameraScale'), input('时间缩放', s.timeScale, 'game.timeScale')),
    row(select('游戏模式', s.gameModes, s.gameModeIndex, 'game.mode'),
      select('难度', s.difficultyOptions, s.difficultyIndex, 'game.difficulty'), button('打开难度面板', 'game.openDifficulty')),
    row([100, 1000, -100, -1000].map(value => button('金币 ' + (value > 0 ? '+' : '') + value, 'game.coins', {value})),
      [100, 1000].map(value => button('血晶石 +' + value, 'game.currency', {value}))),
    row(input('金币数量', s.coin, 'game.setCoins'), input('血晶石数量', s.currency, 'game.setCurrency')),
    row(input('跳过波次', '1', 'game.skipWave', '跳过'), button('跳过关卡', 'game.nextState')),
    row(button('保存关卡', 'game.save'), button('加载关卡', 'game.load'), button('导出自动存档', 'game.exportSave'),
      button('清除并重置存档', 'game.reset')),
    row(button('清除已解锁物品', 'game.clearUnlockedItems'), button('打开所有地块', 'game.openChunks'),
      button('一键胜利', 'game.victory'), button('一键失败', 'game.defeat')),
    s.saveOptions.length && row(select('自动存档', s.saveOptions, s.saveIndex, 'game.saveIndex'),
      button('加载自动存档', 'game.loadHistory', {index: s.saveIndex})))],

  player: s => [section('玩家',
    row(toggle('龙龙无敌', s.basementInvincible, 'player.basementInvincible'),
      toggle('Tower/Gene无敌', s.towerAndGeneInvincible, 'player.towerGeneInvincible')),
    row(button('禁用公主武器', 'player.disableWeapons'), button('启用公主武器', 'player.enableWeapons'),
      button('移除手上武器', 'player.removeWeapon')),
    row(select('TowerWeapon Tag', s.itemTags, s.playerTowerTagIndex, 'player.towerTag'),
      select('Tower ID', s.playerTowerOptions, s.playerTowerIndex, 'player.towerIndex'),
      button('替换手上 TowerWeapon', 'player.equipWeapon', {index: s.playerTowerIndex})),
    text('当前: ' + (s.currentPlayerTowerWeapon || '无')))],

  enemy: s => [section('敌人',
    row(toggle('固定 Dummy 位置', s.fixDummyPosition, 'enemy.fixDummy'),
      toggle('锁定战斗阶段不结束', s.lockCombatPhaseEnd, 'enemy.lockCombat')),
    row(toggle('敌人锁 9999 血', s.enemyInvincible, 'enemy.invincible'), toggle('敌人锁 2 亿血', s.enemyMaxIntHp, 'enemy.maxHp'),
      toggle('敌人 1 血', s.enemyOneHp, 'enemy.oneHp'), button('强制结束战斗阶段', 'enemy.forceEnd'),
      button('KillAll', 'enemy.killAll'), input('设置敌人血量', '100', 'enemy.setHp')),
    grid(s.dummyAlive.map((_, index) => dummy(s, index))),
    row(select('敌人标签', s.enemyTagOptions, s.enemyTagIndex, 'enemy.tag'), button('给所有敌人添加标签', 'enemy.applyTagAll'),
      [0, 1, 2].map(index => button(`给 Dummy${index + 1} 添加标签`, 'enemy.applyTagDummy', {index}))),
    row(toggle('显示血量', s.showEnemyHp, 'enemy.espHp'), toggle('显示攻击力', s.showEnemyAtk, 'enemy.espAtk'),
      toggle('显示移速', s.showEnemyMoveSpeed, 'enemy.espSpeed'), toggle('显示攻击范围', s.showEnemyAtkRange, 'enemy.espRange')))],

  tower: s => [section('枪械塔',
    row(toggle('显示总伤害', s.showTowerDmg, 'tower.espTotal'), toggle('显示本回合伤害', s.showTowerRoundDmg, 'tower.espRound'),
      toggle('显示本回合/总伤害', s.showTowerRoundAndTotalDmg, 'tower.espBoth'),
      toggle('显示枪械面板', s.towerInspector, 'tower.inspector'))),
    section('当前选中 Tower', selectedTower(s, s.selectedTower))],

  spawner: s => [section('生成',
    row(button('刷新全部数据', 'spawner.refreshAll')),
    row(select('Tower Tag', s.itemTags, s.towerTagIndex, 'spawner.towerTag'),
      select('Tower ID', s.towerOptions, s.towerIndex, 'spawner.towerIndex'),
      button('获得 Tower', 'spawner.tower', {index: s.towerIndex})),
    row(select('Gene Tag', s.itemTags, s.geneTagIndex, 'spawner.geneTag'),
      select('Gene ID', s.geneOptions, s.geneIndex, 'spawner.geneIndex'), button('获得 Gene', 'spawner.gene', {index: s.geneIndex}),
      button('开启场上保险箱', 'spawner.openSafes'), button('推荐道具(离线)', 'spawner.recommendOffline'),
      button('推荐道具(在线)', 'spawner.recommendOnline')),
    row(select('技能 Tag', s.itemTags, s.skillTagIndex, 'spawner.skillTag'),
      select('技能', s.skillOptions, s.skillIndex, 'spawner.skillIndex'), button('刷新技能列表', 'spawner.refreshSkills'),
      button('获得技能', 'spawner.skill', {index: s.skillIndex}), button('获得全部被动技能', 'spawner.allPassive')),
    row(select('信物', s.tokenOptions, s.tokenIndex, 'spawner.tokenIndex'), button('刷新信物列表', 'spawner.refreshTokens'),
      button('获得信物', 'spawner.token', {index: s.tokenIndex}), button('清除所有信物', 'spawner.clearTokens')),
    row([0, 1, 2].map(i => select('宝箱' + (i + 1), s.skillOptions, s['chestSkillIndex' + i], 'spawner.chest' + i)),
      button('生成自定义技能宝箱', 'spawner.chest')))],

  obstacle: s => [section('障碍物',
    row(button('清除所有障碍物', 'obstacle.clear'), select('障碍物', s.obstacleOptions, s.obstacleIndex, 'obstacle.index'),
      button('拿出障碍物', 'obstacle.pick', {index: s.obstacleIndex})),
    row(input('随机生成数量', s.obstacleSpawnCount, 'obstacle.random', '按规则生成')),
    text(`场上: ${s.obstacleCount}  空地规则: ${s.obstacleRuleEmptyCount}  解锁块规则: ${s.obstacleRuleUnlockCount}`))],

  build: s => [section('Build码',
    row(input('Build码', s.buildCode, 'build.set'), button('清除输入', 'build.clear'), button('导出Build', 'build.export'),
      action('复制到剪贴板', copyBuildCode), action('从剪贴板导入', importFromClipboard),
      button('导入Build', 'build.import'), button('导入Build(无技能)', 'build.importNoSkills')),
    row(toggle('复制手持物品', s.duplicateItemEnabled, 'build.duplicate')),
    text('导入会复用游戏当前 Build 逻辑。'))],

  command: s => [section('Command',
    row(select('EnemyGE', s.enemyTagOptions, s.commandEnemyTagIndex, 'command.tag'), button('生成敌人', 'command.spawn'),
      button('KillAll', 'enemy.killAll')),
    text('生成全部普通敌人并附加当前 EnemyGE，位置会被固定。'))],
};

function draw() {
  if (!state) return;
  document.getElementById('urls').textContent = state.serverUrls.join('  ');
  document.getElementById('tabs').replaceChildren(...Object.entries(TABS).map(([id, label]) =>
    action(label, () => { tab = id; draw(); }, id === tab ? 'active' : '')));
  page.replaceChildren(...FIXED[tab]?.(state) ?? [], ...state.sections.filter(s => s.tab === tab).map(consoleSection));
}

for (const name of ['pointerdown', 'focusin']) page.addEventListener(name, () => { holdUntil = Date.now() + HOLD_MS; });
// Inside another site's frame, that site could steer the user's clicks.
if (window.top === window) {
  poll();
  setInterval(poll, POLL_MS);
}
</script>
</body>
</html>
)page";
}

}  // namespace game
