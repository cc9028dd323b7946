// { rate, channels: [Float32Array, …] } as a wave file of 16-bit samples.
export function encodeWave({ rate, channels }) {
  const frames = channels[0].length;
  const bytesPerFrame = 2 * channels.length;
  const file = Buffer.alloc(44 + frames * bytesPerFrame);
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
  file.write('data', 36);
  file.writeUInt32LE(frames * bytesPerFrame, 40);
  const view = new DataView(file.buffer, file.byteOffset + 44);
  channels.forEach((channel, side) => {
    for (let i = 0; i < frames; i += 1) {
      view.setInt16(i * bytesPerFrame + 2 * side, Math.round(Math.max(-1, Math.min(1, channel[i])) * 32767), true);
    }
  });
  return file;
}
