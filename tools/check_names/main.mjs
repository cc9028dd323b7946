// Finds types that two headers define under one name in one namespace. The compiler can't see it, the linker joins
// their functions without a word, and the game then runs the wrong ones. A function that is named like another header's
// type is found too: no file could include both. The game's own namespace imports the engine's, so a name that both have
// means one or the other by what a file includes.
//
// Also finds rules that compute with the C library's functions, whose last bits differ from machine to machine.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', 'src/*.h']).toString().trim().split('\n').filter(existsSync);
const places = new Map();
const nameOf = (open, name) => [...open, name].join('::').replace(/^(engine|game)::/, '');
const functions = new Map();
for (const file of files) {
    const open = [];
    for (const raw of readFileSync(file, 'utf8').split('\n')) {
        let line = raw.replace(/\/\/.*/, '').replace(/"(\\.|[^"\\])*"/g, '""');
        const space = line.match(/^\s*(?:inline\s+)?namespace\s*([\w:]*)\s*\{/);
        if (space) {
            open.push(space[1]);
            line = line.slice(space[0].length);
        }
        // Not `class Outer::Inner`, not a declaration alone, not a specialisation.
        const type = line.match(/^(?:class|struct|enum class|enum)\s+(?:alignas\([^)]*\)\s*)?(\w+)(?!\s*(?:::|<|\w))[^;]*$/);
        if (type && open.every((name) => name !== null)) {
            const name = nameOf(open, type[1]);
            if (!places.has(name)) places.set(name, new Set());
            places.get(name).add(file);
        }
        const called = line.match(/^(?!return\b|using\b|friend\b)[\w:<>,&*[\]\s]*[\w>&*\]]\s+[&*]*(\w+)\(/);
        if (called && open.every((name) => name !== null)) functions.set(nameOf(open, called[1]), file);
        for (const character of line) {
            if (character === '{') open.push(null);
            if (character === '}') open.pop();
        }
    }
}
const twins = [...places].filter(([, where]) => where.size > 1);
for (const [name, where] of twins) console.error(`${name} is defined in ${[...where].join(' and ')}`);
const shadows = [...functions].filter(([name]) => places.has(name));
for (const [name, where] of shadows) console.error(`${name} is a type in ${[...places.get(name)][0]} and a function in ${where}`);

// What is only drawn or heard may differ. A formula's powers are rounded with its result.
const free = /^src\/(engine\/(audio|render|ui)|presentation\/effects|ui|debug_console)\/|_(test|bench)\.cpp$|\/(exact_math|wave_expression_evaluator)\.cpp$/;
const inexact = /std::(a?(sin|cos|tan)h?|atan2|exp\w*|log\w*|pow|cbrt|hypot)f?\(/;
let loose = 0;
for (const file of execFileSync('git', ['ls-files', '-co', '--exclude-standard', 'src/*.h', 'src/*.cpp']).toString().trim().split('\n'))
    if (!free.test(file) && existsSync(file))
        readFileSync(file, 'utf8').split('\n').forEach((line, index) => {
            const called = line.match(inexact);
            if (!called) return;
            ++loose;
            console.error(`${file}:${index + 1}: ${called[0]}…) differs between machines: take engine/base/exact_math.h`);
        });
console.log(`${places.size} types in ${files.length} headers`);
process.exit(twins.length + shadows.length + loose > 0 ? 1 : 0);
