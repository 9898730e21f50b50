'use strict';
const assert = require('node:assert');
const { execFile } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const zlib = require('node:zlib');
const { tolvane, scratch, must, run } = require('../../support');

const dir = scratch();
const make = (settings = {}) => Object.assign(new tolvane.Zip(), settings);
const list = (zip) => Array.from({ length: zip.NumEntries }, (_, i) => zip.GetEntryByIndex(i));
const names = (zip) => list(zip).map((entry) => entry.FileName);
const textOf = (zip, name) => must(must(zip, 'GetEntryByName', name), 'UnzipToString', 0, 'utf-8');
const filesBelow = (folder) =>
  fs
    .readdirSync(folder, { recursive: true })
    .filter((name) => fs.statSync(path.join(folder, name)).isFile())
    .sort();

function holding(contents, settings) {
  const zip = make(settings);
  for (const [name, content] of Object.entries(contents)) must(zip, 'AppendData', name, Buffer.from(content));
  return zip;
}
const bytesOf = (contents, settings) => must(holding(contents, settings), 'WriteToMemory');
function opened(bytes, settings) {
  const zip = make(settings);
  must(zip, typeof bytes === 'string' ? 'OpenZip' : 'OpenFromMemory', bytes);
  return zip;
}
function fails(object, method, args, message) {
  const result = object[method](...args);
  assert.ok(result === -1 || !object.LastMethodSuccess, `${method} succeeded`);
  assert.match(object.LastErrorText, message);
}

test('entries are made from every form of data, and found again', () => {
  const zip = make({ Comment: 'größer' });
  const deflated = zlib.deflateRawSync('packed');
  const bd = new tolvane.BinData();
  bd.AppendString('bd', 'utf-8');
  must(zip, 'AppendString', 'docs\\b.txt', 'é');
  must(zip, 'AppendString2', 'docs/a.txt', 'é', 'iso-8859-1');
  must(zip, 'AppendDataEncoded', 'readme.txt', 'hex', '6869');
  must(zip, 'AppendCompressed', 'src/main/x.c', deflated);
  must(zip, 'AppendBase64', 'a&b', deflated.toString('base64'));
  must(zip, 'AppendHex', 'hex', deflated.toString('hex'));
  must(zip, 'AppendBd', 'bd', bd);
  must(zip, 'InsertNew', 'empty', 0);
  assert.strictEqual(must(zip, 'AppendNewDir', 'void').EntryType, 4);
  fails(zip, 'AppendCompressed', ['cut', deflated.subarray(0, 3)], /ends too early/);
  fails(zip, 'AppendBase64', ['x', '*'], /Base64 data is invalid/);
  fails(zip, 'AppendString', ['reports/', 'text'], /holds no data/);

  must(zip, 'WriteBd', bd); // behind what it holds
  const again = make();
  must(again, 'OpenBd', bd);
  assert.deepStrictEqual(
    list(again).map((entry) => must(entry, 'Inflate').toString('latin1')),
    ['Ã©', 'é', 'hi', 'packed', 'packed', 'packed', 'bd', '', '']
  );
  assert.deepStrictEqual([again.Comment, again.NumEntries, again.FileCount], ['größer', 9, 8]);
  const odd = must(holding({ 'ctl\x01': '' }), 'GetDirectoryAsXML');
  assert.ok(odd.includes('<file>ctl\uFFFD</file>'), odd);
  assert.strictEqual(again.GetEntryByName('VOID\\').FileName, 'void/');
  assert.strictEqual(again.FirstMatchingEntry('*.TXT').NextMatchingEntry('r*').FileName, 'readme.txt');
  assert.strictEqual(again.GetEntryByID(again.GetEntryByIndex(5).EntryID).NextEntry().FileName, 'bd');
  again.CaseSensitive = true;
  fails(again, 'GetEntryByName', ['README.TXT'], /File not found/);
  fails(again, 'GetEntryByIndex', [-1], /Index out of range/);
  assert.strictEqual(zlib.inflateRawSync(Buffer.from(again.GetEntryByName('hex').CopyToBase64(), 'base64')) + '', 'packed');
  assert.strictEqual(
    again.GetDirectoryAsXML().replace(/>\s+</g, '><').replace(' />', '/>').trim(),
    '<?xml version="1.0" encoding="utf-8"?><zip_contents><dir name="docs"><file>a.txt</file><file>b.txt</file></dir>' +
      '<dir name="src"><dir name="main"><file>x.c</file></dir></dir><dir name="void"/><file>a&amp;b</file>' +
      '<file>bd</file><file>empty</file><file>hex</file><file>readme.txt</file></zip_contents>'
  );
});

test('a handle follows its entry through changes, until the entry is gone', () => {
  const zip = opened(bytesOf({ a: 'one\r\n', b: 'two' }));
  const [a, b] = list(zip);
  const id = a.EntryID;
  Object.assign(a, { Comment: 'noté', FileDateTimeStr: 'Tue, 04 May 2060 10:20:30 GMT' });
  a.FileDateTimeStr = 'soon';
  assert.ok(!a.LastMethodSuccess);
  assert.match(a.LastErrorText, /keeps its time/);
  must(a, 'AppendString', 'x', 'utf-8');
  for (let i = 0; i < 40; i++) must(a, 'AppendData', Buffer.from('\n'));
  assert.deepStrictEqual([a.EntryID, a.EntryType], [id, 2]);
  assert.strictEqual(a.UnzipToString(2, 'utf-8'), 'one\r\nx' + '\r\n'.repeat(40));
  assert.ok(zip.GetEntryByName('b'));
  b.FileName = 'c';
  assert.strictEqual(zip.GetEntryByName('b'), null);
  b.FileDateTimeStr = 'Mon, 01 Jan 1900 00:00:00 GMT';

  zip.FileName = dir('handles.zip');
  must(zip, 'WriteZip');
  assert.strictEqual(a.FileName, '');
  fails(a, 'Inflate', [], /in no archive/);
  const [a2, c] = list(zip);
  assert.deepStrictEqual([a2.Comment, Date.parse(a2.FileDateTimeStr)], ['noté', Date.parse('2060-05-04T10:20:30Z')]);
  assert.match(c.GetDt().GetAsTimestamp(true), /^1980-01-01T00:00:00/);
  const empty = must(holding({ empty: '' }), 'GetEntryByIndex', 0);
  for (const [entry, text] of [[c, 'two'], [empty, ''], [c, 'two']]) {
    const stream = Object.assign(new tolvane.Stream(), { SinkFile: dir('sink') }); // that nobody closes
    must(entry, 'UnzipToStream', stream);
    assert.strictEqual(fs.readFileSync(dir('sink'), 'utf8'), text);
    must(c, 'UnzipToStream', stream);
    assert.strictEqual(fs.readFileSync(dir('sink'), 'utf8'), `${text}two`);
  }
  must(zip, 'DeleteEntry', c);
  fails(zip, 'DeleteEntry', [c], /Nothing deleted/);
  assert.strictEqual(new tolvane.ZipEntry().NextEntry(), null);
});

test('the search by name follows renaming and deleting, and finds the first of equal names', () => {
  const zip = holding({ a: '1', b: '2', c: '3', d: '4' });
  const found = () => [...'abcdx'].map((name) => zip.GetEntryByName(name)?.UnzipToString(0, 'utf-8') ?? '-').join('');
  const [a, b, , d] = list(zip);
  zip.GetEntryByName('b').FileName = 'Ä';
  assert.ok(zip.GetEntryByName('ä'));
  zip.GetEntryByName('ä').FileName = 'D';
  assert.strictEqual(found(), '1-32-');
  d.FileName = 'a';
  zip.AppendString('x', '5');
  assert.strictEqual(found(), '1-325');
  must(zip, 'DeleteEntry', a);
  must(zip, 'DeleteEntry', b);
  assert.strictEqual(found(), '4-3-5');
});

test('paths on disk become names', () => {
  for (const name of ['docs/a.txt', 'docs/b.TMP', 'docs/.hidden', 'docs/Cache/c.txt', 'top']) dir(`tree/${name}`, name);
  const [root, docs] = [dir('tree'), dir('tree/docs')];
  const cases = [
    [{}, 'AppendFiles', ['docs/*.txt', false], ['docs/a.txt']],
    [{}, 'AppendFiles', ['../tree/./docs/*.txt', true], ['tree/docs/a.txt', 'tree/docs/Cache/c.txt']],
    [{ PathPrefix: 'pre' }, 'AppendFiles', ['docs/a.txt', false], ['pre/docs/a.txt']],
    [{ PathPrefix: 'pre/', DiscardPaths: true }, 'AppendFiles', ['docs/*.txt', true], ['pre/a.txt', 'pre/c.txt']],
    [{}, 'AppendFiles', [docs, true], ['.hidden', 'a.txt', 'b.TMP', 'Cache/', 'Cache/c.txt']],
    [{}, 'AppendFilesEx', [`${docs}/*`, false, true, false, false, true], ['a.txt', 'b.TMP'].map((n) => `${docs.slice(1)}/${n}`)],
    [{}, 'AppendOneFileOrDir', [docs, false], ['docs/']],
    [{}, 'AppendOneFileOrDir', [`${root}/top`, true], [`${root.slice(1)}/top`]],
  ];
  for (const [settings, method, args, expected] of cases) {
    const zip = make({ AppendFromDir: root, ...settings });
    must(zip, method, ...args);
    assert.deepStrictEqual(names(opened(must(zip, 'WriteToMemory'))), expected, `${method} ${args}`);
  }

  const flat = make({ DiscardPaths: true, PathPrefix: 'a.b/' });
  for (const name of ['twins/1/x', 'twins/2/x', 'twins/3/x']) must(flat, 'AppendFiles', dir(name, name), false);
  assert.deepStrictEqual(names(flat), ['a.b/x', 'a.b/x_2', 'a.b/x_3']);
  const folder = make();
  must(folder, 'AppendNewDir', 'void');
  const kept = opened(must(folder, 'WriteToMemory'), { DiscardPaths: true });
  assert.deepStrictEqual(names(opened(must(kept, 'WriteToMemory'))), ['void/']);

  const zip = make();
  const patterns = new tolvane.StringArray();
  patterns.Append('*.tmp');
  zip.SetExclusions(patterns);
  zip.ExcludeDir('c:/work/cache');
  must(zip, 'AppendFiles', root, true);
  assert.deepStrictEqual(names(zip), ['top', 'docs', 'docs/.hidden', 'docs/a.txt']);
  fails(zip, 'AppendFiles', [dir('none'), true], /not found/);
});

test('an archive leaves out itself and files that vanished, and takes files as they are when it is written', () => {
  const [gone, log] = [dir('self/gone', 'x'), dir('self/log', 'short')];
  const told = [];
  const zip = make({ FileName: dir('self/self.zip', 'old'), ProgressInfo: (...info) => told.push(info.join(' ')) });
  must(zip, 'AppendFiles', dir('self'), true);
  fs.rmSync(gone);
  fs.appendFileSync(log, ' no more');
  must(zip, 'WriteZip');
  assert.deepStrictEqual([names(zip), textOf(zip, 'log')], [['log'], 'short no more']);
  assert.ok(told.includes('fileNotFound gone') && told.includes('fileZipped log'), told);
});

test('extraction chooses by pattern, age and what is there', () => {
  const zip = opened(bytesOf({ 'docs/a.txt': 'a', 'b.bin': 'b' }));
  for (const pattern of ['*.TXT', 'docs\\*']) assert.strictEqual(zip.UnzipMatching(dir('m'), pattern, false), 1);
  assert.strictEqual(zip.UnzipNewer(dir('m')), 1);
  assert.strictEqual(zip.UnzipNewer(dir('m')), 0);
  fs.utimesSync(dir('m/b.bin'), 0, 0);
  assert.strictEqual(zip.UnzipNewer(dir('m')), 1);
  zip.OverwriteExisting = false;
  const kept = dir('flat/a.txt', 'mine');
  assert.strictEqual(zip.UnzipInto(dir('flat')), 1);
  assert.strictEqual(fs.readFileSync(kept, 'utf8'), 'mine');
  must(zip.FirstEntry(), 'ExtractInto', dir('flat'));
  assert.strictEqual(fs.readFileSync(kept, 'utf8'), 'a');
  zip.PercentDone = () => true;
  fails(zip, 'Unzip', [dir('aborted')], /Unzip aborted by application/);
  const own = dir('own/own.zip', bytesOf({ 'own.zip': 'x', b: 'b' }));
  fails(opened(own), 'Unzip', [dir('own')], /would replace the archive/);
  assert.deepStrictEqual([opened(own).NumEntries, fs.readFileSync(dir('own/b'), 'utf8')], [2, 'b']);
});

test('no name leads out of the folder', () => {
  const outside = ['../x', 'a/../../x', '..', '..\\x', 'a/..', '..\0/x', '../empty/', '/../x'];
  const inside = { '/abs': 'abs', 'C:\\drive': 'drive', 'a/../b': 'b', '//server/share/c': 'c' };
  // Written under a harmless name of the same length, since the writer tidies names.
  const named = (name, content) => {
    const stand = 'Q'.repeat(name.length);
    return opened(Buffer.from(bytesOf({ [stand]: content }).toString('latin1').replaceAll(stand, name), 'latin1'));
  };
  const target = dir('jail/cell');
  for (const name of outside) {
    fails(named(name, ''), 'Unzip', [target], /UnzipFailed/);
    named(name, '').UnzipInto(target);
  }
  for (const name in inside) assert.strictEqual(named(name, 'data').Unzip(target), 1, name);
  assert.deepStrictEqual(filesBelow(dir('jail')), [...Object.values(inside), 'x'].sort().map((name) => `cell/${name}`));
});

test('entries that lie about their size, their CRC or their place fail, and leave no file', () => {
  const good = bytesOf({ a: Buffer.alloc(2 << 20), b: 'b' });
  const first = good.indexOf('PK\x01\x02');
  const second = good.indexOf('PK\x01\x02', first + 1);
  const cases = [
    [/more data than/, (b) => [22, first + 24].forEach((at) => b.writeUInt32LE(1000, at))],
    [/more data than/, (b) => b.writeUInt32LE(1000, first + 24)], // what UncompressedLength shows
    [/less data than/, (b) => b.writeUInt32LE(0xfffffff0, first + 24)],
    [/CRC of the data/, (b) => b[first + 16]++],
    [/runs into another/, (b) => b[first + 20]++],
    [/runs into another/, (b) => b.writeUInt32LE(0, second + 42)],
    [/Unsupported compression method[^]*Imploding/, (b) => (b[first + 10] = 10)],
  ];
  for (const [message, damage] of cases) {
    const bytes = Buffer.from(good);
    damage(bytes);
    fails(opened(bytes), 'Unzip', [dir('lies')], message);
    assert.ok(!fs.existsSync(dir('lies/a')), message);
  }
  for (const [at, size] of [[first + 24, 2e6], [22, 3e6]]) { // it grew or shrank while it was written: one header has the old size
    const changed = Buffer.from(good);
    changed.writeUInt32LE(size, at);
    assert.strictEqual(must(opened(must(opened(changed), 'WriteToMemory')).FirstEntry(), 'Inflate').length, 2 << 20);
  }
  const odd = Buffer.from(good).fill(0, good.length - 14, good.length - 10); // it counts no entries
  odd[second + 38] |= 0x10; // and marks a file as a folder
  assert.strictEqual(textOf(opened(odd), 'b'), 'b');
  assert.strictEqual(opened(odd).Unzip(dir('odd')), 2);
  odd.writeUInt32LE(3e9, first + 24);
  assert.strictEqual(opened(odd).FirstEntry().UncompressedLength, -1);
  fails(make(), 'OpenFromMemory', [good.subarray(0, -1)], /Failed to find end-of-central/);
  const comment = 'PK\x05\x06 stands in this comment, and more behind it';
  assert.strictEqual(opened(bytesOf({ a: 'a' }, { Comment: comment })).Comment, comment);
});

test('passwords: right, wrong, missing, and data that was tampered with', () => {
  for (const settings of [{ PasswordProtect: true }, { Encryption: 4 }]) {
    const bytes = bytesOf({ empty: '', 'a.zip': 'secret text' }, { ...settings, EncryptPassword: 'pä' });
    assert.ok(!bytes.includes('secret'));
    const zip = opened(bytes, { DecryptPassword: 'pä' });
    assert.deepStrictEqual([zip.Encryption, zip.PasswordProtect], [settings.Encryption ?? 0, !settings.Encryption]);
    assert.ok(zip.VerifyPassword());
    assert.strictEqual(textOf(zip, 'a.zip'), 'secret text');
    assert.strictEqual(zip.IsPasswordProtected(dir('protected.zip', bytes)), !settings.Encryption);

    // One wrong password in 256 fits the header of the traditional encryption.
    for (let i = settings.Encryption ? 1999 : 0; i < 2000; i++) {
      zip.DecryptPassword = `wrong${i}`;
      assert.ok(!zip.VerifyPassword(), zip.DecryptPassword);
    }
    const there = dir('wrong/a.zip', 'mine');
    fails(zip, 'Unzip', [dir('wrong')], /password/i);
    assert.strictEqual(fs.readFileSync(there, 'utf8'), 'mine');

    bytes[bytes.indexOf('PK\x01\x02') - 11] ^= 1;
    fails(opened(bytes, { DecryptPassword: 'pä' }).GetEntryByName('a.zip'), 'Inflate', [], /mismatch|CRC/);
    fails(holding({ a: 'a' }, settings), 'WriteToMemory', [], /without a password/);
  }
  fails(holding({ a: 'a' }, { Encryption: 2, EncryptPassword: 'p' }), 'WriteToMemory', [], /cannot be written/);
});

test('what the script wants encrypted, or what was so, is not written in the clear', () => {
  const encrypted = (zip) => list(opened(must(zip, 'WriteToMemory'))).map((entry) => entry.EncryptionKeyLen);
  const plain = dir('plain.zip', bytesOf({ 'plain.png': 'as it is' }));
  const secret = dir('secret.zip', bytesOf({ secret: 'y' }, { Encryption: 4, EncryptKeyLength: 256, EncryptPassword: 'p' }));
  const joining = (settings, first, second) => {
    const zip = Object.assign(opened(first, { DecryptPassword: 'p' }), settings);
    must(zip, 'AppendZip', second);
    return zip;
  };
  assert.deepStrictEqual(encrypted(joining({ Encryption: 4 }, plain, secret)), [128, 256]);
  assert.deepStrictEqual(encrypted(joining({}, secret, plain)), [256, 0]);

  const mixed = joining({}, plain, secret);
  must(mixed.GetEntryByName('secret'), 'AppendString', 'z', 'utf-8');
  assert.deepStrictEqual(encrypted(mixed), [0, 256]);
  mixed.Encryption = 0;
  assert.deepStrictEqual(encrypted(mixed), [0, 0]);

  const locked = opened(bytesOf({ a: 'x', b: 'y' }, { PasswordProtect: true, EncryptPassword: 'p' }));
  must(locked, 'DeleteEntry', locked.FirstEntry()); // that needs no password
  assert.strictEqual(textOf(opened(must(locked, 'WriteToMemory'), { DecryptPassword: 'p' }), 'b'), 'y');
  const weak = opened(bytesOf({ secret: 'y' }, { PasswordProtect: true, EncryptPassword: 'p' }), { DecryptPassword: 'p' });
  weak.Encryption = 4;
  assert.deepStrictEqual(encrypted(weak), [128]);
  weak.DecryptPassword = 'other';
  fails(weak, 'WriteToMemory', [], /another password/);

  const damaged = Buffer.from(fs.readFileSync(plain, 'latin1').replace('as it is', 'as it us'), 'latin1');
  fails(Object.assign(opened(damaged), { Encryption: 4, EncryptPassword: 'p' }), 'WriteToMemory', [], /CRC of the data/);
});

test('a write that fails leaves the old archive and the entries as they were', () => {
  const old = bytesOf({ old: 'old' }, { Comment: 'kept' });
  const file = dir('whole/a.zip', old);
  const noise = crypto.randomBytes(600000);
  const unchanged = () => assert.ok(fs.readFileSync(file).equals(old) && filesBelow(dir('whole')).length === 1);
  const mishaps = [
    [/aborted/i, (zip) => (zip.PercentDone = (percent) => percent > 90)],
    [/Invalid compression method/, (zip) => (zip.AppendString('bad', 'x').CompressionMethod = 7)],
    [/too long/, (zip) => zip.AppendString('n'.repeat(65536), 'x')],
  ];
  for (const [message, arrange] of mishaps) {
    for (const [zip, method, args] of [[opened(file), 'WriteZip', []], [make(), 'QuickAppend', [file]]]) {
      zip.AppendData('noise', noise);
      arrange(zip);
      fails(zip, method, args, message);
      unchanged();
      assert.strictEqual(zip.WriteToMemory().length, 0);
      assert.ok(must(zip.GetEntryByName('noise'), 'Inflate').equals(noise));
    }
  }
  fails(opened(file), 'QuickAppend', [file], /appended to itself/);
  const program = dir('program', Buffer.concat([Buffer.from('code'), bytesOf({})]));
  fails(holding({ a: 'a' }), 'QuickAppend', [program], /would be lost/);

  // A disk that is full, in the form of a limit on the size of files.
  const script = `process.on('SIGXFSZ', () => {});
    const [zip, more] = [1, 2].map(() => new (require(${JSON.stringify(require.resolve('../../..'))}).Zip)());
    zip.OpenZip(process.argv[1]);
    for (const each of [zip, more]) each.AppendData('noise', require('crypto').randomBytes(600000));
    console.log(zip.WriteZip(), more.QuickAppend(process.argv[1]));`;
  const limited = ['-c', 'ulimit -f 100; exec "$@"', 'sh', process.execPath, '-e', script, file];
  if (!process.env.LD_PRELOAD) assert.strictEqual(run('sh', limited).toString(), 'false false\n');
  unchanged();

  // Under another name for the same file, and through a link that stays one.
  const zip = opened(file);
  fs.chmodSync(file, 0o640);
  fs.symlinkSync(file, (zip.FileName = dir('link.zip')));
  zip.AppendString('new', 'new');
  must(zip, 'WriteZipAndClose');
  assert.deepStrictEqual([textOf(opened(file), 'old'), opened(file).NumEntries], ['old', 2]);
  assert.strictEqual(fs.statSync(file).mode & 0o777, 0o640);

  // A second name of the file shows the new archive too, also when that was written elsewhere first.
  fs.linkSync(file, dir('second.zip'));
  const again = Object.assign(opened(file), { TempDir: path.dirname(dir('staging/kept', '')) });
  again.AppendString('third', 'third');
  must(again, 'WriteZip');
  assert.deepStrictEqual([textOf(again, 'new'), textOf(opened(dir('second.zip')), 'third')], ['new', 'third']);
  assert.deepStrictEqual(filesBelow(dir('staging')), ['kept']);
});

test('an archive that others have written over meanwhile is not replaced by a mixture', () => {
  const [ours, theirs] = ['1234', '5678'].map((text) => bytesOf({ a: text, b: 'same' }, { Encryption: 0 }));
  for (const [content, message] of [[theirs, /Another program has changed/], [ours.subarray(0, 60), /local file header/], [ours]]) {
    const zip = opened(dir('shared.zip', ours));
    fs.writeFileSync(dir('shared.zip'), content);
    fs.utimesSync(dir('shared.zip'), 1e9, 1e9);
    must(zip, 'AppendString', 'c', 'new');
    if (message) fails(zip, 'WriteZip', [], message);
    else must(zip, 'WriteZip');
    assert.strictEqual(fs.readFileSync(dir('shared.zip')).equals(content), !!message);
  }
  for (const add of [(file) => holding({ theirs: '' }).QuickAppend(file), (file) => holding({ theirs: '' }, { FileName: file }).WriteZip()]) {
    const zip = opened(dir('shared.zip', ours));
    assert.ok(add(dir('shared.zip')));
    must(zip, 'AppendString', 'c', 'new');
    fails(zip, 'WriteZip', [], /Another program has changed/);
    assert.ok(names(opened(dir('shared.zip'))).includes('theirs'));
  }
});

test('a task reads an entry while its archive is closed', async () => {
  const content = Buffer.alloc(8 << 20, 'text ');
  const zip = opened(dir('task.zip', bytesOf({ content })));
  const entry = zip.FirstEntry();
  const task = entry.InflateAsync();
  const done = new Promise((resolve) => task.Run(resolve));
  while (task.PercentDone === 0 && !task.Finished) await new Promise(setImmediate);
  zip.CloseZip();
  await done;
  assert.ok(task.GetResultBytes().equals(content));
});

test('ZipCrc', () => {
  const crc = new tolvane.ZipCrc();
  const check = -873187034;
  crc.BeginStream();
  crc.MoreData(Buffer.from('1234'));
  assert.strictEqual(crc.CalculateCrc(Buffer.from('123456789')), check);
  crc.MoreData(Buffer.from('56789'));
  assert.deepStrictEqual([crc.EndStream(), crc.FileCrc(dir('digits', '123456789'))], [check, check]);
  assert.strictEqual(crc.CrcString('é', 'utf-16le'), crc.CalculateCrc(Buffer.from('é', 'utf16le')));
  assert.deepStrictEqual([check, 3421780262, 255].map((n) => crc.ToHex(n)), ['CBF43926', 'CBF43926', '000000FF']);
  assert.strictEqual(crc.FileCrc(dir('none')), 0);
  assert.match(crc.LastErrorText, /Failed\./);
});

test('what could not be opened is not replaced', () => {
  const file = dir('damaged.zip', bytesOf({ a: 'x' }).subarray(0, -1));
  const before = fs.readFileSync(file);
  const attempts = {
    OpenZip: (zip) => zip.OpenZip(file),
    AppendZip: (zip) => zip.NewZip(file) && zip.AppendZip(file),
  };
  for (const [method, attempt] of Object.entries(attempts)) {
    const zip = make();
    assert.strictEqual(attempt(zip), false, method);
    must(zip, 'AppendString', 'b', 'new');
    fails(zip, 'WriteZip', [], /could not be opened/);
    fails(zip, 'WriteZipAndClose', [], /could not be opened/);
    assert.ok(fs.readFileSync(file).equals(before), method);
    must(zip, 'NewZip', file);
    must(zip, 'WriteZip');
    fs.writeFileSync(file, before);
  }
  const zip = make();
  assert.strictEqual(zip.OpenZip(dir('not-there.zip')), false);
  must(zip, 'WriteZip');
});

test('while an archive is being written its entries refuse changes', () => {
  for (const method of ['WriteZip', 'WriteZipAndClose']) {
    const zip = make({ FileName: dir('busy.zip') });
    const entry = must(zip, 'AppendString', 'a', 'old');
    const changes = [
      () => entry.ReplaceString('new', 'utf-8'),
      () => entry.AppendString('new', 'utf-8'),
      () => ((entry.Comment = 'new'), entry.LastMethodSuccess),
      () => zip.AppendString('b', 'new') !== null,
      () => zip.AppendFiles(__filename, false),
      () => zip.DeleteEntry(entry),
    ];
    let outcome;
    zip.PercentDone = () => void (outcome = changes.map((change) => change()));
    must(zip, method);
    assert.deepStrictEqual(outcome, changes.map(() => false));
    const written = opened(dir('busy.zip'));
    assert.deepStrictEqual([names(written), textOf(written, 'a')], [['a'], 'old']);
  }
});

test('only entries that are newer than the files replace them, in steps of two seconds', () => {
  const target = dir('newer/a');
  for (const [stored, ofFile, count] of [[1e9, 1e9 - 2, 1], [1e9, 1e9 - 1, 0], [1e9, 1e9, 0], [1e9 + 1, 1e9 + 1, 0], [1e9 + 2, 1e9 + 1, 0]]) {
    const zip = make();
    must(zip, 'AppendData', 'a', Buffer.from('x')).FileDateTimeStr = new Date(stored * 1000).toUTCString();
    const bytes = must(zip, 'WriteToMemory').toString('latin1').replaceAll('UT\x05', '??\x05'); // without the field for exact times
    must(zip, 'OpenFromMemory', Buffer.from(bytes, 'latin1'));
    dir('newer/a', 'edited');
    fs.utimesSync(target, ofFile, ofFile);
    assert.strictEqual(must(zip, 'UnzipNewer', dir('newer')), count, `${stored} ${ofFile}`);
  }
});

test('folders that are missing, hidden or empty', () => {
  for (const name of ['a.txt', '.env', '.ssh/keys/id', 'sub/.cache/b', 'sub/c.txt']) dir(`hidden/${name}`, name);
  const zip = make();
  for (const recurse of [false, true]) {
    fails(zip, 'AppendFiles', [dir('no-folder/*'), recurse], /Failed to add files/);
    must(zip, 'AppendFiles', dir('hidden/*.none'), recurse);
  }
  assert.strictEqual(zip.NumEntries, 0);
  must(zip, 'AppendFilesEx', dir('hidden'), true, false, false, false, false);
  assert.deepStrictEqual(names(zip), ['a.txt', 'sub', 'sub/c.txt']);
});

test('archives that nobody closed are given back with their memory and handles', { skip: process.env.LD_PRELOAD && 'a sanitizer needs more of both' }, () => {
  const file = dir('small.zip', bytesOf({ a: 'x', 'd/': '' }));
  const script = `
    const { Zip } = require(${JSON.stringify(path.resolve(__dirname, '../../..'))});
    for (let i = 0; i < 1000; i++) if (!new Zip().OpenZip(${JSON.stringify(file)})) throw new Error('opened ' + i);
    for (let i = 0; i < 1000; i++) new Zip().AppendData('a', Buffer.alloc(2e6, 1));
    if (process.memoryUsage().rss > 1e9) throw new Error(process.memoryUsage().rss);`;
  run('sh', ['-c', 'ulimit -n 400; exec "$0" -e "$1"', process.execPath, script]);
});

test('a backup is not replaced by nothing, and stays as secret as it was asked to be', () => {
  fs.mkdirSync(dir('unmounted'));
  const backup = dir('backup.zip', bytesOf({ a: 'yesterday' }));
  const zip = make({ Encryption: 4, EncryptPassword: 'pw' });
  must(zip, 'NewZip', backup);
  must(zip, 'AppendFiles', dir('unmounted/*'), true);
  fails(zip, 'WriteZip', [], /empty archive is not written/);
  must(zip, 'AppendFiles', backup, false);
  fails(zip, 'WriteZip', [], /Nothing but the file/);
  must(zip, 'NewZip', backup);
  fs.mkdirSync(dir('unmounted/folder'));
  const gone = dir('unmounted/folder/gone', 'x');
  must(zip, 'AppendFiles', dir('unmounted/*'), true);
  fs.rmSync(gone);
  fails(zip, 'WriteZip', [], /can be read/);
  fails(zip, 'QuickAppend', [backup], /can be read/);
  assert.strictEqual(textOf(opened(backup), 'a'), 'yesterday');
  must(zip, 'OpenZip', backup);
  assert.strictEqual(zip.Encryption, 0);
  must(zip, 'NewZip', dir('today.zip'));
  must(zip, 'AppendData', 'a', Buffer.from('today'));
  must(zip, 'WriteZip');
  assert.strictEqual(opened(dir('today.zip')).Encryption, 4);
  for (const close of ['WriteZipAndClose', 'CloseZip']) {
    must(zip, close);
    fails(zip, 'WriteZip', [], /archive is closed/);
    assert.strictEqual(opened(dir('today.zip')).NumEntries, 1);
    must(zip, 'OpenZip', dir('today.zip'));
  }

  const withoutData = bytesOf({ empty: '' });
  for (const [method, ...args] of [['CloseZip'], ['OpenZip', dir('missing.zip')], ['OpenFromMemory', Buffer.from('no zip')], ['OpenFromMemory', withoutData]]) {
    must(zip, 'OpenZip', backup);
    zip[method](...args);
    must(zip, 'AppendData', 'a', Buffer.from('secret'));
    assert.strictEqual(opened(must(zip, 'WriteToMemory')).Encryption, 4, method);
  }
});

test('one object serves the archives of many customers', () => {
  const zip = make();
  const reopened = (file, password) => {
    const again = opened(file, { DecryptPassword: password });
    return list(again).map((entry) => [must(entry, 'UnzipToString', 0, 'utf-8'), entry.EncryptionKeyLen]);
  };
  for (const protection of [{ Encryption: 4, EncryptKeyLength: 256 }, { PasswordProtect: true }]) {
    const customers = ['one', 'two'].map((name) =>
      [name, dir(`${name}.zip`, bytesOf({ old: name }, { ...protection, EncryptPassword: name, Comment: name }))]);
    const bits = protection.EncryptKeyLength ?? 0;
    for (const [name, file] of customers) {
      must(zip, 'OpenZip', file);
      zip.DecryptPassword = name;
      must(zip, 'AppendString', 'new', 'x');
      must(zip, 'WriteZipAndClose');
      assert.deepStrictEqual(reopened(file, name), [[name, bits], ['x', bits]]);

      must(zip, 'OpenZip', file);
      must(zip, 'NewZip', dir('next.zip'));
      must(zip, 'AppendString', 'new', 'x');
      const next = opened(must(zip, 'WriteToMemory'));
      assert.deepStrictEqual([next.Encryption, next.PasswordProtect, next.Comment], [0, false, '']);
    }
  }
});

test('a new password for many archives', () => {
  for (const protection of [{ Encryption: 4 }, { PasswordProtect: true }]) {
    const zip = make({ DecryptPassword: 'p', EncryptPassword: 'q' });
    for (const name of ['one', 'two']) {
      const file = dir(`${name}.zip`, bytesOf({ name }, { ...protection, EncryptPassword: 'p' }));
      must(zip, 'OpenZip', file);
      assert.strictEqual(textOf(opened(must(zip, 'WriteToMemory'), { DecryptPassword: 'q' }), 'name'), name);
      must(zip, 'WriteZip'); // the entries are still those with the old password
      assert.strictEqual(textOf(zip, 'name'), name);
      assert.strictEqual(textOf(opened(file, { DecryptPassword: 'q' }), 'name'), name);
    }
  }
});

test('one password opens all of an archive whose password was changed', () => {
  for (const protection of [{ Encryption: 4 }, { PasswordProtect: true }]) {
    const old = bytesOf({ a: 'old' }, { ...protection, EncryptPassword: 'p' });
    const zip = opened(old, { DecryptPassword: 'p', EncryptPassword: 'q' });
    must(zip, 'AppendData', 'b', Buffer.from('new'));
    const both = opened(must(zip, 'WriteToMemory'), { DecryptPassword: 'q' });
    assert.deepStrictEqual(['a', 'b'].map((name) => textOf(both, name)), ['old', 'new']);
    const locked = opened(old, { EncryptPassword: 'q' });
    must(locked, 'AppendData', 'b', Buffer.from('new'));
    fails(locked, 'WriteToMemory', [], /another password/);

    const joined = opened(bytesOf({ c: 'right' }, { ...protection, EncryptPassword: 'q' }));
    joined.SetPassword('q');
    must(joined, 'AppendZip', dir('locked.zip', old));
    fails(joined, 'WriteToMemory', [], /another password/);
    joined.DecryptPassword = 'p';
    assert.strictEqual(textOf(opened(must(joined, 'WriteToMemory'), { DecryptPassword: 'q' }), 'a'), 'old');
  }
});

test('extracting replaces files that are in use, and keeps both of two names', async () => {
  const bytes = bytesOf({ 'a/x.txt': '1', 'b/x.txt': '2' });
  const holder = new tolvane.FileAccess();
  holder.FileOpen(dir('flat/x.txt', 'old'), 0xc0000000, 0, 3, 0); // for itself alone
  const zip = opened(bytes);
  assert.strictEqual(must(zip, 'UnzipInto', dir('flat')), 2);
  assert.deepStrictEqual(['x.txt', 'x_2.txt'].map((name) => fs.readFileSync(dir(`flat/${name}`), 'latin1')), ['1', '2']);
  holder.FileClose();

  const damaged = Buffer.from(bytesOf({ 'x.png': 'stored as it is' }));
  damaged[damaged.indexOf('stored')] ^= 1;
  dir('flat/x.png', 'old');
  assert.strictEqual(opened(damaged).Unzip(dir('flat')), -1);
  assert.strictEqual(fs.readFileSync(dir('flat/x.png'), 'latin1'), 'old', 'a damaged entry costs no file');
});

test('several processes add to one archive', async () => {
  const file = dir('shared.zip', bytesOf({ first: '0' }));
  const script = `const { Zip } = require(${JSON.stringify(path.resolve(__dirname, '../../..'))});
    for (let i = 0; i < 20; i++) {
      const zip = new Zip();
      zip.AppendData(process.argv[1] + i, Buffer.alloc(5000, 'x' + i));
      if (!zip.QuickAppend(${JSON.stringify(file)})) throw new Error(zip.LastErrorText);
    }`;
  const add = (name) => new Promise((resolve, reject) =>
    execFile(process.execPath, ['-e', script, name], (error) => (error ? reject(error) : resolve())));
  await Promise.all(['a', 'b', 'c'].map(add));
  const zip = opened(file);
  assert.strictEqual(zip.NumEntries, 61);
  for (const entry of list(zip)) must(entry, 'UnzipToString', 0, 'utf-8');
});

test('what is newer is told in every time zone', () => {
  const old = Date.UTC(2024, 0, 1, 12) / 1000;
  fs.utimesSync(dir('zone/a.txt', 'a'), old, old);
  const script = (code) => `const z = new (require(${JSON.stringify(path.resolve(__dirname, '../../..'))}).Zip)(); ${code}`;
  const inZone = (TZ, code) => run(process.execPath, ['-e', script(code)], { env: { ...process.env, TZ } });
  inZone('Asia/Tokyo', `z.NewZip('${dir('zone.zip')}'); z.AppendFromDir = '${dir('zone')}'; z.AppendFiles('a.txt', false); z.WriteZip();`);
  fs.writeFileSync(dir('zone/a.txt'), 'newer');
  fs.utimesSync(dir('zone/a.txt'), old + 3600, old + 3600);
  const shown = inZone('America/New_York', `z.OpenZip('${dir('zone.zip')}'); z.UnzipNewer('${dir('zone')}');
    const entry = z.FirstEntry(); console.log(entry.GetDt().GetAsUnixTime(false), entry.FileDateTimeStr)`);
  assert.strictEqual(fs.readFileSync(dir('zone/a.txt'), 'latin1'), 'newer');
  assert.strictEqual(`${shown}`, `${old} Mon, 01 Jan 2024 07:00:00 -0500\n`);
  inZone('Asia/Tokyo', `z.AppendString('a', ''); z.AppendString('b', '').FileDateTimeStr = '${new Date(old * 1000).toUTCString()}';
    z.FileName = '${dir('zone.zip')}'; z.WriteZip(); z.FirstEntry().FileDateTimeStr = '${new Date((old + 3600) * 1000).toUTCString()}'; z.WriteZip();`);
  assert.deepStrictEqual(list(opened(dir('zone.zip'))).map((entry) => entry.GetDt().GetAsUnixTime(false)), [old + 3600, old]);

  run('zip', ['-qj', '-P', 'p', dir('sealed.zip'), dir('zone/a.txt')], { env: { ...process.env, TZ: 'Asia/Tokyo' } });
  const sealed = opened(dir('sealed.zip'), { DecryptPassword: 'p', EncryptPassword: 'q' });
  must(sealed, 'WriteZip');
  assert.strictEqual(sealed.FirstEntry().GetDt().GetAsUnixTime(false), old + 3600);
});
