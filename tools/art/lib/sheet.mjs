// The contact sheet: every picture at game size and at 64 pixels, on the colour on which it will lie.
import { colour, palette } from './palette.mjs';

const kWidth = 1900;
const kGrounds = { world: '#d6c294', interface: '#4a6f52' };

export function drawSheet(pictures, pngOf) {
  const groups = new Map();
  for (const picture of pictures) {
    const folder = picture.name.slice(0, picture.name.lastIndexOf('/'));
    groups.set(folder, [...(groups.get(folder) ?? []), picture]);
  }
  let y = 10;
  let out = '';
  const text = (x, baseline, size, content, attributes = '') =>
    `<text x="${x}" y="${baseline}" font-family="DejaVu Sans" font-weight="bold" font-size="${size}" fill="${palette.cream}" ${attributes}>${content}</text>`;
  for (const [folder, members] of groups) {
    out += text(16, y + 26, 22, `${folder} (${members.length})`);
    y += 40;
    let [x, rowHeight] = [12, 0];
    for (const picture of members) {
      const shrink = Math.min(1, 320 / picture.width, 256 / picture.height);
      const [w, h] = [picture.width * shrink, picture.height * shrink];
      const small = 64 / Math.max(picture.width, picture.height, 64);
      const showSmall = Math.max(w, h) >= 80;
      const cellWidth = Math.max(w + (showSmall ? 84 : 16), 104);
      if (x + cellWidth > kWidth - 12) [x, y, rowHeight] = [12, y + rowHeight + 8, 0];
      const cellHeight = Math.max(h, 64) + 32;
      rowHeight = Math.max(rowHeight, cellHeight);
      const image = (left, top, width, height) =>
        `<image x="${left}" y="${top}" width="${width}" height="${height}" href="data:image/png;base64,${pngOf(picture).toString('base64')}"/>`;
      out += `<rect x="${x}" y="${y}" width="${cellWidth - 4}" height="${cellHeight - 18}" rx="6" fill="${kGrounds[picture.ground] ?? colour(picture.ground)}"/>`
        + image(x + 6, y + 7, w, h)
        + (showSmall ? image(x + w + 12, y + 7, picture.width * small, picture.height * small) : '')
        + text(x + 2, y + cellHeight - 4, 11, picture.name.slice(folder.length + 1));
      x += cellWidth;
    }
    y += rowHeight + 16;
  }
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${kWidth}" height="${y}"><rect width="100%" height="100%" fill="#33283d"/>${out}</svg>`;
}
