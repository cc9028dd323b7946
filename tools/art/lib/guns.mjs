// The kit of gun parts. A gun is a frame, a barrel and perhaps a fitting, such as "rifle coil tank": a recipe's
// result can so keep the parts of its parents. Guns point right, are about 90 pixels high, and any length.
import { palette } from './palette.mjs';

const kAxis = -10; // height of the barrel's middle

const line = `stroke="${palette.plum}" stroke-width="3" stroke-linejoin="round"`;
const box = (x, y, width, height, radius, fill) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}" fill="${fill}" ${line}/>`;
const disc = (x, y, radius, fill) => `<circle cx="${x}" cy="${y}" r="${radius}" fill="${fill}" ${line}/>`;
const shape = (points, fill) => `<polygon points="${points.join(' ')}" fill="${fill}" ${line}/>`;
const tube = (from, to, half, fill, y = kAxis) => box(from, y - half, to - from, 2 * half, 3, fill);
const star = (x, y, outer, inner, tips, fill) => shape(Array.from({ length: 2 * tips }, (_, i) => {
  const [radius, angle] = [i % 2 ? inner : outer, i * Math.PI / tips];
  return [(x + radius * Math.cos(angle)).toFixed(1), (y + radius * Math.sin(angle)).toFixed(1)];
}), fill);

// Each begins at x, and tells where the barrel begins, where a fitting sits, and how wide the barrel is.
const kFrames = {
  pistol: (x, { light, tone }) => ({
    barrel: x + 60, fitting: x + 42, bore: 9,
    body: shape([[x + 12, 0], [x + 38, 0], [x + 30, 42], [x + 2, 42]], tone) + box(x + 6, -26, 60, 32, 8, light),
  }),
  rifle: (x, { light, tone }) => ({
    barrel: x + 78, fitting: x + 60, bore: 8,
    body: shape([[x, -18], [x + 34, -22], [x + 34, 2], [x, 22]], tone)
      + shape([[x + 40, 0], [x + 58, 0], [x + 52, 34], [x + 34, 34]], tone) + box(x + 28, -26, 56, 32, 6, light),
  }),
  cannon: (x, { light, tone }) => ({
    barrel: x + 66, fitting: x + 46, bore: 14,
    body: disc(x + 8, kAxis, 8, light) + box(x + 8, -32, 68, 44, 18, light) + disc(x + 44, 20, 23, tone) + disc(x + 44, 20, 7, light),
  }),
  turret: (x, { light, tone }) => ({
    barrel: x + 60, fitting: x + 38, bore: 9,
    body: shape([[x + 28, 0], [x + 48, 0], [x + 72, 42], [x + 54, 42], [x + 38, 18], [x + 22, 42], [x + 4, 42]], tone)
      + box(x + 8, -29, 60, 38, 16, light) + disc(x + 38, kAxis, 7, tone),
  }),
  staff: (x, { light, tone }) => ({
    barrel: x + 78, fitting: x + 66, bore: 7,
    body: tube(x + 4, x + 60, 6, light) + disc(x + 8, kAxis, 9, tone) + disc(x + 66, kAxis, 21, tone) + disc(x + 66, kAxis, 9, light),
  }),
  bow: (x, { light, tone }) => ({
    barrel: x + 80, fitting: x + 34, bore: 6,
    body: shape([[x, -18], [x + 84, -18], [x + 84, -2], [x + 30, -2], [x + 22, 22], [x, 22]], light)
      + `<path d="M${x + 54} -48Q${x + 120} ${kAxis} ${x + 54} 28Q${x + 92} ${kAxis} ${x + 54} -48Z" fill="${tone}" ${line}/>`,
  }),
};

// Each runs from `a` to `b`; `bore` is half its width.
const kBarrels = {
  plain: (a, b, bore, { light, tone }) => tube(a, b - 4, bore, light) + tube(b - 14, b, bore + 4, tone),
  long: (a, b, bore, { light, tone }) =>
    tube(a, b - 4, bore * 0.6, light) + tube(a, a + (b - a) * 0.35, bore + 1, tone) + tube(b - 22, b, bore, light),
  twin: (a, b, bore, { light, tone }) =>
    tube(a, b, bore * 0.75, light, kAxis - bore * 0.75) + tube(a, b, bore * 0.75, light, kAxis + bore * 0.75)
    + tube(b - 30, b - 18, bore * 1.5 + 3, tone),
  gatling: (a, b, bore, { light, tone }) => [-11, 0, 11].map((y) => tube(a, b, 5.5, light, kAxis + y)).join('')
    + tube(a + 10, a + 21, 21, tone) + tube(b - 22, b - 11, 21, tone),
  flare: (a, b, bore, { light, tone }) => tube(a, b - 26, bore, light)
    + shape([[b - 38, kAxis - bore], [b, kAxis - bore - 15], [b, kAxis + bore + 15], [b - 38, kAxis + bore]], tone),
  coil: (a, b, bore, { light, tone }) => tube(a, b - 8, bore * 0.6, light) + disc(b - 10, kAxis, 10, light)
    + [0.2, 0.5, 0.8].map((share) => a + (b - a - 26) * share).map((x, i) => tube(x, x + 10, bore + 11 - 3 * i, tone)).join(''),
  saw: (a, b, bore, { light, tone }) =>
    star(b - 31, kAxis, 33, 24, 10, light) + tube(a, b - 28, 6, tone) + disc(b - 31, kAxis, 9, tone),
  drill: (a, b, bore, { light, tone }) => tube(a, b - 44, bore, light)
    + shape([[b - 48, kAxis - 21], [b, kAxis], [b - 48, kAxis + 21]], tone)
    + `<path d="M${b - 38} ${kAxis - 16}l6 30M${b - 24} ${kAxis - 10}l4 18" fill="none" ${line}/>`,
  rocket: (a, b, bore, { light, tone }) => tube(a, b - 40, bore + 3, light)
    + shape([[b - 48, kAxis - 8], [b - 32, kAxis - 19], [b - 20, kAxis - 17], [b, kAxis], [b - 20, kAxis + 17], [b - 32, kAxis + 19], [b - 48, kAxis + 8]], tone),
  lens: (a, b, bore, { light, tone }) => tube(a, b - 24, bore * 0.7, light) + tube(b - 44, b - 32, bore + 6, light)
    + `<ellipse cx="${b - 14}" cy="${kAxis}" rx="13" ry="26" fill="${tone}" ${line}/>`,
  dish: (a, b, bore, { light, tone }) => tube(a, b - 8, bore * 0.6, light)
    + `<path d="M${b - 14} ${kAxis - 32}A30 32 0 0 0 ${b - 14} ${kAxis + 32}Z" fill="${tone}" ${line}/>` + disc(b - 7, kAxis, 7, light),
  spike: (a, b, bore, { light, tone }) => tube(a, b - 24, bore * 0.7, light)
    + shape([[b - 40, kAxis - 19], [b, kAxis], [b - 40, kAxis + 19], [b - 30, kAxis]], tone),
};

const kFittings = {
  tank: (x, { light, tone }) => box(x - 22, -46, 44, 22, 11, tone) + box(x - 5, -48, 10, 26, 2, light),
  drum: (x, { light, tone }) => disc(x + 14, 17, 18, tone) + disc(x + 14, 17, 6, light),
  scope: (x, { light, tone }) => box(x - 5, -34, 10, 12, 0, light) + box(x - 24, -44, 44, 13, 3, tone) + box(x + 14, -47, 12, 19, 3, light),
  crystal: (x, { light, tone }) =>
    shape([[x - 18, -24], [x - 20, -42], [x - 4, -28]], light) + shape([[x - 9, -24], [x - 8, -40], [x + 2, -52], [x + 12, -40], [x + 10, -24]], tone),
  fins: (x, { tone }) => `<path d="M${x} -24Q${x - 30} -26 ${x - 26} -46Q${x - 2} -48 ${x} -24Q${x + 2} -52 ${x + 24} -48Q${x + 28} -26 ${x} -24Z" fill="${tone}" ${line}/>`,
  box: (x, { tone }) => box(x + 4, 4, 22, 28, 3, tone),
  plate: (x, { tone }) => shape([[x + 14, -36], [x + 36, -36], [x + 36, 10], [x + 25, 22], [x + 14, 10]], tone),
};

function pick(kit, what, name) {
  if (!kit[name]) throw new Error(`no ${what} "${name}" in the gun kit; there are ${Object.keys(kit).join(', ')}`);
  return kit[name];
}

// `tone` is the second colour, beside cream.
export function drawGun(parts, length, tone) {
  const [frameName, barrelName, fittingName] = parts.split(' ');
  const colours = { light: palette.cream, tone };
  const frame = pick(kFrames, 'frame', frameName)(-length / 2, colours);
  const barrel = pick(kBarrels, 'barrel', barrelName)(frame.barrel, length / 2, frame.bore, colours);
  return barrel + frame.body + (fittingName ? pick(kFittings, 'fitting', fittingName)(frame.fitting, colours) : '');
}
