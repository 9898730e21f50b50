'use strict';
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const zlib = require('node:zlib');
const { tolvane, scratch, must } = require('../../support');

const { Gzip, BinData, QxDateTime } = tolvane;
const dir = scratch();
const text = Buffer.from(Array.from({ length: 90000 }, (_, i) => `line ${(i * i) % 9973}\n`).join(''));
const packed = zlib.gzipSync(text);
const member = (data, fields) => must(Object.assign(new Gzip(), fields), 'CompressMemory', Buffer.from(data));
const altered = (bytes, at) => Buffer.from(bytes).fill(bytes.at(at) ^ 1, bytes.length + at, bytes.length + at + 1);

test('the header is written from the properties and read back into them', () => {
  assert.strictEqual(member('').toString('hex'), '1f8b080000000000000b0300' + '00'.repeat(8));
  const fields = { Filename: 'größe.txt', Comment: 'a remark', ExtraData: Buffer.from('AB\0\0') };
  const data = member('abc', { ...fields, LastModStr: 'Thu, 21 Mar 2019 10:15:00 GMT' });
  assert.strictEqual(zlib.gunzipSync(data).toString(), 'abc');
  const gzip = new Gzip();
  assert.ok(gzip.ExamineMemory(data));
  for (const [name, value] of Object.entries(fields)) assert.deepStrictEqual(gzip[name], value);
  assert.strictEqual(Date.parse(gzip.LastModStr), 1553163300e3);
  assert.strictEqual(gzip.GetDt().GetAsUnixTime(false), 1553163300);

  const date = new QxDateTime();
  date.SetFromUnixTime(false, 1e9);
  must(gzip, 'SetDt', date);
  assert.strictEqual(gzip.CompressMemory(text).readUInt32LE(4), 1e9);
  gzip.Comment = 'of all files';
  must(gzip, 'UncompressMemory', packed);
  assert.strictEqual(gzip.Comment, '');
  assert.ok(gzip.CompressMemory(text).includes('of all files'));
  gzip.ExtraData = Buffer.alloc(65536);
  gzip.CompressMemory(text);
  assert.ok(!gzip.LastMethodSuccess);
  assert.deepStrictEqual([-5, 12].map((level) => ((gzip.CompressionLevel = level), gzip.CompressionLevel)), [0, 9]);
});

test('members are joined, and other bytes around them passed over', () => {
  const junk = Buffer.from('junk \x1f\x8b that only looks like a member', 'latin1');
  const data = Buffer.concat([Buffer.from('junk'), packed, junk, member(''), member('end', { Filename: 'last' }), junk]);
  for (const [method, input] of [['UncompressMemory', data], ['UncompressFileToMem', dir('joined.gz', data)]]) {
    const gzip = new Gzip();
    assert.ok(must(gzip, method, input).equals(Buffer.concat([text, Buffer.from('end')])));
    assert.strictEqual(gzip.Filename, 'last');
  }
});

test('damaged data gives what can be decoded, a failure and the reason', () => {
  const gzip = new Gzip();
  for (const [data, reason, decoded] of [
    [altered(packed, -8), /storedCrc32.*computedCrc32/s, text.length],
    [altered(packed, -1), /storedSize.*computedSize/s, text.length],
    [packed.subarray(0, -8), /Failed to get CRC32 and ISIZE/, text.length],
    [packed.subarray(0, packed.length / 2), /ends too early/, text.length / 3],
    [Buffer.concat([packed, member('x', { Filename: 'name' }).subarray(0, 12)]), /Failed to get filename/, text.length],
    [Buffer.from('1f8b0700000000000003', 'hex'), /compressionMethod: 7/, 0],
    [Buffer.concat([packed, Buffer.from('1f8b0900000000000003', 'hex'), packed]), /compressionMethod: 9/, text.length],
    [Buffer.concat([packed, altered(member('x'), -21)]), /header of a gzip member is damaged/, text.length],
    [Buffer.from('PK\x03\x04'), /This is a zip archive/, 0],
    [Buffer.alloc(0), /Failed to get 1st gzip signature bytes/, 0],
    [text, /This is no gzip data/, 0],
  ]) {
    const out = gzip.UncompressMemory(data);
    assert.ok(!gzip.LastMethodSuccess && out.length >= decoded && out.equals(text.subarray(0, out.length)), `${reason}`);
    assert.match(gzip.LastErrorText, reason);
    assert.ok(!gzip.UncompressFile(dir('bad.gz', data), dir('bad', 'as before')));
    assert.match(gzip.LastErrorText, reason);
    assert.strictEqual(String(fs.readFileSync(dir('bad'))), 'as before');
    fs.rmSync(dir('bad'));
    assert.ok(!gzip.UncompressFile(dir('bad.gz'), dir('bad')));
    assert.ok(decoded ? fs.readFileSync(dir('bad')).equals(out) : !fs.existsSync(dir('bad')));
    const bd = new BinData();
    bd.AppendBinary(data);
    assert.ok(!gzip.UncompressBd(bd) && bd.GetBinary().equals(data));
  }
  assert.ok(!gzip.ExamineFile(dir('plain', 'plain text')) && gzip.LastMethodSuccess);
});

test('files keep their names and times, and the input is never the output', () => {
  const gzip = new Gzip();
  fs.utimesSync(dir('in/a.txt', text), 1e9, 1e9);
  fs.mkdirSync(dir('out'));
  must(gzip, 'CompressFile', dir('in/a.txt'), dir('out'));
  assert.strictEqual(gzip.Filename, dir('in/a.txt'));
  for (const useCurrentDate of [false, true]) {
    gzip.UseCurrentDate = useCurrentDate;
    must(gzip, 'UncompressFile', dir('out/a.txt.gz'), dir('out'));
    assert.ok(fs.readFileSync(dir('out/a.txt')).equals(text));
    assert.strictEqual(fs.statSync(dir('out/a.txt')).mtimeMs === 1e12, !useCurrentDate);
  }
  assert.ok(!gzip.CompressFile2(dir('in/a.txt'), 'a', dir('in/a.txt')) && !gzip.CompressFile(dir('none'), dir('in/a.txt')));
  assert.ok(!gzip.CompressStringToFile('日本', 'iso-8859-2', dir('in/a.txt')));
  assert.ok(!gzip.UncompressFile(dir('out/a.txt.gz'), dir('out/a.txt.gz')));
  assert.ok(zlib.gunzipSync(gzip.ReadFile(dir('out/a.txt.gz'))).equals(text));
  assert.ok(zlib.gunzipSync(must(gzip, 'CompressFileToMem', dir('in/a.txt'))).equals(text));
});

test('without an output path the header names a file in the current directory', () => {
  const gzip = new Gzip();
  fs.mkdirSync(dir('here'));
  process.chdir(dir('here'));
  for (const Filename of ['../../up', 'c:\\dir\\back', '/abs/root', '']) must(gzip, 'UncompressMemToFile', member('', { Filename }), '');
  assert.strictEqual(gzip.Filename, 'ungzip.dat');
  for (const Filename of ['a/..', 'a/']) assert.ok(!gzip.UncompressMemToFile(member('x', { Filename }), ''));
  must(gzip, 'UncompressFile', dir('here/plain.gz', packed), '');
  assert.deepStrictEqual(fs.readdirSync('.').sort(), ['back', 'plain', 'plain.gz', 'root', 'ungzip.dat', 'up']);
});

test('text in charsets and encodings', () => {
  const gzip = new Gzip();
  for (const [charset, hex] of [['utf-8', '61c3a4'], ['bom:utf-8', 'efbbbf61c3a4'], ['windows-1252', '61e4'], ['utf-16', '6100e400']]) {
    const plain = charset.replace('bom:', '');
    const data = must(gzip, 'CompressString', 'aä', charset);
    assert.strictEqual(zlib.gunzipSync(data).toString('hex'), hex);
    assert.strictEqual(gzip.UncompressString(data, plain), 'aä');
    must(gzip, 'CompressStringToFile', 'aä', charset, dir('text.gz'));
    assert.strictEqual(gzip.UncompressFileToString(dir('text.gz'), plain), 'aä');
    assert.strictEqual(gzip.CompressStringENC('aä', charset, 'hex'), gzip.Encode(data, 'hex'));
    assert.strictEqual(gzip.UncompressStringENC(data.toString('base64'), plain, 'unknown'), 'aä');
    const raw = gzip.DeflateStringENC('aä', charset, 'base64');
    assert.strictEqual(zlib.inflateRawSync(gzip.Decode(raw, 'base64')).toString('hex'), hex);
    assert.strictEqual(gzip.InflateStringENC(raw, plain, 'base64'), 'aä');
  }
  assert.strictEqual(gzip.InflateStringENC(zlib.deflateRawSync(text).toString('hex', 0, 500), 'utf-8', 'hex'), null);
});

test('XFDL forms in both encodings', () => {
  const gzip = new Gzip();
  const block = (part) => {
    const data = zlib.deflateSync(Buffer.from(part, 'latin1'));
    return Buffer.concat([Buffer.from([0, data.length, 0, part.length]), data]);
  };
  const form = (encoding, data) => `application/vnd.xfdl;content-encoding="${encoding}"\n${data.toString('base64').replace(/.{20}/g, '$&\n')}`;
  const xml = '<?xml version="1.0" encoding="UTF-8"?><a>ä</a>';
  assert.strictEqual(gzip.XfdlToXml(form('base64-gzip', zlib.gzipSync(xml))), xml);
  assert.strictEqual(gzip.XfdlToXml(zlib.gzipSync(xml).toString('base64')), xml);
  assert.strictEqual(gzip.XfdlToXml(form('asc-gzip', Buffer.concat([block('<a>ä'), block('</a>')]))), '<a>ä</a>');
  assert.strictEqual(gzip.XfdlToXml(form('asc-gzip', block('<a/>').subarray(0, -1))), null);
});

test('every percent is told', () => {
  const plain = Buffer.concat(Array(10).fill(text));
  const [file, out] = [dir('percents', plain), dir('percents.out')];
  const zipped = dir('percents.gz', zlib.gzipSync(plain, { level: 0 }));
  const calls = {
    CompressFile: [file, out],
    CompressFileToMem: [file],
    CompressMemory: [plain],
    UncompressFile: [zipped, out],
    UncompressFileToMem: [zipped],
    UncompressMemToFile: [fs.readFileSync(zipped), out],
  };
  const { Bz2, Tar } = tolvane;
  const tar = dir('percents.tar');
  const packer = new Tar();
  packer.AddFile(file);
  must(packer, 'WriteTar', tar);
  for (const [Class, method, args] of [
    ...Object.entries(calls).map(([method, args]) => [Gzip, method, args]),
    [Bz2, 'CompressMemory', [plain]],
    [Tar, 'UntarFromMemory', [fs.readFileSync(tar)]],
  ]) {
    const percents = [];
    const object = Object.assign(new Class(), { PercentDone: (percent) => void percents.push(percent) });
    if (Class === Tar) object.UntarFromDir = dir('percents.untar');
    must(object, method, ...args);
    assert.ok(percents.length > 20 && percents.at(-1) === 100, `${method}: ${percents}`);
  }
});

test('what a script adds to the bytes of a running call stays', () => {
  const compression = () => Object.assign(new tolvane.Compression(), { Algorithm: 'deflate' });
  const zip = new tolvane.Zip();
  zip.AppendData('a', text);
  for (const [object, method, bytes] of [
    [new Gzip(), 'CompressBd', text],
    [new Gzip(), 'UncompressBd', packed],
    [compression(), 'CompressBd', text],
    [compression(), 'DecompressBd', zlib.deflateRawSync(text)],
    [zip, 'WriteBd', Buffer.alloc(0)],
  ]) {
    const bd = new BinData();
    bd.AppendBinary(bytes);
    let added = false;
    const add = () => void (added ||= bd.AppendString('added', 'utf-8'));
    Object.assign(object, { HeartbeatMs: 1, PercentDone: add, AbortCheck: add });
    assert.deepStrictEqual([object[method](bd), added], [false, true], method);
    assert.match(object.LastErrorText, /changed meanwhile/);
    assert.ok(bd.GetBinary().equals(Buffer.concat([bytes, Buffer.from('added')])), method);
  }
});

test('tasks work in the background, and a script can stop a call', async () => {
  const gzip = new Gzip();
  const bd = new BinData();
  bd.AppendBinary(text);
  const task = gzip.CompressBdAsync(bd);
  await new Promise((resolve) => task.Run(resolve));
  assert.ok(task.GetResultBool() && zlib.gunzipSync(bd.GetBinary()).equals(text));

  const large = Buffer.concat(Array(40).fill(text));
  bd.LoadBinary(large);
  Object.assign(gzip, { HeartbeatMs: 1, AbortCheck: () => true });
  assert.ok(!gzip.CompressBd(bd) && bd.GetBinary().equals(large));
});
