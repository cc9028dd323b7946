import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { bleedColours, packPages } from '../lib/atlas.mjs';
import { draw } from '../lib/draw.mjs';
import { decode, renderSvg } from '../lib/raster.mjs';

const scratch = mkdtempSync(join(tmpdir(), 'art-test-'));
after(() => rmSync(scratch, { recursive: true }));

const kSlab = { shape: 's1x1', family: 'steel' };
const kTowers = {
  folder: 'Sprites/Towers', page: 'world', kind: 'token',
  pictures: [{ name: 'T_A', ...kSlab, layers: [{ icon: 'luger', size: 90 }] }, { name: 'T_B', ...kSlab, rank: 2 }],
};

function makeContent(name, recipes) {
  const dir = join(scratch, name);
  mkdirSync(dir, { recursive: true });
  writeFileSync(join(dir, 'towers.json'), typeof recipes === 'string' ? recipes : JSON.stringify(recipes, null, 1));
  return dir;
}

function build(content, out, ...more) {
  const tool = fileURLToPath(new URL('../main.mjs', import.meta.url));
  return execFileSync('node', [tool, '--content', content, '--out', out, ...more], { encoding: 'utf8', stdio: 'pipe' });
}

const readSingles = (out) => JSON.parse(readFileSync(join(out, 'single.json'), 'utf8')).pages;
const readSprites = (out) => readSingles(out).flatMap((page) => page.sprites);

test('packed sprites never overlap, keep their distance and stay on pages of their own kind', () => {
  let seed = 7;
  const side = () => 4 + ((seed = (seed * 48271) % 2147483647) % 800);
  const pictures = Array.from({ length: 300 }, (_, i) =>
    ({ name: `p${i}`, page: i % 3 ? 'world' : 'interface', width: side(), height: side() }));
  const pages = packPages(pictures);

  assert.equal(pages.reduce((sum, page) => sum + page.sprites.length, 0), pictures.length);
  for (const { width, height, sprites } of pages) {
    assert.ok([width, height].every((s) => s <= 4096 && s % 4 === 0), `${width} x ${height}`);
    const filled = sprites.reduce((sum, { picture }) => sum + (picture.width + 4) * (picture.height + 4), 0);
    assert.ok(filled > 0.7 * width * height, `${width} x ${height} are too much for ${filled} pixels`);
    assert.equal(new Set(sprites.map((s) => s.picture.page)).size, 1);
    sprites.forEach((a, i) => {
      assert.ok(a.x >= 2 && a.y >= 2 && a.x + a.picture.width + 2 <= width && a.y + a.picture.height + 2 <= height);
      for (const b of sprites.slice(i + 1)) {
        const gapX = Math.max(a.x - b.x - b.picture.width, b.x - a.x - a.picture.width);
        const gapY = Math.max(a.y - b.y - b.picture.height, b.y - a.y - a.picture.height);
        assert.ok(Math.max(gapX, gapY) >= 4, `${a.picture.name} and ${b.picture.name}`);
      }
    });
  }
});

test('towers lie by themselves, on pages that can be halved, and go with their recipe', () => {
  const out = join(scratch, 'single_out');
  build(makeContent('single', { ...kTowers, pictures: [...kTowers.pictures, { name: 'T_C', ...kSlab, shape: 's2x1' }] }), out);
  for (const { page, width, height, sprites } of readSingles(out)) {
    const image = decode(readFileSync(join(out, page)));
    assert.deepEqual([image.width, image.height], [width, height]);
    assert.ok(width % 4 === 0 && height % 4 === 0);
    const [x, y, w, h] = sprites[0].rect;
    assert.ok(sprites.length === 1 && x === 2 && y === 2 && x + w + 2 <= width && y + h + 2 <= height);
  }
  assert.equal(readdirSync(join(out, 'single')).length, 3);
  build(makeContent('single', kTowers), out);
  assert.deepEqual(readdirSync(join(out, 'single')).sort(), ['Towers.T_A.png', 'Towers.T_B.png']);
});

test('only a changed recipe is drawn again, and nothing is written when none changed', () => {
  const out = join(scratch, 'cached_out');
  const content = makeContent('cached', kTowers);
  assert.match(build(content, out), /2 pictures .* 2 drawn anew/);
  const before = statSync(join(out, 'single', 'Towers.T_A.png')).mtimeMs;
  assert.equal(build(content, out), '');
  assert.equal(statSync(join(out, 'single', 'Towers.T_A.png')).mtimeMs, before);

  const [first, second] = kTowers.pictures;
  makeContent('cached', { ...kTowers, pictures: [first, { ...second, rank: 3 }] });
  assert.match(build(content, out), /2 pictures .* 1 drawn anew/);
});

test('whatever a power cut or a bad disk has damaged is made anew, as it was', () => {
  const out = join(scratch, 'damaged_out');
  const content = makeContent('damaged', kTowers);
  build(content, out);
  const bytesOf = (file) => readFileSync(join(out, file));
  const pages = ['single.json', 'single/Towers.T_A.png', 'single/Towers.T_B.png'];
  const whole = pages.map(bytesOf);
  const kept = readdirSync(join(out, '.cache/pictures')).map((file) => `.cache/pictures/${file}`);
  const damages = [() => Buffer.alloc(0), (bytes) => bytes.subarray(0, bytes.length / 2), (bytes) => Buffer.alloc(bytes.length)];
  damages.forEach((damage, i) => {
    for (const files of [['.cache/stamp.json'], [pages[i], ...kept]]) {
      for (const file of files) writeFileSync(join(out, file), damage(bytesOf(file)));
      build(content, out);
      assert.deepEqual(pages.map(bytesOf), whole, files.join());
    }
  });
  assert.equal(build(content, out), '');
});

test('a wrong recipe is refused by file, line and name, and the old pages stay', () => {
  const out = join(scratch, 'refused_out');
  build(makeContent('good', kTowers), out);
  const wrongEntries = [
    [{ layers: [{ icon: 'no-such-icon', size: 9 }] }, /no icon "no-such-icon"/],
    [{ layers: [{ icon: 'shoulder-pad', size: 9 }] }, /near it: .*shoulder-armor.*card-/],
    [{ layers: [{ icon: 'luger' }] }, /needs "size"/],
    [{ layers: [{ part: 'no-such-part' }] }, /no part "no-such-part"/],
    [{ shape: 's2x2_101' }, /"s2x2_101" is no shape/],
    [{ family: 'stele' }, /no colour "stele"/],
    [{ colour: 'steel' }, /no field "colour"/],
    [{ kind: 'panel', shape: undefined, family: undefined, size: [8, 8], radius: 2, fill: 'plum', border: [4, 4, 4, 4] }, /no middle/],
    [{ name: 'T_A' }, /already in/],
  ];
  for (const [wrong, reason] of wrongEntries) {
    const content = makeContent('bad', { ...kTowers, pictures: [kTowers.pictures[0], { name: 'T_Bad', ...kSlab, ...wrong }] });
    assert.throws(() => build(content, out), (error) => {
      assert.match(error.stderr, /towers\.json:\d+: (T_Bad|T_A): /);
      assert.match(error.stderr, reason);
      return true;
    });
  }
  assert.throws(() => build(makeContent('bad', '{ "pictures": [ }'), out), /towers\.json:1: /);
  assert.equal(readSprites(out).length, 2);
});

test('wanted pictures without a recipe become plain tokens of their footprint', () => {
  const wanted = join(scratch, 'wanted.tsv');
  writeFileSync(wanted, 'Sprites/Towers/T_A\ttower\tHas one\nSprites/Towers/T_New\ttower\tNew & shiny\ts2x1\n');
  const out = join(scratch, 'wanted_out');
  build(makeContent('wanted', kTowers), out, '--tokens', wanted);
  const sizes = Object.fromEntries(readSprites(out).map(({ name, rect }) => [name, rect.slice(2)]));
  assert.deepEqual(sizes, {
    'Sprites/Towers/T_A': [128, 128], 'Sprites/Towers/T_B': [128, 128], 'Sprites/Towers/T_New': [256, 128],
  });
});

test('a slab covers the cells of its footprint and no others', () => {
  for (const shape of ['s1x1', 's3x1', 's2x2_0111', 's2x2_1101', 's3x2_010111', 's3x2_011110', 's3x2_101111', 's3x3_111101111', 's2x2_1001']) {
    const { svg, width } = draw({ kind: 'token', folder: 'F', name: shape, page: 'world', shape, family: 'steel', layers: [] }, new Map());
    const { data } = decode(renderSvg(svg));
    const columns = width / 128;
    const [, mask = '1'.repeat(columns)] = shape.split('_');
    [...mask].forEach((cell, i) => {
      const [x, y] = [(i % columns) * 128 + 64, Math.floor(i / columns) * 128 + 64];
      assert.equal(data[4 * (y * width + x) + 3], cell === '1' ? 255 : 0, `${shape}, cell ${i}`);
    });
  }
});

test('transparent pixels take the colour beside them, so that filtering shows no dark fringe', () => {
  const image = { width: 3, height: 1, data: Buffer.from([9, 8, 7, 255, 0, 0, 0, 0, 0, 0, 0, 0]) };
  bleedColours(image);
  assert.deepEqual([...image.data], [9, 8, 7, 255, 9, 8, 7, 0, 9, 8, 7, 0]);
});

test('two units with one drawing are refused', () => {
  const unit = (name) => ({ name, ...kSlab, badges: [], layers: [{ icon: 'luger', size: 90 }] });
  const content = makeContent('twins', { ...kTowers, pictures: [unit('T_A'), unit('T_B')] });
  assert.throws(() => build(content, join(scratch, 'twins_out')), /T_B: it looks exactly like T_A/);
});

test('each token of the game shows the shape, rank and families of its record', () => {
  const content = fileURLToPath(new URL('../../../content/', import.meta.url));
  const read = (path) => JSON.parse(readFileSync(join(content, path), 'utf8'));
  // Genes count their ranks from 0.
  const rankOf = (level) => (level === 'Unique' ? 6 : Number.isInteger(level) ? level + 1 : Number(level.at(-1)));
  for (const [file, folder] of [['towers', 'Towers'], ['genes', 'Genes']]) {
    const { pictures, ...defaults } = read(`Art/${file}.json`);
    for (const recipe of pictures.filter((picture) => picture.badges).map((picture) => ({ ...defaults, ...picture }))) {
      const { Shape = 's1x1', RankLevel = 'Rank1', Tags = [] } = read(`SO/${folder}/${recipe.name}.json`);
      const families = Tags.filter((tag) => !['Normal', 'Coating'].includes(tag)).map((tag) => (tag === 'Freeze' ? 'frost' : tag.toLowerCase()));
      assert.deepEqual([recipe.name, recipe.shape.replace(/_1+$/, ''), recipe.rank, recipe.badges],
        [recipe.name, Shape.replace(/_1+$/, ''), rankOf(RankLevel), families]);
    }
  }
});

test('an arrow stands on each charm whose card speaks of one, and on no other', () => {
  const content = fileURLToPath(new URL('../../../content/', import.meta.url));
  const read = (path) => JSON.parse(readFileSync(join(content, path), 'utf8'));
  const directed = read('Art/genes.json').pictures.filter(({ name }) =>
    read(`SO/Genes/${name}.json`).MechanismExplanationTypes?.includes('SpecificDirection'));
  const marked = read('Art/genes.json').pictures.filter(({ layers = [] }) => layers.some(({ part }) => part === 'facing'));
  assert.ok(directed.length > 0);
  assert.deepEqual(marked.map(({ name }) => name), directed.map(({ name }) => name));
});

test("each family's token has the colour of its guns, and no two have the same", () => {
  const file = fileURLToPath(new URL('../../../content/Art/skills.json', import.meta.url));
  const tokens = JSON.parse(readFileSync(file, 'utf8')).pictures.filter(({ name }) => name.endsWith('Token'));
  assert.ok(tokens.length >= 14);
  const colours = new Map(tokens.map(({ name, layers }) => [name.slice(2, -5).toLowerCase(), layers[0].color]));
  assert.equal(new Set(colours.values()).size, tokens.length);
  for (const [family, color] of colours) {
    if (family !== 'coating') assert.equal(color, family === 'freeze' ? 'frost' : family);
  }
});

test("a family's skills have the colour of its token", () => {
  const content = fileURLToPath(new URL('../../../content/', import.meta.url));
  const read = (path) => JSON.parse(readFileSync(join(content, path), 'utf8'));
  const colours = new Map(read('Art/skills.json').pictures.map(({ name, layers }) => [name, layers[0].color]));
  const records = readdirSync(join(content, 'SO/Skill')).filter((file) => file.endsWith('.json')).map((file) => read(`SO/Skill/${file}`));
  const families = records.filter(({ ItemTags = ['Normal'] }) => ItemTags[0] !== 'Normal');
  assert.ok(families.length > 100);
  for (const { ID, ItemTags } of families) assert.equal(`${ID} ${colours.get(ID)}`, `${ID} ${colours.get(`S_${ItemTags[0]}Token`)}`);
});
