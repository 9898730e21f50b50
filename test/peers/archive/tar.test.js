'use strict';
// Tar archives and Debian packages, exchanged with GNU tar, bsdtar, Python and dpkg-deb.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const newTar = (settings = {}) => Object.assign(new tolvane.Tar(), settings);
const python = (code, ...args) => run('python3', ['-c', `import sys, tarfile\n${code}`, ...args]);
const env = { ...process.env, LC_ALL: 'C.UTF-8' };
const pathOf = (length) => `${'d'.repeat(49)}/`.repeat(Math.floor((length - 1) / 50)).padEnd(length, 'f');
let outputs = 0;

function makeTree(name, paths) {
  paths.forEach((path, i) => fs.utimesSync(dir(`${name}/${path}`, crypto.randomBytes([0, 1, 512, 513, 300e3][i % 5])), 1e9, 1e9 + i));
  return dir(name);
}
const plain = ['empty', 'run.sh', 'a <&> "b"', 'тест/あ', 'big', 'a\\x2db'];
const trees = {
  short: makeTree('short', plain),
  split: makeTree('split', [...plain, ...[97, 98, 99, 100, 101, 155, 240].map(pathOf)]),
  long: makeTree('long', [...plain, ...[99, 100, 101, 256, 989, 990, 991, 1200].map(pathOf)]),
};

function assertExtracts(tree, extract) {
  const out = dir(`out${outputs++}`);
  fs.mkdirSync(out);
  extract(out);
  run('diff', ['-r', tree, out]);
  assert.strictEqual(fs.statSync(`${out}/big`).mtimeMs, fs.statSync(`${tree}/big`).mtimeMs);
}
const untarInto = (out, file) => {
  const tar = newTar({ UntarFromDir: out });
  assert.ok(tar.Untar(file) > 0, tar.LastErrorText);
};

test('others read what we write', () => {
  for (const [WriteFormat, method, tree] of [['gnu', 'WriteTar', trees.long], ['pax', 'WriteTarGz', trees.long], ['ustar', 'WriteTarBz2', trees.split], ['ustar', 'WriteTar', trees.long]]) {
    const tar = newTar({ WriteFormat, UserId: 3e6, UserName: 'ann', GroupName: 'staff' });
    const file = dir('ours');
    must(tar, 'AddDirRoot', tree);
    must(tar, method, file);
    for (const program of ['tar', 'bsdtar']) assertExtracts(tree, (out) => run(program, ['--no-same-owner', '-xf', file, '-C', out], { env }));
    assertExtracts(tree, (out) => {
      const said = python('t = tarfile.open(sys.argv[1]); t.extractall(sys.argv[2]); m = t.getmember("run.sh")\nprint(oct(m.mode), oct(t.getmember("big").mode), m.uid, m.gid, m.uname, m.gname)', file, out);
      assert.strictEqual(`${said}`, '0o755 0o644 3000000 1000 ann staff\n');
    });
  }
});

test('we read what others write', () => {
  const linked = makeTree('linked', [...plain, pathOf(300)]);
  fs.linkSync(`${linked}/${pathOf(300)}`, `${linked}/${pathOf(299)}`);
  fs.linkSync(`${linked}/big`, `${linked}/twin`);
  fs.utimesSync(`${linked}/big`, new Date(-1e11), new Date(-1e11));
  const file = dir('theirs.tar');
  const writers = [
    ...[['gnu', trees.long], ['gnu', linked], ['pax', linked], ['ustar', trees.split], ['v7', trees.short]].map(([format, tree]) => ['tar', [`--format=${format}`], tree]),
    ['tar', ['--incremental'], trees.short],
    ['tar', ['--format=pax', '--pax-option=comment=global'], trees.long],
    ['bsdtar', [], trees.long],
    ['bsdtar', ['--format=pax'], linked],
    ['python', ['PAX_FORMAT'], linked],
    ['python', ['GNU_FORMAT'], trees.long],
  ];
  for (const [program, options, tree] of writers) {
    if (program === 'python') python(`with tarfile.open(sys.argv[1], "w", format=tarfile.${options[0]}) as t: t.add(sys.argv[2], ".")`, file, tree);
    else run(program, [...options, '-cf', file, '-C', tree, '.'], { env });
    assertExtracts(tree, (out) => untarInto(out, file));
    assert.deepStrictEqual(must(newTar(), 'UntarFirstMatchingToMemory', fs.readFileSync(file), 'big'), fs.readFileSync(`${tree}/big`));
    run('xmllint', ['--noout', '-'], { input: must(newTar({ VerboseLogging: true }), 'ListXml', file) });
  }
});

test('compressed archives are read, unless they are cut', () => {
  const input = run('tar', ['-cf', '-', '-C', trees.long, '.']);
  for (const [program, method] of [['gzip', 'UntarGz'], ['bzip2', 'UntarBz2'], ['compress', 'UntarZ']]) {
    const packed = run(program, ['-cf'], { input });
    const file = dir('packed', packed);
    assertExtracts(trees.long, (out) => must(newTar({ UntarFromDir: out }), method, file));
    if (program === 'compress') assertExtracts(trees.long, (out) => must(new tolvane.UnixCompress(), 'UnTarZ', file, out, true));
    dir('packed', packed.subarray(0, packed.length >> 2)); // within a large file
    assert.strictEqual(newTar({ SuppressOutput: true })[method](file), false, method);
  }
});

test('a sparse file fails, and the entries behind it are extracted', () => {
  const holes = fs.openSync(dir('sparse/holes', ''), 'r+');
  for (let i = 1; i <= 40; i++) fs.writeSync(holes, 'x', i << 16);
  fs.closeSync(holes);
  dir('sparse/after', 'text');
  for (const format of ['gnu', 'pax']) {
    run('tar', ['-S', '--hole-detection=raw', `--format=${format}`, '-cf', dir('sparse.tar'), '-C', dir('sparse'), 'holes', 'after']);
    const tar = newTar({ UntarFromDir: dir(`sparse-${format}`) });
    const count = tar.Untar(dir('sparse.tar'));
    if (fs.statSync(dir('sparse.tar')).size > 40 << 16) continue; // this file system has no holes
    assert.strictEqual(count, -1);
    assert.deepStrictEqual(fs.readdirSync(tar.UntarFromDir), ['after']);
    tar.MustNotMatch = 'holes';
    assert.strictEqual(tar.Untar(dir('sparse.tar')), 1);
  }
});

test('the entry behind one of 9 GB is found', () => {
  for (const format of ['PAX_FORMAT', 'GNU_FORMAT']) {
    python(`big = tarfile.TarInfo("big"); big.size = 9 << 30
with open(sys.argv[1], "wb") as f:
  f.write(big.tobuf(tarfile.${format})); f.seek(big.size, 1); f.write(tarfile.TarInfo("after").tobuf() + bytes(1024))`, dir('huge.tar'));
    const tar = newTar({ UntarFromDir: dir('huge'), MustMatch: 'after', CaptureXmlListing: true });
    assert.strictEqual(tar.Untar(dir('huge.tar')), 1, tar.LastErrorText);
    assert.match(tar.XmlListing, /<size>9663676416</);
  }
});

test('dpkg-deb reads our packages', () => {
  const pack = (folder, method, name) => {
    const tar = newTar({ DirPrefix: '.' });
    must(tar, 'AddDirRoot', folder);
    must(tar, method, dir(name));
    return dir(name);
  };
  dir('control/control', 'Package: demo\nVersion: 1.0\nArchitecture: all\nMaintainer: Ann <ann@example.com>\nDescription: a demo\n');
  const control = pack(dir('control'), 'WriteTarGz', 'control.tar.gz');
  const xz = dir('data.tar.xz', run('xz', ['-0c', pack(trees.short, 'WriteTar', 'data.tar')]));
  for (const data of [pack(trees.short, 'WriteTarGz', 'data.tar.gz'), xz]) {
    must(newTar(), 'CreateDeb', control, data, dir('demo.deb'));
    assert.strictEqual(`${run('dpkg-deb', ['-f', dir('demo.deb'), 'Package'])}`, 'demo\n');
    assertExtracts(trees.short, (out) => run('dpkg-deb', ['-x', dir('demo.deb'), out]));
  }
  must(newTar(), 'CreateDeb', dir('odd', 'abc'), dir('even', 'de'), dir('demo.deb'));
  assert.strictEqual(`${run('ar', ['p', dir('demo.deb')])}`, '2.0\nabcde');
  assert.strictEqual(newTar().CreateDeb(control, dir('missing'), dir('none.deb')), false);
  assert.ok(!fs.existsSync(dir('none.deb')));
});
