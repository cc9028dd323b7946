import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { group, Headers, readFiles, shared } from './join_files.mjs';

// Whether each pair may be compiled as one file, in this order.
const kPairs = [
    ['strangers', 'namespace { int Count() { return 1; } }', 'namespace { int Sum() { return 2; } }', true],
    ['the same helper', 'namespace { int Count() { return 1; } }', 'namespace { int Count() { return 2; } }', false],
    ['a helper and a call of a namesake', 'namespace { int Count(int) { return 1; } }', 'int All() { return Count(2.5f); }', false],
    ['a helper and a member of that name', 'namespace { int Count() { return 1; } }', 'int All(Bag& bag) { return bag.Count(); }', true],
    ['a helper that is only talked of', 'namespace { int Count() { return 1; } }', '// Count\nconst char* word = "Count";', true],
    ['the second constant of a line', 'namespace { constexpr float kA = 1, kB = Two(1, 2); }', 'namespace { constexpr float kC = 3, kB = 4; }', false],
    ['a table of structs', 'namespace { constexpr struct { int a; } kRows[] = {{1}}; }', 'namespace { const int kRows = 3; }', false],
    ['an alias', 'using Kind = ShotKind;', 'void Tell(Kind kind) {}', false],
    ['a macro', '#define ROW(x) x', 'int ROW = 3;', false],
    ['an unscoped enumerator', 'namespace { enum Side { Left, Right }; }', 'int Turn() { return Left; }', false],
    ['a helper that a header of the other knows', '#include "touch.h"\nvoid Press(Screen&) {}', 'namespace { void Touch() {} }', false],
    ['the same, when both read that header', '#include "touch.h"', '#include "touch.h"\nnamespace { void Touch(int) {} }', true],
    ['a helper and an opened enumeration with its name', '#include "deep/side.h"\nnamespace { void Left() {} }', '#include "deep/side.h"\nusing enum Side;', false],
    ['a helper and another opened enumeration', 'namespace { void Up() {} }', '#include "deep/side.h"\nusing enum Side;', true],
    ['an opened namespace before one that is closed', 'using namespace kit;', 'int a;', false],
    ['an opened namespace at the end', 'int a;', 'using namespace kit;', true],
    ['the same opened namespace', 'using namespace kit;', 'using namespace kit;', true],
    ['the same, before a header that knows nothing of it', 'using namespace kit;', '#include "touch.h"\nusing namespace kit;', false],
];

test('joins only files of which none takes a name for another', () => {
    const root = mkdtempSync(join(tmpdir(), 'join_files'));
    try {
        mkdirSync(join(root, 'deep'));
        writeFileSync(join(root, 'touch.h'), '#include "deep/finger.h"');
        writeFileSync(join(root, 'deep/finger.h'), 'struct Touch {};');
        writeFileSync(join(root, 'deep/side.h'), 'enum class Side : int { Left, Right };');
        for (const [what, first, second, together] of kPairs) {
            writeFileSync(join(root, 'a.cpp'), first);
            writeFileSync(join(root, 'b.cpp'), second);
            const headers = new Headers(root);
            assert.equal(group(readFiles(headers, ['a.cpp', 'b.cpp']), headers.saying).length, together ? 1 : 2, what);
        }
    } finally {
        rmSync(root, { recursive: true });
    }
});

// What two of three files read, and whether it may be precompiled for the third too.
const kHeaders = [
    ['a type', 'struct Touch {};', 'int a;', true],
    ['a type that the third has too', 'struct Touch {};', 'namespace { struct Touch {}; }', false],
    ['the same, only named', 'class Touch;', 'namespace { void Touch() {} }', false],
    ['a function that the third has too', 'int Count(int);', 'namespace { int Count(float) { return 1; } }', false],
    ['a member of that name', 'struct Touch { int Count(); };', 'namespace { int Count() { return 1; } }', true],
    ['a part of a type', 'struct Touch { struct Part; };', 'struct Touch::Part {};', true],
    ['behind it a type that the third has too', '#include "deep/finger.h"', 'namespace { struct Finger {}; }', false],
];

test('precompiles what many read, unless it takes a name from another', () => {
    const root = mkdtempSync(join(tmpdir(), 'join_files'));
    try {
        mkdirSync(join(root, 'deep'));
        writeFileSync(join(root, 'deep/finger.h'), 'struct Finger {};');
        for (const [what, header, third, isShared] of kHeaders) {
            writeFileSync(join(root, 'touch.h'), header);
            writeFileSync(join(root, 'a.cpp'), '#include "touch.h"');
            writeFileSync(join(root, 'b.cpp'), '#include "touch.h"');
            writeFileSync(join(root, 'c.cpp'), third);
            const headers = new Headers(root);
            const groups = readFiles(headers, ['a.cpp', 'b.cpp', 'c.cpp']).map((file) => [file]);
            assert.equal(shared(groups, headers).includes('touch.h'), isShared, what);
        }
    } finally {
        rmSync(root, { recursive: true });
    }
});
