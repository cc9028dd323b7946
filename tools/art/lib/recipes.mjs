// Reads content/Art/*.json and refuses what a painter couldn't draw, naming file, line and entry.
import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson } from '../../lib/json.mjs';
import { draw, drawStencil } from './draw.mjs';
import { kFamilies } from './families.mjs';
import { readParts } from './icons.mjs';

const isText = (v) => typeof v === 'string' && v !== '';
const isNumber = (v) => typeof v === 'number' && Number.isFinite(v);
const isPositive = (v) => isNumber(v) && v > 0;
const isSwitch = (v) => typeof v === 'boolean';
const numbers = (count) => (v) => Array.isArray(v) && v.length === count && v.every(isNumber);
const oneOf = (...values) => (v) => values.includes(v);
const isFamily = (v) => v in kFamilies;
const isFamilies = (v) => Array.isArray(v) && v.every(isFamily);

const kCommon = {
  name: isText, folder: isText, kind: oneOf('token', 'panel', 'plain'), page: oneOf('world', 'interface'),
  ground: isText, pivot: numbers(2), pixelsPerUnit: isPositive, layers: Array.isArray,
  edge: isNumber, drop: isNumber, edgeColor: isText,
};
const kFields = {
  token: { ...kCommon, shape: isText, family: isText, rank: oneOf(1, 2, 3, 4, 5, 6), badges: isFamilies },
  panel: {
    ...kCommon, size: numbers(2), radius: isNumber, fill: isText, margin: isNumber, lip: isNumber, line: isNumber, lineColor: isText,
    glow: isNumber, opacity: isNumber, border: numbers(4),
  },
  plain: { ...kCommon, size: numbers(2), scale: isPositive, border: numbers(4), base: isText, stencil: isSwitch },
};
const kNeeded = {
  token: ['name', 'folder', 'page', 'shape', 'family'],
  panel: ['name', 'folder', 'page', 'size', 'radius', 'fill'],
  plain: ['name', 'folder', 'page', 'size', 'layers'],
};

const kPlacing = { at: numbers(2), turn: isNumber, flip: oneOf('x', 'y'), opacity: isNumber, edge: isNumber };
const kLayerFields = {
  icon: { icon: isText, size: isPositive, color: isText, ...kPlacing },
  emoji: { emoji: isText, size: isPositive, ...kPlacing },
  part: { part: isText, size: isPositive, color: isText, ...kPlacing },
  emblem: { emblem: isFamily, size: isPositive, color: isText, ...kPlacing },
  text: { text: isText, size: isPositive, color: isText, ...kPlacing },
  gun: { gun: isText, size: isPositive, scale: isPositive, color: isText, ...kPlacing },
  svg: { svg: isText, scale: isPositive, ...kPlacing },
};

function checkFields(what, value, fields, needed) {
  for (const key of needed) {
    if (value[key] === undefined) throw new Error(`${what} needs "${key}"`);
  }
  for (const [key, content] of Object.entries(value)) {
    if (!fields[key]) throw new Error(`${what} has no field "${key}" (it has ${Object.keys(fields).join(', ')})`);
    if (!fields[key](content)) throw new Error(`"${key}" can't be ${JSON.stringify(content)}`);
  }
}

function checkLayer(layer) {
  const kind = Object.keys(kLayerFields).find((k) => layer?.[k] !== undefined);
  if (!kind) throw new Error(`a layer needs one of ${Object.keys(kLayerFields).join(', ')}`);
  checkFields(`a layer with "${kind}"`, layer, kLayerFields[kind], ['svg', 'part'].includes(kind) ? [] : ['size']);
}

function checkRecipe(recipe) {
  if (!kFields[recipe.kind]) throw new Error(`"kind" must be one of ${Object.keys(kFields).join(', ')}`);
  checkFields(`a ${recipe.kind}`, recipe, kFields[recipe.kind], kNeeded[recipe.kind]);
  recipe.layers.forEach(checkLayer);
}

// Line of an entry, found by its name: a parser that keeps lines would be much code for one number.
function lineOf(text, name) {
  const at = text.search(new RegExp(`"name"\\s*:\\s*"${name.replace(/[^\w]/g, '\\$&')}"`));
  return at < 0 ? 1 : text.slice(0, at).split('\n').length;
}

function parse(file, text) {
  const content = parseJson(file, text);
  if (!Array.isArray(content.pictures)) throw new Error(`${file}: needs a list "pictures"`);
  return content;
}

// All pictures of all files, drawn as SVG. Every wrong entry is told, not only the first.
export function loadPictures(contentDir) {
  const parts = readParts(join(contentDir, 'parts'));
  const problems = [];
  const pictures = new Map();
  const units = new Map(); // names by their drawing: no two units may share one
  const files = readdirSync(contentDir).filter((f) => f.endsWith('.json')).sort();
  for (const file of files.map((f) => join(contentDir, f))) {
    const text = readFileSync(file, 'utf8');
    const { pictures: entries, ...defaults } = parse(file, text);
    entries.forEach((entry, i) => {
      const name = isText(entry?.name) ? entry.name : `entry ${i + 1}`;
      try {
        const recipe = { layers: [], ...defaults, ...entry };
        checkRecipe(recipe);
        const picture = draw(recipe, parts);
        if (pictures.has(picture.name)) throw new Error(`${picture.name} is already in ${pictures.get(picture.name).file}`);
        if (recipe.badges) {
          if (units.has(picture.svg)) throw new Error(`it looks exactly like ${units.get(picture.svg)}`);
          units.set(picture.svg, name);
        }
        pictures.set(picture.name, { ...picture, file });
        if (recipe.stencil) {
          const stencil = drawStencil(recipe, parts);
          pictures.set(stencil.name, { ...stencil, file });
        }
      } catch (error) {
        problems.push(`${file}:${lineOf(text, name)}: ${name}: ${error.message}`);
      }
    });
  }
  if (problems.length) throw new Error(problems.join('\n'));
  return [...pictures.values()];
}
