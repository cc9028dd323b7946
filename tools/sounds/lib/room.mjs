// The echo of a room: each side hears eight slightly different ways back.
const kCombs = [0.0297, 0.0371, 0.0411, 0.0437];
const kDiffusers = [0.005, 0.0017];
const kRingSeconds = 2;

function addComb(echo, samples, delay) {
  const line = new Float32Array(delay);
  let dull = 0;
  for (let i = 0, at = 0; i < samples.length; i += 1, at = at + 1 < delay ? at + 1 : 0) {
    echo[i] += line[at] / kCombs.length;
    // High tones die first.
    dull += 0.6 * (line[at] - dull);
    line[at] = samples[i] + 0.84 * dull;
  }
}

function diffuse(echo, delay) {
  const line = new Float32Array(delay);
  for (let i = 0, at = 0; i < echo.length; i += 1, at = at + 1 < delay ? at + 1 : 0) {
    const output = line[at] - 0.6 * echo[i];
    line[at] = echo[i] + 0.6 * output;
    echo[i] = output;
  }
}

// Returns the echo alone. A loop's end is heard first, so that it already rings in its beginning.
export function renderRoom(samples, rate, side, isLoop) {
  const lead = isLoop ? Math.min(samples.length, kRingSeconds * rate) : 0;
  const heard = new Float32Array(lead + samples.length);
  heard.set(samples.subarray(samples.length - lead));
  heard.set(samples, lead);
  const echo = new Float32Array(heard.length);
  const delayOf = (seconds) => Math.round(seconds * (1 + 0.03 * side) * rate);
  for (const seconds of kCombs) addComb(echo, heard, delayOf(seconds));
  for (const seconds of kDiffusers) diffuse(echo, delayOf(seconds));
  return echo.subarray(lead);
}
