const kLoopBytes = 68;

// Says where a player goes on when he has come to the end.
function writeLoop(file, at, rate, start, end) {
  file.write('smpl', at);
  file.writeUInt32LE(kLoopBytes - 8, at + 4);
  file.writeUInt32LE(Math.round(1e9 / rate), at + 16);
  file.writeUInt32LE(1, at + 36);
  file.writeUInt32LE(start, at + 52);
  file.writeUInt32LE(end, at + 56);
}

// { rate, channels: [Float32Array, …], loopStart } as a wave file of 16-bit samples.
export function encodeWave({ rate, channels, loopStart = 0 }) {
  const frames = channels[0].length;
  const bytesPerFrame = 2 * channels.length;
  const start = 44 + (loopStart > 0 ? kLoopBytes : 0);
  const file = Buffer.alloc(start + frames * bytesPerFrame);
  file.write('RIFF', 0);
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(channels.length, 22);
  file.writeUInt32LE(rate, 24);
  file.writeUInt32LE(rate * bytesPerFrame, 28);
  file.writeUInt16LE(bytesPerFrame, 32);
  file.writeUInt16LE(16, 34);
  if (loopStart > 0) writeLoop(file, 36, rate, loopStart, frames - 1);
  file.write('data', start - 8);
  file.writeUInt32LE(frames * bytesPerFrame, start - 4);
  const view = new DataView(file.buffer, file.byteOffset + start);
  channels.forEach((channel, side) => {
    for (let i = 0; i < frames; i += 1) {
      view.setInt16(i * bytesPerFrame + 2 * side, Math.round(Math.max(-1, Math.min(1, channel[i])) * 32767), true);
    }
  });
  return file;
}
