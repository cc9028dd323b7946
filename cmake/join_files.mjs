// Joins source files, so that a compiler reads and instantiates once what several of them need. Each file that it
// writes includes some others of one library:
//
//   node cmake/join_files.mjs ROOT OUT [HEADER]:LIBRARY…
//
// OUT/LIBRARY/list names a library's sources, a line each; its joined files are written beside that. OUT/HEADER.h names
// what many of the joined files read that share the precompiled HEADER, so that it needn't be read again for each.
//
// A source file may give its own helpers any name, as if it were compiled alone. So only files are joined of which none
// uses a word that another keeps to itself: the names in its unnamed namespaces, its aliases, constants and macros. What
// a `using namespace` brings in is only handed on to files that say the same and read no further headers. And a header is
// only precompiled for all where it declares nothing that one of them, which doesn't read it, keeps to itself.
import { existsSync, readFileSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

// More would save little, and leave the last processor alone with the last file.
const kMostBytes = 64 * 1024;

// The part of the joined files that must read a header for it to be precompiled.
const kMany = 1 / 3;

const kWords = /[A-Za-z_]\w*|::|->|[^\s\w]|\d[\w.']*/g;

const kKeywords = new Set(['alignas', 'auto', 'bool', 'char', 'class', 'const', 'constexpr', 'constinit', 'double', 'enum',
    'explicit', 'final', 'float', 'inline', 'int', 'operator', 'static', 'static_assert', 'struct', 'template', 'typename', 'union',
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
function declaredNames(statement, withOnlyNamed = false) {
    let words = statement;
    for (let depth = 0, i = 1; words[0] === 'template' && i < words.length; ++i) {
        if (words[i] === '<') ++depth;
        if (words[i] === '>' && --depth === 0) words = words.slice(i + 1);
    }
    const kind = words.findIndex((word) => ['class', 'struct', 'union', 'enum', 'using'].includes(word));
    if (kind >= 0 && !words.slice(0, kind).includes('(')) {
        // All of the game's code may leave out `engine::` anyway.
        if (words[kind] === 'using' && words[kind + 2] !== '=') return words[kind + 1] === 'engine' ? [] : [words.at(-1)];
        const at = words.findIndex((word, i) => i > kind && isName(word) && !kKeywords.has(word));
        if (words[at + 1] === '::') return [];  // a type within another
        const name = words[at];
        const isOnlyNamed = words[kind] !== 'using' && !words.includes('{');
        return name === undefined || (isOnlyNamed && !withOnlyNamed) ? [] : [name];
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

// What a file says: the words it uses without naming their owner, those that it declares outside of types and functions,
// those of them that are its own, its `using namespace`, and its enumerations with their values.
function describe(source) {
    const declared = new Set();
    const own = new Set();
    const opened = new Set();
    const enums = new Map();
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
        if (!brought) for (const name of declaredNames(statement, true)) declared.add(name);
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
            const values = words.slice(start, i).filter(isName);
            if (isEnum) for (const name of values) own.add(name);
            if (statement[0] === 'enum') enums.set(statement.slice(1).find((word) => !kKeywords.has(word)), values);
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
    for (const name of own) declared.add(name);
    return { declared, own, used, opened, enums };
}

// The headers that a file reads, and which of them say a given word.
export class Headers {
    constructor(root) {
        this.root = root;
        this.read = new Map();
        this.saying = new Map();
        this.enums = new Map();
    }

    #find(path) {
        if (this.read.has(path)) return this.read.get(path);
        const file = join(this.root, path);
        const source = existsSync(file) ? readFileSync(file, 'utf8') : null;
        const said = source === null ? null : describe(source);
        const header = said && { includes: includesOf(source), declared: said.declared };
        this.read.set(path, header);
        for (const [name, values] of said?.enums ?? []) this.enums.set(name, values);
        if (header)
            for (const word of said.used) {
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

    declared(path) {
        return this.#find(path).declared;
    }

    behind(path) {
        return this.of(this.#find(path).includes.map((each) => `#include "${each}"`).join('\n'));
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
        chosen.files.push(file);
        chosen.bytes += file.bytes;
        for (const part of ['own', 'used', 'opened', 'headers']) for (const word of file[part]) chosen[part].add(word);
    }
    return groups.map((each) => each.files);
}

export function readFiles(headers, paths) {
    return paths.map((path) => {
        const source = readFileSync(resolve(headers.root, path), 'utf8');
        const file = { path, bytes: source.length, headers: headers.of(source), ...describe(source) };
        // A `using enum` brings in names that another file may have given to a helper.
        for (const name of [...file.opened].filter((each) => each.startsWith('using enum')).map((each) => each.split(' ').at(-1)))
            for (const value of file.enums.get(name) ?? headers.enums.get(name) ?? []) file.used.add(value);
        return file;
    });
}

// The headers that many of the groups read and that declare nothing that a file keeps to itself. All files read `always`.
export function shared(groups, headers, always = new Set()) {
    const readers = new Map();
    for (const files of groups)
        for (const header of new Set(files.flatMap((file) => [...file.headers]))) readers.set(header, (readers.get(header) ?? 0) + 1);
    const files = groups.flat();
    const isSafe = (header) => always.has(header) || files.every((file) => file.headers.has(header) || ![...headers.declared(header)].some((name) => file.own.has(name)));
    const many = [...readers].filter(([header, count]) => count >= groups.length * kMany).map(([header]) => header);
    const unsafe = new Set(many.filter((header) => !isSafe(header)));
    return many.filter((header) => header.endsWith('.h') && [header, ...headers.behind(header)].every((each) => !unsafe.has(each))).sort();
}

// An unchanged file keeps its time, so that nothing is compiled anew.
function write(file, paths) {
    const text = paths.map((path) => `#include "${path}"\n`).join('');
    if (!existsSync(file) || readFileSync(file, 'utf8') !== text) writeFileSync(file, text);
}

function main(root, out, ...libraries) {
    const headers = new Headers(root);
    const sharing = new Map();
    for (const [header, library] of libraries.map((each) => each.split(':'))) {
        const folder = join(out, library);
        const paths = readFileSync(join(folder, 'list'), 'utf8').split('\n').filter(Boolean).map((path) => relative(root, path));
        const groups = group(readFiles(headers, paths), headers.saying);
        const names = groups.map((joined, i) => `joined_${i + 1}.cpp`);
        groups.forEach((joined, i) => write(join(folder, names[i]), joined.map((file) => file.path)));
        for (const name of readdirSync(folder)) if (name.endsWith('.cpp') && !names.includes(name)) rmSync(join(folder, name));
        if (header) sharing.set(header, [...(sharing.get(header) ?? []), ...groups]);
    }
    for (const [header, groups] of sharing) {
        const always = headers.of(`#include "${header.replace('_', '/')}.h"`);
        write(join(out, `${header}.h`), shared(groups, headers, always));
    }
}

if (import.meta.url === pathToFileURL(realpathSync(process.argv[1])).href) main(...process.argv.slice(2));
