'use strict';
// The class Tar as a script sees it, with archives that are made here block by block.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const zlib = require('node:zlib');
const { tolvane, scratch, must } = require('../../support');

const newTar = (settings = {}) => Object.assign(new tolvane.Tar(), settings);
const END = Buffer.alloc(1024);

function entry(name, data = '', { type = '0', link = '', size, time = '' } = {}) {
  const [header, content] = [Buffer.alloc(512), Buffer.from(data)];
  Buffer.from(name).copy(header);
  Buffer.from(size ?? content.length.toString(8)).copy(header, 124);
  Buffer.from(time).copy(header, 136);
  header.write(`${' '.repeat(8)}${type}${link}`, 148);
  header.write(header.reduce((sum, byte) => sum + byte).toString(8).padStart(7, '0'), 148);
  return Buffer.concat([header, content, Buffer.alloc(-content.length & 511)]);
}
const pax = (records) => entry('pax', records, { type: 'x' });
const archive = (...entries) => Buffer.concat([...entries, END]);

function filesIn(folder) {
  const names = fs.existsSync(folder) ? fs.readdirSync(folder, { recursive: true }) : [];
  const files = names.filter((name) => !fs.statSync(`${folder}/${name}`).isDirectory());
  return Object.fromEntries(files.map((name) => [name, fs.readFileSync(`${folder}/${name}`, 'utf8')]));
}

test('both readers extract the same, and nothing outside the folder', () => {
  const three = [entry('readme.txt', '1'), entry('d/README.TXT', '2'), entry('d/Thumbs.db', '3')];
  const hostile = ['../x', 'a/../../x', '..', '..\\x', 'a/../x', '/abs', 'C:\\w\\y'].map((name) => entry(name, '!'));
  const link = (name, to) => entry(name, '', { type: '1', link: to });
  const symlink = (name, to) => entry(name, '', { type: '2', link: to });
  const huge = Buffer.from('800000007fffffffffffffff', 'hex');
  const damaged = entry('b', '2').fill('c', 0, 1);
  // entries, settings, files, count or what the log says
  const cases = [
    [three, { MustMatch: 'readme.txt' }, { 'readme.txt': '1', 'd/README.TXT': '2' }, 2],
    [three, { MustMatch: '*.txt', UntarCaseSensitive: true }, { 'readme.txt': '1' }, 1],
    [three, { MustNotMatch: 'thumbs.db', UntarDiscardPaths: true }, { 'readme.txt': '1', 'README.TXT': '2' }, 2],
    [three, { MustMatch: 'd\\*' }, { 'd/README.TXT': '2', 'd/Thumbs.db': '3' }, 2],
    [three, { SuppressOutput: true }, {}, 3],
    [[entry('A:take', 'a'), entry('B:take', 'b'), entry('d\\x', 'd')], {}, { 'A:take': 'a', 'B:take': 'b', 'd\\x': 'd' }, 3], // no drives
    [hostile, {}, { abs: '!', 'w/y': '!' }, 2],
    [hostile, { NoAbsolutePaths: false }, { abs: '!', 'w/y': '!' }, 2],
    [hostile, { UntarDiscardPaths: true }, { x: '!', x_2: '!', x_3: '!', abs: '!', y: '!' }, 5],
    [[pax('13 path=../x\n'), entry('a', '!'), entry('L', '../x', { type: 'L' }), entry('a', '!')], {}, {}, 0],
    [[entry('./', '', { type: '5' }), entry('old/', '', { type: '\0' }), entry('old/a/'), entry('old/a/b', '1')], {}, { 'old/a/b': '1' }, 4],
    [[entry('d', '', { type: '5', size: '2000' }), entry('s', '', { type: '2', link: 'a', size: '1' }), entry('a', '1')], {}, { a: '1', s: '1' }, 3],
    [[entry(`a${'\0'.repeat(344)}junk`, '1')], {}, { a: '1' }, 1],
    [[entry('pax', '11 path=bc\n', { type: 'X' }), entry('a', '1')], {}, { bc: '1' }, 1], // of Solaris
    [[symlink('s', '..'), entry('s/x', '!')], {}, { 's/x': '!' }, 1],
    [[symlink('d/1', '../2'), link('d/0', 'd/1'), entry('2', 'b'), symlink('3', 'd/1')], {}, { 2: 'b', 'd/0': 'b', 'd/1': 'b', 3: 'b' }, 4],
    [[symlink('a', 'b'), symlink('b', 'a'), symlink('c', '/etc/passwd'), symlink('e', '../x.tgz'), entry('f', '1')], {}, { f: '1' }, 1],
    [[symlink('d/a', '../x/f'), entry('a', 'later'), symlink('a', 'x/f'), entry('x/f', '1')], { UntarDiscardPaths: true }, { a: 'later', f: '1' }, 2],
    [[entry('b/x', 'b'), entry('a/x', 'a'), link('a/y', './a/x'), symlink('a/z', 'x')], { UntarDiscardPaths: true }, { x: 'b', x_2: 'a', y: 'a', z: 'a' }, 4],
    [[entry('a', '1'), entry('b', '2'), symlink('a', 'b'), entry('b', '3'), symlink('c', 'a')], {}, { a: '3', b: '3', c: '3' }, 5], // appended to
    [[entry('a', '1'), symlink('b', 'a'), entry('a/', '', { type: '5' }), entry('a/x', '2'), entry('b', '3'), symlink('c', 'b')], {}, { 'a/x': '2', b: '3', c: '3' }, 5],
    [[entry('a', '', { type: '5' }), entry('a', '1'), symlink('a', '/x')], {}, {}, 2],
    [[entry('a', '1'), link('b', './a'), link('a', 'a')], {}, { a: '1', b: '1' }, 3],
    [[link('b', '../x.tgz'), link('c', '/etc/passwd'), entry('a', '1')], {}, { a: '1' }, /not extracted/],
    [[entry('d', '', { type: 'V' }), entry('d/', '', { type: '5' }), entry('d/a', '1')], {}, { 'd/a': '1' }, 2], // a label
    [[entry('a', 'the end of it', { type: 'M' }), entry('b', '1')], {}, { b: '1' }, /another volume/],
    [[pax('12 path=a\nb\n99 size=3\n'), entry('x', 'abc', { size: '0' })], {}, { 'a\nb': 'abc' }, 1],
    [[entry(Buffer.from('955c2f61', 'hex'), '1'), pax('11 path=é\n'), entry('e', '2')], { Charset: 'shift_jis' }, { '表/a': '1', é: '2' }, 2],
    [[pax('11 size=-1\n'), entry('a')], {}, {}, /Failed to parse PAX/],
    [[entry('a', '1'), entry('a/b', '2'), entry('a/d', '', { type: '5' }), entry('c', '3')], {}, { a: '1', c: '3' }, /numEntriesNotExtracted: 2/],
    [[pax('x'.repeat(100001)), entry('a')], {}, {}, /Invalid size in PAX/],
    [[entry('a', '', { size: huge })], {}, {}, /likely garbage/],
    [[entry('a', '1'), damaged], {}, { a: '1' }, /checksum/],
    [[Buffer.alloc(512, 'PK\x03\x04')], {}, {}, /This is a .zip archive/],
  ];
  const dir = scratch();
  cases.forEach(([entries, settings, files, outcome], i) => {
    const bytes = archive(...entries);
    const fails = outcome instanceof RegExp;
    for (const [method, input, result] of [
      ['UntarFromMemory', bytes, fails ? -1 : outcome],
      ['UntarGz', dir('x.tgz', zlib.gzipSync(bytes)), !fails],
    ]) {
      const tar = newTar({ UntarFromDir: dir(`${i}${method}/in`), ...settings });
      assert.strictEqual(tar[method](input), result, `${i} ${tar.LastErrorText}`);
      if (fails) assert.match(tar.LastErrorText, outcome);
      const expected = Object.entries(files).map(([name, text]) => [`in/${name}`, text]);
      assert.deepStrictEqual(filesIn(dir(`${i}${method}`)), Object.fromEntries(expected), `${i} ${method}`);
    }
  });
  const tar = newTar({ UntarFromDir: dir('log') });
  must(tar, 'UntarFromMemory', archive(...hostile));
  assert.match(tar.LastErrorText, /leads out of the folder[^]*entry: a\/\.\.\/x[^]*numEntriesLeftOut: 5/);
});

test('only a stream may lack its end, and only between entries', () => {
  const dir = scratch();
  const bytes = archive(entry('a', 'x'.repeat(513)), entry('b', 'y'));
  const tar = newTar({ UntarFromDir: dir('out') });
  for (const [length, whole, stream] of [[600, false, false], [1536, false, true], [1600, false, true], [2048, false, false], [2560, false, true], [3072, true, true]]) {
    const cut = bytes.subarray(0, length);
    assert.strictEqual(tar.VerifyTar(dir('x.tar', cut)), whole, `${length}`);
    assert.strictEqual(tar.Untar(dir('x.tar')), whole ? 2 : -1);
    assert.strictEqual(tar.LastMethodSuccess, whole);
    assert.strictEqual(tar.ListXml(dir('x.tar')) !== null, whole);
    assert.strictEqual(tar.UntarGz(dir('x.tgz', zlib.gzipSync(cut))), stream, `${length}`);
  }
});

test('gzip members of any size are joined, and their trailers compared', () => {
  const dir = scratch();
  const bytes = archive(pax('12 path=one\n'), entry('a', 'x'.repeat(513)), entry('b', 'y'));
  const members = Buffer.concat([...bytes].map((byte) => zlib.gzipSync(Buffer.of(byte))));
  const gzip = new tolvane.Gzip();
  must(gzip, 'UnTarGz', dir('x.tgz', members), dir('out'), true);
  assert.deepStrictEqual(filesIn(dir('out')), { one: 'x'.repeat(513), b: 'y' });
  members[members.length - 5] ^= 1;
  for (const bad of [members, members.subarray(0, -1), bytes]) assert.strictEqual(gzip.UnTarGz(dir('x.tgz', bad), dir('out'), true), false);
  assert.match(gzip.LastErrorText, /\(unTarGz\) Invalid GZip ID/);
  assert.strictEqual(new tolvane.UnixCompress().UnTarZ(dir('x.tgz', members), dir('out'), true), false);
  for (const [packed, method] of [[members, 'UntarGz'], [zlib.gzipSync(END), 'UntarGz'], [Buffer.from('BZh9'), 'UntarBz2']]) {
    const tar = newTar();
    assert.strictEqual(tar.Untar(dir('x.tgz', packed)), -1);
    assert.ok(tar.LastErrorText.includes(`: ${method} extracts it`), tar.LastErrorText);
  }
});

test('what lies in the folder already is not destroyed', () => {
  const dir = scratch();
  fs.symlinkSync(dir('lib.so.1', 'old'), dir('lib.so'));
  fs.linkSync(dir('lib.so.1'), dir('twin'));
  const links = [entry('lib.so', '', { type: '2', link: 'lib.so.1' }), entry('twin', '', { type: '1', link: 'lib.so.1' })];
  const bytes = archive(entry('lib.so.1', 'new'), ...links, entry('x.tar', '!'));
  assert.strictEqual(newTar({ UntarFromDir: dir() }).Untar(dir('x.tar', bytes)), -1);
  assert.deepStrictEqual(filesIn(dir()), { 'lib.so.1': 'new', 'lib.so': 'new', twin: 'new', 'x.tar': `${bytes}` });
});

test('hard links neither fill the disk nor copy what was put in the place of their file', () => {
  const dir = scratch();
  const link = (name) => entry(name, '', { type: '1', link: 'a' });
  const tar = newTar({ UntarFromDir: dir('many') });
  const withLinks = (n) => archive(entry('a', Buffer.alloc(4097)), ...Array(n).fill(link('b')));
  assert.strictEqual(tar.UntarFromMemory(withLinks(1001)), -1);
  assert.match(tar.LastErrorText, /out of all proportion[^]*numEntriesNotExtracted: 1\b/);

  // The first file is written by the time the second one moves the percentage past a half.
  const swapping = newTar({ UntarFromDir: dir('race') });
  swapping.PercentDone = (percent) => {
    if (percent < 50) return;
    fs.rmSync(dir('race/a'));
    fs.symlinkSync(dir('secret'), dir('race/a'));
  };
  dir('secret', 'secret');
  assert.strictEqual(swapping.Untar(dir('x.tar', archive(entry('a', '1'), entry('large', Buffer.alloc(2e6)), link('b')))), -1);
  assert.deepStrictEqual(fs.readdirSync(dir('race')), ['a', 'large']);
});

test('counting, searching and listing', () => {
  const dir = scratch();
  const long = `${'d/'.repeat(60)}<a&b>.txt`;
  const bytes = archive(entry('d', '', { type: '5' }), entry('L', `${long}\0`, { type: 'L' }), entry('short', '1'), entry('z', '2'), entry('y', '', { type: '1', link: 'z' }), entry('x', '', { type: '2', link: 'y' }));
  const tar = newTar({ UntarFromDir: dir('out'), UntarMaxCount: 2, CaptureXmlListing: true });
  const names = (xml) => [...xml.matchAll(/<filename>(.*)</g)].map((match) => match[1]);
  const escaped = long.replace('<a&b>', '&lt;a&amp;b&gt;');
  assert.strictEqual(tar.UntarFromMemory(bytes), 2);
  assert.deepStrictEqual(names(tar.XmlListing), ['d', escaped]);
  must(tar, 'UntarGz', dir('x.tgz', zlib.gzipSync(bytes)));
  assert.deepStrictEqual(names(tar.XmlListing), ['d', 'L', escaped, 'z', 'y', 'x']);
  const xml = must(tar, 'ListXml', dir('x.tar', bytes));
  assert.deepStrictEqual(names(xml), ['d', 'L', 'short', 'z', 'y', 'x']);
  assert.ok(xml.includes(`\t\t<longFilename>${escaped}</longFilename>\r\n\t</entry>\r\n`) && xml.endsWith('</tar>\r\n'));

  for (const [pattern, content] of [['', '1'], ['*.TXT', '1'], ['z', '2'], ['y', '2'], ['x', '2']])
    assert.strictEqual(`${must(tar, 'UntarFirstMatchingToMemory', bytes, pattern)}`, content);
  tar.MustNotMatch = 'z';
  tar.UntarFirstMatchingToMemory(bytes, 'z');
  assert.strictEqual(tar.LastMethodSuccess, false);
});

test('writing: names, order, events and failures', () => {
  const dir = scratch();
  const foreign = newTar({ UserName: 'ü'.repeat(20) });
  must(foreign, 'AddFile', __filename);
  must(foreign, 'WriteTar', dir('foreign.tar'));
  assert.strictEqual(fs.readFileSync(dir('foreign.tar')).toString('utf8', 265, 297).replace(/\0*$/, ''), 'ü'.repeat(15));

  const empty = newTar({ WriteFormat: ' POSIX\n' });
  assert.strictEqual(empty.WriteFormat, 'pax');
  must(empty, 'WriteTarGz', dir('empty.tgz'));
  assert.strictEqual(fs.readFileSync(dir('empty.tgz')).toString('hex', 0, 10), '1f8b0800000000000203');
  assert.deepStrictEqual(zlib.gunzipSync(fs.readFileSync(dir('empty.tgz'))), END);

  // Where a disk is not there, the last good backup stays.
  fs.mkdirSync(dir('unmounted'));
  for (const name of ['unmounted', 'missing']) {
    const backup = newTar({});
    backup.AddDirRoot(dir(name));
    assert.strictEqual(backup.WriteTar(dir('backup.tar', 'yesterday')), false);
    assert.strictEqual(fs.readFileSync(dir('backup.tar'), 'utf8'), 'yesterday');
  }

  const own = newTar({});
  own.AddFile(dir('backup.tar'));
  assert.strictEqual(own.WriteTar(dir('backup.tar')), false);
  assert.strictEqual(fs.readFileSync(dir('backup.tar'), 'utf8'), 'yesterday');

  const [seen, percents] = [[], []];
  const tar = newTar({ DirPrefix: 'top//', MustNotMatch: '*.tmp' });
  tar.ProgressInfo = (name, value) => name === 'pathInTar' && seen.push(value);
  tar.PercentDone = (percent) => void percents.push(percent);
  for (const name of ['in/sub/b', 'in/x.tmp']) dir(name, 'b'.repeat(600e3));
  for (let i = 0; i < 2; i++) must(tar, 'AddDirRoot2', 'p', dir('in'));
  tar.AddFile(dir('in/a', 'a'));
  tar.AddFile2(dir('in/a'), 'other\\name');
  tar.AddFile2(dir('in/a'), 'folder/');
  assert.strictEqual(tar.AddDirRoot(dir('in/a')), false);
  assert.deepStrictEqual([tar.NumDirRoots, tar.GetDirRoot(0), tar.GetDirRoot(2)], [2, dir('in'), null]);
  must(tar, 'WriteTar', dir('in/self.tar', 'old'));
  assert.deepStrictEqual(seen, ['top/a', 'other/name', 'folder/a', 'top/p/a', 'top/p/sub', 'top/p/sub/b']);
  assert.ok(percents.length > 2 && percents.at(-1) === 100, `${percents}`);

  tar.PercentDone = () => true;
  tar.UntarFromDir = dir('out');
  for (const method of ['WriteTar', 'WriteTarGz', 'WriteTarBz2'])
    for (const target of [dir('kept/old', 'old'), dir('kept/new')]) assert.strictEqual(tar[method](target), false);
  assert.deepStrictEqual(filesIn(dir('kept')), { old: 'old' });
  assert.strictEqual(tar.Untar(dir('in/self.tar')), -1);

  for (const [name, pathInTar, target, why] of [
    ['in/a', '', dir('x.tar'), /pathInTar is empty/],
    ['missing', 'a', dir('x.tar'), /Failed to write file to output/],
    ['in/a', `d/${'n'.repeat(101)}`, dir('x.tar'), /filePathTooLong/],
    ['in/a', 'a', '/dev/full', /No space/],
  ]) {
    const failing = newTar({ WriteFormat: 'ustar' });
    failing.AddFile2(dir(name), pathInTar);
    assert.strictEqual(failing.WriteTar(target), false);
    assert.match(failing.LastErrorText, why);
  }
});

test('a file that changes while it is written keeps the size in its header', () => {
  const dir = scratch();
  const tar = newTar({ UntarFromDir: dir('out') });
  tar.AddFile(dir('grows', 'abc'));
  tar.AddFile(dir('shrinks', 'abc'));
  tar.ProgressInfo = (_, name) => dir(name, name === 'grows' ? 'abcdef' : 'a');
  must(tar, 'WriteTar', dir('x.tar'));
  tar.ProgressInfo = () => {};
  assert.strictEqual(tar.Untar(dir('x.tar')), 2);
  assert.deepStrictEqual(filesIn(dir('out')), { grows: 'abc', shrinks: 'a\0\0' });
});

test('a time before 1970 in any form', () => {
  const dir = scratch();
  const base256 = Buffer.from('fffffffffffffffffffeae80', 'hex').toString('latin1');
  for (const time of ['-0000250600', '0000-250600 ', base256]) {
    const bytes = archive(entry('a', '1', { time: Buffer.from(time, 'latin1') }));
    assert.strictEqual(newTar({ UntarFromDir: dir() }).UntarFromMemory(bytes), 1);
    assert.strictEqual(fs.statSync(dir('a')).mtimeMs, -86400e3);
  }
});

test('files keep their rights, as far as the umask lets them', () => {
  const dir = scratch();
  const modes = { key: 0o600, 'run.sh': 0o644, tool: 0o755, 'set': 0o4755 };
  for (const [name, mode] of Object.entries(modes)) fs.chmodSync(dir(`rights/${name}`, 'x'), mode);
  fs.chmodSync(dir('rights'), 0o700);
  const packed = newTar();
  must(packed, 'AddDirRoot', dir('rights'));
  must(packed, 'WriteTar', dir('rights.tar'));
  dir('unpacked/tool', 'old');
  must(newTar({ UntarFromDir: dir('unpacked') }), 'Untar', dir('rights.tar'));
  const modeOf = (name) => (fs.statSync(dir(`unpacked/${name}`)).mode & 0o7777).toString(8);
  assert.deepStrictEqual(Object.keys(modes).map(modeOf), ['600', '755', '755', '755']);

  packed.FileMode = 0o644; // the same as at first, but chosen
  must(packed, 'WriteTar', dir('rights.tar'));
  must(newTar({ UntarFromDir: dir('unpacked') }), 'Untar', dir('rights.tar'));
  assert.strictEqual(modeOf('key'), '644');
});
