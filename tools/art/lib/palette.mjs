// The colours of the game. Recipes call them by name: "color": "cream", or $cream inside an svg text.
export const palette = {
  plum: '#2a1f33',      // outlines and panels
  plumLight: '#46355a', // raised parts of panels
  plumDeep: '#1b1322',
  cream: '#fff8e7',     // icons and text
  hot: '#e4572e',       // the next thing to do
  good: '#7cb95c',

  // families of towers
  steel: '#6d7f98',
  poison: '#5b9450',
  frost: '#4b9aab',
  blood: '#b8475b',
  mana: '#7c68b4',
  wealth: '#d9b23f',
  explosive: '#d0852f',
  bullet: '#566079',
  defend: '#8a8fa0',
  connect: '#a9825a',
  nature: '#8aa03a',
  heavy: '#7d6455',
  energy: '#3f86c9',
  laser: '#c95f9e',
  guard: '#4f5fb4',
  slab: '#ece4d2',      // genes and items
  stone: '#8d8794',

  // ranks 1 to 5 and Unique, as shown by rims and frames
  rank1: '#a9a3b3',
  rank2: '#7fc45f',
  rank3: '#55aee8',
  rank4: '#b77cf0',
  rank5: '#ffb638',
  rank6: '#ff6a5a',
};

export function colour(name) {
  const value = palette[name] ?? name;
  if (!/^#[0-9a-f]{6}$/i.test(value)) {
    throw new Error(`no colour "${name}" (use #rrggbb or one of ${Object.keys(palette).join(', ')})`);
  }
  return value;
}

// Recipes write svg texts with single quotes, to spare JSON its escapes; the painters look for double ones.
export function withPalette(svg) {
  return svg.replaceAll("'", '"').replace(/\$([A-Za-z]\w*)/g, (_, name) => colour(name));
}

export function mix(from, to, share) {
  const channel = (hex, i) => parseInt(hex.slice(1 + 2 * i, 3 + 2 * i), 16);
  return '#' + [0, 1, 2]
    .map((i) => Math.round(channel(from, i) * (1 - share) + channel(to, i) * share))
    .map((v) => v.toString(16).padStart(2, '0'))
    .join('');
}

export const darker = (hex, share) => mix(hex, '#1d0f2b', share);
export const lighter = (hex, share) => mix(hex, '#fffaf0', share);
