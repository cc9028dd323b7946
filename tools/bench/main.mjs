// Runs benchmark programs and prints a table: what, value, its peer's value from the same run, ratio, aim.
//
// In the code a peer of BM_Step is called BM_Step_Peer, and the comment above BM_Step says the aim in words and, in
// brackets, as a rule: [2 * peer], [peer / 4], [3 ms], [allocations = 0] (a counter), several separated by commas.
import { execFileSync, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

const groups = JSON.parse(readFileSync(new URL('groups.json', import.meta.url), 'utf8'));
const words = process.argv.slice(2);
const mustMeetAims = words.includes('--aims');
const asked = words.filter((word) => !word.startsWith('--'));

const toNanoseconds = { ns: 1, us: 1e3, 'µs': 1e3, ms: 1e6, s: 1e9 };

function build(target) {
    const result = spawnSync('tools/setup/build', ['bench', ...target], { stdio: 'inherit' });
    if (result.status !== 0) process.exit(1);
}

function allPrograms() {
    const list = execFileSync('ninja', ['-C', 'build/bench', '-t', 'targets', 'all'], { maxBuffer: 1 << 28 }).toString();
    return [...new Set([...list.matchAll(/^(bench_\w+):/gm)].map((match) => match[1]))].sort();
}

// A group's entry is a program's name, and after a colon a pattern for some of its benchmarks.
function chosenRuns(programs) {
    if (asked.length === 0) return programs.map((program) => ({ program, filter: '.' }));
    const runs = asked.flatMap((name) => groups[name] ?? [name]).map((entry) => {
        const [name, filter = '.'] = entry.split(':');
        return { program: `bench_${name}`, filter };
    });
    const missing = runs.map((run) => run.program).filter((program) => !programs.includes(program));
    if (missing.length > 0) {
        console.error(`There is no ${missing.join(', ')}. Groups: ${Object.keys(groups).join(', ')}.`);
        process.exit(2);
    }
    return runs;
}

// Rules by benchmark name, from the comments above them.
function readAims() {
    const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '*_bench.cpp']).toString().trim().split('\n').filter(Boolean);
    const aims = new Map();
    for (const file of files) {
        let comment = '';
        for (const line of readFileSync(file, 'utf8').split('\n')) {
            const text = line.match(/^\s*\/\/(.*)/);
            if (text) {
                comment += text[1];
                continue;
            }
            const name = line.match(/\b(BM_\w+)\s*\(/);
            const rule = comment.match(/\[([^\]]+)\]\s*$/);
            if (name && rule) aims.set(name[1], rule[1]);
            if (line.trim() !== '') comment = '';
        }
    }
    return aims;
}

function measure({ program, filter }) {
    const run = spawnSync(`build/bench/${program}`, ['--benchmark_format=json', '--benchmark_repetitions=5',
        '--benchmark_min_time=0.1', '--benchmark_enable_random_interleaving=true', `--benchmark_filter=${filter}`],
        { maxBuffer: 1 << 28 });
    if (run.status !== 0) {
        console.error(`${program} failed.\n${run.stderr}`);
        process.exit(1);
    }
    // The best of five: other programs on the machine can only make it slower.
    const best = new Map();
    // The spread of a counter that is always 0 comes as NaN, which no JSON reader takes.
    const report = run.stdout.toString().replace(/: -?(nan|inf)\b/gi, ': null');
    for (const entry of JSON.parse(report).benchmarks) {
        if (entry.run_type === 'aggregate') continue;
        if (entry.error_occurred) {
            console.error(`${entry.name}: ${entry.error_message}`);
            // The game failed. Others merely miss a display or a graphics context here.
            if (program === 'bench_gameplay') process.exit(1);
            continue;
        }
        const name = entry.name.replace(/\/(real_time|process_time|manual_time|iterations:\d+|repeats:\d+)/g, '');
        const time = entry.real_time * toNanoseconds[entry.time_unit];
        const known = best.get(name) ?? { time: Infinity, least: {} };
        for (const [counter, value] of Object.entries(entry)) known.least[counter] = Math.min(known.least[counter] ?? value, value);
        if (time < known.time) Object.assign(known, { time, counters: entry });
        best.set(name, known);
    }
    return best;
}

function show(nanoseconds) {
    for (const [unit, size] of [['s', 1e9], ['ms', 1e6], ['µs', 1e3]])
        if (nanoseconds >= size) return `${(nanoseconds / size).toPrecision(3)} ${unit}`;
    return `${nanoseconds.toPrecision(3)} ns`;
}

function isMet(rule, value, peer) {
    const counter = rule.match(/^(\w+)\s*(<=|=|>=)\s*([\d.]+)$/);
    if (counter && !(counter[1] in toNanoseconds)) {
        const found = value.counters[counter[1]];
        const limit = Number(counter[3]);
        return counter[2] === '<=' ? value.least[counter[1]] <= limit : counter[2] === '>=' ? found >= limit : found === limit;
    }
    const time = rule.match(/^([\d.]+)\s*(ns|us|µs|ms|s)$/);
    if (time) return value.time <= Number(time[1]) * toNanoseconds[time[2]];
    const times = rule.match(/^([\d.]+)\s*\*\s*peer$/);
    const part = rule.match(/^peer\s*\/\s*([\d.]+)$/);
    if ((times || part || rule === 'peer') && peer)
        return value.time <= peer.time * (times ? Number(times[1]) : part ? 1 / Number(part[1]) : 1);
    throw new Error(`The aim [${rule}] can't be read, or it has no peer.`);
}

// Configures the build, which then knows its programs.
build(['precompiled_standard']);
const runs = chosenRuns(allPrograms());
build([...new Set(runs.map((run) => run.program))]);
const aims = readAims();
let missed = 0;
const row = (cells) => console.log(cells.map((cell, i) => (i === 0 ? cell.padEnd(44) : cell.padStart(i === 4 ? 0 : 10))).join('  '));
row(['what', 'value', 'peer', 'ratio', 'aim']);
for (const run of runs) {
    const results = measure(run);
    for (const [name, value] of results) {
        const [base, ...rest] = name.split('/');
        if (base.endsWith('_Peer')) continue;
        const peer = results.get([`${base}_Peer`, ...rest].join('/')) ?? results.get(`${base}_Peer`);
        const rules = (aims.get(base) ?? '').split(',').map((rule) => rule.trim()).filter(Boolean);
        const verdicts = rules.map((rule) => (isMet(rule, value, peer) ? `${rule}: met` : (missed++, `${rule}: MISSED`)));
        row([name.replace(/^BM_/, ''), show(value.time), peer ? show(peer.time) : '', peer ? (value.time / peer.time).toFixed(2) : '', verdicts.join(', ')]);
    }
}
if (missed > 0) console.log(`${missed} ${missed === 1 ? 'aim' : 'aims'} missed.`);
process.exit(mustMeetAims && missed > 0 ? 1 : 0);
