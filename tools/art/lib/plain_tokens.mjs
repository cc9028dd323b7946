// Plain tokens with a thing's name on it, for pictures that nobody has composed yet.
import { readFileSync } from 'node:fs';
import { draw } from './draw.mjs';

const kFamilies = { tower: 'steel', gene: 'slab', enemy: 'blood', obstacle: 'stone', item: 'slab' };

function wrap(text) {
  const words = text.replace(/([a-z])([A-Z0-9])/g, '$1 $2').split(/[\s_]+/).filter(Boolean);
  const longest = Math.max(...words.map((word) => word.length), 7);
  const lines = [];
  for (const word of words) {
    if (lines.length && lines.at(-1).length + word.length < longest) lines[lines.length - 1] += ` ${word}`;
    else lines.push(word);
  }
  return { lines, longest };
}

function drawPlainToken(path, kind, text, shape) {
  const slash = path.lastIndexOf('/');
  const { lines, longest } = wrap(text);
  const size = Math.min(24, 130 / longest, 90 / lines.length);
  const color = ['gene', 'item'].includes(kind) ? 'plum' : 'cream';
  return draw({
    name: path.slice(slash + 1), folder: path.slice(0, slash), page: 'world', kind: 'token',
    shape, family: kFamilies[kind] ?? 'stone', edge: color === 'plum' ? 0 : 2, drop: 0,
    layers: lines.map((line, i) => ({ text: line, size, color, at: [0, (i - (lines.length - 1) / 2) * size * 1.15] })),
  });
}

// Each line: resource path, kind, text and, when it isn't one tile, the footprint; parted by tabs.
export function loadPlainTokens(file, knownNames) {
  const tokens = new Map();
  readFileSync(file, 'utf8').split('\n').forEach((line, i) => {
    if (line.trim() === '') return;
    const [path, kind, text, shape] = line.split('\t').map((part) => part.trim());
    try {
      if (!path.includes('/') || !kind || !text) throw new Error('needs path, kind and text, parted by tabs');
      if (!knownNames.has(path)) tokens.set(path, { ...drawPlainToken(path, kind, text, shape || 's1x1'), file });
    } catch (error) {
      throw new Error(`${file}:${i + 1}: ${error.message}`);
    }
  });
  return [...tokens.values()];
}
