import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { decibelsOf } from '../lib/level.mjs';
import { renderMusic } from '../lib/music.mjs';
import { renderSound } from '../lib/sound.mjs';

const folder = new URL('../../../content/Sounds/', import.meta.url);
const recipes = Object.assign({}, ...readdirSync(folder).map((file) => JSON.parse(readFileSync(new URL(file, folder), 'utf8'))));
const pieces = Object.fromEntries(Object.entries(recipes).filter(([, { sections }]) => sections).map(([name, recipe]) => [name, renderMusic(recipe)]));

test('the measure follows the curve A', () => {
  const rate = 44100;
  // A full sine has 3 decibels less than full scale.
  for (const [hertz, decibels] of [[100, -19.1], [250, -8.6], [1000, 0], [4000, 1]]) {
    const sine = Float32Array.from({ length: rate }, (_, i) => Math.sin(2 * Math.PI * hertz * i / rate));
    assert.ok(Math.abs(decibelsOf({ rate, channels: [sine] }) + 3 - decibels) < 0.6, `${hertz} hertz`);
  }
});

test('a thump that small speakers swallow is refused until it has overtones', () => {
  const thump = (overtones) => renderSound({ decibels: -25, tones: [{ note: [120, 70], decay: 0.3, overtones }] });
  assert.throws(() => thump(0), /lies under 150 hertz/);
  assert.ok(Math.abs(decibelsOf(thump(1)) + 25) < 0.5);
});

test('notes and sounds that a power cut or a bad disk has damaged are made anew, as they were', () => {
  const scratch = mkdtempSync(join(tmpdir(), 'sounds-test-'));
  try {
    const [content, out] = [join(scratch, 'content'), join(scratch, 'out')];
    const build = () => execFileSync('node', [fileURLToPath(new URL('../main.mjs', import.meta.url)), '--content', content, '--out', out], { encoding: 'utf8' });
    mkdirSync(content);
    writeFileSync(join(content, 'a.json'), JSON.stringify({ Hit: { decibels: -25, tones: [{ note: 'A4', decay: 0.1 }] } }));
    build();
    const whole = readFileSync(join(out, 'Hit.wav'));
    for (const damage of [() => '', (bytes) => bytes.subarray(0, bytes.length / 2), (bytes) => Buffer.alloc(bytes.length)]) {
      for (const file of ['.made.json', 'Hit.wav']) {
        writeFileSync(join(out, file), damage(readFileSync(join(out, file))));
        assert.match(build(), /1 made anew/);
        assert.deepEqual(readFileSync(join(out, 'Hit.wav')), whole);
        assert.equal(build(), '');
      }
    }
  } finally {
    rmSync(scratch, { recursive: true });
  }
});

test('a melody that misses the end of its section is refused', () => {
  const sections = { Theme: { chords: 'C G', tracks: [{ instrument: 'Flute', melody: 'C5:4 | G5:3' }] } };
  assert.throws(() => renderMusic({ beatsPerMinute: 120, decibels: -30, instruments: { Flute: {} }, sections }), /ends at beat 7/);
});

test('the effects of the game lie within five decibels, but for those of the background', () => {
  const background = ['Hover', 'Speech', 'CampBird', 'CampFire'];
  const levels = Object.entries(recipes).filter(([name, recipe]) => recipe.tones && !background.includes(name))
    .map(([, recipe]) => decibelsOf(renderSound(recipe)));
  assert.ok(Math.max(...levels) - Math.min(...levels) < 5);
});

test('the five pieces are long, go somewhere else, and grow louder with the danger', () => {
  const five = Object.fromEntries(['MainMenu', 'Camp', 'LevelShop', 'LevelBattle', 'LevelBoss'].map((name) => {
    const piece = pieces[name];
    const [first, second] = Object.values(recipes[name].sections);
    assert.ok(piece.channels[0].length / piece.rate >= 120, name);
    assert.ok(second.chords && second.chords !== first.chords, name);
    return [name, { frames: piece.channels[0].length, decibels: decibelsOf(piece) }];
  }));
  const { LevelShop: shop, LevelBattle: battle, LevelBoss: boss } = five;
  assert.ok(shop.decibels < battle.decibels && battle.decibels < boss.decibels);
  // They run side by side.
  assert.deepEqual([battle.frames, boss.frames], [shop.frames, shop.frames]);
});

test('no piece has a hole, also where it repeats', () => {
  const kSlice = 0.2;
  for (const [name, { rate, channels, loopStart }] of Object.entries(pieces)) {
    const slice = Math.round(kSlice * rate);
    const { length } = channels[0];
    const heard = channels.map((side) => {
      const longer = new Float32Array(length + slice);
      longer.set(side);
      longer.set(side.subarray(loopStart, loopStart + slice), length);
      return longer;
    });
    const powerOf = (from, to) => heard.reduce((sum, side) => sum + side.subarray(from, to).reduce((all, value) => all + value * value, 0), 0) / (to - from);
    const mean = powerOf(0, length);
    for (let at = 0; at <= length; at += slice >> 2) {
      const decibels = 10 * Math.log10(powerOf(at, at + slice) / mean);
      assert.ok(decibels > -15, `${name} falls by ${-decibels.toFixed(1)} decibels at ${(at / rate).toFixed(1)} seconds`);
    }
  }
});
