'use strict';
// The package of `npm pack` works in an empty folder without a compiler, on each version of Node.js that it carries a
// module for, and holds what it should and no more. Packing builds and writes into the checkout, so this runs after the
// other tests (.ci/run), not among them.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { scratch, run } = require('./support');

const dir = scratch();
const checkout = path.join(__dirname, '..');
const installed = dir('app/node_modules/tolvane');
const find = (program) => run('sh', ['-c', `command -v ${program}`]).toString().trim();

// A machine that has Node.js, npm, and what starts the install script.
fs.mkdirSync(dir('bin'));
for (const program of ['npm', 'sh', 'bash', 'dirname']) fs.symlinkSync(find(program), dir(`bin/${program}`));
const bare = (program, ...args) => run(program, args, { cwd: dir('app'), env: { PATH: dir('bin'), HOME: dir() } }).toString();

run('npm', ['pack', '--pack-destination', dir()], { cwd: checkout, timeout: 1200e3 });
dir('app/package.json', '{}');
dir('app/first.mjs', "import { Xml } from 'tolvane'; console.log(new Xml().LoadXml('<a/>'));");

for (const node of process.env.NODES?.split('\n') ?? [path.resolve(process.execPath, '../..')]) {
  test(`programs find the module, with require and with import: ${path.basename(node)}`, () => {
    for (const old of ['bin/node', 'app/node_modules']) fs.rmSync(dir(old), { recursive: true, force: true });
    fs.symlinkSync(path.join(node, 'bin/node'), dir('bin/node'));
    bare('npm', 'install', '--offline', '--no-audit', dir(`tolvane-${require('../package.json').version}.tgz`));
    fs.copyFileSync(path.join(installed, 'examples/first.js'), dir('app/first.js'));
    assert.match(bare('node', 'first.js'), /Tea 4\.50 EUR/);
    assert.strictEqual(bare('node', 'first.mjs'), 'true\n');
    assert.ok(!fs.existsSync(path.join(installed, 'build')), 'it was built anew');
  });
}

test('it runs where Node.js does: from glibc 2.28 on, with any C++ library', () => {
  const folder = path.join(installed, 'prebuilt');
  for (const name of fs.readdirSync(folder)) {
    const needed = fs.readFileSync(path.join(folder, name), 'latin1').match(/(?<=\0)GLIBC(XX)?_[\d.]+(?=\0)/g);
    assert.deepStrictEqual(needed.filter((version) => !/^GLIBC_2\.([01]?\d|2[0-8])(\.|$)/.test(version)), [], name);
  }
});

test('it holds the module, its sources and what the README points to', () => {
  const list = (folder) => fs.readdirSync(path.join(installed, folder)).sort().join(' ');
  assert.strictEqual(list('.'),
    'CMakeLists.txt CMakePresets.json README.md docs examples index.d.ts index.js index.mjs package.json prebuilt src test tools');
  assert.strictEqual(list('tools'), 'build install packages.txt setup');
  assert.strictEqual(`${list('test')}/${list('test/data')}`, 'data/classes.json');
  for (const [, link] of fs.readFileSync(path.join(installed, 'README.md'), 'utf8').matchAll(/\]\(([^)#]+)/g)) {
    assert.ok(fs.existsSync(path.join(installed, link)), link);
  }
});

test('where no module that it carries fits, a build can begin, or one line says what is missing', () => {
  fs.rmSync(path.join(installed, 'prebuilt'), { recursive: true });
  assert.throws(() => bare(path.join(installed, 'tools/install')), /not built yet for Node\.js v[\d.]+\nSome programs are missing: g\+\+ cmake ninja\n\n/);
  run('cmake', ['--preset', 'default'], { cwd: installed });
  run('cmake', ['--build', 'build/default', '--target', 'addon', '--', '-n'], { cwd: installed });
});
