// Ends the program, after one sentence that says why, when nothing can be written to a folder.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const script = join(dirname(fileURLToPath(import.meta.url)), '../setup/writable');

export function demandWritable(folder) {
  if (spawnSync(script, [folder], { stdio: 'inherit' }).status !== 0) process.exit(1);
}
