'use strict';
// Texts cross between scripts and the module on several ways, by their length and their letters.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane } = require('../../support');

test('texts of every length and kind arrive as UTF-8 and come back', () => {
  const kinds = ['plain', 'Zürich ÿ', 'ü\x80', 'Ж', '東京\uD7FF', '😀', 'a😀', 'x\uD800y', '\uDC00\uD800',
    'mostly ASCII, but € and 😀'];
  for (const kind of kinds) {
    for (const length of [3, 4, 7, 8, 15, 16, 17, 33, 64, 257, 4095, 4096, 4097, 8193, (1 << 20) + 3]) {
      const text = kind.repeat(length / kind.length + 1).slice(0, length);
      const expected = Buffer.from(text);
      const data = new tolvane.BinData();
      data.AppendString(text, 'utf-8');
      assert.ok(data.GetBinary().equals(expected), `${kind} ${length} in`);
      assert.ok(data.GetString('utf-8') === expected.toString(), `${kind} ${length} out`);
    }
  }
});

// Reading a text that was never made whole, piece by piece, takes a hundred times as long as reading a whole one.
test('a text that was joined from many is read once', () => {
  const builder = new tolvane.StringBuilder();
  const msFor = (text) => {
    const start = process.cpuUsage();
    builder.SetString(text);
    return process.cpuUsage(start).user / 1000;
  };
  let joined = '';
  for (let i = 0; i < 1e6; i++) joined += i % 2 ? 'Ж' : 'x';
  const first = msFor(joined);
  assert.strictEqual(builder.Length, joined.length);
  const whole = Math.max(msFor(joined), 2);
  assert.ok(first < 50 * whole, `${first} ms, then ${whole} ms`);
});

test('a text that JavaScript cannot hold is a failure with a reason', () => {
  const crypt = new tolvane.Crypt2();
  assert.strictEqual(crypt.Encode(Buffer.alloc(2 ** 28), 'hex'), null);
  assert.strictEqual(crypt.LastMethodSuccess, false);
  assert.match(crypt.LastErrorText, /too long for JavaScript/);
});
