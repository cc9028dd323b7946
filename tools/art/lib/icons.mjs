// Icon sets, installed by npm and read when a recipe first needs one.
import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

const kSets = {
  icon: { file: '@iconify-json/game-icons/icons.json', name: 'game-icons' },
  emoji: { file: '@iconify-json/fluent-emoji-flat/icons.json', name: 'fluent-emoji-flat' },
};
const loaded = {};

function loadSet(kind) {
  loaded[kind] ??= JSON.parse(readFileSync(new URL(`../node_modules/${kSets[kind].file}`, import.meta.url), 'utf8'));
  return loaded[kind];
}

// The drawing of an icon, emoji or part, and the side of the square that it fills.
export function findDrawing(kind, name, parts) {
  if (kind === 'part') {
    if (!parts.has(name)) throw new Error(`no part "${name}"; there are ${[...parts.keys()].join(', ')}`);
    return parts.get(name);
  }
  const set = loadSet(kind);
  const icon = set.icons[name] ?? set.icons[set.aliases?.[name]?.parent];
  if (!icon) throw new Error(`no ${kind} "${name}" in ${kSets[kind].name}${suggest(set, name)}`);
  return { body: icon.body, side: icon.width ?? set.width ?? 16 };
}

// Those that share whole words come first.
function suggest(set, name) {
  const words = name.split('-').filter((word) => word.length > 2);
  const likeness = (other) =>
    words.reduce((sum, word) => sum + (other.split('-').includes(word) ? 3 : other.includes(word) ? 1 : 0), 0);
  const near = Object.keys(set.icons).map((other) => ({ other, score: likeness(other) })).filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score).slice(0, 16).map(({ other }) => other);
  return near.length ? `; near it: ${near.join(', ')}` : '';
}

// Our own drawings, from which figures are put together: content/Art/parts/NAME.svg. They share one canvas, so
// that they fit without being moved.
export function readParts(dir) {
  const parts = new Map();
  for (const file of existsSync(dir) ? readdirSync(dir).filter((f) => f.endsWith('.svg')).sort() : []) {
    const match = /<svg[^>]*viewBox="0 0 (\d+) \1"[^>]*>(.*)<\/svg>/s.exec(readFileSync(join(dir, file), 'utf8'));
    if (!match) throw new Error(`${join(dir, file)}: needs a square viewBox="0 0 SIDE SIDE"`);
    parts.set(file.slice(0, -4), { body: match[2].replaceAll('\n', ''), side: Number(match[1]) });
  }
  return parts;
}
