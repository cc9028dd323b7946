// A piece of music: chords, one a bar, and tracks that play on them.
import { setLoudness } from './level.mjs';
import { renderRoom } from './room.mjs';
import { hertzOf, renderTone, semitonesAbove } from './tone.mjs';

const kRate = 32000;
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
  const { chords, beatsPerBar = 4 } = piece;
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
function* melodyOf(track, beatsPerBar) {
  let beat = (track.from ?? 0) * beatsPerBar;
  for (const word of track.melody.split(/\s+/)) {
    const [note, beats = '1'] = word.split(':');
    if (note !== '-') yield { beat, hertz: hertzOf(note) };
    beat += Number(beats);
  }
}

export function renderMusic(piece) {
  const { beatsPerMinute, beatsPerBar = 4, tracks, loudness = 0.14, room = 0.25, isLoop = true } = piece;
  const chords = piece.chords.split(/[\s|]+/);
  const secondsPerBeat = 60 / beatsPerMinute;
  const loopLength = Math.round(chords.length * beatsPerBar * secondsPerBeat * kRate);
  const length = loopLength + (isLoop ? 0 : Math.round(kRoomSeconds * kRate));
  const sides = [new Float32Array(length), new Float32Array(length)];

  for (const track of tracks) {
    const instrument = piece.instruments[track.instrument];
    if (!instrument) throw new Error(`there is no instrument '${track.instrument}'`);
    const tones = [instrument].flat();
    const rendered = new Map();
    for (const { beat, hertz, softer = 1 } of track.melody ? melodyOf(track, beatsPerBar) : notesOf(track, { ...piece, chords })) {
      const key = hertz ?? 0;
      if (!rendered.has(key)) {
        rendered.set(key, tones.map(({ pan = 0, step = 0, ...tone }) => ({
          pan, samples: renderTone(hertz ? { ...tone, note: semitonesAbove(hertz, step) } : tone, kRate),
        })));
      }
      const start = Math.round(beat * secondsPerBeat * kRate);
      for (const { pan, samples } of rendered.get(key)) {
        const place = Math.max(-1, Math.min(1, pan + (track.pan ?? 0)));
        const level = (track.level ?? 1) * softer;
        const gains = [level * Math.sqrt((1 - place) / 2), level * Math.sqrt((1 + place) / 2)];
        // What rings on past the end of a loop is heard at its beginning.
        const count = isLoop ? samples.length : Math.min(samples.length, length - start);
        for (let i = 0; i < count; i += 1) {
          const at = (start + i) % length;
          sides[0][at] += samples[i] * gains[0];
          sides[1][at] += samples[i] * gains[1];
        }
      }
    }
  }

  sides.forEach((samples, side) => {
    const echo = renderRoom(samples, kRate, side, isLoop);
    const tail = kRoomSeconds * kRate;
    for (let i = 0; i < length; i += 1) {
      samples[i] += echo[i] * room;
      if (!isLoop) samples[i] *= Math.min(1, (length - i) / tail);
    }
  });
  setLoudness(sides, kRate, loudness);
  return { rate: kRate, channels: sides };
}
