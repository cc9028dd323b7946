// Icon sets, installed by npm and read when a recipe first needs one.
import { readFileSync } from 'node:fs';

const kSets = {
  icon: { file: '@iconify-json/game-icons/icons.json', name: 'game-icons' },
  emoji: { file: '@iconify-json/fluent-emoji-flat/icons.json', name: 'fluent-emoji-flat' },
};
const loaded = {};

function loadSet(kind) {
  loaded[kind] ??= JSON.parse(readFileSync(new URL(`../node_modules/${kSets[kind].file}`, import.meta.url), 'utf8'));
  return loaded[kind];
}

// The icon's drawing and the side of the square that it fills.
export function findIcon(kind, name) {
  const set = loadSet(kind);
  const icon = set.icons[name] ?? set.icons[set.aliases?.[name]?.parent];
  if (!icon) throw new Error(`no ${kind} "${name}" in ${kSets[kind].name}${suggest(set, name)}`);
  return { body: icon.body, side: icon.width ?? set.width ?? 16 };
}

function suggest(set, name) {
  const words = name.split('-');
  const near = Object.keys(set.icons).filter((other) => words.some((w) => w.length > 2 && other.includes(w)));
  return near.length ? `; near it: ${near.slice(0, 8).join(', ')}` : '';
}
