// A piece of music: sections, each of chords, one a bar, and of tracks that play on them.
import { setLevel } from './level.mjs';
import { renderRoom } from './room.mjs';
import { hertzOf, renderTone, semitonesAbove } from './tone.mjs';

// Half of what the effects have: the pieces are long, and no instrument reaches higher.
const kRate = 22050;
const kRoomSeconds = 1.5;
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

// All notes of a track: start in beats, frequency or none for drums, and loudness.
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
      if (sign === 'x') yield { beat };
      else if (sign === 'o') yield { beat, softer: 0.45 };
      else if (sign === '*') for (const step of chord.steps) yield { beat, hertz: semitonesAbove(root, step) };
      else if (sign !== '.') yield { beat, hertz: semitonesAbove(root, stepsAbove(chord, Number(sign))) };
    }
  }
}

// A melody is written "A4:1 C5:0.5 -:2": note and beats, "-" for a rest.
function* melodyOf(track, { chords, beatsPerBar }) {
  let beat = (track.from ?? 0) * beatsPerBar;
  for (const word of [track.melody].flat().join(' ').split(/[\s|]+/)) {
    const [note, beats = '1'] = word.split(':');
    if (note !== '-') yield { beat, hertz: hertzOf(note) };
    beat += Number(beats);
  }
  if (beat !== chords.length * beatsPerBar) throw new Error(`the melody of ${track.instrument} ends at beat ${beat}, not with its section`);
}

// Each note of each instrument is rendered once.
function makeBand(instruments) {
  const rendered = new Map();
  return (name, hertz) => {
    if (!instruments[name]) throw new Error(`there is no instrument '${name}'`);
    const key = `${name} ${hertz?.toFixed(1)}`;
    if (!rendered.has(key)) {
      rendered.set(key, [instruments[name]].flat().map(({ pan = 0, step = 0, ...tone }) => ({
        pan, samples: renderTone(hertz ? { ...tone, note: semitonesAbove(hertz, step) } : tone, kRate),
      })));
    }
    return rendered.get(key);
  };
}

// What rings on past the end of a loop is heard at its beginning.
function mixIn(side, samples, start, gain, isLoop) {
  const fitting = Math.min(samples.length, side.length - start);
  for (let i = 0; i < fitting; i += 1) side[start + i] += samples[i] * gain;
  for (let i = fitting; isLoop && i < samples.length; i += 1) side[i - fitting] += samples[i] * gain;
}

// A section that is `like` another has that one's chords and tracks, and its own tracks besides.
function readSection(sections, name) {
  if (!sections[name]) throw new Error(`there is no section '${name}'`);
  const { like, chords, tracks } = sections[name];
  const model = like ? readSection(sections, like) : { chords: chords.split(/[\s|]+/), tracks: [] };
  return { chords: model.chords, tracks: [...model.tracks, ...tracks] };
}

export function renderMusic(piece) {
  const { beatsPerMinute, beatsPerBar = 4, decibels, room = 0.25, isLoop = true } = piece;
  const sections = Object.keys(piece.sections).map((name) => ({ ...readSection(piece.sections, name), beatsPerBar }));
  const frameOf = (beat) => Math.round(beat * 60 / beatsPerMinute * kRate);
  const bars = sections.reduce((sum, section) => sum + section.chords.length, 0);
  const length = frameOf(bars * beatsPerBar) + (isLoop ? 0 : Math.round(kRoomSeconds * kRate));
  const sides = [new Float32Array(length), new Float32Array(length)];
  const play = makeBand(piece.instruments);

  let firstBeat = 0;
  for (const section of sections) {
    for (const track of section.tracks) {
      for (const { beat, hertz, softer = 1 } of (track.melody ? melodyOf : notesOf)(track, section)) {
        const level = (track.level ?? 1) * softer;
        for (const { pan, samples } of play(track.instrument, hertz)) {
          const place = Math.max(-1, Math.min(1, pan + (track.pan ?? 0)));
          mixIn(sides[0], samples, frameOf(firstBeat + beat), level * Math.sqrt((1 - place) / 2), isLoop);
          mixIn(sides[1], samples, frameOf(firstBeat + beat), level * Math.sqrt((1 + place) / 2), isLoop);
        }
      }
    }
    firstBeat += section.chords.length * beatsPerBar;
  }

  sides.forEach((samples, side) => {
    const echo = renderRoom(samples, kRate, side, isLoop);
    const tail = kRoomSeconds * kRate;
    for (let i = 0; i < length; i += 1) {
      samples[i] += echo[i] * room;
      if (!isLoop) samples[i] *= Math.min(1, (length - i) / tail);
    }
  });
  return setLevel({ rate: kRate, channels: sides, isMusic: true }, decibels);
}
