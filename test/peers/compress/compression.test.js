'use strict';
// The class Compression in all its ways, with Node's zlib, bzip2 and compress as judges.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const zlib = require('node:zlib');
const { tolvane, scratch, run, must, dataFile } = require('../../support');

const dir = scratch();
const data = fs.readFileSync(dataFile('classes.json'));
const readers = {
  none: (bytes) => bytes,
  deflate: zlib.inflateRawSync,
  zlib: zlib.inflateSync,
  bz2: (input) => run('bzip2', ['-d'], { input }),
  lzw: (bytes) => run('compress', ['-d'], { input: Buffer.concat([Buffer.from([0x1f, 0x9d]), bytes]) }),
};
const streamed = ['none', 'deflate', 'zlib', 'bz2'];
const make = (Algorithm, settings) => Object.assign(new tolvane.Compression(), { Algorithm }, settings);

// Begin, More ... and End, for pieces of the given size.
function inPieces(coder, method, input, size) {
  const results = [];
  for (let at = 0; at < input.length; at += size) {
    results.push(must(coder, (at ? 'More' : 'Begin') + method, input.slice(at, at + size)));
  }
  results.push(must(coder, 'End' + method));
  return typeof results[0] === 'string' ? results.join('') : Buffer.concat(results);
}

test('names of algorithms, and the one that is not there', () => {
  for (const [given, kept] of [[' Deflate\n', 'deflate'], ['BZIP2', 'bz2'], ['lzma', 'lzw'], ['zlib-deflate', 'zlib'], ['gzip', 'ppmd']]) {
    assert.strictEqual(make(given).Algorithm, kept);
  }
  const coder = make('gzip');
  assert.strictEqual(coder.CompressStringENC('text'), null);
  assert.match(coder.LastErrorText, /PPMD compression not available/);
  assert.strictEqual(make('lzw').BeginCompressStringENC('text'), null);
});

test('pictures and tables of numbers take no more room than with zlib', () => {
  let seed = 1;
  const kinds = {
    'few colours': (i) => (i % 1000 - 300 >>> 0 < (i / 1000 | 0) % 50 ? 255 : 0),
    rings: (i) => Math.hypot(i % 1000 - 500, i / 1000 - 100) / 4,
    'black on white': () => ((seed = Math.imul(seed, 1103515245) + 12345) >>> 8) % 20 && 255,
    'numbers of four bytes': (i) => (i >> 2) * 3 + (i >> 2) * 7919 % 4 >> 8 * (i & 3),
  };
  for (const [kind, byteAt] of Object.entries(kinds)) {
    const bytes = Buffer.from(Array.from({ length: 300000 }, (_, i) => byteAt(i)));
    for (const DeflateLevel of [2, 5, 7, 8, 9]) {
      const { length } = must(make('deflate', { DeflateLevel }), 'CompressBytes', bytes);
      const theirs = zlib.deflateRawSync(bytes, { level: DeflateLevel }).length;
      assert.ok(length <= 1.01 * theirs, `${kind}, level ${DeflateLevel}: ${length}, not ${theirs}`);
    }
  }
});

test('pieces after an end or an abort need a new beginning', () => {
  const large = Buffer.alloc(50e6);
  for (const algorithm of ['deflate', 'zlib', 'bz2']) {
    let aborts = false;
    const inputs = { Compress: large, Decompress: must(make(algorithm), 'CompressBytes', large) };
    const coder = make(algorithm, { HeartbeatMs: 1, AbortCheck: () => aborts });
    const packed = inPieces(coder, 'CompressBytes', data, 50000);
    assert.ok(inPieces(coder, 'DecompressBytes', packed, 5000).equals(data));
    const fails = (method, ...args) => {
      coder[method](...args);
      assert.strictEqual(coder.LastMethodSuccess, false, `${algorithm} ${method}`);
    };
    for (const [way, input] of Object.entries(inputs)) {
      fails(`More${way}Bytes`, input);
      fails(`End${way}Bytes`);
      must(coder, `Begin${way}Bytes`, input.subarray(0, 10));
      aborts = true;
      fails(`More${way}Bytes`, input.subarray(10));
      aborts = false;
      fails(`End${way}Bytes`);
    }
    assert.ok(inPieces(coder, 'CompressBytes', data, 50000).equals(packed));
  }
});

for (const [algorithm, read] of Object.entries(readers)) {
  test(`${algorithm}: bytes, objects and files`, () => {
    const coder = make(algorithm);
    const packed = must(coder, 'CompressBytes', data);
    assert.ok(read(packed).equals(data) && must(coder, 'DecompressBytesENC', packed.toString('base64')).equals(data));

    const [text, bytes] = [new tolvane.StringBuilder(), new tolvane.BinData()];
    text.Append('Grüße');
    must(coder, 'CompressSb', text, bytes);
    must(coder, 'DecompressSb', bytes, text);
    must(coder, 'DecompressBd', bytes);
    assert.deepStrictEqual([text.GetAsString(), bytes.GetString('utf-8')], ['GrüßeGrüße', 'Grüße']);

    must(coder, 'CompressFile', dataFile('classes.json'), dir('packed'));
    must(coder, 'DecompressFile', dir('packed'), dir('back'));
    assert.ok(read(fs.readFileSync(dir('packed'))).equals(data) && fs.readFileSync(dir('back')).equals(data));
    assert.strictEqual(coder.CompressFile(dir('back'), dir('back')), false);
  });
}

for (const algorithm of streamed) {
  test(`${algorithm}: pieces and streams`, () => {
    const coder = make(algorithm);
    const packed = inPieces(coder, 'CompressBytes', data, 9973);
    assert.ok(readers[algorithm](packed).equals(data) && inPieces(coder, 'DecompressBytes', packed, 101).equals(data));

    // Characters and groups of base64 are cut anywhere, and only the first piece gets the byte-order mark.
    const text = 'Grüße, 世界! '.repeat(9) + '.';
    for (const EncodingMode of ['base64', 'base64url', 'base64_mime']) {
      const textual = make(algorithm, { EncodingMode, Charset: 'bom-utf-8' });
      const encoded = inPieces(textual, 'CompressStringENC', text, 5);
      assert.strictEqual(readers[algorithm](Buffer.from(encoded, 'base64')).toString(), '\uFEFF' + text);
      assert.strictEqual(inPieces(textual, 'DecompressStringENC', encoded.replace(/.{10}/g, '$&\r\n'), 3), text);
    }
    for (const EncodingMode of ['hex', 'hex_lower', 'base32', 'url', 'url_rfc1738', 'quoted-printable']) {
      const textual = make(algorithm, { EncodingMode, Charset: 'utf-8' });
      const encoded = must(textual, 'CompressStringENC', text);
      for (const size of [1, 7]) assert.strictEqual(inPieces(textual, 'DecompressStringENC', encoded, size), text, EncodingMode);
    }

    for (const EncodingMode of ['uu', 'base58', 'declist']) {
      const textual = make(algorithm, { EncodingMode });
      const joined = inPieces(textual, 'CompressStringENC', text, 5);
      assert.strictEqual(must(textual, 'DecompressStringENC', joined), text, EncodingMode);
    }

    const stream = (SourceFile, SinkFile) => Object.assign(new tolvane.Stream(), { SourceFile, SinkFile });
    const first = stream(dataFile('classes.json'), dir(`${algorithm}.packed`));
    must(coder, 'CompressStream', first);
    must(coder, 'DecompressStream', stream(dir(`${algorithm}.packed`), dir(`${algorithm}.back`)));
    assert.ok(fs.readFileSync(dir(`${algorithm}.back`)).equals(data));
    fs.rmSync(dir(`${algorithm}.packed`));
    must(coder, 'CompressStream', first);
    assert.ok(readers[algorithm](fs.readFileSync(dir(`${algorithm}.packed`))).equals(data), 'a second time');
  });
}

test('data that is cut or altered gives what it holds, and false', () => {
  for (const algorithm of ['deflate', 'zlib', 'bz2']) {
    const coder = make(algorithm);
    const packed = must(coder, 'CompressBytes', data);
    const cut = packed.subarray(0, -3);
    const rescued = coder.DecompressBytes(cut);
    assert.ok(!coder.LastMethodSuccess && rescued.length > data.length - 1000, algorithm);
    assert.strictEqual(coder.DecompressFile(dir('cut', cut), dir('back')), false);
    assert.throws(() => inPieces(coder, 'DecompressBytes', cut, 5000), /EndDecompressBytes failed/);
    if (algorithm === 'deflate') continue; // has no checksum
    packed[packed.length - 2] ^= 1;
    assert.strictEqual(coder.DecompressString(packed), null);
    assert.throws(() => inPieces(coder, 'DecompressBytes', packed, 5000), /failed/);
  }
});

test('files tell their progress on the way', () => {
  const plain = dir('noise', require('node:crypto').randomBytes(3 << 20));
  for (const algorithm of ['deflate', 'zlib']) {
    for (const [method, from, to] of [['CompressFile', plain, dir('packed')], ['DecompressFile', dir('packed'), dir('back')]]) {
      const percents = [];
      must(make(algorithm, { PercentDone: (percent) => void percents.push(percent) }), method, from, to);
      assert.ok(percents.length > 3 && percents[0] < 50, `${algorithm} ${method}: ${percents}`);
    }
  }
});

test('a text in any charset comes back from pieces, and only a charset that asks for a mark has one', () => {
  const text = 'aüあ€z'.repeat(20);
  const coder = make('deflate');
  for (const Charset of ['bom-utf-8', 'utf-8', 'utf-16', 'utf-16be', 'utf-32', 'no-bom-utf-8', 'bom-utf-16', 'utf-16']) {
    coder.Charset = Charset;
    const packed = must(coder, 'CompressString', text);
    const mark = /^(efbbbf|fffe|feff)/.test(zlib.inflateRawSync(packed).toString('hex'));
    assert.strictEqual(mark, Charset.startsWith('bom'), Charset);
    for (const size of [1, 7]) assert.strictEqual(inPieces(coder, 'DecompressString', packed, size), text, Charset);
  }
});
