// Turns one checked recipe into an SVG text and what the atlas says about the sprite.
import { drawBadges } from './badges.mjs';
import { drawTrim } from './families.mjs';
import { parseShape, outlinePath } from './footprint.mjs';
import { drawLayers } from './layers.mjs';
import { colour, darker, lighter, mix, palette } from './palette.mjs';

const kTile = 128; // pixels of one grid tile
const kPixelsPerUnit = { world: kTile, interface: 100 };

const svg = (width, height, body) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${body}</svg>`;
const centred = (width, height, body, scale = 1) => `<g transform="translate(${width / 2} ${height / 2}) scale(${scale})">${body}</g>`;
const verticalFade = (id, top, bottom) =>
  `<linearGradient id="${id}" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="${top}"/><stop offset="1" stop-color="${bottom}"/></linearGradient>`;

// A slab in the shape of its footprint: shadow, outline, side, rim in the rank's colour, face.
function drawToken(recipe, parts) {
  const shape = parseShape(recipe.shape);
  const [width, height] = [shape.width * kTile, shape.height * kTile];
  const lip = 9;
  const radius = 22;
  const face = colour(recipe.family);
  const rim = recipe.rank > 1 ? colour(`rank${recipe.rank}`) : lighter(face, 0.28);
  const inset = (by) => ({ top: 7 + by, bottom: 18 + by, side: 7 + by });
  const slab = outlinePath(shape, kTile, inset(0), radius);
  const copies = (from, to, attributes) => {
    let out = '';
    for (let y = from; y <= to; y += 3) out += `<path d="${slab}" transform="translate(0 ${y})" ${attributes}/>`;
    return out;
  };
  const facePath = outlinePath(shape, kTile, inset(5), radius - 5);
  // A gene's face is cream, so its trim shows its first family in that one's colour.
  const [family, trimColor] = recipe.family === 'slab' && recipe.badges?.length
    ? [recipe.badges[0], lighter(colour(recipe.badges[0]), 0.25)] : [recipe.family, darker(face, 0.42)];
  const outline = `fill="${palette.plum}" stroke="${palette.plum}" stroke-width="9"`;
  const body = `<defs>${verticalFade('face', lighter(face, 0.1), darker(face, 0.08))}${verticalFade('rim', lighter(rim, 0.25), darker(rim, 0.12))}`
    + `<filter id="soft" x="-10%" y="-10%" width="120%" height="125%"><feGaussianBlur stdDeviation="2"/></filter></defs>`
    + `<path d="${slab}" transform="translate(0 ${lip + 4})" fill="#000" stroke="#000" stroke-width="6" opacity="0.3" filter="url(#soft)"/>`
    + copies(0, lip, outline)
    + copies(0, lip, `fill="${darker(mix(face, rim, 0.25), 0.45)}"`)
    + `<path d="${slab}" fill="url(#rim)"/>`
    + `<path d="${facePath}" fill="url(#face)"/><clipPath id="onFace"><path d="${facePath}"/></clipPath>`
    + (recipe.badges ? `<g clip-path="url(#onFace)">${drawTrim(family, shape, kTile, trimColor)}</g>` : '');
  const badges = recipe.badges ? drawBadges(shape, kTile, recipe.rank ?? 1, recipe.badges) : '';
  const icons = drawLayers({ edge: 2.5, drop: 4, ...recipe }, parts);
  return { width, height, svg: svg(width, height, body + `<g transform="translate(${width / 2} ${height / 2 - 5.5})">${icons}</g>` + badges) };
}

// A round-cornered plate that stretches as a nine-slice. `line` runs round it, `lip` is the side below that
// makes it a button, `glow` lights its upper edge, `margin` keeps it off the picture's border.
function drawPanel(recipe, parts) {
  const [width, height] = recipe.size;
  const { radius, margin = 0, lip = 0, line = 0, glow = 0 } = recipe;
  const fill = colour(recipe.fill);
  const plate = (inset, top, bottom, color) => `<rect x="${inset}" y="${inset + top}" width="${width - 2 * inset}" `
    + `height="${height - 2 * inset - top - bottom}" rx="${Math.max(0, radius - (inset - margin))}" fill="${color}"/>`;
  const inner = margin + line;
  const plates = [
    line > 0 && plate(margin, 0, 0, colour(recipe.lineColor ?? 'plum')),
    lip > 0 && plate(inner, 0, 0, darker(fill, 0.45)),
    glow > 0 && plate(inner, 0, lip, lighter(fill, glow)),
    plate(inner, glow > 0 ? 3 : 0, lip, fill),
  ].filter(Boolean).join('');
  // The corners, but never so much that no middle is left to stretch.
  const reach = Math.ceil(margin + Math.max(radius, line)) + 1;
  const side = Math.min(reach, Math.floor((width - 1) / 2));
  const top = Math.min(reach, Math.floor((height - lip - 1) / 2));
  const layers = centred(width, height - lip, drawLayers(recipe, parts));
  return {
    width, height,
    border: recipe.border ?? [side, top + lip, side, top],
    svg: svg(width, height, `<g opacity="${recipe.opacity ?? 1}">${plates}</g>${layers}`),
  };
}

function drawPlain(recipe, parts) {
  const [width, height] = recipe.size;
  const base = recipe.base ? centred(width, height, drawLayers({ layers: [{ part: recipe.base }] }, parts)) : '';
  return { width, height, svg: svg(width, height, base + centred(width, height, drawLayers(recipe, parts), recipe.scale)) };
}

// What a plain picture shows, without its base and all in black; its dark lines are cut out.
export function drawStencil(recipe, parts) {
  const picture = draw({ ...recipe, base: undefined }, parts);
  const cut = '<filter id="stencil" color-interpolation-filters="sRGB">'
    + '<feColorMatrix type="matrix" values="0 0 0 0 0  0 0 0 0 0  0 0 0 0 0  2.4 3.2 1.8 0 -1.6"/></filter>';
  const [opening] = picture.svg.match(/^<svg[^>]*>/);
  const body = picture.svg.slice(opening.length, -'</svg>'.length);
  return { ...picture, name: `${picture.name}_Stencil`, svg: `${opening}${cut}<g filter="url(#stencil)">${body}</g></svg>` };
}

const kPainters = { token: drawToken, panel: drawPanel, plain: drawPlain };

export function draw(recipe, parts) {
  const picture = { border: recipe.border ?? [0, 0, 0, 0], ...kPainters[recipe.kind](recipe, parts) };
  const [left, bottom, right, top] = picture.border;
  if (left + right >= picture.width || bottom + top >= picture.height) {
    throw new Error(`borders of ${picture.border.join(', ')} leave no middle to stretch in ${picture.width} x ${picture.height} pixels`);
  }
  return {
    name: `${recipe.folder}/${recipe.name}`,
    page: recipe.page,
    ground: recipe.ground ?? recipe.page,
    pivot: recipe.pivot ?? [0.5, 0.5],
    pixelsPerUnit: recipe.pixelsPerUnit ?? kPixelsPerUnit[recipe.page],
    ...picture,
  };
}
