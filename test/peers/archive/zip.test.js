'use strict';
// Zip archives both ways with unzip, zip, 7zz, bsdtar and Python.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { tolvane, scratch, must, run } = require('../../support');

const dir = scratch();
const PASSWORD = 'sesame';
const files = {
  'a.txt': Buffer.from('some text, and then some\n'.repeat(3000)),
  empty: Buffer.alloc(0),
  'sub/noise.bin': crypto.randomBytes(300000),
  'sub/тест あ é.txt': Buffer.from('name'),
};
for (const name in files) dir(`in/${name}`, files[name]);

let serial = 0;
const fresh = (ending = '') => dir(`${++serial}${ending}`);
const env = { ...process.env, LC_ALL: 'C.UTF-8', PASSWORD };
const sh = (command, ...args) => run('sh', ['-c', command, 'sh', ...args], { cwd: dir('in'), env }).toString();
const python = (code, ...args) => run('python3', ['-c', `import sys, zipfile\n${code}`, ...args], { cwd: dir('in'), env }).toString();

function opened(file, settings) {
  const zip = Object.assign(new tolvane.Zip(), { DecryptPassword: PASSWORD }, settings);
  must(zip, 'OpenZip', file);
  return zip;
}

const readers = {
  ours: (file, to) => must(opened(file), 'Extract', to),
  unzip: (file, to) => sh('unzip -q -P $PASSWORD "$1" -d "$2"', file, to),
  '7zz': (file, to) => sh('7zz x -p$PASSWORD -o"$2" "$1"', file, to),
  bsdtar: (file, to) => sh('mkdir "$2"; cat "$1" | bsdtar --passphrase $PASSWORD -xf - -C "$2"', file, to),
  python: (file, to) => python(`zipfile.ZipFile(sys.argv[1]).extractall(sys.argv[2], pwd=b"${PASSWORD}")`, file, to),
};
const ALL = Object.keys(readers);
const ALL_BUT_PYTHON = ['ours', 'unzip', '7zz', 'bsdtar']; // it garbles the names that zip writes, UTF-8 without the flag
const AES = ['ours', '7zz', 'bsdtar'];

function check(file, expected, who) {
  for (const reader of who) {
    const to = fresh();
    readers[reader](file, to);
    const found = fs.readdirSync(to, { recursive: true }).filter((name) => fs.statSync(path.join(to, name)).isFile());
    assert.deepStrictEqual(found.sort(), Object.keys(expected).sort(), reader);
    for (const name of found) assert.ok(fs.readFileSync(path.join(to, name)).equals(expected[name]), `${reader}: ${name}`);
  }
}

const zipx = (name) => ({ Zipx: true, ZipxDefaultAlg: name });
for (const [settings, who] of [
  [{}, ALL],
  [zipx('bzip2'), ALL],
  [zipx('lzma'), ['ours', '7zz', 'python']],
  [zipx('ppmd'), ['ours', '7zz']],
  [{ PasswordProtect: true }, ALL],
  [{ Encryption: 4 }, AES],
  [{ Encryption: 4, EncryptKeyLength: 256 }, AES],
  [{ Encryption: 4, EncryptKeyLength: 192, ...zipx('lzma') }, ['ours', '7zz']],
]) {
  test(`others read what we write with ${JSON.stringify(settings)}`, () => {
    const zip = Object.assign(new tolvane.Zip(), { FileName: fresh('.zip'), EncryptPassword: PASSWORD }, settings);
    must(zip, 'AppendFiles', dir('in'), true);
    must(zip, 'WriteZipAndClose');
    check(zip.FileName, files, who);
  });
}

test('an opened archive gets encrypted', () => {
  for (const [settings, who] of [[{ PasswordProtect: true }, ALL_BUT_PYTHON], [{ Encryption: 4, EncryptKeyLength: 256 }, AES]]) {
    const file = fresh('.zip');
    sh('zip -qr - . | cat > "$1"', file);
    must(Object.assign(opened(file), settings), 'WriteZipAndClose');
    assert.strictEqual(sh('7zz l -slt "$1" | grep -c "Encrypted = +"', file), `${Object.keys(files).length}\n`);
    check(file, files, who);
  }
});

test('new content and a new password leave access rights and links', () => {
  const [file, from, to] = [fresh('.zip'), fresh(), fresh()];
  sh('mkdir "$2"; cd "$2"; echo old > run; chmod 750 run; ln -s run link; zip -qy -P $PASSWORD "$1" run link', file, from);
  const zip = opened(file, { EncryptPassword: 'another' });
  must(zip.GetEntryByName('run'), 'ReplaceString', 'new', 'utf-8');
  must(zip, 'WriteZip');
  assert.strictEqual(sh('unzip -q -P another "$1" -d "$2"; cd "$2"; cat run; stat -c " %a" run; readlink link', file, to), 'new 750\nrun\n');
});

// Each archive is read, then changed and written onto itself, then appended to.
for (const [command, who] of [
  ['zip -qr "$1" .', ALL_BUT_PYTHON],
  ['zip -qr - . | cat > "$1"', ALL_BUT_PYTHON],
  ['zip -qr -fz -0 "$1" .', ALL_BUT_PYTHON],
  ['zip -qr -P $PASSWORD "$1" .', ALL_BUT_PYTHON],
  ['7zz a -tzip -mem=ZipCrypto -p$PASSWORD "$1" .', ['ours', '7zz', 'python']],
  ['7zz a -tzip -mem=AES192 -mm=BZip2 -p$PASSWORD "$1" .', ['ours', '7zz']],
  ['7zz a -tzip -mm=Deflate64 "$1" .', ['ours', '7zz']],
  ['7zz a -tzip -mm=LZMA "$1" .', ['ours', '7zz', 'python']],
  ['7zz a -tzip -mm=PPMd "$1" .', ['ours', '7zz']],
  ['bsdtar --format zip --options zip:encryption=aes256 --passphrase $PASSWORD -cf "$1" *', AES],
  ['python3 -m zipfile -c "$1" *', ['ours', '7zz', 'python', 'bsdtar']],
]) {
  test(`we read and change what this writes: ${command}`, () => {
    const file = fresh('.zip');
    sh(command, file);
    check(file, files, ['ours']);

    const zip = opened(file);
    Object.assign(zip.GetEntryByName('a.txt'), { FileName: 'renamed ü.txt', FileDateTimeStr: '1 Jan 2001 01:01:02 GMT' });
    must(zip, 'DeleteEntry', zip.GetEntryByName('empty'));
    must(zip, 'AppendString', 'added', 'added');
    must(zip, 'WriteZip');
    const more = new tolvane.Zip();
    must(more, 'AppendString', 'quick', 'quick');
    must(more, 'QuickAppend', file);
    const { 'a.txt': renamed, empty, ...rest } = files;
    check(file, { ...rest, 'renamed ü.txt': renamed, added: Buffer.from('added'), quick: Buffer.from('quick') }, who);
  });
}

// No program here writes these two methods, so the data is spelled out. The others say whether it is right.
test('shrunk and imploded entries, plain and encrypted', () => {
  const code = (value, width) => value.toString(2).padStart(width, '0');
  const number = (value, width) => [...code(value, width)].reverse().join('');
  const evenTree = (width) => number(2 ** width / 16 - 1, 8) + number(0xf0 + width - 1, 8).repeat(2 ** width / 16);
  const symbol = (value, width) => code(2 ** width - 1 - value, width);
  const trees = evenTree(6) + evenTree(6);
  const content = Buffer.from('abababa');
  for (const [method, flags, bits] of [
    [1, 0, [97, 98, 257, 259].map((value) => number(value, 9)).join('')],
    [6, 0, `${trees}1${number(97, 8)}1${number(98, 8)}0${number(1, 6)}${symbol(0, 6)}${symbol(3, 6)}`],
    [6, 6, `${evenTree(8)}${trees}1${symbol(97, 8)}1${symbol(98, 8)}0${number(1, 7)}${symbol(0, 6)}${symbol(2, 6)}`],
  ]) {
    const stored = new tolvane.Zip();
    const packed = bits.match(/.{1,8}/g).map((byte) => parseInt([...byte].reverse().join(''), 2));
    stored.AppendData('old', Buffer.from(packed)).CompressionMethod = 0;
    const bytes = must(stored, 'WriteToMemory');
    for (const at of [6, bytes.indexOf('PK\x01\x02') + 8]) {
      bytes.writeUInt32LE(flags | (method << 16), at);
      bytes.writeInt32LE(new tolvane.ZipCrc().CalculateCrc(content), at + 8);
      bytes.writeUInt32LE(content.length, at + 16);
    }
    const file = dir(`method ${method} ${flags}.zip`, bytes);
    check(file, { old: content }, ['ours', 'unzip', '7zz']);
    must(Object.assign(opened(file), { PasswordProtect: true }), 'WriteZip');
    check(file, { old: content }, ['ours', 'unzip']);
  }
});

test('comments and times go both ways; old names are read by their code page', () => {
  const file = fresh('.zip');
  python(
    `with zipfile.ZipFile(sys.argv[1], "w") as z:
  z.comment = b"whole"
  for name in "QQ1", "QQ2":
    info = zipfile.ZipInfo(name, (2001, 2, 3, 4, 5, 6)); info.comment = b"part"; z.writestr(info, "")`,
    file
  );
  fs.writeFileSync(file, fs.readFileSync(file, 'latin1').replaceAll('QQ1', '\x81\\a').replaceAll('QQ2', '\xfc\\b'), 'latin1');
  const zip = opened(file);
  const [first, second] = [0, 1].map((i) => zip.GetEntryByIndex(i));
  assert.deepStrictEqual([zip.Comment, first.Comment, first.FileName, second.FileName], ['whole', 'part', 'ü/a', 'ü/b']);
  assert.match(first.GetDt().GetAsTimestamp(true), /^2001-02-03T04:05:06/);
  zip.OemCodePage = 866;
  assert.strictEqual(first.FileName, 'Б/a');
  zip.Comment = 'new whole';
  first.Comment = 'new part';
  must(zip, 'WriteZip');
  assert.strictEqual(
    python('z = zipfile.ZipFile(sys.argv[1]); i = z.infolist()[0]; print(z.comment, i.comment, i.date_time)', file),
    "b'new whole' b'new part' (2001, 2, 3, 4, 5, 6)\n"
  );
});

test('a password in another charset opens each of many entries', () => {
  const settings = { PasswordProtect: true, EncryptPassword: 'pä', PwdProtCharset: 'ibm437' };
  const zip = Object.assign(new tolvane.Zip(), { FileName: fresh('.zip') }, settings);
  for (let i = 0; i < 2000; i++) zip.AppendString(`${i}`, 'x');
  must(zip, 'WriteZip');
  python('z = zipfile.ZipFile(sys.argv[1])\nfor name in z.namelist(): z.read(name, "pä".encode("cp437"))', zip.FileName);
  // The wrong form of the password passes the check of some.
  assert.strictEqual(must(opened(zip.FileName, { DecryptPassword: 'pä' }), 'Unzip', fresh()), 2000);
});

test('a time that the field for it can no longer hold', () => {
  const [file, late] = [fresh('.zip'), dir('late/2040', 'x')];
  const seconds = Date.UTC(2040, 5) / 1000;
  fs.utimesSync(late, seconds, seconds);
  sh('zip -qj "$1" "$2"', file, late);
  assert.strictEqual(opened(file).FirstEntry().GetDt().GetAsUnixTime(false), seconds);
});

test('times from another time zone, in any field for them', () => {
  const seconds = Date.UTC(2020, 5, 1, 12) / 1000;
  fs.utimesSync(dir('zone/file', 'x'), seconds, seconds);
  const [seven, old, to] = [fresh('.zip'), fresh('.zip'), fresh()];
  sh('TZ=Asia/Tokyo 7zz a -tzip "$1" "$2"', seven, dir('zone/file'));
  python(
    `import struct
with zipfile.ZipFile(sys.argv[1], "w") as z:
  info = zipfile.ZipInfo("file", (2020, 6, 1, 21, 0, 0)); info.extra = struct.pack("<HHii", 0x5855, 8, 0, ${seconds}); z.writestr(info, "x")`,
    old
  );
  for (const file of [seven, old]) {
    const zip = opened(file);
    assert.strictEqual(zip.FirstEntry().GetDt().GetAsUnixTime(false), seconds);
    zip.FirstEntry().FileDateTimeStr = '1 Jan 2001 01:01:02 GMT';
    must(zip, 'WriteZip');
    sh('unzip -qo "$1" -d "$2"', file, to);
    assert.strictEqual(fs.statSync(path.join(to, 'file')).mtimeMs, Date.UTC(2001, 0, 1, 1, 1, 2));
  }
});

test('names that were written with backslashes', () => {
  const file = fresh('.zip');
  python(
    `with zipfile.ZipFile(sys.argv[1], "w") as z:
  for name in sys.argv[2:]:
    info = zipfile.ZipInfo(name); info.create_system = 0; z.writestr(info, ""); info.external_attr = 0`,
    file,
    ...['empty\\', 'd\\a', 'd\\ü']
  );
  const zip = opened(file);
  const entries = [0, 1, 2].map((i) => zip.GetEntryByIndex(i));
  assert.deepStrictEqual(entries.map((entry) => [entry.FileName, entry.IsDirectory]), [['empty/', true], ['d/a', false], ['d/ü', false]]);
});

test('names that were written on Unix, or changed by who does not know all their fields', () => {
  const file = fresh('.zip');
  sh('cd sub && zip -q "$1" *', file);
  for (const OemCodePage of [437, 932, 1252]) {
    assert.ok(must(opened(file, { OemCodePage }), 'GetEntryByName', 'тест あ é.txt'), OemCodePage);
  }
  const commented = fresh('.zip');
  python('with zipfile.ZipFile(sys.argv[1], "w") as z: z.comment = "Größe".encode("cp437")', commented);
  const old = opened(commented);
  assert.strictEqual(old.Comment, 'Größe');
  must(old, 'AppendString', 'a', 'x');
  must(old, 'WriteZip');
  assert.match(python('print(zipfile.ZipFile(sys.argv[1]).comment.decode("cp437"))', commented), /^Größe$/m);

  const zip = new tolvane.Zip();
  must(zip, 'AppendString', 'größe', 'x');
  let n = 0; // each name stands in a header and then in a field behind it
  const renamed = must(zip, 'WriteToMemory').toString('latin1').replace(/gr\xc3\xb6\xc3\x9fe/g, (name) => (n++ % 2 ? name : 'renamed'));
  fs.writeFileSync(file, renamed, 'latin1');
  assert.strictEqual(opened(file).GetEntryByIndex(0).FileName, 'renamed');
  check(file, { renamed: Buffer.from('x') }, ALL);
});

test('65535 entries need no ZIP64 record, and one more gets it', () => {
  const zip = Object.assign(new tolvane.Zip(), { FileName: fresh('.zip') });
  for (let i = 0; i < 65535; i++) zip.AppendNew(`${i}`);
  must(zip, 'WriteZip');
  assert.deepStrictEqual([zip.NumEntries, fs.readFileSync(zip.FileName).includes('PK\x06\x06')], [65535, false]);
  const more = new tolvane.Zip();
  more.AppendString('last', 'last');
  must(more, 'QuickAppend', zip.FileName);
  assert.strictEqual(opened(zip.FileName).NumEntries, 65536);
  assert.match(sh('unzip -Zt "$1"', zip.FileName), /^65536 files/);

  // As from a writer that knows no ZIP64: the count has run over to 0.
  const bytes = fs.readFileSync(zip.FileName);
  const end = Buffer.from(bytes.subarray(-22)).fill(0, 8, 12);
  must(zip, 'OpenFromMemory', Buffer.concat([bytes.subarray(0, bytes.lastIndexOf('PK\x06\x06')), end]));
  assert.strictEqual(zip.NumEntries, 65536);
});

test('entries behind 5 GiB', () => {
  const file = fresh('.zip');
  // The large entry is a hole in the file.
  python(
    `with zipfile.ZipFile(sys.argv[1], "w") as z:
  i = zipfile.ZipInfo("large"); i.file_size = i.compress_size = 5 << 30; i.CRC = 0x193838C3; i.header_offset = 0
  z.fp.write(i.FileHeader(True)); z.start_dir = z.fp.seek(5 << 30, 1); z.filelist.append(i)
  z.writestr("theirs", "theirs")`,
    file
  );
  const more = new tolvane.Zip();
  more.AppendString('ours', 'ours');
  must(more, 'QuickAppend', file);
  const zip = opened(file);
  const large = zip.GetEntryByName('large');
  assert.deepStrictEqual([large.UncompressedLength, large.CompressedLength64], [-1, 5 * 2 ** 30]);
  assert.strictEqual(zip.GetEntryByName('theirs').UnzipToString(0, 'utf-8'), 'theirs');
  assert.strictEqual(sh('unzip -p "$1" ours; 7zz e -so "$1" ours', file), 'oursours');

  must(zip, 'DeleteEntry', large); // the others move to the front, and lose their ZIP64 fields
  must(zip, 'WriteZip');
  check(file, { ours: Buffer.from('ours'), theirs: Buffer.from('theirs') }, ALL);
});

test('a program in front of an archive still runs after it was written', () => {
  dir('app/__main__.py', 'import sys; print("ran")');
  const zipapp = fresh('.pyz');
  run('python3', ['-m', 'zipapp', dir('app'), '-p', '/usr/bin/env python3', '-o', zipapp]);
  const installer = fresh('.sh');
  sh('printf "echo ran; exit\\n" > "$1"; zip -qj "$1.zip" "$2/__main__.py"; cat "$1.zip" >> "$1"', installer, dir('app'));
  const unread = fs.readFileSync(installer);
  const zip = new tolvane.Zip();
  assert.strictEqual(zip.OpenZip(installer), false); // its offsets do not count the program
  assert.strictEqual(zip.WriteZip(), false);
  assert.ok(fs.readFileSync(installer).equals(unread));
  sh('zip -qA "$1"', installer);
  for (const [file, program] of [[zipapp, 'python3'], [installer, 'sh']]) {
    must(zip, 'OpenZip', file);
    for (const name of ['one', 'two']) {
      must(zip, 'AppendString', name, name);
      must(zip, 'WriteZip');
      assert.strictEqual(`${run(program, [file])}`, 'ran\n');
      sh('unzip -tq "$1"', file);
    }
    const copy = fresh();
    fs.writeFileSync(copy, must(zip, 'WriteToMemory'));
    assert.strictEqual(`${run(program, [copy])}`, 'ran\n');
    must(zip, 'DeleteEntry', zip.GetEntryByName('one'));
    must(zip, 'WriteZip');
    assert.strictEqual(must(opened(file), 'GetDirectoryAsXML').includes('one'), false);
  }
});
