// One tone: an oscillator or noise, shaped by an envelope and a filter.

const kNoteNames = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 };

// "A4" is 440; "C#3", "Eb5".
export function hertzOf(note) {
  if (typeof note === 'number') return note;
  const parts = /^([A-G])([#b]?)(-?\d)$/.exec(note);
  if (!parts) throw new Error(`'${note}' is no note`);
  const shift = { '#': 1, b: -1, '': 0 }[parts[2]];
  return semitonesAbove(440, kNoteNames[parts[1]] + shift - 9 + 12 * (Number(parts[3]) - 4));
}

export const semitonesAbove = (hertz, semitones) => hertz * 2 ** (semitones / 12);

// Noise must be the same in every build.
export function makeRandom(seed) {
  let state = seed >>> 0 || 1;
  return () => {
    state ^= state << 13; state >>>= 0;
    state ^= state >>> 17;
    state ^= state << 5; state >>>= 0;
    return state / 2 ** 31 - 1;
  };
}

// Rounds the corners of square and saw, which would whistle otherwise.
function corner(phase, step) {
  if (phase < step) return -((1 - phase / step) ** 2);
  if (phase > 1 - step) return (1 - (1 - phase) / step) ** 2;
  return 0;
}

const kWaves = {
  sine: (phase) => Math.sin(2 * Math.PI * phase),
  triangle: (phase) => 1 - 4 * Math.abs(phase - 0.5),
  saw: (phase, step) => 2 * phase - 1 - corner(phase, step),
  square: (phase, step) => (phase < 0.5 ? 1 : -1) - corner((phase + 0.5) % 1, step) + corner(phase, step),
};

// From the first to the last value, by equal ratios.
const glide = (range, part) => (Array.isArray(range) ? range[0] * (range[1] / range[0]) ** part : range);

function makeFilter({ kind = 'low', hertz, sharp = 0.7 }, rate) {
  if (!['low', 'high', 'band'].includes(kind)) throw new Error(`there is no filter '${kind}'`);
  let first = 0;
  let second = 0;
  return (input, part) => {
    const g = Math.tan(Math.PI * Math.min(glide(hertz, part) / rate, 0.45));
    const band = (first + g * (input - second)) / (1 + g * (g + 1 / sharp));
    const low = second + g * band;
    first = 2 * band - first;
    second = 2 * low - second;
    if (kind === 'low') return low;
    return kind === 'band' ? band / sharp : input - band / sharp - low;
  };
}

const kKnown = ['wave', 'note', 'attack', 'hold', 'decay', 'level', 'filter', 'vibrato', 'shake', 'drive', 'bright', 'overtones', 'seed'];

// How long it can be heard.
export const secondsOf = ({ attack = 0.002, hold = 0, decay = 0.1 }) => attack + hold + decay;

export function renderTone(tone, rate) {
  for (const field of Object.keys(tone)) if (!kKnown.includes(field)) throw new Error(`a tone has no '${field}'`);
  const { wave = 'sine', attack = 0.002, hold = 0, decay = 0.1, level = 1, drive = 0, vibrato, shake, bright = 0, overtones = 0 } = tone;
  const range = Array.isArray(tone.note) ? tone.note.map(hertzOf) : hertzOf(tone.note ?? 440);
  const shape = kWaves[wave];
  if (!shape && wave !== 'noise') throw new Error(`there is no wave '${wave}'`);
  const random = makeRandom(tone.seed ?? 1234567);
  const filter = tone.filter && makeFilter(tone.filter, rate);
  const length = Math.ceil(secondsOf(tone) * rate);
  const samples = new Float32Array(length);
  let phase = 0;
  for (let i = 0; i < length; i += 1) {
    const seconds = i / rate;
    const part = i / length;
    let hertz = glide(range, part);
    if (vibrato) hertz = semitonesAbove(hertz, vibrato.depth * Math.sin(2 * Math.PI * vibrato.hertz * seconds));
    const step = hertz / rate;
    let value = shape ? shape(phase, step) : random();
    // A second voice an octave above makes bells and plucked strings ring.
    if (bright > 0 && shape) value += bright * shape((2 * phase) % 1, 2 * step) * Math.exp(-6 * part);
    // From these the ear makes up a low note that the speaker can't play.
    for (let n = 2; overtones > 0 && n <= 6; n += 1) value += (2 * overtones / n) * Math.sin(2 * Math.PI * n * phase + n * n);
    phase = (phase + step) % 1;
    if (filter) value = filter(value, part);
    if (drive > 0) value = Math.tanh(value * (1 + drive)) / Math.tanh(1 + drive);
    if (shake) value *= 1 - shake.depth * (0.5 + 0.5 * Math.sin(2 * Math.PI * shake.hertz * seconds));
    // Falls by 60 decibels, and the last bit to nothing.
    const fall = Math.max(0, (seconds - attack - hold) / decay);
    const envelope = Math.min(1, seconds / attack) * 10 ** (-3 * fall) * Math.min(1, (1 - fall) * 12);
    samples[i] = value * Math.max(0, envelope) * level;
  }
  return samples;
}
