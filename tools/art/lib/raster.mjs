// SVG to pixels, through a cache: a drawing that didn't change is read back, not drawn again.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Resvg } from '@resvg/resvg-js';
import png from 'pngjs';

const kFontFile = '/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf';

export function renderSvg(svg) {
  const hasText = svg.includes('<text');
  if (hasText && !existsSync(kFontFile)) throw new Error(`${kFontFile} is missing: install fonts-dejavu-core`);
  const font = { loadSystemFonts: false, fontFiles: hasText ? [kFontFile] : [], defaultFontFamily: 'DejaVu Sans' };
  return new Resvg(svg, { font }).render().asPng();
}

export class PictureCache {
  constructor(dir) {
    this.dir = dir;
    this.used = new Set();
    this.drawn = 0;
    mkdirSync(dir, { recursive: true });
  }

  fileOf({ svg }) {
    return join(this.dir, `${createHash('sha1').update(svg).digest('hex')}.png`);
  }

  // The picture as a PNG file's bytes.
  get(picture) {
    const { svg, name, file: recipeFile } = picture;
    const path = this.fileOf(picture);
    this.used.add(path);
    if (existsSync(path)) return readFileSync(path);
    try {
      const bytes = renderSvg(svg);
      writeFileSync(`${path}.new`, bytes); // renamed when whole: a build that is stopped here leaves no half picture
      renameSync(`${path}.new`, path);
      this.drawn++;
      return bytes;
    } catch (error) {
      throw new Error(`${recipeFile}: ${name}: ${error.message}`);
    }
  }

  // A kept picture that was damaged is drawn anew.
  pixelsOf(picture) {
    try {
      return decode(this.get(picture));
    } catch {
      rmSync(this.fileOf(picture), { force: true });
      return decode(this.get(picture));
    }
  }

  forgetUnused() {
    for (const file of readdirSync(this.dir).map((name) => join(this.dir, name))) {
      if (!this.used.has(file)) rmSync(file);
    }
  }
}

export function decode(bytes) {
  const { width, height, data } = png.PNG.sync.read(bytes);
  return { width, height, data };
}

export function encode({ width, height, data }) {
  const image = new png.PNG({ width, height });
  data.copy(image.data);
  // Filters make a page no smaller, since its pictures are flat, and take half of the time that reading it back needs.
  return png.PNG.sync.write(image, { deflateLevel: 6, deflateStrategy: 0, filterType: 0 });
}
