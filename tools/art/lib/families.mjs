// What tells the families apart where colour doesn't: an emblem, and a trim along a token's upper edge.

const line = (path, width) =>
  `<path d="${path}" fill="none" stroke="currentColor" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
const area = (path) => `<path d="${path}" fill="currentColor" fill-rule="evenodd"/>`;
const dot = (x, y, radius) => `<circle cx="${x}" cy="${y}" r="${radius}" fill="currentColor"/>`;

// `emblem` fills a square of 24 round the origin. It shows what the family's token shows, so plainly that it holds at
// twelve pixels. `trim` is 32 wide and hangs from y = 0.
export const kFamilies = {
  bullet: { emblem: area('M-5 6V-3Q-5-9 0-12Q5-9 5-3V6ZM-6 8H6V12H-6Z') },
  poison: {
    emblem: area('M0-11Q11-11 11-1Q11 4 6 6V11H-6V6Q-11 4-11-1Q-11-11 0-11ZM-8-1a3.2 3.2 0 1 0 0-.1ZM1.6-1a3.2 3.2 0 1 0 0-.1Z'),
    trim: dot(8, 9, 7) + dot(22, 5, 4) + dot(24, 18, 3.5),
  },
  frost: { emblem: line('M0-11V11M-9.5-5.5L9.5 5.5M-9.5 5.5L9.5-5.5', 3.6), trim: area('M0 0H32L26 12L20 3L10 26Z') },
  explosive: {
    emblem: area('M0-13L3.5-5.5L11-9L7-1.5L13 3L5.5 5L6 12L0 7L-6 12L-5.5 5L-13 3L-7-1.5L-11-9L-3.5-5.5Z'),
    trim: area('M14 0H30L16 16H0Z'),
  },
  defend: { emblem: area('M0-12L10-8Q11 6 0 12Q-11 6-10-8Z') },
  connect: { emblem: line('M-11 0a6 6 0 1 0 0-.1ZM-1 0a6 6 0 1 0 0-.1Z', 3) },
  blood: {
    emblem: area('M0 11Q-12 2-12-4Q-12-10-6-10Q-2-10 0-5Q2-10 6-10Q12-10 12-4Q12 2 0 11Z'),
    trim: area('M0 0H32V6Q28 6 28 11a3.5 3.5 0 0 1-7 0Q21 6 17 6T13 11V21a4.5 4.5 0 0 1-9 0V11Q4 6 0 6Z'),
  },
  wealth: { emblem: area('M-11 0a11 11 0 1 0 0-.1ZM-4-4H4V4H-4Z'), trim: area('M16 0L28 9L16 18L4 9Z') },
  nature: { emblem: area('M11-11Q13 9-5 8L-9 12L-12 9L-8 5Q-9-13 11-11Z'), trim: line('M0 6Q8 0 16 6T32 6', 3) + area('M12 4Q28 6 26 21Q10 19 12 4Z') },
  heavy: { emblem: area('M-7-4H7L12 10H-12Z') + line('M-3.5-7a3.5 3.5 0 1 0 0-.1Z', 2.6), trim: area('M0 0H32V14H0ZM12 7a4 4 0 1 0 0-.1Z') },
  mana: { emblem: area('M3-13L6-6L13-3L6 0L3 7L0 0L-7-3L0-6Z') + line('M0 0L-9 9', 3.6), trim: area('M16 0L19 7L26 10L19 13L16 20L13 13L6 10L13 7Z') },
  energy: { emblem: area('M4-13L-9 2H-1L-4 13L9-3H1Z'), trim: line('M0 4L8 14L16 4L24 14L32 4', 4) },
  laser: { emblem: line('M-11 0H11M3-8V8M-2-5L8 5M-2 5L8-5', 2.6) + dot(3, 0, 5), trim: area('M0 2H32V6H0ZM0 11H32V14H0Z') },
  guard: { emblem: line('M-9-9L9 9M9-9L-9 9M-10 3L-3 10M10 3L3 10', 3.6), trim: area('M0 0H32V5H24V17H8V5H0Z') },
};

export const drawEmblem = (family, color) => kFamilies[family].emblem.replaceAll('currentColor', color);

// Over each cell that has none above it.
export function drawTrim(family, shape, tile, color) {
  const motif = kFamilies[family]?.trim?.replaceAll('currentColor', color);
  let body = '';
  for (let y = 0; motif && y < shape.height; y++) {
    for (let x = 0; x < shape.width; x++) {
      if (!shape.isFilled(x, y) || shape.isFilled(x, y - 1)) continue;
      for (let at = 0; at < tile; at += 32) body += `<g transform="translate(${x * tile + at} ${y * tile + 12})">${motif}</g>`;
    }
  }
  return body;
}
