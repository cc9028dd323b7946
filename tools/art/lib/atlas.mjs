// Packs pictures into pages and writes each page with its sprite data.
// By its file: the package's own entry point gives node an empty module.
import { MaxRectsPacker, PACKING_LOGIC } from 'maxrects-packer/dist/maxrects-packer.mjs';

const kMaxSide = 4096;
// Of these there are many, and few are on the screen at any time. Each has a page of its own, so that the graphics chip
// holds only those that are seen. What moves in crowds, and the small parts of windows, share pages.
const kSingleFolders = new RegExp('^Sprites/((Towers|Genes|Obstacles|Guard_Base|Skins|Skills|WeaponSkills|SkillBonds|'
  + 'Achievements|Title|Settlement|Unlock|Meta|Camp|Areas)/|Loot/(Card|Chest|Rays|Ribbon))');
const isSingle = ({ name }) => kSingleFolders.test(name);
const kRowStep = 16;
const kRim = 2;          // copies of a sprite's edge pixels all round it, for bilinear filtering
const kBleedPixels = 12; // how far colours run out under transparent pixels, for smaller mipmaps

// Gives transparent pixels the colour of their nearest visible neighbour, so that filtering shows no dark fringe.
export function bleedColours({ width, height, data }) {
  let front = [];
  const isKnown = new Uint8Array(width * height);
  for (let i = 0; i < width * height; i++) {
    if (data[4 * i + 3] > 0) {
      isKnown[i] = 1;
      front.push(i);
    }
  }
  for (let step = 0; step < kBleedPixels && front.length > 0; step++) {
    const next = [];
    for (const i of front) {
      const x = i % width;
      const neighbours = [x > 0 ? i - 1 : -1, x < width - 1 ? i + 1 : -1, i - width, i + width];
      for (const j of neighbours) {
        if (j < 0 || j >= width * height || isKnown[j]) continue;
        isKnown[j] = 1;
        data.copyWithin(4 * j, 4 * i, 4 * i + 3);
        next.push(j);
      }
    }
    front = next;
  }
}

function copyWithRim(page, image, left, top) {
  const clamp = (value, side) => Math.min(Math.max(value, 0), side - 1);
  for (let y = -kRim; y < image.height + kRim; y++) {
    for (let x = -kRim; x < image.width + kRim; x++) {
      const from = 4 * (clamp(y, image.height) * image.width + clamp(x, image.width));
      image.data.copy(page.data, 4 * ((top + y) * page.width + left + x), from, from + 4);
    }
  }
}

// Halved once, a page must still have whole pixels.
const toWhole = (side) => 4 * Math.ceil(side / 4);

function pack(rects, height) {
  const packer = new MaxRectsPacker(kMaxSide, height, 0, {
    smart: false, pot: false, square: false, allowRotation: false, logic: PACKING_LOGIC.MAX_AREA,
  });
  packer.addArray(rects.map((rect) => ({ ...rect })));
  return packer.bins.map(({ rects: placed }) => ({
    rects: placed,
    width: toWhole(Math.max(...placed.map(({ x, width }) => x + width))),
    height: toWhole(Math.max(...placed.map(({ y, height: h }) => y + h))),
  }));
}

// The packer spreads out over all the room that it is given, and every row of a page costs the graphics chip memory. So
// the last page gets no more room than it needs.
function packTightly(rects) {
  const bins = pack(rects, kMaxSide);
  const last = bins.pop();
  const rest = last.rects.map(({ width, height, data }) => ({ width, height, data }));
  let [best, tooLow, height] = [last, 0, last.height];
  while (height - tooLow > 2 * kRowStep) {
    const middle = Math.ceil((height + tooLow) / 2 / kRowStep) * kRowStep;
    const isHighEnough = rest.every((rect) => rect.height <= middle);
    const tried = isHighEnough ? pack(rest, middle) : [];
    if (tried.length === 1) [best, height] = [tried[0], middle];
    else tooLow = middle;
  }
  return [...bins, best];
}

// Sprites that are drawn together share a page: the pictures of one `page` never mix with another's.
export function packPages(pictures) {
  const pages = [];
  for (const group of ['world', 'interface']) {
    const rects = pictures.filter((p) => p.page === group && !isSingle(p)).map((picture) => {
      const [width, height] = [picture.width + 2 * kRim, picture.height + 2 * kRim];
      if (Math.max(width, height) > kMaxSide) throw new Error(`${picture.file}: ${picture.name} is larger than a page`);
      return { width, height, data: picture };
    });
    if (rects.length === 0) continue;
    for (const bin of packTightly(rects)) {
      const sprites = bin.rects.map(({ x, y, data }) => ({ picture: data, x: x + kRim, y: y + kRim }));
      pages.push({ width: bin.width, height: bin.height, sprites });
    }
  }
  return pages;
}

export const singlePages = (pictures) => pictures.filter(isSingle).map((picture) => ({
  name: picture.name.replace('Sprites/', '').replaceAll('/', '.'),
  width: toWhole(picture.width + 2 * kRim),
  height: toWhole(picture.height + 2 * kRim),
  sprites: [{ picture, x: kRim, y: kRim }],
}));

export function paintPage({ width, height, sprites }, imageOf) {
  const page = { width, height, data: Buffer.alloc(4 * width * height) };
  for (const { picture, x, y } of sprites) {
    const image = imageOf(picture);
    bleedColours(image);
    copyWithRim(page, image, x, y);
  }
  return page;
}

export function describePage(file, { width, height, sprites }) {
  const rows = sprites
    .map(({ picture: { name, width: w, height: h, pivot, pixelsPerUnit, border }, x, y }) =>
      ({ name, rect: [x, y, w, h], pivot, pixelsPerUnit, border }))
    .sort((a, b) => (a.name < b.name ? -1 : 1));
  return `{"page": "${file}", "width": ${width}, "height": ${height}, "filter": "bilinear", "sprites": [\n`
    + rows.map((row) => `  ${JSON.stringify(row)}`).join(',\n') + '\n]}';
}
