'use strict';
// Compression in tasks, with a Stream between it and the script or another task.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const zlib = require('node:zlib');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const stream = (properties) => Object.assign(new tolvane.Stream(), properties);
const coder = (Algorithm, settings) => Object.assign(new tolvane.Compression(), { Algorithm }, settings);
const resultOf = (task) => new Promise((resolve) => task.Run(() => resolve(task.GetResultBool())));

test('one task compresses what another decompresses', async () => {
  const data = crypto.randomBytes(6e6); // more than waits between them
  const [first, second] = [stream({ SourceFile: dir('plain', data) }), stream({ SinkFile: dir('back') })];
  first.SetSinkStream(second);
  const tasks = [coder('zlib').CompressStreamAsync(first), coder('zlib').DecompressStreamAsync(second)];
  assert.deepStrictEqual(await Promise.all(tasks.map(resultOf)), [true, true]);
  assert.ok(fs.readFileSync(dir('back')).equals(data));
});

test('a script that is quicker than its task meets no untreated bytes', async () => {
  // The tasks have to wait: every thread is taken.
  const settings = Object.assign(new tolvane.Global(), { MaxThreads: 2 });
  const busy = Array.from({ length: settings.MaxThreads }, () => stream({ SinkFile: '/dev/null' }));
  const results = busy.map((unfed) => resultOf(unfed.RunStreamAsync()));
  const [fed, empty] = [stream({ SinkFile: dir('fed') }), stream({ SinkFile: dir('empty') })];
  const drained = stream({ SourceFile: dir('text', 'early'), ReadTimeoutMs: 1 });
  for (const each of [fed, empty, drained]) results.push(resultOf(coder('zlib').CompressStreamAsync(each)));
  must(fed, 'WriteString', 'early');
  const tooSoon = drained.ReadString();
  for (const each of [fed, empty, ...busy]) each.WriteClose();
  assert.deepStrictEqual([tooSoon, (await Promise.all(results)).includes(false)], [null, false]);
  const packed = [fs.readFileSync(dir('fed')), fs.readFileSync(dir('empty')), drained.ReadBytes()];
  assert.deepStrictEqual(packed.map((bytes) => String(zlib.inflateSync(bytes))), ['early', '', 'early']);
  settings.MaxThreads = 100;
});

for (const algorithm of ['deflate', 'bz2']) {
  test(`${algorithm}: one small piece that stands for much waits for its reader, and can be stopped`, async () => {
    const small = stream();
    small.SetSourceBytes(must(coder(algorithm), 'CompressBytes', Buffer.alloc(20e6)));
    const task = coder(algorithm).DecompressStreamAsync(small);
    const result = resultOf(task);
    assert.ok(must(small, 'ReadBytes').length < 10e6);
    task.Cancel();
    assert.strictEqual(await result, false);
  });
}

test('progress is told, and can stop a stream', () => {
  for (const algorithm of ['none', 'deflate', 'bz2']) {
    const stopped = stream({ SourceFile: dir('zeros', Buffer.alloc(1e6)), SinkFile: dir('out') });
    assert.strictEqual(coder(algorithm, { PercentDone: (percent) => percent > 20 }).CompressStream(stopped), false);
    assert.ok(stopped.NumReceived < 5e5, algorithm);
  }
});

test('what is compressed in pieces goes on after a stream', () => {
  const pieces = coder('zlib');
  const first = must(pieces, 'BeginCompressBytes', Buffer.from('good '));
  must(pieces, 'CompressStream', stream({ SourceFile: dir('other', 'other'), SinkFile: dir('packed') }));
  const packed = Buffer.concat([first, must(pieces, 'MoreCompressBytes', Buffer.from('day')), must(pieces, 'EndCompressBytes')]);
  assert.strictEqual(`${zlib.inflateSync(packed)}`, 'good day');
});

test('after a failure the source file can be brought again', () => {
  const damaged = dir('download', Buffer.alloc(1e6, 'x')), whole = dir('whole', zlib.deflateSync('text'));
  const failing = stream({ SourceFile: damaged, SinkFile: dir('text') });
  assert.strictEqual(coder('zlib').DecompressStream(failing), false);
  must(stream({ SourceFile: whole, SinkFile: damaged }), 'RunStream');
  must(coder('zlib'), 'DecompressStream', failing);
  assert.strictEqual(fs.readFileSync(dir('text'), 'utf8'), 'text');
});

test('an empty result replaces the sink file', () => {
  const nothing = stream({ SourceFile: dir('nothing', zlib.deflateSync('')), SinkFile: dir('result', 'stale') });
  must(coder('zlib'), 'DecompressStream', nothing);
  assert.strictEqual(fs.readFileSync(dir('result'), 'utf8'), '');
});
