// The echo of a room: each side hears eight slightly different ways back.
const kCombs = [0.0297, 0.0371, 0.0411, 0.0437];
const kDiffusers = [0.005, 0.0017];

function makeDelay(seconds, rate, feedback, isDiffuser) {
  const line = new Float32Array(Math.max(1, Math.round(seconds * rate)));
  let at = 0;
  let dull = 0;
  return (input) => {
    const back = line[at];
    let output = back;
    if (isDiffuser) {
      output = back - feedback * input;
      line[at] = input + feedback * output;
    } else {
      // High tones die first.
      dull += 0.6 * (back - dull);
      line[at] = input + feedback * dull;
    }
    at = (at + 1) % line.length;
    return output;
  };
}

// Returns the echo alone. A loop is heard twice, so that its end already rings in its beginning.
export function renderRoom(samples, rate, side, isLoop) {
  const combs = kCombs.map((seconds) => makeDelay(seconds * (1 + 0.03 * side), rate, 0.84, false));
  const diffusers = kDiffusers.map((seconds) => makeDelay(seconds * (1 + 0.03 * side), rate, 0.6, true));
  const echo = new Float32Array(samples.length);
  for (let pass = isLoop ? 0 : 1; pass < 2; pass += 1) {
    for (let i = 0; i < samples.length; i += 1) {
      let value = 0;
      for (const comb of combs) value += comb(samples[i]) / combs.length;
      for (const diffuser of diffusers) value = diffuser(value);
      echo[i] = value;
    }
  }
  return echo;
}
