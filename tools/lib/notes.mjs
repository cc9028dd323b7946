// What a tool notes of the files that it made, so that it needn't make them again. A power cut or a bad disk leaves some
// empty, cut or full of zeros: such a file is made anew, and notes that can't be read count as none.
import { createHash } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';

export const sumOf = (bytes) => createHash('sha1').update(bytes).digest('hex');

export function readNotes(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) ?? {};
  } catch {
    return {};
  }
}

export function writeNotes(file, notes) {
  writeFileSync(`${file}.new`, JSON.stringify(notes));
  renameSync(`${file}.new`, file);
}

// Whether the file is there as it was made.
export function isAsMade(file, sum) {
  try {
    return sumOf(readFileSync(file)) === sum;
  } catch {
    return false;
  }
}
