// Finds waits that GCC 12 compiles wrongly. A value made within `co_await f(…)` by a choice, by braces or as a lambda
// with captures of its own is destroyed twice there, and the game crashes later, somewhere else. In a line of its own
// before the wait it is safe. Clang, which builds the tests, knows no such trouble.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', 'src/*.h', 'src/*.cpp']).toString().trim()
    .split('\n').filter((file) => existsSync(file) && !/_test\.cpp$/.test(file));
// Comments and texts are blanked, so that places stay where they are.
const blank = (text) => text.replace(/\/\/[^\n]*|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])'/g, (part) => ' '.repeat(part.length));

// From the wait to the end of its statement, or of the brackets that it stands in.
function waitAt(code, start) {
    let depth = 0;
    for (let at = start; at < code.length; at++) {
        if ('({['.includes(code[at])) depth++;
        if (')}]'.includes(code[at]) && --depth < 0) return code.slice(start, at);
        if (code[at] === ';' && depth === 0) return code.slice(start, at);
    }
    return code.slice(start);
}

function faultOf(wait) {
    // A lambda's body runs on its own, so only its captures count. Addresses and `this` need no destroying.
    const captures = [];
    let rest = wait;
    for (let lambda; (lambda = rest.match(/([(,{]\s*)\[([^\]]*)\]\s*(?:\([^)]*\))?[^({;,]*\{/)); ) {
        captures.push(...lambda[2].split(',').map((one) => one.trim()).filter(Boolean));
        const body = lambda.index + lambda[0].length;
        rest = rest.slice(0, lambda.index) + lambda[1] + rest.slice(body + waitAt(rest, body).length + 1);
    }
    if (captures.some((one) => one !== 'this' && !one.startsWith('&'))) return 'a lambda with captures of its own';
    if (rest.includes('?')) return 'a choice';
    return rest.includes('{') ? 'a value in braces' : null;
}

let waits = 0, faults = 0;
for (const file of files) {
    const code = blank(readFileSync(file, 'utf8'));
    for (const { index } of code.matchAll(/\bco_await\b/g)) {
        waits++;
        const fault = faultOf(waitAt(code, index));
        if (!fault) continue;
        faults++;
        console.error(`${file}:${code.slice(0, index).split('\n').length}: co_await with ${fault}: put it into a line of its own before the wait`);
    }
}
console.log(`${waits} waits in ${files.length} files`);
process.exit(faults > 0 ? 1 : 0);
