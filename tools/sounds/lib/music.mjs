// A piece of music: sections, each of chords, one a bar, and of tracks that play on them.
import { setLevel } from './level.mjs';
import { renderRoom } from './room.mjs';
import { hertzOf, renderTone, semitonesAbove } from './tone.mjs';

// Half of what the effects have: the pieces are long, and no instrument reaches higher.
const kRate = 22050;
const kBarsOfRinging = 2;
const kChords = { '': [0, 4, 7], m: [0, 3, 7], sus: [0, 5, 7], dim: [0, 3, 6], maj7: [0, 4, 7, 11], m7: [0, 3, 7, 10] };

// "Am" → root in octave 0 and the steps above it.
function readChord(name) {
  const parts = /^([A-G][#b]?)(.*)$/.exec(name);
  if (!parts || !kChords[parts[2]]) throw new Error(`'${name}' is no chord`);
  return { root: `${parts[1]}0`, steps: kChords[parts[2]] };
}

// Steps are written 1 3 5 7 (the chord's notes), 8 and so on an octave higher.
function stepsAbove({ steps }, digit) {
  const index = { 1: 0, 3: 1, 5: 2, 7: 3 }[((digit - 1) % 7) + 1];
  if (index === undefined) throw new Error(`'${digit}' is no step of a chord`);
  return (steps[index] ?? 12) + 12 * Math.floor((digit - 1) / 7);
}

// All notes of a track: start and length in beats, frequency or none for drums, and loudness.
function* notesOf(track, piece) {
  const { chords, beatsPerBar } = piece;
  const patterns = [track.steps].flat();
  const { octave = 4, from = 0, to = chords.length } = track;
  for (let bar = from; bar < to; bar += 1) {
    const chord = readChord(chords[bar]);
    const root = semitonesAbove(hertzOf(chord.root), 12 * octave);
    const pattern = patterns[(bar - from) % patterns.length];
    const beats = beatsPerBar / pattern.length;
    for (let i = 0; i < pattern.length; i += 1) {
      const sign = pattern[i];
      const beat = bar * beatsPerBar + i * beats;
      // Until the next sign of its bar.
      const rest = /^\.*/.exec(pattern.slice(i + 1))[0].length;
      const lasts = (1 + rest) * beats;
      if (sign === 'x') yield { beat };
      else if (sign === 'o') yield { beat, softer: 0.45 };
      else if (sign === '*') for (const step of chord.steps) yield { beat, lasts, hertz: semitonesAbove(root, step) };
      else if (sign !== '.') yield { beat, lasts, hertz: semitonesAbove(root, stepsAbove(chord, Number(sign))) };
    }
  }
}

// A melody is written "A4:1 C5:0.5 -:2": note and beats, "-" for a rest.
function* melodyOf(track, { chords, beatsPerBar }) {
  let beat = (track.from ?? 0) * beatsPerBar;
  for (const word of [track.melody].flat().join(' ').split(/[\s|]+/)) {
    const [note, beats = '1'] = word.split(':');
    if (note !== '-') yield { beat, lasts: Number(beats), hertz: hertzOf(note) };
    beat += Number(beats);
  }
  if (beat !== chords.length * beatsPerBar) throw new Error(`the melody of ${track.instrument} ends at beat ${beat}, not with its section`);
}

// What is blown or bowed sounds for as long as its note is written; what is plucked or struck, by its own nature.
function heldFor(seconds, { sustains, ...tone }) {
  return sustains ? { ...tone, hold: Math.max(tone.hold ?? 0, seconds - (tone.attack ?? 0)) } : tone;
}

// Each note of each instrument is rendered once for each length.
function makeBand(instruments, beatSeconds) {
  const rendered = new Map();
  return (name, hertz, lasts = 0) => {
    if (!instruments[name]) throw new Error(`there is no instrument '${name}'`);
    const parts = [instruments[name]].flat();
    const key = `${name} ${hertz?.toFixed(1)} ${parts.some(({ sustains }) => sustains) ? lasts : ''}`;
    if (!rendered.has(key)) {
      rendered.set(key, parts.map(({ pan = 0, step = 0, ...part }) => {
        const tone = heldFor(lasts * beatSeconds, part);
        return { pan, samples: renderTone(hertz ? { ...tone, note: semitonesAbove(hertz, step) } : tone, kRate) };
      }));
    }
    return rendered.get(key);
  };
}

// With `wraps`, what rings on past the end is heard at the beginning.
function mixIn(side, samples, start, gain, wraps) {
  const fitting = Math.max(0, Math.min(samples.length, side.length - start));
  for (let i = 0; i < fitting; i += 1) side[start + i] += samples[i] * gain;
  for (let i = fitting; wraps && i < samples.length; i += 1) side[i - fitting] += samples[i] * gain;
}

// A section that is `like` another has that one's chords and tracks, and its own tracks besides.
function readSection(sections, name) {
  if (!sections[name]) throw new Error(`there is no section '${name}'`);
  const { like, chords, tracks } = sections[name];
  const model = like ? readSection(sections, like) : { chords: chords.split(/[\s|]+/), tracks: [] };
  return { chords: model.chords, tracks: [...model.tracks, ...tracks] };
}

// The sections in their order, and the bars from and to which the piece repeats. One that repeats from a later section
// plays the first bars of that once more, while its end rings on, and goes back to where they are over.
function readSections({ sections, loopFrom, beatsPerBar = 4 }) {
  const names = Object.keys(sections);
  const read = names.map((name) => ({ ...readSection(sections, name), beatsPerBar }));
  const barsOf = (some) => some.reduce((sum, { chords }) => sum + chords.length, 0);
  if (!loopFrom) return { sections: read, firstBar: 0, endBar: barsOf(read) };
  const first = names.indexOf(loopFrom);
  if (first < 0) throw new Error(`there is no section '${loopFrom}'`);
  return { sections: [...read, read[first]], firstBar: barsOf(read.slice(0, first)) + kBarsOfRinging, endBar: barsOf(read) + kBarsOfRinging };
}

export function renderMusic(piece) {
  const { beatsPerMinute, beatsPerBar = 4, decibels, room = 0.25 } = piece;
  const { sections, firstBar, endBar } = readSections(piece);
  const frameOf = (beat) => Math.round(beat * 60 / beatsPerMinute * kRate);
  const length = frameOf(endBar * beatsPerBar);
  const wraps = firstBar === 0;
  const sides = [new Float32Array(length), new Float32Array(length)];
  const play = makeBand(piece.instruments, 60 / beatsPerMinute);

  let firstBeat = 0;
  for (const section of sections) {
    for (const track of section.tracks) {
      for (const { beat, lasts, hertz, softer = 1 } of (track.melody ? melodyOf : notesOf)(track, section)) {
        const level = (track.level ?? 1) * softer;
        for (const { pan, samples } of play(track.instrument, hertz, lasts)) {
          const place = Math.max(-1, Math.min(1, pan + (track.pan ?? 0)));
          mixIn(sides[0], samples, frameOf(firstBeat + beat), level * Math.sqrt((1 - place) / 2), wraps);
          mixIn(sides[1], samples, frameOf(firstBeat + beat), level * Math.sqrt((1 + place) / 2), wraps);
        }
      }
    }
    firstBeat += section.chords.length * beatsPerBar;
  }

  sides.forEach((samples, side) => {
    const echo = renderRoom(samples, kRate, side, wraps);
    for (let i = 0; i < length; i += 1) samples[i] += echo[i] * room;
  });
  return setLevel({ rate: kRate, channels: sides, isMusic: true, loopStart: frameOf(firstBar * beatsPerBar) }, decibels);
}
