'use strict';
// What we write, Node's zlib and the programs gzip and compress read, and the other way round.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const zlib = require('node:zlib');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const program = Buffer.alloc(700000);
fs.readSync(fs.openSync(process.execPath), program, 0, program.length, 16e6);
const text = Buffer.from(fs.readFileSync(require.resolve('../../data/classes.json')));
const mixed = Buffer.concat([text, crypto.randomBytes(150000), Buffer.alloc(400000), program]);

// As in pictures: large areas of one colour, and narrow ones of another.
const flat = Buffer.alloc(1e6);
for (let line = 0; line < 1e6; line += 1000) flat.fill(255, line + 300, line + 300 + (line / 1000) % 50);

test('every level, both ways, at a size close to that of zlib', () => {
  const gzip = new tolvane.Gzip();
  for (const data of [Buffer.alloc(0), text.subarray(0, 100), text, program, flat, mixed]) {
    for (let level = 0; level <= 9; level++) {
      gzip.CompressionLevel = level;
      const [ours, theirs] = [must(gzip, 'CompressMemory', data), zlib.gzipSync(data, { level })];
      assert.ok(zlib.gunzipSync(ours).equals(data) && must(gzip, 'UncompressMemory', theirs).equals(data));
      assert.ok(ours.length <= theirs.length * 1.03 + 2, `level ${level}: ${ours.length} beside ${theirs.length}`);
    }
  }
});

test('the odd blocks that zlib can write', () => {
  const { Z_FIXED, Z_HUFFMAN_ONLY, Z_RLE } = zlib.constants;
  for (const options of [{ strategy: Z_FIXED }, { strategy: Z_HUFFMAN_ONLY }, { strategy: Z_RLE }, { memLevel: 1 }])
    assert.ok(must(new tolvane.Gzip(), 'UncompressMemory', zlib.gzipSync(mixed, options)).equals(mixed));
});

test('files of gzip and compress', () => {
  const gzip = new tolvane.Gzip();
  must(gzip, 'CompressFile2', dir('data', mixed), 'stored name', dir('ours.gz'));
  run('gzip', ['-dN', dir('ours.gz')]);
  assert.ok(fs.readFileSync(dir('stored name')).equals(mixed));
  for (const packer of ['gzip', 'compress']) {
    const packed = run(packer, ['-c', dir('data')]);
    assert.ok(must(gzip, 'UncompressMemory', packed).equals(mixed));
    assert.ok(must(gzip, 'UncompressFileToMem', dir('theirs', packed)).equals(mixed));
    assert.strictEqual(gzip.ExamineFile(dir('theirs')), packer === 'gzip');
  }
});
