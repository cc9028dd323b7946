// Measures sounds as the ear hears them, and brings them to their level.

// The ear adds up about a tenth of a second.
const kEarSeconds = 0.1;
const kSmallSpeakerHertz = 150;
const kMostBassShare = 0.6;
const kMostLostDecibels = 1;

// Of the first order, in place.
function filter(samples, rate, hertz, isHighPass) {
  const g = Math.tan(Math.PI * Math.min(hertz / rate, 0.49));
  const share = g / (1 + g);
  let state = 0;
  for (let i = 0; i < samples.length; i += 1) {
    const step = (samples[i] - state) * share;
    const low = state + step;
    state = low + step;
    samples[i] = isHighPass ? samples[i] - low : low;
  }
}

// The curve A of IEC 61672, which leaves 1000 hertz as they are.
function weighted(samples, rate) {
  const heard = samples.slice();
  for (const hertz of [20.6, 20.6, 107.7, 737.9]) filter(heard, rate, hertz, true);
  for (const hertz of [12194, 12194]) filter(heard, rate, hertz, false);
  return heard;
}
const kWeightingDecibels = 2;

function mostPower(samples, window) {
  let sum = 0;
  let most = 0;
  for (let i = 0; i < samples.length; i += 1) {
    sum += samples[i] * samples[i];
    if (i >= window) sum -= samples[i - window] * samples[i - window];
    if (sum > most) most = sum;
  }
  return most / window;
}

// In dB(A) below full scale: of the strongest tenth of a second, or for music of the whole.
export function decibelsOf({ rate, channels, isMusic }) {
  const window = isMusic ? channels[0].length : Math.round(kEarSeconds * rate);
  const power = channels.reduce((sum, channel) => sum + mostPower(weighted(channel, rate), window), 0) / channels.length;
  return 10 * Math.log10(power) + kWeightingDecibels;
}

// How much of the energy lies below what a laptop or a phone can play. The filter is Butterworth's, of the fourth order.
export function bassShareOf({ rate, channels: [samples] }) {
  const g = Math.tan(Math.PI * kSmallSpeakerHertz / rate);
  const bass = samples.slice();
  for (const damping of [1.848, 0.765]) {
    let [first, second] = [0, 0];
    for (let i = 0; i < bass.length; i += 1) {
      const band = (first + g * (bass[i] - second)) / (1 + g * (g + damping));
      bass[i] = second + g * band;
      first = 2 * band - first;
      second = 2 * bass[i] - second;
    }
  }
  return mostPower(bass, bass.length) / mostPower(samples, samples.length);
}

// Peaks above 0.7 are bent, never cut: nothing passes 0.97.
const soften = (value) => {
  const size = Math.abs(value);
  return size <= 0.7 ? value : Math.sign(value) * (0.7 + 0.27 * Math.tanh((size - 0.7) / 0.27));
};

// Refuses a sound that small speakers swallow, and one whose peaks leave no room for its level.
export function setLevel(sound, decibels) {
  if (!(decibels < 0)) throw new Error('it needs "decibels", below 0');
  const bass = bassShareOf(sound);
  if (bass > kMostBassShare) {
    throw new Error(`${Math.round(100 * bass)}% of it lies under ${kSmallSpeakerHertz} hertz: give its low tones "overtones"`);
  }
  const factor = 10 ** ((decibels - decibelsOf(sound)) / 20);
  let [before, after] = [0, 0];
  for (const channel of sound.channels) {
    for (let i = 0; i < channel.length; i += 1) {
      const value = channel[i] * factor;
      channel[i] = soften(value);
      before += value * value;
      after += channel[i] * channel[i];
    }
  }
  const lost = 10 * Math.log10(before / after);
  if (lost > kMostLostDecibels) throw new Error(`its peaks are too high for ${decibels} dB(A): ${lost.toFixed(1)} are lost`);
  return sound;
}
