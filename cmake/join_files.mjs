// Joins source files, so that a compiler reads and instantiates once what several of them need. Each file that it
// writes includes some others of one library:
//
//   node cmake/join_files.mjs ROOT OUT LIBRARY…
//
// OUT/LIBRARY/list names a library's sources, a line each; its joined files are written beside that.
//
// A source file may give its own helpers any name, as if it were compiled alone. So only files are joined of which none
// uses a word that another keeps to itself: the names in its unnamed namespaces, its aliases, constants and macros. What
// a `using namespace` brings in is only handed on to files that say the same and read no further headers.
import { existsSync, readFileSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

// More would save little, and leave the last processor alone with the last file.
const kMostBytes = 64 * 1024;

const kWords = /[A-Za-z_]\w*|::|->|[^\s\w]|\d[\w.']*/g;

const kKeywords = new Set(['alignas', 'auto', 'bool', 'char', 'class', 'const', 'constexpr', 'constinit', 'double', 'enum',
    'explicit', 'final', 'float', 'inline', 'int', 'operator', 'static', 'struct', 'template', 'typename', 'union',
    'unsigned', 'void']);

function wordsOf(text) {
    return text.match(kWords) ?? [];
}

function withoutTexts(source) {
    return source.replace(/R"(\w*)\([\s\S]*?\)\1"|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])+'|\/\/.*|\/\*[\s\S]*?\*\//g,
        (found, _, at) => (found[0] === "'" && /[0-9a-fA-F]/.test(source[at - 1] ?? '') ? found : found[0] === '/' ? ' ' : '""'));
}

const isName = (word) => word !== undefined && /^[A-Za-z_]/.test(word);

// The names that a declaration at namespace scope makes. One too many does no harm: it only keeps two files apart.
function declaredNames(statement) {
    let words = statement;
    for (let depth = 0, i = 1; words[0] === 'template' && i < words.length; ++i) {
        if (words[i] === '<') ++depth;
        if (words[i] === '>' && --depth === 0) words = words.slice(i + 1);
    }
    const kind = words.findIndex((word) => ['class', 'struct', 'union', 'enum', 'using'].includes(word));
    if (kind >= 0 && !words.slice(0, kind).includes('(')) {
        // All of the game's code may leave out `engine::` anyway.
        if (words[kind] === 'using' && words[kind + 2] !== '=') return words[kind + 1] === 'engine' ? [] : [words.at(-1)];
        const name = words.slice(kind + 1).find((word) => isName(word) && !kKeywords.has(word));
        const isOnlyNamed = words[kind] !== 'using' && !words.includes('{');
        return name === undefined || isOnlyNamed ? [] : [name];
    }
    const names = [];
    let depth = 0;
    let isValue = false;
    for (let i = 0; i < words.length; ++i) {
        const word = words[i];
        const next = words[i + 1];
        if (word === '(' || word === '[') ++depth;
        if (word === ')' || word === ']') --depth;
        if (depth === 0 && word === '=') isValue = true;
        if (depth === 0 && word === ',') isValue = false;
        if (isValue || depth > 0 || !isName(word) || kKeywords.has(word) || words[i - 1] === '::') continue;
        if (next === '(' && /^[A-Z0-9_]+$/.test(word)) break;  // a macro that registers something
        if (next === undefined || ['(', '=', '{', '[', ',', ':'].includes(next)) {
            names.push(word);
            if (next === '(') break;
        }
    }
    return names;
}

// What a file says: the words it uses without naming their owner, those that are its own, and its `using namespace`.
function describe(source) {
    const own = new Set();
    const opened = new Set();
    const text = withoutTexts(source.replace(/\\\n/g, ' ')).replace(/^[ \t]*#(.*)$/gm, (_, line) => {
        const macro = line.match(/^\s*define\s+(\w+)/);
        if (macro) own.add(macro[1]);
        return line.match(/^\s*include/) ? '' : line;
    });
    const words = wordsOf(text);
    const used = new Set();
    words.forEach((word, i) => {
        if (isName(word) && !['.', '->', '::'].includes(words[i - 1])) used.add(word);
    });

    const spaces = [];  // for each open namespace, whether it has no name
    let statement = [];
    const finish = () => {
        const start = statement.slice(0, 3).join(' ');
        const brought = start.startsWith('using namespace') || start.startsWith('using enum');
        if (brought) opened.add(statement.join(' '));
        const hidden = spaces.includes(true) || ['static', 'constexpr', 'const', 'using', 'namespace'].includes(statement[0]);
        const isType = ['struct', 'class', 'enum', 'union', 'template'].includes(statement[0]);
        if (!brought && (hidden || isType)) for (const name of declaredNames(statement)) own.add(name);
        statement = [];
    };
    for (let i = 0; i < words.length; ++i) {
        const word = words[i];
        if (word === '{') {
            if (statement.includes('namespace')) {
                spaces.push(statement.at(-1) === 'namespace');
                statement = [];
                continue;
            }
            const isEnum = statement[0] === 'enum' && statement[1] !== 'class';
            const isFunction = statement.includes('(') && !statement.includes('=');
            const start = i;
            for (let depth = 0; i < words.length; ++i) {
                if (words[i] === '{') ++depth;
                if (words[i] === '}' && --depth === 0) break;
            }
            if (isEnum) for (const name of words.slice(start, i).filter(isName)) own.add(name);
            statement.push('{');
            if (isFunction) finish();
        } else if (word === '}') {
            spaces.pop();
            statement = [];
        } else if (word === ';') {
            finish();
        } else {
            statement.push(word);
        }
    }
    return { own, used, opened };
}

// The headers that a file reads, and which of them say a given word.
export class Headers {
    constructor(root) {
        this.root = root;
        this.read = new Map();
        this.saying = new Map();
    }

    #find(path) {
        if (this.read.has(path)) return this.read.get(path);
        const file = join(this.root, path);
        const source = existsSync(file) ? readFileSync(file, 'utf8') : null;
        const header = source === null ? null : { includes: includesOf(source) };
        this.read.set(path, header);
        if (header)
            for (const word of describe(source).used) {
                if (!this.saying.has(word)) this.saying.set(word, new Set());
                this.saying.get(word).add(path);
            }
        return header;
    }

    of(source) {
        const all = new Set();
        const open = includesOf(source);
        while (open.length > 0) {
            const path = open.pop();
            if (all.has(path) || !this.#find(path)) continue;
            all.add(path);
            open.push(...this.#find(path).includes);
        }
        return all;
    }
}

const includesOf = (source) => [...source.matchAll(/^#include "(.*?)"/gm)].map((found) => found[1]);

// Whether one's own names mean something to the other, or to a header that only one of them reads.
function meet(owner, other, saying) {
    for (const name of owner.own) {
        if (other.used.has(name)) return true;
        for (const header of saying.get(name) ?? []) if (other.headers.has(header) && !owner.headers.has(header)) return true;
    }
    return false;
}

const hearsNothingNew = (group, file) => [...group.opened].every((name) => file.opened.has(name)) &&
    (group.opened.size === 0 || [...file.headers].every((header) => group.headers.has(header)));

// Files in their order, each in the first group that has room and where no name is taken for another.
export function group(files, saying, mostBytes = kMostBytes) {
    const groups = [];
    for (const file of files) {
        let chosen = groups.find((each) => each.bytes + file.bytes <= mostBytes &&
            hearsNothingNew(each, file) && !meet(each, file, saying) && !meet(file, each, saying));
        if (!chosen) groups.push(chosen = { files: [], bytes: 0, own: new Set(), used: new Set(), opened: new Set(), headers: new Set() });
        chosen.files.push(file.path);
        chosen.bytes += file.bytes;
        for (const part of ['own', 'used', 'opened', 'headers']) for (const word of file[part]) chosen[part].add(word);
    }
    return groups.map((each) => each.files);
}

export function readFiles(headers, paths) {
    return paths.map((path) => {
        const source = readFileSync(resolve(headers.root, path), 'utf8');
        return { path, bytes: source.length, headers: headers.of(source), ...describe(source) };
    });
}

function main(root, out, ...libraries) {
    const headers = new Headers(root);
    for (const library of libraries) {
        const folder = join(out, library);
        const paths = readFileSync(join(folder, 'list'), 'utf8').split('\n').filter(Boolean).map((path) => relative(root, path));
        const written = group(readFiles(headers, paths), headers.saying).map((joined, i) => {
            const name = `joined_${i + 1}.cpp`;
            const text = joined.map((path) => `#include "${path}"\n`).join('');
            const file = join(folder, name);
            // An unchanged one keeps its time, so that nothing is compiled anew.
            if (!existsSync(file) || readFileSync(file, 'utf8') !== text) writeFileSync(file, text);
            return name;
        });
        for (const name of readdirSync(folder)) if (name.endsWith('.cpp') && !written.includes(name)) rmSync(join(folder, name));
    }
}

if (import.meta.url === pathToFileURL(realpathSync(process.argv[1])).href) main(...process.argv.slice(2));
