import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseJson } from '../../lib/json.mjs';

test('a JSON fault is told by file and line', () => {
  const cases = [['{\n"a": 1,\n"b": oops\n}', 3], ['{\n"a": 1\n"b": 2\n}', 3], ['[\n1,\n2,\n]', 4], ['{\n"a": [1,\n2]', 3]];
  for (const [text, line] of cases) assert.throws(() => parseJson('x.json', text), new RegExp(`x\\.json:${line}: `));
});
