// A short sound: tones after and over one another.
import { setLevel } from './level.mjs';
import { renderRoom } from './room.mjs';
import { hertzOf, renderTone, secondsOf, semitonesAbove } from './tone.mjs';

const kRate = 44100;
const kRoomSeconds = 0.7;

const raise = (note, semitones) => (Array.isArray(note) ? note.map((n) => raise(n, semitones)) : semitonesAbove(hertzOf(note ?? 440), semitones));

// `times` repeats a tone `every` so many seconds, each `step` semitones higher.
function spread(tone, index) {
  const { times = 1, every = 0.1, step = 0, at = 0, ...rest } = tone;
  return Array.from({ length: times }, (_, i) => ({
    at: at + i * every,
    // Noise that is the same twice would sound like a pipe.
    tone: { ...rest, note: raise(rest.note, i * step), seed: (index + 1) * 7919 + i * 104729 },
  }));
}

function overlapEnds(samples, rate, seconds) {
  const fade = Math.round(seconds * rate);
  const loop = samples.slice(0, samples.length - fade);
  for (let i = 0; i < fade; i += 1) {
    const part = i / fade;
    loop[i] = samples[i] * Math.sqrt(part) + samples[loop.length + i] * Math.sqrt(1 - part);
  }
  return loop;
}

export function renderSound(recipe) {
  const { tones, decibels, room = 0, isLoop = false } = recipe;
  const parts = tones.flatMap(spread);
  const dry = Math.max(...parts.map(({ at, tone }) => at + secondsOf(tone)));
  let samples = new Float32Array(Math.ceil((dry + (room > 0 ? kRoomSeconds : 0)) * kRate));
  for (const { at, tone } of parts) {
    const start = Math.round(at * kRate);
    renderTone(tone, kRate).forEach((value, i) => { samples[start + i] += value; });
  }
  if (room > 0) {
    const echo = renderRoom(samples, kRate, 0, false);
    const tail = kRoomSeconds * kRate;
    for (let i = 0; i < samples.length; i += 1) {
      samples[i] += echo[i] * room * Math.min(1, (samples.length - i) / tail);
    }
  }
  if (isLoop) samples = overlapEnds(samples, kRate, 0.5);
  return setLevel({ rate: kRate, channels: [samples] }, decibels);
}
