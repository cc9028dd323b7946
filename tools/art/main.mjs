// Composes all pictures of the game and packs them into atlas pages. See README.md.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { isAsMade, readNotes, sumOf, writeNotes } from '../lib/notes.mjs';
import { demandWritable } from '../lib/writable.mjs';

const here = dirname(fileURLToPath(import.meta.url));
const usage = 'use: tools/art/build --content content/Art --out DIR [--tokens FILE] [--sheet FILE.png] [--proofs DIR]';

function readOptions() {
  try {
    const { values } = parseArgs({
      options: Object.fromEntries(['content', 'out', 'tokens', 'sheet', 'proofs'].map((name) => [name, { type: 'string' }])),
    });
    if (values.content && values.out) return values;
  } catch (error) {
    console.error(error.message);
  }
  console.error(usage);
  process.exit(2);
}

// Everything that the pages depend on: recipes, wanted tokens, this tool and its packages.
function fingerprint(options) {
  const filesIn = (dir) => readdirSync(dir, { withFileTypes: true })
    .filter((entry) => entry.isFile()).map((entry) => join(dir, entry.name)).sort();
  const parts = join(options.content, 'parts');
  const files = [
    ...filesIn(options.content), ...(existsSync(parts) ? filesIn(parts) : []), ...(options.tokens ? [options.tokens] : []),
    ...filesIn(join(here, 'lib')), join(here, 'main.mjs'), join(here, 'package-lock.json'),
  ];
  const hash = createHash('sha1');
  // A moved project keeps its pages.
  for (const file of files) hash.update(relative(here, file)).update('\0').update(readFileSync(file)).update('\0');
  return hash.digest('hex');
}

const kSingleFolder = 'single';
function pageFiles(dir) {
  const singles = join(dir, kSingleFolder);
  return [
    ...readdirSync(dir).filter((file) => /^(atlas_\d+|single)\.(png|json)$/.test(file)),
    ...(existsSync(singles) ? readdirSync(singles).map((file) => join(kSingleFolder, file)) : []),
  ];
}

function isUpToDate(stampFile, print, out) {
  const stamp = readNotes(stampFile);
  return stamp.print === print && Object.entries(stamp.files).every(([file, sum]) => isAsMade(join(out, file), sum));
}

async function compose(options, stampFile, print) {
  const { loadPictures } = await import('./lib/recipes.mjs');
  const { loadPlainTokens } = await import('./lib/plain_tokens.mjs');
  const { PictureCache, encode, renderSvg } = await import('./lib/raster.mjs');
  const { packPages, singlePages, paintPage, describePage } = await import('./lib/atlas.mjs');

  const pictures = loadPictures(options.content);
  if (options.tokens) pictures.push(...loadPlainTokens(options.tokens, new Set(pictures.map((p) => p.name))));

  const cache = new PictureCache(join(options.out, '.cache', 'pictures'));
  const pages = packPages(pictures);
  const written = {};
  const write = (file, content) => {
    writeFileSync(join(options.out, `${file}.new`), content);
    written[file] = sumOf(content);
  };
  const paint = (page) => encode(paintPage(page, (picture) => cache.pixelsOf(picture)));
  pages.forEach((page, i) => {
    const name = `atlas_${String(i).padStart(2, '0')}`;
    write(`${name}.png`, paint(page));
    write(`${name}.json`, `${describePage(`${name}.png`, page)}\n`);
  });
  mkdirSync(join(options.out, kSingleFolder), { recursive: true });
  const singles = singlePages(pictures).map((page) => {
    const file = join(kSingleFolder, `${page.name}.png`);
    write(file, paint(page));
    return describePage(file, page);
  });
  write('single.json', `{"pages": [\n${singles.join(',\n')}\n]}\n`);
  // Only now that all went well do the new pages take the place of the old.
  rmSync(stampFile, { force: true });
  for (const file of Object.keys(written)) renameSync(join(options.out, `${file}.new`), join(options.out, file));
  for (const file of pageFiles(options.out)) if (!(file in written)) rmSync(join(options.out, file));
  writeNotes(stampFile, { print, files: written });

  if (options.sheet) {
    const { drawSheet } = await import('./lib/sheet.mjs');
    mkdirSync(dirname(options.sheet), { recursive: true });
    writeFileSync(options.sheet, renderSvg(drawSheet(pictures, (picture) => cache.get(picture))));
  }
  if (options.proofs) {
    const { drawProofs } = await import('./lib/proofs.mjs');
    mkdirSync(options.proofs, { recursive: true });
    for (const [file, svg] of drawProofs(pictures, (picture) => cache.get(picture))) writeFileSync(join(options.proofs, file), renderSvg(svg));
  }
  cache.forgetUnused();
  console.log(`art: ${pictures.length} pictures on ${pages.length} pages and in ${singles.length} files, ${cache.drawn} drawn anew`);
}

const options = readOptions();
const stampFile = join(options.out, '.cache', 'stamp.json');
try {
  const print = fingerprint(options);
  if (options.sheet || options.proofs || !isUpToDate(stampFile, print, options.out)) {
    demandWritable(options.out);
    mkdirSync(dirname(stampFile), { recursive: true });
    await compose(options, stampFile, print);
  }
} catch (error) {
  console.error(error.message);
  process.exit(1);
}
