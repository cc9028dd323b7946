// The contact sheet: every picture at its own size, and beside it at 64 pixels, or stretched if it has borders,
// on the colour on which it will lie.
import { colour, palette } from './palette.mjs';

const kWidth = 1900;
const kLargest = [320, 256];
const kSmallSide = 64;
const kStretched = [168, 64];
const kGrounds = { world: '#d6c294', interface: '#4a6f52' };

const uri = (bytes) => `data:image/png;base64,${bytes.toString('base64')}`;

const image = (bytes, [x, y, width, height]) =>
  `<image x="${x}" y="${y}" width="${width}" height="${height}" href="${uri(bytes)}"/>`;

// A nine-slice, as the game stretches it: corners keep their size.
function stretched({ width, height, border: [left, bottom, right, top] }, bytes, x, y) {
  const [wide, high] = kStretched;
  const columns = [[0, left, 0, left], [left, width - left - right, left, wide - left - right], [width - right, right, wide - right, right]];
  const rows = [[0, top, 0, top], [top, height - top - bottom, top, high - top - bottom], [height - bottom, bottom, high - bottom, bottom]];
  return columns.flatMap(([fromX, fromWidth, toX, toWidth]) => rows.map(([fromY, fromHeight, toY, toHeight]) => (
    Math.min(fromWidth, fromHeight, toWidth, toHeight) <= 0 ? '' : `<svg x="${x + toX}" y="${y + toY}" width="${toWidth}" height="${toHeight}" `
      + `viewBox="${fromX} ${fromY} ${fromWidth} ${fromHeight}" preserveAspectRatio="none">${image(bytes, [0, 0, width, height])}</svg>`))).join('');
}

function drawCell(picture, bytes, title) {
  const { width, height, border, ground } = picture;
  const shrink = Math.min(1, kLargest[0] / width, kLargest[1] / height);
  const [w, h] = [width * shrink, height * shrink];
  const hasBorder = border.some((side) => side > 0);
  const small = kSmallSide / Math.max(width, height);
  const extraWidth = hasBorder ? kStretched[0] + 8 : small < 0.8 ? kSmallSide + 8 : 0;
  const cell = { width: Math.max(w + extraWidth + 16, 8 * title.length), height: Math.max(h, kSmallSide) + 32 };
  cell.body = `<rect width="${cell.width - 4}" height="${cell.height - 18}" rx="6" fill="${kGrounds[ground] ?? colour(ground)}"/>`
    + image(bytes, [6, 7, w, h]);
  if (hasBorder) cell.body += stretched(picture, bytes, w + 14, 7);
  else if (extraWidth > 0) cell.body += image(bytes, [w + 14, 7, width * small, height * small]);
  return cell;
}

export function drawSheet(pictures, pngOf) {
  const folders = new Map();
  for (const picture of pictures) {
    const slash = picture.name.lastIndexOf('/');
    const folder = picture.name.slice(0, slash);
    folders.set(folder, [...(folders.get(folder) ?? []), [picture, picture.name.slice(slash + 1)]]);
  }
  const text = (x, y, size, content) =>
    `<text x="${x}" y="${y}" font-family="DejaVu Sans" font-weight="bold" font-size="${size}" fill="${palette.cream}">${content}</text>`;
  let y = 10;
  let out = '';
  for (const [folder, members] of folders) {
    out += text(16, y + 26, 22, `${folder} (${members.length})`);
    y += 40;
    let [x, rowHeight] = [12, 0];
    for (const [picture, title] of members) {
      const cell = drawCell(picture, pngOf(picture), title);
      if (x + cell.width > kWidth - 12) [x, y, rowHeight] = [12, y + rowHeight + 8, 0];
      out += `<g transform="translate(${x} ${y})">${cell.body}${text(2, cell.height - 4, 11, title)}</g>`;
      x += cell.width;
      rowHeight = Math.max(rowHeight, cell.height);
    }
    y += rowHeight + 16;
  }
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${kWidth}" height="${y}"><rect width="100%" height="100%" fill="#33283d"/>${out}</svg>`;
}
