// Keeps includes pointing down the three floors of the house (docs/architecture.md): the engine knows only itself, a
// foundation knows no gameplay, a rule's header knows no screen, and the game knows nothing of its tests.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';

const kEngine = 0, kFoundation = 1, kGameplay = 2;

// A folder belongs to a library when it, or one above it, has a CMakeLists.txt.
function floorOf(path) {
    if (path.startsWith('engine/')) return kEngine;
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder))
        if (existsSync(`src/${folder}/CMakeLists.txt`)) return kFoundation;
    return kGameplay;
}

const kScreens = /^(ui|debug_console)\/|\/(hud|setup|panels)\//;
const isScreen = (path) => kScreens.test(path) || /_(panel|view|ui|button|window)\.h$/.test(path);
// The widget kit is made of parts, not of screens; keys and the input gate are no screens either.
const isWholeScreen = (path) => kScreens.test(path) && !path.startsWith('ui/widgets/');
const isTest = (path) => path.startsWith('testing/') || /(_test|_bench)\.cpp$|_fixture\.h$|(^|\/)test_\w+\.h$/.test(path);

function faultOf(from, to) {
    if (floorOf(to) > floorOf(from)) return `${floorOf(from) === kEngine ? 'the engine' : 'a foundation'} includes what stands above it`;
    if (to.startsWith('testing/') && !isTest(from)) return 'the game includes a test fixture';
    if (to.startsWith('debug_console/') && !from.startsWith('debug_console/') && !isTest(from))
        return "the player's program includes a developer's tool";
    if (floorOf(from) === kGameplay && from.endsWith('.h') && !isTest(from) && !isScreen(from) && isWholeScreen(to))
        return "a rule's header includes a screen";
    return null;
}

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', 'src/*.h', 'src/*.cpp'], { maxBuffer: 1 << 26 })
    .toString().trim().split('\n').filter((file) => existsSync(file) && !file.startsWith('src/precompiled/'));
let faults = 0;
for (const file of files)
    readFileSync(file, 'utf8').split('\n').forEach((line, index) => {
        const included = line.match(/^#include "([^"]+)"/)?.[1];
        const fault = included && existsSync(`src/${included}`) && faultOf(file.slice('src/'.length), included);
        if (!fault) return;
        console.error(`${file}:${index + 1}: ${fault}: ${included}`);
        ++faults;
    });
console.log(`${files.length} files, ${faults} includes that point the wrong way`);
process.exit(faults > 0 ? 1 : 0);
