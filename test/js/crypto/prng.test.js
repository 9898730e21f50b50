'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, must } = require('../../support');

test('generators that were fed the same bytes still differ', () => {
  const draws = [0, 1].map(() => {
    const prng = new tolvane.Prng();
    must(prng, 'AddEntropy', '00', 'hex');
    return must(prng, 'GenRandom', 16, 'hex');
  });
  assert.match(draws[0], /^[0-9A-F]{32}$/);
  assert.notStrictEqual(draws[0], draws[1]);
});

test('bytes in every form, and counts that make no sense', () => {
  const prng = new tolvane.Prng();
  assert.strictEqual(must(prng, 'GenRandomBytes', 0).length, 0);
  assert.strictEqual(must(prng, 'GenRandomBytes', 100001).length, 100001);
  assert.match(prng.LastErrorText, /Automatically adding 32 bytes of entropy/);
  assert.strictEqual(must(prng, 'GetEntropyBytes', 33).length, 33);
  assert.strictEqual(must(prng, 'GetEntropy', 30, 'base64').length, 40);
  const data = new tolvane.BinData();
  data.AppendByte(1);
  must(prng, 'GenRandomBd', 5, data);
  assert.strictEqual(data.NumBytes, 6);
  must(new tolvane.Prng(), 'ImportEntropy', must(prng, 'ExportEntropy'));
  assert.strictEqual(prng.GenRandom(-1, 'hex'), null);
  assert.strictEqual(prng.GetEntropy(-1, 'hex'), null);
  assert.strictEqual(prng.AddEntropyBytes(Buffer.alloc(0)), false);
});

test('integers reach both ends of their range and nothing beyond', () => {
  const prng = new tolvane.Prng();
  const draws = (low, high) => Array.from({ length: 500 }, () => must(prng, 'RandomInt', low, high));
  assert.deepStrictEqual(new Set(draws(2, -2)), new Set([-2, -1, 0, 1, 2]));
  assert.strictEqual(prng.RandomInt(5, 5), 5);
  const all = draws(-(2 ** 31), 2 ** 31 - 1);
  assert.ok(all.some((n) => n < -(2 ** 30)) && all.some((n) => n > 2 ** 30));
});

test('passwords and strings have what was asked for, or fail', () => {
  const prng = new tolvane.Prng();
  for (let i = 0; i < 100; i++) {
    const password = must(prng, 'RandomPassword', 6, true, true, '#!', 'O0l1!');
    for (const kind of [/^[^O0l1!]{6}$/, /\d/, /[a-z]/, /[A-Z]/, /#/]) assert.match(password, kind);
  }
  assert.strictEqual(prng.RandomPassword(5, true, true, '', ''), null);
  assert.strictEqual(prng.RandomPassword(513, true, true, '', ''), null);
  assert.strictEqual(prng.RandomPassword(8, true, false, '', '0123456789'), null);
  assert.strictEqual(new Set(must(prng, 'RandomString', 5000, true, true, true)).size, 62);
  assert.match(must(prng, 'RandomString', 20, true, false, false), /^\d{20}$/);
  assert.strictEqual(prng.RandomString(1, false, false, false), null);
  assert.strictEqual(prng.RandomString(10000001, true, true, true), null);
});

test('push identifiers differ, and count upwards within a millisecond', () => {
  const prng = new tolvane.Prng();
  const ids = Array.from({ length: 2000 }, () => prng.FirebasePushId());
  assert.strictEqual(new Set(ids).size, ids.length);
  ids.forEach((id, i) => {
    assert.match(id, /^[-\w]{20}$/);
    if (i > 0 && ids[i - 1].startsWith(id.slice(0, 8))) assert.ok(ids[i - 1] < id);
  });
});
