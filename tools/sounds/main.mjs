// Makes all sounds and music of the game from their recipes. See README.md.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { parseJson } from '../lib/json.mjs';
import { isAsMade, readNotes, sumOf, writeNotes } from '../lib/notes.mjs';
import { demandWritable } from '../lib/writable.mjs';
import { renderMusic } from './lib/music.mjs';
import { renderSound } from './lib/sound.mjs';
import { encodeWave } from './lib/wave.mjs';

const here = dirname(fileURLToPath(import.meta.url));

function readOptions() {
  try {
    const { values } = parseArgs({ options: { content: { type: 'string' }, out: { type: 'string' } } });
    if (values.content && values.out) return values;
  } catch (error) {
    console.error(error.message);
  }
  console.error('use: tools/sounds/build --content content/Sounds --out DIR');
  process.exit(2);
}

function readRecipes(dir) {
  const recipes = new Map();
  for (const file of readdirSync(dir).filter((name) => name.endsWith('.json')).sort()) {
    for (const [name, recipe] of Object.entries(parseJson(join(dir, file), readFileSync(join(dir, file), 'utf8')))) {
      if (recipes.has(name)) throw new Error(`${file}: there are two sounds '${name}'`);
      recipes.set(name, { file, recipe });
    }
  }
  return recipes;
}

// What every sound depends on besides its own recipe.
function toolPrint() {
  const hash = createHash('sha1');
  for (const file of readdirSync(join(here, 'lib')).sort()) hash.update(readFileSync(join(here, 'lib', file)));
  return hash.digest('hex');
}

function render(name, { file, recipe }) {
  try {
    return encodeWave(recipe.sections ? renderMusic(recipe) : renderSound(recipe));
  } catch (error) {
    throw new Error(`${file}: ${name}: ${error.message}`);
  }
}

function main() {
  const { content, out } = readOptions();
  const recipes = readRecipes(content);
  const stampFile = join(out, '.made.json');
  const before = readNotes(stampFile);
  const made = {};
  const tool = toolPrint();
  const fileOf = (name) => join(out, `${name}.wav`);
  for (const [name, { recipe }] of recipes) {
    made[name] = { print: createHash('sha1').update(tool).update(JSON.stringify(recipe)).digest('hex'), sum: before[name]?.sum };
  }
  const missing = [...recipes].filter(([name]) => before[name]?.print !== made[name].print || !isAsMade(fileOf(name), made[name].sum));
  const isWanted = (file) => !file.endsWith('.wav') || recipes.has(file.slice(0, -4));
  const unwanted = existsSync(out) ? readdirSync(out).filter((file) => !isWanted(file)) : [];
  // Whoever only plays may have no right to write here.
  if (missing.length + unwanted.length === 0) return;

  demandWritable(out);
  mkdirSync(out, { recursive: true });
  for (const [name, entry] of missing) {
    const wave = render(name, entry);
    made[name].sum = sumOf(wave);
    writeFileSync(`${fileOf(name)}.new`, wave);
    renameSync(`${fileOf(name)}.new`, fileOf(name));
  }
  for (const file of unwanted) rmSync(join(out, file));
  writeNotes(stampFile, made);
  console.log(`sounds: ${recipes.size}, ${missing.length} made anew`);
}

try {
  main();
} catch (error) {
  console.error(error.message);
  process.exit(1);
}
