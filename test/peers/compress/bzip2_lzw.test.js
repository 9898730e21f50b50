'use strict';
// Bz2 and UnixCompress beside the programs bzip2 and compress.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const zlib = require('node:zlib');
const { tolvane, scratch, run, must, dataFile } = require('../../support');

const dir = scratch();
const text = fs.readFileSync(dataFile('classes.json'));
const noise = crypto.createHash('shake256', { outputLength: 400000 }).digest();
const runs = Buffer.concat([...noise.subarray(0, 9000)].map((byte, i) => Buffer.alloc(1 + ((byte * i) % (i % 50 ? 7 : 600)), byte)));
const samples = [Buffer.from('a'), text.subarray(0, 3000), text, runs, Buffer.concat([text, noise, text, runs, noise])];

test('our bzip2 data is that of bzip2, and we read all its block sizes', () => {
  const bz2 = new tolvane.Bz2();
  for (const input of [Buffer.alloc(0), ...samples]) {
    assert.ok(must(bz2, 'CompressMemory', input).equals(run('bzip2', ['-3'], { input })), `${input.length} bytes`);
    const joined = Buffer.concat(['-1', '-9', '-2'].map((size) => run('bzip2', [size], { input })));
    assert.ok(must(bz2, 'UncompressMemory', joined).equals(Buffer.concat([input, input, input])));
  }
});

test('our .Z data is that of compress, and we read all its widths', () => {
  const z = new tolvane.UnixCompress();
  for (const input of [Buffer.alloc(0), ...samples]) {
    assert.ok(must(z, 'CompressMemory', input).equals(run('compress', ['-f'], { input })), `${input.length} bytes`);
    for (const width of ['10', '13', '16']) {
      assert.ok(must(z, 'UncompressMemory', run('compress', ['-f', '-b', width], { input })).equals(input));
    }
  }
});

for (const [name, program, cutShort] of [['Bz2', 'bzip2', /ends before its stream/], ['UnixCompress', 'compress', /middle of a code/]]) {
  test(`${name}: files, progress, aborts and damage`, () => {
    const coder = new tolvane[name]();
    const [plain, packed, back] = [dir('plain', samples[4]), dir('packed'), dir('back')];
    const percents = [];
    coder.PercentDone = (percent) => void percents.push(percent);
    must(coder, 'CompressFile', plain, packed);
    assert.ok(percents.length > 10 && percents.at(-1) === 100);
    const bytes = fs.readFileSync(packed);
    assert.ok(run(program, ['-d'], { input: bytes }).equals(samples[4]));

    assert.strictEqual(coder.CompressFile(plain, plain), false);
    assert.strictEqual(coder.UncompressFile(dir('missing'), plain), false);
    assert.match(coder.LastErrorText, /File does not exist\./);
    assert.ok(fs.readFileSync(plain).equals(samples[4]));

    const told = [1, 2, 3].some((cut) => !coder.UncompressMemToFile(bytes.subarray(0, (bytes.length >> 1) + cut), back));
    assert.ok(told && cutShort.test(coder.LastErrorText));
    const rescued = fs.readFileSync(back);
    assert.ok(rescued.length > 100000 && rescued.equals(samples[4].subarray(0, rescued.length)));

    coder.PercentDone = (percent) => percent > 20;
    assert.strictEqual(coder.UncompressFile(packed, back), false);
  });
}

test('UnixCompress: texts, directories, and gzip data in the place of .Z data', () => {
  const z = new tolvane.UnixCompress();
  assert.strictEqual(run('compress', ['-d'], { input: must(z, 'CompressString', 'é', 'utf-8') }).toString('hex'), 'efbbbfc3a9');
  assert.strictEqual(must(z, 'UncompressString', must(z, 'CompressString', 'Жук', 'koi8-r'), 'koi8-r'), 'Жук');
  assert.strictEqual(must(z, 'UncompressString', zlib.gzipSync('zipped'), 'utf-8'), 'zipped');
  assert.strictEqual(z.UncompressString(Buffer.from('neither'), 'utf-8'), null);

  must(z, 'CompressFile', dir('from/note.txt', 'note'), dir());
  must(z, 'UncompressFile', dir('note.txt.Z'), dir());
  assert.strictEqual(fs.readFileSync(dir('note.txt'), 'utf8'), 'note');
});
