'use strict';
// Crypt2 over streams: the result is that of the whole message, however the stream cuts it.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const keys = { SecretKey: crypto.randomBytes(32), IV: crypto.randomBytes(12), PbesPassword: 'pw' };
const crypt2 = (settings) => Object.assign(new tolvane.Crypt2(), keys, settings);
const aead = { CryptAlgorithm: 'chacha20', CipherMode: 'aead' };
const kinds = [{}, { CipherMode: 'cfb' }, { CipherMode: 'gcm' }, { CryptAlgorithm: 'pbes2' }, { CryptAlgorithm: 'none' }, aead];

function betweenFiles(crypt, method, data, DefaultChunkSize = 0) {
  const ends = { SourceFile: dir('source', data), SinkFile: dir('sink', ''), DefaultChunkSize };
  return crypt[method](Object.assign(new tolvane.Stream(), ends)) ? fs.readFileSync(dir('sink')) : null;
}

// The script writes and reads while a task works; the end comes after the last bytes.
async function fedByScript(crypt, method, data, size) {
  const stream = new tolvane.Stream();
  const task = crypt[`${method}Async`](stream);
  const finished = new Promise((resolve) => task.Run(resolve));
  for (let at = 0; at < data.length; at += size) must(stream, 'WriteBytes', data.subarray(at, at + size));
  task.SleepMs(10);
  assert.deepStrictEqual([crypt.FirstChunk, crypt.KeyLength], [true, 256], 'flags and numbers can be read meanwhile');
  stream.WriteClose();
  const chunks = [];
  while (!stream.EndOfStream) chunks.push(must(stream, 'ReadBytes'));
  await finished;
  assert.ok(task.GetResultBool(), task.ResultErrorText);
  return Buffer.concat(chunks);
}

test('files and scripts as the ends of a stream', async () => {
  for (const settings of kinds) {
    for (const size of [5, 64, 203]) {
      const crypt = crypt2(settings);
      const plain = crypto.randomBytes(size);
      const whole = must(crypt, 'EncryptBytes', plain);
      const tag = Buffer.from(settings === aead ? crypt.GetEncodedAuthTag('hex') : '', 'hex');
      const encrypted = Buffer.concat([whole, tag]);
      const what = `${JSON.stringify(settings)}, ${size} bytes`;
      for (const chunk of [0, 7, 32]) {
        assert.deepStrictEqual(betweenFiles(crypt, 'EncryptStream', plain, chunk), encrypted, what);
        assert.deepStrictEqual(betweenFiles(crypt, 'DecryptStream', encrypted, chunk), plain, what);
      }
      if (size !== 64) continue;
      assert.deepStrictEqual(await fedByScript(crypt, 'EncryptStream', plain, 16), encrypted, what);
      assert.deepStrictEqual(await fedByScript(crypt, 'DecryptStream', encrypted, 16), plain, what);
    }
  }
});

test('an empty stream gives padding alone, and does not pass for an authenticated one', () => {
  const nothing = Buffer.alloc(0);
  assert.deepStrictEqual(betweenFiles(crypt2(), 'EncryptStream', nothing), crypt2().EncryptBytes(nothing));
  assert.deepStrictEqual(betweenFiles(crypt2(), 'DecryptStream', nothing), nothing);
  for (const settings of [{ CipherMode: 'gcm' }, aead]) {
    const crypt = crypt2(settings);
    const encrypted = betweenFiles(crypt, 'EncryptStream', Buffer.alloc(100));
    for (const cut of [0, 99]) assert.strictEqual(betweenFiles(crypt, 'DecryptStream', encrypted.subarray(0, cut)), null);
  }
});

test('a stream can be stopped, and runs again', () => {
  const stream = Object.assign(new tolvane.Stream(), { SourceFile: dir('large', Buffer.alloc(300000)), SinkFile: dir('sink') });
  const crypt = crypt2({ PercentDone: () => true });
  assert.strictEqual(crypt.EncryptStream(stream), false);
  assert.match(crypt.LastErrorText, /Aborted/);
  crypt.PercentDone = null;
  must(crypt, 'EncryptStream', stream);
  assert.deepStrictEqual(fs.readFileSync(dir('sink')), crypt.EncryptBytes(Buffer.alloc(300000)));
});

test('a message in pieces goes on after a stream', () => {
  const crypt = crypt2({ CipherMode: 'cfb' });
  const plain = crypto.randomBytes(40);
  const whole = must(crypt, 'EncryptBytes', plain);
  crypt.LastChunk = false;
  const first = must(crypt, 'EncryptBytes', plain.subarray(0, 30));
  betweenFiles(crypt, 'EncryptStream', plain);
  Object.assign(crypt, { FirstChunk: false, LastChunk: true });
  assert.deepStrictEqual(Buffer.concat([first, must(crypt, 'EncryptBytes', plain.subarray(30))]), whole);
});

test('a file is not streamed onto itself', () => {
  const file = dir('precious', 'precious');
  assert.strictEqual(crypt2().EncryptStream(Object.assign(new tolvane.Stream(), { SourceFile: file, SinkFile: file })), false);
  assert.strictEqual(`${fs.readFileSync(file)}`, 'precious');
});
