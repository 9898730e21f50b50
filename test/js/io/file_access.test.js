'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const files = new tolvane.FileAccess();
const content = (name) => fs.readFileSync(dir(name), 'latin1');

test('paths mean the same files as in fs', () => {
  const names = ['a\\b', 'a ', ' a', '12:30', 'a?*', 'NUL', 'ü😀', '..\\x'];
  must(files, 'DirEnsureExists', dir('odd\\dir/sub'));
  for (const name of names) must(files, 'WriteEntireTextFile', dir(`odd\\dir/${name}`), name, 'utf-8', false);
  assert.deepStrictEqual(fs.readdirSync(dir('odd\\dir')).sort(), [...names, 'sub'].sort());
  for (const name of names) assert.strictEqual(files.ReadEntireTextFile(dir(`odd\\dir/${name}`), 'utf-8'), name);
  for (const up of ['sub/..', 'sub/.', 'sub/../']) assert.strictEqual(files.TreeDelete(`${dir('odd\\dir')}/${up}`), false);
  assert.ok(fs.existsSync(dir('odd\\dir/sub')));
  must(files, 'TreeDelete', dir('odd\\dir'));
  must(files, 'SetCurrentDir', dir());
  must(files, 'DirAutoCreate', 'x\\y\\z.txt');
  must(files, 'SetCurrentDir', __dirname);
  assert.deepStrictEqual([fs.readdirSync(dir()), fs.readdirSync(dir('x'))], [['x'], ['y']]);
});

test('the open file', () => {
  const bytes = new tolvane.BinData();
  bytes.AppendString('0123456789', 'utf-8');
  must(files, 'OpenForAppend', dir('open', 'ab'));
  must(files, 'AppendText', 'é', 'iso-8859-1');
  must(files, 'AppendUnicodeBOM');
  must(files, 'FileWriteBd', bytes, 5, 99);
  must(files, 'FileSeek', 1, 0);
  must(files, 'FileWrite', Buffer.from('B'));
  assert.strictEqual(content('open'), 'aBé\xff\xfe56789');
  assert.deepStrictEqual([files.GetNumBlocks(4), String(files.ReadBlock(2, 4)), files.EndOfFile], [3, '89', false]);
  assert.match((files.ReadBlock(3, 4), files.LastErrorText), /Position beyond end of file/);
  files.FileSeek(7, 0);
  assert.deepStrictEqual([String(files.FileRead(-1)), files.EndOfFile], ['789', true]);
  for (const [offset, origin, next] of [[-2, 1, '8'], [-3, 2, '7'], [-99, 2, '8'], [-1, 0, '9']]) {
    assert.strictEqual(files.FileSeek(offset, origin), offset > -99 && origin > 0);
    assert.strictEqual(String(files.FileRead(1)), next);
  }
  files.FileClose();
  assert.deepStrictEqual([files.FileRead(1).length, files.LastMethodSuccess, files.AppendBd(bytes)], [0, false, false]);
});

test('several writers of one log add to its end, also after somebody has emptied it', () => {
  const writers = [new tolvane.FileAccess(), new tolvane.FileAccess()];
  const add = (texts) => texts.forEach((text, i) => must(writers[i % 2], 'FileWrite', Buffer.from(text)));
  for (const writer of writers) must(writer, 'OpenForAppend', dir('log'));
  add(['a1', 'b', 'a2', 'b2']);
  assert.strictEqual(content('log'), 'a1ba2b2');
  fs.truncateSync(dir('log'));
  add(['a3', 'b3']);
  assert.strictEqual(content('log'), 'a3b3');
  writers.forEach((writer) => writer.FileClose());
});

test('a file in parts', () => {
  const split = (size) => must(files, 'SplitFile', dir('whole', '0123456789'), 'part', 'dat', size, dir());
  split(1);
  split(3);
  must(files, 'ReassembleFile', dir(), 'part', 'dat', dir('again'));
  assert.strictEqual(content('again'), '0123456789', 'without the parts of before');
  fs.rmSync(dir('part3.dat'));
  assert.ok(!files.ReassembleFile(dir(), 'part', 'dat', dir('again')) && /part is missing/.test(files.LastErrorText));
  assert.strictEqual(content('again'), '0123456789');
});

test('the words of FileOpen', () => {
  const [READ, WRITE] = [0x80000000, 0x40000000];
  const cases = [
    // there before, access, disposition, attributes: error, content after writing "x"
    [false, READ, 3, 0, 2, null],
    [true, WRITE, 1, 0, 3, 'old'],
    [true, WRITE, 2, 0, 0, 'x'],
    [true, WRITE, 3, 0, 0, 'xld'],
    [true, READ, 3, 0, 0, 'old'],
    [true, 4, 4, 0, 0, 'oldx'],
    [true, WRITE, 9, 0, 3, 'old'],
    [false, WRITE, 4, 0x04000000, 0, null],
  ];
  cases.forEach(([exists, access, disposition, attributes, ...expected], i) => {
    const file = dir(`word${i}`, exists ? 'old' : undefined);
    files.FileOpen(file, access, 3, disposition, attributes);
    files.AppendAnsi('x');
    files.FileClose();
    assert.deepStrictEqual([files.FileOpenError, fs.existsSync(file) ? content(`word${i}`) : null], expected, `${i}`);
  });
});

test('replacing respects characters', () => {
  const cases = [
    ['utf-8', 'aaa', 'aa', 'é', 1, '\xc3\xa9a'],
    ['utf-8', '\xff\xfe\x01a\x00\x01a\x00', 'a', 'b', 1, '\xff\xfe\x01a\x00\x01b\x00'],
    ['windows-1252', '\xef\xbb\xbfa', 'a', 'é', 1, '\xef\xbb\xbf\xc3\xa9'],
    ['shift_jis', '\x95\\\\\x95\x95\\', '\\', '/', 2, '\x95\\/\x95\x95/'],
    ['iso-2022-jp', '\x1b$B$3F|\x1b(B$3', '$3', 'x', 1, '\x1b$B$3F|\x1b(Bx'],
    ['iso-2022-jp', '\x1b$B$3F|K\\\x1b(B', '日', 'é', -1, '\x1b$B$3F|K\\\x1b(B'],
    ['utf-7', '+ZeVnLA-', '日', 'a', 1, 'a+Zyw-'],
    ['utf-8', 'abc', '', 'x', -1, 'abc'],
    ['utf-9', 'abc', 'a', 'x', -1, 'abc'],
  ];
  for (const [charset, before, find, replacement, ...expected] of cases) {
    const count = files.ReplaceStrings(dir('text', Buffer.from(before, 'latin1')), charset, find, replacement);
    assert.deepStrictEqual([count, content('text')], expected);
  }
});

test('parts are those of split, and join again', () => {
  const whole = dir('parts/whole', crypto.randomBytes(450000));
  must(files, 'SplitFile', whole, 'part', '.spl', 200000, dir('parts'));
  run('split', ['-b', '200000', '-a', '1', '--numeric-suffixes=1', whole, dir('parts/peer')]);
  for (const n of [1, 2, 3]) assert.ok(content(`parts/part${n}.spl`) === content(`parts/peer${n}`));
  must(files, 'ReassembleFile', dir('parts'), 'part', 'spl', dir('joined'));
  assert.strictEqual(files.ReassembleFile(dir('parts'), 'none', 'spl', dir('joined')), false);
  assert.strictEqual(files.ReassembleFile(dir('parts'), 'part', 'spl', dir('parts/part2.spl')), false);
  assert.strictEqual(files.FileContentsEqual(whole, dir('joined')), true);
  assert.strictEqual(files.FileContentsEqual(dir('parts/part1.spl'), dir('parts/part2.spl')), false);
  const version = fs.readFileSync('/proc/version');  // a file that tells no size
  assert.strictEqual(files.FileContentsEqual('/proc/version', dir('version', version)), true);
  must(files, 'SplitFile', '/proc/version', 'v', 'spl', 9, dir('parts'));
  assert.strictEqual(content('parts/v2.spl'), version.toString('latin1', 9, 18));
});

test('copies and moves lose nothing', () => {
  const [source, target] = [dir('source', 'new'), dir('target', 'precious')];
  fs.linkSync(source, dir('twin'));
  assert.strictEqual(files.FileCopy(source, dir('twin'), false), false);
  assert.strictEqual(files.FileRename(source, target), false);
  files.OpenForRead(target);
  assert.strictEqual(files.FileCopy(source, target, false), false);
  files.FileClose();
  assert.strictEqual(content('source') + content('target'), 'newprecious');
  must(files, 'FileCopy', source, target, false);
  const elsewhere = `/dev/shm/${path.basename(dir())}`;
  const owner = process.getuid() || 1234; // only root can give a file away
  fs.chownSync(target, owner, -1);
  must(files, 'FileRename', target, elsewhere);
  must(files, 'FileRename', elsewhere, dir('back'));
  assert.deepStrictEqual([content('back'), fs.existsSync(target), fs.existsSync(elsewhere)], ['new', false, false]);
  assert.strictEqual(fs.statSync(dir('back')).uid, owner);
});

test('without room the old content stays', () => {
  const [large, target] = [dir('large', Buffer.alloc(1e5)), dir('target', 'precious')];
  const script = `const files = new (require(${JSON.stringify(path.join(__dirname, '../../..'))}).FileAccess)();
    const [, large, target] = process.argv;
    console.log([files.FileCopy(large, target, false), files.FileCopy(large, target + '2', false),
      files.WriteEntireFile(target, Buffer.alloc(1e5)), files.ReplaceStrings(target, 'utf-8', 'p', 'x'.repeat(1e5)),
      /too large/.test(files.LastErrorText)].join())`;
  const answers = run('prlimit', ['--fsize=5000', 'env', `LD_PRELOAD=${process.env.LD_PRELOAD || ''}`, process.execPath, '-e', script, large, target]);
  assert.deepStrictEqual([String(answers), content('target'), fs.existsSync(target + '2')], ['false,false,false,-1,true\n', 'precious', false]);
});

test('an edited file keeps its permissions and its links of both kinds', () => {
  const file = dir('edited/file', 'one');
  fs.chmodSync(file, 0o640);
  fs.symlinkSync(file, dir('edited/soft'));
  assert.strictEqual(files.ReplaceStrings(dir('edited/soft'), 'utf-8', 'one', 'second'), 1);
  fs.linkSync(file, dir('edited/hard'));
  assert.strictEqual(files.ReplaceStrings(file, 'utf-8', 'second', 'last'), 1);
  const names = fs.readdirSync(dir('edited'));
  assert.deepStrictEqual([...names.map((name) => content(`edited/${name}`)), fs.statSync(file).mode & 0o777], ['last', 'last', 'last', 0o640]);
});

test('kinds, links, shortcuts and times', () => {
  const file = dir('kinds/file', '');
  must(files, 'SymlinkCreate', file, dir('kinds/link'));
  fs.copyFileSync(path.join(__dirname, '../../../fuzz/inputs/shortcut/relative'), dir('kinds/short.lnk'));
  dir('kinds/cut.lnk', fs.readFileSync(dir('kinds/short.lnk')).subarray(0, 95));
  const types = ['none', 'file', '', 'link', 'short', 'cut.lnk'].map((name) => files.FileType(dir(`kinds/${name}`)));
  assert.deepStrictEqual([...types, files.FileType('/dev/null')], [0, 1, 2, 3, 4, 1, 99]);
  const targets = ['link', 'short.lnk', 'file'].map((name) => files.SymlinkTarget(dir(`kinds/${name}`)));
  assert.deepStrictEqual(targets, [fs.realpathSync(file), 'C:\\a\\b.txt', null]);

  const time = new tolvane.QxDateTime();
  time.SetFromUnixTime(false, 1e9);
  files.SetFileTimes(file, time, time, new tolvane.QxDateTime());
  assert.deepStrictEqual([fs.statSync(file).atimeMs, files.GetFileTime(file, 1).DiffSeconds(time)], [1e12, 0]);
  assert.strictEqual(files.GetLastModified(file).GetAsUnixTime(false) * 1000, fs.statSync(file).mtimeMs);
});

test('paths as text', () => {
  const parts = (name) => ['DirectoryName', 'FileName', 'FileNameWithoutExtension', 'Extension'].map((part) => files[`Get${part}`](name));
  assert.deepStrictEqual(parts('/x.y/a.tar.gz'), ['/x.y/', 'a.tar.gz', 'a.tar', '.gz']);
  assert.deepStrictEqual(parts('c:\\d\\README'), ['c:\\d\\', 'README', 'README', 'README']);
  assert.deepStrictEqual([files.GenBlockId(7, 3, 'base64'), files.GenBlockId(12, 1, 'hex')], ['MDA3', null]);
});

test('bad input gives a reason', () => {
  run('mkfifo', [dir('pipe')]);
  fs.truncateSync(dir('huge', ''), 5e9);
  const cases = [
    ['ReadEntireFile', [dir('missing')], /No such file/],
    ['ReadEntireFile', [dir()], /Is a directory/],
    ['ReadEntireFile', [dir('huge')], /too large[^]*5000000000/],
    ['FileSize', [dir('huge')], /does not fit/],
    ['FileSize', [dir()], /directory, not a file/],
    ['FileCopy', ['/dev/zero', dir('zeros'), false], /a device/],
    ['SplitFile', [dir('pipe'), 'p', 'x', 1, dir()], /a pipe/],
    ['SplitFile', [dir('huge'), 'p', 'x', 0, dir()], /at least 1/],
    ['WriteEntireFile', ['/dev/full', Buffer.from('x')], /No space left/],
    ['DirEnsureExists', [dir('huge/below')], /File exists/],
  ];
  for (const [method, args, reason] of cases) {
    files[method](...args);
    assert.strictEqual(files.LastMethodSuccess, false, method);
    assert.match(files.LastErrorText, reason);
  }
});
