// Works the control page in headless Chromium, for web_test.cpp: node drive_page.mjs URL FOLDER.
// FOLDER holds a build's code in code.txt, and takes the browser's profile. Pictures go to build/pictures.
import assert from 'node:assert/strict';
import {spawn} from 'node:child_process';
import {once} from 'node:events';
import {mkdirSync, readFileSync, writeFileSync} from 'node:fs';
import {setTimeout as sleep} from 'node:timers/promises';

const [url, folder] = process.argv.slice(2);
// Containers give it no sandbox; it opens nothing but our own page.
const browser = spawn('chromium', ['--headless', '--no-sandbox', '--disable-gpu', '--disable-background-networking',
  '--remote-debugging-pipe', '--window-size=1200,1100', `--user-data-dir=${folder}/browser`],
  {stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe']});
process.on('exit', () => browser.kill());
setTimeout(() => assert.fail('The browser takes too long.'), 300_000).unref();

// ---- the browser's protocol: JSON texts with a zero byte after each

const waiting = new Map(), questions = [];
let lastId = 0, unread = '', sessionId, agrees = true;

function ask(method, params = {}) {
  browser.stdio[3].write(JSON.stringify({id: ++lastId, method, params, sessionId}) + '\0');
  return new Promise(resolve => waiting.set(lastId, resolve));
}

browser.stdio[4].setEncoding('utf8').on('data', text => {
  const messages = (unread + text).split('\0');
  unread = messages.pop();
  for (const {id, result, method, params} of messages.map(message => JSON.parse(message))) {
    waiting.get(id)?.(result);
    assert.notEqual(method, 'Runtime.exceptionThrown', JSON.stringify(params));
    if (method !== 'Page.javascriptDialogOpening') continue;
    questions.push(params.message);
    ask('Page.handleJavaScriptDialog', {accept: agrees});
  }
});

async function inPage(work, ...values) {
  const reply = await ask('Runtime.evaluate', {expression: `(${work})(...${JSON.stringify(values)})`, returnByValue: true});
  assert.ok(!reply?.exceptionDetails, JSON.stringify(reply?.exceptionDetails));
  return reply?.result.value;
}

// ---- what a user does

async function until(condition, ...values) {
  while (!await inPage(condition, ...values)) await sleep(20);
}

const status = () => inPage(() => document.getElementById('status').textContent);
const valueOf = name => inPage(name => document.getElementsByName(name)[0].value, name);

// Answers the status line as the command left it, before the next poll writes over it.
async function act(work, ...values) {
  await inPage(() => {
    const line = document.getElementById('status');
    window.outcomes = [];
    window.watcher ??= new MutationObserver(() => window.outcomes.push(line.textContent));
    window.watcher.observe(line, {childList: true});
  });
  await inPage(work, ...values);
  await until(() => !busy);
  return inPage(() => window.outcomes.find(text => !['已连接', '执行中...'].includes(text)));
}

const press = label => act(label => [...document.querySelectorAll('button')].find(b => b.textContent === label).click(), label);
const apply = name => act(name => document.getElementsByName(name)[0].nextSibling.click(), name);
const choose = (name, text) => act((name, text) => {
  const list = document.getElementsByName(name)[0];
  list.selectedIndex = [...list.options].findIndex(option => option.text.endsWith(text));
  list.dispatchEvent(new Event('change'));
}, name, text);
const type = (name, text) => inPage((name, text) => {
  Object.assign(document.getElementsByName(name)[0], {value: text}).dispatchEvent(new Event('input'));
}, name, text);

// ---- the test

const {targetId} = await ask('Target.createTarget', {url: 'about:blank'});
({sessionId} = await ask('Target.attachToTarget', {targetId, flatten: true}));
await ask('Page.enable');
await ask('Runtime.enable');
await ask('Page.navigate', {url});
await until(() => document.getElementById('status')?.textContent === '已连接');
assert.equal(await valueOf('game.setCoins'), '37');

mkdirSync('build/pictures', {recursive: true});
const tabs = await inPage(() => [...document.querySelectorAll('nav button')].map(tab => tab.textContent));
assert.equal(tabs.length, 11);
for (const [number, tab] of tabs.entries()) {
  await press(tab);
  assert.doesNotMatch(await inPage(() => document.body.innerText), /undefined|\[object/, tab);
  writeFileSync(`build/pictures/web_tab${number}.png`, (await ask('Page.captureScreenshot')).data, 'base64');
}

await press('Game');
agrees = false;
assert.equal(await press('清除并重置存档'), undefined);
assert.equal(questions.length, 1);
agrees = true;

await press('Spawner');
await choose('spawner.towerIndex', ' - T_Revolver');
assert.equal(await press('获得 Tower'), '已执行: spawner.tower');

// What is typed outlasts the polls, and the game's texts never become markup.
await press('Build');
await type('build.set', '<img src=x>');
await sleep(3500);
assert.equal(await status(), '已连接');
assert.equal(await valueOf('build.set'), '<img src=x>');
await apply('build.set');
assert.match(await press('导入Build'), /^失败: .*</);
assert.equal(await inPage(() => document.images.length), 0);

await type('build.set', readFileSync(`${folder}/code.txt`, 'utf8'));
await apply('build.set');
assert.equal(await press('导入Build'), '已执行: build.import');

sessionId = undefined;
ask('Browser.close');
await once(browser, 'exit');
