// Layers: icons, emoji, texts and free shapes, placed on a picture and outlined together.
import { drawEmblem } from './families.mjs';
import { drawGun } from './guns.mjs';
import { findDrawing } from './icons.mjs';
import { colour, withPalette } from './palette.mjs';

const kFont = 'DejaVu Sans';

// A layer's shapes with the origin in the middle, and how much larger they are drawn.
function shapesOf(layer, parts) {
  if (layer.svg !== undefined) return { body: withPalette(layer.svg), scale: layer.scale ?? 1 };
  if (layer.gun !== undefined) {
    const scale = layer.scale ?? 1;
    return { body: drawGun(layer.gun, layer.size / scale, colour(layer.color ?? 'cream')), scale };
  }
  if (layer.emblem !== undefined) return { body: drawEmblem(layer.emblem, colour(layer.color ?? 'cream')), scale: layer.size / 24 };
  if (layer.text !== undefined) {
    const escaped = layer.text.replace(/[&<>]/g, (c) => `&#${c.charCodeAt(0)};`);
    return {
      body: `<text y="${layer.size * 0.36}" text-anchor="middle" font-family="${kFont}" font-weight="bold" `
        + `font-size="${layer.size}" fill="${colour(layer.color ?? 'cream')}">${escaped}</text>`,
      scale: 1,
    };
  }
  const kind = ['icon', 'emoji', 'part'].find((k) => layer[k] !== undefined);
  const { body, side } = findDrawing(kind, layer[kind], parts);
  const tinted = body.replaceAll('currentColor', colour(layer.color ?? 'cream'));
  return { body: `<g transform="translate(${-side / 2} ${-side / 2})">${tinted}</g>`, scale: (layer.size ?? side) / side };
}

// The same shapes in one flat colour and fatter by `grow`: their outline, once the shapes lie on top.
function silhouette(body, flat, grow) {
  const filled = body
    .replace(/(fill|stroke)="(?!none)[^"]*"/g, `$1="${flat}"`)
    .replace(/stroke-width="([\d.]+)"/g, (_, width) => `stroke-width="${Number(width) + 2 * grow}"`);
  return `<g fill="${flat}" stroke="${flat}" stroke-width="${2 * grow}" stroke-linejoin="round" stroke-linecap="round">${filled}</g>`;
}

function place(layer, scale, dropped, body) {
  const [x, y] = layer.at ?? [0, 0];
  const mirror = { x: '-1 1', y: '1 -1' }[layer.flip] ?? '1 1';
  const opacity = layer.opacity === undefined ? '' : ` opacity="${layer.opacity}"`;
  return `<g transform="translate(${x} ${y + dropped}) rotate(${layer.turn ?? 0}) scale(${mirror}) scale(${scale})"${opacity}>${body}</g>`;
}

// `edge` is the outline's width round all layers together, `drop` how far it hangs down. A layer's own `edge`
// sets it off against the layers below it; with 0 it has no outline at all, like a pattern on the ground.
export function drawLayers({ layers, edge = 0, drop = 0, edgeColor = 'plum' }, parts) {
  const flat = colour(edgeColor);
  const ground = [];
  const outlines = [];
  const shapes = [];
  for (const layer of layers) {
    const { body, scale } = shapesOf(layer, parts);
    const drawing = place(layer, scale, 0, body);
    const outline = (width, dropped) => place(layer, scale, dropped, silhouette(body, flat, width / scale));
    if (layer.edge === 0) {
      (outlines.length > 0 ? shapes : ground).push(drawing);
      continue;
    }
    if (edge > 0 || drop > 0) {
      for (let y = drop; y >= 0; y -= 2) outlines.push(outline(edge, y));
    }
    if (layer.edge) shapes.push(outline(layer.edge, 0));
    shapes.push(drawing);
  }
  return [...ground, ...outlines, ...shapes].join('');
}
