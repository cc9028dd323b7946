// Brings sounds to comparable loudness.

// The strongest 50 milliseconds, as a root of mean squares.
export function loudness(channels, rate) {
  const window = Math.max(1, Math.round(rate / 20));
  const power = (i) => channels.reduce((sum, channel) => sum + channel[i] ** 2, 0) / channels.length;
  let sum = 0;
  let most = 0;
  for (let i = 0; i < channels[0].length; i += 1) {
    sum += power(i) - (i >= window ? power(i - window) : 0);
    most = Math.max(most, sum);
  }
  return Math.sqrt(most / window);
}

// Peaks above 0.7 are bent, never cut: nothing passes 0.97.
const soften = (value) => {
  const size = Math.abs(value);
  return size <= 0.7 ? value : Math.sign(value) * (0.7 + 0.27 * Math.tanh((size - 0.7) / 0.27));
};

export function setLoudness(channels, rate, wanted) {
  const factor = wanted / Math.max(loudness(channels, rate), 1e-6);
  for (const channel of channels) for (let i = 0; i < channel.length; i += 1) channel[i] = soften(channel[i] * factor);
}
